// A lacking plug-in that can't be kept out of Live is held off there: Live keeps it switched off until
// the hold is released, or the person switches it on.
import { innerPlugins, textProp } from '../../context/index.ts'
import type { CommandOf, CommandResult, SyncContext } from '../../context/index.ts'
import { hasFeature, isRackClass } from '../../live/index.ts'
import { CommandChannel } from '../../peersound/index.ts'
import { innerPowerKey } from '../../render/index.ts'
import { contentTurnedOnMessage } from '../messages/index.ts'
import type { ContentEntry, UnitInLive } from './entries.ts'
import type { KeptOut } from './kept-out.ts'
import { CARRY_MS } from './options.ts'
import type { ContentScope } from './options.ts'

const NOT_HELD = 'could not hold a plug-in off in Live'

const isHolding = ({ hold }: ContentEntry): boolean => hold === 'held' || hold === 'asking'

/** With the checks off, nothing that an earlier run held may stay silent. */
export function letGoOfAll({ bridge }: Pick<SyncContext, 'bridge'>): void {
  const holds = bridge.welcome?.holds ?? []
  if (!bridge.connected || holds.length === 0) return
  bridge.apply(holds.map((id) => ({ c: 'hold', id, on: false }))).catch(() => {})
}

export class Holds {
  private readonly scope: ContentScope
  private readonly keptOut: KeptOut
  private readonly channel: CommandChannel
  /** Live's id of a plug-in inside a rack when it was held. */
  private readonly heldObjects = new WeakMap<ContentEntry, string>()
  /** Racks in which a hold has had no entry since the given time. */
  private readonly carried = new Map<string, number>()
  private lastSent: Promise<unknown> = Promise.resolve()
  private released = false

  constructor(scope: ContentScope, keptOut: KeptOut) {
    this.scope = scope
    this.keptOut = keptOut
    this.channel = new CommandChannel(scope.ctx, (changes) => scope.hooks.liveChanges(changes))
  }

  paired(): void {
    const { ctx, entries } = this.scope
    const listed = new Set(ctx.bridge.welcome?.holds?.map((liveId) => ctx.ids.toDoc(liveId)))
    for (const entry of entries.all()) {
      // A pairing can come long after the welcome: then the mirror knows better.
      const letGoSince = ctx.status.ready && !entries.here(entry.unit)?.held
      entry.hold = listed.has(entry.id) && !letGoSince ? 'held' : 'none'
    }
  }

  async release(): Promise<void> {
    this.released = true
    await this.lastSent
    for (const entry of this.scope.entries.all()) await this.keepHold(entry)
    await this.followCarried()
  }

  /** Once in every pass. */
  async keepHold(entry: ContentEntry): Promise<void> {
    const { ctx, entries } = this.scope
    if (!ctx.bridge.connected) return
    const here = entries.here(entry.unit)
    if (here) this.takeOver(entry, here)
    if (this.released) return entry.hold === 'held' ? this.letGo(entry) : undefined
    if (!ctx.status.ready || entry.hold === 'asking') return
    if (entry.hold === 'held' && here && !here.held) this.turnedOn(entry)

    const lackingHere = entry.lacking && here?.missing === false
    if (!lackingHere && (entry.hold === 'hand' || entry.hold === 'refused')) entry.hold = 'none'
    const { switchedOff } = entry.unit
    const wanted =
      lackingHere &&
      !switchedOff &&
      !this.keptOut.outOf(entry) &&
      hasFeature(ctx.bridge.welcome, 'device-hold')
    if (wanted && entry.hold === 'none') return this.holdOff(entry)
    const stays = wanted || entry.undecided || (lackingHere && switchedOff)
    if (!stays && entry.hold === 'held') return this.letGo(entry)
  }

  /** A rebuild may have moved the plug-in to another path, whose unit will take the hold over. */
  dropped(entry: ContentEntry): void {
    const { ctx } = this.scope
    const { place, nodeId } = entry.unit
    if (!isHolding(entry)) return
    if (place && ctx.client.doc.has(nodeId) && !this.released)
      this.carried.set(nodeId, ctx.clock.monotonic())
    else void this.letGo(entry)
  }

