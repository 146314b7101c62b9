// Shares what is inside racks, Max for Live devices and samplers, as a preset. A new device of that
// kind is created only once its preset is ready.
import { AFTER_LEASE_MS, isFileRef, listOf, messageOf } from '@vantoro/core'
import type { DocNode, FileRef, Json } from '@vantoro/core'
import {
  CONTENTS,
  heldPreset,
  fileHash,
  innerPlugins,
  leftOutMessage,
  partialNotSharedMessage,
  presetStanding,
  textProp,
  undoneMessage,
} from '../../context/index.ts'
import type {
  FailedShare,
  InnerPlugin,
  PreparedPreset,
  PresetManager,
  PresetRecords,
  Problem,
  SharedRack,
  Wanted,
} from '../../context/index.ts'
import { hybridLiveIr, isRackClass } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { plainReason } from '../../storage/index.ts'
import type { Copies } from '../intake/copies.ts'
import type { Creates } from '../intake/creates.ts'
import type { CaptureScope } from '../scope.ts'
import type { ContentsSettling } from './contents-settling.ts'
import { changeLostNotice, healReturnNames, unsharedNotice } from './device-notices.ts'
import { chainsExported } from './exported-chains.ts'
import type { InnerSoundShares } from './inner-sound-shares.ts'
import { LoadWaits } from './load-waits.ts'
import { renamesForPairing, renamesForShare } from './rack-automation.ts'
import type { RackPlugins } from './rack-plugins.ts'
import { ShareFlow } from './share-flow.ts'
import type { ExportResult, FlowDescription, Target } from './share-flow.ts'
import { UNSURE } from './share-keys.ts'

interface ContentsStart {
  digest: string | undefined
  inners: InnerPlugin[]
}

/** `joined`: with a collaborator's that came meanwhile. */
type OwnContents = PreparedPreset & { joined?: SharedRack | null }

export interface ContentsDeps {
  settling: ContentsSettling
  racks: Pick<RackPlugins, 'carrySounds' | 'contentsShared' | 'contentsFailed'>
  innerSounds: InnerSoundShares
  creates: Pick<Creates, 'submit' | 'ofUpload'>
  copies: Pick<Copies, 'shareDevice'>
  /** A new device has reached the document. */
  created: (live: LiveNode) => void
}

const digestOf = (live: LiveNode): string | undefined => textProp(live, CONTENTS)
/** A rack with something in it. */
const isFilled = ({ props }: LiveNode): boolean => listOf(props._nshape).length > 0
const startOf = (live: LiveNode): ContentsStart => ({
  digest: digestOf(live),
  inners: innerPlugins(live),
})

export class ContentsShares implements FlowDescription<ContentsStart, OwnContents> {
  readonly kind = 'preset'
  readonly failureLog = 'what changed in a device could not be shared'
  readonly flow: ShareFlow<ContentsStart, OwnContents>
  readonly loadWaits: LoadWaits
  /** Live opened a copy of the Set of somebody who can't share what is in devices. */
  sharesForGiver = false
  private readonly scope: CaptureScope
  private readonly presets: PresetManager
  private readonly records: PresetRecords
  private readonly deps: ContentsDeps
  // By Live id.
  /** Devices that are exported only because their first digest has nothing to be compared with. */
  private readonly firstLooks = new Set<string>()
  private readonly waitingForConflict = new Set<string>()
  /** Devices that Live saves, and those that were changed meanwhile. */
  private readonly saving = new Set<string>()
  private readonly changedMeanwhile = new Set<string>()
  /** By document id, until it is loaded: the collaborator's preset that the person was told has undone their change. */
  private readonly crossed = new Map<string, string>()
  /** Devices that the person changed before the session's contents are loaded over that. */
  private readonly overtaken = new Set<string>()
  /** By device: its own files of the changes that stay here until the session's newer contents are loaded. */
  private readonly staying = new Map<string, FileRef[]>()

  constructor(scope: CaptureScope, deps: ContentsDeps) {
    this.scope = scope
    this.presets = scope.managers.presets
    this.records = this.presets.records
    this.deps = deps
    this.flow = new ShareFlow(scope, this)
    const isExporting = (target: Target): boolean => this.flow.isChanging(target)
    this.loadWaits = new LoadWaits(scope, isExporting, deps.innerSounds)
  }

