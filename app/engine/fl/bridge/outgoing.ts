// From FL to the session: the host's first upload, and the person's edits.
import { textsOf } from '@vantoro/core'
import type { Json, JsonObject } from '@vantoro/core'
import type { FlOp, FlSet } from '../document.ts'
import { same } from '../values.ts'
import type { Channels } from './channels.ts'
import type { BridgeContext } from './context.ts'
import type { ChannelFiles } from './files.ts'
import { guardOf, isFile } from './key-model.ts'
import type { Place } from './key-model.ts'
import { familyOf } from './mirror.ts'
import type { Rack } from './rack.ts'
import type { Writer } from './writer.ts'

interface Partners {
  channels: Channels
  rack: Rack
  files: ChannelFiles
  writer: Writer
}

type Sets = Map<string, FlSet>

export class Outgoing {
  private readonly ctx: BridgeContext
  private readonly parts: Partners

  constructor(ctx: BridgeContext, parts: Partners) {
    this.ctx = ctx
    this.parts = parts
  }

  host(): void {
    const { mirror, relay } = this.ctx
    const made = new Set<string>()
    const ops = this.parts.rack.host(textsOf(mirror.local.get('rack')), made)
    const sets: Sets = new Map()
    for (const [key, value] of mirror.local) {
      const place = this.placeOutside(made, key)
      if (place && isFile(place)) this.parts.files.shareSample(place.id, value, true, place.prop)
      else if (place) this.collect(sets, place, mirror.toRoom(key, value))
    }
    relay.submit([...ops, ...sets.values()], { share: true })
  }

  person(changes: JsonObject): void {
    const { keys, mirror, relay, running } = this.ctx
    const { rack, writer, files, channels } = this.parts
    if (!running()) return
    mirror.take(changes)
    const made = new Set<string>()
    const tokens = textsOf(mirror.local.get('rack'))
    const ops: FlOp[] = Array.isArray(changes.rack)
      ? rack.reported(textsOf(changes.rack), made)
      : []
    const sets: Sets = new Map()
    for (const [key, value] of Object.entries(changes)) {
      const place = this.placeOutside(made, key)
      if (!place || writer.isDirty(key) || this.isOfOtherPlugin(key, place, changes)) continue
      if (place.type === 'channel' && (value === null || !channels.exists(place.id))) continue
      // Deleted while the rack was being made: whether the channel goes for everybody, its answer tells.
      if (place.channel && value === null && !tokens.includes(keys.tokOf(place.channel)!)) continue
      if (isFile(place)) files.reported(key, place, value)
      else this.collect(sets, place, mirror.toRoom(key, value))
    }
    relay.submit([...ops, ...[...sets.values()].sort((a, b) => Number(!a.type) - Number(!b.type))])
  }

  /** Shares again what named these channels while they had no id. */
  adopted(tokens: ReadonlySet<string>): void {
    const mentions = (value: Json): boolean =>
      tokens.values().some((token) => JSON.stringify(value).includes(`"${token}"`))
    this.person(
      Object.fromEntries(
        this.ctx.mirror.local.entries().filter(([key, value]) => familyOf(key) && mentions(value)),
      ),
    )
  }

  /** The keys of a channel just made went into its creation. */
  private placeOutside(made: Set<string>, key: string): Place | undefined {
    const { keys } = this.ctx
    const place = keys.placeOf(key)
    return place?.channel && made.has(keys.tokOf(place.channel) ?? '') ? undefined : place
  }

  /** The knobs and the state of another plug-in than the session's mean nothing there: they stay in FL. */
  private isOfOtherPlugin(key: string, place: Place, changes: JsonObject): boolean {
    const { mirror, relay } = this.ctx
    const isState = isFile(place) && place.prop === 'state'
    const guard = isState ? key.replace(/state$/, 'plugin') : guardOf(key)
    if (!guard) return false
    // A plug-in that the person has just chosen is about to be the session's.
    const chosen = guard in changes || relay.inFlight(place.id, guard.split('.').at(-1)!)
    if (chosen && !this.parts.writer.isDirty(guard)) return false
    if (place.type === 'channel') return !mirror.hasSessionPlugin(guard)
    const effect = mirror.sessionValue(guard)
    return effect !== undefined && !same(effect, mirror.local.get(guard))
  }

  private collect(sets: Sets, { id, type, prop }: Place, value: Json): void {
    const { relay } = this.ctx
    // With a change in flight, going back to the document's value is a change too.
    if (same(relay.doc.prop(id, prop), value) && !relay.inFlight(id, prop)) return
    const creates = type !== 'channel' && !relay.doc.has(id)
    const set: FlSet = sets.get(id) ?? { op: 'set', id, props: {}, ...(creates && { type }) }
    set.props[prop] = value
    sets.set(id, set)
  }
}
