// The files that sessions share.
export {
  BlobError,
  BlobStore,
  type BlobStoreOptions,
  type ByteRange,
  type UploadInto,
} from './blob-store.ts'
export { expireRooms, startExpiry, forgetSession } from './expire-rooms.ts'
export { statfsFree } from './free-space.ts'
export { READ_CHUNK, Upload } from './upload.ts'
