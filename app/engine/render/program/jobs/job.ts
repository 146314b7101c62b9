// One render of a chain of plug-ins, and its outcome.
import type { PluginFormat } from '../../chains/types.ts'

export interface JobPlugin {
  format: PluginFormat
  classId?: string | undefined
  /** The plug-in's module file or bundle. */
  module: string
  statePath?: string | undefined
}

export interface JobPoint {
  beat: number
  value: number
  shape?: readonly number[] | undefined
}

export interface JobNote {
  pitch: number
  start: number
  duration: number
  velocity: number
}

export interface JobClipExact {
  grid: number
  steady?: boolean | undefined
  mpe?: boolean | undefined
  notes: readonly (JobNote & { channel: number; release: number })[]
  /** `plug` is the plug-in's index in the job. */
  params: readonly {
    plug: number
    id: number
    kind: 'o' | 'e' | 'b' | 'f'
    points: readonly JobPoint[]
  }[]
  ctls: readonly { ch: number; ctl: number; points: readonly JobPoint[] }[]
  pulses?: readonly { ch: number; ctl: number; beat: number; value: number }[] | undefined
}

export interface RenderClip {
  id: string
  startBeat: number
  /** The WAV file to write. */
  out: string
  /** The sound file that a job `fromSource` starts from. */
  source?: string | undefined
  playback: { mode: 'once' | 'loop'; length: number; notes: readonly JobNote[] }
  exact?: JobClipExact | undefined
}

/** A `SongTime` will do. */
export interface JobSong {
  tempoMap?: readonly JobPoint[] | null | undefined
  sigMap?: readonly { beat: number; num: number; den: number }[] | null | undefined
  loop?: { start: number; end: number; on: boolean } | null | undefined
}

export interface RenderJob {
  tempo: number
  sigNum: number
  sigDen: number
  /** In chain order. */
  plugins: readonly JobPlugin[]
  clips: readonly RenderClip[]
  /** The chain starts from a sound file, so every plug-in is an effect. */
  fromSource?: boolean | undefined
  exact?: JobSong | undefined
  /** In seconds. */
  watchdog?: number | undefined
  /** The plug-ins are opened anew for each clip. */
  fresh?: boolean | undefined
}

export type ClipOutcome = { ok: true; frames: number; peak: number } | { ok: false; error: string }

/** In `RenderResult.clips`, the entry of a failure that is no single clip's. */
export const WHOLE_JOB = '-'

export interface RenderResult {
  clips: Map<string, ClipOutcome>
  done: boolean
  /** Absent when the program didn't run, or a signal ended it. */
  code?: number
  timedOut: boolean
  /** The end of everything that the program printed. */
  tail?: string
}

export type PluginRole = 'instrument' | 'effect'

export const roleOf = (job: Pick<RenderJob, 'fromSource'>, index: number): PluginRole =>
  index === 0 && !job.fromSource ? 'instrument' : 'effect'
