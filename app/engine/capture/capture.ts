// Turns what Live reports into operations on the document, and keeps out what Live does by itself. One
// `Capture` serves one run. It reaches the other workers only through the context and the Reconciler's
// hooks.
import { movedKnobs, movedTargets } from '@vantoro/core'
import type {
  Doc,
  DocChange,
  DocOp,
  Focus,
  Json,
  Playhead,
  Props,
  SyncChange,
  SyncSwitchName,
} from '@vantoro/core'
import { chainsMovedBy, fileHash, textProp } from '../context/index.ts'
import type {
  BlobManager,
  FailedShare,
  LiveWrite,
  PackFileRef,
  PluginStateManager,
  PresetManager,
  ShareAbout,
  SoundPlace,
  SyncContext,
} from '../context/index.ts'
import type { LiveChanges, LiveFocus, LiveNode, UndoHist } from '../live/index.ts'
import type { CopiedSound, LaneRecord } from '../sets/index.ts'
import { Copies } from './intake/copies.ts'
import type { MadeAway } from './intake/copies.ts'
import { Creates } from './intake/creates.ts'
import { Intake } from './intake/intake.ts'
import { LateEdits } from './intake/late-edits.ts'
import { LaunchedCopies } from './intake/launched-copies.ts'
import { NewObjects } from './intake/new-objects.ts'
import { NodeEdits } from './intake/node-edits.ts'
import { uploadAll, uploadDoc } from './intake/upload.ts'
import { BuildEchoes } from './judging/build-echoes.ts'
import { FIRST_READ_MS, FirstReads } from './judging/first-reads.ts'
import { Judge } from './judging/judge.ts'
import { KnobStops } from './judging/knob-stops.ts'
import { MaxPatches } from './judging/max-patches.ts'
import { ParamLists } from './judging/param-lists.ts'
import { PersonActivity } from './judging/person-activity.ts'
import type { Trackers } from './judging/rules.ts'
import { ValueHolds } from './judging/value-holds.ts'
import { WarpWatch } from './judging/warp-watch.ts'
import type { CaptureOptions, ReconcileHooks, WordsOf } from './options.ts'
import { align } from './presence/align.ts'
import { Presence } from './presence/presence.ts'
import type { Samples } from './samples/samples.ts'
import { CaptureScope } from './scope.ts'
import { FolderHooks } from './sharing/folder-hooks.ts'
import type {
  FolderAnnounced,
  FolderFound,
  FoundEntry,
  SharedSlot,
} from './sharing/folder-hooks.ts'
import { renamesForLoad } from './sharing/rack-automation.ts'
import { rackSig, shareWord } from './sharing/share-keys.ts'
import { Shares } from './sharing/shares.ts'

export class Capture {
  private readonly scope: CaptureScope
  private readonly trackers: Trackers
  private readonly judge: Judge
  private readonly params: ParamLists
  private readonly creates: Creates
  private readonly copies: Copies
  private readonly launched: LaunchedCopies
  private readonly shares: Shares
  private readonly newObjects: NewObjects
  private readonly lateEdits: LateEdits
  private readonly intake: Intake
  private readonly presence: Presence
  private readonly folder: FolderHooks
  /** Live's changes from the start of the upload until the context is ready: edits like any other. */
  private duringUpload: LiveChanges[] | undefined
  private madeAway: MadeAway | undefined
  private stopped = false

  constructor(
    ctx: SyncContext,
    samples: Samples,
    presets: PresetManager,
    plugins: PluginStateManager,
    blobs: BlobManager,
    reconcile: ReconcileHooks,
    renderWords?: WordsOf<'render'>,
    options: CaptureOptions = {},
  ) {
    const { loops, grooves, firstReadMs = FIRST_READ_MS } = options
    const managers = { samples, presets, plugins, blobs, loops, grooves }
    const scope = (this.scope = new CaptureScope(ctx, reconcile, managers))
    const trackers = (this.trackers = createTrackers(scope, firstReadMs))
    const judge = (this.judge = new Judge(scope, trackers))
    const params = (this.params = new ParamLists(scope, trackers.reads))
    this.creates = new Creates(scope)
    const copies = (this.copies = new Copies(scope, this.creates))
    const shares = (this.shares = new Shares(scope, trackers, this.creates, copies, options))
    const launched = (this.launched = new LaunchedCopies(scope))
    this.newObjects = new NewObjects(scope, this.creates, shares, launched)
    this.lateEdits = new LateEdits(scope)
    this.folder = new FolderHooks(scope)
    this.presence = new Presence(ctx, () => ({
      render: renderWords?.(),
      watch: options.watchWords?.(),
      resync: options.resyncWords?.(),
      content: options.contentWords?.(),
      lend: options.lendWords?.(),
    }))
    this.intake = new Intake(scope, {
      ...trackers,
      newObjects: this.newObjects,
      lateEdits: this.lateEdits,
      launched,
      copies,
      edits: new NodeEdits(scope, { ...trackers, judge, params, shares, creates: this.creates }),
      heardFocus(focus) {
        shares.song.heardFocus(focus)
        trackers.person.heardFocus(focus)
        launched.heardFocus(focus)
        options.onFocus?.(focus)
      },
      publishFocus: (focus) => this.presence.publish(focus),
      isOthersTaken: options.isOthersTaken ?? (() => false),
      forget: (liveId, docId) => this.unwatch(liveId, docId),
    })
    plugins.inner.onInnerLoaded = (docId) => shares.racks.loaded(docId)
  }

