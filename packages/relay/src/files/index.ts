// The files that sessions share.
export { BlobStore } from './blob-store.ts'
export type { UploadInto } from './blob-store.ts'
export { startExpiry, forgetSession } from './expire-rooms.ts'
export { keepsFloor } from './free-space.ts'
export { MOST_AT_ONCE, PART_BYTES, PartedUploads } from './parted-uploads.ts'
export type { PartedUpload } from './parted-uploads.ts'
export { Upload } from './upload.ts'
export { FreeSpace, statfsFree } from './free-space.ts'
