// Profile pictures: what an image is, whether it may be shared, and its metadata, all without
// decoding it.
export { MAX_PICTURE_BYTES, PICTURE_MIME, pictureInfo, pictureProblem } from './picture-info.ts'
export * from './picture-metadata.ts'
