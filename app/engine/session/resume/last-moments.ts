// What was done just before the app closed, and did Live get it? The last resume point is from some moments earlier.
// The session knows what came after it, and Live shows what of that had arrived: it is nobody's new work.
import { createOpOf, pointsOf, provenanceOf, stepsAt, timeMovedSince } from '@vantoro/core'
import type { BatchRecord, Doc, DocOp, Point } from '@vantoro/core'
import { samePoints } from '../../context/index.ts'
import type { Reconciler } from '../../reconcile/index.ts'
import { resumeKeyOf } from '../../return/index.ts'
import type { Me } from '../../return/index.ts'
import type { ResumePlan } from '../pairing/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { FILE_CLASSES, putValue, same } from './corrections.ts'
import type { MergeDocs } from './corrections.ts'
import type { KnownDocs } from './pair-reopened.ts'

/** Longer than from one point to the next. */
const LAST_MOMENTS_MS = 5000

type Plan = Pick<ResumePlan, 'point' | 'sameLive'>
type DocsAtPoint = Pick<KnownDocs, 'mirror' | 'point'>

/** Whoever comes back to it has opened a saved Set. */
export const isOfSave = ({ file, consumed }: ResumePoint): boolean =>
  (file ?? consumed) !== undefined

const opsOf = (batches: readonly BatchRecord[]): DocOp[] => batches.flatMap(({ ops }) => ops)

const idsOf = (kind: DocOp['op'], ops: Iterable<DocOp>): Set<string> =>
  new Set([...ops].flatMap(({ op, id }) => (op === kind ? id : [])))

/**
 * Made once for a return. Of all that the session took since the point (`missed`), the app may have given the first part
 * to Live before it closed (`given`). `own` is what of that this person did: if Live has run on, it had all of it. What
 * `arrived` is told by Live as it is now.
 */
export class LastMoments {
  readonly own: ReadonlySet<DocOp>
  /** Who wrote what, where this person worked on another computer that has this one's id: that was in no Live here. */
  readonly provenance: ReturnType<typeof provenanceOf> | undefined
  /** The confirmed document at the point, with what is `own` of the things that Live had by then. */
  readonly shared: Doc
  private readonly missed: readonly BatchRecord[]
  private readonly given: readonly BatchRecord[]
  private readonly me: Me
  private readonly plan: Plan
  private readonly docs: DocsAtPoint

  /** `catchup`: what the session sent as the app came back. */
  constructor(catchup: readonly BatchRecord[], me: Me, plan: Plan, docs: DocsAtPoint) {
    this.me = me
    this.plan = plan
    this.docs = docs
    const { point, sameLive } = plan
    // Nothing later is in a saved Set than its point has.
    const isNext = !isOfSave(point) && catchup[0]?.seq === point.seq + 1
    const missed = (this.missed = isNext ? catchup : [])
    const end = point.last?.end
    const isLast = ({ seq, at }: BatchRecord): boolean =>
      end === undefined ? at <= missed[0]!.at + LAST_MOMENTS_MS : seq <= end
    // With nothing left to send, later ones are from a computer that was set up from this one. Another session's point
    // has no number here, nor has its end.
    const isElsewhere = (batch: BatchRecord): boolean =>
      point.last?.sent === true && point.seq >= 0 && !isLast(batch) && this.isOwn(batch)
    if (catchup.some(isElsewhere))
      this.provenance = provenanceOf(catchup, (one) => this.isOwn(one) && !isElsewhere(one))
    this.given = missed.filter((one) => isLast(one) || (this.isOwn(one) && !isElsewhere(one)))
    this.own = new Set(opsOf(this.given.filter(this.isOwn)))
    this.shared = docs.point.clone()
    for (const op of this.own)
      if (docs.mirror.has(op.id) && (sameLive || op.op === 'create')) this.shared.apply(op)
  }

  private readonly isOwn = ({ actor }: BatchRecord): boolean =>
    actor.peer !== undefined && actor.peer === this.me.peer

  /** By which the objects of a Set that was opened again are recognised. */
  forPairing(): Pick<KnownDocs, 'between' | 'made' | 'deleted' | 'later' | 'soon'> {
    const { given } = this
    const { point, sameLive } = this.plan
    const later = new Set(this.missed).difference(new Set(given))
    return {
      between: sameLive ? [] : this.clipsMoved(),
      made: idsOf('create', this.own),
      deleted: idsOf('delete', opsOf(given)),
      // Of an app that was killed, nobody knows how long it had gone on.
      later: idsOf('create', point.last?.end === undefined ? [] : opsOf([...later])),
      soon: sameLive ? undefined : this.soonAfter(),
    }
  }

  private clipsMoved(): Doc[] {
    const doc = this.docs.point.clone()
    const isPlaced = (op: DocOp): boolean =>
      'props' in op && 'start' in op.props && doc.get(op.id)?.type === 'clip'
    return this.given.flatMap(({ ops }) => {
      for (const op of ops) doc.apply(op)
      return ops.some(isPlaced) ? doc.clone() : []
    })
  }

