/*
 * Moves a device, a clip or a take lane, each by its own action, after looking up the object and
 * its new parent. Other types are refused.
 */
import { moveClip } from '../../actions/clips.ts'
import { moveDevice } from '../../actions/devices.ts'
import { reorder } from '../../actions/objects.ts'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { given, maybeNumber, text, type Command, type Result } from './fields.ts'

export function move({ set }: Live, command: Command): Result {
  const object = set.get(text(command, 'id'))
  const parent = set.owner(text(command, 'parent'))
  const index = maybeNumber(command, 'index')
  switch (object.type) {
    case 'device':
      moveDevice(set, object, parent, index)
      return {}
    case 'clip':
      // Without a `start` the field is left out, so `moveClip` is told only the track.
      moveClip(set, object, { track: parent, ...given({ start: maybeNumber(command, 'start') }) })
      return {}
    case 'take': {
      if (parent.id !== object.parent) {
        throw new Refusal('failed', 'A take lane stays on its track')
      }
      const key = `takes:${parent.id}`
      const others = set.tree.order(key).filter((id) => id !== object.id)
      // The index counts the other lanes, without the moved one: in the order A, B, C, moving A to
      // index 1 leaves B, C and puts A before C. No index, or one past the end, gives `null`.
      reorder(set, key, object.id, others[index ?? others.length] ?? null)
      return {}
    }
    default:
      throw new Refusal('failed', `A ${object.type} can’t be moved there`)
  }
}
