// Builds the workers of one run and wires their hooks to each other. A hook may name a worker that is
// built later: none is called before the constructor ends.
import { dirname, join } from 'node:path'
import { isFileRef } from '@vantoro/core'
import type { Emitter } from '@vantoro/core'
import {
  BlobStates,
  Capture,
  GrooveFiles,
  LoopStates,
  PluginStates,
  Presets,
  Samples,
} from '../../capture/index.ts'
import { ContentShares, PluginContent, PluginLend } from '../../content/index.ts'
import { heldPreset, playsOther } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import {
  DeviceCapture,
  EffectRenders,
  NotesIn,
  PluginRender,
  renderWords,
} from '../../peersound/index.ts'
import { BuildGuard, Reconciler } from '../../reconcile/index.ts'
import { RenderModel } from '../../render/index.ts'
import { SetResync } from '../../sets/index.ts'
import { Conflicts, Returning } from '../../return/index.ts'
import type { FolderLedger, Me, ReturnWait, WaitHandle } from '../../return/index.ts'
import { presetOnly } from '../../watchdog/index.ts'
import type { Watchdog } from '../../watchdog/index.ts'
import { Presence } from '../presence/index.ts'
import { workApart } from '../set-thread/index.ts'
import { setNameFollower } from '../set-name/index.ts'
import type { SetNameFollower } from '../set-name/index.ts'
import { UndoHistory } from '../undo/index.ts'
import { noteFirstSounds, reloadAdopted } from './adopted-devices.ts'
import { buildWatchdog } from './build-watchdog.ts'
import { FirstReads } from './first-reads.ts'
import type { LiveSyncEvents, LiveSyncOptions } from './options.ts'
import { OwedLoops } from './owed-loops.ts'
import { REWRITE_DELAY_MS, SubmitGate } from './submit-gate.ts'

/** A Live that can't save yet may never be able to, and meanwhile the person hears no samples. */
const SAMPLES_WAIT_MS = 15_000

/** What the workers know of the run that they belong to. */
export interface Run extends Pick<Emitter<LiveSyncEvents>, 'emit'> {
  folder: FolderLedger
  started(): boolean
  setPath(): string | undefined
  /** Stops syncing until the returned function has paired Live again. */
  pauseForResync(): () => Promise<void>
  /** A return is reading Live or has not merged yet. */
  returnPending: () => boolean
  waitTold: (wait: ReturnWait) => WaitHandle
  pointsInLive: SyncContext['pointsInLive']
  contentsGaveWay: SyncContext['contentsGaveWay']
}

export class Workers {
  /** Due at the next pairing, after a resync. */
  tracksLoaded: (() => void) | undefined
  readonly samples: Samples
  readonly presets: Presets
  readonly plugins: PluginStates
  readonly blobs: BlobStates
  readonly loops: LoopStates
  readonly grooves: GrooveFiles
  readonly model: RenderModel
  readonly render: PluginRender
  readonly devices: DeviceCapture
  readonly notesIn: NotesIn
  readonly effects: EffectRenders
  readonly content: PluginContent
  readonly shares: ContentShares
  readonly lend: PluginLend
  readonly resync: SetResync
  readonly watchdog: Watchdog | undefined
  readonly capture: Capture
  readonly build: BuildGuard
  readonly reconciler: Reconciler
  readonly me: Me
  readonly conflicts: Conflicts
  readonly returning: Returning
  readonly firstReads: FirstReads
  readonly gate: SubmitGate
  readonly presence: Presence
  readonly owedLoops: OwedLoops
  readonly setName: SetNameFollower
  readonly undo: UndoHistory

  private readonly ctx: SyncContext
  private readonly options: LiveSyncOptions
  private readonly run: Run
  private builtAt: number | undefined

