// The accepted operations, tried on a copy of the session: what it would refuse becomes a conflict that
// the person decides.
import { claimedKeys, lastOne, tracksKeepingKind } from '../document/index.ts'
import type { DeleteOp, Doc, DocOp } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { deleteClash } from './conflict-drafts.ts'
import type { Clash } from './conflict-drafts.ts'
import type { MergeState } from './merge-state.ts'
import { automatedBy, placeAsMine, placedInGone, sceneOf } from './places.ts'
import { NODE_KEY } from './provenance.ts'
import { inverseOps, nodesOf, recreateOps } from './recreate.ts'
import { reorders } from './reorders.ts'
import { clipsInSlotOrder, inSlotOrder } from './slot-order.ts'

/** Why an operation is refused, with what would have to be deleted first. */
type Objection = Pick<Clash, 'mine' | 'other' | 'reason'>

/** What others need is made before anything moves. */
const STRUCTURAL: ReadonlySet<NodeType> = new Set([
  'track',
  'return',
  'scene',
  'device',
  'take',
  'groove',
])

/** The operations that the session takes, in the order in which it takes them. */
export function dryRun(merge: MergeState): DocOp[] {
  const run = new DryRun(merge)
  run.tryAll()
  run.settleDrafts()
  reorders(merge, run.trial)
  return run.kept
}

class DryRun {
  readonly trial: Doc
  readonly kept: DocOp[] = []
  private readonly merge: MergeState
  /** New nodes that the session doesn't take, with the one whose conflict they belong to. */
  private readonly refused = new Map<string, string>()
  /** Tracks that the person flattened and that got others' clips meanwhile: all of that is one decision. */
  private readonly flattened: ReadonlySet<string>
  /** What the person deleted in them. */
  private readonly keptInside: DeleteOp[]

  constructor(merge: MergeState) {
    this.merge = merge
    this.trial = merge.current.clone()
    this.flattened = tracksKeepingKind(this.trial, [...merge.deletes, ...merge.updates])
    this.keptInside = merge.deletes.filter((op) => this.isInFlattened(op))
    for (const draft of Array.from(merge.drafts.all()))
      if (draft.kind === 'delete' && this.flattened.has(this.trial.get(draft.target)?.parent ?? ''))
        merge.drafts.drop(draft)
  }

  tryAll(): void {
    const { deletes, lateDeletes, creates, updates, splices } = this.merge
    // A Set's last scene or track can go once the person's new ones are there.
    const isLast = (op: DeleteOp): boolean => lastOne(this.trial, [op], 0) !== null
    const last: DeleteOp[] = []
    for (const op of deletes) {
      if (this.keptInside.includes(op)) continue
      if (isLast(op)) last.push(op)
      else this.apply(op)
    }
    for (const op of creates) if (STRUCTURAL.has(op.type)) this.try(op)
    for (const op of last) this.tryDelete(op)
    const later: DocOp[] = []
    for (const op of inSlotOrder(this.trial, updates)) {
      // Notes may move into clips that are made further below.
      if (op.op === 'move' && !this.trial.has(op.parent)) later.push(op)
      else this.try(op)
    }
    for (const op of lateDeletes) this.tryDelete(op)
    const others = creates.filter(({ type }) => !STRUCTURAL.has(type))
    for (const op of clipsInSlotOrder(this.trial, others)) this.try(op)
    for (const op of later) this.try(op)
    for (const op of splices) this.try(op)
  }

  /** Completes the conflicts that depend on what the merged session looks like. */
  settleDrafts(): void {
    const { merge, trial } = this
    for (const draft of merge.drafts.all()) {
      const { kind, target, mine, theirs } = draft
      if (kind === 'delete') {
        const deleted = mine.flatMap(({ op, id }) => (op === 'delete' ? id : []))
        const made = mine.filter(({ op }) => op !== 'delete')
        // What the person moved out before must leave it first.
        const leaving = deleted
          .flatMap((id) => nodesOf(merge.mine, trial.deletionEffects(id).deleted))
          .filter((node) => node.id !== target && !placedInGone(merge, node))
          .flatMap(({ id }) => placeAsMine(merge, id, trial))
        draft.mine = [...leaving, ...mine]
        const back = deleted.flatMap((id) => recreateOps(trial, id, merge.skip))
        draft.theirs = [...inverseOps(trial, made), ...back, ...inverseOps(trial, leaving)]
      } else if (kind === 'value' && this.flattened.has(target)) {
        const clips = trial
          .children(target, 'clip')
          .map(({ id }): DeleteOp => ({ op: 'delete', id }))
        const isOther = ({ id }: DeleteOp): boolean =>
          trial.get(id)?.parent === target && trial.get(id)?.type !== 'clip'
        const deletes = [...clips, ...this.keptInside.filter(isOther)]
        const made = mine.filter(({ op }) => op === 'create')
        const changes = mine.filter(({ op }) => op !== 'create')
        draft.mine = [...deletes, ...mine]
        // The clips go before the track changes its kind, either way.
        draft.theirs = [made, changes, deletes].flatMap((ops) => inverseOps(trial, ops))
        for (const { id } of clips) draft.other ??= merge.writerName(id, NODE_KEY)
      } else if (kind === 'orphan') {
        // Before the restored things go again: they would take along what was put into them.
        const changes = mine.filter(({ op }) => op === 'set' || op === 'move')
        draft.theirs = [...inverseOps(trial, changes), ...theirs]
      }
    }
  }

