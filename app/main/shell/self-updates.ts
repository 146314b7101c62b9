// Where self-updates plug into the shell.
import type { Logger } from '@vantoro/core'
import type { AppState, UpdateState } from '../../engine/service/index.ts'
import type { EngineProcess } from './engine-process.ts'
import type { Notifications } from './notifications.ts'
import type { Run } from './run.ts'
import type { MainWindow } from './window/main-window.ts'

export const UPDATES_STARTING: UpdateState = {
  status: 'unsupported',
  detail: 'Vantoro is starting.',
}

/** What self-updates may use of the shell. */
export interface UpdateHost {
  readonly run: Run
  readonly log: Logger
  readonly engine: EngineProcess
  readonly window: MainWindow
  readonly notifications: Notifications
  quitting: boolean
  /** The person has opened a link, which the engine is yet to get. */
  readonly linkWaits: boolean
  /** Passes it on to the engine and the tray. */
  setUpdateState(update: UpdateState): void
}

export interface UpdateOpening {
  /** After a quiet restart the window starts hidden. */
  hidden: boolean
  /** A version that is installed before the app opens; the shell then starts no engine. */
  installing: string | null
}

export interface SelfUpdates {
  /** Packaged runs only, before the engine starts. */
  opening(byLink: boolean): UpdateOpening
  startUpdates(): void
  setPreferences(preferences: AppState['settings']['updates']): void
  check(manual: boolean): void
  download(): void
  restart(quietly: boolean): void
  /** The tray's entry, which asks the engine first. */
  restartToUpdate(): void
  /** The first request to quit while the engine runs. */
  beforeQuit(): void
}
