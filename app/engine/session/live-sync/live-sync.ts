// Keeps one running Live and one session document in step. It builds the context, the workers and the
// pairing, starts and stops them, and is what the rest of the engine talks to.
import { Emitter, messageOf, noopLogger, pause } from '@vantoro/core'
import type { ApplyResult, Cancel, DocOp, SyncClient, SyncSwitchName } from '@vantoro/core'
import type { SongTimes, SyncContext } from '../../context/index.ts'
import { IdMap } from '../../live/index.ts'
import type { LiveBridge, Shadow } from '../../live/index.ts'
import type { FetchedCopy, LaneRecord, SetResync } from '../../sets/index.ts'
import { FolderLedger, presetsAt, withFiles, wordsIn } from '../../return/index.ts'
import type { Conflicts, FolderPassCounts, KeptView } from '../../return/index.ts'
import type { ArrangementAutomation } from '../../reconcile/index.ts'
import { FolderRuntime } from '../folder/index.ts'
import { FormerSession, PairedSet, Pairing, Questions } from '../pairing/index.ts'
import { compareSetApart, setFileWorker } from '../set-thread/index.ts'
import { Resumer, keepUnsaved, unsharedObjects } from '../resume/index.ts'
import { followSetName } from '../set-name/index.ts'
import { Persistence } from '../store/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { beforeTracksLoad, noteFirstSounds } from './adopted-devices.ts'
import { createContext } from './create-context.ts'
import { Notices } from './notices.ts'
import type { LiveSyncEvents, LiveSyncOptions } from './options.ts'
import { followSetPath, pairingHooks } from './pairing-hooks.ts'
import { subscribeWorkers, tellOfClipSettings } from './subscriptions.ts'
import { Workers } from './workers.ts'
import type { Run } from './workers.ts'

const SETTLE_LOOK_MS = 20
const RESYNC_SETTLE_MS = 30_000

type LanesSource = Pick<ArrangementAutomation, 'agreedLanes' | 'lanesOnTheWay' | 'pointsBefore'>

export class LiveSync extends Emitter<LiveSyncEvents> {
  /** Knows the automation lanes, of which resume points tell. */
  lanesSource: (() => LanesSource | undefined) | undefined

  readonly resumer: Resumer

  private readonly options: LiveSyncOptions
  private readonly ctx: SyncContext
  private readonly run: Run
  private readonly notices: Notices
  private readonly workers: Workers
  private readonly folder: FolderRuntime
  private readonly set: PairedSet
  private readonly questions: Questions
  private readonly pairing: Pairing
  private readonly persistence: Persistence | undefined
  private readonly subscriptions: Cancel[] = []
  /** Of an earlier run. */
  private lastPoint: ResumePoint | undefined
  private lastWords: ReadonlyMap<string, string> = new Map()
  private started = false
  private resyncing = 0

