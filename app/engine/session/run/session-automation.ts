// Chooses how arrangement automation reaches Live: in real time through the script's helper when Live
// offers that, else through the saved Set file.
import { errorCode, laneId, messageOf } from '@vantoro/core'
import type { Logger, SyncChange, SyncClient } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { Problem } from '../../context/index.ts'
import {
  liveAutomationReady,
  liveClipEnvelopesReady,
  liveEnvelopeLoopsReady,
} from '../../live/index.ts'
import type { Computer, LiveBridge, LiveChanges, Welcome } from '../../live/index.ts'
import {
  ArrangementAutomation,
  LiveMemoryIO,
  SWAP_AUTOMATION_GUARD_MS,
  saveKeys,
} from '../../reconcile/index.ts'
import type { AutomationIo, AutomationStart } from '../../reconcile/index.ts'
import { AlsFileIO, backupRoot, openInLive } from '../../sets/index.ts'
import type { LiveSync } from '../live-sync/index.ts'

const LIVE_RETRIES = 3
const LIVE_RETRY_MS = 8000
const UNPLACED_RETRY_MS = 3000
const LANE_OWNERS: ReadonlySet<string> = new Set(['track', 'return', 'clip'])

/** How Live's helper says that it isn't ready yet. */
const HELD_BACK =
  /did not start the automation service|not read in time|did not announce|native module is (?:lost|starting)/

/** Whether real-time automation failed to start only because Live or its helper isn't ready yet. */
export const mayStartLater = (error: unknown): boolean =>
  errorCode(error) === 'timeout' || HELD_BACK.test(messageOf(error))

export interface SessionAutomationOptions {
  enabled?: boolean
  autoMerge?: boolean
  /** Used always, in place of either way. */
  io?: AutomationIo
  /** False: never in real time. */
  live?: boolean
  setFile?: string
  fileIO?: (path: string) => AutomationIo
  openInLive?: (path: string) => Promise<void>
  backupDir?: string
  settleMs?: number
  reloadTimeoutMs?: number
  liveRetries?: number
  liveRetryMs?: number
}

export interface AutomationReport {
  kind: 'captured' | 'pending' | 'merged' | 'inStep'
  detail: string
}

export interface AutomationDeps {
  computer: Computer
  log: Logger
  bridge: LiveBridge
  client: SyncClient
  sync: LiveSync
  report(report: AutomationReport): void
  problem(problem: Problem): void
  /** Live's lanes were read, so the Set was saved and Live has let go of its recordings. */
  captured(): void
}

export class SessionAutomation {
  readonly lanes: ArrangementAutomation
  readonly options: SessionAutomationOptions & { liveRetries: number; liveRetryMs: number }

  private readonly deps: AutomationDeps
  private readonly timers: KeyedTimers<'live' | 'unplaced'>
  /** The real-time way gets a new chance with every welcome, that is with every connection to Live. */
  private live: { welcome: Welcome | null; io?: AutomationIo; retries: number; failed: boolean } = {
    welcome: null,
    retries: 0,
    failed: false,
  }
  private file: { path: string; io: AutomationIo } | undefined
  private unplaced = false
  /** When Live's lanes were last shared. */
  private capturedAt = -Infinity

  constructor(deps: AutomationDeps, options: SessionAutomationOptions = {}) {
    const { computer, log, bridge, client, sync } = deps
    this.deps = deps
    this.options = { liveRetries: LIVE_RETRIES, liveRetryMs: LIVE_RETRY_MS, ...options }
    this.timers = new KeyedTimers(computer.clock)
    this.lanes = new ArrangementAutomation(client, {
      computer,
      autoMerge: options.autoMerge,
      logger: log,
      notify: (text) => bridge.notify(text),
      reloadedDevices: (since) => this.reloadedDevices(since),
      times: () => sync.songTimes,
      drawingsBack: () => sync.undo.drawingsBack,
      share: (ops, options) => sync.shareDone(ops, options),
    })
    this.forwardEvents()
    client.on('change', (change) => this.onDocChange(change))
    bridge.on('changes', (changes) => this.onLiveChanges(changes))
  }

