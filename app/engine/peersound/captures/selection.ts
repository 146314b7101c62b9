// Which units this Live can capture, and which of them a peer needs.
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Doc } from '@vantoro/core'
import {
  PLUGIN_CLASS,
  busFeedTracks,
  deviceOwners,
  formatOf,
  innerHere,
  innerNameHere,
  liveChainOf,
  pluginRenderable,
  soonBy,
  unitPluginOf,
} from '../../render/index.ts'
import type { ChainPlugin, ChainUnit, LiveChain, OkLiveChain } from '../../render/index.ts'
import { isWithoutHelper } from '../../setup/index.ts'
import { lostPlugin } from '../effects/exact-effects.ts'
import { captureRefusedMessage } from '../messages/index.ts'
import type { ContentChecker } from '../base/ports.ts'
import { WaitTimes } from '../base/wait-times.ts'
import { hasOwnVersion } from '../base/own-versions.ts'
import { peersListing } from '../base/render-words.ts'
import { neededUnits, otherEditors } from '../sound/clip-captures.ts'
import { isFrozen, needersOf, tapKey } from './scope.ts'
import type { CaptureScope, DeviceCaptureOptions, TapPlace } from './scope.ts'

const TURN_MS = 10
const UNMADE_WHY = 'no computer in the session makes its sound out of Live'

/** What is possible in this pass. */
export interface Gates {
  sharing: boolean
  taps: boolean
  vst2: boolean
  dry: boolean
  /** Players go on audio tracks too; on buses too. */
  anywhere: boolean
  buses: boolean
  busTaps: boolean
}

export interface Selected {
  /** The tracks whose recordings may be cut. */
  toCut: Map<string, OkLiveChain>
  /** The units that can be captured here, the needed ones first. */
  live: string[]
  /** By tap key. */
  wanted: Map<string, TapPlace>
}

type Refusal = 'format' | 'vst2' | 'helper' | 'unknown'

export class Selection {
  content: Pick<ContentChecker, 'lacks'> | undefined
  /** By tap key: why a bus's plug-in is captured, as last told. */
  readonly busReasons = new Map<string, string>()
  private readonly scope: CaptureScope
  private readonly forced: DeviceCaptureOptions['forceCapture']
  private readonly unmade: WaitTimes
  private readonly busInexacts = new Map<string, { checksum: string; why: string | undefined }>()
  private chains = new Map<string, { checksum: unknown; chain: LiveChain }>()

  constructor(scope: CaptureScope, forced: DeviceCaptureOptions['forceCapture']) {
    this.scope = scope
    this.forced = forced
    this.unmade = new WaitTimes(scope)
  }

  /** The tracks whose renders `select` looks at. */
  async renderedTracks(): Promise<string[]> {
    await this.hashTracks()
    const { doc } = this.scope.ctx.client
    return this.chainsOf(doc)
      .filter((chain) => !chain.bus && pluginRenderable(chain, chain.first, doc))
      .filter((chain) => this.playing(chain).length > chain.first)
      .map(({ trackId }) => trackId)
  }

  select(gates: Gates): Selected {
    const { ctx } = this.scope
    const { doc } = ctx.client
    const needed = neededUnits(ctx)
    const selected: Selected = { toCut: new Map(), live: [], wanted: new Map() }
    if (!gates.sharing && !gates.dry) return selected
    for (const chain of this.chainsOf(doc)) {
      const { trackId, bus } = chain
      const track = ctx.shadow.get(ctx.ids.toLive(trackId))
      if (!track || hasOwnVersion(ctx, trackId)) continue
      if (
        !bus &&
        ((chain.audio && !gates.anywhere) ||
          isFrozen(ctx, trackId) ||
          track.props._monitorIn === true)
      )
        continue
      if (bus ? (gates.dry && gates.buses) || gates.busTaps : gates.taps || gates.dry)
        selected.toCut.set(trackId, chain)
      if (!(bus ? gates.busTaps : gates.sharing)) continue
      const units = bus ? this.wantOnBus(chain, needed, gates) : this.onTrack(chain, needed, gates)
      for (const { deviceId } of units) {
        selected.live.push(deviceId)
        if (needed.has(deviceId))
          selected.wanted.set(tapKey({ trackId, deviceId }), { trackId, deviceId })
      }
    }
    selected.live.sort((a, b) => Number(needed.has(b)) - Number(needed.has(a)))
    return selected
  }

