// A copy of an object with all that is in it: every part has an id of its own, and what the parts say of
// each other they say of the copies.
import { envelopeId, newId } from '@vantoro/core'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameProps, renameTarget, type Rename } from '../set/references.ts'
import { blockOf } from './layout.ts'

function copyAll(set: OpenSet, objects: readonly LiveObject[], changes: Props = {}): Rename {
  const ids = new Map<string, string>()
  const rename: Rename = (id) => ids.get(id) ?? id
  const copy = (object: LiveObject): void => {
    const props = renameProps(object.type, structuredClone(object.props), rename)
    const parent = object.parent === null ? null : rename(object.parent)
    const id = object.type === 'envelope' ? envelopeId(parent!, props.target as string) : newId(12)
    ids.set(object.id, id)
    set.tree.add({ ...object, id, parent, props })
    // Devices first: envelopes and lanes name them.
    const inside = set.tree.children(object.id)
    const rank = ({ type }: LiveObject): number => (type === 'device' || type === 'take' ? 0 : 1)
    for (const child of inside.toSorted((a, b) => rank(a) - rank(b))) copy(child)
    for (const list of [`devices:${object.id}`, `takes:${object.id}`]) {
      const order = set.tree.order(list)
      if (order.length > 0) set.tree.arrange(list.replace(object.id, id), order.map(rename))
    }
    for (const lane of set.tree.lanesOf(object.id)) {
      set.tree.putLane({ ...lane, parent: id, target: renameTarget(lane.target, rename) })
    }
  }
  for (const object of objects) copy(object)
  for (const object of objects) {
    const made = set.get(rename(object.id))
    for (const [key, value] of Object.entries(changes)) set.tree.set(made, key, value)
  }
  return rename
}

/** Puts the copy right behind the object, as Live does. */
export function duplicate(set: OpenSet, object: LiveObject): LiveObject {
  const behind = (list: string, after: string, copies: readonly string[]): void => {
    const order = set.tree.order(list)
    set.tree.arrange(list, order.toSpliced(order.indexOf(after) + 1, 0, ...copies))
  }
  if (object.type === 'track') {
    const block = blockOf(set, object)
    const rename = copyAll(
      set,
      block.map((id) => set.get(id)),
    )
    behind('tracks', block.at(-1)!, block.map(rename))
    return set.get(rename(object.id))
  }
  if (object.type === 'clip' && object.props.view === 'arrangement') {
    const start = (object.props.start as number) + (object.props.length as number)
    return set.get(copyAll(set, [object], { start })(object.id))
  }
  if (object.type === 'clip') {
    const scenes = set.tree.order('scenes')
    const scene = scenes[scenes.indexOf(object.props.scene as string) + 1]
    return set.get(copyAll(set, [object], scene === undefined ? {} : { scene })(object.id))
  }
  const copy = set.get(copyAll(set, [object])(object.id))
  if (object.type === 'device') behind(`devices:${object.parent}`, object.id, [copy.id])
  if (object.type === 'scene') {
    behind('scenes', object.id, [copy.id])
    for (const track of set.tree.order('tracks')) {
      const clips = set.tree
        .children(track, 'clip')
        .filter(({ props }) => props.scene === object.id)
      copyAll(set, clips, { scene: copy.id })
    }
  }
  return copy
}
