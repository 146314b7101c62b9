// The files that sessions share.
export { BlobStore } from './blob-store.ts'
export type { BlobStoreOptions, UploadInto } from './blob-store.ts'
export { expireRooms, startExpiry, forgetSession } from './expire-rooms.ts'
export { Upload } from './upload.ts'
