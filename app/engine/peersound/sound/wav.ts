// Sound in memory, and the WAV files that carry it between peers.
import { existsSync } from 'node:fs'
import { mkdir, open, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { removeWhenFree, renameWithRetry } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { wroteWhole } from '../../storage/index.ts'

/**
 * Turns interleaved stereo samples into WAV bytes and back, and gives a file its final name only
 * once its bytes are written. Writing goes from writeSound through wavFile, which settles one
 * sample format for the whole file, to writeWhole, which fills a part file and renames it. Reading
 * goes through readSound, which walks the chunks and hands format and data to decode, where mono
 * becomes two equal channels. Both conversions work in blocks and let the event loop turn between
 * them while they scan or decode.
 */
export const WAV_HEADER = 44
const PCM = 1
const FLOAT = 3
/**
 * The largest 24-bit signed integer, 2 ** 23 - 1, so that samples from -1 to 1 can't overflow.
 */
const FULL_SCALE = 8_388_607

export interface Sound {
  rate: number
  /** Left and right, interleaved. */
  frames: Float32Array
}

export const secondsOf = ({ frames, rate }: Sound): number => frames.length / 2 / rate

export function joinFrames(parts: readonly Float32Array[]): Float32Array {
  const joined = new Float32Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    joined.set(part, at)
    at += part.length
  }
  return joined
}

/** Samples converted between two turns of the event loop. */
const BLOCK = 2 ** 17

/**
 * NaN compares as false and doesn't ask for floats; encode writes it as 0.
 */
function wouldClip(samples: Float32Array): boolean {
  for (let i = 0; i < samples.length; i++) if (Math.abs(samples[i]!) > 1) return true
  return false
}

/**
 * `samples` counts both channels. For 96,000 samples at 48,000 Hz in 24 bits, the data takes
 * 288,000 bytes, which is also the bytes per second, and a frame takes 6.
 */
function wavHeader(samples: number, rate: number, isFloat: boolean): Buffer {
  const width = isFloat ? 4 : 3
  const size = samples * width
  const bytes = Buffer.alloc(WAV_HEADER)
  bytes.write('RIFF')
  // This size leaves out the first eight bytes, hence 36 of the header's 44.
  bytes.writeUInt32LE(36 + size, 4)
  bytes.write('WAVEfmt ', 8)
  bytes.writeUInt32LE(16, 16)
  bytes.writeUInt16LE(isFloat ? FLOAT : PCM, 20)
  bytes.writeUInt16LE(2, 22)
  bytes.writeUInt32LE(rate, 24)
  bytes.writeUInt32LE(rate * 2 * width, 28)
  bytes.writeUInt16LE(2 * width, 32)
  bytes.writeUInt16LE(8 * width, 34)
  bytes.write('data', 36)
  bytes.writeUInt32LE(size, 40)
  return bytes
}

function encode(samples: Float32Array, isFloat: boolean): Buffer {
  const bytes = Buffer.alloc(samples.length * (isFloat ? 4 : 3))
  for (let i = 0; i < samples.length; i++) {
    const sample = Number.isFinite(samples[i]) ? samples[i]! : 0
    if (isFloat) bytes.writeFloatLE(sample, 4 * i)
    else {
      const value = Math.round(sample * FULL_SCALE)
      // A Buffer keeps the low eight bits of what it is given, so negative values come out in
      // two's complement: -0.5 rounds to -4,194,303 and is stored as 01 00 C0.
      bytes[3 * i] = value
      bytes[3 * i + 1] = value >> 8
      bytes[3 * i + 2] = value >> 16
    }
  }
  return bytes
}

/** The file's bytes, block by block: 24-bit integers, or floats when those would clip. */
export async function* wavFile(frames: Float32Array, rate: number): AsyncGenerator<Buffer> {
  const blocks: Float32Array[] = []
  let isFloat = false
  for (let at = 0; at < frames.length; at += BLOCK) {
    // A view, not a copy: `frames` must stay unchanged until the last block has been yielded.
    blocks.push(frames.subarray(at, at + BLOCK))
    isFloat ||= wouldClip(blocks.at(-1)!)
    await nextTurn()
  }
  // The header names the format and goes first, so every block must have been scanned by now. One
  // loud sample in the last block makes the whole file float.
  yield wavHeader(frames.length, rate, isFloat)
  for (const block of blocks) yield encode(block, isFloat)
}

