// Where a node is, in words, and what a conflict is about.
import type { Doc, DocNode } from '../document/index.ts'
import { keyLabel } from './key-labels.ts'
import { NAMELESS, label } from './node-labels.ts'
import { automationName } from './target-labels.ts'

const pathLabel = (doc: Doc, node: DocNode): string =>
  node.type === 'lane' || node.type === 'envelope' ? automationName(doc, node) : label(node)

/** The labels from the top of the Set down to the node. */
export function nodePath(doc: Doc, id: string): string {
  const path: string[] = []
  const seen = new Set<string>()
  let node = doc.get(id)
  // A parent that leads back to its child ends the path: it must never hang the app.
  while (node && node.type !== 'song' && !seen.has(node.id)) {
    seen.add(node.id)
    path.unshift(pathLabel(doc, node))
    node = node.parent === null ? undefined : doc.get(node.parent)
  }
  return path.length > 0 ? path.join(' › ') : NAMELESS.song
}

/** What a conflict record is about: the path of its node and, for values, which of them. */
export function conflictLabel(
  doc: Doc,
  target: string,
  keys: readonly string[],
  kind: string,
): string {
  const path = nodePath(doc, target)
  const node = doc.get(target)
  // The path of automation already says what its points are.
  const named = keys.filter((key) => key !== 'points')
  if (kind !== 'value' || !node || named.length === 0) return path
  return `${path} › ${[...new Set(named.map((key) => keyLabel(doc, node, key)))].join(', ')}`
}
