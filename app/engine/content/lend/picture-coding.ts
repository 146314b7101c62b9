// A lent editor's picture travels as changed rectangles: the new pixels XOR those that the borrower
// holds, three bytes a pixel, so that whatever stayed the same compresses to almost nothing.
import zlib from 'node:zlib'

/** With its header a piece then fits the body of a direct frame. */
const MAX_PIECE = 900 * 1024

export const FRAME_CODECS = ['xz', 'xd'] as const
export type FrameCodec = (typeof FRAME_CODECS)[number]

export const HAS_ZSTD = typeof zlib.zstdCompressSync === 'function'
export const FRAME_DECODES: readonly FrameCodec[] = HAS_ZSTD ? FRAME_CODECS : ['xd']

const OPAQUE = 0xff000000

export type Rect = Record<'x' | 'y' | 'w' | 'h', number>

export interface Piece {
  rect: Rect
  payload: Buffer
}

/** Black when new. */
export class Picture {
  readonly W: number
  readonly H: number
  readonly bgra: Uint8Array
  /** The same bytes, a pixel a word; blue is the lowest byte on every system that Live runs on. */
  readonly pixels: Uint32Array

  constructor(W: number, H: number) {
    this.W = W
    this.H = H
    this.pixels = new Uint32Array(W * H)
    this.bgra = new Uint8Array(this.pixels.buffer)
  }

  get whole(): Rect {
    return { x: 0, y: 0, w: this.W, h: this.H }
  }

  holds({ x, y, w, h }: Rect): boolean {
    const inside = x >= 0 && y >= 0 && w > 0 && h > 0 && x + w <= this.W && y + h <= this.H
    return inside && [x, y, w, h].every(Number.isInteger)
  }

  /** `bgra` holds the rectangle's rows, tightly packed. */
  put({ x, y, w, h }: Rect, bgra: Uint8Array): void {
    for (let row = 0; row < h; row++) {
      this.bgra.set(bgra.subarray(row * w * 4, (row + 1) * w * 4), ((y + row) * this.W + x) * 4)
    }
  }
}

export function union(a: Rect | undefined, b: Rect): Rect {
  a ??= b
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  return { x, y, w: Math.max(a.x + a.w, b.x + b.w) - x, h: Math.max(a.y + a.h, b.y + b.h) - y }
}

export const compress = (codec: FrameCodec, bytes: Uint8Array): Buffer =>
  codec === 'xz'
    ? zlib.zstdCompressSync(bytes, { params: { [zlib.constants.ZSTD_c_compressionLevel]: 1 } })
    : zlib.deflateRawSync(bytes, { level: 1 })

/** Null unless the bytes give exactly `size` bytes; more than that is never produced. */
export function decompress(codec: FrameCodec, bytes: Uint8Array, size: number): Buffer | null {
  try {
    // In one piece, which spares a copy.
    const chunkSize = size + zlib.constants.Z_MIN_CHUNK
    const inflate = codec === 'xz' ? zlib.zstdDecompressSync : zlib.inflateRawSync
    const plain = inflate(bytes, { maxOutputLength: size, chunkSize })
    return plain.length === size ? plain : null
  } catch {
    return null
  }
}

/** The pieces, top to bottom. Afterwards `sent` equals `shown` inside the rectangle. */
export function codeRect(
  shown: Picture,
  sent: Picture,
  rect: Rect,
  codec: FrameCodec,
  maxPiece = MAX_PIECE,
): Piece[] {
  const { x, y, w, h } = rect
  const [now, held] = [shown.pixels, sent.pixels]
  const changes = new Uint8Array(w * h * 3)
  for (let row = 0, out = 0; row < h; row++) {
    const start = (y + row) * shown.W + x
    for (let at = start; at < start + w; at++, out += 3) {
      const change = now[at]! ^ held[at]!
      if (change === 0) continue
      held[at] = now[at]!
      changes[out] = change
      changes[out + 1] = change >>> 8
      changes[out + 2] = change >>> 16
    }
  }

  const band = (first: number, rows: number): Piece[] => {
    const payload = compress(codec, changes.subarray(first * w * 3, (first + rows) * w * 3))
    if (payload.length <= maxPiece || rows === 1)
      return [{ rect: { x, y: y + first, w, h: rows }, payload }]
    const top = Math.ceil(rows / 2)
    return [...band(first, top), ...band(first + top, rows - top)]
  }
  return band(0, h)
}

/** Applies a piece and gives its rectangle as RGBA. Null, with the picture unchanged, when it can't. */
export function decodeRect(
  picture: Picture,
  rect: Rect,
  codec: FrameCodec,
  payload: Uint8Array,
): Uint8Array | null {
  const { x, y, w, h } = rect
  const changes = picture.holds(rect) && decompress(codec, payload, w * h * 3)
  if (!changes) return null
  const { pixels } = picture
  for (let row = 0, from = 0; row < h; row++) {
    const start = (y + row) * picture.W + x
    for (let at = start; at < start + w; at++, from += 3) {
      const change = changes[from]! | (changes[from + 1]! << 8) | (changes[from + 2]! << 16)
      pixels[at] = (pixels[at]! ^ change) | OPAQUE
    }
  }
  return rgbaOf(picture, rect)
}

export function rgbaOf({ W, pixels }: Picture, { x, y, w, h }: Rect): Uint8Array {
  const rgba = new Uint32Array(w * h)
  for (let row = 0, out = 0; row < h; row++) {
    const start = (y + row) * W + x
    for (let at = start; at < start + w; at++) {
      const pixel = pixels[at]!
      rgba[out++] = OPAQUE | ((pixel & 0xff) << 16) | (pixel & 0xff00) | ((pixel >>> 16) & 0xff)
    }
  }
  return new Uint8Array(rgba.buffer)
}
