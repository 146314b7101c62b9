// Makes this Live follow the session's document. Changes mark nodes dirty; a run has them planned, sends
// the commands, and acts on what Live made of them. What can't go in yet waits until it is woken.
import type {
  Doc,
  DocChange,
  DocNode,
  DocOp,
  DroppedOp,
  Json,
  MissedBatch,
  Props,
  SyncChange,
} from '@vantoro/core'
import { playsOther } from '../context/index.ts'
import type {
  BlobManager,
  FolderApply,
  PluginStateManager,
  PresetManager,
  SyncContext,
} from '../context/index.ts'
import { docIdOfLive } from '../live/index.ts'
import type { LiveNode } from '../live/index.ts'
import { SingleClashes } from './clashes/single-clashes.ts'
import { TakeClashes } from './clashes/take-clashes.ts'
import type { SongPlaces } from './corrections/song-places.ts'
import { WAKE_DELAY_MS } from './dirty-set.ts'
import { liveOf, removalOf } from './lookups.ts'
import type { ReconcilerEvents, ReconcilerOptions, SampleFiles } from './options.ts'
import { buildParts } from './parts.ts'
import type { PlanDeps } from './planner/index.ts'

const IDS_NAMED = 4

export class Reconciler {
  /** The Set must be saved before a track is frozen. */
  saveFirst: (() => boolean) | undefined
  /** What the person gave this key, when the session hears of it only in a moment. */
  heldBack: ((docId: string, key: string) => Json | undefined) | undefined
  private readonly ctx: SyncContext
  private readonly parts: ReturnType<typeof buildParts>
  private readonly takes: TakeClashes | undefined
  private readonly singles: SingleClashes | undefined
  private keptOutOf: ((docId: string) => boolean) | undefined
  private madeHere: ((docId: string) => void) | undefined

  constructor(
    ctx: SyncContext,
    samples: SampleFiles,
    presets: PresetManager,
    plugins: PluginStateManager,
    blobs: BlobManager,
    events: ReconcilerEvents,
    options: ReconcilerOptions = {},
  ) {
    const { loops, grooves, takes, instruments } = options
    const managers = { samples, presets, plugins, blobs, loops, grooves }
    this.ctx = ctx
    this.parts = buildParts(ctx, managers, events, options, {
      idle: () => this.idle,
      planDeps: () => this.planDeps(),
      deviceMade: (docId) => this.madeHere?.(docId),
      heldBack: (docId, key) => this.heldBack?.(docId, key),
    })
    if (!takes) return
    const submit = (ops: DocOp[]): void => this.submitOwn(ops)
    this.takes = new TakeClashes(ctx, {
      ...takes,
      submit,
      awaited: () => samples.waiters(),
      moved: (move) => events.takeMoved(move),
    })
    this.singles = new SingleClashes(ctx, { host: takes.host, submit, ...instruments })
  }

  stop(): void {
    this.takes?.stop()
    this.singles?.stop()
    this.parts.knobWriters.stop()
    this.parts.clock.stop()
  }

  // ---- marking and running ----

  /** Starts no run: `soon` does. `removed` is the node as it was, when the document has lost it. */
  markDirty(docId: string, removed?: DocNode): void {
    this.parts.dirty.mark(docId, removed)
  }

  /** Local changes that didn't come from Live: it gets them as it gets a collaborator's. */
  follow(changes: readonly DocChange[]): void {
    this.parts.changes.mark(changes)
    this.parts.dirty.soon()
  }

  /** Every node, and every object that only Live has. Starts no run. */
  markAll(): void {
    const { ctx } = this
    const { doc } = ctx.client
    const { dirty, missingPlugins, waiting, pause } = this.parts
    this.takes?.checkSoon()
    this.singles?.checkSoon()
    missingPlugins.markAll()
    waiting.wakeLimited()
    pause.release()
    dirty.markEach(doc.all())
    for (const live of ctx.shadow.nodes.values()) {
      const docId = docIdOfLive(ctx.ids, live)
      if (doc.has(docId) || ctx.capture.awaitsCreate(live)) continue
      dirty.mark(docId, removalOf(ctx, live))
      // While its removal waits, a report of it must not bring it back into the session as new.
      if (!ctx.localOnly.has(live.id)) this.parts.changes.noteDelete(docId, live.id)
    }
  }

