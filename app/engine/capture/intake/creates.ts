// The `create` of a Live object. The document refuses an envelope of a device that it lacks, and some
// devices come late (they wait for their id or their preset): their envelopes follow them.
import { keepLatest, keyBetween } from '@vantoro/core'
import type { CreateOp, DocChange, DocNode, Props } from '@vantoro/core'
import {
  copiedSound,
  fileHash,
  isAlike,
  isInstrument,
  lackedSounds,
  originalTrack,
  pluginIdOf,
  textProp,
} from '../../context/index.ts'
import type { Problem } from '../../context/index.ts'
import { Shadow } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

const SOUNDS_KEPT = 200

export class Creates {
  /** Live ids of objects that the first upload left for later. They are no edit, and no step to undo. */
  readonly ofUpload = new Set<string>()
  private readonly scope: CaptureScope
  /** By a device's Live id: the Live ids of the envelopes that wait for it. */
  private readonly waiting = new Map<string, Set<string>>()
  /** By the Live id of a device that came with a copied track, and is created late: the original in the document. */
  readonly originals = new Map<string, string>()
  /** What the document said of deleted plug-ins, by its id. */
  private readonly deletedPlugins = new Map<string, Props>()
  /** By the id of an instrument that the person has replaced: what they read of it. */
  private readonly madeWay = new Map<string, Problem>()

  constructor(scope: CaptureScope) {
    this.scope = scope
  }

  docChanged(changes: readonly DocChange[]): void {
    for (const change of changes) {
      if (change.kind === 'create') this.cameBack(change.node.id)
      if (change.kind !== 'delete') continue
      const { id, props } = change.node
      if (props.pluginState) keepLatest(this.deletedPlugins, id, props, SOUNDS_KEPT)
    }
  }

  opFor(live: LiveNode, key?: string): CreateOp | null {
    const original = this.scope.doc.get(this.originals.get(live.id) ?? '')
    const order = key ?? original?.order ?? this.placeOfCopy(live)
    const op = this.scope.createOp(live, order)
    if (!op) return null
    const pluginId = live.type === 'device' && pluginIdOf(live)
    if (pluginId) op.props.pluginId ??= pluginId
    this.scope.placeInSession(op, op.props)
    return op
  }

  /** Live puts a copy right behind its original, and so before what this Live lacks there. */
  private placeOfCopy(live: LiveNode): string | undefined {
    const { scope } = this
    const { shadow, ids } = scope.ctx
    const { id, type, parent } = live
    if (type !== 'device' && type !== 'track') return undefined
    const list = shadow.orders.get(Shadow.orderKey(type, parent)!) ?? []
    const before = shadow.get(list[list.indexOf(id) - 1] ?? '')
    const siblings = scope.doc.children(ids.toDoc(parent!), type)
    const at = siblings.findIndex((one) => before && one.id === ids.toDoc(before.id))
    const next = siblings[at + 1]
    if (!before || at < 0 || !next || scope.liveOf(next.id)) return undefined
    const { order } = siblings[at]!
    // Two people had put something there at once.
    if (order === next.order) return undefined
    const isCopy =
      type === 'device' ? isAlike(live, before) : originalTrack(shadow, live) === before
    return isCopy ? keyBetween(order, next.order) : undefined
  }

  /**
   * Live's Undo brings a deleted plug-in back as it was. Its sound, which is exported anew, would be lost if the
   * app closed before that was shared; where the plug-in isn't loaded, Live has no sound to export.
   */
  private soundBefore(live: LiveNode): Props | undefined {
    const { ctx } = this.scope
    const former = this.deletedPlugins.get(this.scope.docIdOf(live))
    if (!former) return undefined
    if (live.props._pmissing === true) return lackedSounds(live, former)
    const { pluginState, pluginSig } = former
    const sha = fileHash(pluginState)
    if (!pluginState || !pluginSig || pluginSig !== live.props._pstate) return undefined
    return sha && !ctx.folder.lacks(sha) ? { pluginState, pluginSig } : undefined
  }

  /** Says whether the document has the object now. */
  submit(live: LiveNode, order?: string, more?: Props): boolean {
    const { scope } = this
    const replaced = this.lackedInstruments(live)
    const op = this.opFor(live, replaced[0]?.order ?? order)
    if (!op) return false
    // Only here: when a Set is uploaded, nothing in it is a copy, however alike.
    const sounds = this.soundBefore(live) ?? copiedSound(scope.ctx, live, scope.doc)
    Object.assign(op.props, sounds, more)
    scope.ctx.submit(op, this.ofUpload.delete(live.id) ? 'sync' : 'edit')
    if (!scope.doc.has(op.id)) return false
    scope.ctx.localOnly.delete(live.id)
    // An undone delete brings the id back: whatever the object holds now, the session hasn't got.
    scope.ctx.clipsFromSession.delete(op.id)
    this.shareWaitingEnvelopes(live.id)
    this.makeWay(replaced, op.id)
    return true
  }

  /** Live takes out the instrument that it has, and another takes the place of those that it lacks, too. */
  lackedInstruments(live: LiveNode): DocNode[] {
    const { ctx, doc } = this.scope
    if (!isInstrument(live)) return []
    const devices = doc.children(ctx.ids.toDoc(live.parent!), 'device')
    return devices.filter((one) => isInstrument(one) && this.scope.isLacked(one.id))
  }

  /** In the same step as the other one comes, so that one Undo takes back both. */
  makeWay(replaced: readonly DocNode[], forId: string): void {
    const { ctx } = this.scope
    for (const { id } of replaced) {
      const message = `${this.scope.pathOf(id)} has made way for your instrument, for everyone: a track plays only one, and your Live hasn't got that one. Undo brings it back.`
      const problem = { nodeId: forId, code: 'made_way', message }
      this.madeWay.set(id, problem)
      ctx.problem(problem)
      ctx.submit({ op: 'delete', id })
    }
  }

  private cameBack(docId: string): void {
    const problem = this.madeWay.get(docId)
    if (problem) this.scope.ctx.solved(problem)
    this.madeWay.delete(docId)
  }

  /** The device whose knob the object moves, when it is an envelope. */
  deviceOf({ type, props }: LiveNode): LiveNode | undefined {
    if (type !== 'envelope') return undefined
    const owner = this.scope.ctx.shadow.get(textProp({ props }, 'target')?.split(':', 1)[0] ?? '')
    return owner?.type === 'device' ? owner : undefined
  }

  /** Holds an envelope whose device `isLate`, until that is created. */
  holdEnvelope(envelope: LiveNode, isLate: (device: LiveNode) => boolean): boolean {
    const device = this.deviceOf(envelope)
    if (!device || !isLate(device)) return false
    this.waiting.set(device.id, (this.waiting.get(device.id) ?? new Set<string>()).add(envelope.id))
    return true
  }

  shareWaitingEnvelopes(deviceLiveId: string): void {
    const { scope } = this
    const envelopes = this.waiting.get(deviceLiveId)
    if (!envelopes) return
    this.forget(deviceLiveId)
    for (const id of envelopes) {
      const envelope = scope.ctx.shadow.get(id)
      if (envelope && scope.hasParentOf(envelope) && !scope.nodeOf(envelope)) this.submit(envelope)
    }
  }

  forget(liveId: string): void {
    this.originals.delete(liveId)
    this.waiting.delete(liveId)
  }
}