  constructor(bridge: LiveBridge, client: SyncClient, options: LiveSyncOptions) {
    super()
    const { computer, logger: log = noopLogger, store, former, take = false, ownWork } = options
    this.options = options
    const { clock, platform } = computer
    const ledger = new FolderLedger(
      { clock, platform, log, watch: options.files?.folder, outlet: () => this.folder },
      store,
    )
    const run: Run = (this.run = {
      folder: ledger,
      emit: (event, ...args) => this.emit(event, ...args),
      started: () => this.started,
      setPath: () => set.path,
      pauseForResync: () => this.pauseForResync(),
      returnPending: () => this.resumer.returnUnmerged,
      waitTold: (wait) => questions.waitTold(wait),
      pointsInLive: (docId) => this.lanesSource?.()?.pointsBefore(docId),
      contentsGaveWay: () => this.persistence?.saves.noteAgreed(),
    })
    this.notices = new Notices({
      bridge,
      inLive: options.notifyInLive !== false,
      onProblem: (problem) => this.emit('problem', problem),
      onSolved: (problem) => this.emit('solved', problem),
      clock: computer.clock,
      log,
    })
    const ctx = (this.ctx = createContext(
      bridge,
      client,
      options,
      this.notices,
      run,
      () => this.workers,
    ))
    this.subscriptions.push(tellOfClipSettings(ctx))
    const set = (this.set = new PairedSet(ctx, options.marker))
    const workers = (this.workers = new Workers(ctx, options, run))
    this.folder = new FolderRuntime(
      { ctx, ledger, files: options.files, workers, started: () => this.started },
      set,
    )
    const questions = (this.questions = new Questions(ctx, {
      ...options,
      running: () => this.resyncing > 0,
      isUntouched: () => workers.undo.isLiveUntouched,
      compare: (copy, file, signal) =>
        compareSetApart(copy, file, setFileWorker(computer.env), { clock: computer.clock, signal }),
    }))
    const hooks = pairingHooks(ctx, workers, set, run, options, () => this.lastWords)
    this.persistence =
      store &&
      new Persistence(ctx, store, {
        instance: () => set.instance,
        setPath: () => set.path,
        agreed: () => workers.returning.ledger(),
        unshared: () => unsharedObjects(ctx),
        heldEdits: () => workers.capture.heldEdits(),
        outdated: () => ({
          ...workers.reconciler.outdated(),
          ...this.lanesSource?.()?.lanesOnTheWay(),
        }),
        lanes: () => this.agreedLanes(),
        watch: () => workers.watchdog?.baselines(),
        told: (id) => bridge.notePoint(id),
      })
    const resumer = (this.resumer = new Resumer(ctx, {
      me: workers.me,
      set,
      questions,
      canAsk: options.confirmReplace !== undefined,
      stalledMs: options.returnStalledMs,
      workers,
      persistence: this.persistence,
      leavesAlone: () => this.folder.leavesAlone(),
      returned: ({ objects, baselines, at, made }) =>
        workers.watchdog?.returnFrom(objects, baselines, at, made),
      waiting: () => hooks.returning('returning'),
    }))
    this.pairing = new Pairing(ctx, {
      set,
      questions,
      hooks,
      store,
      former:
        store &&
        former &&
        new FormerSession(ctx, {
          ...options,
          former,
          store,
          uploadDoc: (doc) => hooks.uploadDoc(doc),
          mergeSession: (...docs) => resumer.mergeSession(...docs),
        }),
      take,
      ownWork,
      resumer,
    })
  }

  /** Before `start`: the last point of an earlier run. */
  restore(point: ResumePoint): void {
    const { nodes } = point.live
    const ids = IdMap.from(point.ids)
    this.lastPoint = point
    this.lastWords = wordsIn(withFiles(nodes, ids))
    this.workers.samples.rememberTakes(nodes, ids)
    this.workers.presets.records.rememberRun(nodes, ids, presetsAt(point))
  }

  /** Live has a collaborator's copy of their Set open, before `start`. Without one the session comes piece by piece. */
  openedCopy(copy: FetchedCopy | undefined): void {
    noteFirstSounds(this.ctx)
    if (copy?.sounds) this.workers.capture.shareForGiver(copy.sounds)
  }