  constructor(ctx: SyncContext, options: LiveSyncOptions, run: Run) {
    this.ctx = ctx
    this.options = options
    this.run = run
    const { files, presetsDir: dir = join(ctx.computer.dataDir, 'cache') } = options
    const timing = { retryMs: options.presetRetryMs, settleMs: options.presetSettleMs }

    const samples = (this.samples = this.buildSamples())
    this.presets = new Presets(ctx, files, samples, dir, {
      ...timing,
      packs: options.packs,
      report: (report) => run.emit('packReport', report),
    })
    this.presets.setInnerPlace((docId, object) => this.capture.innerFilePlace(docId, object))
    this.plugins = new PluginStates(ctx, files, samples, dir, {
      ...timing,
      ...options.pluginStates,
    })
    this.blobs = new BlobStates(ctx, files, samples, dir)
    this.loops = new LoopStates(ctx, files, samples, dir)
    this.grooves = new GrooveFiles(ctx, files, samples, dir)
    const model = (this.model = new RenderModel(ctx.computer.platform))
    this.render = new PluginRender(
      ctx,
      { files, samples, model, dir, presets: this.presets.records },
      {
        advertise: () => {
          this.capture.advertise()
          this.lend.touched()
        },
        liveChanges: (changes) => this.capture.onLiveChanges(changes),
        livePluginsAdded: () => this.reconciler.retryWaitingPlugins(),
      },
      options.render,
    )
    this.devices = this.buildDeviceCapture(dir)
    this.notesIn = this.buildNotesIn(join(dir, 'notesin'))
    this.effects = this.buildEffects(dir)
    this.content = this.buildContent(dir)
    this.shares = this.buildShares(dir)
    this.lend = this.buildLend(dir)

    this.watchdog = buildWatchdog(ctx, this, run, options)
    const untracked = options.watchdog?.untracked ?? []
    const hold = [
      ...(options.hold ?? []),
      ...untracked.flatMap(({ type = 'device', key }) => (key ? { type, key } : [])),
    ]
    if (hold.length > 0) {
      ctx.switches.alsoHold((type, key) =>
        hold.some((held) => held.type === type && held.key === key),
      )
    }
    this.resync = this.buildResync(join(dir, 'resync'))
    const capture = (this.capture = this.buildCapture())
    this.build = this.buildGuard()
    const reconciler = (this.reconciler = this.buildReconciler())
    this.owedLoops = new OwedLoops(ctx, (docId) => this.replan(docId))
    this.me = options.me ?? { name: 'this computer' }
    const conflicts = (this.conflicts = new Conflicts(
      ctx,
      this.me,
      (choices) => options.store?.savePrefs(choices),
      (docId) => this.replan(docId, REWRITE_DELAY_MS),
    ))
    const returning = (this.returning = this.buildReturning())
    this.firstReads = new FirstReads(ctx, returning, (docId) => this.replan(docId))
    this.gate = new SubmitGate(ctx, {
      build: this.build,
      reconciler,
      conflicts,
      kept: returning.kept,
      folder: run.folder,
      returnPending: run.returnPending,
      priorValue: (docId, key) => this.capture.priorValue(docId, key),
    })
    this.setName = setNameFollower(
      ctx,
      reconciler,
      {
        submitOwn: (op) => this.gate.submitOwn(op, 'sync'),
        report: (event) => run.emit('setName', event),
      },
      options.setName,
    )
    reconciler.saveFirst = () => this.setName.savingFirst()
    reconciler.heldBack = (docId, key) =>
      this.capture
        .heldEdits()
        .flatMap((op) => (op.op === 'set' && op.id === docId ? (op.props[key] ?? []) : []))[0]
    this.presence = new Presence(
      ctx,
      {
        capture,
        reconciler,
        asOwn: (submit) => this.gate.asOwn(submit),
        switched: (view, flips) => run.emit('switches', view, flips),
      },
      options,
    )
    this.undo = new UndoHistory(ctx, this, options.undo !== false)
  }

  replan(docId: string, ms?: number): void {
    this.reconciler.markDirty(docId)
    this.reconciler.soon(ms)
  }

  /** The session is about to be written over an adopted Set. */
  beginBuild(): void {
    const { build } = this.options
    const { shadow, ids } = this.ctx
    reloadAdopted(this.ctx, this.presets.records)
    noteFirstSounds(this.ctx, (docId) => shadow.has(ids.toLive(docId)))
    this.reconciler.markAll()
    if (build === false || (!build && this.ctx.computer.env.KESTRIN_BUILD_GUARD === '0')) return
    this.builtAt = undefined
    this.build.begin()
  }

