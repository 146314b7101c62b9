// Every lane that the helper inside Live announced, followed change by change. A change applies only to
// the version that it names; anything else means that the mirror has lost track.
import { valuesEqual } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import type { LaneUpdate } from '../../live/index.ts'
import { TOLD_MS } from '../../context/index.ts'
import { MALFORMED, keyOf, readItem } from './helper-protocol.ts'
import type { LaneItem, LaneName, LiveLane } from './helper-protocol.ts'

/** How a lane changed is kept until it is read, though Live or the app may be busy. */
const KEPT_MS = 5000
const MOST = 32

export interface MirrorHooks {
  clock: Clock
  log: Logger
  /** `lane` is what Live has now, if that is known, and `before` what it had. */
  changed(lane?: LiveLane, before?: LiveLane): void
  synced(): void
  lostTrack(why: string): void
}

/** What happens to a lane while it is being written. */
export interface LaneWatch {
  readonly versions: Map<number, LiveLane>
  /** It changed, and no notice was given. */
  deferred: boolean
}

/** The helper sends a whole list for every new clip, so most are replaced before anyone looks into them. */
class IdList {
  readonly ids: readonly string[]
  private set: ReadonlySet<string> | undefined

  constructor(ids: readonly string[] = []) {
    this.ids = ids
  }

  has(id: string): boolean {
    return (this.set ??= new Set(this.ids)).has(id)
  }
}

export class LaneMirror {
  /** A change replaces the record and its points: whoever holds one keeps that version. */
  readonly lanes = new Map<string, LiveLane>()
  /** Lanes that were announced in a form that can't be read. */
  readonly unreadable = new Map<string, LaneName>()
  /** An item of this announcement didn't even name its lane. */
  incomplete = false
  owners = new IdList()
  clips = new IdList()
  /** How long after its answer Live told of what the latest request had changed. */
  tellsAfterMs = 0

  private readonly hooks: MirrorHooks
  /** Since when an announcement of all lanes is under way; null once it is complete. */
  private awaitSince: number | null
  private readonly watches = new Map<string, LaneWatch>()
  private readonly waiters = new Set<(giveUp: boolean) => void>()

  constructor(hooks: MirrorHooks) {
    this.hooks = hooks
    this.awaitSince = hooks.clock.monotonic()
  }

  get synced(): boolean {
    return this.awaitSince === null
  }

  /** Infinite when no announcement is under way. */
  get announcementAgeMs(): number {
    return this.awaitSince === null ? Infinity : this.hooks.clock.monotonic() - this.awaitSince
  }

  /** Live has told of what it had carried out by then. */
  noteTold(answeredAt: number): void {
    this.tellsAfterMs = Math.min(this.hooks.clock.monotonic() - answeredAt, TOLD_MS)
  }

  expectAnnouncement(): void {
    this.awaitSince = this.hooks.clock.monotonic()
  }

  isListed({ clip, parent }: LaneName): boolean {
    return (clip ? this.clips : this.owners).has(parent)
  }

  fold({ owners, clips, items }: LaneUpdate): void {
    if (owners) this.replaceList('owners', owners)
    if (clips) this.replaceList('clips', clips)
    for (const item of items) {
      const read = readItem(item)
      if (read.k === 'unknown') {
        this.hooks.log.debug("arrangement automation: an item this app doesn't know", { k: item.k })
      }
      const mismatch = this.apply(read)
      // During an announcement the whole lanes are still to come.
      if (mismatch && this.synced) this.hooks.lostTrack(mismatch)
    }
    for (const wake of this.waiters) wake(false)
  }

  /** Records the lane's versions, and holds back notices of its changes, until `unwatch`. */
  watch(key: string): LaneWatch {
    const lane = this.lanes.get(key)
    const watch = { versions: new Map(lane ? [[lane.ver, lane]] : []), deferred: false }
    this.watches.set(key, watch)
    return watch
  }

  unwatch(key: string): void {
    this.watches.delete(key)
  }

