// The shared state of an FL session: plain nodes, without schema, checksum or history. The relay
// holds the original; each client holds a copy that follows the relay's broadcasts.
import type { JsonObject } from '@vantoro/core'
import { valueSize } from '@vantoro/relay'
import { byOrder } from './order-keys.ts'
import { clone, fieldOf, isRecord } from './values.ts'
import type { Value } from './values.ts'

export const SESSION_ID = 'session'
/** Of ids, order keys and properties. */
const LONGEST_NAME = 256
const NODE_BYTES = 300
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

const isName = (value: unknown): boolean =>
  typeof value === 'string' && value.length <= LONGEST_NAME
const isProps = (value: unknown): boolean => isRecord(value) && Object.keys(value).every(isName)

/** The shape alone; `checkOp` says whether a document takes it. */
export function isFlOp(value: unknown): value is FlOp {
  if (!isRecord(value) || !isName(value.id)) return false
  if (value.op === 'delete') return true
  if (value.order != null && !isName(value.order)) return false
  if (value.op === 'create') return value.props === undefined || isProps(value.props)
  return value.op === 'set' && isProps(value.props)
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

/** With the keys, as peers may make up any. */
const propsSize = (props: [key: string, value: Value][]): number =>
  props.reduce((bytes, prop) => bytes + (prop[1] == null ? 0 : valueSize(prop)), 0)
const nodeSize = ({ props }: FlNode): number => NODE_BYTES + propsSize(Object.entries(props))

export class FlDoc {
  private readonly nodes = new Map<string, FlNode>()
  /** The ids of each node's children. */
  private readonly below = new Map<string | null, Set<string>>()
  /** About the bytes that all of it takes. */
  private size = 0

  static empty(): FlDoc {
    return FlDoc.fromNodes([])
  }

  static fromNodes(nodes: readonly FlNode[]): FlDoc {
    const doc = new FlDoc()
    for (const node of nodes) doc.put(clone(node), nodeSize(node))
    doc.apply({ op: 'create', id: SESSION_ID, type: 'session', parent: null })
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

  /** The operation when it was applied. None makes the document larger than `most` bytes. */
  apply(op: FlOp, most = Infinity): FlOp | undefined {
    if (checkOp(op, this) !== null) return undefined
    if (op.op === 'delete') {
      this.remove(op.id)
      return op
    }
    const { id, type = 'session', parent = SESSION_ID, order, props = {} } = op
    const node = this.get(id) ?? { id, type, parent, order: null, props: {} }
    const replaced = Object.keys(props).map((key): [string, Value] => [key, this.prop(id, key)])
    const growth =
      (this.has(id) ? 0 : NODE_BYTES) + propsSize(Object.entries(props)) - propsSize(replaced)
    if (growth > 0 && this.size + growth > most) return undefined
    this.put(node, growth)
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

  private put(node: FlNode, growth: number): void {
    this.nodes.set(node.id, node)
    const siblings = this.below.get(node.parent) ?? new Set()
    this.below.set(node.parent, siblings.add(node.id))
    this.size += growth
  }

  private remove(id: string): void {
    this.below.get(this.get(id)!.parent)?.delete(id)
    const gone = new Set([id])
    for (const one of gone) {
      for (const child of this.below.get(one) ?? []) gone.add(child)
      this.size -= nodeSize(this.get(one)!)
      this.nodes.delete(one)
      this.below.delete(one)
    }
  }
}
