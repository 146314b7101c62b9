// Order keys for what is new or was moved in Live. Live tells a device's place only among the devices that
// it has. The document may have more there, such as plug-ins that aren't installed on this computer.
import { keyBetween } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'

/** Live keeps the devices of a chain in these sections. */
export const chainSection = (kind: unknown): number =>
  kind === 'midi_effect' ? 0 : kind === 'instrument' ? 1 : 2

/**
 * By section: devices at the end of a chain get keys above these. When two people put an instrument and an
 * effect on an empty track at once, the instrument so comes first for everyone.
 */
const FLOORS = ['Zy', 'Zz', 'a0']

/** The document's devices on a track but for those `here`, in their order. */
export function lackingDevices(doc: Doc, parent: string, here: readonly string[]): DocNode[] {
  const known = new Set(here)
  return doc.children(parent, 'device').filter(({ id }) => !known.has(id))
}

/**
 * An order key between those of the neighbours (null for none). What is lacking between them plays before
 * the device, as its stand-in in Live does, unless it belongs to a later section.
 */
export function deviceKey(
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

/** `here`: the document ids of all siblings that Live has; `before` and `after`: the neighbours' keys. */
export function siblingKey(
  doc: Doc,
  { type, parent, kind }: { type: string; parent: string | null; kind: unknown },
  here: readonly string[],
  before: string | null,
  after: string | null,
): string {
  // The document may have the neighbours the other way round.
  const upper = before !== null && after !== null && before >= after ? null : after
  if (type !== 'device') return keyBetween(before, upper)
  return deviceKey(lackingDevices(doc, parent!, here), kind, before, upper)
}
