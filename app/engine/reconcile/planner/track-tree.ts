// The document nests tracks by their "group" key; Live keeps one flat list in which a group track is
// followed by what it holds.
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { Shadow } from '../../live/index.ts'

/** No chain of groups or parents is followed further. */
export const MAX_DEPTH = 64

export type PlacedTrack = [track: DocNode, group: string | null]

/** The tracks as Live's list should have them, each with the group that it should be in. */
export function treeOrder(tracks: readonly DocNode[]): PlacedTrack[] {
  const byId = new Map(tracks.map((track) => [track.id, track]))
  const groupOf = (id: string): string | null => {
    const group = byId.get(textProp(byId.get(id), 'group') ?? '')
    return group?.props.kind === 'group' && group.id !== id ? group.id : null
  }
  const members = Map.groupBy(tracks, ({ id }) => groupOf(id))
  const placed = new Map<string, PlacedTrack>()
  const place = (track: DocNode, group: string | null): void => {
    if (placed.has(track.id)) return
    placed.set(track.id, [track, group])
    for (const member of members.get(track.id) ?? []) place(member, track.id)
  }
  for (const track of members.get(null) ?? []) place(track, null)
  // Of groups that hold each other the first becomes the outermost: none may lose all its tracks.
  for (const track of tracks) {
    if (groupsAround(track.id, groupOf).includes(track.id)) place(track, null)
  }
  return [...placed.values()]
}

export const liveGroupOf = (shadow: Shadow, track: string): string | null =>
  textProp(shadow.get(track), 'group') ?? null

/** From the track's own group outwards. */
export function groupsAround(track: string, groupOf: (track: string) => string | null): string[] {
  const groups: string[] = []
  for (let at = groupOf(track); at !== null && groups.length < MAX_DEPTH; at = groupOf(at)) {
    groups.push(at)
  }
  return groups
}

export const liveGroupsAround = (shadow: Shadow, track: string): string[] =>
  groupsAround(track, (id) => liveGroupOf(shadow, id))

/** Live's tracks in a group, at any depth. */
export const tracksInside = (shadow: Shadow, group: string): string[] =>
  (shadow.orders.get('tracks') ?? []).filter((id) => liveGroupsAround(shadow, id).includes(group))