  get isRealTime(): boolean {
    return this.lanes.current?.mode === 'live'
  }

  get readsClips(): boolean {
    const { current } = this.lanes
    return current instanceof LiveMemoryIO && current.readsClips
  }

  get realTimePossible(): boolean {
    return (
      this.options.live !== false &&
      liveAutomationReady(this.deps.bridge.welcome) &&
      !this.liveNow().failed
    )
  }

  get setPath(): string | undefined {
    return this.options.setFile ?? this.deps.bridge.welcome?.set.path
  }

  async start(mode: AutomationStart): Promise<void> {
    const { io } = this.options
    if (!this.deps.sync.isReady) return
    if (io) {
      if (this.lanes.current !== io) await this.lanes.start(io, mode)
    } else if (!this.realTimePossible || !(await this.startRealTime(mode)))
      await this.startOnFile(mode)
  }

  startInBackground(mode: AutomationStart): void {
    this.start(mode).catch((error: unknown) => {
      this.deps.log.warn('could not start automation sync', { error: messageOf(error) })
    })
  }

  stop(): void {
    this.timers.clear()
    this.lanes.stop()
  }

  /**
   * While Live loads another Set's tracks. Lanes go with the tracks and returns that are replaced, and
   * that is no edit: afterwards the session's lanes are written into Live, as after joining.
   */
  pause(): (() => Promise<void>) | undefined {
    if (!this.isRealTime) return undefined
    this.stop()
    return () => this.start('join')
  }

  /** `alsoKnows`: nodes that the document may have lost, but whose lanes a return still reads. */
  newRealTimeIO(alsoKnows: (docId: string) => boolean = () => false): LiveMemoryIO {
    const { computer, log, bridge, client, sync } = this.deps
    const io = new LiveMemoryIO(bridge, {
      computer,
      ids: sync.ids,
      knows: (docId) => client.doc.has(docId) || alsoKnows(docId),
      drawnUnknown: (now, before) => sync.noteDrawnLate(now, before),
      clips: liveClipEnvelopesReady(bridge.welcome),
      loops: liveEnvelopeLoopsReady(bridge.welcome),
      logger: log,
    })
    return (this.liveNow().io = io)
  }

  /** This Live uses the Set file until it connects anew. */
  giveUpRealTime(): void {
    this.liveNow().failed = true
  }

  fileIO(path: string): AutomationIo {
    const { computer, log, bridge, client, sync } = this.deps
    const { fileIO, backupDir = backupRoot(computer), settleMs, reloadTimeoutMs } = this.options
    if (this.file?.path === path && (fileIO || this.lanes.current === this.file.io))
      return this.file.io
    const askLive = (file: string): Promise<void> =>
      openInLive(file, { program: bridge.welcome?.live.program, pid: sync.livePid }, computer, log)
    const io =
      fileIO?.(path) ??
      new AlsFileIO(path, sync, {
        computer,
        openInLive: this.options.openInLive ?? askLive,
        hasLane: (owner, target) => client.doc.has(laneId(owner, target)),
        backupDir,
        notify: (text) => bridge.notify(text),
        logger: log,
        settleMs,
        reloadTimeoutMs,
      })
    this.file = { path, io }
    return io
  }

  private liveNow(): SessionAutomation['live'] {
    const { welcome } = this.deps.bridge
    if (this.live.welcome !== welcome) this.live = { welcome, retries: 0, failed: false }
    return this.live
  }

