// A flow is one subject of the service: it owns its slice of the state, and brings its calls, its
// share of the start and the stop, and what it adds to each session.
import type { SessionOptions } from '../../session/index.ts'
import type { RunningSession } from '../running/running-session.ts'
import type { CallName, CallResult } from '../types/index.ts'

/** One after the other; within a stage the flows run side by side. */
export const START_STAGES = [
  // From app.json, which is loaded by then. Calls and states wait for this stage.
  'settings',
  'storage',
  // The script's own files and the drive letters.
  'files',
  // The set-up state, the installed Lives, the recent sessions and the account.
  'load',
  // What needs the account.
  'account',
  // Of the script in Live and of the Player.
  'updates',
  // After the first state was published.
  'live',
] as const

export const STOP_STAGES = ['timers', 'session', 'storage', 'live', 'reports', 'lock'] as const

export type StartStage = (typeof START_STAGES)[number]
export type StopStage = (typeof STOP_STAGES)[number]

/** A call's params as they arrive: nothing in them can be trusted. */
export type Params = Readonly<Record<string, unknown>>

export type CallTable = {
  [Name in CallName]?: (params: Params) => CallResult<Name> | Promise<CallResult<Name>>
}

export interface Flow {
  readonly calls?: CallTable
  readonly onStart?: { [Stage in StartStage]?: () => unknown }
  readonly onStop?: { [Stage in StopStage]?: () => unknown }
  /** Brings derived parts of the state up to date, right before each publish. */
  beforePublish?(): void
  /** Laid over the options of a new session; `run.session` doesn't exist yet. */
  sessionOptions?(run: RunningSession): Partial<SessionOptions>
  /** Subscribes through `run.on` before the session starts. */
  wire?(run: RunningSession): void
}
