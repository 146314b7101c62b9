// The person copies a track, a device or a clip that this Live holds only in part, as it is older than others' or lacks a
// plug-in. Live copies what it has; what the session has on the original beyond that goes into the copy here.
import { SONG_ID, deriveId, envelopeId, isFileRef, laneId } from '@vantoro/core'
import type { DocNode, Json } from '@vantoro/core'
import {
  CONTENTS,
  devicesBefore,
  devicesOn,
  innerPlugins,
  isAlike,
  isSameDevice,
  isSamePlace,
  originalClip,
  originalDevices,
  originalTrack,
  signature,
  textProp,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { Creates } from './creates.ts'

const SEND_KEY = /^(?:ov:)?send/

/** By document id, at a return. */
export interface MadeAway {
  made: ReadonlySet<string>
  /** Devices that the session had, and this Live couldn't load. */
  lacked: ReadonlySet<string>
}

export class Copies {
  private readonly scope: CaptureScope
  private readonly creates: Creates
  /** Devices that this Live lacked when its person worked without a connection. */
  private lackedAway = new Set<string>()

  constructor(scope: CaptureScope, creates: Creates) {
    this.scope = scope
    this.creates = creates
  }

  /** These are new in Live, with all that is in them. The session has them as Live does, but for what comes late. */
  complete(added: readonly LiveNode[]): void {
    // Notes come all the time, and have nothing to be completed.
    if (added.every(({ type }) => type === 'note') || !this.lacksAny()) return
    const tracks = added.filter(({ type }) => type === 'track' || type === 'return')
    for (const track of tracks) this.completeTrack(track)
    const isCompleted = new Set(tracks.map(({ id }) => id))
    for (const live of added)
      if (live.type === 'device' && !isCompleted.has(live.parent!) && this.scope.nodeOf(live))
        this.shareDevice(live)
    this.completeClips(added.filter(({ type }) => type === 'clip'))
  }

  completeAway({ made, lacked }: MadeAway): void {
    const { shadow, ids } = this.scope.ctx
    const isMade = ({ id }: LiveNode): boolean => made.has(ids.toDoc(id))
    this.lackedAway = new Set(lacked)
    // In Live's order: whoever copies a copy finds that complete.
    for (const id of ['tracks', 'returns'].flatMap((list) => shadow.orders.get(list) ?? [])) {
      const inside = [...devicesOn(shadow, id), ...shadow.children(id, 'clip')]
      this.complete([shadow.get(id)!, ...inside].filter(isMade))
    }
    this.lackedAway = new Set()
  }

  /** A copy of a device of which this Live has only a part is shared whole. Gives false for any other device. */
  shareDevice(live: LiveNode): boolean {
    const { creates, scope } = this
    const { ctx, doc } = scope
    const onOriginalTrack = doc.get(creates.originals.get(live.id) ?? '')
    const originals = onOriginalTrack
      ? [onOriginalTrack]
      : originalDevices(ctx.shadow, live).flatMap((one) => scope.nodeOf(one) ?? [])
    const original = originals.find((one) => this.isPart(one))
    if (!original) {
      if (!onOriginalTrack) this.tellDoubt(live)
      return false
    }
    const known = scope.nodeOf(live)?.props
    // What Live has told of a copy that was made while away may be its person's work since.
    const isUntold = ([key]: [string, Json]): boolean =>
      !known || !(key in known) || key.startsWith('preset')
    const props = Object.fromEntries(
      Object.entries(structuredClone(original.props)).filter(isUntold),
    )
    if (known) scope.setFile(scope.docIdOf(live), props, true)
    else if (!creates.submit(live, undefined, props)) return false
    this.noteContents(live, original)
    if (onOriginalTrack)
      this.copyAutomation(onOriginalTrack.id, scope.docIdOf(live), ctx.ids.toDoc(live.parent!))
    return true
  }

  /** Of a rack that nobody has named or touched, a copy looks like any new one: it stays as it is. */
  private tellDoubt(live: LiveNode): void {
    const { scope } = this
    // Without the helper, its person reads of each new rack that it is shared empty.
    if (!scope.managers.presets.wants(live)) return
    const before = devicesBefore(scope.ctx.shadow, live).at(-1)
    const node = before?.parent === live.parent && isAlike(live, before) && scope.nodeOf(before)
    if (!node || !this.isPart(node)) return
    const message = `The copy of ${scope.pathOf(node.id)} lacks what is inside it, which this Live can't load`
    scope.ctx.problem({ nodeId: node.id, code: 'unshared_contents', message })
  }

  /** Live holds as much of the copy as of the original. */
  private noteContents(live: LiveNode, original: DocNode): void {
    const { presets } = this.scope.managers
    const { records } = presets
    const { preset } = original.props
    const id = this.scope.docIdOf(live)
    records.noteKnown(id, { digest: textProp(live, CONTENTS) })
    records.noteLoaded(id, records.loadedOf(original.id) ?? null)
    records.noteNewer(id, isFileRef(preset) && presets.isTooNew(preset))
    const { sha, left } = records.partialOf(original.id) ?? {}
    if (sha && left) records.notePartial(id, sha, left)
  }

  private completeTrack(track: LiveNode): void {
    const { scope, creates } = this
    const { shadow, ids } = scope.ctx
    const original = scope.nodeOf(track) && originalTrack(shadow, track)
    // Others may have deleted it just now.
    if (!original || !scope.nodeOf(original)) return
    const [from, to] = [original, track].map(({ id }) => ids.toDoc(id)) as [string, string]
    this.completeRoutes(track, from, to)
    const devices = scope.doc.children(from, 'device')
    if (!devices.some((one) => this.isLacked(one) || this.isPart(one))) return
    const copies = devicesOn(shadow, track.id)
    const inLive = new Map(
      devicesOn(shadow, original.id).map((one, i) => [
        ids.toDoc(one.id),
        { one, copy: copies[i]! },
      ]),
    )
    for (const device of devices) {
      const { one, copy } = inLive.get(device.id) ?? {}
      this.placeDevice(device, copy, to)
      if (!copy || !one || !isSameDevice(copy, one)) continue
      creates.originals.set(copy.id, device.id)
      if (!scope.nodeOf(copy)) continue
      this.shareDevice(copy)
      creates.originals.delete(copy.id)
    }
  }

  /** The devices of both tracks get the same order keys, those that Live has and those that it lacks. */
  private placeDevice(device: DocNode, copy: LiveNode | undefined, parent: string): void {
    const { ctx, doc } = this.scope
    const { type, order, props } = device
    if (copy) {
      const node = this.scope.nodeOf(copy)
      if (node && node.order !== order) ctx.submit({ op: 'move', id: node.id, parent, order })
      return
    }
    const id = copyIdOf(parent, device.id)
    if (!this.isLacked(device) || doc.has(id)) return
    // Live lacks this one as well. Else its own copy would lack it, and a Player that stands in for it would go.
    for (const lacked of [ctx.lackedPlugins, this.lackedAway])
      if (lacked.has(device.id)) lacked.add(id)
    ctx.submit({ op: 'create', id, type, parent, order, props: structuredClone(props) })
    if (ctx.failed.has(device.id)) ctx.failed.set(id, signature(doc.get(id)!))
    else if (this.lackedAway.has(id)) this.scope.giveBack(id)
    this.copyAutomation(device.id, id, parent)
  }

  /** Without its instrument the copy has no output in this Live, and no sends; nor has it a group that this Live lacks. */
  private completeRoutes(track: LiveNode, from: string, to: string): void {
    const { scope } = this
    const { group, ...props } = scope.doc.get(from)!.props
    const lacksGroup = typeof group === 'string' && !scope.liveOf(group)
    if (lacksGroup) scope.set(to, { group })
    if (!lacksGroup && track.props._audioOut !== false) return
    const known = scope.nodeOf(track)!.props
    const isUntold = ([key]: [string, Json]): boolean =>
      key.startsWith('out') || (SEND_KEY.test(key) && !(key in known))
    scope.set(to, Object.fromEntries(Object.entries(props).filter(isUntold)))
  }

  /** Of the device `from`, what its copy on another track lacks. */
  private copyAutomation(from: string, to: string, trackId: string): void {
    const { doc } = this.scope
    for (const id of doc.deletionEffects(from).deleted) {
      const node = doc.get(id)!
      if (node.type !== 'lane' && node.type !== 'envelope') continue
      const clip = node.type === 'envelope' ? doc.get(node.parent!) : undefined
      const parent = clip
        ? doc.children(trackId, 'clip').find((one) => isSamePlace(one, clip))?.id
        : trackId
      const target = to + textProp(node, 'target')!.slice(from.length)
      if (parent) this.copyCurve(node, parent, target)
    }
  }

  /** Their envelopes that move a device which this Live lacks. */
  private completeClips(added: readonly LiveNode[]): void {
    const { scope } = this
    const { ctx, doc } = scope
    for (const [track, clips] of Map.groupBy(added, ({ parent }) => parent!)) {
      const devices = doc.children(ctx.ids.toDoc(track), 'device')
      const lacked = new Set(
        devices.filter((one) => this.isLacked(one) || this.isPart(one)).map(({ id }) => id),
      )
      const envelopesOf = ({ id }: LiveNode): DocNode[] =>
        doc
          .children(ctx.ids.toDoc(id), 'envelope')
          .filter((one) => lacked.has(textProp(one, 'target')!.split(':', 1)[0]!))
      const inLive = lacked.size > 0 ? ctx.shadow.children(track, 'clip') : []
      const originals = inLive.filter((one) => envelopesOf(one).length > 0)
      for (const clip of originals.length > 0 ? clips : []) {
        const original = scope.nodeOf(clip) && originalClip(ctx.shadow, clip, originals)
        for (const envelope of original ? envelopesOf(original) : [])
          this.copyCurve(envelope, ctx.ids.toDoc(clip.id), textProp(envelope, 'target')!)
      }
    }
  }

  private copyCurve({ type, props }: DocNode, parent: string, target: string): void {
    const { ctx, doc } = this.scope
    const id = type === 'lane' ? laneId(parent, target) : envelopeId(parent, target)
    if (doc.has(id)) return
    const copy = { ...structuredClone(props), target }
    ctx.submit({ op: 'create', id, type, parent, order: null, props: copy })
  }

  /** If this Live has all that the session has, so has each copy, and a large song needn't be searched for originals. */
  private lacksAny(): boolean {
    const { scope } = this
    const isWhole = ({ id }: DocNode): boolean =>
      scope.liveOf(id) !== undefined &&
      !scope.doc.children(id, 'device').some((one) => this.isLacked(one) || this.isPart(one))
    const tracks = (['track', 'return'] as const).flatMap((type) =>
      scope.doc.children(SONG_ID, type),
    )
    return !tracks.every(isWhole)
  }

  /** Any other device that Live hasn't got is still on its way there, and wasn't copied. */
  private isLacked({ id }: DocNode): boolean {
    const { scope } = this
    return scope.isLacked(id) || (this.lackedAway.has(id) && !scope.liveOf(id))
  }

  /** This Live holds less of the device than the session does. */
  private isPart({ id, props: { preset, pluginState } }: DocNode): boolean {
    const { presets, plugins } = this.scope.managers
    if (isFileRef(pluginState) && !plugins.available) return true
    if (!isFileRef(preset)) return false
    if (!presets.available || presets.isTooNew(preset)) return true
    // A plug-in inside that lacks the samples of its sound has another one here.
    const isHeldOff = innerPlugins(this.scope.liveOf(id)).some(({ held }) => held)
    return isHeldOff || presets.records.partialOf(id) !== null
  }
}

const copyIdOf = (trackId: string, id: string): string => deriveId(trackId, 'copy', id)
