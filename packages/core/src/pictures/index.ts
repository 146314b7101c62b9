// Profile pictures: what an image is, whether it may be shared, and its metadata, all without
// decoding it.
export {
  MAX_PICTURE_BYTES,
  MAX_PICTURE_SIDE,
  PICTURE_MIME,
  SHARED_PICTURE_TYPES,
  pictureInfo,
  pictureProblem,
} from './picture-info.ts'
export { PNG_METADATA, PNG_SIGNATURE, WEBP_METADATA } from './picture-parts.ts'
export * from './picture-metadata.ts'