  changed(live: LiveNode): void {
    const { scope, presets, records, flow } = this
    const { settling } = this.deps
    const [digest, node] = [digestOf(live), scope.nodeOf(live)]
    if (digest === undefined || !node || scope.viewer) return
    const { id } = node
    settling.noteRackSig(live, id)
    if (this.saving.has(live.id)) this.changedMeanwhile.add(live.id)
    const { digest: known, key } = records.knownOf(id) ?? {}
    if (digest === known) return flow.cancelSettle({ live })
    if (records.loadUnderway(id)) {
      if (known !== undefined && settling.isByHand(id)) this.overtaken.add(id)
      return scope.ctx.log.debug(
        "Live told what is inside a device while the app's load into it is under way: the load's, not shared",
        { node: id },
      )
    }
    this.overtaken.delete(id)
    const isLivesOwn =
      known === undefined
        ? settling.takeSettling() || settling.firstAfterLoad(node) || this.cameEmpty(live, id)
        : settling.isLivesOwn({ live, node, known, digest })
    if (isLivesOwn) {
      // The first word is that of what was loaded.
      records.noteKnown(id, known === undefined ? { digest, key } : { digest })
      if (known !== undefined) return
      const loaded = records.loadedOf(id)
      // A rack that Live failed to fill is given the session's contents again.
      if (loaded && isRackClass(live.props.className) && this.cameEmpty(live, id))
        records.noteRefused(id, loaded)
      return scope.giveBack(id)
    }
    if (!presets.canReload || !presets.wants(live)) return
    const staysHere = this.whyStaysHere(id)
    if (staysHere) {
      records.noteKnown(id, { digest })
      if (known !== undefined) scope.ctx.problem(staysHere)
      return
    }
    if (known === undefined && !flow.busy({ live })) this.firstLooks.add(live.id)
    else this.firstLooks.delete(live.id)
    settling.noteJudged(id, digest)
    flow.settle({ live }, presets.settleMs)
  }

  /** At a pairing: a digest that this run has never seen is the starting point. */
  watch(live: LiveNode): void {
    const [digest, node] = [digestOf(live), this.scope.nodeOf(live)]
    if (digest === undefined || !node) return
    this.deps.settling.noteRackSig(live, node.id)
    const { ahead, behind } = presetStanding(this.presets, node, live)
    const { chains } = this.scope.ctx.ids
    // How the document changed until now says nothing of a Live that was paired with its outcome.
    const isOwn = this.records.loadedOf(node.id) === null
    if (ahead || behind === 'wholly') chains.found(node.id, live.props, node.props, isOwn)
    else {
      chains.forget(node.id)
      if (!behind)
        for (const op of renamesForPairing(this.scope, live, node))
          this.scope.ctx.submit(op, 'sync')
    }
    const known = this.records.knownOf(node.id)?.digest
    const isLacked = fileHash(node.props.preset) === null
    if (this.sharesForGiver && isLacked && this.presets.wants(live)) {
      this.records.noteKnown(node.id, { digest })
      this.firstLooks.add(live.id)
      return this.settleAgain({ live, node }, true)
    }
    // Live may have been started again before what is in a new rack was shared.
    const isUnshared = isFilled(live) && isLacked
    if (known === undefined && !isUnshared) this.records.noteKnown(node.id, { digest })
    else if (known !== digest) this.changed(live)
  }

  /** `isRetry`: the digest became known without the contents having been shared. */
  settled(target: Target, isRetry = false): void {
    const { records, flow } = this
    const { live, node } = target
    if (flow.inFlight(target)) return this.changed(live)
    const [digest, known] = [digestOf(live), records.knownOf(node.id)?.digest]
    if (!this.presets.wants(live) || (digest === known && !isRetry)) return
    if (records.loadUnderway(node.id)) return this.settleAgain(target, isRetry)
    const change = digest && known && digest !== known && { live, node, known, digest }
    if (change && this.deps.settling.turnedOutLivesOwn(change)) {
      records.noteKnown(node.id, { digest })
      if (!isRetry) return
    }
    if (flow.mergedInstead(target) || this.waitsForConflict(target, isRetry)) return
    this.changedMeanwhile.delete(live.id)
    flow.start(target, startOf(live))
  }

  reshare(target: Target, entry?: FailedShare): boolean {
    if (!this.presets.wants(target.live)) return false
    this.flow.start(target, startOf(target.live), entry)
    return true
  }

  async prepare({ live, node }: Target, _: ContentsStart, wanted: Wanted): Promise<OwnContents> {
    this.saving.add(live.id)
    const written = async (): Promise<void> => {
      // What Live wrote to the file may be news that it is yet to tell.
      await this.scope.ctx.bridge.heardAll()
      this.saving.delete(live.id)
    }
    const own = await this.presets
      .prepare(live, wanted, written)
      .finally(() => this.saving.delete(live.id))
    return { ...own, joined: await this.joinTheirs(node.id, own) }
  }

