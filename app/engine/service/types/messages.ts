// The messages between the main process and the engine.
import type { LogFields, Logger } from '@vantoro/core'
import type { LendViewEvent } from '../../content/index.ts'
import type { AppState, UpdateState } from './app-state.ts'
import type { CallAnswer } from './calls.ts'

export type MessageToEngine =
  | { t: 'update'; update: UpdateState }
  | { t: 'log'; level?: keyof Logger; msg: string; fields?: LogFields }
  | { t: 'secret-result'; id: number; ok: boolean; value?: string | null; message?: string }
  | { t: 'call'; id: number; name: string; params?: unknown }
  | { t: 'stop' }

export type MessageFromEngine =
  | { t: 'state'; state: AppState }
  | ({ t: 'result'; id: number } & CallAnswer)
  /** A frame, a box, a note or audio of a borrowed plug-in. */
  | { t: 'lend'; e: LendViewEvent }
  | { t: 'live.front'; pid: number }
  | { t: 'secret'; id: number; op: 'get' | 'set' | 'delete'; name: string; value?: string }
  | { t: 'stopped' }
  /** The start failed; the engine stays up and answers calls as far as it got. */
  | { t: 'fatal'; message: string }
