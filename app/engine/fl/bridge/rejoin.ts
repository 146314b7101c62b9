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
): { batches: Batch[]; lost: [id: string, prop: string][] } {
  // A value equal to the session's did arrive, only its echo did not. The edits after it still count.
  const arrivedIn = new Map<string, number>()
  for (const [index, { ops }] of waiting.entries())
    for (const op of ops.filter((op) => op.op === 'set'))
      for (const [prop, value] of Object.entries(op.props))
        if (same(value, after.prop(op.id, prop))) arrivedIn.set(`${op.id} ${prop}`, index)

  const lost: [string, string][] = []
  const drops = (index: number, id: string, prop: string): boolean => {
    if (same(before.prop(id, prop), after.prop(id, prop)) || !after.has(id)) return false
    const arrived = arrivedIn.get(`${id} ${prop}`)
    if (arrived === undefined) lost.push([id, prop])
    return index <= (arrived ?? index)
  }
  const batches = waiting.map((batch, index) => ({
    ...batch,
    ops: batch.ops.flatMap((op): FlOp[] =>
      op.op === 'set' ? withoutProps(op, (prop) => drops(index, op.id, prop)) : [op],
    ),
  }))
  return { batches: batches.filter(({ ops }) => ops.length > 0), lost }
}
