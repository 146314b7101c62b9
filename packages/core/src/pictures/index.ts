// Profile pictures: what an image is, whether it may be shared, and its metadata, all without
// decoding it.
export * from './picture-info.ts'
export { PNG_METADATA, PNG_SIGNATURE, WEBP_METADATA } from './picture-parts.ts'
export type { MetadataKind } from './picture-parts.ts'
export * from './picture-metadata.ts'
