// About how much memory a session's document takes: a thousand points of automation are few characters,
// and many times that.
import type { Doc, DocChange, DocNode, DocOp } from '@vantoro/core'

const NODE_BYTES = 300
/** Of the keys that each node may have others of. The rest are in memory once. */
const FAMILY_KEY = /[:@]/

export function documentSize(doc: Doc): number {
  return doc.all().reduce((bytes, node) => bytes + nodeSize(node), 0)
}

export const opsSize = (ops: readonly DocOp[]): number => valueSize(ops)

/** How much larger a change made the document. */
export function growthBy(change: DocChange): number {
  switch (change.kind) {
    case 'create':
      return nodeSize(change.node)
    case 'delete':
      return -nodeSize(change.node)
    case 'set':
      return propSize(change.key, change.value) - propSize(change.key, change.prev)
    case 'splice':
      return valueSize(change.points) - valueSize(change.removed)
    case 'move':
      return 0
  }
}

/** How much larger operations make a document at most. */
export function growthOf(ops: readonly DocOp[], doc: Doc): number {
  let bytes = 0
  /** Of the properties set so far. What they replace is measured once: it may be as large as a message. */
  const sizes = new Map<string, number>()
  for (const op of ops) {
    if (op.op === 'create') bytes += valueSize(op)
    if (op.op === 'splice') bytes += valueSize(op.points)
    if (op.op !== 'set') continue
    for (const [key, value] of Object.entries(op.props)) {
      const place = `${op.id} ${key}`
      const before = sizes.get(place) ?? propSize(key, doc.get(op.id)?.props[key])
      const size = propSize(key, value)
      sizes.set(place, size)
      // What becomes smaller makes no room: somebody else may hold it.
      bytes += Math.max(0, size - before)
    }
  }
  return bytes
}

const keySize = (key: string): number => 24 + key.length

const propSize = (key: string, value: unknown): number =>
  value === undefined ? 0 : valueSize(value) + (FAMILY_KEY.test(key) ? keySize(key) : 0)

const nodeSize = ({ props }: DocNode): number =>
  Object.entries(props).reduce((bytes, [key, value]) => bytes + propSize(key, value), NODE_BYTES)

export function valueSize(value: unknown): number {
  if (typeof value === 'string') return 24 + value.length
  if (typeof value !== 'object' || value === null) return 8
  let bytes = 48
  if (Array.isArray(value)) for (const part of value) bytes += valueSize(part)
  else for (const [key, part] of Object.entries(value)) bytes += keySize(key) + valueSize(part)
  return bytes
}
