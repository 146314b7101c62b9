// After a lost connection, what the others changed meanwhile wins over this peer's waiting changes.
import type { FlDoc, FlOp } from '../document.ts'
import { withoutProps } from '../relay/outbox.ts'
import type { Batch } from '../relay/outbox.ts'
import { same } from '../values.ts'

/** The operations that lead from one document to the other. */
export function changesBetween(before: FlDoc, after: FlDoc): FlOp[] {
  const ops: FlOp[] = []
  for (const { id, type, parent, order, props } of after.all()) {
    const old = before.get(id)
    const changed = Object.keys({ ...props, ...old?.props }).filter(
      (prop) => !same(before.prop(id, prop), after.prop(id, prop)),
    )
    const moved = old?.order !== order
    if (changed.length === 0 && !moved) continue
    const values = Object.fromEntries(changed.map((prop) => [prop, after.prop(id, prop) ?? null]))
    ops.push({ op: 'set', id, type, parent, props: values, ...(moved && { order }) })
  }
  for (const { id } of before.all()) if (!after.has(id)) ops.push({ op: 'delete', id })
  return ops
}

export function sortOut(
  before: FlDoc,
  after: FlDoc,
  waiting: Batch[],
  arrived: FlOp[],
): { batches: Batch[]; lost: [id: string, prop: string][] } {
  const lost: [string, string][] = []
  const withoutChanged = (op: FlOp): FlOp[] => {
    if (op.op !== 'set') return [op]
    return withoutProps(op, (prop) => {
      const theirs = after.prop(op.id, prop)
      if (!after.has(op.id) || same(before.prop(op.id, prop), theirs)) return false
      if (!same(op.props[prop], theirs)) lost.push([op.id, prop])
      return true
    })
  }
  // A hold may have refused these, and its answer went with the connection.
  arrived.forEach(withoutChanged)
  const batches = waiting.map((batch) => ({ ...batch, ops: batch.ops.flatMap(withoutChanged) }))
  return { batches: batches.filter(({ ops }) => ops.length > 0), lost }
}
