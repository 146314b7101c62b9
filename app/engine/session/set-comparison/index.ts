// Whether Live's open Set is exactly its file, found out beside the engine's event loop.
export { compareSetApart, setFileWorker } from './compare-apart.ts'
export type { SetComparison } from './compare-apart.ts'
