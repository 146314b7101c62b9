// The zlib and gzip streams inside a state, and compressing one again into the room that it had.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { constants, crc32, deflate, gzip, inflate, inflateRaw } from 'node:zlib'
import { SLICE_BYTES } from './state-paths.ts'

const MAX_BLOCK_TRIES = 4096
const MAX_INFLATED = 256 * 2 ** 20
const SHORTEST_BLOCK = 8
const GZIP_TRAILER = 8
const GZIP_FLAG = { headerCrc: 2, extra: 4, name: 8, comment: 16, reserved: 0xe0 }

const COMPRESS = { zlib: promisify(deflate), gzip: promisify(gzip) }
const SETTINGS = [9, 6, 8, 7, 5, 4, 3, 2, 1].flatMap((level) =>
  [8, 9].flatMap((memLevel) =>
    [constants.Z_DEFAULT_STRATEGY, constants.Z_FILTERED].map((strategy) => ({
      level,
      memLevel,
      strategy,
    })),
  ),
)

export interface CompressedBlock {
  kind: 'zlib' | 'gzip'
  start: number
  /** In the state, with header and trailer. */
  length: number
  /** Inflated. */
  data: Buffer
}

/** The length of the gzip header at this offset; 0 when there is none. */
function gzipHeader(state: Buffer, at: number): number {
  const flags = state[at + 3] ?? GZIP_FLAG.reserved
  if (state[at] !== 0x1f || state[at + 1] !== 0x8b || state[at + 2] !== 8) return 0
  if (flags & GZIP_FLAG.reserved) return 0
  let end = at + 10
  if (flags & GZIP_FLAG.extra) {
    if (end + 2 > state.length) return 0
    end += 2 + state.readUInt16LE(end)
  }
  for (const text of [GZIP_FLAG.name, GZIP_FLAG.comment]) {
    if (flags & text) end = state.indexOf(0, end) + 1
    if (end === 0) return 0
  }
  if (flags & GZIP_FLAG.headerCrc) end += 2
  return end <= state.length ? end - at : 0
}

/** The first offset in the range at which a stream may begin; else the range's end. */
function nextCandidate(state: Buffer, from: number, to: number): number {
  for (let at = from; at < to; at++) {
    const byte = state[at]
    if (byte === 0x78 ? state.readUInt16BE(at) % 31 === 0 : byte === 0x1f && gzipHeader(state, at))
      return at
  }
  return to
}

/** The stream at the start of `bytes`, and how many of them it took. */
function inflated(
  method: typeof inflate,
  bytes: Buffer,
): Promise<{ data: Buffer; taken: number } | null> {
  return new Promise((resolve) => {
    method(bytes, { info: true, maxOutputLength: MAX_INFLATED }, (error, result) => {
      // Node's types don't know what `info` does to the result.
      const info = result as unknown as { buffer: Buffer; engine: { bytesWritten: number } }
      resolve(error ? null : { data: info.buffer, taken: info.engine.bytesWritten })
    })
  })
}

/** Most chance zlib headers ask for a dictionary, or go on with the reserved block type: no inflater needed. */
const mayInflate = (state: Buffer, at: number): boolean =>
  (state[at + 1]! & 0x20) === 0 && (state[at + 2]! & 6) !== 6

async function blockAt(state: Buffer, start: number): Promise<CompressedBlock | null> {
  const header = gzipHeader(state, start)
  if (!header && !mayInflate(state, start)) return null
  const stream = await inflated(header ? inflateRaw : inflate, state.subarray(start + header))
  if (!stream || stream.data.length < SHORTEST_BLOCK) return null
  const { data, taken } = stream
  if (!header) return { kind: 'zlib', start, length: taken, data }
  const trailer = start + header + taken
  const agrees =
    trailer + GZIP_TRAILER <= state.length &&
    state.readUInt32LE(trailer) === crc32(data) &&
    state.readUInt32LE(trailer + 4) === data.length
  return agrees ? { kind: 'gzip', start, length: header + taken + GZIP_TRAILER, data } : null
}

/** Blocks inside blocks aren't looked for. */
export async function compressedBlocks(
  state: Buffer,
  tries = MAX_BLOCK_TRIES,
): Promise<CompressedBlock[]> {
  const blocks: CompressedBlock[] = []
  const end = state.length - 2
  for (let at = 0, tried = 0; at < end && tried < tries;) {
    const sliceEnd = Math.min(end, at + SLICE_BYTES)
    at = nextCandidate(state, at, sliceEnd)
    if (at === sliceEnd) {
      await nextTurn()
      continue
    }
    tried++
    const block = await blockAt(state, at)
    if (block) blocks.push(block)
    at += block?.length ?? 1
  }
  return blocks
}

/** The data compressed into exactly `length` bytes, with as few zeros after it as can be; null when it doesn't fit. */
export async function refit(
  kind: CompressedBlock['kind'],
  data: Buffer,
  length: number,
): Promise<Buffer | null> {
  let best: Buffer | undefined
  for (const setting of SETTINGS) {
    const made = await COMPRESS[kind](data, setting)
    if (made.length === length) return made
    if (made.length < length && made.length > (best?.length ?? 0)) best = made
  }
  return best ? Buffer.concat([best], length) : null
}
