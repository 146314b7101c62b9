// The options of the lending side, and what the components of one lent plug-in share.
import type { Clock, LogFields, Logger, Role } from '@vantoro/core'
import type { Announcement } from '../../../capture/index.ts'
import type { SandboxedPlugin } from '../../../peersound/index.ts'
import type { WarmHost } from '../../../render/index.ts'
import type { LendState } from '../lend-sandbox.ts'
import type { LenderBody, LenderMessage } from '../messages.ts'
import type { FrameCodec } from '../picture-coding.ts'
import type { LentInstance } from './lent-instance.ts'

export const LENDER_SETTINGS = {
  /** From the last sign of a change to the read of the state. */
  settleMs: 1500,
  /** A lend without input or notes ends after this. */
  idleMs: 600_000,
  /** An instance without a driver stays open this long. */
  keepMs: 120_000,
  /** The sound stream stops after this long without notes. */
  quietMs: 30_000,
  /** A change that the plug-in didn't announce is shared after this long without input. */
  quietTakeMs: 30_000,
}

export type LenderSettings = typeof LENDER_SETTINGS

export interface LendablePlugin extends SandboxedPlugin {
  /** The device's place in words. */
  where: string
  pluginId: string
  state?: LendState | undefined
}

export interface LenderDeps extends Partial<LenderSettings> {
  send(to: string, head: LenderMessage, payload?: Uint8Array): boolean
  /** The bytes that wait in the session's socket. */
  buffered(): number
  plugin(dev: string): Promise<LendablePlugin | undefined>
  peer(id: string): { name: string; role: Role } | undefined
  /** Whether the person lends their plug-ins now. */
  on(): boolean
  ask(from: string, dev: string): void
  share(dev: string, path: string): Announcement
  changed(): void
  /** A started host in the device's sandbox. */
  host(dev: string, plugin: LendablePlugin): Promise<WarmHost>
  /** Widens the sandbox for what a new state needs. */
  allow?(dev: string, plugin: LendablePlugin, state: LendState, host: WarmHost): Promise<void>
  /** Drops the device's sandbox policy. */
  forget?(dev: string): Promise<void>
  /** The lending folder. */
  dir: string
  /** The system's name of the person, which message boxes must not give away. */
  userName?: string | undefined
  log: Logger
  clock: Clock
  pid: number
}

/** The borrower that drives a lent plug-in. After every wait the driver may be another record. */
export interface LendDriver {
  readonly peer: string
  readonly n: number
  readonly codec: FrameCodec
  /** The mouse buttons that are held, as a mask. */
  buttons: number
  playing: boolean
  lastInput: number
  /** Of the last notes, or the last start of playing. */
  lastNote: number
}

export interface LendScope {
  readonly dev: string
  readonly deps: LenderDeps & LenderSettings
  readonly plugin: LendablePlugin
  readonly driver: LendDriver | undefined
  readonly instance: LentInstance
  readonly streaming: boolean
  /** Also reaches a driver that was released. */
  tell(driver: LendDriver, body: LenderBody, payload?: Uint8Array): boolean
  /** Adds the plug-in's name to the fields. */
  log(level: 'debug' | 'info' | 'warn', message: string, fields?: LogFields): void
}

export const shortSha = (sha: string | undefined): string | null => sha?.slice(0, 12) ?? null
