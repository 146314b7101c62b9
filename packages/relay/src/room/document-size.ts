// About how much memory a session's document takes: a thousand points of automation are few characters,
// and many times that.
import type { Doc, DocChange, DocNode, DocOp } from '@vantoro/core'

const NODE_BYTES = 300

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

function valueSize(value: unknown): number {
  if (typeof value === 'string') return 24 + value.length
  if (typeof value !== 'object' || value === null) return 8
  let bytes = 48
  for (const part of Array.isArray(value) ? value : Object.values(value)) bytes += valueSize(part)
  return bytes
}