  /** False when the Set file has to do. */
  private async startRealTime(mode: AutomationStart): Promise<boolean> {
    const { log, sync } = this.deps
    const live = this.liveNow()
    if (live.io === this.lanes.current) return true
    const io = this.newRealTimeIO()
    try {
      await this.lanes.start(io, mode)
      return true
    } catch (failure) {
      if (this.lanes.current !== io || !sync.isReady) return true
      const error = messageOf(failure)
      if (!mayStartLater(failure) || live.retries >= this.options.liveRetries) {
        log.warn('real-time arrangement automation did not start; using the saved Set', { error })
        live.failed = true
        return false
      }
      log.info('real-time arrangement automation did not start; trying again', {
        error,
        tries: ++live.retries,
      })
      this.lanes.stop()
      this.timers.set('live', this.options.liveRetryMs, () => this.startInBackground(mode))
      return true
    }
  }

  private async startOnFile(mode: AutomationStart): Promise<void> {
    const { bridge, log } = this.deps
    const path = this.setPath
    if (path === undefined) {
      this.lanes.stop()
      bridge.notify('Vantoro: save your Live Set once to sync arrangement automation')
      const message =
        'The Live Set has never been saved, so arrangement automation cannot sync yet.'
      return this.deps.problem({ nodeId: '', code: 'automation', message })
    }
    const io = this.fileIO(path)
    if (io === this.lanes.current) return
    await this.lanes.start(io, mode).catch((error: unknown) => {
      log.warn('automation sync unavailable', { error: messageOf(error) })
    })
  }

  private forwardEvents(): void {
    const { lanes, deps } = this
    lanes.on('captured', ({ changed }) => {
      this.capturedAt = deps.computer.clock.monotonic()
      deps.captured()
      if (changed > 0) deps.report({ kind: 'captured', detail: `${changed} lane change(s) shared` })
    })
    lanes.on('pending', () => {
      deps.report({
        kind: 'pending',
        detail: `save in Live (${saveKeys(deps.computer.platform)}) to merge`,
      })
    })
    lanes.on('inStep', () => deps.report({ kind: 'inStep', detail: '' }))
    lanes.on('merged', ({ reloading }) => {
      // A save until now may lack them.
      deps.sync.lookForSave()
      const detail = reloading
        ? "collaborators' automation merged, reloading the Set"
        : "collaborators' automation written into Live"
      deps.report({ kind: 'merged', detail })
    })
    lanes.on('problem', (message) => deps.problem({ nodeId: '', code: 'automation', message }))
    lanes.on('unplaced', (message) => {
      this.unplaced = true
      deps.problem({ nodeId: '', code: 'automation_unplaced', message })
    })
  }

  /** What Live drops with a reload shows in the Set file only at the next save. */
  private reloadedDevices(after = -Infinity): string[] {
    const { reloadedDevices } = this.deps.sync
    const now = this.deps.computer.clock.monotonic()
    const since = this.isRealTime ? now : Math.min(now, this.capturedAt)
    for (const [id, until] of reloadedDevices) if (until <= since) reloadedDevices.delete(id)
    const isAfter = (until: number): boolean => until - SWAP_AUTOMATION_GUARD_MS >= after
    return [...reloadedDevices].flatMap(([id, until]) => (isAfter(until) ? id : []))
  }

  private onDocChange({ changes }: SyncChange): void {
    const { current } = this.lanes
    if (!(current instanceof LiveMemoryIO)) return
    if (changes.some((c) => c.kind === 'create' && LANE_OWNERS.has(c.node.type))) current.recheck()
  }

  /** A lane that Live refused to place may have waited for the device that just came. */
  private onLiveChanges({ upserts }: LiveChanges): void {
    queueMicrotask(() => this.deps.sync.songTimes.own && this.lanes.followTime())
    if (!this.unplaced || !this.lanes.current || this.timers.has('unplaced')) return
    if (!upserts.some(({ type }) => type === 'device')) return
    this.timers.set(
      'unplaced',
      UNPLACED_RETRY_MS,
      () => (this.unplaced = this.lanes.retryUnplaced()),
    )
  }
}
