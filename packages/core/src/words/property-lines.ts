// One change of one property as a line: "muted track “Bass”". A line with null for both values is also
// what later changes of the same thing fold by, so every wording here must accept null.
import { isPlainObject } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { OVERRIDE_PREFIX } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { clipLine } from './clip-lines.ts'
import { describeDeviceKey } from './device-lines.ts'
import { keyLabel } from './key-labels.ts'
import { kindAndName, place } from './node-labels.ts'
import { entry, fmt } from './phrases.ts'
import { describeSongKey } from './song-lines.ts'
import { describeTrackKey } from './track-lines.ts'

export interface PropertyChange {
  key: string
  value?: Json | undefined
  prev?: Json | undefined
}
type PropertyLine = (doc: Doc, node: DocNode, change: PropertyChange) => string | null

const GROOVE_SETTING_LABELS: Readonly<Record<string, string>> = {
  base: 'the Base',
  quantization: 'the Quantize amount',
  timing: 'the Timing amount',
  random: 'the Random amount',
  velocity: 'the Velocity amount',
}

const nameOf = (value: unknown): Json | undefined =>
  isPlainObject(value) ? (value.name as Json | undefined) : undefined

function tuningLine(value: Json | undefined, prev: Json | undefined): string {
  if (value === null || value === undefined) return "took the Set's tuning system away"
  const name = nameOf(value)
  const verb = isPlainObject(prev) && nameOf(prev) === name ? 'changed' : 'loaded'
  return `${verb} the tuning system ${fmt(name)}`
}

const songLine: PropertyLine = (doc, _, { key, value, prev }) => {
  if (key === 'info') return "edited the Set's info text"
  return key === 'tuning' ? tuningLine(value, prev) : describeSongKey(key, value, doc)
}

const trackLine: PropertyLine = (doc, node, { key, value, prev }) =>
  describeTrackKey(doc, node, key, value, prev)

/** What scenes, locators, grooves and take lanes share; `other` words the rest of their keys. */
const objectLine =
  (kind: string, other: (what: string, key: string) => string | null): PropertyLine =>
  (_, node, { key, value }) => {
    if (key === 'name') return `renamed a ${kind} to ${fmt(value)}`
    const what = kindAndName(node)
    return key === 'info' ? `edited the info text of ${what}` : other(what, key)
  }

const sceneLine = objectLine('scene', (scene, key) =>
  key.startsWith('fa.') ? `changed the follow action of ${scene}` : `edited ${scene}`,
)
const grooveLine = objectLine('groove', (groove, key) =>
  key === 'file'
    ? null
    : `changed ${entry(GROOVE_SETTING_LABELS, key) ?? 'a setting'} of ${groove}`,
)

const LINES: Readonly<Partial<Record<NodeType, PropertyLine>>> = {
  song: songLine,
  master: trackLine,
  track: trackLine,
  return: trackLine,
  scene: sceneLine,
  clip: (doc, node, { key, value, prev }) => clipLine(doc, node, key, value, prev),
  locator: objectLine('locator', (locator) => `moved ${locator}`),
  device: (doc, node, { key }) => describeDeviceKey(doc, node, key),
  groove: grooveLine,
  take: objectLine('take lane', (take) => `edited ${take}`),
}

/** The node types whose property changes are reported one by one. */
export const isReported = (type: NodeType): boolean => LINES[type] !== undefined

/** The line of a change, or null when it isn't reported. */
export function setLine(doc: Doc, node: DocNode, change: PropertyChange): string | null {
  return change.key.startsWith(OVERRIDE_PREFIX)
    ? overrideLine(doc, node, change.key.slice(OVERRIDE_PREFIX.length), change.value)
    : (LINES[node.type]?.(doc, node, change) ?? null)
}

const OVERRIDDEN: Readonly<Record<string, string>> = {
  mute: 'the activator',
  volume: 'the volume',
  pan: 'the pan',
  crossfader: 'the crossfader',
}

/** Live's "automation overridden" light of one control, switched on or off. */
function overrideLine(doc: Doc, node: DocNode, key: string, on: unknown): string {
  const verb = on === true ? 'overrode' : 're-enabled'
  if (node.type === 'song') return `${verb} the automation of the tempo`
  const thing = entry(OVERRIDDEN, key) ?? keyLabel(doc, node, key)
  return `${verb} the automation of ${thing} on ${place(node)}`
}
