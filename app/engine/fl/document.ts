// The shared state of an FL session: plain nodes, without schema, checksum or history. The relay
// holds the original; each client holds a copy that follows the relay's broadcasts.
import type { JsonObject } from '@vantoro/core'
import { byOrder } from './order-keys.ts'
import { clone, fieldOf, isRecord } from './values.ts'
import type { Value } from './values.ts'

export const SESSION_ID = 'session'
// prettier-ignore
const FL_NODE_TYPES = ['session', 'channel', 'mixer', 'pattern', 'track', 'notes', 'clips', 'markers', 'file'] as const
export type FlNodeType = (typeof FL_NODE_TYPES)[number]

export interface FlNode {
  id: string
  type: FlNodeType
  parent: string | null
  order: string | null
  props: JsonObject
}

export interface FlSet extends Partial<FlNode> {
  op: 'set'
  id: string
  props: JsonObject
}
export type FlOp =
  | FlSet
  | ({ op: 'create' } & Pick<FlNode, 'id' | 'type' | 'parent'> & Partial<FlNode>)
  | { op: 'delete'; id: string }

/** The shape alone; `checkOp` says whether a document takes it. */
export function isFlOp(value: unknown): value is FlOp {
  if (!isRecord(value) || typeof value.id !== 'string') return false
  if (value.op === 'delete') return true
  if (value.order != null && typeof value.order !== 'string') return false
  if (value.op === 'create') return value.props === undefined || isRecord(value.props)
  return value.op === 'set' && isRecord(value.props)
}

/** Why the operation may not be applied, or null. */
function checkOp(op: FlOp, doc: FlDoc): string | null {
  if (!isFlOp(op)) return 'not an operation'
  if (doc.has(op.id)) {
    if (op.op === 'create') return `${op.id} exists already`
    return op.op === 'delete' && op.id === SESSION_ID ? "the session can't be deleted" : null
  }
  if (op.op === 'delete' || op.type === undefined) return `no node ${op.id}`
  if (op.id === '') return 'no id'
  if (!FL_NODE_TYPES.includes(op.type)) return 'no such node type'
  const parent = op.op === 'set' && op.parent === undefined ? SESSION_ID : op.parent
  return parent === null || (parent !== undefined && doc.has(parent)) ? null : 'no such parent'
}

export class FlDoc {
  private readonly nodes = new Map<string, FlNode>()

  static empty(): FlDoc {
    return FlDoc.fromNodes([])
  }

  static fromNodes(nodes: readonly FlNode[]): FlDoc {
    const doc = new FlDoc()
    for (const node of nodes) doc.nodes.set(node.id, clone(node))
    if (!doc.has(SESSION_ID)) doc.make(SESSION_ID, 'session', null)
    return doc
  }

  has(id: string): boolean {
    return this.nodes.has(id)
  }

  get(id: string): FlNode | undefined {
    return this.nodes.get(id)
  }

  prop(id: string, key: string): Value {
    return fieldOf(this.get(id)?.props, key)
  }

  all(): FlNode[] {
    return [...this.nodes.values()]
  }

  children(parent: string, type: FlNodeType): FlNode[] {
    return this.all()
      .filter((node) => node.parent === parent && node.type === type)
      .sort(byOrder)
  }

  /** The operation when it was applied. */
  apply(op: FlOp): FlOp | undefined {
    if (checkOp(op, this) !== null) return undefined
    if (op.op === 'delete') {
      this.remove(op.id)
      return op
    }
    const { id, type = 'session', parent = SESSION_ID, order, props = {} } = op
    const node = this.get(id) ?? this.make(id, type, parent)
    if (order !== undefined) node.order = order
    for (const [key, value] of Object.entries(clone(props))) {
      if (value === null) delete node.props[key]
      // An assignment to "__proto__" would set no property.
      else
        Object.defineProperty(node.props, key, {
          value,
          enumerable: true,
          writable: true,
          configurable: true,
        })
    }
    return op
  }

  private make(id: string, type: FlNodeType, parent: string | null): FlNode {
    const node = { id, type, parent, order: null, props: {} }
    this.nodes.set(id, node)
    return node
  }

  private remove(id: string): void {
    const byParent = Map.groupBy(this.nodes.values(), (node) => node.parent)
    const gone = new Set([id])
    for (const parent of gone) {
      this.nodes.delete(parent)
      for (const child of byParent.get(parent) ?? []) gone.add(child.id)
    }
  }
}
