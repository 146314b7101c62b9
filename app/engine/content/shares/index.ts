// A patch's own sample files travel with it: into every computer's share store, behind one drive letter.
export { ContentShares } from './content-shares.ts'
export type { ContentSharesOptions, ShareAsk, ShareReport } from './options.ts'
export { restoreShareDrives } from './share-index.ts'
export { shareOf } from './share-store.ts'
export type { SharedFolder } from './share-store.ts'
export { shareable } from './shareable.ts'
