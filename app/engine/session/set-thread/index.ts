// Long work on Set files, on a thread beside the engine's event loop.
export { compareSetApart, setFileWorker, workApart } from './set-thread.ts'
export type { SetComparison } from './set-thread.ts'