  /** Others may have moved time while the person was away. */
  noteReturn(): void {
    this.parts.crossedTime.noteBehind()
  }

  /** What the session took since the resume point, in order. `own`: the session after a batch that this person made. */
  noteMissed(missed: MissedBatch, own?: Doc): void {
    this.parts.dropped.noteMissed(missed, own)
  }

  /** What the app's undo or redo has changed. */
  noteUndone(changes: readonly DocChange[]): void {
    this.parts.crossedTime.noteUndone(changes)
  }

  /** The session has answered something of the person's. */
  noteAnswer(): void {
    this.parts.crossedTime.settle()
  }

  /** Gives whether the operations are repeated later. */
  noteRejected(ops: readonly DocOp[]): boolean {
    const { crossedTime, refusedCuts } = this.parts
    return [crossedTime, refusedCuts].map((one) => one.noteRejected(ops)).includes(true)
  }

  /** The clip that the person has made or deleted, for which the app cuts or deletes others at this instant. */
  get cutsFor(): string | null {
    return this.parts.cutEdits.cutsFor
  }

  get places(): SongPlaces {
    return this.parts.places
  }

  /** An object of Live's that the document lacks. */
  markRemoval(live: LiveNode): void {
    const removal = removalOf(this.ctx, live)
    this.parts.dirty.mark(removal.id, removal)
  }

  /** The person changed the node through the app's undo or redo: it doesn't wait for their pause. */
  markOwn(docId: string): void {
    this.parts.pause.markOwn(docId)
  }

  /** The storage folder is back. */
  replanAfterFolder({ docId, preset, slot }: Omit<FolderApply, 'kind'>): void {
    const { dirty, managers } = this.parts
    if (!this.ctx.client.doc.has(docId)) return
    if (preset) managers.presets.records.noteLoaded(docId, null)
    if (slot !== undefined) managers.plugins.forgetFailed(slot)
    dirty.wake(docId)
    dirty.soon()
  }

  /** Never shortens a pending timer. */
  soon(delayMs?: number): void {
    this.parts.dirty.soon(delayMs)
  }

  /** No run starts until the returned function is called. */
  hold(): () => void {
    return this.parts.loop.hold()
  }

  // ---- the document ----

  onDocChange(event: SyncChange): void {
    const { settling, dropped, changes, chainEdits, crossedTime, refusedCuts, cutEdits, activity } =
      this.parts
    this.takes?.onDocChange(event)
    this.singles?.onDocChange(event)
    if (event.origin === 'remote') settling.noteRemote(event.changes)
    dropped.noteDeletes(event)
    dropped.retryLocal(event.changes)
    changes.handle(event)
    chainEdits.onDocChange(event)
    crossedTime.onDocChange(event)
    if (event.origin === 'local') this.parts.takes.noteOwn(event.changes)
    refusedCuts.onDocChange(event)
    cutEdits.onDocChange(event)
    if (event.origin === 'remote') activity.report(event.changes, event.batch)
  }

  onDropped(dropped: readonly DroppedOp[], ops: readonly DocOp[]): void {
    this.parts.dropped.handle(dropped, ops)
  }

  submitOwn(ops: DocOp[]): void {
    this.parts.changes.submitOwn(ops)
  }

  // ---- wake-ups ----

  /** Live's clips, devices or take lanes changed; `freed` when some were deleted, or a scene was added. */
  wakeKinds(freed = false): void {
    this.parts.waiting.wakeKinds(freed)
  }

  /** Live's list of tracks or scenes changed. */
  wakeLast(): void {
    if (this.parts.waiting.wake('last')) this.soon(WAKE_DELAY_MS)
  }

  /** Somebody has left the session. */
  wakeLayouts(): void {
    if (this.parts.waiting.wake('layout')) this.soon()
  }

  wakeRoutes(): void {
    this.parts.routing.wakeRoutes()
  }

  wakeGrooves(): void {
    this.parts.dependents.wakeGrooves()
  }

  wakeEnvelopes(deviceLiveIds: Iterable<string>): void {
    this.parts.dependents.wakeEnvelopes(deviceLiveIds)
  }

  /** Live's edition changed. */
  retryLimited(): void {
    if (this.parts.waiting.wakeLimited()) this.soon(0)
  }

  /** Live's list of plug-ins grew. */
  retryWaitingPlugins(): void {
    this.parts.missingPlugins.retryPlugins()
  }

