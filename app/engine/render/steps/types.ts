// The sounds that peers make for each other, clip by clip, each under the signature of all that makes
// it what it is.
import type { DocNode, FileRef } from '@vantoro/core'
import type { BusKind, LiveChain, RenderChain } from '../chains/types.ts'
import type { ControllerCurve, EffectExact, SongTiming } from '../curves/types.ts'
import type { ClipPlayback, ExactNote } from '../notes/types.ts'
import type { Anchor } from '../tempo/types.ts'

/** All that a chain of plug-ins hears over one render of a clip. */
export interface ClipExact extends EffectExact {
  /** The song beat where the render's grid of blocks begins. */
  grid: number
  ctls: ControllerCurve[]
  notes: ExactNote[]
  digests: { clip: string; plugins: string[] }
  /** Of an Arrangement clip in a song with a tempo map. Computed whenever it is read. */
  readonly anchors: Anchor[] | undefined
  mpe: boolean
}

/** The sound after one plug-in of the chain. */
export interface RenderStep {
  deviceId: string
  sig: string
  /** The file that the clip holds under this signature. */
  current: FileRef | undefined
}

export interface ClipRenders {
  clip: DocNode
  /** As it reaches the first plug-in. */
  playback: ClipPlayback
  /** Of the last step. */
  sig: string
  /** What the clip holds as the whole chain's render, stale or not. */
  have: { sha256: string; sig: string } | undefined
  steps: RenderStep[]
  exact: ClipExact
  /** The first step that a render can't make exactly; the number of steps when there is none. */
  inexactFrom: number
  /** The same for the render program of the other kind of system. */
  inexactElsewhere: number
}

export interface TrackRenders {
  chain: RenderChain
  timing: SongTiming
  /** Empty unless the chain is "ok". */
  clips: ClipRenders[]
}

export interface StepMaker {
  /** A client id. */
  id: string
  /** The step whose render it renders on from; -1 for the notes. */
  from: number
}

/** For each step its makers: the first renders it, the others stand by. */
export type StepPlan = StepMaker[][]

/** A captured sound, with the song's tempo when it was taken. */
export type CaptureRef = FileRef & { tempo?: number }

export interface KeptCapture {
  ref: CaptureRef
  sig: string
  tempo: number | undefined
}

/** The sound after one unit as Live plays it. */
export interface CaptureStep {
  /** The unit's id; the track's for the sound that enters the chain. */
  deviceId: string
  /** -1 for the sound that enters the chain. */
  index: number
  sig: string
  current: CaptureRef | undefined
}

export interface LiveClipRenders {
  /** For a bus, a made-up clip that spans the song. */
  clip: DocNode
  playback: ClipPlayback
  /** From the chain's `first` unit on. */
  steps: CaptureStep[]
  /** `drives` has an entry for every unit of the chain: null where nothing drives it. */
  parts: { clip: string; drives: (string | null)[] }
  /** Of audio tracks and buses. */
  before?: CaptureStep
  /** Of buses: the digest of the clips that feed passage `k`. */
  along?: (k: number) => string
}

export interface LiveRenders {
  chain: LiveChain
  timing: SongTiming
  /** Empty unless the chain is "ok". */
  clips: LiveClipRenders[]
}

export interface BusFeed {
  kind: BusKind
  /** In beats. */
  length: number
  /** The digest of all that feeds the bus throughout the song. */
  fixed: string
  along: (k: number) => string
}