  // ---- Live's changes ----

  onLiveChanges(changes: LiveChanges): void {
    if (this.duringUpload) this.duringUpload.push(changes)
    else this.intake.onLiveChanges(changes)
  }

  onDocChange(change: SyncChange): void {
    const { origin, changes } = change
    const { ctx, managers } = this.scope
    const { chains } = ctx.ids
    // A Live that is about to load the contents has the chain before a new one only until then.
    const loads = managers.presets.canReload
    if (origin !== 'local' || !change.isShown)
      for (const [id, moves] of chainsMovedBy(change, ctx, loads)) chains.sessionMoved(id, moves)
    if (origin !== 'local') this.targetsMoved(changes)
    for (const one of origin === 'remote' ? changes : []) {
      if (one.kind === 'delete' && one.node.type === 'device') this.shares.deviceDeleted(one.node)
      if (one.kind === 'set' && one.key === 'preset') this.knobsMoved(one.id)
    }
    this.creates.docChanged(changes)
    this.shares.racks.docChanged(changes)
  }

  private targetsMoved(changes: readonly DocChange[]): void {
    const { chains } = this.scope.ctx.ids
    for (const { rack, from, to } of movedTargets(changes)) {
      const name = chains.target(rack, from, 'toLive')
      const [present, now] = [name, to].map((one) => one.split(':')[1])
      if (present !== textProp(this.scope.liveOf(rack), '_nsig')) continue
      // Live may never load anything: the person has taken the change back, or only settings have changed places.
      chains.targetMoved(rack, name, now === present ? name : to)
    }
  }

  private knobsMoved(rack: string): void {
    const { doc, ctx, managers } = this.scope
    const [node, live] = [doc.get(rack), this.scope.liveOf(rack)]
    const { chains } = ctx.ids
    if (!node || !live) return
    // A change that was taken back before Live had loaded it never comes.
    const isHeld = managers.presets.records.loadedOf(rack) === fileHash(node.props.preset)
    for (const { from, to } of movedKnobs(doc, live.props, node, chains.inSession(rack)))
      chains.targetMoved(rack, from, isHeld ? from : to)
  }

  noteDrawnLate(now: LaneRecord | null, before: LaneRecord | null): void {
    this.lateEdits.noteDrawn(now, before)
  }

  /** An object that Live has already reported. */
  onLiveUpsert(live: LiveNode, up: LiveNode): void {
    this.intake.onLiveUpsert(live, up)
  }

  /** An object that appeared in Live during a batch of commands, and that no command made. */
  onMadeMeanwhile(live: LiveNode, up: LiveNode): void {
    if (!this.intake.early.hold(live)) this.intake.onLiveUpsert(live, up)
  }

  /** The person's new object will be created in the document once its file or its id is there. */
  awaitsCreate(live: LiveNode): boolean {
    return this.intake.early.has(live.id) || this.newObjects.awaitsCreate(live)
  }

  /** Whether Live's word, though known, stands for the person's work or may turn out to. */
  inDoubt(slot: SharedSlot, word: string): boolean {
    return this.shares.inDoubt(slot, word)
  }

  /** Where the session has the sound of a plug-in inside a rack that was rearranged. */
  placeInSession(docId: string, path: string): SoundPlace | undefined {
    return this.shares.racks.placeInSession(docId, path)
  }

  /** Edits that stand in the mirror and aren't submitted yet. */
  heldEdits(): DocOp[] {
    return this.scope.heldEdits()
  }

