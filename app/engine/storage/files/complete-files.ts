// Whether a sound file is complete: Live writes its takes while it records, and a file's end may be
// preallocated space that was never written.
import { open, utimes } from 'node:fs/promises'
import { systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'

const MAX_CHUNKS = 10_000
const SMALLEST_WAV = 44
const FILE_HEADER = 12
const CHUNK_HEADER = 8
/** The header's placeholder until the recording ends. */
const NO_LENGTH_YET = 0xffffffff
const PAST_MS = 60_000

/** Reads up to `length` bytes at a position. */
export type ReadAt = (position: number, length: number) => Promise<Buffer>

/** How many of the file's bytes are a complete WAV file; null when they aren't (yet). */
export async function wavLength(size: number, read: ReadAt): Promise<number | null> {
  if (size < SMALLEST_WAV) return null
  const header = await read(0, FILE_HEADER)
  if (header.length < FILE_HEADER) return null
  if (header.toString('latin1', 0, 4) !== 'RIFF') return null
  if (header.toString('latin1', 8) !== 'WAVE') return null
  const length = header.readUInt32LE(4)
  const end = CHUNK_HEADER + length
  if (length === NO_LENGTH_YET || end < SMALLEST_WAV || end > size) return null
  let at = FILE_HEADER
  let sound = false
  for (let chunks = 0; at + CHUNK_HEADER <= end; chunks++) {
    if (chunks === MAX_CHUNKS) return null
    const chunk = await read(at, CHUNK_HEADER)
    if (chunk.length < CHUNK_HEADER) return null
    sound ||= chunk.toString('latin1', 0, 4) === 'data'
    const bytes = chunk.readUInt32LE(4)
    // Chunks begin at even offsets.
    at += CHUNK_HEADER + bytes + (bytes % 2)
  }
  return sound && at === end ? end : null
}

export async function finishedWavLength(path: string): Promise<number | null> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    return await wavLength(size, async (position, length) => {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
      return buffer.subarray(0, bytesRead)
    })
  } finally {
    await file.close()
  }
}

/** Backdates a finished file, so that it is shared without waiting for it to settle. */
export async function wroteWhole(path: string, clock: Clock = systemClock): Promise<void> {
  const then = new Date(clock.now() - PAST_MS)
  await utimes(path, then, then)
}
