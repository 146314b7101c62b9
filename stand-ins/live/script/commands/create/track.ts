import { addTrack, groupTracks } from '../../../actions/tracks.ts'
import type { Live } from '../../../live.ts'
import { Refusal } from '../../../set/objects.ts'
import { given, maybeNumber, propsOf, text, texts, type Command } from '../fields.ts'

/** A group has the tracks that it is made around; any other track has a place in the list. */
export function createTrack({ set }: Live, command: Command): void {
  const id = text(command, 'id')
  const props = propsOf(command)
  if (Array.isArray(command.members)) {
    groupTracks(set, { id, members: texts(command, 'members'), props })
  } else if (props.kind === 'group') {
    throw new Refusal('failed', 'Live makes a group only around tracks')
  } else {
    const kind = props.kind === 'audio' ? 'audio' : 'midi'
    addTrack(set, { id, kind, props, ...given({ index: maybeNumber(command, 'index') }) })
  }
}
