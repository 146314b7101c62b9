// Commands that Live can't take now and will take later.
import type { Cancel, Clock } from '@vantoro/core'
import { isViewer } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { increment, liveOf, removalOf, tracksOf } from '../lookups.ts'
import type { PlannedCommand } from '../planner/index.ts'
import { nodesServed } from '../run/batches.ts'
import { THAW_WINDOW_MS } from '../run/track-settling.ts'

export type RetryCode = 'recording' | 'untold' | 'busy' | 'stale' | 'frozen' | 'slot'

/** `slowMs`: the pace at which it goes on, once the tries are used up. */
const POLICY: Record<RetryCode, { ms: number; tries: number; slowMs?: number }> = {
  recording: { ms: 3000, tries: Infinity },
  // The new clip would cover one that the mirror hasn't heard of yet.
  untold: { ms: 700, tries: Infinity },
  busy: { ms: 1500, tries: 400, slowMs: 15_000 },
  // The tracks moved between the plan and the drag.
  stale: { ms: 400, tries: 5 },
  // The track was frozen between the plan and the command: the next plan thaws it.
  frozen: { ms: 400, tries: 2 },
  // Somebody filled a slot between the plan and the command: the clip may get past it another way.
  slot: { ms: 400, tries: 2 },
}

const UNTOLD_TRIES = 12

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids' | 'log'>

export class Retries {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet
  private readonly counts: Record<RetryCode, Map<string, number>> = {
    recording: new Map(),
    untold: new Map(),
    busy: new Map(),
    stale: new Map(),
    frozen: new Map(),
    slot: new Map(),
  }
  /** The nodes whose next try is timed, with the work that they were last planned from. */
  private readonly due: Record<RetryCode, Map<string, Work>> = {
    recording: new Map(),
    untold: new Map(),
    busy: new Map(),
    stale: new Map(),
    frozen: new Map(),
    slot: new Map(),
  }
  private readonly thawWaits = new Map<string, Work>()
  private cancelThawTimer: Cancel | undefined

  constructor(ctx: Context, clock: Clock, dirty: DirtySet) {
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
  }

  /** Has the command planned again later; false when its tries are used up, which the person is told. */
  retry(code: RetryCode, planned: PlannedCommand, work: Work): boolean {
    const { docId } = planned
    // Another command of the node may have had it planned again meanwhile, or has just been given up itself.
    if (code === 'frozen' && this.thawWaits.has(docId)) {
      for (const id of nodesServed(this.ctx.ids, planned)) this.thawWaits.set(id, work)
      return true
    }
    const { ms, tries: most, slowMs } = POLICY[code]
    const tries = increment(this.counts[code], docId)
    const isSlow = tries > most
    if (isSlow && slowMs === undefined) {
      this.reset(docId, code)
      if (code === 'frozen') this.waitForThaw(planned, work)
      return false
    }
    if (code === 'stale') {
      const fields = { node: docId, tries }
      this.ctx.log.info("a track's drag came too late for this Live's Set: planned again", fields)
    }
    if (planned.cmd.c === 'delete') this.noteRemoval(docId, work)
    const due = this.due[code]
    const served = [...nodesServed(this.ctx.ids, planned)]
    // A change of the node plans it again meanwhile: that must not start another row of tries.
    const nodes = served.filter((id) => !due.has(id))
    for (const id of served) due.set(id, work)
    if (nodes.length > 0) {
      this.clock.after((isSlow && slowMs) || ms, () => {
        if (code === 'stale') this.dirty.markEach(tracksOf(this.ctx.client.doc))
        for (const id of nodes) {
          const last = due.get(id)!
          due.delete(id)
          if (code !== 'stale') this.markAgain(id, last)
        }
        this.dirty.soon(0)
      })
    }
    return tries !== most + 1
  }

  /** A track was unfrozen, or may be again. */
  wakeThawed(): void {
    this.cancelThawTimer?.()
    this.cancelThawTimer = undefined
    for (const [id, work] of this.thawWaits) this.markAgain(id, work)
    if (this.thawWaits.size > 0) this.dirty.soon()
    this.thawWaits.clear()
  }

  reset(docId: string, ...codes: RetryCode[]): void {
    for (const code of codes) this.counts[code].delete(docId)
  }

  /** Live never reports the clip that is in the way: the new one is made over it. */
  cutUntold(docId: string): boolean {
    return (this.counts.untold.get(docId) ?? 0) >= UNTOLD_TRIES
  }

  /** The track was unfrozen too often lately, and stays frozen for now. */
  private waitForThaw(planned: PlannedCommand, work: Work): void {
    for (const id of nodesServed(this.ctx.ids, planned)) this.thawWaits.set(id, work)
    // From the last one on, so that none comes while its track still has to stay frozen.
    this.cancelThawTimer?.()
    this.cancelThawTimer = this.clock.after(THAW_WINDOW_MS, () => this.wakeThawed())
  }

  /** The person may have deleted the track to which the session had moved the object: nobody recorded it. */
  private noteRemoval(docId: string, { removed }: Work): void {
    const live = this.ctx.client.doc.has(docId) ? undefined : liveOf(this.ctx, docId)
    if (live && !removed.has(docId)) removed.set(docId, removalOf(this.ctx, live))
  }

  private markAgain(docId: string, work: Work): void {
    // A refused create makes the commands behind it fail as "missing": that must not stop the retry.
    if (this.ctx.client.doc.has(docId)) this.dirty.wake(docId)
    else if (work.removed.has(docId)) this.dirty.putBack(work, [docId])
    // What a viewer added was never in the document, and must still go.
    else if (isViewer(this.ctx)) this.dirty.mark(docId)
    else this.reset(docId, 'recording', 'untold', 'busy')
  }
}