  /** Accepts a delete that was checked early, unless something came in its way since. */
  private tryDelete(op: DeleteOp): void {
    const { drafts, current, taken } = this.merge
    const isInside = (id: string): boolean => !taken.has(id)
    const rule = lastOne(this.trial, [op], 0)
    const reason = [...this.trial.deletionEffects(op.id).deleted].some(isInside)
      ? 'what you moved out of it first has no place yet'
      : rule && `not taken: ${rule}`
    if (reason === null) {
      this.apply(op)
      return
    }
    drafts.add({ ...deleteClash(current, op.id), reason })
  }

  /** Accepts any other operation, or makes a conflict of it. */
  private try(op: DocOp): void {
    const { drafts, mine: where } = this.merge
    const root = this.refusedRoot(op)
    const objection = root === null ? this.objection(op) : null
    if (root === null && !objection) return
    const isNew = root === null ? op.op === 'create' : !this.flattened.has(root)
    if (op.op === 'create') this.refused.set(op.id, root ?? op.id)
    drafts.add({
      target: root ?? op.id,
      kind: isNew ? 'orphan' : 'value',
      keys: isNew ? [] : claimedKeys(op),
      theirs: isNew ? [] : inverseOps(this.trial, [op]),
      where,
      ...objection,
      mine: [...(objection?.mine ?? []), op],
    })
  }

  private isInFlattened(op: DocOp): boolean {
    const parent = op.op === 'create' ? op.parent : this.trial.get(op.id)?.parent
    return this.flattened.has(parent ?? '')
  }

  /** The new node that the operation can't do without and that the session didn't take. */
  private refusedRoot(op: DocOp): string | null {
    if (op.op === 'create' && op.type === 'clip' && this.isInFlattened(op)) return op.parent
    const needed =
      op.op === 'create'
        ? [op.parent, sceneOf(op), automatedBy(op)]
        : [op.id, op.op === 'move' ? op.parent : null]
    for (const id of needed) {
      const root = id === null ? undefined : this.refused.get(id)
      if (root !== undefined) return root
    }
    return null
  }

  private objection(op: DocOp): Objection | null {
    const others = this.otherInstruments(op)
    if (others.length > 0) {
      const names = others.map((id) => this.merge.writerName(id, NODE_KEY))
      return {
        mine: others.map((id) => ({ op: 'delete', id })),
        other: names.find((name) => name !== null) ?? null,
        reason: 'not added: the session has another instrument on that track',
      }
    }
    const reason = this.apply(op)
    if (reason === null) return null
    return { mine: [], reason: `${op.op === 'create' ? 'not added' : 'not taken'}: ${reason}` }
  }

  /** A track plays one instrument: those that others put where the operation puts one. */
  private otherInstruments(op: DocOp): string[] {
    if (op.op !== 'create' && op.op !== 'move') return []
    const { trial, merge } = this
    const device = op.op === 'create' ? op : trial.get(op.id)
    const isInstrument = device?.type === 'device' && device.props.kind === 'instrument'
    const staysThere = op.op === 'move' && device?.parent === op.parent
    if (!isInstrument || staysThere || trial.get(op.parent)?.type !== 'track') return []
    return trial
      .children(op.parent, 'device')
      .filter(({ id, props }) => props.kind === 'instrument' && !merge.mine.has(id))
      .map(({ id }) => id)
  }

  /** Why the session refuses the operation, or null. */
  private apply(op: DocOp): string | null {
    const result = this.trial.apply(op)
    if (result.status === 'applied') this.kept.push(op)
    return result.status === 'dropped' ? result.reason : null
  }
}
