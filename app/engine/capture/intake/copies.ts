// The person copies a track, a device or a clip that this Live holds only in part, as it is older than others' or lacks a
// plug-in. Live copies what it has; what the session has on the original beyond that goes into the copy here.
import { deriveId, envelopeId, isFileRef, laneId } from '@vantoro/core'
import type { DocNode, Json } from '@vantoro/core'
import {
  CONTENTS,
  devicesOn,
  isSamePlace,
  originalClip,
  originalDevices,
  originalTrack,
  textProp,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { Creates } from './creates.ts'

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
  private lackedAway: ReadonlySet<string> = new Set()

  constructor(scope: CaptureScope, creates: Creates) {
    this.scope = scope
    this.creates = creates
  }

  /** These are new in Live, with all that is in them, and in the session as Live has them. */
  complete(added: readonly LiveNode[]): void {
    const inSession = added.filter((live) => this.scope.nodeOf(live))
    for (const live of inSession)
      if (live.type === 'track' || live.type === 'return') this.completeTrack(live)
    for (const live of inSession) if (live.type === 'clip') this.completeClip(live)
  }

  completeAway({ made, lacked }: MadeAway): void {
    const { shadow, ids } = this.scope.ctx
    const tracks = ['tracks', 'returns'].flatMap((list) => shadow.orders.get(list) ?? [])
    const clips = tracks.flatMap((id) => shadow.children(id, 'clip'))
    this.lackedAway = lacked
    // In Live's order: whoever copies a copy finds that complete.
    for (const track of tracks.flatMap((id) => shadow.get(id) ?? [])) {
      for (const device of devicesOn(shadow, track.id))
        if (made.has(ids.toDoc(device.id))) this.shareDevice(device)
      if (made.has(ids.toDoc(track.id))) this.complete([track])
    }
    this.complete(clips.filter(({ id }) => made.has(ids.toDoc(id))))
    this.lackedAway = new Set()
  }

  /**
   * Shares a copy of a device whose contents this Live lacks as the session has the original. Says whether it is one.
   */
  shareDevice(live: LiveNode): boolean {
    const { scope } = this
    const { ctx } = scope
    const originals = originalDevices(ctx.shadow, live).flatMap((one) => scope.nodeOf(one) ?? [])
    const node = originals.find((one) => this.isPart(one))
    if (!node) return false
    const known = scope.nodeOf(live)?.props
    // What Live has told of a copy that was made while away may be its person's work since.
    const isLacked = ([key]: [string, Json]): boolean =>
      !known || !(key in known) || key.startsWith('preset')
    const whole = Object.fromEntries(Object.entries(structuredClone(node.props)).filter(isLacked))
    if (known) scope.setFile(scope.docIdOf(live), whole, true)
    else if (!this.creates.submit(live, undefined, whole)) return false
    const { records } = scope.managers.presets
    const id = scope.docIdOf(live)
    records.noteKnown(id, { digest: textProp(live, CONTENTS) })
    records.noteLoaded(id, records.loadedOf(node.id) ?? null)
    records.noteNewer(id, records.newerOf(node.id))
    const { sha, left } = records.partialOf(node.id) ?? {}
    if (sha && left) records.notePartial(id, sha, left)
    const track = ctx.shadow.get(live.parent!)!
    if (originalTrack(ctx.shadow, track)?.id === ctx.ids.toLive(node.parent!))
      this.copyAutomation(node.id, id, ctx.ids.toDoc(track.id))
    return true
  }

  private completeTrack(track: LiveNode): void {
    const { ctx, doc } = this.scope
    const original = originalTrack(ctx.shadow, track)
    if (!original) return
    const [from, to] = [original, track].map(({ id }) => ctx.ids.toDoc(id)) as [string, string]
    this.completeRoutes(track, from, to)
    const copies = devicesOn(ctx.shadow, track.id)
    const twins = new Map(
      devicesOn(ctx.shadow, original.id).map(({ id }, i) => [ctx.ids.toDoc(id), copies[i]!]),
    )
    const devices = doc.children(from, 'device')
    if (devices.some((one) => this.isLacked(one)))
      for (const one of devices) this.placeDevice(one, twins.get(one.id), to)
  }

  /** The devices of both tracks get the same order keys, those that Live has and those that it lacks. */
  private placeDevice(device: DocNode, twin: LiveNode | undefined, parent: string): void {
    const { ctx, doc } = this.scope
    const { type, order, props } = device
    if (twin) {
      const node = this.scope.nodeOf(twin)
      if (!node) this.creates.placeAt(twin.id, order!)
      else if (node.order !== order) ctx.submit({ op: 'move', id: node.id, parent, order })
      return
    }
    const id = copyIdOf(parent, device.id)
    if (!this.isLacked(device) || doc.has(id)) return
    // Else it would count as playing until Live refuses it, and a Player that stands in for it would go meanwhile.
    if (ctx.lackedPlugins.has(device.id)) ctx.lackedPlugins.add(id)
    ctx.submit({ op: 'create', id, type, parent, order, props: structuredClone(props) })
    this.copyAutomation(device.id, id, parent)
  }

  /** Without its instrument the copy has no output in this Live, and no sends; nor has it a group that this Live lacks. */
  private completeRoutes(track: LiveNode, from: string, to: string): void {
    const { scope } = this
    const { group, ...props } = scope.doc.get(from)!.props
    const lacksGroup = typeof group === 'string' && !scope.liveOf(group)
    if (lacksGroup) scope.set(to, { group })
    const known = scope.nodeOf(track)!.props
    const isLacked = ([key]: [string, Json]): boolean =>
      key === 'outType' || key === 'outCh' || known[key] === undefined
    if (lacksGroup || track.props._audioOut === false)
      scope.set(to, Object.fromEntries(Object.entries(props).filter(isLacked)))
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

  private completeClip(clip: LiveNode): void {
    const { ctx, doc } = this.scope
    const original = originalClip(ctx.shadow, clip)
    if (!original) return
    for (const envelope of doc.children(ctx.ids.toDoc(original.id), 'envelope')) {
      const target = textProp(envelope, 'target')!
      const device = doc.get(target.split(':', 1)[0]!)
      if (device && (this.isLacked(device) || this.isPart(device)))
        this.copyCurve(envelope, ctx.ids.toDoc(clip.id), target)
    }
  }

  private copyCurve({ type, props }: DocNode, parent: string, target: string): void {
    const { ctx, doc } = this.scope
    const id = type === 'lane' ? laneId(parent, target) : envelopeId(parent, target)
    if (doc.has(id)) return
    const copy = { ...structuredClone(props), target }
    ctx.submit({ op: 'create', id, type, parent, order: null, props: copy })
  }

  /** Any other device that Live hasn't got is still on its way there, and wasn't copied. */
  private isLacked({ id }: DocNode): boolean {
    const { scope } = this
    return scope.isLacked(id) || (this.lackedAway.has(id) && !scope.liveOf(id))
  }

  /** This Live holds less of the device than the session does. */
  private isPart({ id, props: { preset } }: DocNode): boolean {
    const { presets } = this.scope.managers
    if (!isFileRef(preset)) return false
    return !presets.available || presets.isTooNew(preset) || presets.records.partialOf(id) !== null
  }
}

const copyIdOf = (trackId: string, id: string): string => deriveId(trackId, 'copy', id)
