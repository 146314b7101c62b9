// What an image file says it is, and whether it may be a profile picture.
import { JPEG_SCAN, PNG_SIGNATURE, jpegParts, textAt, viewOf } from './picture-parts.ts'

export type PictureType = 'jpeg' | 'png' | 'webp' | 'gif'

export interface PictureInfo {
  type: PictureType
  width: number
  height: number
}

export const MAX_PICTURE_BYTES = 64 * 1024
/** In pixels. */
const MAX_PICTURE_SIDE = 1024
const SHARED_PICTURE_TYPES: readonly PictureType[] = ['jpeg', 'png', 'webp']
export const PICTURE_MIME: Readonly<Record<PictureType, string>> = {
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
}

type Size = [width: number, height: number]

/** Null when the bytes are no image that is known here, or one without a size. */
export function pictureInfo(bytes: Uint8Array): PictureInfo | null {
  const type = typeOf(bytes)
  if (type === null) return null
  const [width, height] = SIZES[type](bytes, viewOf(bytes)) ?? [0, 0]
  return width > 0 && height > 0 ? { type, width, height } : null
}

/** Why the bytes can't be a shared picture, or null when they can. */
export function pictureProblem(bytes: Uint8Array): string | null {
  if (bytes.length === 0) return 'the picture is empty'
  if (bytes.length > MAX_PICTURE_BYTES) return 'the picture is larger than 64 KB'
  const info = pictureInfo(bytes)
  if (!info || !SHARED_PICTURE_TYPES.includes(info.type)) {
    return "the picture isn't a JPEG, PNG or WebP image"
  }
  return Math.max(info.width, info.height) > MAX_PICTURE_SIDE
    ? 'the picture is larger than 1024 pixels a side'
    : null
}

function typeOf(bytes: Uint8Array): PictureType | null {
  const { length } = bytes
  if (length >= 24 && isPng(bytes) && textAt(bytes, 12) === 'IHDR') return 'png'
  if (length >= 10 && ['GIF87a', 'GIF89a'].includes(textAt(bytes, 0, 6))) return 'gif'
  if (length >= 30 && textAt(bytes, 0) === 'RIFF' && textAt(bytes, 8) === 'WEBP') return 'webp'
  if (length >= 4 && bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff) return 'jpeg'
  return null
}

const isPng = (bytes: Uint8Array): boolean => PNG_SIGNATURE.every((byte, i) => bytes[i] === byte)

const SIZES: Record<PictureType, (bytes: Uint8Array, view: DataView) => Size | null> = {
  png: (_, view) => [view.getUint32(16), view.getUint32(20)],
  gif: (_, view) => [view.getUint16(6, true), view.getUint16(8, true)],
  webp: webpSize,
  jpeg: jpegSize,
}

function webpSize(bytes: Uint8Array, view: DataView): Size | null {
  switch (textAt(bytes, 12)) {
    case 'VP8 ':
      if (bytes[23] !== 157 || bytes[24] !== 1 || bytes[25] !== 42) return null
      return [view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff]
    case 'VP8L': {
      if (bytes[20] !== 47) return null
      const sides = view.getUint32(21, true)
      return [(sides & 0x3fff) + 1, ((sides >>> 14) & 0x3fff) + 1]
    }
    case 'VP8X':
      // Two numbers of three bytes each.
      return [(view.getUint32(23, true) >>> 8) + 1, (view.getUint32(26, true) >>> 8) + 1]
    default:
      return null
  }
}

function jpegSize(bytes: Uint8Array, view: DataView): Size | null {
  for (const { type, start, end } of jpegParts(bytes)) {
    if (type === JPEG_SCAN) return null
    if (!isFrame(type as number)) continue
    return end - start >= 9 ? [view.getUint16(start + 7), view.getUint16(start + 5)] : null
  }
  return null
}

const isFrame = (marker: number): boolean =>
  marker >= 192 && marker <= 207 && ![196, 200, 204].includes(marker)
