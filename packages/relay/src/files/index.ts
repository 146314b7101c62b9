// The files that sessions share.
export {
  BlobError,
  BlobStore,
  type BlobStoreOptions,
  type ByteRange,
  type UploadInto,
} from './blob-store.ts'
export { expireRooms, startExpiry } from './expire-rooms.ts'
export { statfsFree } from './free-space.ts'
export { forgetSession } from './forget-session.ts'
export { READ_CHUNK, Upload } from './upload.ts'