  /** Live reported the person's input, or went away. */
  inputChanged(): void {
    this.parts.pause.inputChanged()
  }

  // ---- settings ----

  setPauseOn(on: boolean): void {
    this.parts.pause.setOn(on)
  }

  setKeptOut(keptOut: (docId: string) => boolean): void {
    this.keptOutOf = keptOut
  }

  /** `madeHere` is told of every device that a command made. */
  setMadeHere(madeHere: (docId: string) => void): void {
    this.madeHere = madeHere
  }

  // ---- queries ----

  /** A batch is at Live. */
  get writing(): boolean {
    return this.parts.loop.writing
  }

  get idle(): boolean {
    return this.planIdle && !this.parts.managers.samples.busy()
  }

  /** Downloads that only wait, for the storage folder, for room or for whoever has the file, don't count. */
  get buildIdle(): boolean {
    return this.planIdle && !this.parts.managers.samples.receives()
  }

  /** Apart from the downloads. */
  get planIdle(): boolean {
    const { dirty } = this.parts
    const waits = dirty.size + this.ctx.pauseWaits.size
    return !this.writing && !dirty.scheduled && waits === 0
  }

  /** Collaborators' changes of devices and tracks would wait now. */
  get pauseHolds(): boolean {
    return this.parts.pause.gate.holds()
  }

  /** Whether Live may still get something for one of these nodes. */
  awaits(docIds: Iterable<string>): boolean {
    const { dirty, waiting, managers } = this.parts
    const isAwaited = (id: string): boolean =>
      dirty.has(id) ||
      this.ctx.pauseWaits.has(id) ||
      waiting.has('kind', id) ||
      waiting.has('lane', id) ||
      waiting.has('freeze', id) ||
      managers.samples.isAwaited(id)
    return this.writing || Iterator.from(docIds).some(isAwaited)
  }

  /** The nodes whose latest version isn't in Live yet, and the devices on these tracks that play another. */
  behind(trackIds: readonly string[]): Set<string> {
    const { ctx } = this
    const { dirty, inFlight, managers } = this.parts
    const waits = [dirty.ids, ctx.pauseWaits, inFlight.nodes(), managers.samples.waiters()]
    const devices = trackIds.flatMap((id) => ctx.client.doc.children(id, 'device'))
    const playOther = devices.filter((device) => {
      const live = liveOf(ctx, device.id)
      return live && playsOther(managers, device, live)
    })
    return new Set([...waits.flatMap((ids) => [...ids]), ...playOther.map(({ id }) => id)])
  }

  /** By document id: values on their way into Live that the session has replaced since. */
  outdated(): Record<string, Props> {
    return this.parts.inFlight.outdated()
  }

  deletedBySession(docId: string): boolean {
    return this.parts.changes.deletedBySession(docId)
  }

  hasJustGone(docId: string): boolean {
    return this.parts.changes.hasJustGone(docId)
  }

  isBehind(docId: string): boolean {
    return this.parts.sight.isBehind(docId)
  }

  /** Contents are being loaded over a device, or just were: routings change by themselves then. */
  reloadMoved(): boolean {
    return this.parts.journal.reloadMoved()
  }

  keptOut(docId: string): boolean {
    return this.keptOutOf?.(docId) ?? false
  }

  /** Why it isn't idle, in words. */
  busyWith(): string {
    const { dirty, managers } = this.parts
    const some = (ids: ReadonlySet<string>, what: string): string | false =>
      ids.size > 0 && `${ids.size} ${what} (${ids.values().take(IDS_NAMED).toArray().join(', ')})`
    return [
      this.writing && 'a batch of commands is at Live',
      some(dirty.ids, 'to plan'),
      dirty.scheduled && 'a pass is set for later',
      managers.samples.busy() && 'files are on their way',
      some(this.ctx.pauseWaits, "waiting for this person's pause in Live"),
    ]
      .filter(Boolean)
      .join('; ')
  }

  private planDeps(): Partial<PlanDeps> {
    const { saveFirst, heldBack, keptOutOf, takes, singles } = this
    return {
      ...(saveFirst && { saveFirst }),
      ...(heldBack && { heldBack }),
      ...(keptOutOf && { keptOut: keptOutOf }),
      ...(takes && { clipOrder: takes.order }),
      ...(singles && { singleOrder: singles.order }),
    }
  }
}
