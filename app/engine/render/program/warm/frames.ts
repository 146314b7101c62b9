// The frames on a warm instance's pipes: two lengths, a head, binary data. A plug-in may write text
// between them, so the reader can find its way back to the next frame.
import { isPlainObject, parseJson } from '@vantoro/core'

export type FrameHead = Record<string, unknown>

export interface WarmFrame {
  head: FrameHead
  data: Buffer
}

const LENGTHS = 8
const LONGEST_HEAD = 16 * 2 ** 20
const LONGEST_DATA = 512 * 2 ** 20
const OPENING_BRACE = 123

export function encodeFrame(head: string, data: Uint8Array = new Uint8Array()): Buffer {
  const text = Buffer.from(head)
  const lengths = Buffer.alloc(LENGTHS)
  lengths.writeUInt32LE(text.length, 0)
  lengths.writeUInt32LE(data.length, 4)
  return Buffer.concat([lengths, text, data])
}

/** A copy, since the data needn't be aligned. Every system that Live runs on is little-endian. */
export const floatsOf = (data: Uint8Array): Float32Array =>
  new Float32Array(new Uint8Array(data.subarray(0, data.length - (data.length % 4))).buffer)

const headEnd = (bytes: Buffer, at: number): number => at + LENGTHS + bytes.readUInt32LE(at)

function isPlausible(bytes: Buffer, at: number): boolean {
  if ((bytes[at + LENGTHS] ?? OPENING_BRACE) !== OPENING_BRACE) return false
  const head = bytes.readUInt32LE(at)
  return head >= 2 && head <= LONGEST_HEAD && bytes.readUInt32LE(at + 4) <= LONGEST_DATA
}

function headAt(bytes: Buffer, at: number): FrameHead | undefined {
  const head = parseJson(bytes.toString('utf8', at + LENGTHS, headEnd(bytes, at)))
  return isPlainObject(head) ? head : undefined
}

/** A head that isn't all there yet may still parse. */
const mayParse = (bytes: Buffer, at: number): boolean =>
  headEnd(bytes, at) > bytes.length || headAt(bytes, at) !== undefined

/** Where the next frame starts, or else the last bytes, which may become its lengths. */
function nextStart(bytes: Buffer): number {
  for (let at = 1; at + LENGTHS < bytes.length; at++) {
    if (isPlausible(bytes, at) && mayParse(bytes, at)) return at
  }
  return Math.max(1, bytes.length - LENGTHS)
}

export class FrameReader {
  /** Bytes that were no frame. */
  skipped = 0
  private pieces: Buffer[] = []
  private buffered = 0
  /** Pieces are joined only once this much is there, or a large frame would be copied for each. */
  private needed = LENGTHS
  private resyncing = false

  /** The frames that this piece completes. */
  push(piece: Buffer): WarmFrame[] {
    this.pieces.push(piece)
    this.buffered += piece.length
    if (this.buffered < this.needed) return []

    const frames: WarmFrame[] = []
    let bytes = Buffer.concat(this.pieces)
    this.needed = LENGTHS
    while (bytes.length >= LENGTHS) {
      if (!isPlausible(bytes, 0) || (this.resyncing && !mayParse(bytes, 0))) {
        const start = nextStart(bytes)
        this.skipped += start
        this.resyncing = true
        bytes = bytes.subarray(start)
        continue
      }
      const dataStart = headEnd(bytes, 0)
      const end = dataStart + bytes.readUInt32LE(4)
      if (bytes.length < end) {
        // The head's first byte and then the whole head can each show that this is no frame.
        this.needed = [LENGTHS + 1, dataStart].find((step) => step > bytes.length) ?? end
        break
      }
      this.resyncing = false
      const head = headAt(bytes, 0) ?? { event: 'garbled' }
      frames.push({ head, data: Buffer.from(bytes.subarray(dataStart, end)) })
      bytes = bytes.subarray(end)
    }
    this.pieces = [bytes]
    this.buffered = bytes.length
    return frames
  }
}
