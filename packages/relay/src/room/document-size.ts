// About how much memory a session's document takes: a thousand points of automation are few characters,
// and many times that.
import type { Doc, DocChange, DocNode, DocOp } from '@vantoro/core'

const NODE_BYTES = 300
/** Shorter ones are mostly the schema's, which are in memory once. */
const LONG_KEY = 64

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
      return valueSize(change.value) - valueSize(change.prev)
    case 'splice':
      return valueSize(change.points) - valueSize(change.removed)
    case 'move':
      return 0
  }
}

const nodeSize = ({ props }: DocNode): number => NODE_BYTES + valueSize(props)

export function valueSize(value: unknown): number {
  if (typeof value === 'string') return 24 + value.length
  if (typeof value !== 'object' || value === null) return 8
  let bytes = 48
  if (Array.isArray(value)) for (const part of value) bytes += valueSize(part)
  else
    for (const [key, part] of Object.entries(value))
      bytes += valueSize(part) + (key.length > LONG_KEY ? key.length : 0)
  return bytes
}
