// The pass that drives the checks: it brings every unit's entry in line with the document, judges it,
// follows it in Live, publishes what changed and starts the next check.
import { existsSync } from 'node:fs'
import type { ContentWords } from '@vantoro/core'
import { conclusive, formatOf, moduleStamp } from '../../render/index.ts'
import type { ContentResult } from '../../render/index.ts'
import { resultKey } from './check-cache.ts'
import type { CheckCache } from './check-cache.ts'
import { CheckQueue } from './check-queue.ts'
import { Checker } from './checker.ts'
import { ContentEntry } from './entries.ts'
import { FolderWatches } from './folder-watches.ts'
import { entersLive } from './gate.ts'
import { Holds } from './holds.ts'
import { Judge } from './judge.ts'
import { KeptOut } from './kept-out.ts'
import { ContentNotices } from './notices.ts'
import type { ContentScope, WatchFolder } from './options.ts'
import { Summaries } from './summaries.ts'
import { soundOf, summaryOn, unitsOf } from './units.ts'
import type { ContentUnit } from './units.ts'
import { wordsOf } from './words.ts'

const STAMP_EVERY_MS = 5000
/** How long a plug-in that is neither installed nor in Live is left alone. */
const NOT_FOUND_MS = 60_000

export class Evaluation {
  readonly checker: Checker
  readonly queue: CheckQueue
  readonly keptOut: KeptOut
  readonly holds: Holds
  /** As last published. */
  words: ContentWords | undefined

  private readonly scope: ContentScope
  private readonly cache: CheckCache
  private readonly summaries: Summaries
  private readonly judge: Judge
  private readonly notices: ContentNotices
  private readonly watches: FolderWatches
  private readonly adopted = new Map<string, { sha: string; content: ContentResult }>()
  private readonly looking = new WeakSet<ContentEntry>()
  /** By plug-in id: the catalog's count of retries, and the time, when it wasn't found. */
  private readonly notFound = new Map<string, { retries: number; at: number }>()
  /** The state and status for which the planner was last told that the gate is open. */
  private readonly opened = new WeakMap<ContentEntry, string | undefined>()
  private viewKey = ''

  constructor(scope: ContentScope, cache: CheckCache, watch: WatchFolder | undefined) {
    this.scope = scope
    this.cache = cache
    this.summaries = new Summaries(scope)
    this.checker = new Checker(scope, cache, this.summaries)
    this.queue = new CheckQueue(scope, this.checker)
    this.judge = new Judge(scope)
    this.notices = new ContentNotices(scope)
    this.watches = new FolderWatches(scope, watch)
    this.keptOut = new KeptOut(scope)
    this.holds = new Holds(scope, this.keptOut)
  }

  adopt(id: string, sha: string, content: ContentResult): void {
    this.adopted.set(id, { sha, content })
  }

  reset(): void {
    for (const entry of this.scope.entries.all()) this.forget(entry)
  }

  stop(): void {
    this.watches.stop()
  }

  async pass(): Promise<void> {
    const { ctx, entries, sandbox, hooks, loop, tool } = this.scope
    if (sandbox?.key() === '') await sandbox.refreshKey()
    if (!loop.started) return

    const toolHere = tool() !== undefined
    const seen = new Set<ContentEntry>()
    let changed = false
    for (const unit of unitsOf(ctx.client.doc)) {
      const entry = this.refreshed(entries.asInLive(unit), toolHere)
      if (!entry) continue
      seen.add(entry)
      if (this.rejudge(entry, toolHere)) changed = true
    }
    for (const entry of entries.all().filter((known) => !seen.has(known))) {
      this.forget(entry)
      this.holds.dropped(entry)
      // Another state for it may be in the document, which the gate refused until now. Where the plug-in was only
      // looked for, in vain, nothing waits.
      if (entry.found !== null || entry.settled) hooks.allowed(entry.unit.nodeId)
      if (entry.lacking) changed = true
    }

    for (const entry of seen) {
      if (!loop.started || !entries.has(entry)) continue
      this.keptOut.follow(entry)
      await this.holds.keepHold(entry)
    }
    await this.holds.followCarried()
    if (!loop.started) return

    this.publishWords()
    if (changed) hooks.changed()
    this.publishView()
    this.queue.next()
  }

  /** The unit's entry, up to date; undefined when there is nothing to say about it on this computer. */
  private refreshed(unit: ContentUnit, toolHere: boolean): ContentEntry | undefined {
    const { ctx, entries, catalog } = this.scope
    const inLive = ctx.status.ready && entries.inLive(unit)
    let entry = entries.get(unit.id)
    if (!entry && !inLive && (!toolHere || this.isKnownAbsent(unit))) return undefined
    entry ??= this.newEntry(unit)

    if (entry.unit.pluginId !== unit.pluginId) Object.assign(entry, { found: undefined, stamp: '' })
    if (entry.sound !== soundOf(unit))
      Object.assign(entry, {
        since: ctx.clock.monotonic(),
        result: undefined,
        force: false,
        notBefore: 0,
      })
    entry.unit = unit
    entries.rememberOwn(unit)

    if (toolHere && entry.found === null && entry.lookedAt !== catalog().retries)
      entry.found = undefined
    if (toolHere && entry.found === undefined) void this.find(entry)
    this.restamp(entry)
    this.refreshResult(entry)
    return inLive || entry.found !== null ? entry : undefined
  }

