// The node types of a session: where each may stand, and which keys it may hold.
import { MASTER_ID, SONG_ID } from '../base/index.ts'
import { ENVELOPE_KEYS, LANE_KEYS } from './automation-keys.ts'
import { CLIP_KEYS, NOTE_KEYS, SCENE_KEYS } from './clip-keys.ts'
import { CONFLICT_KEYS } from './conflict-keys.ts'
import { DEVICE_KEYS } from './device-keys.ts'
import { GROOVE_KEYS, LOCATOR_KEYS, SONG_KEYS } from './song-keys.ts'
import { MASTER_KEYS, RETURN_KEYS, TAKE_KEYS, TRACK_KEYS } from './track-keys.ts'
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

// A Map, since keys come from outside: "constructor" must be unknown like any other.
const keys = (table: KeyTable): ReadonlyMap<string, ValueSpec> => new Map(Object.entries(table))

export const SCHEMA: Readonly<Record<NodeType, NodeTypeRecord>> = {
  song: { parents: [], ordered: false, singleton: SONG_ID, props: keys(SONG_KEYS) },
  master: { parents: ['song'], ordered: false, singleton: MASTER_ID, props: keys(MASTER_KEYS) },
  track: { parents: ['song'], ordered: true, props: keys(TRACK_KEYS) },
  return: { parents: ['song'], ordered: true, props: keys(RETURN_KEYS) },
  scene: { parents: ['song'], ordered: true, props: keys(SCENE_KEYS) },
  clip: { parents: ['track'], ordered: false, props: keys(CLIP_KEYS) },
  note: { parents: ['clip'], ordered: false, props: keys(NOTE_KEYS) },
  envelope: { parents: ['clip'], ordered: false, props: keys(ENVELOPE_KEYS) },
  device: { parents: ['track', 'return', 'master'], ordered: true, props: keys(DEVICE_KEYS) },
  lane: { parents: ['track', 'return', 'master'], ordered: false, props: keys(LANE_KEYS) },
  locator: { parents: ['song'], ordered: false, props: keys(LOCATOR_KEYS) },
  groove: { parents: ['song'], ordered: false, props: keys(GROOVE_KEYS) },
  take: { parents: ['track'], ordered: true, props: keys(TAKE_KEYS) },
  conflict: { parents: ['song'], ordered: false, props: keys(CONFLICT_KEYS) },
}

const nodeTypes: ReadonlySet<unknown> = new Set(NODE_TYPES)

export const isNodeType = (value: unknown): value is NodeType => nodeTypes.has(value)

/** The spec of a key, or null when the type knows no such key. */
export function specFor(type: NodeType, key: string): ValueSpec | null {
  const { props, dynamic } = SCHEMA[type]
  const spec = props.get(key)
  if (spec) return spec
  if (!dynamic) return null
  for (const family of dynamic) {
    if (key.startsWith(family.prefix) && family.suffix(key.slice(family.prefix.length))) {
      return family.spec
    }
  }
  return null
}
