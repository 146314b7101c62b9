// Connects the folder ledger to the running session.
export { FolderRuntime } from './folder-runtime.ts'