  async followCarried(): Promise<void> {
    const { ctx, loop } = this.scope
    for (const [rack, since] of this.carried) {
      const settled = this.holdingRacks().includes(rack) || !ctx.client.doc.has(rack)
      const left = since + CARRY_MS - ctx.clock.monotonic()
      if (!settled && !this.released && left > 0) {
        loop.schedule(left + 50)
        continue
      }
      this.carried.delete(rack)
      if (settled || !ctx.bridge.connected) continue
      await this.send(
        rack,
        { inner: '*', on: false },
        'could not let go of the plug-ins held inside a rack',
      )
      ctx.log.info('let go of what was held inside a rack: the session says nothing of it there', {
        rack,
      })
    }
  }

  apartRacks(): Set<string> {
    return new Set([...this.carried.keys(), ...this.holdingRacks()])
  }

  /**
   * For each path that Live holds inside the rack, whether the session has that plug-in switched on. Null
   * for a new rack that may be a copy of one with holds, until Live has told what is inside.
   */
  heldInside(rackId: string): Map<string, boolean> | null | undefined {
    const { shadow, ids, client } = this.scope.ctx
    const rack = shadow.get(ids.toLive(rackId) ?? '')
    if (
      isRackClass(rack?.props.className) &&
      rack?.props._np === undefined &&
      this.holdingRacks().length > 0
    )
      return null
    const sig = textProp(rack, '_nsig')
    // The session says nothing yet of a new copy, which is switched as Live tells it.
    const props = (client.doc.get(rackId) ?? rack)?.props
    const isOn = (path: string): boolean => !sig || props?.[innerPowerKey({ sig, path })] !== 0
    const held = innerPlugins(rack).filter((plugin) => plugin.held)
    return held.length > 0 ? new Map(held.map(({ path }) => [path, isOn(path)])) : undefined
  }

  private holdingRacks(): string[] {
    return this.scope.entries
      .all()
      .flatMap((entry) => (entry.unit.place && isHolding(entry) ? entry.unit.nodeId : []))
  }

  /** Brings the entry in line with what Live holds. */
  private takeOver(entry: ContentEntry, { held, object }: UnitInLive): void {
    if (entry.hold === 'none' && held) entry.hold = 'held'
    if (entry.hold !== 'held' || object === undefined) return
    if (held) return void this.heldObjects.set(entry, object)
    if ((this.heldObjects.get(entry) ?? object) === object) return
    entry.hold = 'none'
    this.heldObjects.delete(entry)
    this.scope.ctx.log.info(
      'a plug-in held off inside a rack came anew with its rack: held again',
      { device: entry.id },
    )
  }

  private turnedOn(entry: ContentEntry): void {
    const { ctx, entries } = this.scope
    const { unit } = entry
    entry.hold = 'hand'
    ctx.log.info('the person turned on a plug-in Kestrin held off: it stays on', {
      device: unit.id,
    })
    const message = contentTurnedOnMessage(entries.where(unit), unit.name)
    ctx.problem({ nodeId: unit.nodeId, code: 'plugin_content_info', message })
  }

  private async holdOff(entry: ContentEntry): Promise<void> {
    const { ctx, entries } = this.scope
    entry.hold = 'asking'
    const result = await this.sendHold(entry, true)
    if (result?.ok && result.held) {
      entry.hold = 'held'
      const object = entries.here(entry.unit)?.object
      if (object !== undefined) this.heldObjects.set(entry, object)
      ctx.log.info("held a plug-in off in this Live: what its sound needs isn't here", {
        device: entry.id,
      })
    } else if (result && !result.ok) {
      entry.hold = 'refused'
      ctx.log.info(NOT_HELD, { device: entry.id, why: result.error ?? result.code })
    } else entry.hold = 'none'
  }

  private async letGo(entry: ContentEntry): Promise<void> {
    await this.sendHold(entry, false)
    if (entry.hold !== 'hand') entry.hold = 'none'
    this.heldObjects.delete(entry)
  }

  private sendHold(
    { unit: { nodeId, place } }: ContentEntry,
    on: boolean,
  ): Promise<CommandResult | undefined> {
    return this.send(nodeId, { ...(place && { inner: place.path }), on }, NOT_HELD)
  }

  private async send(
    nodeId: string,
    what: Pick<CommandOf<'hold'>, 'inner' | 'on'>,
    failure: string,
  ): Promise<CommandResult | undefined> {
    const id = this.scope.ctx.ids.toLive(nodeId)
    if (id === null) return undefined
    const sent = this.channel.send({ c: 'hold', id, ...what }, failure)
    this.lastSent = sent
    return sent
  }
}
