/*
 * Copies a track, clip, scene or other object and gives the copy its place. A single Copier serves
 * the whole call, so parts copied later refer to the copies of earlier ones, and its id map is
 * what the caller gets back. Tracks, scenes and devices are also put into their ordered lists; a
 * clip's place lies in its start or scene instead.
 */
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { Copier } from './copy.ts'
import { blockOf } from './layout.ts'

/** Puts a copy right behind the object, as Live does. Returns the id of every copy by its original's. */
export function duplicate(set: OpenSet, object: LiveObject): ReadonlyMap<string, string> {
  const copier = new Copier(set, set)
  const copy = (one: LiveObject, changes: Props = {}): LiveObject => {
    const made = copier.copy(one, one.parent!)
    for (const [key, value] of Object.entries(changes)) set.tree.set(made, key, value)
    return made
  }
  const behind = (list: string, after: string, copies: readonly string[]): void => {
    const order = set.tree.order(list)
    set.tree.arrange(list, order.toSpliced(order.indexOf(after) + 1, 0, ...copies))
  }
  const { id, props } = object
  switch (object.type) {
    case 'track': {
      // The whole block is copied, and its copies go in behind the block's last track, not inside
      // it.
      const block = blockOf(set, object)
      const copies = block.map((one) => copy(set.get(one)))
      behind(
        'tracks',
        block.at(-1)!,
        copies.map((one) => one.id),
      )
      break
    }
    case 'clip': {
      if (props.view === 'arrangement') {
        // The copy starts where the original ends: a start of 4 and a length of 8 give 12.
        copy(object, { start: (props.start as number) + (props.length as number) })
        break
      }
      const scenes = set.tree.order('scenes')
      const next = scenes[scenes.indexOf(props.scene as string) + 1]
      // Behind the last scene there is no next one, and the copy keeps the scene of its original.
      copy(object, next === undefined ? {} : { scene: next })
      break
    }
    case 'scene': {
      // The scene comes first, because the copies of its clips need its new id.
      const made = copy(object)
      behind('scenes', id, [made.id])
      for (const track of set.tree.order('tracks')) {
        for (const clip of set.tree.children(track, 'clip')) {
          if (clip.props.scene === id) copy(clip, { scene: made.id })
        }
      }
      break
    }
    default: {
      const made = copy(object)
      if (object.type === 'device') behind(`devices:${object.parent}`, id, [made.id])
    }
  }
  // Copier notes nested parts as well, so the map also holds the devices and clips inside a copied
  // track.
  return copier.ids
}