async function decode(format: Buffer, data: Buffer): Promise<Sound | undefined> {
  const [tag, channels] = [format.readUInt16LE(0), format.readUInt16LE(2)]
  const bits = format.readUInt16LE(14)
  const isFloat = tag === FLOAT && bits === 32
  if (channels !== 1 && channels !== 2) return undefined
  if (!isFloat && (tag !== PCM || ![16, 24, 32].includes(bits))) return undefined
  const width = bits / 8
  // For 24 bits this is 8,388,608, so a stored 4,194,304 becomes 0.5.
  const scale = 2 ** (bits - 1)
  const sampleAt = (i: number): number =>
    isFloat ? data.readFloatLE(i * width) : data.readIntLE(i * width, width) / scale
  // An incomplete last frame is dropped: 10 bytes of 16-bit stereo give two frames.
  const frames = new Float32Array(2 * Math.floor(data.length / width / channels))
  const fill = (from: number, to: number): void => {
    // For mono, outputs 0 and 1 both take sample 0, outputs 2 and 3 take sample 1.
    for (let i = from; i < to; i++) frames[i] = sampleAt(channels === 1 ? i >> 1 : i)
  }
  for (let at = 0; at < frames.length; at += BLOCK) {
    fill(at, Math.min(at + BLOCK, frames.length))
    await nextTurn()
  }
  return { rate: format.readUInt32LE(4), frames }
}

export async function readSound(path: string): Promise<Sound | undefined> {
  const bytes = await readFile(path).catch(() => undefined)
  // A file that can't be read, is too short or isn't a WAV gives undefined, never an exception.
  if (!bytes || bytes.length < WAV_HEADER) return undefined
  const idAt = (at: number): string => bytes.toString('latin1', at, at + 4)
  if (idAt(0) !== 'RIFF' || idAt(8) !== 'WAVE') return undefined
  let format: Buffer | undefined
  for (let at = 12; at + 8 <= bytes.length;) {
    const size = bytes.readUInt32LE(at + 4)
    const body = at + 8
    // Data that comes before any format chunk gives undefined. A size beyond the end of the file
    // gives the bytes that are there.
    if (idAt(at) === 'data') return format && decode(format, bytes.subarray(body, body + size))
    if (idAt(at) === 'fmt ' && body + 16 <= bytes.length) format = bytes.subarray(body, body + 16)
    // Chunks start at even offsets, so a body of 5 bytes is followed by one of padding.
    at = body + size + (size % 2)
  }
  return undefined
}

/** Of a file whose format chunk comes first. */
export async function wavRate(path: string): Promise<number | undefined> {
  try {
    await using file = await open(path)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(WAV_HEADER), 0, WAV_HEADER, 0)
    if (bytesRead < WAV_HEADER || buffer.toString('latin1', 0, 4) !== 'RIFF') return undefined
    // The format chunk's body begins at byte 20, and the rate is 4 bytes into it.
    const rate = buffer.readUInt32LE(24)
    return rate >= 8000 && rate <= 384_000 ? rate : undefined
  } catch {
    return undefined
  }
}

type Writer = Pick<Computer, 'pid' | 'clock' | 'folders'>

/** Nobody ever sees half of the file under its name. */
export async function writeWhole(
  path: string,
  data: AsyncIterable<Buffer> | string,
  by: Writer,
): Promise<void> {
  // Must come before mkdir, which would create the missing folders.
  by.folders.assertFolderKnownIn(dirname(path))
  // In the same folder as the target, so that the rename doesn't cross file systems; the pid keeps
  // the part files of two processes apart.
  const part = `${path}.${by.pid}.part`
  await mkdir(dirname(path), { recursive: true })
  try {
    await writeFile(part, data)
    await wroteWhole(part, by.clock)
    await renameWithRetry(part, path, by)
  } finally {
    // Also runs after a failed write or rename, so that no part file is left behind.
    await removeWhenFree(part, by)
  }
}

export const writeSound = (path: string, { frames, rate }: Sound, by: Writer): Promise<void> =>
  writeWhole(path, wavFile(frames, rate), by)

/** For a file whose name says what it holds. */
export async function writeSoundOnce(path: string, sound: Sound, by: Writer): Promise<void> {
  by.folders.assertFolderKnownIn(dirname(path))
  // A file already there is kept without a look at its content.
  if (!existsSync(path)) await writeSound(path, sound, by)
}
