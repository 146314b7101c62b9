// What people call the nodes of the document: “Bass”, a clip, track “Bass” › “Operator”.
import type { Doc, DocNode } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { inQuotes } from './phrases.ts'

type MaybeNode = DocNode | null | undefined

export const NAMELESS: Readonly<Record<NodeType, string>> = {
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

/** With the document, a clip without a name is known by its track: 'a clip on track “Bass”'. */
function nameless({ type, parent, props }: DocNode, doc?: Doc): string {
  const { className } = props
  if (type === 'device' && typeof className === 'string' && className !== '') return className
  const track = type === 'clip' && parent !== null ? doc?.get(parent) : undefined
  return NAMELESS[type] + (quoted(track, '') && ` on ${place(track)}`)
}

export function label(node: MaybeNode, doc?: Doc): string {
  if (!node) return 'an item'
  return NAMED.has(node.type) ? quoted(node, nameless(node, doc)) : NAMELESS[node.type]
}

/** 'clip “Intro”', 'a clip': the name with its kind. */
export function kindAndName(node: DocNode, doc?: Doc): string {
  const name = quoted(node, '')
  return name === '' ? nameless(node, doc) : `${KINDS[node.type] ?? node.type} ${name}`
}

/** Where something is: 'track “Bass”', 'the Main track', '“Operator”'. */
export const place = (node: MaybeNode, doc?: Doc): string =>
  node?.type === 'track' || node?.type === 'return' ? kindAndName(node) : label(node, doc)
