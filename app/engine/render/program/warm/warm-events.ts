// What a warm instance reports by itself. The program's heads are passed on as they came, except for
// sound and pictures, whose figures are read as numbers.
import type { FrameHead } from './frames.ts'

export interface WarmReady {
  pid: number
  clock: number
  version: number
  /** "on" under a policy that holds. */
  sandbox?: string
}

export interface WarmExit {
  code: number | null
  why: string
  /** What the program announced before it died. */
  fatal: FrameHead | null
}

export type WarmAudio = FrameHead &
  Record<'inst' | 'pos' | 'frames', number> & {
    /** Interleaved stereo. */
    audio: Float32Array
  }

/** The changed rectangle of a picture of `W` by `H` pixels. */
export type WarmPicture = FrameHead &
  Record<'inst' | 'plugin' | 'W' | 'H' | 'x' | 'y' | 'w' | 'h', number> & { bgra: Buffer }

/** Events of other names arrive too, with their heads. */
export interface WarmHostEvents {
  audio: [WarmAudio]
  frame: [WarmPicture]
  crashed: [FrameHead]
  hung: [FrameHead]
  failed: [FrameHead]
  /** `inst`, `id` */
  param: [FrameHead]
  /** `inst`, `flags` */
  restart: [FrameHead]
  /** `inst`, `state` */
  dirty: [FrameHead]
  /** `title`, `texts` */
  window: [FrameHead]
  /** `what` is "program" when the sandbox kept a program from running. */
  refused: [FrameHead]
  garbled: [FrameHead]
  exit: [WarmExit]
  restarted: [WarmReady]
  restartFailed: [unknown]
  stderr: [string]
}

/** These fields as numbers, 0 for what is none. */
export const numbersOf = <K extends string>(head: FrameHead, ...names: K[]): Record<K, number> =>
  Object.fromEntries(
    names.map((name) => [name, typeof head[name] === 'number' ? head[name] : 0]),
  ) as Record<K, number>
