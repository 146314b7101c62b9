// Live's one flat list of tracks, in which each group is followed by what it holds.
import { Refusal } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

export const groupOf = (track: LiveObject): string | null =>
  typeof track.props.group === 'string' ? track.props.group : null

function isInside(set: OpenSet, track: LiveObject, group: string): boolean {
  let at = groupOf(track)
  while (at !== null && at !== group) at = groupOf(set.get(at))
  return at === group
}

/** The track with everything it holds, in Live's order. */
export function blockOf(set: OpenSet, track: LiveObject): string[] {
  return set.tree
    .order('tracks')
    .filter((id) => id === track.id || isInside(set, set.get(id), track.id))
}

export function membersOf(set: OpenSet, group: string): LiveObject[] {
  return set.tree
    .order('tracks')
    .map((id) => set.get(id))
    .filter((track) => groupOf(track) === group)
}

/** The group that a track gets by standing at this place of the list, and no other. */
export function groupAt(set: OpenSet, index: number): string | null {
  const next = set.tree.order('tracks')[index]
  return next === undefined ? null : groupOf(set.get(next))
}

/** Whether every track in the list stands in the run of its group, the moved one in its new one. */
function nests(set: OpenSet, list: readonly string[], moved: string, into: string | null): boolean {
  const open: string[] = []
  for (const id of list) {
    const group = id === moved ? into : groupOf(set.get(id))
    while (open.length > 0 && open.at(-1) !== group) open.pop()
    if (group !== null && open.length === 0) return false
    open.push(id)
  }
  return true
}

/** Drags a track, with what it holds, before another one and into a group. */
export function dragTrack(
  set: OpenSet,
  track: LiveObject,
  before: string | null,
  group: string | null,
): void {
  set.ask({ do: 'layout', object: track })
  const stale = new Refusal('stale', 'The tracks have changed: this drag no longer fits')
  const block = blockOf(set, track)
  const list = set.tree.order('tracks')
  if (before !== null && !list.includes(before)) throw stale
  if (group !== null && (set.tree.get(group)?.props.kind !== 'group' || block.includes(group)))
    throw stale

  const rest = list.filter((id) => !block.includes(id))
  let at = rest.length
  if (before !== null) {
    const from = list.slice(list.indexOf(before)).find((id) => !block.includes(id))
    if (from !== undefined) at = rest.indexOf(from)
  }
  const arranged = [...rest.slice(0, at), ...block, ...rest.slice(at)]
  if (!nests(set, arranged, track.id, group)) throw stale
  if (groupOf(track) !== group) set.tree.set(track, 'group', group)
  set.tree.arrange('tracks', arranged)
}
