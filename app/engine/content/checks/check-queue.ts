// Which unit is checked next. One check runs at a time, and no pass waits for it. A state that is yet to be
// fetched holds up nobody: its author may never have sent it.
import { messageOf } from '@vantoro/core'
import type { Checker } from './checker.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'

const SHORTEST_WAIT_MS = 50
/** After a check that couldn't begin, as when its state can't be had. */
const RETRY_MS = 30_000

/** Of a state that is on its way here, or has arrived at the path. */
interface Fetch {
  sound: string
  path?: string
}

export class CheckQueue {
  private readonly scope: ContentScope
  private readonly checker: Checker
  private working: ContentEntry | undefined
  /**
   * In every other check, so that a friend's next sound doesn't wait for all those of a song that one has just joined.
   * In the others the one that waits longest comes first: whoever browses sounds without end holds up nobody.
   */
  private latestFirst = true
  private readonly fetches = new WeakMap<ContentEntry, Fetch>()

  constructor(scope: ContentScope, checker: Checker) {
    this.scope = scope
    this.checker = checker
  }

  next(): void {
    const { ctx, entries, loop, tool } = this.scope
    if (this.working || !loop.started || tool() === undefined) return
    const now = ctx.clock.monotonic()
    const waits = entries
      .all()
      .filter((entry) => entry.found && entry.stamp && !this.isFetching(entry))
      .map((entry) => ({ entry, ms: this.dueAt(entry) - now }))
    const due = waits
      .filter(({ ms }) => ms <= 0)
      .map(({ entry }) => entry)
      .sort((a, b) => (this.latestFirst ? b.since - a.since : a.since - b.since))
    const winner = due.find(({ unit }) => entries.inLive(unit)) ?? due[0]
    if (winner) {
      const state = this.scope.samples.cachedPath(winner.unit.state) ?? this.fetchOf(winner)?.path
      if (state !== undefined) return void this.check(winner, state)
      void this.fetch(winner)
      return this.next()
    }
    const shortest = Math.min(...waits.map(({ ms }) => ms))
    if (shortest < Infinity) loop.schedule(Math.max(SHORTEST_WAIT_MS, shortest))
  }

  /** Where the entry stands in the queue, for a diagnosis. */
  describe(entry: ContentEntry): string {
    const { ctx, loop, tool } = this.scope
    const { working } = this
    if (!loop.started) return 'the service is stopped'
    if (tool() === undefined) return 'no render program here: never checked'
    if (entry.found === undefined) return "waiting for the catalog to find the plug-in's file"
    if (entry.found === null) return "never checked: the plug-in's file isn't found here"
    if (!entry.stamp) return "waiting to look at the plug-in's file"
    if (working === entry || this.isFetching(entry)) return 'being checked now'

    const ms = this.dueAt(entry) - ctx.clock.monotonic()
    if (ms === Infinity)
      return 'checked: nothing due (a change of the state, the plug-in or its folders, or Check again, checks it again)'
    const settling =
      !entry.current && !entry.undecided
        ? ' (a changed state is checked once it has stayed as it is)'
        : ''
    const due = ms > 0 ? `due in ${Math.ceil(ms / 1000)} s${settling}` : 'due now'
    if (!working) return due
    const { at = ctx.clock.now() } = working.lastRun ?? {}
    const seconds = Math.round((ctx.clock.now() - at) / 1000)
    return `${due}; another device is being checked (${working.unit.name}, ${seconds} s so far)`
  }

  private dueAt(entry: ContentEntry): number {
    if (entry.force) return 0
    const unchecked = entry.status === 'checking' && !entry.current
    if (!unchecked) return Math.max(entry.notBefore, entry.due || Infinity)
    const atOnce = entry.undecided || this.isQuick(entry)
    return Math.max(entry.notBefore, atOnce ? 0 : entry.since + this.scope.settings.settleMs)
  }

  /** Another peer's change waits for its check, which is short for a plug-in that needs nothing besides its state. */
  private isQuick(entry: ContentEntry): boolean {
    const { entries } = this.scope
    return entries.isForeign(entry.unit) && entries.isLight(entry)
  }

  private fetchOf(entry: ContentEntry): Fetch | undefined {
    const fetch = this.fetches.get(entry)
    return fetch?.sound === entry.sound ? fetch : undefined
  }

  private isFetching(entry: ContentEntry): boolean {
    const fetch = this.fetchOf(entry)
    return fetch !== undefined && fetch.path === undefined
  }

  private async fetch(entry: ContentEntry): Promise<void> {
    const { ctx, loop } = this.scope
    const fetch: Fetch = { sound: entry.sound }
    this.fetches.set(entry, fetch)
    const path = await this.checker.fetchState(entry)
    if (this.fetches.get(entry) !== fetch) return
    if (path !== undefined) fetch.path = path
    else {
      this.fetches.delete(entry)
      if (entry.sound === fetch.sound) {
        entry.force = false
        entry.notBefore = ctx.clock.monotonic() + RETRY_MS
      }
    }
    loop.schedule(0)
  }

  private async check(entry: ContentEntry, state: string): Promise<void> {
    const { ctx, loop } = this.scope
    const { sound } = entry
    this.working = entry
    this.latestFirst = !this.latestFirst
    this.fetches.delete(entry)
    const began = await this.checker.check(entry, state).catch((error: unknown) => {
      ctx.log.warn("a plug-in's content could not be checked", {
        device: entry.id,
        error: messageOf(error),
      })
      return false
    })
    entry.notBefore = began || entry.sound !== sound ? 0 : ctx.clock.monotonic() + RETRY_MS
    this.working = undefined
    loop.schedule(0)
  }
}
