// The person's outgoing operations: queued, split into batches, sent, and kept until the relay
// acknowledges them. Also the batches that the relay rate-limited.
import { claimedKeys } from '../document/index.ts'
import type { Doc, DocOp, Props, SetOp } from '../document/index.ts'
import type { OfflineWork } from './offline-merge.ts'
import { PendingWrites } from './pending-writes.ts'
import type { OpKind } from './types.ts'
import { MAX_BATCH_TEXT, splitForWire } from './wire-sizes.ts'

export interface Batch {
  b: string
  ops: DocOp[]
  kind: OpKind
  /** The ops as JSON: serialised once, for the size check and every send. */
  text: string
  /** The offline work that it brings in. */
  merge?: OfflineWork
  /** When it was sent, on the monotonic clock; absent while unsent. */
  sentAt?: number
  /** Others have changed what this decision is about since it was sent, and not only something else of its object. */
  isContested?: boolean
  /** How often a decision was refused because the session had moved on. */
  attempts: number
  /** Its place in the order in which the person made things. */
  made: number
}

export type Returned = Pick<Batch, 'b' | 'ops' | 'kind' | 'made'>

interface Queued {
  op: DocOp
  kind: OpKind
  /** Made by joining sets, so that nobody else holds it. */
  joined?: true
  /** What comes after it is another gesture: the relay takes or refuses each as a whole. */
  isLast?: true
}

export class Outbox {
  /** Sent or about to be, in the order of sending. */
  pending: Batch[] = []
  /** Rate-limited: resent in their original order once nothing is in flight. */
  returned: Returned[] = []

  private queue: Queued[] = []
  private made = 0
  private readonly writes: PendingWrites
  private readonly maxOps: number
  private readonly newId: () => string

  constructor(writes: PendingWrites, maxOps: number, newId: () => string) {
    this.newId = newId
    this.writes = writes
    this.maxOps = maxOps
  }

  get isEmpty(): boolean {
    return this.queue.length === 0 && this.returned.length === 0
  }

  /** Own operations without the relay's confirmation. */
  get size(): number {
    const count = (batches: Returned[]): number => batches.reduce((n, { ops }) => n + ops.length, 0)
    return this.queue.length + count(this.pending) + count(this.returned)
  }

  add(op: DocOp, kind: OpKind): void {
    if (op.op === 'set' && this.joinLast(op, kind)) return
    this.queue.push({ op, kind })
    this.writes.add(op)
  }

  /** What was done so far would have gone out by now. */
  endGesture(): void {
    const last = this.queue.at(-1)
    if (last) last.isLast = true
  }

  /** Sent and returned batches' operations in the order made; those of the queue are `queuedOps`. */
  sentOps({ merging = true } = {}): DocOp[] {
    const sent = merging ? this.pending : this.pending.filter(({ merge }) => !merge)
    if (this.returned.length === 0) return sent.flatMap(({ ops }) => ops)
    return [...sent, ...this.returned].toSorted((a, b) => a.made - b.made).flatMap(({ ops }) => ops)
  }

  queuedOps(only?: OpKind): DocOp[] {
    return this.queue.flatMap(({ op, kind }) => (only && kind !== only ? [] : op))
  }

  /** Empties the queue, with the rate-limited batches in front, into new pending batches. */
  cut(): Batch[] {
    const again = this.returned.flatMap(({ ops, kind }) => ops.map((op) => ({ op, kind })))
    const batches = this.cutOps([...again, ...this.queue])
    this.returned = []
    this.queue = []
    this.pending.push(...batches)
    return batches
  }

  cutOps(entries: { op: DocOp; kind?: OpKind; isLast?: true }[]): Batch[] {
    const parts = entries.flatMap(({ op, kind = 'edit' }, place) => {
      const isNext = entries[place - 1]?.isLast === true
      return splitForWire(op).map((part, i) => ({ op: part, kind, isNext: isNext && i === 0 }))
    })
    const batches: Batch[] = []
    for (const { op, kind, isNext } of parts) {
      const text = JSON.stringify(op)
      let batch = batches.at(-1)
      const fits =
        !isNext &&
        batch?.kind === kind &&
        batch.ops.length < this.maxOps &&
        batch.text.length + text.length <= MAX_BATCH_TEXT
      if (!batch || !fits) {
        batch = { b: this.newId(), ops: [], kind, text: '', attempts: 0, made: this.made++ }
        batches.push(batch)
      }
      batch.text += (batch.ops.length > 0 ? ',' : '') + text
      batch.ops.push(op)
    }
    for (const batch of batches) batch.text = `[${batch.text}]`
    return batches
  }

  find(b: string): Batch | undefined {
    return this.pending.find((batch) => batch.b === b)
  }

  /** Others' operations may contest decisions on their way. `doc` is what the person sees, without what those delete. */
  noteForeign(theirs: readonly DocOp[], doc: Doc): void {
    for (const batch of this.pending) {
      if (batch.kind !== 'decision') continue
      const own = new PendingWrites()
      own.recount(batch.ops)
      const isSame = (op: DocOp): boolean =>
        op.op !== 'delete' &&
        (!doc.has(op.id) || claimedKeys(op).some((key) => own.has(op.id, key)))
      batch.isContested ||= theirs.some(isSame)
    }
  }

  /** Takes a pending batch out: it was answered. */
  settle(batch: Batch): void {
    this.pending = this.pending.filter((other) => other !== batch)
    for (const op of batch.ops) this.writes.remove(op)
  }

  /** The relay rate-limited it: it waits, and still counts as unconfirmed. */
  giveBack(batch: Returned): void {
    this.pending = this.pending.filter((other) => other !== batch)
    this.returned = [...this.returned, batch].toSorted((a, b) => a.made - b.made)
  }

  /** The rate-limited batches that are older than this one. */
  returnedBefore({ made }: Batch): Returned[] {
    return this.returned.filter((earlier) => earlier.made < made)
  }

  /** Replaces rate-limited batches and the one that overtook them by `ops`. */
  replaceReturned(batches: Returned[], ops: DocOp[]): void {
    const returned = this.returned.filter((batch) => batches.includes(batch))
    this.returned = this.returned.filter((batch) => !batches.includes(batch))
    const [{ made, kind }, ...others] = returned as [Returned, ...Returned[]]
    const isOneKind = others.every((other) => other.kind === kind)
    if (ops.length > 0)
      this.giveBack({ b: this.newId(), ops, made, kind: isOneKind ? kind : 'edit' })
  }

  /** A new connection resends everything, so rate-limited batches return to their original order. */
  reunite(): void {
    const again = this.returned.flatMap(({ ops, kind, made }) =>
      this.cutOps(ops.map((op) => ({ op, kind }))).map((batch) => ({ ...batch, made })),
    )
    this.pending = [...this.pending, ...again].toSorted((a, b) => a.made - b.made)
    this.returned = []
  }

  clear(): void {
    this.pending = []
    this.returned = []
    this.queue = []
  }

  /** Quick writes of one node become one: the last value of each key wins. */
  private joinLast(op: SetOp, kind: OpKind): boolean {
    const last = this.queue.at(-1)
    if (!last || last.op.op !== 'set' || last.op.id !== op.id || last.kind !== kind) return false
    const before: Props = last.op.props
    if (!last.joined) last.op = { ...last.op, props: { ...before } }
    last.joined = true
    for (const [key, value] of Object.entries(op.props)) {
      if (!Object.hasOwn(before, key)) this.writes.addKey(op.id, key)
      last.op.props[key] = value
    }
    return true
  }
}
