// Applies new values to an existing object, from any source.
import { nameChains } from './racks.ts'
import { Refusal, type LiveObject, type Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

export function change(
  set: OpenSet,
  object: LiveObject,
  props: Props,
): { written: string[]; skipped: string[] } {
  set.ask({ do: 'set', object, props })
  if (typeof props.scene === 'string') set.get(props.scene, 'scene')
  if (props.frozen === true && set.ui.playing) {
    throw new Refusal('busy', 'Live freezes no track while the song plays')
  }
  if (props.frozen === true && object.props.kind === 'group') {
    throw new Refusal('failed', 'Live freezes a group’s tracks, not the group')
  }
  // These have commands of their own: a track isn't moved by naming another group.
  const { group: _, kind: __, take: ___, view: ____, ...rest } = props
  return set.put(object, nameChains(set, object, rest))
}
