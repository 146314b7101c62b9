// What the app's files take, which of them may go, and their removal.
export { bytesOf, isCapped, isSpare } from './cleanup-plan.ts'
export { Cleaner, policyOf } from './cleaner.ts'
export type { Cleaned, CleanerOptions, StorageSettings } from './cleaner.ts'
export { CATEGORIES } from './scan-storage.ts'
export type { Category, RunningUse } from './scan-storage.ts'
export { docFiles, livePaths, owedPaths } from './session-scanner.ts'
