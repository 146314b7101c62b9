// Compares two Set files beside the engine's event loop.
export { compareForResync, compareSetApart, setFileWorker } from './compare-apart.ts'
export type { SetComparison } from './compare-apart.ts'
