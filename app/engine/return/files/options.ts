// The options of the parts of a return's read, and how their waits end early.
import type { DocOp } from '@vantoro/core'
import type { Samples } from '../../capture/index.ts'
import type {
  BlobManager,
  FailedShare,
  LoopManager,
  PluginStateManager,
  PresetManager,
  SoundPlace,
  SyncContext,
} from '../../context/index.ts'

export type ReturnContext = Pick<
  SyncContext,
  'bridge' | 'client' | 'shadow' | 'ids' | 'clock' | 'log' | 'problem' | 'folder'
>

export interface ReturnModules {
  blobs: BlobManager
  loops: LoopManager
  presets: PresetManager
  plugins: PluginStateManager
  samples: Pick<
    Samples,
    'lastContent' | 'ownSample' | 'refOf' | 'fileOf' | 'writtenAt' | 'isRewritten'
  >
  /** What no key carries of the device in a preset; null when it holds none. */
  presetOnly(xml: string): Promise<string | null>
  /** By record id: the person's versions of open conflicts that Live plays. */
  previews(): ReadonlyMap<string, DocOp[]>
  /**
   * Whether Live's word, though known, stands for the person's work: they have changed what can't be shared, or may
   * have picked the sound with which a plug-in seems to answer a load.
   */
  inDoubt(slot: Pick<FailedShare, 'kind' | 'docId' | 'slot'>, word: string): boolean
  /** Where the session has the sound of a plug-in inside a rack that was rearranged. */
  placeInSession(docId: string, path: string): SoundPlace | undefined
}

/** The helper is silent, Live refuses a file, or the song must stop. */
export interface ReturnWait {
  why: 'helper' | 'export' | 'stop'
  name?: string
}

export interface WaitHandle {
  /** The error to throw once the person has cancelled the return. */
  declined(): Error | null
  end(): void
}

export interface ReturnProgress {
  stage: 'returning' | 'reading'
  done: number
  of: number
}

export interface ReturningOptions {
  stalledMs?: number | undefined
  untoldMs?: number | undefined
  /** Tells the person what the return waits for. */
  waits?: (wait: ReturnWait) => WaitHandle
  progress?: (progress: ReturnProgress) => void
  keptChanged?: () => void
}

/** True once Live went or the session stops. */
export type Abort = () => boolean

export const RETURN_GIVEN_UP =
  'The return to the session was given up: Live went, or the app stopped.'
export const POLL_MS = 100
/** The most reads of a file that keeps changing while it is read. */
export const MERGE_READS = 4

export function checkWanted(abort: Abort, wait?: WaitHandle): void {
  if (abort()) throw new Error(RETURN_GIVEN_UP)
  const declined = wait?.declined()
  if (declined) throw declined
}