  /** Whether something that the person did is still to reach the session: in `made`, or anything if that is empty. */
  isSharing(made: readonly string[]): boolean {
    if (this.newObjects.isHolding) return true
    const { ctx, managers } = this.scope
    if (made.length === 0)
      return this.heldEdits().length > 0 || this.shares.isBusy() || managers.samples.isNaming()
    return made.some((docId) => {
      const live = this.scope.liveOf(docId)
      if (!live) return false
      const inside = ctx.shadow.children(live.id)
      return this.shares.isBusy(live) || inside.some((one) => this.newObjects.awaitsCreate(one))
    })
  }

  /** Live has made or deleted tracks, returns or scenes for the session. */
  structureApplied(): void {
    this.trackers.holds.askNotTakenAgain()
    this.trackers.holds.completeTracks()
  }

  shareFreezes(): void {
    this.trackers.holds.shareFreezes()
  }

  heardInput(): void {
    this.trackers.person.heardInput()
  }

  heardHistory(history: UndoHist): void {
    this.trackers.person.heardHistory(history)
  }

  /** What the key held in Live before the last batch, if that batch touched the object. */
  priorValue(docId: string, key: string): Json | undefined {
    return this.intake.priorValue(docId, key)
  }

  rackLayout(docId: string): string | undefined {
    return this.scope.ctx.ids.chains.sessionLayout(docId) ?? rackSig(this.scope.liveOf(docId))
  }

  shareTakes(): void {
    this.intake.shareTakes()
  }

  wasRecording(docId: string): boolean {
    return this.intake.wasRecording(docId)
  }

  takesOn(track: string): string[] {
    return this.intake.takesOn(track)
  }

  noteWroteInside(writes: readonly LiveWrite[]): void {
    this.judge.noteWroteInside(writes)
  }

  liveLost(): void {
    this.shares.liveLost()
    this.presence.begin()
  }

  // ---- pairing, in the order of the calls ----

  /** From here until `shareWaiting` the mirror stands still. */
  async uploadAll(): Promise<void> {
    this.duringUpload = []
    await uploadAll(this.scope, this.creates, this.shares, () => this.stopped)
  }

  /** The session begins with this document, in place of Live's Set. */
  uploadDoc(doc: Doc): Promise<void> {
    return uploadDoc(this.scope, doc, () => this.stopped)
  }

  /** Before the pairing: whoever gave this Live its Set can't share what is in devices. */
  shareForGiver(sounds: readonly CopiedSound[]): void {
    this.shares.shareForGiver(sounds)
  }

  watchContents(): void {
    this.shares.watchContents()
  }

  growParamsAll(): void {
    this.params.growParamsAll()
  }

  watchSounds(): void {
    this.shares.watchSounds()
  }

  /** What was copied without a connection is completed once the context is ready. */
  noteMadeAway(away: MadeAway): void {
    this.madeAway = away
  }

  /** Once the context is ready: shares the Max data, loops and edits that waited for that. */
  shareWaiting(): void {
    this.shares.shareWaiting()
    if (this.madeAway) this.copies.completeAway(this.madeAway)
    this.madeAway = undefined
    this.trackers.holds.completeTracks()
    const batches = this.duringUpload ?? []
    this.duringUpload = undefined
    for (const changes of batches) this.intake.onLiveChanges(changes)
  }

  // ---- presence ----

  focusRead(focus: LiveFocus): void {
    this.presence.begin(focus)
    this.launched.begin(focus)
  }

  advertise(): void {
    this.presence.advertise()
  }

  /** The person turned a switch on: the session takes this Live's values of its keys. */
  align(name: SyncSwitchName): void {
    align(this.scope, name)
  }

  clipShared(): void {
    this.presence.clipShared()
  }

  focusHere(): Focus {
    return this.presence.focusHere()
  }

  /** Live's local time of this peer's launch number `n`. */
  launchMadeAt(n: number): number | null {
    return this.presence.launchMadeAt(n)
  }

  get songToJoin(): Playhead | undefined {
    return this.presence.songToJoin
  }

  // ---- shares ----

  /** Whether a share of the device's contents is settling or being exported. */
  sharing(liveId: string): boolean {
    return this.shares.sharing(liveId)
  }

  /** Whether what the person has changed inside the device is shared before others' contents are loaded. */
  delaysLoad(docId: string): boolean {
    return this.shares.contents.loadWaits.delaysLoad(docId)
  }

