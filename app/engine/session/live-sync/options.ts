// The options and events of a `LiveSync`.
import type { Logger, NodeType } from '@vantoro/core'
import type { PluginStatesOptions, PresetsOptions } from '../../capture/index.ts'
import type {
  ContentAsk,
  ContentReport,
  ContentSharesOptions,
  LendAsk,
  LendViewEvent,
  PluginContentOptions,
  PluginLendOptions,
  ShareAsk,
  ShareReport,
} from '../../content/index.ts'
import type { Problem, SwitchesView } from '../../context/index.ts'
import type { Computer, ParamRenames } from '../../live/index.ts'
import type {
  DeviceCaptureOptions,
  EffectRendersOptions,
  NotesInOptions,
  PluginRenderOptions,
} from '../../peersound/index.ts'
import type {
  Activity,
  AppliedStats,
  BuildGuardOptions,
  InstrumentClashOptions,
  PauseOptions,
  TakeClashOptions,
  TakeMove,
} from '../../reconcile/index.ts'
import type { ResyncOptions, ResyncReport } from '../../sets/index.ts'
import type { Me, ReturnProgress } from '../../return/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { WatchdogOptions, WatchReport } from '../../watchdog/index.ts'
import type { QuestionOptions, SessionMark, SessionMode, SetChange } from '../pairing/index.ts'
import type { SwitchFlip } from '../presence/index.ts'
import type { SetNameEvent, SetNameOptions } from '../set-name/index.ts'
import type { SessionStore } from '../store/index.ts'

/** What a `Session` passes on to its `LiveSync` unchanged. */
export interface WorkerOptions extends QuestionOptions {
  mode?: SessionMode
  /** The open Set is this session's own fresh one: it takes the session's version as it is. */
  take?: boolean
  /** The Set has become another song than that of its former session. */
  newSong?: boolean
  /** The open Set holds work that the session never received: the person is asked at the start. */
  ownWork?: boolean
  /** False: no texts, flashes or presence in Live. */
  notifyInLive?: boolean
  /** The folder of the peers' pictures as pixels. */
  avatars?: string
  /** False: Live's echoes are never held back. */
  build?: BuildGuardOptions | false
  pause?: PauseOptions & { on?: boolean }
  /** Keys that are neither shared nor written into Live. */
  hold?: readonly { type: NodeType; key: string }[]
  takes?: Partial<TakeClashOptions>
  instruments?: InstrumentClashOptions
  render?: PluginRenderOptions
  capture?: DeviceCaptureOptions
  effects?: EffectRendersOptions
  notesIn?: NotesInOptions
  /** Without them nothing is checked. */
  content?: PluginContentOptions
  shares?: ContentSharesOptions
  lend?: PluginLendOptions
  /** Without them there is no watchdog. */
  watchdog?: WatchdogOptions
  pluginStates?: PluginStatesOptions
  packs?: PresetsOptions['packs']
  resync?: Partial<ResyncOptions>
  setName?: SetNameOptions
  undo?: false
  presetRetryMs?: number
  presetSettleMs?: number
  pluginRetryMs?: number
  edgeRecheckMs?: number
  routeSayMs?: number
  firstReadMs?: number
  cameLatelyMs?: number
  takeSettleMs?: number
  /** How long Live's helper may be silent in a return before the person is told. */
  returnStalledMs?: number
}

export interface LiveSyncOptions extends WorkerOptions {
  computer: Computer
  logger?: Logger
  /** Written into Live's Set, so that the Set is known as the session's. */
  marker?: SessionMark
  me?: Me
  store?: SessionStore
  /** Of another session that the open Set comes from. */
  former?: SessionStore
  /** Brings what the session has of the song's other ones to its relay, and from there. */
  shareKnown?: () => Promise<void>
  files?: FileSync
  /** The working folder of the content managers; the cache folder unless given. */
  presetsDir?: string
  paramRenames?: ParamRenames
  /** Arrangement automation works on Live's memory. */
  lanesLive?: () => boolean
  /** Clips' envelopes are kept in step with Live in real time. */
  clipEnvelopesKept?: () => boolean
  /** Stops automation while Live loads tracks; the returned function starts it again. */
  pauseLanes?: () => (() => Promise<void>) | undefined
}

export interface LiveSyncEvents {
  ready: [ready: { adopted: number; nodes: number }]
  live: [state: 'connected'] | [state: 'disconnected', reason: string]
  built: [build: { held: number; ms: number }]
  problem: [problem: Problem]
  /** One that was told is over. */
  solved: [problem: Problem]
  activity: [activity: Activity]
  applied: [stats: AppliedStats]
  pauseWait: [count: number]
  takeWait: []
  takeMoved: [move: TakeMove]
  switches: [view: SwitchesView, flips: SwitchFlip[]]
  /** The Set was saved under another path. */
  setSaved: [set: { path: string }]
  /** Live has another Set open: syncing pauses. */
  setChanged: [change: SetChange]
  reloaded: [set: { path?: string }]
  setName: [event: SetNameEvent]
  watchdog: [report: WatchReport]
  resync: [report: ResyncReport]
  returning: [progress: { stage: 'looking' | 'returning' } | ReturnProgress]
  /** The values that a return kept in Live changed. */
  kept: []
  /** The tracks whose sound others wait for changed. */
  captures: []
  /** The view of the plug-ins' libraries changed. */
  content: []
  contentReport: [report: ContentReport]
  contentAsk: [ask: ContentAsk]
  shareAsk: [ask: ShareAsk]
  shareReport: [report: ShareReport]
  /** The person chose to share this folder's samples from now on. */
  shareAlways: [folder: string]
  /** The view of lent and borrowed plug-ins changed. */
  lend: []
  lendView: [event: LendViewEvent]
  lendAsk: [ask: LendAsk]
  packReport: [report: { deviceId: string; text: string }]
}
