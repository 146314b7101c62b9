// What in a storage folder is the app's own. The folder may be one that the person also uses.
export { CONTENT_FILE, isOwnFile } from './own-files.ts'
export { OwnRemovalError, removeOwn, removeOwnFiles } from './remove-own.ts'
export type { OwnRemoval } from './remove-own.ts'
export { SHARES_INDEX, ShareMap, isShareFace, readShareFiles } from './share-map.ts'
export type { Step } from './share-map.ts'
