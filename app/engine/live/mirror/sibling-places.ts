// Order keys for what is new or was moved in Live. Live tells a place only among the siblings that it has. The
// document may have more there, such as plug-ins that aren't installed on this computer.
import { isNodeType, keyBetween } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { keysInOrder } from './longest-increasing.ts'

/** Live keeps the devices of a chain in these sections. All other siblings are in one. */
export const chainSection = (kind: unknown): number =>
  kind === 'midi_effect' ? 0 : kind === 'instrument' ? 1 : 2

/**
 * By section: devices at the end of a chain get keys above these. When two people put an instrument and an
 * effect on an empty track at once, the instrument so comes first for everyone.
 */
const FLOORS = ['Zy', 'Zz', 'a0']

/** The document's siblings of this type but for those `here`, in their order. */
function lackingSiblings(
  doc: Doc,
  { type, parent }: { type: string; parent: string | null },
  here: readonly string[],
): DocNode[] {
  if (parent === null || !isNodeType(type)) return []
  const known = new Set(here)
  return doc.children(parent, type).filter(({ id }) => !known.has(id))
}

/**
 * An order key between those of the neighbours (null for none). What is lacking between them comes first: a
 * lacking device plays before the new one, as its stand-in in Live does, unless it belongs to a later section.
 */
function keyAmong(
  lacking: readonly DocNode[],
  kind: unknown,
  lower: string | null,
  upper: string | null,
): string {
  const keys = lacking
    .filter(({ props }) => chainSection(props.kind) <= chainSection(kind))
    .map(({ order }) => order!)
  const isBetween = (key: string, from: string | null): boolean =>
    (from === null || key > from) && (upper === null || key < upper)
  const before = keys.findLast((key) => isBetween(key, lower)) ?? lower
  const after = lacking.find(({ order }) => isBetween(order!, before))?.order ?? upper
  const floor = FLOORS[chainSection(kind)]!
  return keyBetween(after === null && (before ?? '') < floor ? floor : before, after)
}

interface Sibling {
  /** Its document id. */
  id: string
  /** The key that it has in the document, if any. */
  order: string | null
  kind: unknown
}

/**
 * Order keys for siblings that are in this order in Live: as many as possible keep theirs. What is new or was moved also
 * finds its place among the document's siblings that aren't `here`.
 */
export function rowKeys(
  row: readonly Sibling[],
  doc: Doc,
  of: { type: string; parent: string | null },
  here: readonly string[],
): string[] {
  const keys = keysInOrder(row)
  const isKept = (key: string, place: number): boolean => key === row[place]!.order
  if (keys.every(isKept)) return keys
  const lacking = lackingSiblings(doc, of, here)
  // Devices also keep to their sections.
  if (lacking.length === 0 && of.type !== 'device') return keys
  for (const [place, { kind }] of row.entries()) {
    if (isKept(keys[place]!, place)) continue
    const upper = keys.find((next, later) => later > place && isKept(next, later)) ?? null
    keys[place] = keyAmong(lacking, kind, keys[place - 1] ?? null, upper)
  }
  return keys
}

/** `here`: the document ids of all siblings that Live has; `before` and `after`: the neighbours' keys. */
export function siblingKey(
  doc: Doc,
  sibling: { type: string; parent: string | null; kind: unknown },
  here: readonly string[],
  before: string | null,
  after: string | null,
): string {
  // The document may have the neighbours the other way round.
  const upper = before !== null && after !== null && before >= after ? null : after
  return keyAmong(lackingSiblings(doc, sibling, here), sibling.kind, before, upper)
}