  /**
   * The lacking plug-ins whose stand-ins are heard after a unit of the track, by default the last. A
   * stand-in replaces all that comes before it, except inside a rack.
   */
  lackedBefore(trackId: string, index = Infinity): string[] {
    const chain = this.chains.get(trackId)?.chain
    if (chain?.kind !== 'ok' || isFrozen(this.scope.ctx, trackId)) return []
    const lacked = chain.units.filter((unit, i) => i <= index && !this.plays(unit))
    const last = lacked.findLastIndex(({ inner }) => !inner)
    return lacked.slice(Math.max(last, 0)).map(({ deviceId }) => deviceId)
  }

  tellUncapturable(unitId: string, why: Refusal): void {
    const { ctx, notices } = this.scope
    const { welcome } = ctx.bridge
    // Whoever's Live has no helper, as on a Mac, has a notice of all that is off there.
    if (why === 'unknown' || (why === 'helper' && welcome && isWithoutHelper(welcome))) return
    notices.info(`capture-refused:${why}:${unitId}`, unitId, (where) =>
      captureRefusedMessage(where, needersOf(ctx, unitId), why),
    )
  }

  /** The first look at a large Set goes through every note, which is spread over turns. */
  private async hashTracks(): Promise<void> {
    const { client, clock } = this.scope.ctx
    let began = clock.monotonic()
    let doc: Doc | undefined
    // Once all of an upload is confirmed, a new copy takes the document's place.
    while (doc !== client.doc) {
      doc = client.doc
      for (const { id } of deviceOwners(doc)) {
        doc.subtreeChecksum(id)
        if (clock.monotonic() - began < TURN_MS) continue
        await nextTurn()
        began = clock.monotonic()
        if (doc !== client.doc) break
      }
    }
  }

  /** A chain's keys are digests: they are taken again only for a track that changed. */
  private chainsOf(doc: Doc): OkLiveChain[] {
    const before = this.chains
    this.chains = new Map()
    return deviceOwners(doc).flatMap(({ id }) => {
      const [known, checksum] = [before.get(id), doc.subtreeChecksum(id)]
      const chain = known?.checksum === checksum ? known.chain : liveChainOf(doc, id)
      this.chains.set(id, { checksum, chain })
      return chain.kind === 'ok' ? [chain] : []
    })
  }

  /** This Live plays the unit as the session has it. */
  private plays({ deviceId }: ChainUnit): boolean {
    const { ctx } = this.scope
    const inner = innerHere(ctx, deviceId)
    if (inner?.arrives) return inner.rack
    const device = ctx.shadow.get(ctx.ids.toLive(deviceId))
    const isThere = inner
      ? inner.plugin && !inner.plugin.missing
      : device && device.props._pmissing !== true
    return Boolean(isThere) && this.content?.lacks(deviceId) !== true
  }

  /** The units before the first that this Live doesn't play. */
  private playing({ units }: OkLiveChain): ChainUnit[] {
    const end = units.findIndex((unit) => !this.plays(unit))
    return end < 0 ? units : units.slice(0, end)
  }

  private onTrack(chain: OkLiveChain, needed: ReadonlySet<string>, gates: Gates): ChainUnit[] {
    const { doc } = this.scope.ctx.client
    const { trackId, first } = chain
    return this.playing(chain).filter((unit, m) => {
      if (m < first) return false
      const { deviceId } = unit
      const isRendered =
        pluginRenderable(chain, m, doc) && !this.lacksRender(trackId, deviceId, needed)
      return (!isRendered || this.forced?.(trackId, deviceId)) && this.accepts(unit, needed, gates)
    })
  }

  /**
   * Some clip renders inexactly at or before the plug-in: here or, when this computer doesn't render it, on the
   * other kind of system, which may be the only one that does. Or nobody renders it at all.
   */
  private lacksRender(trackId: string, unitId: string, needed: ReadonlySet<string>): boolean {
    const { ctx, model, hooks } = this.scope
    const { chain, clips } = model.rendersOf(ctx.client.doc, trackId)
    if (chain.kind !== 'ok') return false
    const m = chain.plugins.findIndex(({ deviceId }) => deviceId === unitId)
    const makers = hooks.makersOf(chain, m)
    const isMadeHere = makers.includes(ctx.client.clientId ?? '')
    const isMade = makers.length > 0 || hooks.makes(unitId) || soonBy(ctx.client, [unitId])
    const isUnmade = needed.has(unitId) && this.isUnmade(unitId, isMade)
    return clips.some(
      ({ inexactFrom, inexactElsewhere, steps }) =>
        inexactFrom <= m ||
        (!steps[m]?.current && (isUnmade || (!isMadeHere && inexactElsewhere <= m))),
    )
  }

