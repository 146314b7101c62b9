// This peer's batches that the relay has neither echoed nor refused, sent or not. What is in flight
// is read from them, so that no count can be left standing.
import type { FlOp, FlSet } from '../document.ts'
import type { Refusal } from './messages.ts'

export type Batch = { ops: FlOp[]; share?: true }

/** The set without the given properties; nothing when that leaves it without effect. */
export function withoutProps(op: FlSet, drops: (prop: string) => boolean): FlSet[] {
  const kept = Object.entries(op.props).filter(([prop]) => !drops(prop))
  return kept.length > 0 || op.order !== undefined
    ? [{ ...op, props: Object.fromEntries(kept) }]
    : []
}

export class Outbox {
  private readonly batches = new Map<unknown, Batch>()
  private lastRef = 0
  /** Built when asked for, dropped at every change. */
  private properties: Set<string> | undefined

  get isEmpty(): boolean {
    return this.batches.size === 0
  }

  get ops(): FlOp[] {
    return [...this.batches.values()].flatMap((batch) => batch.ops)
  }

  /** Returns the batch's `ref`. */
  add(batch: Batch): number {
    this.batches.set(++this.lastRef, { ...batch })
    this.properties = undefined
    return this.lastRef
  }

  holds(id: string, prop: string): boolean {
    this.properties ??= new Set(
      this.ops.flatMap((op) =>
        op.op === 'delete' ? [] : Object.keys(op.props ?? {}).map((key) => `${op.id} ${key}`),
      ),
    )
    return this.properties.has(`${id} ${prop}`)
  }

  confirm(ref: unknown): void {
    this.batches.delete(ref)
    this.properties = undefined
  }

  /** A batch that was refused whole gets no echo, so it ends with its last refusal. */
  refuse(ref: unknown, { id, props, why }: Refusal): void {
    const batch = this.batches.get(ref)
    if (!batch) return
    batch.ops = batch.ops.flatMap((op): FlOp[] => {
      if (op.id !== id) return [op]
      if (!props) return why === `${op.op} ${id}` ? [] : [op]
      return op.op === 'set' ? withoutProps(op, (prop) => props.includes(prop)) : [op]
    })
    if (batch.ops.length === 0) this.batches.delete(ref)
    this.properties = undefined
  }

  /** `received` is the `ref` of the last batch that the relay got. */
  takeAll(received: number): { arrived: Batch[]; waiting: Batch[] } {
    const batches = [...this.batches]
    this.batches.clear()
    this.properties = undefined
    const take = (hasArrived: boolean): Batch[] =>
      batches.filter(([ref]) => Number(ref) <= received === hasArrived).map(([, batch]) => batch)
    return { arrived: take(true), waiting: take(false) }
  }
}
