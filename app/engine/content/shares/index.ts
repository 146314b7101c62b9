// A patch's own sample files travel with it: into every computer's share store, behind one drive letter.
export { ContentShares } from './content-shares.ts'
export type { ContentSharesHooks, ContentSharesOptions, ShareAsk, ShareReport } from './options.ts'
export { rerootShared } from './reroot.ts'
export { SHARE_LETTERS, ShareDrive, lettersText, noLetterText, sameFolder } from './share-drive.ts'
export { restoreShareDrives } from './share-index.ts'
export { LIST_KIND, copyInto, parseShareList, sameSize, shareOf, storePath } from './share-store.ts'
export type { SharedFolder } from './share-store.ts'
export { PLAIN_FORMATS, SHARE_LIMITS, installedHere, shareable } from './shareable.ts'
