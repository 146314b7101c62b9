import { readClip } from '../../file/presets.ts'
import { changeNotes } from '../../actions/notes.ts'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { text, type Command, type Result } from './fields.ts'

/** Makes a clip like another computer's copy of it; its place in the Set stays. */
export function clipcopy({ set }: Live, command: Command): Result {
  const clip = set.get(text(command, 'id'), 'clip')
  const copy = readClip(text(command, 'path'))
  if (!copy) throw new Refusal('unreadable', 'The copy can’t be read')
  if (copy.props.kind !== clip.props.kind)
    throw new Refusal('kind', 'The copy is another kind of clip')
  const { view: _, kind: __, scene: ___, start: ____, take: _____, ...props } = copy.props
  set.ask({ do: 'set', object: clip, props })
  set.put(clip, props)
  set.tree.fill(clip, copy.inside)
  // A copy names its envelopes' targets by the numbers of another Set, so it comes without them.
  for (const { id } of set.tree.children(clip.id, 'envelope')) set.tree.remove(id)
  for (const lane of set.tree.lanesOf(clip.id)) set.tree.dropLane(lane)
  if (clip.props.kind === 'midi') {
    const remove = set.tree.children(clip.id, 'note').map(({ id }) => id)
    changeNotes(set, clip, { remove, add: copy.notes.map((note) => ({ props: note })) })
  }
  return {}
}
