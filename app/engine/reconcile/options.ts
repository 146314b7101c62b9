// The options and events of a `Reconciler`.
import type { ChangeLine, DocNode } from '@vantoro/core'
import type { Samples } from '../capture/index.ts'
import type {
  BlobManager,
  GrooveManager,
  LoopManager,
  PluginStateManager,
  PresetManager,
} from '../context/index.ts'
import type { LiveNode, LiveUpsert } from '../live/index.ts'
import type { ClashTiming } from './clashes/placements.ts'
import type { TakeMove } from './clashes/take-clashes.ts'
import type { PauseOptions } from './waits/pause-gate.ts'

/** What the Reconciler asks of the manager of clips' audio files. */
export type SampleFiles = Pick<
  Samples,
  | 'busy'
  | 'receives'
  | 'localPath'
  | 'copyOf'
  | 'ownSample'
  | 'ownDiffers'
  | 'fetch'
  | 'created'
  | 'waiters'
  | 'isAwaited'
>

export interface Managers {
  samples: SampleFiles
  presets: PresetManager
  plugins: PluginStateManager
  blobs: BlobManager
  loops: LoopManager | undefined
  grooves: GrooveManager | undefined
}

/** A collaborator's batch in words. */
export interface Activity {
  actor: string
  color: string
  items: ChangeLine[]
  lines: string[]
}

export interface AppliedStats {
  commands: number
  failed: number
}

export interface ReconcilerEvents {
  activity(activity: Activity): void
  applied(stats: AppliedStats): void
  /** The person made this object while a batch ran, so only the batch's answer reported it. */
  madeMeanwhile(live: LiveNode, upsert: LiveUpsert): void
  /** The session lacks it, and may take it now. */
  shareNew(live: LiveNode, upsert: LiveUpsert): void
  /** A word of a Max device's data was the person's edit after all. */
  blobRecheck(docId: string): void
  /** A Looper's loop was put in over an edit made here. */
  loopRecheck(docId: string): void
  pauseWait(count: number): void
  /** Others have moved parts of the song, and Live keeps it as it is while the person records. */
  takeWait(): void
  takeMoved(move: TakeMove): void
  /** A collaborator's copy of the device is to be loaded: now, or later. */
  claimHold?(node: DocNode): 'heal' | 'wait' | null | undefined
  /** A device's contents were loaded over it. */
  reloaded?(docId: string, sha256: string): void
  clipCopy?(node: DocNode): { path: string; sha: string } | null | undefined
  clipCopied?(docId: string, sha256: string, ok: boolean, code: string | undefined): void
}

export interface TakeClashOptions extends ClashTiming {
  /** This person's name. */
  name(): string
  host: boolean
}
export type InstrumentClashOptions = ClashTiming & { host?: boolean }

export interface ReconcilerOptions {
  /** How often devices whose plug-in isn't installed are tried again. */
  pluginRetryMs?: number | undefined
  /** The first delay before a clip's edge is looked at again. */
  edgeRecheckMs?: number | undefined
  /** How long a routing may be missing before the person is told. */
  routeSayMs?: number | undefined
  grooves?: GrooveManager | undefined
  loops?: LoopManager | undefined
  pause?: PauseOptions | undefined
  /** Without it no clash is settled here, neither of takes nor of instruments and locators. */
  takes?: TakeClashOptions | undefined
  instruments?: InstrumentClashOptions | undefined
}