  /** `layout`: the rack's former one. */
  contentsLoadedOver(docId: string, liveId: string, sha256: string, layout?: string): void {
    this.shares.contents.loadedOver(docId, liveId, sha256)
    if (!layout || !this.scope.mayShare) return
    for (const op of renamesForLoad(this.scope, docId, layout)) this.scope.ctx.submit(op, 'sync')
  }

  /** Live has loaded contents into the device, or hasn't: then what changed inside is the person's. */
  contentsLoadEnded(docId: string): void {
    const live = this.scope.liveOf(docId)
    // A busy Live is tried again and again: if each try began the wait anew, no change would settle.
    if (live && !this.sharing(live.id)) this.shares.contents.changed(live)
  }

  /** What the device holds now is known. */
  contentsNoted(docId: string, liveId: string): void {
    const live = this.scope.ctx.shadow.get(liveId)
    if (live) this.shares.settling.noteRackSig(live, docId)
  }

  /** The person takes back these contents of a device, also if Live's are yet to be shared. */
  contentsTakenBack(docId: string, key: string): void {
    const live = this.scope.liveOf(docId)
    if (live) this.shares.takenBack(live, docId, key)
  }

  /** Live's answer to a command told of the state of a plug-in, or of one inside a rack. */
  soundTold(live: LiveNode, told: Props): void {
    this.shares.deviceReported(live, told)
  }

  soundRetrying(liveId: string, slot?: string): boolean {
    return this.shares.soundRetrying(liveId, slot)
  }

  innerFilePlace(docId: string, object: string): string | undefined {
    return this.shares.racks.innerFilePlace(docId, object)
  }

  /** Looks again at what is inside a rack, whose contents were shared by another worker. */
  rackRecheck(docId: string): void {
    const live = this.scope.liveOf(docId)
    if (live) this.shares.racks.changed(live)
  }

  blobRecheck(docId: string): void {
    const live = this.scope.liveOf(docId)
    if (live) this.shares.blobs.changed(live)
  }

  loopRecheck(docId: string): void {
    const live = this.scope.liveOf(docId)
    if (live) this.shares.loops?.changed(live)
  }

  async grooveFileOf(liveId: string, abort: () => boolean): Promise<PackFileRef | null> {
    return this.shares.grooves?.fileOf(liveId, abort) ?? null
  }

  shareGroovesMade(docIds: Iterable<string>): void {
    this.shares.grooves?.shareMade(docIds)
  }

  // ---- for the folder ledger ----

  folderValueOf(entry: SharedSlot): string | null | undefined {
    return this.folder.valueOf(entry)
  }

  /** Starts the entry's share again at once; the ledger is told when it has ended. */
  folderReshare(entry: FailedShare): boolean {
    return this.shares.reshare(entry)
  }

  folderWord(
    { kind, slot }: Omit<SharedSlot, 'docId'>,
    live: LiveNode | undefined,
  ): string | undefined {
    return shareWord(kind, slot, live)
  }

  folderFound(entry: FoundEntry): FolderFound {
    return this.folder.found(entry)
  }

  folderAnnounced(about: ShareAbout, sha256: string): FolderAnnounced | null {
    return this.folder.announced(about, sha256)
  }

  folderLost(entry: FailedShare): void {
    this.folder.lost(entry)
  }

  /** The props that put back what the session held before an owed file. */
  folderWithdrawal(entry: SharedSlot, prev: Props, also?: Props): Props {
    return this.folder.withdrawal(entry, prev, also)
  }

  stop(): void {
    this.stopped = true
    const { warps, patches, knobStops, holds } = this.trackers
    for (const part of [warps, patches, knobStops, holds, this.newObjects, this.shares]) part.stop()
  }

  private unwatch(liveId: string, docId: string): void {
    const { reads, warps, patches } = this.trackers
    for (const part of [reads, warps, patches, this.judge]) part.forget(docId)
    this.creates.forget(liveId)
    this.shares.forget(liveId, docId)
  }
}

function createTrackers(scope: CaptureScope, firstReadMs: number): Trackers {
  const person = new PersonActivity(scope.ctx)
  const reads = new FirstReads(scope, person, firstReadMs)
  return {
    person,
    reads,
    warps: new WarpWatch(scope, person, reads),
    patches: new MaxPatches(scope, person, reads),
    knobStops: new KnobStops(scope),
    holds: new ValueHolds(scope),
    echoes: new BuildEchoes(scope, person),
  }
}
