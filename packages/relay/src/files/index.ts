// The files that sessions share.
export { BlobError, BlobStore } from './blob-store.ts'
export type { BlobStoreOptions, UploadInto } from './blob-store.ts'
export { expireRooms, startExpiry, forgetSession } from './expire-rooms.ts'
export { statfsFree } from './free-space.ts'
export { READ_CHUNK, Upload } from './upload.ts'
