// The options of a `PluginRender`.
import type { PluginCatalog, RenderProgram, WarmSettings } from '../../render/index.ts'
import type { LivePlugins } from '../../setup/index.ts'
import { FAILOVER_MS } from '../base/wait-times.ts'

/** The waits before the person is told to rescan, and that nobody gave a plug-in's sound. */
const RESCAN_NOTICE_MS = 180_000
const SOUNDLESS_GRACE_MS = 60_000

export const TIMINGS = {
  /** How long a step's stale clips must stay the same before it is rendered. */
  settleMs: 2500,
  /** The delay of an ordinary pass. */
  evalMs: 300,
  beatMs: 5000,
  /** The first wait after a failed render. */
  retryMs: 30_000,
  failoverMs: FAILOVER_MS,
  rescanNoticeMs: RESCAN_NOTICE_MS,
  /** The wait before the person is told that nobody renders. */
  nobodyGraceMs: 8000,
  soundlessGraceMs: SOUNDLESS_GRACE_MS,
}

export type Timings = typeof TIMINGS

export interface RenderSwitches {
  /** Hear renders of the plug-ins that this computer lacks. */
  hear: boolean
  /** Render for the peers who lack a plug-in. */
  render: boolean
  /** Put the Player in the plug-ins' place. */
  player: boolean
  /** Add installed plug-ins and the Player to Live's plug-in list. */
  addToLive: boolean
}

export interface PluginRenderOptions extends Partial<RenderSwitches>, Partial<Timings> {
  /** False: no warm instances. With `run` there are none unless this is given. */
  warm?: WarmSettings | false
  /** The render program's path. */
  tool?: () => string | undefined
  run?: RenderProgram['runRender']
  /** Other computers' states are rendered in a sandbox; by default unless `run` is given. */
  sandbox?: boolean
  catalog?: PluginCatalog
  /** The person's extra plug-in folders. */
  folders?: () => readonly string[]
  livePlugins?: Pick<LivePlugins, 'add' | 'customOff' | 'tidy'> | undefined
  /** The installed Player's bundle. */
  playerModule?: () => string | undefined
}