  /** Whether the condition came true in time. It is checked after every message. */
  until(condition: () => boolean, timeoutMs: number): Promise<boolean> {
    if (condition()) return Promise.resolve(true)
    return new Promise((resolve) => {
      const wake = (giveUp: boolean): void => {
        const met = condition()
        if (!met && !giveUp) return
        cancel()
        this.waiters.delete(wake)
        resolve(met)
      }
      const cancel = this.hooks.clock.after(timeoutMs, () => wake(true))
      this.waiters.add(wake)
    })
  }

  stop(): void {
    for (const wake of this.waiters) wake(true)
    this.lanes.clear()
  }

  private replaceList(list: 'owners' | 'clips', ids: readonly string[]): void {
    const before = this[list]
    if (valuesEqual(before.ids, ids)) return
    this[list] = new IdList(ids)
    if (before.ids.length !== ids.length || ids.some((id) => !before.has(id))) this.hooks.changed()
  }

  /** A text says why the item doesn't fit what the mirror holds. */
  private apply(item: LaneItem): string | null {
    switch (item.k) {
      case 'full': {
        const loop = this.lanes.get(keyOf(item.lane))?.loop
        this.put({ ...item.lane, ...(loop !== undefined && { loop }) })
        break
      }
      case 'splice':
        return this.applySplice(item)
      case 'loop': {
        const { name, ver0, ver, loop } = item
        const lane = this.lanes.get(keyOf(name))
        if (lane?.ver !== ver0) {
          return `a loop of ${name.target} based on version ${ver0}, when this app has ${lane?.ver ?? 'none'}`
        }
        this.put({ ...lane, ver, loop })
        break
      }
      case 'gone': {
        const key = keyOf(item.name)
        const before = this.lanes.get(key)
        this.lanes.delete(key)
        this.noteChanged(key, undefined, before)
        break
      }
      case 'reset':
        this.lanes.clear()
        this.unreadable.clear()
        this.incomplete = false
        this.expectAnnouncement()
        break
      case 'synced':
        this.awaitSince = null
        this.hooks.synced()
        break
      case 'malformed':
        if (!item.name) this.incomplete = true
        else if (item.of === 'full' || !this.lanes.has(keyOf(item.name))) {
          this.lanes.delete(keyOf(item.name))
          this.unreadable.set(keyOf(item.name), item.name)
        }
        this.hooks.lostTrack(MALFORMED[item.of])
    }
    return null
  }

  private applySplice({
    lane: change,
    ver0,
    i0,
    del,
    total,
  }: LaneItem & { k: 'splice' }): string | null {
    const { target, ver } = change
    const lane = this.lanes.get(keyOf(change))
    if (!lane) {
      const isWhole = i0 === 0 && del === 0 && change.points.length === total
      if (!isWhole) return `a change of a lane this app has not seen (${target})`
      this.put(change)
      return null
    }
    if (lane.ver !== ver0 || i0 + del > lane.points.length) {
      return `a change of ${target} based on version ${ver0}, when this app has ${lane.ver}`
    }
    const points = lane.points.slice(0, i0).concat(change.points, lane.points.slice(i0 + del))
    if (points.length !== total) {
      return `a change of ${target} that leaves ${points.length} points, not ${total}`
    }
    this.put({ ...lane, ver, points })
    return null
  }

  private put(lane: LiveLane): void {
    const key = keyOf(lane)
    const before = this.lanes.get(key)
    const at = this.hooks.clock.monotonic()
    const told = before?.told ?? []
    const isRecent = (_: unknown, i: number): boolean => (told[i + 1]?.at ?? at) > at - KEPT_MS
    const now = { points: lane.points, at, since: told.at(-1)?.at ?? -Infinity }
    // A loop changes no points.
    const isSame = before?.points === lane.points
    lane.told = isSame ? told : [...told.filter(isRecent), now].slice(-MOST)
    this.lanes.set(key, lane)
    this.watches.get(key)?.versions.set(lane.ver, lane)
    this.noteChanged(key, lane, before)
  }

  private noteChanged(key: string, lane?: LiveLane, before?: LiveLane): void {
    this.unreadable.delete(key)
    const watch = this.watches.get(key)
    if (watch) watch.deferred = true
    else this.hooks.changed(lane, before)
  }
}