  private soonAfter(): Doc | undefined {
    const { mirror, point } = this.docs
    const ops = opsOf(this.given)
    // Lanes aren't paired, and what Live had told of is known by that.
    const isLate = (id: string): boolean => !mirror.has(id) && point.get(id)?.type !== 'lane'
    const outdated = Object.entries(this.plan.point.outdated ?? {}).filter(([id]) => isLate(id))
    if (outdated.length === 0 && !ops.some(({ op }) => op === 'create')) return undefined
    const doc = point.clone()
    for (const [id, props] of outdated)
      for (const [key, value] of Object.entries(props)) putValue(doc, id, key, value)
    for (const op of ops) if (op.op !== 'delete') doc.apply(op)
    return doc
  }

  /**
   * The person's own was in Live, whatever they did to it there since. Only what Live had at the point gets it: the rest
   * of the document it may never have had.
   */
  putOwn(base: Doc): void {
    for (const op of this.plan.sameLive ? this.own : []) {
      const node = base.get(op.id)
      if (!node || op.op === 'create') continue
      if (op.op !== 'set') base.apply(op)
      else
        for (const [key, value] of Object.entries(op.props)) {
          const isFile = FILE_CLASSES.has(resumeKeyOf(node.type, key).class)
          if (key in node.props && !isFile) putValue(base, op.id, key, value)
        }
    }
  }

  /** What may have come into Live. To be asked before anything else is put into the documents. */
  arrived(docs: MergeDocs): DocOp[] {
    return opsOf(this.given.filter((batch) => this.isOwn(batch) || hasArrived(batch.ops, docs)))
  }

  /**
   * Has both documents delete and move what others did in Live. Gives the confirmed document at the point with all that
   * Live shows of `arrived`.
   */
  putArrived({ base, mine, point }: MergeDocs, arrived: readonly DocOp[]): Doc {
    if (arrived.length === 0) return point
    const sent = point.clone()
    for (const op of arrived) {
      if (this.plan.sameLive && this.own.has(op)) {
        sent.apply(op)
        continue
      }
      const now = mine.get(op.id)
      if (op.op === 'delete') {
        if (now) continue
        base.apply(op)
      } else if (op.op === 'create' && !now) continue
      if (op.op === 'move' && now?.parent === op.parent && base.get(op.id)?.parent !== op.parent)
        for (const doc of [base, mine]) doc.apply(op)
      if (op.op !== 'set' || !now) sent.apply(op)
      else {
        // Of all the values that a fader was moved through, Live may have got any as the last one.
        const reached = sent.get(op.id)?.props ?? {}
        for (const [key, value] of Object.entries(op.props))
          if (!same(now.props[key], reached[key], key)) putValue(sent, op.id, key, value)
      }
    }
    return sent
  }

  /** The same for lanes, which come into the documents after everything else. */
  putLanes({ base, mine, point }: MergeDocs, arrived: readonly DocOp[]): void {
    const take = (id: string, points: Point[]): void => {
      const now = mine.get(id)
      if (now?.type !== 'lane' || !samePoints(pointsOf(now), points)) return
      base.apply({ op: 'delete', id })
      base.apply(createOpOf(now))
    }
    for (const node of point.all()) if (node.type === 'lane') take(node.id, pointsOf(node))
    for (const [id, { points }] of Object.entries(this.plan.point.outdated ?? {}))
      if (points) take(id, points as Point[])
    if (arrived.length === 0) return
    const sent = point.clone()
    for (const op of arrived) {
      sent.apply(op)
      const node = sent.get(op.id)
      if (node) take(node.id, pointsOf(node))
    }
  }

  /** What the person did then, others may have deleted unseen. */
  tellLostEdits(reconciler: Reconciler): void {
    const { missed } = this
    const last = missed.findLast(this.isOwn)
    if (!last) return
    const session = this.docs.point.clone()
    for (const batch of missed) {
      if (batch.at > last.at + LAST_MOMENTS_MS) break
      const results = batch.ops.map((op) => session.apply(op))
      const committed = results.flatMap((one) => (one.status === 'applied' ? one.changes : []))
      reconciler.noteMissed({ committed, batch }, this.isOwn(batch) ? session : undefined)
    }
  }
}

/** When nothing is there of the clips that somebody made or moved at once, Live never got any of that. */
function hasArrived(ops: readonly DocOp[], docs: MergeDocs): boolean {
  const { mine } = docs
  const made = ops.flatMap((op) =>
    op.op === 'create' && op.type === 'clip' ? mine.has(op.id) : [],
  )
  const moved = ops.flatMap((op) => {
    const clip = op.op === 'set' && 'start' in op.props && mine.get(op.id)
    return clip && clip.type === 'clip' ? same(clip.props.start, op.props.start, 'start') : []
  })
  // The person may have gone on with a single one.
  const isWhole = made.length > 0 || moved.length > 1
  if (!isWhole) return true
  return [...made, ...moved].includes(true) && !(moved.length > 1 && isOtherTime(ops, docs))
}

/** Behind time that the person has inserted, clips stand as if others had inserted as much elsewhere, or dragged them. */
function isOtherTime(ops: readonly DocOp[], { base, mine }: MergeDocs): boolean {
  const own = timeMovedSince(base, mine)
  if (!own) return false
  const after = base.clone()
  for (const op of ops) after.apply(op)
  const theirs = timeMovedSince(base, after)
  if (theirs) return theirs.steps.some((step) => stepsAt(step, own).length === 0)
  return ops.every((op) => {
    const [before, now] = [base, mine].map((doc) => doc.get(op.id)?.props.start)
    const isThere = op.op === 'set' && 'start' in op.props && same(op.props.start, now, 'start')
    return !isThere || same(own.placeOf(Number(before)), now, 'start')
  })
}
