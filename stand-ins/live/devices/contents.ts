// Digests of what devices hold, so that the script can report a change in a few characters.
import { crc32 } from 'node:zlib'
import { fnv1a64 } from '@vantoro/core'

export const crc = (bytes: Uint8Array): number => crc32(bytes)
const hex = (bytes: Uint8Array): string => crc(bytes).toString(16).padStart(8, '0')

const CONTAINER = 'KTV3'
const HEAD = 16

/** A VST3 state is a container of two parts, of which the first one is the sound. */
export const isContainer = (state: Uint8Array): boolean =>
  state.length >= HEAD && Buffer.from(state.subarray(0, 4)).toString('latin1') === CONTAINER

export function splitState(state: Uint8Array): [sound: Uint8Array, controller: Uint8Array] {
  if (!isContainer(state)) return [state, new Uint8Array()]
  const buffer = Buffer.from(state.buffer, state.byteOffset, state.length)
  const end = HEAD + buffer.readUInt32LE(8)
  return [buffer.subarray(HEAD, end), buffer.subarray(end)]
}

export function joinState(sound: Uint8Array, controller: Uint8Array): Buffer {
  const head = Buffer.alloc(HEAD)
  head.write(CONTAINER, 0, 'latin1')
  head.writeUInt32LE(1, 4)
  head.writeUInt32LE(sound.length, 8)
  head.writeUInt32LE(controller.length, 12)
  return Buffer.concat([head, sound, controller])
}

const soundOf = (state: Uint8Array): Uint8Array => splitState(state)[0]

/** The same sound with a mark at its end, in place of an earlier one. */
export function markedState(state: Uint8Array, mark: string): Buffer {
  const [sound, controller] = splitState(state)
  const plain = Buffer.from(sound)
    .toString('latin1')
    .replace(/ ~\w+$/, '')
  const marked = Buffer.from(`${plain} ~${mark}`, 'latin1')
  return sound === state ? marked : joinState(marked, controller)
}

const PLUGINS: ReadonlySet<unknown> = new Set(['PluginDevice', 'AuPluginDevice'])
export const isPluginClass = (className: unknown): boolean => PLUGINS.has(className)

/** Of a state's sound alone, as in its digest. */
export const soundCrc = (state: Uint8Array): number => crc(soundOf(state))

export function stateDigest(uid: string, state: Uint8Array): string {
  const sound = soundOf(state)
  return `${uid}:${hex(sound)}:${sound.length}`
}

export const blobDigest = (blob: Uint8Array): string => `${hex(blob)}:${blob.length}`

/**
 * Of a device that travels as a preset: what it is made of, then what settles after a load, how many
 * patches took knobs, and the data of the patches inside.
 */
export function contentsDigest(
  parts: readonly string[],
  blobs: readonly Uint8Array[] = [],
): string {
  const core = fnv1a64(parts.join('\n')).toString(16).padStart(16, '0')
  const data = Buffer.concat(blobs)
  return `${core}~00000000~m0${data.length > 0 ? `:b${hex(data)}` : ''}`
}

/** The id under which a plug-in's states are known: the same on every computer that has it. */
export const pluginId = (name: string): string => hex(Buffer.from(name))

/** The sound that a plug-in has when it is new. */
export const firstSound = (name: string): Buffer =>
  joinState(Buffer.from(`${name}: the first patch`), new Uint8Array())
