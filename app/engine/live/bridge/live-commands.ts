// Every instruction that the Remote Script takes, and its answer to one. All ids are Live's, also those
// inside keys and values; times are in beats.
import type { Json, Props } from '@vantoro/core'

interface Create<Type extends string> {
  c: 'create'
  type: Type
  /** The script registers the new object under this id. */
  id: string
  props: Props
}

export interface CreateTrackCommand extends Create<'track'> {
  /** The place in Live's flat list of tracks. */
  index?: number
  /** In place of `index`: Live makes a group track only around tracks that exist. */
  members?: string[]
}

export interface CreateSceneCommand extends Create<'scene'> {
  index: number
}

export interface CreateDeviceCommand extends Create<'device'> {
  parent: string
  index: number
  /** A preset file to load, in place of a device made by name. */
  preset?: string
  /** The track's present instrument stays when the preset holds one. */
  keep?: true
  plugin?: { name: string; format?: 'au' | 'vst3' | 'vst2' }
  max?: { name: string }
  /** The device's sample. */
  path?: string
}

export interface CreateClipCommand extends Create<'clip'> {
  parent: string
  /** An audio clip's file. */
  path?: string
  /** The clips that a new Arrangement clip may cover; Live refuses to cover any other. */
  over?: string[]
}

export type CreateCommand =
  | CreateTrackCommand
  | CreateSceneCommand
  | CreateDeviceCommand
  | CreateClipCommand
  | Create<'return' | 'locator'>
  | (Create<'groove' | 'take'> & { parent: string })

export interface SetCommand {
  c: 'set'
  id: string
  props: Props
  /** A sample to load into the device. */
  path?: string
  /** A preset file to load into the device again. */
  preset?: string
  /** It follows the load of a plug-in state, and `props` holds every knob. */
  sounded?: true
}

export interface MoveCommand {
  c: 'move'
  id: string
  parent: string
  /** Of a device or a take lane. */
  index?: number
  /** Of an Arrangement clip. */
  start?: number
}

/** Drags a track with all that is in it, a scene or a return track. */
export interface ReorderCommand {
  c: 'reorder'
  id: string
  /** Null for the end of the list. */
  before: string | null
  /** Null for the top level. */
  group: string | null
}

/** Switches a device off or lets it go: until its delete, or without `why` for as long as the app says. */
export interface HoldCommand {
  c: 'hold'
  id: string
  on: boolean
  why?: 'delete'
  /** The path of a plug-in inside the rack, or "*" for all of them. */
  inner?: string
}

/** Replaces a track by one of the other kind. */
export interface RetypeCommand {
  c: 'retype'
  id: string
  kind: 'midi' | 'audio'
  props: Props
  /** The devices and take lanes that move over. */
  keep: string[]
}

export interface NoteChange {
  id: string
  props: Props
}

/** Only non-empty lists are present. */
export interface NotesCommand {
  c: 'notes'
  clip: string
  add?: NoteChange[]
  modify?: NoteChange[]
  remove?: string[]
}

export interface EnvelopeCommand {
  c: 'envelope'
  clip: string
  target: string
  /** Null removes the envelope. */
  points: Json[] | null
}

export interface PluginStateCommand {
  c: 'pstate'
  id: string
  path: string
  /** The plug-in that the state is for; empty when that isn't known. */
  uid: string
  /** Where Live saves the state that it replaces. */
  backup: string
  /** The path of a plug-in inside the rack. */
  inner?: string
}

export interface LinkCommand {
  c: 'link'
  ids: string[]
  /** Null unlinks each of the tracks. */
  token: string | null
}

export interface LaunchCommand {
  c: 'launch'
  what: 'clip' | 'scene' | 'stop' | 'stopAll'
  id?: string
  /** The song starts with it, from `position` as it was at the time `positionAt`. */
  start?: boolean
  position?: number
  positionAt?: number
}

/** Puts a Player on a track, or takes it off. */
export interface PlayerCommand {
  c: 'player'
  op: 'put' | 'remove' | 'clear' | 'render' | 'droptaps'
  /** The track; "droptaps" has none. */
  id?: string
  kind?: 'instrument' | 'effect' | 'tap' | 'dry'
  link?: number
  /** The device that it follows, and the path inside it when that is a rack. */
  after?: string
  inner?: string
  /** The document's id of that device. */
  key?: string
  first?: true
  name?: string
  nameOwn?: string
  /** It is asked for again after the person declined it. */
  retry?: true
}

/** Makes or refills a track beside this one that plays files in the place of its clips. */
export interface ShadowCommand {
  c: 'shadow'
  id: string
  /** Each clip's WAV file. */
  clips: Record<string, string>
  retry?: true
}

export type LiveCommand =
  | CreateCommand
  | SetCommand
  | MoveCommand
  | ReorderCommand
  | HoldCommand
  | RetypeCommand
  | NotesCommand
  | EnvelopeCommand
  | PluginStateCommand
  | LinkCommand
  | LaunchCommand
  | PlayerCommand
  | ShadowCommand
  | { c: 'delete'; id: string }
  | { c: 'ungroup'; id: string }
  | { c: 'unshadow'; id: string }
  | { c: 'blobset'; id: string; path: string }
  | { c: 'clipcopy'; id: string; path: string }
  /** A null path clears the Looper. */
  | { c: 'loopset'; id: string; path: string | null }

export type CommandKind = LiveCommand['c']
export type CommandOf<Kind extends CommandKind> = Extract<LiveCommand, { c: Kind }>

/** Live's answer to one command. */
export interface CommandResult {
  ok: boolean
  code?: string
  error?: string
  /** What Live didn't take of a command that it carried out, each "<topic>: <text>". */
  warnings?: string[]
  /** "set": the keys that weren't written. */
  skipped?: string[]
  /** A rack's former keys of inner knobs and their keys now. */
  translated?: Record<string, string>
  /** "pstate": the state word after the load, whether it held that state, where the old one lies. */
  pstate?: string
  same?: boolean
  backup?: string
  /** "blobset": the patch kept its own data when given none; the checksum of the data as set. */
  kept?: boolean
  crc?: number
  /** "hold": the plug-in is held off. */
  held?: boolean
  /** "launch": the beat at which it fires. */
  firedAt?: number
  /** "player" and "shadow": the person refused it. */
  declined?: boolean
  /** "player": whether one was made now. "shadow": how many clips were. */
  made?: boolean | number
  /** "player": the link that it holds; how long a render took. */
  link?: number
  seconds?: number
  /** "shadow": the track was made now; why Live didn't take a clip's file. */
  track?: boolean
  failed?: Record<string, string>
}
