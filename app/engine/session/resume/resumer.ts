// Brings the work that the person did in Live without the session into it. It reads the contents that
// the mirror doesn't hold, hands the sync client a base and the person's version to merge, and
// afterwards marks the point as merged, so that the same work is never merged twice. Nothing is
// submitted before that merge.
import { Doc, SONG_ID, isNativeEnvelope, messageOf, valuesEqual } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import type { Capture, Samples } from '../../capture/index.ts'
import { samePoint, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { sameStamp } from '../../live/index.ts'
import type { LaneRecord, Reconciler } from '../../reconcile/index.ts'
import {
  RETURN_GIVEN_UP,
  RETURN_STALLED_MS,
  agreedOf,
  carrierOf,
  checkWanted,
} from '../../return/index.ts'
import type {
  Abort,
  Conflicts,
  LiveSince,
  Me,
  ReturnRead,
  Returning,
  SkipSlot,
  WaitHandle,
} from '../../return/index.ts'
import { UNSEEN, isUnseen } from '../../watchdog/index.ts'
import {
  MIN_CONFIDENCE,
  ReplaceDeclined,
  lookFields,
  matchConfidence,
  sampleOf,
  untilConnected,
} from '../pairing/index.ts'
import type { PairedSet, Questions, ResumePlan } from '../pairing/index.ts'
import { pointAgreesNothing, pointLanes, watchOf } from '../store/index.ts'
import type {
  Persistence,
  ResumePoint,
  SetFileStamp,
  TakenPoint,
  WatchBaseline,
} from '../store/index.ts'
import { hasFormerClips, same } from './corrections.ts'
import type { MergeDocs } from './corrections.ts'
import { LastMoments, isOfSave } from './last-moments.ts'
import { noteMerged, untilMerged } from './merged-point.ts'
import { MirrorDocs, agreedBase, stillPending } from './mirror-docs.ts'
import { pairReopened, pairUndone } from './pair-reopened.ts'
import type { KnownDocs } from './pair-reopened.ts'
import { decidedIn, pointAsWritten, recordsAt } from './point-records.ts'
import { prepareMerge } from './prepare-merge.ts'
import type { MergeSources } from './prepare-merge.ts'
import { takesAcrossTime } from './takes-across-time.ts'
import { keepUnplaced } from './unplaced.ts'
import { keepFormer } from './unsaved-work.ts'

/** After so many tries Live's Set is converted in one go, however long that holds the event loop. */
const SLICED_TRIES = 2
const FROM = { latest: 'the running Set', set: 'the point the Set carries', saved: 'the last save' }

export interface LanesWait {
  /** Live is exactly the Set's file. */
  fileIsLive: boolean
  waiting(): void
  /** Tells the person, once Live has been silent for `stalledMs`. */
  stalled(): WaitHandle
  stalledMs: number
}

/** Live's arrangement automation, which the mirror doesn't hold. */
export interface ReturnLanes {
  /** "save": they can be read only from a newly saved Set. */
  read(point: ResumePoint, abort: Abort, how: LanesWait): Promise<boolean | 'save'>
  readSaved(abort: Abort): Promise<boolean>
  /** Gives the number of lanes that moved since the last read. */
  again(): Promise<number>
  put(base: Doc, mine: Doc, point: Doc): boolean
  asRead(): LaneRecord[] | null
  /** The return is over: merged with the lanes, or without them. */
  ended(merged: boolean): void
}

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

/** What was read from Live for one merge. */
interface Reads {
  read: ReturnRead
  lanes: ReturnLanes | undefined
  /** Of grooves and clips that were made while away. */
  files: Map<string, Json>
  takes: [docId: string, path: string][]
}

export class Resumer {
  /** A return has begun to read Live and has not merged yet. */
  returnUnmerged = false
  /** The agreed lanes of the point that was resumed from; undefined when none was. */
  resumedLanes: LaneRecord[] | 'unknown' | undefined
  /** The point of the last return, until the Set is paired. */
  resumed: ResumePoint | undefined
  lanes: ReturnLanes | undefined

  private readonly ctx: SyncContext
  private readonly options: ResumerOptions
  private runs = 0
  private replacedFile: SetFileStamp | undefined

  constructor(ctx: SyncContext, options: ResumerOptions) {
    this.ctx = ctx
    this.options = options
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
    const { client, ids, log } = this.ctx
    const { me, set, questions, workers } = this.options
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
      await untilConnected(this.ctx, questions)
      const mirror = new MirrorDocs(this.ctx)
      const confirmed = Doc.fromSnapshot(point.doc)
      const atPoint = { mirror: await mirror.atPoint(point, confirmed), point: confirmed }
      const last = new LastMoments(client, me, { ...plan, point }, atPoint)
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
      if (plan.sameLive) pairUndone(this.ctx.shadow, ids, known)
      else if (!(await this.pairByLikeness(plan, known))) return false
      if (known.former && !(await this.tellApart(plan, known.former, mirror, known.mirror)))
        return false

      this.returnUnmerged = true
      // A record that was decided just after a save may be dismissed before its point is written.
      const recorded = Object.entries(point.previews ?? {}).filter(
        ([id]) => records.has(id) || client.doc.has(id) || conflicts.wasDecided(id),
      )
      const played = { ...point, previews: Object.fromEntries(recorded) }
      const docsAtPoint = { doc: confirmed, former: known.former }
      const reads = await this.readLive({ ...plan, point: played }, docsAtPoint, abort)
      await untilConnected(this.ctx, questions)
      await set.clearNamedPoint(abort, plan.named)
      let mine: Doc | null = null
      for (let tries = 0; !mine; tries++) {
        await untilConnected(this.ctx, questions)
        await this.readAgain(reads, abort)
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

  /** Live holds what it held at that point, of which all was merged: what is done to its files next has them as base. */
  holds({ agreed }: ResumePoint): void {
    this.options.workers.returning.reset(agreedOf(agreed))
  }

  /** The session's version replaces what Live has just opened: the same file brings none of it later. */
  replaced(file: ResumePoint | SetFileStamp): void {
    const { shadow, ids } = this.ctx
    const { persistence, workers } = this.options
    const isSave = 'doc' in file
    workers.returning.reopened(agreedOf(isSave ? file.agreed : undefined))
    if (isSave) return
    persistence?.saves.take(file, {
      live: shadow.snapshot(),
      ids: ids.pairsInPieces(),
      unshared: [],
      previews: {},
      agreed: workers.returning.asFound(),
    })
    this.replacedFile = file
  }

  /** This file names no point. What its person does to it at home can be merged against what Live had at the start. */
  beganAs(file: SetFileStamp, atStart: Pick<TakenPoint, 'live' | 'ids'>): void {
    this.options.persistence?.saves.take(file, atStart)
  }

  /** What Live had before the session's lanes were written into it, which can be read only after the pairing. */
  lanesFound(lanes: LaneRecord[]): void {
    const { replacedFile: file } = this
    this.replacedFile = undefined
    if (file) this.options.persistence?.saves.toldLate(file, { lanes })
  }

  /** The person let the session's version replace the Set: they aren't asked about this file again. */
  async givenUp(file: SetFileStamp): Promise<void> {
    const { persistence } = this.options
    if (!persistence) return
    const consumed = { file, exact: false, at: this.ctx.clock.now() }
    const point = { ...persistence.point(), consumed }
    await persistence.saves.noteMerged(file, point).catch((error: unknown) => {
      this.ctx.log.warn("the person's answer about their Set couldn't be kept", {
        error: messageOf(error),
      })
    })
  }

  /** False when the Set is too unlike the point, and the person lets the session's version replace it. */
  private async pairByLikeness({ known, look }: ResumePlan, docs: KnownDocs): Promise<boolean> {
    const { shadow, ids, log } = this.ctx
    const { questions, canAsk } = this.options
    pairReopened(shadow, ids, docs)
    const confidence = known ? 1 : matchConfidence(docs.mirror, ids, shadow)
    if (confidence >= MIN_CONFIDENCE) return true
    log.warn("the reopened Set doesn't match its last save well enough to merge", { confidence })
    const detail = `the reopened Set pairs with ${Math.round(confidence * 100)}% of its last save's tracks, returns and scenes, and nothing says it is that save's Set`
    const { use, ask } = await questions.askReplace('poor', detail, look)
    if (!use) throw new ReplaceDeclined(ask)
    if (!canAsk) {
      const message =
        "This Set doesn't look like the one last saved with this session, so the session's version replaces it."
      this.ctx.problem({ nodeId: '', code: 'resume', message })
    }
    return false
  }

  /** False when nobody can tell what in the Set is new, and the person lets the session's version replace it. */
  private async tellApart(
    { look }: ResumePlan,
    former: Doc,
    mirror: MirrorDocs,
    base: Doc,
  ): Promise<boolean> {
    const mine = (await mirror.mine(base)) ?? mirror.mineAtOnce(base)
    if (!hasFormerClips({ base, mine }, former)) return true
    const detail =
      "the Set's file was saved between two changes that were merged: what of it is new can't be told"
    const { use, ask } = await this.options.questions.askReplace('unknown', detail, look)
    if (!use) throw new ReplaceDeclined(ask)
    if (look?.file) await this.givenUp(look.file)
    return false
  }

  private async readLive(
    plan: ResumePlan,
    docs: { doc: Doc; former: Doc | undefined },
    abort: Abort,
  ): Promise<Reads> {
    const confirmed = docs.doc
    const { shadow, ids } = this.ctx
    const { returning, capture, samples } = this.options.workers
    const { point } = plan
    const skip = this.options.leavesAlone?.() ?? (() => false)
    await this.readLanes(plan, abort)
    checkWanted(abort)
    returning.reset(agreedOf(pointAgreesNothing(point) ? undefined : point.agreed))
    const read = await returning.read({ ...point, ...docs }, abort, skip, liveSince(plan))
    const files = new Map<string, Json>()
    for (const { id } of shadow.children(SONG_ID, 'groove')) {
      const file = confirmed.has(ids.toDoc(id)) ? null : await capture.grooveFileOf(id, abort)
      if (file) files.set(ids.toDoc(id), file)
    }
    const takes = takesAcrossTime(this.ctx, confirmed)
    for (const [id, path] of takes) {
      checkWanted(abort)
      const file = await samples.nameOf(path)
      if (file) files.set(id, file)
    }
    checkWanted(abort)
    return { read, lanes: this.lanes, files, takes }
  }

  /** A failure ends the return: after a merge without them, Live's lanes would give way to the session's. */
  private async readLanes({ point, look }: ResumePlan, abort: Abort): Promise<void> {
    const { lanes, options } = this
    const { questions, stalledMs = RETURN_STALLED_MS } = options
    if (!lanes) return
    const how: LanesWait = {
      fileIsLive: look?.same === true,
      waiting: () => options.waiting(),
      stalled: () => questions.waitTold({ why: 'helper' }),
      stalledMs,
    }
    const outcome = await lanes.read(point, abort, how)
    if (outcome === 'save') await questions.lanesFromSave(lanes)
    else if (!outcome) throw new Error(RETURN_GIVEN_UP)
  }

  /** The files come last: a lane that moves later is still found by the automation's next cycle. */
  private async readAgain({ read, lanes }: Reads, abort: Abort): Promise<void> {
    const { log } = this.ctx
    const moved = await lanes?.again().catch((error: unknown) => {
      log.warn("return: Live's lanes couldn't be read again: the first read stands", {
        error: messageOf(error),
      })
    })
    if (moved) log.info('return: lanes read again just before the merge', { count: moved })
    const count = await read.again(abort)
    if (count > 0) log.info('return: files read again just before the merge', { count })
  }

  private merge(
    plan: ResumePlan,
    docs: MergeDocs,
    sources: Omit<MergeSources, 'read' | 'files' | 'putLanes'>,
    { read, lanes, files, takes }: Reads,
    ended: () => void,
  ): void {
    const { ctx } = this
    const { client, log } = ctx
    const { conflicts, capture, samples, reconciler } = this.options.workers
    const { base, mine } = docs
    const { point } = sources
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
      })
    } catch (error) {
      end.cancel()
      throw error
    }
    void end.merged.then(ended)
    const resumedLanes = (this.resumedLanes = pointLanes(point))
    const lanesRead = (withLanes && lanes?.asRead()) || resumedLanes
    this.returnUnmerged = false
    this.lanes?.ended(withLanes)
    read.settle()
    noteMerged(ctx, this.options, plan, end.merged, lanesRead, sources.previews)

    // A record that this merge has opened anew holds the edited version, which is still to be decided.
    const reopened = new Set(
      client.unconfirmedEdits().map((op) => op.op === 'set' && op.props.status === 'open' && op.id),
    )
    for (const id of edited) if (!reopened.has(id)) conflicts.keptByEdit(id)
    const former = [...sources.previews].filter(([id]) => reopened.has(id))
    if (!plan.sameLive) keepFormer(ctx, conflicts, point, former)
    keepUnplaced(ctx, docs, cutAway)
    const madeOf = (isOne: (node: DocNode) => boolean): string[] =>
      made.filter(isOne).map(({ id }) => id)
    // Any other is shared after the pairing, as it has no file in the session.
    for (const [id, path] of takes) if (files.has(id)) samples.share(id, path)
    capture.shareGroovesMade(madeOf(({ type, props }) => type === 'groove' && !props.file))
    const baselines = watchOf(point)
    // As the session began, the watchdog was yet to look at anything: what others have changed since is theirs.
    if (plan.via === 'saved' && !point.watch)
      for (const { id, props } of point.doc.nodes)
        if (!valuesEqual(props, docs.session.get(id)?.props)) baselines.set(id, UNSEEN)
    // Whoever has edited an object may also have changed in it what only the watchdog sees.
    for (const { id } of client.unconfirmedEdits())
      for (const one of [id, (mine.get(id) ?? base.get(id))?.parent ?? id])
        if (isUnseen(baselines.get(one))) baselines.delete(one)
    const mayBeEdited = ({ id }: DocNode): boolean => baselines.has(id) || !isUntouched(plan)
    this.options.returned?.({
      objects: point.doc.nodes.filter(mayBeEdited).map(({ id }) => id),
      baselines,
      at: point.at,
      made: madeOf(({ type }) => type === 'device' || type === 'clip'),
    })
    reconciler.markAll()
    reconciler.noteReturn()
    sources.last.tellLostEdits(reconciler)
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

/** The Set's file is as it was at the point. */
const isFileOfPoint = ({ point, look }: ResumePlan): boolean =>
  !!look?.file &&
  (point.file ? sameStamp(look.file, point.file) : !point.consumed && look.file.mtimeMs <= point.at)

/** Live is that file: nobody has worked in the Set since. */
const isUntouched = (plan: ResumePlan): boolean => plan.look?.same === true && isFileOfPoint(plan)

function liveSince(plan: ResumePlan): LiveSince {
  if (isUntouched(plan)) return plan.sameLive ? 'idle' : 'untouched'
  if (plan.sameLive) return 'running'
  return plan.look?.sameSounds && isFileOfPoint(plan) ? 'same-sounds' : 'restarted'
}

/** Lanes, and envelopes that only the automation helper can read. */
const isAutomation = (node: DocNode, doc: Doc): boolean =>
  node.type === 'lane' ||
  (node.type === 'envelope' &&
    isNativeEnvelope(doc.get(node.parent!)?.props.view, textProp(node, 'target') ?? ''))
