// What a clip plays, and the stages by which Live's MIDI effects change it. Times are in beats from the
// start of a render.

/** One note as a device receives it. */
export interface PlayedNote {
  pitch: number
  start: number
  duration: number
  /** From 1 to 127; MIDI effects may make it fractional. */
  velocity: number
  release?: number
  /** Absent counts as 0. */
  channel?: number
}

export interface ExactNote extends PlayedNote {
  release: number
  channel: number
}

export interface ClipPlayback {
  /** "loop" is a Session clip that loops: `length` and `notes` are those of one round. */
  mode: 'once' | 'loop'
  length: number
  /** Sorted by start, pitch and duration. */
  notes: PlayedNote[]
}

/** The clip's beats `from` to `to`, played from beat `at` of the render on. */
export interface Pass {
  from: number
  to: number
  at: number
}

export interface LiveScale {
  root: number
  /** By the semitones above the root: what a pitch moves by to land on the scale. */
  offsets: readonly number[]
  /** The clip has no scale. */
  off?: true
}

export interface WayTime {
  seconds(from: number, to: number): number
  /** The beat that lies so many seconds after a beat. */
  after(beat: number, seconds: number): number
  /** Absent when the session doesn't say the clip's scale. */
  scale?: LiveScale | undefined
  /** The song beat of the render's beat 0. */
  origin?: number | undefined
}

/**
 * The notes behind a row of MIDI effects. When they can't be told, the reason is added to `untold` and
 * no notes come: only `untold` tells that from silence. `inOrder` says that notes which start together
 * come in Live's order.
 */
export type NoteWay = (
  notes: readonly PlayedNote[],
  time: WayTime,
  untold?: string[],
  inOrder?: boolean,
) => PlayedNote[]

/** The notes that reach a plug-in inside a rack, or undefined when they can't be told. */
export type NoteRoute = (
  notes: readonly PlayedNote[],
  /** The rack's Chain Selector at the note's start. */
  selector?: (note: PlayedNote) => number | null | undefined,
  /** Receives the beats at which a pad is choked. */
  chokes?: number[],
  time?: WayTime,
  inOrder?: boolean,
) => PlayedNote[] | undefined

/** What one note becomes at stage number `k`. */
export type StageWay = (note: PlayedNote, k: number, time: WayTime) => PlayedNote[]

/** Orders a generator's events at one moment: when a note began, and when it was cut short. */
export interface Turn {
  began: number
  cut?: number
}

export interface Generated {
  notes: PlayedNote[]
  turns: Turn[]
}

export interface NoteStage {
  way: StageWay
  /**
   * Of notes that meet on one key, "tracked" ends the held one, "length" settles them as Note Length
   * does, and "host" leaves them to the plug-in.
   */
  meet: 'tracked' | 'length' | 'host'
  /** The most notes that may sound at once. */
  holds?: number
  /** The incoming pitches that the stage leaves alone: they end no held note. */
  leaves?: (pitch: number) => boolean
  /** It needs the clip's scale. */
  scaled?: boolean
  /** Replaces `meet` while the clip's scale is switched off. */
  unscaled?: NoteStage['meet']
  /** Makes a fresh `way` for each clip, where the way keeps state from note to note. */
  begin?: () => StageWay
  /** Makes its own notes out of all that reach it, or gives the reason why they can't be told. */
  gen?: (notes: PlayedNote[], k: number, time: WayTime, ordered: boolean) => Generated | string
  /** It needs the note-ons only. */
  ons?: boolean
}

export interface NoteEvent {
  on: boolean
  at: number
  /** A note-on and its note-off share it. */
  id: number
  note: PlayedNote
  /** The note that led to this event, by its id when the run was started. */
  cause?: number | undefined
  /** Of a note-off. */
  release?: number | undefined
  /** Of a note-off: another note took the key. */
  early?: boolean | undefined
}

export interface StageRun {
  events: NoteEvent[]
  /** Events at one moment stand in the order in which Live hands them on. */
  ordered: boolean
  /** The next free id. */
  next: number
}
