// The node types of a session: where each may stand, and which keys it may hold.
import { MASTER_ID, SONG_ID } from '../base/index.ts'
import { ENVELOPE_KEYS, LANE_KEYS } from './automation-keys.ts'
import { CLIP_FAMILIES, CLIP_KEYS, NOTE_KEYS, SCENE_KEYS } from './clip-keys.ts'
import { CONFLICT_KEYS } from './conflict-keys.ts'
import { DEVICE_FAMILIES } from './device-families.ts'
import { DEVICE_KEYS } from './device-keys.ts'
import { belongsTo } from './key-family.ts'
import { GROOVE_KEYS, LOCATOR_KEYS, SONG_FAMILIES, SONG_KEYS } from './song-keys.ts'
import {
  MASTER_FAMILIES,
  MASTER_KEYS,
  RETURN_FAMILIES,
  RETURN_KEYS,
  TAKE_KEYS,
  TRACK_FAMILIES,
  TRACK_KEYS,
} from './track-keys.ts'
import type { KeyTable, NodeType, NodeTypeRecord, ValueSpec } from './types.ts'

export const NODE_TYPES: readonly NodeType[] = [
  'song',
  'master',
  'track',
  'return',
  'scene',
  'clip',
  'note',
  'envelope',
  'device',
  'lane',
  'locator',
  'groove',
  'take',
  'conflict',
]

const MIXER: readonly NodeType[] = ['track', 'return', 'master']

// A Map, since keys come from outside: "constructor" must be unknown like any other.
const keys = (table: KeyTable): ReadonlyMap<string, ValueSpec> => new Map(Object.entries(table))

export const SCHEMA: Readonly<Record<NodeType, NodeTypeRecord>> = {
  song: {
    parents: [],
    ordered: false,
    singleton: SONG_ID,
    props: keys(SONG_KEYS),
    dynamic: SONG_FAMILIES,
  },
  master: {
    parents: ['song'],
    ordered: false,
    singleton: MASTER_ID,
    props: keys(MASTER_KEYS),
    dynamic: MASTER_FAMILIES,
  },
  track: { parents: ['song'], ordered: true, props: keys(TRACK_KEYS), dynamic: TRACK_FAMILIES },
  return: { parents: ['song'], ordered: true, props: keys(RETURN_KEYS), dynamic: RETURN_FAMILIES },
  scene: { parents: ['song'], ordered: true, props: keys(SCENE_KEYS) },
  clip: { parents: ['track'], ordered: false, props: keys(CLIP_KEYS), dynamic: CLIP_FAMILIES },
  note: { parents: ['clip'], ordered: false, props: keys(NOTE_KEYS) },
  envelope: { parents: ['clip'], ordered: false, props: keys(ENVELOPE_KEYS) },
  device: { parents: MIXER, ordered: true, props: keys(DEVICE_KEYS), dynamic: DEVICE_FAMILIES },
  lane: { parents: MIXER, ordered: false, props: keys(LANE_KEYS) },
  locator: { parents: ['song'], ordered: false, props: keys(LOCATOR_KEYS) },
  groove: { parents: ['song'], ordered: false, props: keys(GROOVE_KEYS) },
  take: { parents: ['track'], ordered: true, props: keys(TAKE_KEYS) },
  conflict: { parents: ['song'], ordered: false, props: keys(CONFLICT_KEYS) },
}

const nodeTypes: ReadonlySet<unknown> = new Set(NODE_TYPES)

export const isNodeType = (value: unknown): value is NodeType => nodeTypes.has(value)

// The fixed keys of each type and the family keys met so far: every key of every edit is looked up, and
// trying the families costs up to a hundred times as much. Ids in keys come from outside, so a full
// cache is cleared.
const MOST_REMEMBERED = 10_000
const remembered = new Map(NODE_TYPES.map((type) => [type, new Map(SCHEMA[type].props)]))

/** The spec of a key, or null when the type knows no such key. */
export function specFor(type: NodeType, key: string): ValueSpec | null {
  const specs = remembered.get(type)!
  const known = specs.get(key)
  if (known) return known
  const { props, dynamic } = SCHEMA[type]
  const spec = dynamic?.find((family) => belongsTo(family, key))?.spec ?? null
  if (!spec) return null
  if (specs.size < MOST_REMEMBERED) specs.set(key, spec)
  else remembered.set(type, new Map(props).set(key, spec))
  return spec
}
