// The two documents. The confirmed one holds exactly the relay's order of batches; the optimistic one
// is what the person sees: the confirmed one with all their own unconfirmed work on top.
import { isValidId } from '../base/index.ts'
import type { Logger } from '../base/index.ts'
import { Doc, MOVE_KEY, claimedKeys, diffDocs } from '../document/index.ts'
import type { ApplyResult, DocChange, DocOp, DocSnapshot, SetOp } from '../document/index.ts'
import { targetRef } from '../merge/index.ts'
import type { BatchRecord, WelcomeMessage } from '../protocol/index.ts'
import type { PendingWrites } from './pending-writes.ts'

/** In beats: Live's songs end at 1.6 million. */
const FARTHEST = 2e6

export class Replica {
  confirmed = Doc.empty()
  optimistic = Doc.empty()
  /** The relay's number of the last batch in the confirmed document. */
  seq = 0
  /** What that batch changed there, also where this person's own work hides it. */
  committed: DocChange[] = []
  /** Whether others' work was applied beneath this person's own, so that the result may have drifted. */
  wasRebased = false
  /** Whether others' changes may appear differently here than after a rebuild. */
  hasStrayed = false
  /** Operations that each of the two applied to nodes of its own since one was copied from the other. */
  private apart = 0
  private readonly logger: Logger

  constructor(logger: Logger) {
    this.logger = logger
  }

  load(snapshot: DocSnapshot, seq: number): void {
    // Files of a computer are named after nodes, and any server may send these.
    if (!snapshot.nodes.every(({ id }) => isValidId(id))) throw new Error('a node has no valid id')
    // A clip at beat 1e15 would hold the app for good. Any other odd value may stay: nobody is locked out of their song.
    if (snapshot.nodes.some(({ props }) => Math.abs(Number(props['start'])) > FARTHEST))
      throw new Error('a node starts beyond any song')
    this.confirmed = Doc.fromSnapshot(snapshot)
    this.seq = seq
  }

  /** Applies a batch of the relay to the confirmed document; false when the copies have drifted. */
  commit(batch: Pick<BatchRecord, 'seq' | 'ops'>): boolean {
    this.committed = []
    for (const op of batch.ops) {
      const result = this.confirmed.apply(op)
      if (result.status !== 'applied') {
        const { status } = result
        this.logger.error('relay op did not apply cleanly', { seq: batch.seq, op: op.op, status })
        return false
      }
      for (const change of result.changes) this.committed.push(change)
    }
    this.seq = batch.seq
    this.apart += batch.ops.length
    return true
  }

  /** Has `commit` take what was missed; returns the reason to load the whole document again, or null. */
  catchUp(welcome: WelcomeMessage, commit: (batch: BatchRecord) => boolean): string | null {
    for (const batch of welcome.catchup ?? []) {
      if (batch.seq !== this.seq + 1 || !commit(batch)) return 'catch-up could not be applied'
    }
    if (this.seq !== welcome.seq) return 'catch-up ended at the wrong sequence number'
    return this.confirmed.checksum() === welcome.sum ? null : 'checksum mismatch after catch-up'
  }

  /** Rebuilds the optimistic document and returns the previous one. */
  rebuild(local: Iterable<DocOp>): Doc {
    const before = this.optimistic
    this.optimistic = this.confirmed.clone()
    for (const op of local) this.optimistic.apply(op)
    this.wasRebased = false
    this.hasStrayed = false
    this.apart = 0
    return before
  }

  /** Whether equal documents hold much of it twice: a new copy saves that memory, and time in the next merge. */
  get isHeldTwice(): boolean {
    return this.apart > this.confirmed.size / 4
  }

  changesSince(before: Doc): DocChange[] {
    return diffDocs(before, this.optimistic)
  }

  /** Rebases this person's own work onto a collaborator's operations, in place. */
  rebase(ops: DocOp[], writes: PendingWrites, ownOps: () => DocOp[]): DocChange[] {
    const changes: DocChange[] = []
    const apply = (op: DocOp): void => {
      const result = this.optimistic.apply(op)
      if (strays(op, result, this.optimistic, writes)) this.hasStrayed = true
      if (result.status === 'applied') for (const change of result.changes) changes.push(change)
    }
    for (const op of ops) {
      if (op.op === 'move' && writes.has(op.id, MOVE_KEY)) continue
      const visible = op.op === 'set' ? withoutOwnKeys(op, writes) : op
      if (!visible) continue
      apply(visible)
      const drew = visible.op === 'splice' || (visible.op === 'set' && 'points' in visible.props)
      if (drew && writes.has(op.id, 'points')) {
        for (const own of ownOps()) if (own.id === op.id) pointWrites(own).forEach(apply)
      }
    }
    return changes
  }
}

/** Null when nothing is left of it. */
function withoutOwnKeys(op: SetOp, writes: PendingWrites): SetOp | null {
  const hidden = (key: string): boolean => key !== 'points' && writes.has(op.id, key)
  const keys = Object.keys(op.props)
  if (!keys.some(hidden)) return op
  const left = keys.filter((key) => !hidden(key))
  if (left.length === 0) return null
  return { ...op, props: Object.fromEntries(left.map((key) => [key, op.props[key]!])) }
}

/** Own drawing goes on top again after someone else's in the same lane. */
function pointWrites(op: DocOp): DocOp[] {
  if (op.op === 'splice') return [op]
  if (op.op !== 'set' || !('points' in op.props)) return []
  return [{ op: 'set', id: op.id, props: { points: op.props['points']! } }]
}

/** What isn't there stays hidden, unless the operation brings it out of what hides it. */
function strays(op: DocOp, result: ApplyResult, doc: Doc, writes: PendingWrites): boolean {
  if (result.status === 'dropped') {
    const isHidden = result.code === 'missing' || result.code === 'parent_missing'
    return !isHidden || op.op === 'move' || (op.op === 'set' && Object.hasOwn(op.props, 'scene'))
  }
  if (result.status === 'noop') return false
  if (op.op === 'set') return claimedKeys(op).length !== claimedKeys(result.op).length
  if (op.op !== 'create') return false
  const automated = targetRef(op.props['target'])
  return result.op !== op || writes.hasAny(op.id) || (automated !== null && !doc.has(automated))
}
