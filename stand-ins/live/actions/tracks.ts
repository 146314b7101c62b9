import { startProps } from '../set/keys.ts'
import { Refusal, missing } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { change } from './change.ts'
import { groupAt, groupOf, membersOf } from './layout.ts'

/** The track plays what comes in, and not its clips. */
export const MONITOR_IN = 0

/** What the script says of a track's state in Live, beside its settings. */
export const trackState = ({ monitor }: Props): Props => ({
  _armed: false,
  _monitorIn: monitor === MONITOR_IN,
  _arrOff: false,
})

/** `on`: those of a return are off until somebody switches them on. */
export function sendsOf(set: OpenSet, on = true): Props {
  const sends: Props = {}
  for (const id of set.tree.order('returns')) {
    sends[`send:${id}`] = 0
    sends[`sendOn:${id}`] = on
  }
  return sends
}

export function addTrack(
  set: OpenSet,
  given: { id?: string; kind: 'midi' | 'audio' | 'group'; index?: number; props?: Props },
): LiveObject {
  const { id = set.options.newId(12), kind, props = {} } = given
  set.ask({ do: 'create', type: 'track', parent: set.song, props: { ...props, kind } })
  const list = set.tree.order('tracks')
  const index = Math.max(0, Math.min(given.index ?? list.length, list.length))
  const midi = kind === 'midi'
  const track = set.tree.add({
    id,
    type: 'track',
    parent: 'song',
    props: {
      ...startProps('track'),
      ...sendsOf(set),
      ...trackState({}),
      kind,
      group: groupAt(set, index),
      // A MIDI track plays nothing by itself until an instrument gives it sound.
      ...(midi && { outType: 'none', _audioOut: false }),
    },
  })
  set.tree.arrange('tracks', list.toSpliced(index, 0, id))
  const { kind: _, group: __, frozen: ___, ...rest } = props
  set.put(track, rest)
  return track
}

/** Live makes a group only around tracks that are there, all of one level. */
export function groupTracks(
  set: OpenSet,
  given: { id?: string; members: readonly string[]; props?: Props },
): LiveObject {
  const members = given.members.map((id) => set.get(id, 'track'))
  const first = members[0]
  if (!first) throw missing('track')
  set.ask({ do: 'layout', object: first })
  const level = groupOf(first)
  if (members.some((track) => groupOf(track) !== level)) {
    throw new Refusal('failed', 'Only tracks of one level can be grouped')
  }
  const list = set.tree.order('tracks')
  const index = Math.min(...members.map((track) => list.indexOf(track.id)))
  const { id, props } = given
  const group = addTrack(set, {
    kind: 'group',
    index,
    ...(id !== undefined && { id }),
    ...(props && { props }),
  })
  if (groupOf(group) !== level) set.tree.set(group, 'group', level)
  for (const track of members) set.tree.set(track, 'group', group.id)
  gather(set, group)
  return group
}

/** Brings a group's tracks together right after it, in the order they had. */
function gather(set: OpenSet, group: LiveObject): void {
  const list = set.tree.order('tracks')
  const held = new Set([group.id])
  for (const id of list) {
    const parent = groupOf(set.get(id))
    if (parent !== null && held.has(parent)) held.add(id)
  }
  const block = [group.id, ...list.filter((id) => id !== group.id && held.has(id))]
  const before = list.slice(0, list.indexOf(group.id)).filter((id) => !held.has(id))
  const after = list.slice(list.indexOf(group.id)).filter((id) => !held.has(id))
  set.tree.arrange('tracks', [...before, ...block, ...after])
}

export function ungroup(set: OpenSet, group: LiveObject): void {
  if (group.props.kind !== 'group') throw new Refusal('failed', 'Only a group can be dissolved')
  set.ask({ do: 'layout', object: group })
  const level = groupOf(group)
  for (const track of membersOf(set, group.id)) set.tree.set(track, 'group', level)
  set.tree.arrange(
    'tracks',
    set.tree.order('tracks').filter((id) => id !== group.id),
  )
  set.tree.remove(group.id)
}

/** A track of another kind takes the place of this one, under its id; automation goes. */
export function retypeTrack(
  set: OpenSet,
  track: LiveObject,
  kind: 'midi' | 'audio',
  props: Props,
  keep: readonly string[],
): { skipped: string[] } {
  set.ask({ do: 'retype', object: track })
  if (set.tree.children(track.id, 'clip').length > 0) {
    throw new Refusal('holds', 'The track holds clips, which another kind of track can’t take')
  }
  for (const lane of set.tree.lanesOf(track.id)) set.tree.dropLane(lane)
  for (const child of set.tree.children(track.id)) {
    if (keep.includes(child.id)) continue
    const key = `${child.type}s:${track.id}`
    set.tree.arrange(
      key,
      set.tree.order(key).filter((id) => id !== child.id),
    )
    set.tree.remove(child.id)
  }
  set.tree.set(track, 'kind', kind)
  if (kind === 'midi') {
    set.tree.set(track, '_audioOut', false)
    set.tree.set(track, 'outType', 'none')
  } else if ('_audioOut' in track.props) set.tree.set(track, '_audioOut', true)
  const { kind: _, group: __, frozen: ___, ...rest } = props
  return set.put(track, rest)
}

/** Tracks that share a token are linked; null takes a track out of its link. */
export function linkTracks(
  set: OpenSet,
  tracks: readonly LiveObject[],
  token: string | null,
): void {
  for (const track of tracks) change(set, track, { link: token })
}
