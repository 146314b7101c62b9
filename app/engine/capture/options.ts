// What `Capture` is given by the run that builds it.
import type { DocOp } from '@vantoro/core'
import type {
  BlobManager,
  GrooveManager,
  LivePlace,
  LoopManager,
  OwnMoves,
  PluginStateManager,
  PresetManager,
  SongTimes,
} from '../context/index.ts'
import type { LiveFocus, LiveNode } from '../live/index.ts'
import type { WorkerWords } from './presence/presence.ts'
import type { Samples } from './samples/samples.ts'
import type { SettlingOptions } from './sharing/contents-settling.ts'

/** Others may have moved time that Live is yet to show: then its beats aren't the session's. */
export interface ReportedPlaces extends Pick<SongTimes, 'staysForTake'> {
  /** Live's report is about to be read. `moved`: what the person has moved, in Live's beats. */
  beginReport(moved: OwnMoves): void
  /** Where in the session something goes that Live has put there. */
  toSession(place: LivePlace): number
  /** Gives what Live is to get of what has moved. `isBack`: the person's Undo has brought something back. */
  endReport(isBack?: boolean): readonly string[]
}

/** The Reconciler, as `Capture` reaches it. */
export interface ReconcileHooks {
  /**
   * Has the node planned in the next run. `live`: the object, for when the document lacks the node and
   * its id alone doesn't find it.
   */
  dirty(docId: string, live?: LiveNode): void
  /** The node is this person's own doing: what is done about it doesn't wait for their pause. */
  dontPauseFor?(docId: string): void
  /** Asks for a run. */
  soon(delayMs?: number): void
  /** The session deleted the node, and Live still has it or is making it. */
  deletedBySession(docId: string): boolean
  /** Live has just deleted it for the session. */
  hasJustGone?(docId: string): boolean
  /** Changes of the document that this Live is still to get. */
  submitOwn(ops: DocOp[]): void
  /** Live is yet to show the Arrangement clip as the session has it. */
  isBehind?(docId: string): boolean
  /** The device is kept out of this Live. */
  keptOut?(docId: string): boolean
  /** A device is being reloaded, or was a moment ago. */
  reloadMoved?(): boolean
  /** Wakes nodes that wait for a retype, a freeze, a free slot, an instrument's place or a lane. */
  wakeKinds?(anyFreed: boolean): void
  /** Wakes tracks and scenes whose delete Live refused. */
  wakeLast?(): void
  wakeRoutes?(): void
  wakeGrooves?(): void
  /** Wakes the envelopes of these new devices, by their Live ids. */
  wakeEnvelopes?(liveIds: string[]): void
  places?(): ReportedPlaces
}

export interface Managers {
  samples: Samples
  presets: PresetManager
  plugins: PluginStateManager
  blobs: BlobManager
  loops: LoopManager | undefined
  grooves: GrooveManager | undefined
}

/** Gives what a worker has to say in this peer's presence. */
export type WordsOf<Field extends keyof WorkerWords> = () => WorkerWords[Field]

export interface CaptureOptions extends SettlingOptions {
  /** For so long after its first read, an object made from the session reports Live's own values. */
  firstReadMs?: number | undefined
  /** Without it, grooves are paired by name only. */
  grooves?: GrooveManager | undefined
  loops?: LoopManager | undefined
  watchWords?: WordsOf<'watch'> | undefined
  resyncWords?: WordsOf<'resync'> | undefined
  /** Gets every focus that Live reports, also one that came with a command's answer. */
  onFocus?: (focus: LiveFocus) => void
  /** What Live tells now is others' work that its own Undo has taken back. */
  isOthersTaken?: () => boolean
  contentWords?: WordsOf<'content'> | undefined
  lendWords?: WordsOf<'lend'> | undefined
}
