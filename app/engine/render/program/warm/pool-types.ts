// The options, requests and figures of the pool of warm instances.
import type { Logger } from '@vantoro/core'
import type { Computer } from '../../../live/index.ts'
import type { RenderJob } from '../jobs/job.ts'
import type { WarmHostOptions } from './warm-host.ts'

export interface WarmSettings {
  enabled?: boolean | undefined
  maxInstances?: number | undefined
  /** In bytes; 0 is the default. */
  memoryCap?: number | undefined
}

export interface WarmRendersOptions extends WarmSettings {
  computer: WarmHostOptions['computer'] &
    Pick<Computer, 'folders' | 'randomBytes' | 'tempDir' | 'pid' | 'totalMemory'>
  /** The render program, when it can serve. */
  exe: () => string | undefined
  /** Whether the content check lets this state be given to a plug-in here. */
  gate?: (deviceId: string, sha256: string) => boolean
  /** The cache folder; without it nothing is kept on disk. */
  dir?: string | undefined
  log?: Logger | undefined
  /** The storage folder is out of reach. */
  folderOut?: () => boolean
  idleMs?: number
  /** So many failures in a row pause warm renders for `pauseMs`. */
  maxFailures?: number
  pauseMs?: number
  /** Where the policies of sandboxed programs go. */
  sandboxDir?: string
}

export interface WarmRequest {
  job: RenderJob
  text: string
  /** Each plug-in's device in the document, and the SHA-256 of its state, in chain order. */
  devices: readonly string[]
  states: readonly string[]
  timeoutMs: number
  /** The lines of the policy that holds the plug-ins. */
  sandbox?: { lines: readonly string[] } | undefined
}

export interface SessionState {
  sha: string
  /** Its path; undefined while it isn't here. */
  file: () => string | undefined
  /** False for another computer's state, which never enters an instance outside a sandbox. */
  own?: boolean
}

export interface WarmStats {
  warm: number
  cold: number
  failures: number
  opened: number
  closed: number
  states: number
  preloads: number
  starts: number
  /** Wall time. */
  pausedUntil: number
  /** By reason. */
  closes: Record<string, number>
  /** Why a render last went cold without a failure. */
  skipped?: string
  lastError?: string
  lastWarmMs?: number
  lastTotalMs?: number
  primed?: number
  memory?: number
  sandboxStarts?: number
  sandboxFailures?: number
}

export interface WarmLimits {
  maxInstances: number
  memoryCap: number
}

export interface WarmReport extends WarmStats {
  programs: number
  instances: { devices: readonly string[]; renders: number; idleMs: number; sandboxed?: true }[]
  /** The marks of the plug-ins that render in cold jobs only. */
  jobsOnly: string[]
}

export const NO_TOOL = 'there is no render program here'
export const OLDER_TOOL = 'the render program is older than warm renders'
export const SWITCHED_OFF = 'warm renders are off'
/** The watchdog of every instance, and the limit of what is asked of one outside a render. */
export const OPEN_WATCHDOG_S = 240

export const defaultWarmMemory = ({ totalMemory }: Pick<Computer, 'totalMemory'>): number =>
  Math.max(2 ** 30, Math.floor(totalMemory / 4))