  builtAgo(): number | null | undefined {
    if (this.build.active) return null
    return this.builtAt === undefined ? undefined : this.ctx.clock.monotonic() - this.builtAt
  }

  /** Live was started again: what was known of its devices no longer holds. */
  reset(writtenAt: number | undefined): void {
    this.presets.reset()
    this.plugins.reset()
    this.returning.forgetPlayed()
    for (const { id, type } of this.ctx.client.doc.all()) {
      if (type === 'device') for (const manager of [this.blobs, this.loops]) manager.forget(id)
    }
    this.render.reset()
    this.content.reset()
    this.watchdog?.reset(writtenAt)
  }

  /** Ends what takes a while to end: programs that were started, and what was put into Live. */
  async release(): Promise<void> {
    await Promise.all([
      this.render.stop(),
      this.devices.stop(),
      this.content.release(),
      this.lend.stop(),
    ])
  }

  stop(): void {
    this.presence.stop()
    this.watchdog?.stop()
    this.resync.stop()
    this.samples.stop()
    this.setName.stop()
    this.reconciler.stop()
    this.build.stop()
    this.capture.stop()
    this.firstReads.stop()
    this.conflicts.stop()
    this.presets.stop()
    this.grooves.stop()
    void this.plugins.stop()
  }

  private buildSamples(): Samples {
    return new Samples(this.ctx, this.options.files, {
      fetched: (docId) =>
        docId === null ? this.reconciler.soon(0) : this.reconciler.markDirty(docId),
      active: () => this.run.started(),
      isUpToDate: (node, live) => {
        const { records } = this.presets
        // The watchdog's copy of a device's settings comes from no other place.
        const isTaken = this.presets.wants(live) && heldPreset(records, node).isKnown
        return !playsOther(this, node, live) && (isTaken || !isFileRef(node.props.preset))
      },
      project: () => this.project(),
      savingFirst: () => this.project() === null && this.setName.savingFirst(SAMPLES_WAIT_MS),
      takeLost: (docId) => this.undo.withdrawTake(docId),
    })
  }

  private project(): string | null {
    const path = this.run.setPath()
    return path === undefined ? null : dirname(path)
  }

  private buildDeviceCapture(dir: string): DeviceCapture {
    const { ctx, samples, model, render, options } = this
    const devices = new DeviceCapture(
      ctx,
      { files: options.files, samples, model, lost: render.lost, dir },
      {
        advertise: () => this.capture.advertise(),
        needs: () => render.limitedNeeds(),
        dryPlaces: () => render.dryPlaces(),
        playedFor: (id) => render.playedFor(id),
        ready: () => render.touched(),
        changed: () => this.run.emit('captures'),
        fromNotes: (id) => this.effects.makesFromNotes(id),
        makes: (id) =>
          [this.effects.words(), this.effects.soon(), render.words()?.soon].some((ids) =>
            ids?.includes(id),
          ),
        makersOf: (chain, step) => render.makersOf(chain, step),
        behind: (trackIds) => this.reconciler.behind(trackIds),
        liveChanges: (changes) => this.capture.onLiveChanges(changes),
      },
      options.capture,
    )
    render.setLimitedAudio(devices)
    return devices
  }

  private buildNotesIn(dir: string): NotesIn {
    const { ctx, model, render, options } = this
    const deps = {
      files: options.files,
      model,
      lost: render.lost,
      dir,
      players: () => render.notePlayers(),
      behind: (trackIds: readonly string[]) => this.reconciler.behind(trackIds),
    }
    const notesIn = new NotesIn(ctx, deps, options.notesIn)
    render.setNotesWritten((link) => notesIn.writes(link))
    return notesIn
  }

  private buildEffects(dir: string): EffectRenders {
    const { ctx, samples, model, render, presets, options } = this
    const deps = { ...render.effectDeps(), files: options.files, samples, presets, model }
    return new EffectRenders(
      ctx,
      dir,
      deps,
      { advertise: () => this.capture.advertise() },
      options.effects,
    )
  }

