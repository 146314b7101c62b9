// What another peer's plug-in state may read on this computer.
export type { BaseManifest } from './base-runs.ts'
export * from './folder-rules.ts'
export { ForeignSandbox } from './foreign-sandbox.ts'
export { hasControlCharacter, isWinPath, joinPath, withinWin } from './path-forms.ts'
export * from './places.ts'
export { baseLines, stateLines, writePolicy } from './policy.ts'
export type { PolicyFile } from './policy.ts'
export * from './sandbox-check.ts'
