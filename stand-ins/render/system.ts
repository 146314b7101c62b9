// What the program runs on: a real process, or a simulated one inside a test.
import type { Writable } from 'node:stream'
import type { Clock } from '@vantoro/core'
import type { Fault } from './faults.ts'

/** How this copy of the program behaves. */
export interface RenderSettings {
  /** Its capability words; all of them by default. */
  caps?: string[]
  /** What "ready" says; 2 by default. */
  version?: number
  /** The sandbox can't be set up, and the program says so or doesn't. */
  sandbox?: 'fails' | 'silent'
  /** Every plug-in has these, beside its own. */
  faults?: Fault[]
  /** How much a flood prints; 4 by default. */
  floodMb?: number
  /** How long a clip takes, beside the computing. */
  clipMs?: number
  /** Real folders for the paths that states and policies name, as `{ 'D:\\Samples': '/tmp/x' }`. */
  paths?: Record<string, string>
  /** A file that was read through a mapped drive letter is reported at its real place. */
  finalPaths?: boolean
}

export interface System {
  readonly pid: number
  readonly clock: Clock
  readonly settings: RenderSettings
  /** Resolves when the pipe has room again. */
  print(data: string | Uint8Array): Promise<void>
  warn(text: string): Promise<void>
  /** Standard input. */
  readonly input: AsyncIterable<Buffer>
}

const CAPS = ['job', 'scan', 'probe', 'params', 'content', 'sandbox', 'serve']

export const capsOf = ({ caps = CAPS }: RenderSettings): string[] => caps
export const capsLine = (settings: RenderSettings): string => `caps ${capsOf(settings).join(' ')}\n`

export const writerTo =
  (pipe: Writable | null) =>
  (data: string | Uint8Array): Promise<void> =>
    new Promise((resolve) => (pipe ? pipe.write(data, () => resolve()) : resolve()))