  private newEntry(unit: ContentUnit): ContentEntry {
    const { ctx, entries } = this.scope
    const entry = new ContentEntry(unit, ctx.clock.monotonic())
    if (unit.place && entries.here(unit)?.held) {
      // It counts as lacking until it is judged.
      entry.settled = 'different'
      entry.awaited = ctx.clock.monotonic()
    }
    entries.add(entry)
    return entry
  }

  /** Without this its entry would come and go, and the presence with it, at every heartbeat. */
  private isKnownAbsent({ pluginId }: ContentUnit): boolean {
    const { ctx, catalog } = this.scope
    const lookup = this.notFound.get(pluginId)
    return lookup?.retries === catalog().retries && ctx.clock.monotonic() - lookup.at < NOT_FOUND_MS
  }

  private async find(entry: ContentEntry): Promise<void> {
    const { ctx, catalog, loop } = this.scope
    const { pluginId, name } = entry.unit
    if (this.looking.has(entry)) return
    this.looking.add(entry)
    const retries = (entry.lookedAt = catalog().retries)
    const wanted = { format: formatOf(pluginId), id: pluginId.replace(/^VST[23]:/, ''), name }
    const found = await catalog()
      .resolve(wanted)
      .catch(() => null)
    if (!found) this.notFound.set(pluginId, { retries, at: ctx.clock.monotonic() })
    if (entry.unit.pluginId === pluginId) entry.found = found
    this.looking.delete(entry)
    loop.schedule(0)
  }

  private restamp(entry: ContentEntry): void {
    const now = this.scope.ctx.clock.monotonic()
    if (!entry.found || (entry.stamp && now - entry.stampAt < STAMP_EVERY_MS)) return
    const stamp = moduleStamp(entry.found.module)
    if (stamp !== entry.stamp) entry.result = undefined
    entry.stamp = stamp
    entry.stampAt = now
  }

  /** Drops a result that no longer counts, and takes one that was handed in or cached. */
  private refreshResult(entry: ContentEntry): void {
    const { entries } = this.scope
    const { id, unit, found, stamp, sha, sound } = entry
    if (entry.result && !entry.result.sandboxFailed && !entries.fits(unit, entry.result))
      entry.result = undefined
    if (!found || !stamp) return

    const adopted = this.adopted.get(id)
    if (!entry.result && adopted?.sha === sha) {
      this.adopted.delete(id)
      this.checker.keep({ entry, unit, found, stamp }, { content: adopted.content })
    }
    const cached =
      entry.result || entry.force ? undefined : this.cache.get(resultKey(found, stamp, sound))
    if (cached && entries.fits(unit, cached) && librariesExist(cached.content))
      entry.result = cached

    const content = entry.current?.content
    if (!content || !entries.isAuthor(unit) || this.summaries.isWritten(entry)) return
    if (conclusive(content) && content.refused.length === 0)
      void this.summaries.share(entry, content)
  }

  /** Whether its status changed. */
  private rejudge(entry: ContentEntry, toolHere: boolean): boolean {
    const { status, lacking, id, sha } = entry
    this.judge.judge(entry, toolHere)
    if (entry.status !== 'checking') {
      if (entry.lacking) this.watches.watchAbsent(entry)
      else this.watches.unwatch(entry)
    }

    // Also under an unchanged status: the gate refused a new state until this pass saw it.
    const open = entersLive(this.scope, id, sha) ? `${sha}|${entry.status}` : undefined
    if (open && open !== this.opened.get(entry)) this.scope.hooks.allowed(entry.unit.nodeId)
    this.opened.set(entry, open)

    this.notices.tell(entry, lacking)
    return entry.status !== status || entry.lacking !== lacking
  }

  private forget(entry: ContentEntry): void {
    this.scope.entries.delete(entry)
    this.watches.unwatch(entry)
    this.summaries.forget(entry.id)
  }

  private publishWords(): void {
    const words = wordsOf(this.scope.entries.all())
    if (JSON.stringify(words) === JSON.stringify(this.words)) return
    this.words = words
    this.scope.hooks.advertise()
  }

  private publishView(): void {
    const { ctx, entries, hooks } = this.scope
    const key = JSON.stringify([
      entries
        .all()
        .map(({ id, status, verdict, unit }) => [
          id,
          status,
          verdict?.libs.map((library) => library.status),
          summaryOn(unit)?.state,
        ]),
      ctx.client.peers.map(({ name, focus }) => [name, focus?.content?.s]),
    ])
    if (key === this.viewKey) return
    this.viewKey = key
    hooks.view?.()
  }
}

const librariesExist = (content: ContentResult | undefined): boolean =>
  content?.libs.every(({ present, root }) => present === 0 || existsSync(root)) ?? true
