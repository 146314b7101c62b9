// The results of operations, and the copying of nodes for callers.
import { cloneValue } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { ApplyResult, DocChange, DocNode, DocOp, DropCode } from './types.ts'

/** Why an operation can't be carried out. */
export type Refusal = [code: DropCode, reason: string]

export const drop = (op: DocOp, [code, reason]: Refusal): ApplyResult => ({
  status: 'dropped',
  op,
  code,
  reason,
})

export const cloneNode = ({ id, type, parent, order, props }: DocNode): DocNode => ({
  id,
  type,
  parent,
  order,
  props: cloneValue(props),
})

/** The record of a key that changes from `prev` to `value`; an absent key has no value. */
export function setChange(
  id: string,
  key: string,
  value: Json | undefined,
  prev: Json | undefined,
): DocChange {
  const change: DocChange = { kind: 'set', id, key }
  if (value !== undefined) change.value = cloneValue(value)
  if (prev !== undefined) change.prev = prev
  return change
}