  /** For a while nobody has been there who makes its sound outside Live. */
  private isUnmade(unitId: string, isMade: boolean): boolean {
    if (isMade) this.unmade.end(unitId)
    return !isMade && this.unmade.lasted(unitId, this.scope.timings.unmadeMs)
  }

  private accepts(unit: ChainUnit, needed: ReadonlySet<string>, gates: Gates): boolean {
    const { deviceId } = unit
    const why = uncapturable(unit, gates)
    if (why && needed.has(deviceId)) this.tellUncapturable(deviceId, why)
    return !why
  }

  private wantOnBus(chain: OkLiveChain, needed: ReadonlySet<string>, gates: Gates): ChainUnit[] {
    const { journal, where } = this.scope
    const { trackId } = chain
    const chosen: ChainUnit[] = []
    for (const [m, unit] of this.playing(chain).entries()) {
      const { deviceId } = unit
      const why = unit.plugin && needed.has(deviceId) && this.busWhy(chain, m)
      if (!why) continue
      if (!this.feedPlays(trackId)) {
        journal.decide(
          `${where(deviceId)}: not captured here (${why}): a track that feeds ${where(trackId)} has a device this Live doesn't play as the session has it`,
        )
        break
      }
      if (!this.accepts(unit, needed, gates)) continue
      const key = tapKey({ trackId, deviceId })
      if (this.busReasons.get(key) !== why)
        journal.event(`${where(deviceId)}: this Live captures it as it plays the song (${why})`)
      this.busReasons.set(key, why)
      chosen.push(unit)
    }
    return chosen
  }

  /** Why its sound can't be had from outside Live. */
  private busWhy(chain: OkLiveChain, m: number): string | undefined {
    const { ctx, hooks } = this.scope
    const { deviceId } = chain.units[m]!
    const checksum = ctx.client.doc.checksum()
    if (this.busInexacts.get(deviceId)?.checksum !== checksum) {
      this.busInexacts.set(deviceId, { checksum, why: this.busInexact(chain, m) })
    }
    const { why } = this.busInexacts.get(deviceId)!
    if (why) return why
    const lists = (list: 'can' | 'soon'): boolean =>
      peersListing(otherEditors(ctx), list, deviceId).length > 0
    const isMade = hooks.makes(deviceId) || lists('can') || lists('soon')
    return this.isUnmade(deviceId, isMade) ? UNMADE_WHY : undefined
  }

  private busInexact(chain: OkLiveChain, m: number): string | undefined {
    const { ctx, model } = this.scope
    const { doc } = ctx.client
    const [song] = model.liveRendersOf(doc, chain.trackId).clips
    const run: ChainPlugin[] = []
    for (const { deviceId } of chain.units.slice(0, m + 1).toReversed()) {
      const plugin = unitPluginOf(doc, deviceId, (rackId, path) => innerNameHere(ctx, rackId, path))
      if (!plugin) break
      if (!model.unitOff(doc, deviceId)) run.unshift(plugin)
    }
    if (!song?.along || run.length === 0) return undefined
    const exact = model.effectExactOf(
      doc,
      chain.trackId,
      run,
      song.clip,
      song.playback,
      model.songTimeOf(doc),
    )
    const lost = lostPlugin(doc, chain, song, run, exact)
    return exact.inexact[0]?.why ?? (lost && `what is drawn for ${lost.name} names no knob of it`)
  }

  private feedPlays(busId: string): boolean {
    const { ctx } = this.scope
    return busFeedTracks(ctx.client.doc, busId).every(({ id }) => {
      const chain = this.chains.get(id)?.chain
      return (
        chain?.kind !== 'ok' || isFrozen(ctx, id) || chain.units.every((unit) => this.plays(unit))
      )
    })
  }
}

function uncapturable(
  { className, pluginId }: ChainUnit,
  { taps, vst2 }: Gates,
): Refusal | undefined {
  if (className !== PLUGIN_CLASS) return 'format'
  if (!pluginId) return 'unknown'
  if (formatOf(pluginId) !== 'vst3' && !vst2) return 'vst2'
  return taps ? undefined : 'helper'
}
