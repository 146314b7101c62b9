// A photo tells where and when it was taken. These find and remove what a picture says besides its
// pixels.
import { pictureInfo } from './picture-info.ts'
import {
  JPEG_END,
  PNG_END,
  PNG_SIGNATURE,
  jpegParts,
  pngParts,
  viewOf,
  webpParts,
} from './picture-parts.ts'
import type { MetadataKind, PicturePart } from './picture-parts.ts'

const WEBP_HEAD = 12
/** The bits by which a WebP file announces an ICC profile, EXIF and XMP. */
const WEBP_METADATA_FLAGS = 32 | 8 | 4

/** The kinds of metadata that the picture carries, sorted by name. */
export function pictureMetadata(bytes: Uint8Array): MetadataKind[] {
  const kinds = new Set<MetadataKind>()
  for (const { metadata } of partsOf(bytes)) if (metadata) kinds.add(metadata)
  return [...kinds].toSorted()
}

/** The picture without its metadata, or null when it is damaged or of a kind that isn't shared. */
export function stripPictureMetadata(bytes: Uint8Array): Uint8Array<ArrayBuffer> | null {
  switch (pictureInfo(bytes)?.type) {
    case 'jpeg':
      return keepUpTo(JPEG_END, bytes.subarray(0, 2), bytes)
    case 'png':
      return keepUpTo(PNG_END, bytes.subarray(0, PNG_SIGNATURE.length), bytes)
    case 'webp':
      return stripWebp(bytes)
    default:
      return null
  }
}

function partsOf(bytes: Uint8Array): Iterable<PicturePart> {
  switch (pictureInfo(bytes)?.type) {
    case 'jpeg':
      return jpegParts(bytes)
    case 'png':
      return pngParts(bytes)
    case 'webp':
      return webpParts(bytes)
    default:
      return []
  }
}

/** The head and all that is no metadata, as far as the part that ends the file. */
function keepUpTo(
  last: string | number,
  head: Uint8Array,
  bytes: Uint8Array,
): Uint8Array<ArrayBuffer> | null {
  const kept = [head]
  for (const part of partsOf(bytes)) {
    if (!part.metadata) kept.push(bytes.subarray(part.start, part.end))
    if (part.type === last) return join(kept)
  }
  return null
}

function stripWebp(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const kept = [bytes.subarray(0, WEBP_HEAD)]
  for (const { start, end, metadata } of webpParts(bytes)) {
    if (!metadata) kept.push(bytes.subarray(start, end))
  }
  const picture = join(kept)
  viewOf(picture).setUint32(4, picture.length - 8, true)
  for (const { type, start, end } of webpParts(picture)) {
    if (type === 'VP8X' && end - start > 8) picture[start + 8]! &= ~WEBP_METADATA_FLAGS
  }
  return picture
}

function join(pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0))
  let at = 0
  for (const piece of pieces) {
    joined.set(piece, at)
    at += piece.length
  }
  return joined
}
