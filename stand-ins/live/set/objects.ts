// What a Live Set is made of, and the changes that can happen to it.
import type { Json, Point } from '@vantoro/core'
import type { Parameter } from '../devices/parameter.ts'
import type { XmlElement } from '../file/xml.ts'

export type ObjectType =
  | 'song'
  | 'master'
  | 'track'
  | 'return'
  | 'scene'
  | 'locator'
  | 'groove'
  | 'take'
  | 'device'
  | 'clip'
  | 'note'
  | 'envelope'

export type Props = Record<string, Json>

/** What an object holds beside its properties: it travels in files only. */
export interface Inside {
  /** A plug-in's whole sound, a Max patch's data, a Looper's recording. */
  sound?: Uint8Array
  blob?: Uint8Array
  loop?: Uint8Array
  /** Where a file lay that is gone: it keeps its place in the Set. */
  lost?: string
  /** The eight numbers of an envelope's own loop. */
  envelopeLoop?: number[]
  /** A setting of a device or clip that Live's interface doesn't have. */
  hidden?: number
  /** The chains of a rack; its return chains come last. */
  chains?: Chain[]
  /** What the keys of a rack's former layouts began with, and what they begin with now. */
  moved?: Record<string, string>
  /** What a file said of it, to be written again: a device whole, a groove's clip, a lost sample. Never changed. */
  saved?: XmlElement
}

export interface Chain {
  /** As it was typed. Without one the chain shows its devices' names. */
  name: string
  devices: InnerDevice[]
  isReturn?: boolean
  saved?: XmlElement
}

/** A knob that a macro of the rack around its device moves between two values. */
export interface MacroMapping {
  knob: number
  /** Counted from 0. */
  macro: number
  min: number
  max: number
}

export interface InnerDevice {
  className: string
  name: string
  /** Its own for as long as the Set is open, wherever in the rack it goes. */
  id?: string
  kind?: string
  sound?: Uint8Array
  /** The script keeps it off. */
  held?: boolean
  /** A plug-in's window is open. */
  editor?: boolean
  /** The sample that it plays, or a Max device's patch. */
  path?: string
  blob?: Uint8Array
  /** The knobs of a device that this Live has no model of. */
  params?: Parameter[]
  macros?: MacroMapping[]
  saved?: XmlElement
  chains?: Chain[]
}

export interface LiveObject {
  id: string
  readonly type: ObjectType
  parent: string | null
  props: Props
  inside?: Inside
}

/** Two years before the song: where every lane and envelope has its first point. */
export const FIRST_POINT_TIME = -63_072_000

/** An automation lane, or a clip's envelope that only Live's memory holds. */
export interface Lane {
  parent: string
  target: string
  kind: 'float' | 'bool' | 'enum'
  clip: boolean
  points: Point[]
  /** The eight numbers of an envelope's own loop. */
  loop: number[] | null
}

export type Change =
  | { what: 'added'; object: LiveObject }
  | { what: 'removed'; object: LiveObject }
  | {
      what: 'set'
      object: LiveObject
      key: string
      before: Json | undefined
      after: Json | undefined
    }
  | { what: 'moved'; object: LiveObject; before: string | null; after: string | null }
  | { what: 'ordered'; key: string; before: string[]; after: string[] }
  | { what: 'inside'; object: LiveObject; before: Inside | undefined; after: Inside | undefined }
  | { what: 'lane'; before: Lane | null; after: Lane | null }

/** Who does something to a Set: "live" is what Live does later because of it. */
export type By = 'person' | 'script' | 'helper' | 'live'

/** Live refuses the operation; nothing has changed. */
export class Refusal extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** The disk is full, or another program holds the file. */
export const isSystemError = (error: unknown): error is Error =>
  error instanceof Error && /^E[A-Z]+$/.test(String((error as NodeJS.ErrnoException).code))

export const missing = (what = 'object'): Refusal => new Refusal('missing', `No such ${what}`)

/** A value that should be a string, as a string. */
export const asText = (value: unknown): string =>
  typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
