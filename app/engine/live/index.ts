// The engine's connection to Live: the bridge to the Remote Script, the mirror of Live's objects, this
// computer's settings and state files, and what ships with the app.
export * from './bridge/index.ts'
export * from './bundled.ts'
export { thisComputer } from './computer.ts'
export type { Computer } from './computer.ts'
export * from './edition.ts'
export * from './files/index.ts'
export * from './mirror/index.ts'
export { findPython } from './python.ts'
export type { Python, PythonPlace } from './python.ts'
export * from './settings/index.ts'
export * from './shipped/index.ts'
export * from './xml/index.ts'