  /** Resolves once Live is paired; rejects when the first pairing fails or the person declines it. */
  async start({ workedIn = false } = {}): Promise<void> {
    if (this.started) return
    const { ctx, workers, set } = this
    this.started = true
    this.subscriptions.push(
      ctx.bridge.on('set', () => followSetPath(set, this.run)),
      ctx.bridge.on('disconnected', (reason) => this.liveLost(reason)),
      this.on('ready', () => this.persistence?.start()),
      // Before the folder forgets the files that the session doesn't name: such work may name them.
      this.on('ready', () => this.keepUnsavedWork()),
      // Before the workers: they ask the ledger about the change that they hear.
      ...this.folder.subscribe(this),
      ...subscribeWorkers(ctx, workers, this.run),
      ...followSetName(ctx, workers.setName, (listener) => this.on('ready', listener)),
    )
    workers.presence.onPeers(ctx.client.peers)
    workers.watchdog?.onPeers(ctx.client.peers)
    workers.resync.onPeers(ctx.client.peers)
    set.takeOpenSet()
    const { store, former } = this.options
    const [own, there] = [await store?.loadPrefs(), await former?.loadPrefs()]
    const choices = own && {
      ab: new Map([...(there?.ab ?? []), ...own.ab]),
      local: new Map([...(there?.local ?? []), ...own.local]),
      decided: new Map([...(there?.decided ?? []), ...own.decided]),
    }
    await this.run.folder.owed.loadOwed()
    if (this.started) workers.conflicts.start(choices, this.lastPoint?.doc)
    await this.pairing.initialize({ mode: this.options.mode ?? 'join', starting: true, workedIn })
    if (!this.started) return
    workers.conflicts.cleanup()
    const { mode, take, setName } = this.options
    workers.setName.start(mode === 'host' && !take ? 'host' : 'guest', setName)
  }

  private keepUnsavedWork(): void {
    const { ctx, workers, lastPoint, resumer } = this
    const { resumed } = resumer
    this.lastPoint = resumer.resumed = undefined
    this.lastWords = new Map()
    if (lastPoint && lastPoint.instance !== this.set.instance)
      keepUnsaved(ctx, workers.conflicts, lastPoint, workers.me, resumed)
  }

  /** Pairs again from Live's current state, after Live came back or opened a Set. */
  async resyncWithLive(): Promise<void> {
    this.resyncing++
    try {
      await this.pairing.pairWithLiveAgain()
    } finally {
      this.resyncing--
    }
  }

  /** Writes what a later return needs to disk, now. */
  async flush(): Promise<void> {
    // Live may still record as its person leaves.
    this.workers.capture.shareTakes()
    await this.workers.conflicts.flush()
    await this.persistence?.flush()
    await this.run.folder.owed.flushOwed()
  }

  /** The automation in Live was read anew: a save before that has it as it was. */
  lookForSave(): void {
    this.persistence?.saves.look().catch(() => {})
  }

  /** To be called right after `stop`. */
  async noteEnd(): Promise<void> {
    await this.persistence?.noteEnd()
  }

  /** The relay has the last edits: a return from the saved Set must not take them for new ones. */
  async confirmSave(): Promise<void> {
    await this.persistence?.saves.write({ closing: true })
  }

  /** The storage folder can be reached again. Undefined when its pass has to wait for Live. */
  folderBack(): FolderPassCounts | undefined {
    return this.folder.folderBack()
  }

  /** Before `stop`, while Live is still reached. Waits no longer than `ms`. */
  async release(ms = 3000): Promise<void> {
    const { promise: timeUp, resolve } = Promise.withResolvers<void>()
    const cancel = this.ctx.clock.after(ms, resolve)
    await Promise.race([this.workers.release(), timeUp]).finally(cancel)
  }

  stop(): void {
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
    this.workers.stop()
    this.folder.stop()
    this.ctx.renames.flush()
    this.notices.stop()
    this.questions.stop()
    this.persistence?.stop()
    this.ctx.status.ready = this.started = false
  }

  /** Resolves when nothing is left to write into Live. */
  async settle(timeoutMs = 20_000): Promise<void> {
    const { clock } = this.ctx
    const { reconciler } = this.workers
    const deadline = clock.monotonic() + timeoutMs
    while (!reconciler.idle) {
      if (clock.monotonic() > deadline) {
        throw new Error(`Live did not settle in time (${reconciler.busyWith() || 'idle now'})`)
      }
      await pause(clock, SETTLE_LOOK_MS)
    }
  }

  get shadow(): Shadow {
    return this.ctx.shadow
  }

  get ids(): IdMap {
    return this.ctx.ids
  }

  get resync(): SetResync {
    return this.workers.resync
  }

  get setName(): Workers['setName'] {
    return this.workers.setName
  }

  get shares(): Workers['shares'] {
    return this.workers.shares
  }

