// Deleting: references to an object are cleared first, then it is removed with its contents.
import type { LiveObject, ObjectType } from '../set/objects.ts'
import { Refusal } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { dropEnvelopes } from './automation.ts'
import { blockOf } from './layout.ts'
import { SEND_PREFIXES } from '../set/references.ts'
import { targetReferences } from '../set/targets.ts'

type Detach = (set: OpenSet, object: LiveObject) => void

/**
 * Takes an id out of an ordered list, and writes the list only if the id was in it.
 */
const unlist = (set: OpenSet, key: string, id: string): void => {
  const list = set.tree.order(key)
  if (list.includes(id))
    set.tree.arrange(
      key,
      list.filter((other) => other !== id),
    )
}

const dropAutomation: Detach = (set, { id, type, parent }) => {
  // For a device only the track it stands on is searched; for a return, every track and every
  // return is, since any of them may automate its send to it.
  const tracks =
    type === 'device' ? [parent!] : [...set.tree.order('tracks'), ...set.tree.order('returns')]
  for (const track of tracks) {
    for (const lane of set.tree.lanesOf(track)) {
      if (targetReferences(lane.target, id)) set.tree.dropLane(lane)
    }
    dropEnvelopes(set, track, id)
  }
}

const DETACH: Partial<Record<ObjectType, Detach>> = {
  track: (set, track) => {
    // The block is worked out once, before anything changes, because it depends on the track order
    // and on the groups. Going backwards takes out what a group holds before the group itself. The
    // track is only unlisted here; takeOut removes it at the end.
    for (const id of blockOf(set, track).toReversed()) {
      unlist(set, 'tracks', id)
      if (id !== track.id) set.tree.remove(id)
    }
  },
  return: (set, object) => {
    dropAutomation(set, object)
    // The return is still listed at this point, so its send to itself is cleared along with the
    // others.
    for (const other of [...set.tree.order('tracks'), ...set.tree.order('returns')]) {
      const track = set.get(other)
      for (const prefix of SEND_PREFIXES) set.tree.set(track, prefix + object.id, undefined)
    }
    unlist(set, 'returns', object.id)
  },
  scene: (set, { id }) => {
    for (const other of set.tree.order('tracks')) {
      const track = set.get(other)
      // The track's list of scene ids is replaced by a filtered one, and only where it names this
      // scene.
      const noStop = track.props.noStop as string[]
      if (noStop.includes(id))
        set.tree.set(
          track,
          'noStop',
          noStop.filter((scene) => scene !== id),
        )
      for (const clip of set.tree.children(other, 'clip')) {
        // Clips belong to a track and refer to their scene by id, so removing the scene alone
        // would leave them pointing at nothing.
        if (clip.props.scene === id) set.tree.remove(clip.id)
      }
    }
    unlist(set, 'scenes', id)
  },
  take: (set, { id, parent }) => {
    for (const clip of set.tree.children(parent!, 'clip')) {
      // Clips in the lane are children of the track, not of the lane, and have to be found by
      // their `take`.
      if (clip.props.take === id) set.tree.remove(clip.id)
    }
    unlist(set, `takes:${parent}`, id)
  },
  device: (set, object) => {
    dropAutomation(set, object)
    unlist(set, `devices:${object.parent}`, object.id)
  },
  groove: (set, { id }) => {
    // A groove is referred to by a pair of properties, on the song as the default and on clips,
    // and both of a pair are cleared together.
    if (set.song.props.defaultGrooveId === id) {
      set.tree.set(set.song, 'defaultGroove', null)
      set.tree.set(set.song, 'defaultGrooveId', null)
    }
    for (const track of set.tree.order('tracks')) {
      for (const clip of set.tree.children(track, 'clip')) {
        if (clip.props.grooveId !== id) continue
        set.tree.set(clip, 'groove', null)
        set.tree.set(clip, 'grooveId', null)
      }
    }
  },
}

export function remove(set: OpenSet, object: LiveObject): void {
  // Refused before anything is asked or changed.
  if (object.type === 'song' || object.type === 'master') {
    throw new Refusal('failed', 'The Set itself can’t be deleted')
  }
  set.ask({ do: 'delete', object })
  takeOut(set, object)
}

/** Deletes without asking, for what takes the object's place at once. */
export function takeOut(set: OpenSet, object: LiveObject): void {
  // Detaching comes first, while the object and its lists can still be read. A type without an
  // entry in DETACH is simply removed.
  DETACH[object.type]?.(set, object)
  set.tree.remove(object.id)
}
