// A patch's own sample files travel with it: into every computer's share store, behind one drive letter.
export { ContentShares } from './content-shares.ts'
export type { ContentSharesOptions, ShareAsk, ShareReport } from './options.ts'
export { rerootShared } from './reroot.ts'
export { ShareDrive, noLetterText } from './share-drive.ts'
export { restoreShareDrives } from './share-index.ts'
export { LIST_KIND, copyInto, parseShareList, shareOf, storePath } from './share-store.ts'
export type { SharedFolder } from './share-store.ts'
export { installedHere, shareable } from './shareable.ts'