  get content(): Workers['content'] {
    return this.workers.content
  }

  get lend(): Workers['lend'] {
    return this.workers.lend
  }

  get devices(): Workers['devices'] {
    return this.workers.devices
  }

  get watchdog(): Workers['watchdog'] {
    return this.workers.watchdog
  }

  get render(): Workers['render'] {
    return this.workers.render
  }

  get undo(): Workers['undo'] {
    return this.workers.undo
  }

  get switches(): SyncContext['switches'] {
    return this.ctx.switches
  }

  get conflicts(): Conflicts {
    return this.workers.conflicts
  }

  /** What a return left in Live because Live would not export it. */
  keptList(): KeptView[] {
    return this.workers.returning.kept.keptList()
  }

  get isReady(): boolean {
    return this.ctx.status.ready
  }

  get lastChangeAt(): number {
    return this.ctx.status.changedAt
  }

  get livePid(): number | undefined {
    return this.ctx.bridge.welcome?.pid
  }

  /** The last pairing uploaded the open Set as the session. */
  get sharedLiveSet(): boolean {
    return this.pairing.shared
  }

  get broughtIn(): boolean {
    return this.ctx.broughtIn()
  }

  get reloadedDevices(): Map<string, number> {
    return this.ctx.reloadedDevices
  }

  get songTimes(): SongTimes {
    return this.workers.reconciler.places
  }

  get relayShares(): boolean {
    return this.ctx.client.features.includes('presence-switches')
  }

  get relayLaunches(): boolean {
    return this.ctx.client.features.includes('presence-launch')
  }

  /** Live is about to have the Set at this path, and that is no other Set. */
  expectSetPath(path: string): void {
    this.set.expectReopening(path)
  }

  /** Nothing is written into Live until the returned function is called. */
  hold(): () => void {
    return this.workers.reconciler.hold()
  }

  setSwitch(name: SyncSwitchName, on: boolean, by?: string): boolean {
    return this.workers.presence.setSwitch(name, on, by)
  }

  setPauseApply(on: boolean): void {
    this.workers.reconciler.setPauseOn(on)
  }

  shareDone(ops: DocOp[], options?: { sync: boolean }): ApplyResult[] {
    return this.workers.gate.shareDone(ops, options)
  }

  /** The person has drawn in a clip that the session may just have lost. */
  noteDrawnLate(now: LaneRecord | null, before: LaneRecord | null): void {
    this.workers.capture.noteDrawnLate(now, before)
  }

  /** The tracks that Live loads are new objects to it: they are paired anew, and none is shared. */
  private pauseForResync(): () => Promise<void> {
    const release = this.hold()
    this.workers.tracksLoaded = beforeTracksLoad(this.ctx, this.workers.plugins)
    const resumeLanes = this.options.pauseLanes?.()
    this.ctx.status.ready = false
    this.ctx.shadow.isOutdated = true
    this.run.folder.liveLost()
    let resumed: Promise<void> | undefined
    const resume = async (): Promise<void> => {
      release()
      if (!this.started) return
      await this.pairing.initialize({ mode: 'join' })
      await this.settle(RESYNC_SETTLE_MS).catch((error: unknown) => {
        const fields = { error: messageOf(error) }
        this.ctx.log.warn("resync: Live didn't settle after the pairing", fields)
      })
      await resumeLanes?.()
    }
    return () => (resumed ??= resume())
  }

  private agreedLanes(): ResumePoint['lanes'] {
    const lanes = this.lanesSource?.()?.agreedLanes() ?? this.resumer.resumedLanes
    return lanes === 'unknown' ? undefined : lanes
  }

  private liveLost(reason: string): void {
    this.workers.capture.shareFreezes()
    this.workers.capture.shareTakes()
    this.persistence?.liveLost()
    this.ctx.status.ready = false
    this.run.folder.liveLost()
    this.workers.capture.liveLost()
    this.workers.build.stop()
    this.emit('live', 'disconnected', reason)
  }
}
