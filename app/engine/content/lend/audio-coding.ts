// A lent plug-in's sound travels as blocks of interleaved 16-bit stereo; silence costs no bytes.
import { clamp } from '@vantoro/core'
import { HAS_ZSTD, compress, decompress } from './picture-coding.ts'

export const AUDIO = ['s16', 's16z', 'zero'] as const
export type AudioCoding = (typeof AUDIO)[number]

const FULL_SCALE = 32767

/**
 * An empty block counts as silence too. The packed form is used only when it is really smaller, so
 * a short block may stay plain.
 */
export function encodeAudio(samples: Float32Array): { c: AudioCoding; payload: Uint8Array } {
  if (samples.every((sample) => sample === 0)) return { c: 'zero', payload: new Uint8Array() }
  const plain = Buffer.alloc(samples.length * 2)
  // The "|| 0" turns NaN into silence.
  samples.forEach((sample, i) =>
    plain.writeInt16LE(Math.round(clamp(sample, -1, 1) * FULL_SCALE) || 0, i * 2),
  )
  const packed = HAS_ZSTD ? compress('xz', plain) : plain
  return packed.length < plain.length
    ? { c: 's16z', payload: packed }
    : { c: 's16', payload: plain }
}

/** Null when the payload isn't that of so many frames. */
export function decodeAudio(
  c: AudioCoding,
  payload: Uint8Array,
  frames: number,
): Float32Array | null {
  const samples = new Float32Array(frames * 2)
  if (c === 'zero') return payload.length === 0 ? samples : null
  // A frame is two channels of two bytes, so 512 frames must give exactly 2048 bytes.
  const plain = c === 's16z' ? decompress('xz', payload, frames * 4) : payload
  if (plain?.length !== frames * 4) return null
  // The bytes may sit inside a larger buffer, so the view needs their offset.
  const view = new DataView(plain.buffer, plain.byteOffset, plain.length)
  return samples.map((_, i) => view.getInt16(i * 2, true) / FULL_SCALE)
}