  /** A collaborator's newer contents may have come meanwhile. If they changed other chains of the rack, both stay. */
  private async joinTheirs(id: string, own: PreparedPreset): Promise<SharedRack | null> {
    const { records, presets, scope } = this
    const node = scope.doc.get(id)
    const held = records.olderValueOf(id, records.loadedOf(id) ?? '', 'preset')
    return node && isFileRef(held) && this.crossing(node) ? presets.joinTheirs(id, own, held) : null
  }

  shared(target: Target, start: ContentsStart, prepared: OwnContents): void {
    const { scope, records } = this
    const { live, node } = target
    const { preset, files, key } = prepared
    if (this.waitsForConflict(target, true)) return
    const session = fileHash(node.props.preset)
    const joined = prepared.joined?.from.sha256 === session ? prepared.joined : null
    // For so long the session refuses to change what a collaborator has just changed.
    const leaseMs = joined ? AFTER_LEASE_MS - records.cameAgo(node.id) : 0
    if (leaseMs > 0) return this.flow.settle(target, leaseMs)
    const was = { ...records.knownOf(node.id) }
    const chains = chainsExported(scope, live, node)
    const renames = renamesForShare(scope, live, node)
    records.noteKnown(node.id, { digest: start.digest, key })
    const isMissing =
      session !== null && session !== preset.sha256 && scope.ctx.folder.lacks(session)
    const isFirst = was.digest === undefined && !this.deps.settling.hasChanged(node.id)
    // A sound that is picked at once in one's own new rack goes along with its contents.
    const hasOwnSounds = !scope.fromSession(node.id) && start.inners.length > 0
    const isAsLoaded = (): boolean => isFirst && !hasOwnSounds && this.holdsLoaded(node, prepared)
    if ((was.key !== key && !isAsLoaded()) || isMissing) {
      if (!joined && this.givesWay(node, was.key, files)) return
      const contents = joined ?? prepared
      const props = { preset: contents.preset, presetFiles: contents.files }
      if (joined) scope.ctx.contentsGaveWay()
      // Otherwise the rack has the collaborator's layout, which Live is yet to load.
      const hasOwnLayout = !joined?.keepsLayout
      const sounds = hasOwnLayout && this.deps.racks.carrySounds(live, node, start.inners)
      scope.setFile(node.id, { ...props, ...sounds, ...(hasOwnLayout && chains) }, session === null)
      for (const op of hasOwnLayout ? renames : []) scope.ctx.submit(op, 'sync')
      if (joined) records.noteJoined(node.id, preset, joined.preset.sha256)
      else records.noteLoaded(node.id, preset.sha256)
      const fields = { node: node.id, files: files.length, was: was.digest, digest: start.digest }
      scope.ctx.log.info('shared what changed in a device', { ...fields, joined: joined !== null })
      this.tellLeftOut(node.id, prepared)
      if (hasOwnLayout) scope.ctx.ids.chains.shared(node.id)
    } else if (!heldPreset(records, node).behind) {
      scope.set(node.id, chains)
      scope.ctx.ids.chains.shared(node.id)
    }
    this.deps.racks.contentsShared(live)
    this.recheck(target, start)
  }

  /** Another version of Live writes the same rack otherwise, and sounds that were picked since travel by themselves. */
  private holdsLoaded({ id, props }: DocNode, { template, files }: OwnContents): boolean {
    // A collaborator's newer contents may be on their way.
    const valueOf = (key: string): Json | undefined =>
      this.records.olderValueOf(id, this.records.loadedOf(id) ?? '', key) ?? props[key]
    const [preset, presetFiles] = [valueOf('preset'), valueOf('presetFiles')]
    const listed = new Set(listOf(presetFiles).map(fileHash))
    const hasNoOther = files.every(({ sha256 }) => listed.has(sha256))
    return hasNoOther && isFileRef(preset) && this.presets.holdsSame(preset, template)
  }

  /** What is inside the device is still to be shared. */
  isPending(liveId: string): boolean {
    return this.flow.busy({ live: { id: liveId } })
  }

  isChange({ live }: Target): boolean {
    return !this.firstLooks.has(live.id)
  }

  describeFailure({ live, node }: Target, why: string) {
    // Live's own impulse responses are everywhere: nothing is lost.
    if (hybridLiveIr(live.props)) return { problem: null }
    const isEmpty = fileHash(node.props.preset) === null
    const problem = isEmpty ? unsharedNotice(this.scope, live, why) : null
    return { problem: problem ?? changeLostNotice(this.scope, node.id, why) }
  }

  wordBefore({ node }: Target): string | undefined {
    return this.records.knownOf(node.id)?.digest
  }