  private buildContent(dir: string): PluginContent {
    const { ctx, samples, presets, plugins, render, run, options } = this
    const { files, me = { name: '' } } = options
    const tool = options.render?.tool
    const content = new PluginContent(
      ctx,
      { files, samples, plugins, catalog: () => render.catalog, dir, me },
      {
        advertise: () => this.capture.advertise(),
        allowed: (docId) => this.replan(docId),
        changed: () => {
          render.touched()
          this.lend.touched()
          this.shares.touched()
        },
        view: () => {
          run.emit('content')
          this.shares.touched()
        },
        liveChanges: (changes) => this.capture.onLiveChanges(changes),
        report: (report) => run.emit('contentReport', report),
        ask: (ask) => run.emit('contentAsk', ask),
      },
      { ...(tool && { tool }), enabled: options.content !== undefined, ...options.content },
    )
    presets.setHeldInside((liveId) => content.heldInside(ctx.ids.toDoc(liveId) ?? ''))
    presets.setChecksStates(() => plugins.available && content.checks)
    if (content.enabled) for (const worker of [render, this.devices]) worker.setContent(content)

    const moreLines = (deviceId: string, sha: string): readonly string[] =>
      plugins.lentOf(deviceId) === sha ? this.lend.sandbox.linesOf(deviceId) : []
    content.setMoreLines(moreLines)
    if (content.sandbox) {
      render.setSandbox({
        sandbox: content.sandbox,
        authored: (id, sha) => plugins.ownDoing(id, sha) || content.ownDoing(id, sha),
        ownLines: (id, sha) => content.ownLines(id, sha),
        moreLines,
      })
    }
    return content
  }

  private buildShares(dir: string): ContentShares {
    const { ctx, samples, plugins, content, run, options } = this
    const { files, me = { name: '' } } = options
    return new ContentShares(
      ctx,
      { files, samples, plugins, content, dir, me },
      {
        ask: (ask) => run.emit('shareAsk', ask),
        report: (report) => run.emit('shareReport', report),
        changed: () => run.emit('content'),
        always: (folder) => run.emit('shareAlways', folder),
        dirty: (docId) => this.replan(docId),
      },
      options.shares,
    )
  }

  private buildLend(dir: string): PluginLend {
    const { ctx, samples, plugins, render, content, run, options } = this
    const tool = options.render?.tool
    return new PluginLend(
      ctx,
      { files: options.files, samples, plugins, render, content, dir },
      {
        advertise: () => this.capture.advertise(),
        changed: () => run.emit('lend'),
        view: (event) => run.emit('lendView', event),
        ask: (ask) => run.emit('lendAsk', ask),
        submitted: (docId) => this.replan(docId),
      },
      { ...(tool && { tool }), ...options.lend },
    )
  }

  private buildResync(dir: string): SetResync {
    const { files, me, resync } = this.options
    return new SetResync(
      this.ctx,
      files,
      {
        pause: () => this.run.pauseForResync(),
        advertise: () => this.capture.advertise(),
        apart: workApart(this.ctx.computer),
        project: () => this.project(),
        report: (report) => this.run.emit('resync', report),
        packFile: (block) => this.presets.shareablePackFile(block),
        packHere: (sample) => this.presets.packFileHere(sample),
        checksStates: () => this.plugins.available && this.content.willCheck,
      },
      { dir, me: me?.name, ...resync },
    )
  }

