// A state is any text, which sets the timbre, and may hold settings such as `sample="D:\Kit\kick.wav"`.
// The text may be UTF-8 or, behind its byte order mark, UTF-16, and either may be compressed.
import { unzipSync } from 'node:zlib'

const HEAD = 16
const SETTING = /\s*\b(sample|window|fault|knob\d+)="([^"]*)"/g
/** The virtual Live's plug-ins add this when they save the same sound in other bytes. */
const SAVE_MARK = / ~\w+$/

export interface Patch {
  text: string
  /** What is left of the text without its settings. */
  voice: string
  samples: string[]
  windows: string[]
  faults: string[]
  knobs: Map<number, number>
}

/** A VST3 state: a container whose first part is the sound. */
export function stateOf(sound: string | Uint8Array): Buffer {
  const bytes = Buffer.from(sound)
  const head = Buffer.alloc(HEAD)
  head.write('KTV3', 'latin1')
  head.writeUInt32LE(1, 4)
  head.writeUInt32LE(bytes.length, 8)
  return Buffer.concat([head, bytes])
}

/** The state that the virtual Live gives a new plug-in of this name. */
export const firstState = (name: string): Buffer => stateOf(`${name}: the first patch`)

function textOf(state: Buffer): string {
  const contained = state.length >= HEAD && state.toString('latin1', 0, 4) === 'KTV3'
  let sound = contained ? state.subarray(HEAD, HEAD + state.readUInt32LE(8)) : state
  try {
    sound = unzipSync(sound)
  } catch {
    // It isn't compressed.
  }
  return sound[0] === 0xff && sound[1] === 0xfe ? sound.toString('utf16le', 2) : sound.toString()
}

export function readPatch(state: Buffer): Patch {
  const text = textOf(state).replace(SAVE_MARK, '')
  const settings = Array.from(text.matchAll(SETTING), ([, key, value]) => [key!, value!] as const)
  const all = (wanted: string): string[] =>
    settings.filter(([key]) => key === wanted).map(([, value]) => value)
  const knobs = settings.filter(([key]) => key.startsWith('knob'))
  return {
    text,
    voice: text.replace(SETTING, ''),
    // Some plug-ins double their backslashes.
    samples: all('sample').map((path) => path.replace(/(?<!^)\\\\/g, '\\')),
    windows: all('window'),
    faults: all('fault'),
    knobs: new Map(knobs.map(([key, value]) => [Number(key.slice('knob'.length)), Number(value)])),
  }
}

export const withKnob = ({ text }: Patch, id: number, value: number): Buffer =>
  stateOf(`${text.replace(new RegExp(`\\s*\\bknob${id}="[^"]*"`), '')} knob${id}="${value}"`)
