// Live shows tracks under names of its own making until somebody types one: "2-Operator". After a move,
// a load or a first clip the new name comes a moment later. The setting is that moment in milliseconds.
import { asText } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { isDelay, type Habit } from './habit.ts'
import { wordHere } from './language.ts'

const LETTERS = 'ABCDEFGHIJKL'
const NAMING_KEYS = new Set(['nameOwn', 'kind'])
const isTrack = ({ type }: LiveObject): boolean => type === 'track' || type === 'return'

export const names: Habit = {
  start: 100,
  accepts: isDelay,
  derives: true,
  /** Another version of Live may have named them otherwise. */
  opened: (set) => set.build(() => showAll(set)),
  /** Nobody can save a Set before its names have followed. */
  saving: (set) => set.edit('live', '', () => showAll(set)),
  /** What is typed is the track's own name; the one it shows follows from that. */
  wish: (_set, object, props) => {
    if (!isTrack(object)) return props
    const { name, ...rest } = props
    const typed = 'nameOwn' in props ? props.nameOwn : name
    return typeof typed === 'string' ? { ...rest, nameOwn: typed.trim() } : rest
  },
  /** A device whose name is deleted has the one again that it came with. */
  keep: (_set, { object: { type, props }, key, value }) =>
    type === 'device' && key === 'name' && value === '' ? (props.insertName ?? value) : value,
  settle: (set, changes, setting) => {
    let others = false
    for (const change of changes) {
      if (change.what === 'ordered') others ||= /^(?:tracks|returns|devices:.*)$/.test(change.key)
      else if (change.what === 'inside' || change.what === 'lane') continue
      else if (isTrack(change.object)) {
        if (change.what === 'added' || (change.what === 'set' && NAMING_KEYS.has(change.key))) {
          show(set, change.object)
        }
      } else if (change.object.type === 'device' || change.object.type === 'clip') {
        others ||= change.what !== 'set' || change.key === 'name'
      }
    }
    if (others) set.later(Number(setting), () => showAll(set))
  },
}

function showAll(set: OpenSet): void {
  for (const key of ['tracks', 'returns'])
    for (const id of set.tree.order(key)) show(set, set.get(id))
}

function show(set: OpenSet, track: LiveObject): void {
  if (!set.tree.has(track.id)) return
  const name = track.type === 'return' ? returnName(set, track) : trackName(set, track)
  if (name !== track.props.name) set.tree.set(track, 'name', name)
}

function returnName(set: OpenSet, { id, props }: LiveObject): string {
  const first = set.tree.order(`devices:${id}`)[0]
  const rest = props.nameOwn || (first && set.get(first).props.name) || wordHere(set, 'Return')
  return `${LETTERS[set.tree.order('returns').indexOf(id)] ?? ''}-${asText(rest)}`
}

function trackName(set: OpenSet, track: LiveObject): string {
  const place = String(set.tree.order('tracks').indexOf(track.id) + 1)
  const own = asText(track.props.nameOwn)
  if (own) return own.replace(/^#+/, (signs) => place.padStart(signs.length, '0'))
  return `${place}-${REST[asText(track.props.kind) as keyof typeof REST](set, track.id, track.props)}`
}

const REST = {
  group: (set: OpenSet) => wordHere(set, 'Group'),
  midi: (set: OpenSet, id: string): string => {
    const devices = set.tree.order(`devices:${id}`).map((device) => set.get(device))
    const instrument = devices.find(({ props }) => props.kind === 'instrument')
    return asText(instrument?.props.name ?? wordHere(set, 'MIDI'))
  },
  audio: (set: OpenSet, id: string, props: Props): string => {
    const clips = set.tree.children(id, 'clip')
    if (clips.length === 0) return wordHere(set, 'Audio')
    if (clips.length === 1) return asText(clips[0]!.props.name)
    return /^\d+-(.*)$/s.exec(asText(props.name))?.[1] ?? wordHere(set, 'Audio')
  },
}
