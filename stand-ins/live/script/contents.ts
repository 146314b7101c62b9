// How the script names what devices hold, so that a change of it can be told in a few letters.
import { crc32 } from 'node:zlib'

export const crc = (bytes: Uint8Array): number => crc32(bytes)
const hex = (bytes: Uint8Array): string => crc(bytes).toString(16).padStart(8, '0')

const CONTAINER = 'KTV3'

/** A VST3 state is a container of two parts, of which the first one is the sound. */
function soundOf(bytes: Uint8Array): Uint8Array {
  const buffer = Buffer.from(bytes)
  if (buffer.length < 16 || buffer.toString('latin1', 0, 4) !== CONTAINER) return bytes
  return buffer.subarray(16, 16 + buffer.readUInt32LE(8))
}

export function stateWord(uid: string, state: Uint8Array): string {
  const sound = soundOf(state)
  return `${uid}:${hex(sound)}:${sound.length}`
}

export const blobWord = (blob: Uint8Array): string => `${hex(blob)}:${blob.length}`
