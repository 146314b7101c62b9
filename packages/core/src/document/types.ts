// The document as data: its nodes, the operations that change it, and what they changed.
import type { Json, Point } from '../base/index.ts'
import type { NodeType } from '../schema/index.ts'

export type Props = { [key: string]: Json }

export interface DocNode {
  id: string
  type: NodeType
  /** Null for the song only. */
  parent: string | null
  /** The key that sorts ordered types among their siblings; null for all others. */
  order: string | null
  props: Props
}

export interface DocSnapshot {
  schema: number
  nodes: DocNode[]
}

export interface CreateOp {
  op: 'create'
  id: string
  type: NodeType
  parent: string
  order?: string | null
  props: Props
}
export interface DeleteOp {
  op: 'delete'
  id: string
}
export interface SetOp {
  op: 'set'
  id: string
  props: Props
}
export interface MoveOp {
  op: 'move'
  id: string
  parent: string
  order?: string | null
}
export interface SpliceOp {
  op: 'splice'
  id: string
  from: number
  to: number
  points: Point[]
}
export type DocOp = CreateOp | DeleteOp | SetOp | MoveOp | SpliceOp

export type DropCode =
  | 'exists'
  | 'singleton'
  | 'parent_missing'
  | 'bad_parent'
  | 'invalid'
  | 'limit'
  | 'kind_mismatch'
  | 'missing'
  | 'slot_occupied'
  | 'immutable'
  | 'unsupported'

export type DocChange =
  | { kind: 'create'; node: DocNode }
  | { kind: 'delete'; node: DocNode }
  /** Without `value` the key was removed; without `prev` it was absent. */
  | { kind: 'set'; id: string; key: string; value?: Json; prev?: Json }
  | {
      kind: 'move'
      id: string
      parent: string
      order: string | null
      prevParent: string
      prevOrder: string | null
    }
  | { kind: 'splice'; id: string; from: number; to: number; points: Point[]; removed: Point[] }

/** `op` of an applied result is the effective operation: what the document really did. */
export type ApplyResult =
  | { status: 'applied'; op: DocOp; changes: DocChange[] }
  | { status: 'noop'; op: DocOp }
  | { status: 'dropped'; op: DocOp; code: DropCode; reason: string }
