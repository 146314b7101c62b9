// A session may have no space for all that a merge brings. These functions split a refused batch.
import type { DocOp } from '../document/index.ts'

/** Whether the operation is on a made node or puts something under one. */
const touches = (op: DocOp, made: ReadonlySet<string>): boolean =>
  made.has(op.id) || ((op.op === 'move' || op.op === 'create') && made.has(op.parent))

const madeBy = (ops: DocOp[]): Set<string> =>
  new Set(ops.flatMap((op) => (op.op === 'create' ? op.id : [])))

/** Every create, with what touches a created node, apart from the rest. */
export function separateCreates(ops: DocOp[]): { creates: DocOp[]; rest: DocOp[] } {
  const made = madeBy(ops)
  const { creates = [], rest = [] } = Object.groupBy(ops, (op) =>
    op.op === 'create' || touches(op, made) ? 'creates' : 'rest',
  )
  return { creates, rest }
}

/** What needs no new object first, then the new objects; or the records apart. Null: no such parts. */
export function splitRefused(ops: DocOp[], records: ReadonlySet<string>): DocOp[][] | null {
  const made = madeBy(ops).difference(records)
  const isRecord = (op: DocOp): boolean => records.has(op.id)
  const light = (op: DocOp): boolean => isRecord(op) || (op.op !== 'create' && !touches(op, made))
  const first = ops.filter(light)
  const second = ops.filter((op) => !light(op))
  if (first.length > 0 && second.length > 0) return [first, second]
  if (first.some(isRecord) && !first.every(isRecord)) {
    return [first.filter((op) => !isRecord(op)), first.filter(isRecord)]
  }
  return null
}

/** Two halves, with as many creates in each; null for a single operation. */
export function halve(ops: DocOp[]): DocOp[][] | null {
  if (ops.length < 2) return null
  const creates = ops.flatMap((op, i) => (op.op === 'create' ? i : []))
  const half = Math.ceil(creates.length / 2)
  const cut = creates.length >= 2 ? creates[half]! : Math.ceil(ops.length / 2)
  return [ops.slice(0, cut), ops.slice(cut)]
}
