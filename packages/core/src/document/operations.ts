// Operations as they come from outside. What passes here has the shape that the document trusts.
import { checkSplice, isPlainObject, isValidId, isValidOrderKey } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import { LIMITS, isNodeType } from '../schema/index.ts'
import type { DocOp, Props } from './types.ts'

export const MAX_PROPS_PER_OP = 4096
export const MAX_DEPTH = 32
/** Stands for a node's place among the keys that an operation claims. */
export const MOVE_KEY = '@move'

/** Whether a list or object stands at depth `max` or deeper; the value itself has depth 0. */
export function tooDeep(value: unknown, max: number): boolean {
  // No recursion: a hostile value must not exhaust the call stack.
  const waiting: { value: unknown; depth: number }[] = [{ value, depth: 0 }]
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if (typeof next.value !== 'object' || next.value === null) continue
    if (next.depth >= max) return true
    for (const member of Object.values(next.value)) {
      if (typeof member === 'object') waiting.push({ value: member, depth: next.depth + 1 })
    }
  }
  return false
}

function checkProps(props: unknown, op: 'create' | 'set', most: number): string | null {
  if (!isPlainObject(props)) return `${op}.props must be an object`
  const count = Object.keys(props).length
  if (count === 0 && op === 'set') return 'set.props is empty'
  if (count > most) return `${op}.props too large`
  return tooDeep(props, MAX_DEPTH) ? `${op}.props nested too deeply` : null
}

const isOrder = (order: unknown): order is string | null | undefined =>
  order === undefined || order === null || isValidOrderKey(order)

const orderOf = (order: string | null | undefined): { order?: string | null } =>
  order === undefined ? {} : { order }

/** The operation with its known fields only, or an English error text. */
export function parseOp(raw: unknown, mostProps = MAX_PROPS_PER_OP): DocOp | string {
  if (!isPlainObject(raw)) return 'op must be an object'
  const { op, id, type, parent, order, props, from, to, points } = raw
  if (!isValidId(id)) return 'op.id invalid'
  switch (op) {
    case 'create': {
      if (!isNodeType(type)) return 'create.type invalid'
      if (!isValidId(parent)) return 'create.parent invalid'
      if (!isOrder(order)) return 'create.order invalid'
      const error = checkProps(props, op, mostProps)
      return error ?? { op, id, type, parent, ...orderOf(order), props: props as Props }
    }
    case 'delete':
      return { op, id }
    case 'set':
      return checkProps(props, op, mostProps) ?? { op, id, props: props as Props }
    case 'move':
      if (!isValidId(parent)) return 'move.parent invalid'
      if (!isOrder(order)) return 'move.order invalid'
      return { op, id, parent, ...orderOf(order) }
    case 'splice': {
      const error = checkSplice(from, to, points)
      if (error !== null) return `splice: ${error}`
      return { op, id, from: from as number, to: to as number, points: points as Point[] }
    }
    default:
      return 'unknown op'
  }
}

/** The batch's operations, or an English error text. Those of a record may have more props than one message takes. */
export function parseOps(raw: unknown, mostProps = MAX_PROPS_PER_OP): DocOp[] | string {
  if (!Array.isArray(raw)) return 'ops must be an array'
  if (raw.length === 0) return 'ops is empty'
  if (raw.length > LIMITS.maxOpsPerBatch) return `too many ops (max ${LIMITS.maxOpsPerBatch})`
  const ops: DocOp[] = []
  for (let i = 0; i < raw.length; i++) {
    const op = parseOp(raw[i], mostProps)
    if (typeof op === 'string') return `ops[${i}]: ${op}`
    ops.push(op)
  }
  return ops
}

/** The keys of its node that an operation writes to. */
export function claimedKeys(op: DocOp): string[] {
  switch (op.op) {
    case 'set':
      return Object.keys(op.props)
    case 'move':
      return [MOVE_KEY]
    case 'splice':
      return ['points']
    default:
      return []
  }
}
