// What people call the nodes of the document: “Bass”, a clip, track “Bass” › “Operator”.
import type { Doc, DocNode } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { inQuotes } from './phrases.ts'

type MaybeNode = DocNode | null | undefined

const NAMELESS: Readonly<Record<NodeType, string>> = {
  song: 'the song',
  master: 'the Main track',
  track: 'a track',
  return: 'a return track',
  scene: 'a scene',
  clip: 'a clip',
  note: 'a note',
  envelope: 'clip automation',
  device: 'a device',
  lane: 'arrangement automation',
  locator: 'a locator',
  groove: 'a groove',
  take: 'a take lane',
  conflict: 'a conflict',
}

/** The types that people name. */
const NAMED: ReadonlySet<NodeType> = new Set([
  'track',
  'return',
  'scene',
  'clip',
  'device',
  'locator',
  'groove',
  'take',
])

/** What stands before a name where the line doesn't tell the kind otherwise. */
const KINDS: Readonly<Partial<Record<NodeType, string>>> = {
  track: 'track',
  return: 'return track',
  scene: 'scene',
  clip: 'clip',
  locator: 'locator',
  take: 'take lane',
  groove: 'the groove',
}

/** The node's name in curly quotes, or the fallback. */
export function quoted(node: MaybeNode, fallback: string): string {
  const name = node?.props.name
  const trimmed = typeof name === 'string' ? name.trim() : ''
  return trimmed === '' ? fallback : inQuotes(trimmed)
}

export function label(node: MaybeNode): string {
  if (!node) return 'an item'
  const { className } = node.props
  const hasClass = node.type === 'device' && typeof className === 'string' && className !== ''
  const nameless = hasClass ? className : NAMELESS[node.type]
  return NAMED.has(node.type) ? quoted(node, nameless) : nameless
}

/** 'clip “Intro”', 'a clip': the name with its kind. */
export function kindAndName(node: DocNode): string {
  const name = quoted(node, '')
  return name === '' ? NAMELESS[node.type] : `${KINDS[node.type] ?? node.type} ${name}`
}

/** Where something is: 'track “Bass”', 'the Main track', '“Operator”'. */
export const place = (node: MaybeNode): string =>
  node?.type === 'track' || node?.type === 'return' ? kindAndName(node) : label(node)

/** The labels from the top of the Set down to the node. */
export function nodePath(doc: Doc, id: string): string {
  const path: string[] = []
  const seen = new Set<string>()
  let node = doc.get(id)
  // A parent that leads back to its child ends the path: it must never hang the app.
  while (node && node.type !== 'song' && !seen.has(node.id)) {
    seen.add(node.id)
    path.unshift(label(node))
    node = node.parent === null ? undefined : doc.get(node.parent)
  }
  return path.length > 0 ? path.join(' › ') : NAMELESS.song
}
