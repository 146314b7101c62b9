// Routings whose target Live doesn't offer yet: those of devices are tried again, and those of tracks
// are told only when they stay so.
import { canonicalJson } from '@vantoro/core'
import type { Clock, DocNode, Json, Props } from '@vantoro/core'
import { KeyedTimers, isRouteKey, sameValue, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { WAKE_DELAY_MS } from '../dirty-set.ts'
import type { DirtySet } from '../dirty-set.ts'
import { devicesOf, liveOf } from '../lookups.ts'

const ROUTE_SAY_MS = 20_000
const ROUTE_SAY_TRIES = 30
const ROUTE_WAKES = 50
const ROUTE_AGAIN_TRIES = 3

const routesOf = (props: Props): [key: string, value: Json][] =>
  Object.entries(props).filter(([key]) => isRouteKey(key))

/** By device: how often its present routing was tried. Another routing starts anew. */
class RoutingTries {
  private readonly limit: number
  private readonly tries = new Map<string, { routes: string; count: number }>()

  constructor(limit: number) {
    this.limit = limit
  }

  spend(device: DocNode): boolean {
    const routes = canonicalJson(Object.fromEntries(routesOf(device.props)))
    const last = this.tries.get(device.id)
    const count = last?.routes === routes ? last.count + 1 : 1
    this.tries.set(device.id, { routes, count })
    return count <= this.limit
  }

  reset(docId: string): void {
    this.tries.delete(docId)
  }
}

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids'>

export class RoutingWaits {
  private readonly ctx: Context
  private readonly dirty: DirtySet
  private readonly idle: () => boolean
  private readonly sayMs: number
  private readonly wakes = new RoutingTries(ROUTE_WAKES)
  private readonly repeats = new RoutingTries(ROUTE_AGAIN_TRIES)
  /** Every track whose routing isn't told yet has a timer. */
  private readonly looks: KeyedTimers
  /** Tracks that were planned a last time: when that fails too, it is told. */
  private readonly due = new Set<string>()

  constructor(
    ctx: Context,
    clock: Clock,
    dirty: DirtySet,
    idle: () => boolean,
    sayMs = ROUTE_SAY_MS,
  ) {
    this.ctx = ctx
    this.dirty = dirty
    this.idle = idle
    this.sayMs = sayMs
    this.looks = new KeyedTimers(clock)
  }

  /** Tracks came, went or moved, and a device names its source by a track's name or place. */
  wakeRoutes(): void {
    for (const device of devicesOf(this.ctx.client.doc)) {
      const live = liveOf(this.ctx, device.id)
      if (!live) continue
      const wanted = routesOf(
        this.ctx.ids.props('device', Object.fromEntries(routesOf(device.props)), 'toLive'),
      )
      const differs = wanted.some(
        ([key, value]) => value !== null && value !== -1 && !sameValue(value, live.props[key], key),
      )
      if (differs && this.wakes.spend(device)) this.replan(device.id)
    }
  }

  /** Live answered a command of the device; `pending` when it couldn't make a routing yet. */
  routeAgain(device: DocNode, pending: boolean): void {
    if (!pending) this.repeats.reset(device.id)
    else if (this.repeats.spend(device)) this.replan(device.id)
  }

  /** Live couldn't make the track's routing yet; true when it is time to tell. */
  routeLater(docId: string): boolean {
    if (this.due.delete(docId)) {
      this.looks.cancel(docId)
      return true
    }
    if (!this.looks.has(docId)) this.lookLater(docId, 0)
    return false
  }

  private lookLater(docId: string, putOff: number): void {
    this.looks.set(docId, this.sayMs, () => {
      const track = this.ctx.client.doc.get(docId)
      if (this.due.delete(docId) || !track) return
      const unsettled = !this.idle() || this.groupElsewhere(track)
      if (!unsettled || putOff >= ROUTE_SAY_TRIES) {
        this.due.add(docId)
        this.dirty.mark(docId)
        this.dirty.soon()
      }
      this.lookLater(docId, putOff + 1)
    })
  }

  private groupElsewhere(track: DocNode): boolean {
    const group = this.ctx.client.doc.get(textProp(track, 'group') ?? '')
    const wanted = group?.type === 'track' ? this.ctx.ids.toLive(group.id) : undefined
    return wanted !== textProp(liveOf(this.ctx, track.id), 'group')
  }

  private replan(docId: string): void {
    this.dirty.mark(docId)
    this.dirty.soon(WAKE_DELAY_MS)
  }
}