  private buildCapture(): Capture {
    const { ctx, samples, presets, plugins, blobs, grooves, loops } = this
    const { firstReadMs, cameLatelyMs, takeSettleMs, take = false } = this.options
    return new Capture(
      ctx,
      samples,
      presets,
      plugins,
      blobs,
      {
        dirty: (docId, live) =>
          live ? this.reconciler.markRemoval(live) : this.reconciler.markDirty(docId),
        dontPauseFor: (docId) => this.reconciler.markOwn(docId),
        soon: (ms) => this.reconciler.soon(ms),
        deletedBySession: (docId) => this.reconciler.deletedBySession(docId),
        hasJustGone: (docId) => this.reconciler.hasJustGone(docId),
        submitOwn: (ops) => this.reconciler.submitOwn(ops),
        isBehind: (docId) => this.reconciler.isBehind(docId),
        keptOut: (docId) => this.reconciler.keptOut(docId),
        reloadMoved: () => this.reconciler.reloadMoved(),
        wakeKinds: (anyFreed) => this.reconciler.wakeKinds(anyFreed),
        wakeLast: () => this.reconciler.wakeLast(),
        wakeRoutes: () => this.reconciler.wakeRoutes(),
        wakeGrooves: () => this.reconciler.wakeGrooves(),
        wakeEnvelopes: (liveIds) => this.reconciler.wakeEnvelopes(liveIds),
        places: () => this.reconciler.places,
      },
      () =>
        renderWords(
          this.render.words(),
          this.devices.words(),
          this.effects.words(),
          this.effects.soon(),
        ),
      {
        firstReadMs,
        cameLatelyMs,
        takeSettleMs,
        grooves,
        loops,
        takes: () => take,
        onFocus: (focus) => this.devices.onFocus(focus),
        isOthersTaken: () => this.undo.isOthersTaken,
        contentWords: () => this.content.words(),
        lendWords: () => this.lend.words(),
        watchWords: () => this.watchdog?.words(),
        resyncWords: () => this.resync.words(),
      },
    )
  }

  private buildReturning(): Returning {
    const { ctx, blobs, loops, presets, samples, plugins, run } = this
    return new Returning(
      ctx,
      {
        blobs,
        loops,
        presets,
        samples,
        plugins,
        presetOnly,
        previews: () => this.conflicts.previews(),
        inDoubt: (slot, word) => this.capture.inDoubt(slot, word),
        placeInSession: (docId, path) => this.capture.placeInSession(docId, path),
      },
      {
        stalledMs: this.options.returnStalledMs,
        waits: run.waitTold,
        progress: (progress) => run.emit('returning', progress),
        keptChanged: () => run.emit('kept'),
      },
    )
  }

  private buildGuard(): BuildGuard {
    const { bridge, clock, log } = this.ctx
    return new BuildGuard(
      {
        clock,
        input: () => bridge.welcome?.input,
        commands: () => bridge,
        idle: () => this.reconciler.buildIdle,
        again: () => {
          this.reconciler.markAll()
          this.reconciler.soon(0)
        },
        ended: (held, ms) => {
          log.info("the session is in Live: what Live tells from now on is the person's", {
            held,
            ms,
          })
          this.builtAt = clock.monotonic()
          this.run.emit('built', { held, ms })
        },
      },
      this.options.build || {},
    )
  }

  private buildReconciler(): Reconciler {
    const { ctx, samples, presets, plugins, blobs, grooves, loops, run } = this
    const { pluginRetryMs, edgeRecheckMs, routeSayMs, pause, instruments, me, mode } = this.options
    const takes = { name: () => me?.name ?? '', host: mode === 'host', ...this.options.takes }
    const reconciler = new Reconciler(
      ctx,
      samples,
      presets,
      plugins,
      blobs,
      {
        madeMeanwhile: (live, upsert) => this.capture.onMadeMeanwhile(live, upsert),
        shareNew: (live, upsert) => this.capture.onLiveUpsert(live, upsert),
        blobRecheck: (docId) => this.capture.blobRecheck(docId),
        loopRecheck: (docId) => this.capture.loopRecheck(docId),
        activity: (activity) => run.emit('activity', activity),
        applied: (stats) => {
          this.owedLoops.afterBatch()
          run.emit('applied', stats)
          this.render.touched()
        },
        claimHold: (node) => this.watchdog?.hold(node),
        reloaded: (docId, sha) => this.watchdog?.reloaded(docId, sha),
        clipCopy: (node) => this.watchdog?.clipCopy(node),
        clipCopied: (...answer) => this.watchdog?.clipCopied(...answer),
        pauseWait: (count) => run.emit('pauseWait', count),
        takeWait: () => run.emit('takeWait'),
        takeMoved: (move) => run.emit('takeMoved', move),
      },
      { pluginRetryMs, edgeRecheckMs, routeSayMs, grooves, loops, pause, takes, instruments },
    )
    if (this.content.enabled) {
      reconciler.setKeptOut((docId) => this.content.keptOut(docId))
      reconciler.setMadeHere((docId) => this.content.madeByApp(docId))
    }
    if (pause?.on === false) reconciler.setPauseOn(false)
    return reconciler
  }
}
