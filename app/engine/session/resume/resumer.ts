// Brings the work that the person did in Live without the session into it. It reads the contents that
// the mirror doesn't hold, hands the sync client a base and the person's version to merge, and
// afterwards marks the point as merged, so that the same work is never merged twice. Nothing is
// submitted before that merge.
import { Doc, isNativeEnvelope } from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import type { Capture, Samples } from '../../capture/index.ts'
import { samePoint, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { LaneRecord, Reconciler } from '../../reconcile/index.ts'
import { carrierOf, checkWanted } from '../../return/index.ts'
import type { Conflicts, Me, Returning, SkipSlot } from '../../return/index.ts'
import { lookFields, sampleOf, untilConnected } from '../pairing/index.ts'
import type { PairedSet, Questions, ResumePlan } from '../pairing/index.ts'
import { pointLanes } from '../store/index.ts'
import type { Persistence, ResumePoint, WatchBaseline } from '../store/index.ts'
import { afterMerge } from './after-merge.ts'
import { same } from './corrections.ts'
import type { MergeDocs } from './corrections.ts'
import { LastMoments, isOfSave } from './last-moments.ts'
import { noteMerged, untilMerged } from './merged-point.ts'
import { MirrorDocs, agreedBase, stillPending } from './mirror-docs.ts'
import { pairWithPoint } from './pair-with-point.ts'
import { decidedIn, pointAsWritten, recordsAt } from './point-records.ts'
import { prepareMerge } from './prepare-merge.ts'
import type { MergeSources } from './prepare-merge.ts'
import { isUntouched, readAgain, readLive } from './read-live.ts'
import type { LiveReads, ReturnLanes } from './read-live.ts'
import { UnmergedFiles } from './unmerged-files.ts'

/** After so many tries Live's Set is converted in one go, however long that holds the event loop. */
const SLICED_TRIES = 2
const FROM = { latest: 'the running Set', set: 'the point the Set carries', saved: 'the last save' }

export interface ReturnSummary {
  /** Those of the point in which the person may have changed what no key carries. */
  objects: string[]
  baselines: Map<string, WatchBaseline>
  at: number
  /** Devices and clips that the person made while away. */
  made: string[]
}

export interface ResumerOptions {
  me: Me
  set: PairedSet
  questions: Questions
  /** False when nobody answers the questions. */
  canAsk: boolean
  stalledMs: number | undefined
  workers: {
    returning: Returning
    conflicts: Conflicts
    capture: Capture
    samples: Samples
    reconciler: Reconciler
  }
  persistence: Persistence | undefined
  waiting(): void
  /** Files that the folder ledger owes or has sent: the return leaves them to it. */
  leavesAlone?: () => SkipSlot
  returned?: (summary: ReturnSummary) => void
}

export class Resumer {
  /** A return has begun to read Live and has not merged yet. */
  returnUnmerged = false
  /** The agreed lanes of the point that was resumed from; undefined when none was. */
  resumedLanes: LaneRecord[] | 'unknown' | undefined
  /** The point of the last return, until the Set is paired. */
  resumed: ResumePoint | undefined
  lanes: ReturnLanes | undefined
  readonly files: UnmergedFiles

  private readonly ctx: SyncContext
  private readonly options: ResumerOptions
  private runs = 0

  constructor(ctx: SyncContext, options: ResumerOptions) {
    this.ctx = ctx
    this.options = options
    this.files = new UnmergedFiles(ctx, options)
  }

  /**
   * False when the person let the session's version replace a Set too unlike the point.
   * `helperFirst`: by Live id, what the script's helper first read of each device.
   */
  async resume(
    plan: ResumePlan,
    starting: boolean,
    helperFirst: Map<string, Props>,
  ): Promise<boolean> {
    const { ctx, options } = this
    const { client, ids, log } = ctx
    const { me, set, questions, workers } = options
    const { conflicts, returning } = workers
    const run = ++this.runs
    const abort = (): boolean => questions.gone || run !== this.runs
    if (starting && client.status !== 'synced') {
      throw new Error(
        'The connection to the session dropped while starting; nothing was changed. Start again.',
      )
    }
    const point = pointAsWritten(plan.point, me, client.doc, (id) => conflicts.localVersion(id))
    const records = recordsAt(point)
    const decided = decidedIn(records)
    if (decided.size > 0)
      log.info('resume: records decided here and not confirmed at the point', {
        count: decided.size,
      })
    const takeBack = (): void => {
      if (run === this.runs) conflicts.decidedAway([])
    }
    conflicts.decidedAway(decided)
    let isHandedOver = false
    try {
      await untilConnected(ctx, questions)
      // A line that breaks from here on leaves the client another one.
      const catchup = client.lastCatchup ?? []
      const mirror = new MirrorDocs(ctx)
      const confirmed = Doc.fromSnapshot(point.doc)
      const atPoint = { mirror: await mirror.atPoint(point, confirmed), point: confirmed }
      const last = new LastMoments(catchup, me, { ...plan, point }, atPoint)
      const pending = stillPending(point.pending, last.own)
      const base = agreedBase(atPoint.mirror, { ...point, pending }, last.shared)
      last.putOwn(base)
      checkWanted(abort)
      ids.clear()
      for (const [liveId, docId] of point.ids) ids.bind(liveId, docId)
      const known = {
        ...atPoint,
        session: client.confirmedDoc,
        ...last.forPairing(),
        isSave: isOfSave(point) || point.savedAgain === true,
        former: plan.former && (await mirror.former(plan.former)),
        samples: samplesAt(plan.former ?? point),
      }
      const asking = { ...options, files: this.files }
      if (!(await pairWithPoint(ctx, asking, plan, known, mirror))) return false

      this.returnUnmerged = true
      // A record that was decided just after a save may be dismissed before its point is written.
      const recorded = Object.entries(point.previews ?? {}).filter(
        ([id]) => records.has(id) || client.doc.has(id) || conflicts.wasDecided(id),
      )
      const played = { ...plan, point: { ...point, previews: Object.fromEntries(recorded) } }
      const docsAtPoint = { doc: confirmed, former: known.former }
      const reading = { ...options, lanes: this.lanes }
      const reads = await readLive(ctx, reading, played, docsAtPoint, abort)
      await untilConnected(ctx, questions)
      await set.clearNamedPoint(abort, plan.named)
      let mine: Doc | null = null
      for (let tries = 0; !mine; tries++) {
        await untilConnected(ctx, questions)
        await readAgain(reads, abort, log)
        mine = tries < SLICED_TRIES ? await mirror.mine(base) : mirror.mineAtOnce(base)
        checkWanted(abort)
        if (client.status !== 'synced') mine = null
      }

      // No wait from here on: what Live reported meanwhile would be neither merged nor shared.
      const docs = { base, mine, point: confirmed, session: client.confirmedDoc }
      const sources = {
        point,
        last,
        records,
        decided,
        helperFirst,
        recorded: new Set(recorded.map(([id]) => id)),
        previews: conflicts.previews(),
        restarted: !plan.sameLive,
        untouched: !plan.sameLive && point.file !== undefined && isUntouched(plan),
        keptKeys: returning.kept.keptKeys(),
        former: known.former,
      }
      this.merge(plan, docs, sources, reads, takeBack)
      isHandedOver = true
      this.resumed = plan.point
      return true
    } finally {
      if (!isHandedOver) takeBack()
    }
  }

  /** All that was done in another session of the song, since the two parted. */
  mergeSession(parted: Doc, now: Doc): void {
    this.ctx.client.mergeOffline(parted, now, { same, samePoint, carrier: carrierOf })
  }

  /** The pairing adopts the Set instead: a return that was cut short will never be merged. */
  abandon(): void {
    if (this.returnUnmerged) this.lanes?.ended(false)
    this.returnUnmerged = false
    this.resumedLanes = undefined
  }

  private merge(
    plan: ResumePlan,
    docs: MergeDocs,
    sources: Omit<MergeSources, 'read' | 'files' | 'putLanes'>,
    reads: LiveReads,
    ended: () => void,
  ): void {
    const { ctx } = this
    const { client, log } = ctx
    const { base, mine } = docs
    const { point } = sources
    const { read, lanes, files } = reads
    const putLanes: MergeSources['putLanes'] = (...all) => lanes?.put(...all) ?? false
    const { edited, withLanes } = prepareMerge(ctx, docs, { ...sources, read, files, putLanes })
    const made = mine.all().filter(({ id }) => !base.has(id))
    const ignore = (node: DocNode): boolean => isAutomation(node, base) || isAutomation(node, mine)

    const end = untilMerged(client)
    let cutAway: ReadonlySet<string>
    try {
      cutAway = client.mergeOffline(base, mine, {
        same,
        samePoint,
        carrier: carrierOf,
        ...(!withLanes && { ignore }),
        ...(sources.last.provenance && { provenance: sources.last.provenance }),
      })
    } catch (error) {
      end.cancel()
      throw error
    }
    void end.merged.then(ended)
    const resumedLanes = (this.resumedLanes = pointLanes(point))
    const lanesRead = (withLanes && lanes?.asRead()) || resumedLanes
    this.returnUnmerged = false
    lanes?.ended(withLanes)
    read.settle()
    noteMerged(ctx, this.options, plan, end.merged, lanesRead, sources.previews)

    afterMerge(ctx, this.options, { plan, docs, sources, reads, edited, made, cutAway })
    const { sameLive, via, named, rewrite, look } = plan
    log.info('resumed the session', {
      from: FROM[sameLive ? 'latest' : via],
      seq: point.seq,
      read: read.count,
      waitedMs: read.waitedMs,
      named,
      rewrite,
      ...lookFields(look),
    })
  }
}

function samplesAt({ live, ids }: ResumePoint): Map<string, string> {
  const docIds = new Map(ids)
  return new Map(
    live.nodes.flatMap((node) => {
      const sample = node.type === 'clip' && sampleOf(node)
      return sample ? [[docIds.get(node.id) ?? node.id, sample]] : []
    }),
  )
}

/** Lanes, and envelopes that only the automation helper can read. */
const isAutomation = (node: DocNode, doc: Doc): boolean =>
  node.type === 'lane' ||
  (node.type === 'envelope' &&
    isNativeEnvelope(doc.get(node.parent!)?.props.view, textProp(node, 'target') ?? ''))
