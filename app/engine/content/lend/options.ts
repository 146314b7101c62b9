// The options of a `PluginLend`, whom it calls, and what it shows.
import type { Samples } from '../../capture/index.ts'
import type { PluginStateManager } from '../../context/index.ts'
import type { Computer } from '../../live/index.ts'
import type { PluginRender } from '../../peersound/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { PluginContent } from '../checks/index.ts'
import type { Borrow, LendViewEvent } from './borrower.ts'
import type { LendSandbox } from './lend-sandbox.ts'
import type { LendUse } from './lender/lender.ts'
import type { LenderDeps, LenderSettings } from './lender/types.ts'

const LEND_SWITCH = 'KESTRIN_LEND'

export const lendSwitchOn = (env: Computer['env']): boolean => env[LEND_SWITCH] === '1'

export interface PluginLendParts {
  files: Pick<FileSync, 'fetch' | 'share'> | undefined
  samples: Pick<Samples, 'cachedPath'>
  plugins: Pick<PluginStateManager, 'noteAuthored' | 'ownDoing'>
  render: Pick<PluginRender, 'words' | 'catalog'>
  content: Pick<PluginContent, 'statusOf' | 'ownDoing' | 'sandbox'>
  /** The cache folder. */
  dir: string
}

export interface PluginLendHooks {
  /** The words for the presence changed. */
  advertise(): void
  /** The view changed. */
  changed(): void
  view(event: LendViewEvent): void
  ask(ask: LendAsk): void
  /** The device got a state from here that didn't come from this Live, which may have the plug-in too. */
  submitted?(deviceId: string): void
}

export interface PluginLendOptions extends Partial<LenderSettings> {
  /** Has no effect in a release build. */
  enabled?: boolean
  /** The render program's path. */
  tool?: () => string | undefined
  sandbox?: LendSandbox
  /** Its hosts' sandboxes are neither widened nor forgotten. */
  host?: LenderDeps['host']
}

/** A peer's wish that this person lend a device. */
export interface LendAsk {
  from: string
  name: string
  deviceId: string
  where: string
  plugin: string
  at: number
}

export interface LenderChoice {
  id: string
  name: string
  /** Their lending is on. */
  on: boolean
}

export interface BorrowablePlugin {
  deviceId: string
  where: string
  plugin: string
  /** The best first. */
  lenders: LenderChoice[]
  borrow?: Borrow & { lenderName: string }
}

export interface LendView {
  /** This person lends their plug-ins. */
  on: boolean
  canLend: boolean
  lending: LendUse[]
  asks: LendAsk[]
  plugins: BorrowablePlugin[]
}
