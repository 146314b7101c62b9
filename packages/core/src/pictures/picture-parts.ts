// The parts that a JPEG, PNG or WebP file is made of, and which of them are metadata. A walk over a
// damaged file ends early: it never throws and never reaches the file's last part.

export type MetadataKind = 'exif' | 'xmp' | 'icc' | 'text' | 'comment' | 'time'

export interface PicturePart {
  /** A chunk's four characters or a segment's marker. */
  type: string | number
  start: number
  end: number
  metadata?: MetadataKind | undefined
}

export const PNG_SIGNATURE: readonly number[] = [137, 80, 78, 71, 13, 10, 26, 10]
export const PNG_END = 'IEND'
export const JPEG_END = 217
export const JPEG_SCAN = 218

const PNG_METADATA: ReadonlyMap<string, MetadataKind> = new Map([
  ['eXIf', 'exif'],
  ['tEXt', 'text'],
  ['zTXt', 'text'],
  ['iTXt', 'text'],
  ['iCCP', 'icc'],
  ['tIME', 'time'],
])
const WEBP_METADATA: ReadonlyMap<string, MetadataKind> = new Map([
  ['EXIF', 'exif'],
  ['XMP ', 'xmp'],
  ['ICCP', 'icc'],
])

export function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

export function textAt(bytes: Uint8Array, at: number, length = 4): string {
  return String.fromCharCode(...bytes.subarray(at, at + length))
}

export function* pngParts(bytes: Uint8Array): Generator<PicturePart> {
  const view = viewOf(bytes)
  let start = PNG_SIGNATURE.length
  while (start + 12 <= bytes.length) {
    const end = start + 12 + view.getUint32(start)
    if (end > bytes.length) return
    const type = textAt(bytes, start + 4)
    yield { type, start, end, metadata: PNG_METADATA.get(type) }
    start = end
  }
}

export function* webpParts(bytes: Uint8Array): Generator<PicturePart> {
  const view = viewOf(bytes)
  const fileEnd = Math.min(8 + view.getUint32(4, true), bytes.length)
  let start = 12
  while (start + 8 <= fileEnd) {
    const size = view.getUint32(start + 4, true)
    const end = start + 8 + size + (size % 2)
    if (end > fileEnd) return
    const type = textAt(bytes, start)
    yield { type, start, end, metadata: WEBP_METADATA.get(type) }
    start = end
  }
}

export function* jpegParts(bytes: Uint8Array): Generator<PicturePart> {
  const view = viewOf(bytes)
  let at = 2
  while (bytes[at] === 0xff) {
    // Any number of fill bytes may stand before a marker.
    while (bytes[at] === 0xff) at++
    const type = bytes[at]
    if (type === undefined) return
    const start = at - 1
    at++
    if (type === JPEG_END || isBare(type)) {
      yield { type, start, end: at }
      if (type === JPEG_END) return
      continue
    }
    if (at + 2 > bytes.length) return
    const length = view.getUint16(at)
    if (length < 2 || at + length > bytes.length) return
    at += length
    if (type === JPEG_SCAN) at = scanEnd(bytes, at)
    yield { type, start, end: at, metadata: jpegMetadata(type, textAt(bytes, start + 4)) }
  }
}

const isRestart = (marker: number | undefined): boolean =>
  marker !== undefined && marker >= 208 && marker <= 215

/** Markers that stand alone, without a length. */
const isBare = (marker: number): boolean => isRestart(marker) || marker === 1

/** Where the entropy-coded data that follows a scan's header ends. */
function scanEnd(bytes: Uint8Array, from: number): number {
  let at = from
  while (at < bytes.length) {
    const next = bytes[at + 1]
    if (bytes[at] !== 0xff || next === 0xff) at++
    else if (next === 0 || isRestart(next)) at += 2
    else break
  }
  return at
}

function jpegMetadata(marker: number, label: string): MetadataKind | undefined {
  if (marker === 254) return 'comment'
  // APP14 says how the colours are coded: without it they come out wrong.
  if (marker < 224 || marker > 239 || marker === 238) return undefined
  if (marker === 224) return 'text'
  if (marker === 225) return label === 'Exif' ? 'exif' : 'xmp'
  return marker === 226 ? 'icc' : 'exif'
}
