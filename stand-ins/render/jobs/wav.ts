// WAV files: written as 32-bit floats in stereo, read from floats or 16, 24 or 32-bit integers.
import { readFileSync } from 'node:fs'

const FLOAT = 3
const EXTENSIBLE = 0xfffe

export interface Wav {
  rate: number
  /** The mean of the channels. */
  samples: Float32Array
}

/**
 * Copies into a new array, so a `subarray` of a longer sound is fine: the buffer behind `both`
 * holds these frames and nothing else.
 */
export function stereoBytes(sound: Float32Array): Buffer {
  const both = new Float32Array(sound.length * 2)
  for (let frame = 0; frame < sound.length; frame++)
    both[frame * 2] = both[frame * 2 + 1] = sound[frame]!
  return Buffer.from(both.buffer)
}

/**
 * A frame takes 8 bytes, two channels of 4. The size at offset 4 leaves out the first 8 bytes of
 * the file: 1000 frames give 8000 bytes of data and 8036 there.
 */
export function wavBytes({ rate, samples }: Wav): Buffer {
  const data = stereoBytes(samples)
  const head = Buffer.alloc(44)
  head.write('RIFF', 0)
  head.writeUInt32LE(36 + data.length, 4)
  head.write('WAVEfmt ', 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(FLOAT, 20)
  head.writeUInt16LE(2, 22)
  head.writeUInt32LE(rate, 24)
  head.writeUInt32LE(rate * 8, 28)
  head.writeUInt16LE(8, 32)
  head.writeUInt16LE(32, 34)
  head.write('data', 36)
  head.writeUInt32LE(data.length, 40)
  return Buffer.concat([head, data])
}

/**
 * The defaults fit what `stereoBytes` makes. Integers are divided by half their range, so -32768
 * in 16 bits becomes -1. An incomplete frame at the end is dropped.
 */
export function mixDown(data: Buffer, channels = 2, width = 4, float = true): Float32Array {
  const sampleAt = (at: number): number =>
    float ? data.readFloatLE(at) : data.readIntLE(at, width) / 2 ** (8 * width - 1)
  return new Float32Array(Math.floor(data.length / (channels * width))).map((_, frame) => {
    let sum = 0
    for (let channel = 0; channel < channels; channel++)
      sum += sampleAt((frame * channels + channel) * width)
    return sum / channels
  })
}

/** Throws unless the file is whole. */
export function readWav(path: string): Wav {
  const bytes = readFileSync(path)
  const chunks = new Map<string, Buffer>()
  for (let at = 12; at + 8 <= bytes.length;) {
    const end = at + 8 + bytes.readUInt32LE(at + 4)
    // A chunk that runs past the end of the file is left out, so a truncated `data` chunk counts
    // as absent and fails below.
    if (end <= bytes.length)
      chunks.set(bytes.toString('latin1', at, at + 4), bytes.subarray(at + 8, end))
    // Chunks start at even offsets: one of 5 bytes at 12 ends at 25, and the next starts at 26.
    at = end + (end % 2)
  }
  const [format, data] = [chunks.get('fmt '), chunks.get('data')]
  if (bytes.toString('latin1', 0, 4) !== 'RIFF' || !format || !data)
    throw new Error(`${path} is no whole WAV file`)
  // The extensible format keeps its real format code at offset 24.
  const float = format.readUInt16LE(format.readUInt16LE(0) === EXTENSIBLE ? 24 : 0) === FLOAT
  const samples = mixDown(data, format.readUInt16LE(2), format.readUInt16LE(14) / 8, float)
  return { rate: format.readUInt32LE(4), samples }
}
