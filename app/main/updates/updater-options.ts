// What the `Updater` is given, and its timing.
import type { Clock, Logger } from '@vantoro/core'
import type { AppState, UpdateState } from '../../engine/service/index.ts'
import type { UpdateDriver } from '../shell/index.ts'
import type { UpdateKeys, UpdateOs, UpdatePolicy, hashFile } from './signatures.ts'

export type UpdatePreferences = AppState['settings']['updates']

export const TIMING = {
  firstCheckMs: 20_000,
  checkEveryMs: 14_400_000,
  /** By the number of failures in a row; the last one repeats. */
  retryMs: [300_000, 900_000, 1_800_000, 3_600_000],
  idleCheckMs: 300_000,
  minUptimeMs: 600_000,
  wakeCheckAfterMs: 3_600_000,
}

export interface UpdaterOptions {
  driver: UpdateDriver
  feedUrl: string
  keys: UpdateKeys
  os: UpdateOs
  currentVersion: string
  preferences: UpdatePreferences
  log: Logger
  clock: Clock
  random: () => number
  onState(state: UpdateState): void
  canRestartQuietly(): boolean
  beforeRestart(restart: { quietly: boolean; version: string; notes?: string }): Promise<void>
  /** The installer didn't start: undoes `beforeRestart`. */
  restartFailed?(): void
  installed?: NonNullable<UpdateState['installed']>
  /** The version whose install failed at this start. */
  failedInstall?: string
  room?(bytes: number): Promise<boolean>
  knownPolicy?: UpdatePolicy
  onPolicy?(policy: UpdatePolicy): void
  timing?: Partial<typeof TIMING>
  hash?: typeof hashFile
}