  failed(target: Target, start: ContentsStart): void {
    const { live, node } = target
    this.records.noteKnown(node.id, { digest: start.digest })
    this.deps.racks.contentsFailed(live, node)
    this.recheck(target, start)
  }

  gaveWay({ node: { id } }: Target): void {
    this.records.noteGaveWay(id)
    this.overtaken.add(id)
  }

  /** The Reconciler loaded a collaborator's contents: a change that was still to be shared is gone. */
  loadedOver(docId: string, liveId: string, sha256: string): void {
    const slot = { live: { id: liveId } }
    const stayed = this.staying.get(docId)
    this.staying.delete(docId)
    const lostSound = this.loadWaits.loaded(docId)
    const isOvertaken = this.overtaken.delete(docId)
    const wasTold = this.crossed.get(docId) === sha256
    // The same contents may come again, as when their person compares two sounds by Undo and Redo.
    this.crossed.delete(docId)
    if (!this.flow.busy(slot) && !stayed && !lostSound && !isOvertaken) return
    this.flow.cancel(slot)
    if (this.firstLooks.delete(liveId) && !lostSound) return
    const by = this.records.changedBy(docId, sha256)
    if (by === null || wasTold) return
    this.tellUndone(docId, by, stayed)
    this.scope.ctx.log.info(
      "a collaborator's contents of a device were loaded over what was changed here a moment before: that change is undone",
      { node: docId },
    )
  }

  shareNew(added: LiveNode, order?: string): void {
    const digest = digestOf(added)
    this.flow.startNew(
      added,
      (wanted) => this.presets.prepare(added, wanted),
      (live, result) => this.create(live, order, digest, result),
    )
  }

  forget(liveId: string, docId: string): void {
    this.firstLooks.delete(liveId)
    this.waitingForConflict.delete(liveId)
    this.changedMeanwhile.delete(liveId)
    this.crossed.delete(docId)
    this.staying.delete(docId)
    this.overtaken.delete(docId)
    this.loadWaits.forget(docId)
  }

  stop(): void {
    this.loadWaits.stop()
  }

  private create(
    live: LiveNode,
    order: string | undefined,
    digest: string | undefined,
    result: ExportResult<PreparedPreset>,
  ): void {
    const { scope, records, deps } = this
    // Only now has Live told what is inside.
    if (!deps.creates.ofUpload.has(live.id) && deps.copies.shareDevice(live))
      return deps.created(live)
    const prepared = 'prepared' in result ? result.prepared : undefined
    const contents = prepared && { preset: prepared.preset, presetFiles: prepared.files }
    if (!deps.creates.submit(live, order, contents)) return
    const docId = scope.docIdOf(live)
    records.noteKnown(docId, { digest, ...(prepared && { key: prepared.key }) })
    records.noteLoaded(docId, prepared?.preset.sha256 ?? null)
    if (digestOf(live) !== digest) this.changed(live)
    deps.created(live)
    healReturnNames(scope, live)
    if ('prepared' in result) return this.tellLeftOut(docId, result.prepared)

    const { error } = result
    const fields = { node: docId, error: messageOf(error) }
    scope.ctx.log.warn('a device is shared without its contents', fields)
    // Nobody else has them, also if Live told the first digest only since.
    this.firstLooks.delete(live.id)
    const sig = digestOf(live)
    const share = {
      kind: this.kind,
      docId,
      liveId: live.id,
      base: null,
      ...(sig && { sig }),
    } as const
    const again = this.flow.triesAgain({ live, node: scope.nodeOf(live)! }, error)
    // A known digest that Live reports once more would end the tries.
    if (again) records.noteKnown(docId, { digest: UNSURE })
    const problem = again ? null : unsharedNotice(scope, live, plainReason(error))
    scope.ctx.folder.shareFailed(share, error, problem)
  }

  private recheck(target: Target, { digest }: ContentsStart): void {
    const { live, node } = target
    const isTouched = this.changedMeanwhile.delete(live.id)
    if (digestOf(live) !== digest) this.changed(live)
    else if (isTouched) this.flow.settle(target, this.presets.settleMs)
    // The file holds what was inside before the change or after it, and the change may be taken back by now.
    if (isTouched && this.flow.settling(target)) this.records.noteKnown(node.id, { digest: UNSURE })
  }

  /**
   * The app made the device without the session's contents: there were none yet, or Live didn't load them.
   * Shared, its first digest would empty the device for everybody.
   */
  private cameEmpty(live: LiveNode, docId: string): boolean {
    const wasLoaded = this.records.knownOf(docId)?.key !== undefined
    return !isFilled(live) && !wasLoaded && this.scope.fromSession(docId)
  }

  /** This Live holds less of the device than the session does, and sharing it would take that away. */
  private whyStaysHere(nodeId: string): Problem | undefined {
    const { records, scope } = this
    if (records.newerOf(nodeId)) {
      const message = `What you change inside ${scope.pathOf(nodeId)} stays on this computer: the session has it as a newer Live saved it, and your Live's copy would take that away from everyone. Update Live to share such changes.`
      return { nodeId, code: 'newer_contents', message }
    }
    const [partial, loaded] = [records.partialOf(nodeId), records.loadedOf(nodeId)]
    // Also while it is still to be loaded again.
    if (!partial || partial.sha !== (loaded ?? partial.sha)) return undefined
    const message = partialNotSharedMessage(scope.pathOf(nodeId), partial.left)
    return { nodeId, code: 'partial_contents', message }
  }

  private settleAgain(target: Target, isRetry: boolean): void {
    this.flow.settle(target, this.presets.settleMs, (now) => this.settled(now, isRetry))
  }

  /** A preset carries values that an open conflict is about: sharing it would decide the conflict. */
  private waitsForConflict(target: Target, isRetry: boolean): boolean {
    const { ctx } = this.scope
    const { live, node } = target
    if (!ctx.recordCarried(node.id)) {
      this.waitingForConflict.delete(live.id)
      return false
    }
    if (!this.waitingForConflict.has(live.id)) {
      this.waitingForConflict.add(live.id)
      ctx.log.info(
        'what is inside a device changed while a record on what its preset carries is open here: shared once it is decided',
        { node: node.id },
      )
    }
    this.settleAgain(target, isRetry)
    return true
  }

  /** The collaborator's contents that are to be loaded over what this device holds. */
  private crossing({ id, props }: DocNode): ReturnType<PresetRecords['crossing']> {
    const { ctx } = this.scope
    const sha = fileHash(props.preset)
    // Where a return left the device its own contents, or others have deleted it, the session's never come.
    if (sha === null || ctx.kept(id, this.kind) || !ctx.client.confirmedDoc.has(id)) return null
    return this.records.crossing(id, sha)
  }

  /** Of two changes that cross, the one that the session has already wins. */
  private givesWay(
    node: DocNode,
    keyBefore: string | undefined,
    files: readonly FileRef[],
  ): boolean {
    const { scope, records } = this
    const { ctx } = scope
    const { id, props } = node
    const { preset, presetFiles } = props
    const before = records.olderValueOf(id, records.loadedOf(id) ?? '', 'presetFiles')
    const crossing = this.crossing(node)
    if (!crossing || !isFileRef(preset)) return false
    // Theirs is what this device held before the change, so the change builds on it.
    if (keyBefore !== undefined && this.presets.keyOf(preset) === keyBefore) return false
    ctx.log.info(
      "a device's contents were changed here while a collaborator's newer contents of it were on their way: not shared, theirs come",
      { node: id },
    )
    records.noteGaveWay(id)
    ctx.contentsGaveWay()
    const others = new Set([before, presetFiles].flatMap(listOf).filter(isFileRef).map(fileHash))
    const own = files.filter(({ sha256 }) => !others.has(sha256))
    if (!crossing.isDue) this.staysHere(id, own)
    else if (this.crossed.get(id) !== preset.sha256) {
      this.crossed.set(id, preset.sha256)
      this.tellUndone(id, crossing.by, own)
    }
    return true
  }

  /** The change is undone once the session's contents can be loaded, which is tried again at once. */
  private staysHere(docId: string, files: FileRef[]): void {
    const { scope } = this
    this.staying.set(docId, files)
    const why = "your Live hasn't loaded the session's newer contents yet"
    scope.ctx.problem(changeLostNotice(scope, docId, why))
    scope.ctx.failed.delete(docId)
    scope.giveBack(docId)
  }

  private tellUndone(docId: string, by: string, files: FileRef[] = []): void {
    const { ctx, managers } = this.scope
    const samples = files.map((file) => managers.samples.localPath(file) ?? file.name)
    const message = undoneMessage(by, this.scope.pathOf(docId), samples)
    if (samples.length === 0) ctx.notify(`Vantoro: ${message}`)
    else ctx.problem({ nodeId: docId, code: 'change_undone', message })
  }

  private tellLeftOut(nodeId: string, { left }: PreparedPreset): void {
    if (left.length === 0) return
    const message = leftOutMessage(this.scope.pathOf(nodeId), left)
    this.scope.ctx.problem({ nodeId, code: 'unshared_contents', message })
  }
}
