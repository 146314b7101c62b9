/*
 * Adds a clip to a track in two steps: first the clip with its other properties, then its groove.
 * A refused groove so costs a warning and not the clip.
 */
import { DEFAULT_LENGTH, addClip } from '../../../actions/clips.ts'
import { clipsBetween } from '../../../habits/lane-cut.ts'
import type { Live } from '../../../live.ts'
import { Refusal } from '../../../set/objects.ts'
import { given, maybeText, propsOf, text, texts, type Command } from '../fields.ts'

export function createClip({ set }: Live, command: Command): string[] {
  const track = set.get(text(command, 'parent'), 'track')
  const props = propsOf(command)
  if (props.view === 'arrangement' && Array.isArray(command.over)) {
    const over = texts(command, 'over')
    const start = Number(props.start ?? 0)
    // A length that is absent, 0 or no number counts as `DEFAULT_LENGTH`; start 8 and length 4
    // give the range 8 to 12.
    const end = start + (Number(props.length) || DEFAULT_LENGTH)
    // Checked before anything is added, and only if the command has an `over` list: each clip in
    // the range must be named there.
    if (clipsBetween(set, track.id, props.take, start, end).some(({ id }) => !over.includes(id))) {
      throw new Refusal('untold', 'The clip would cover one that isn’t named')
    }
  }
  const { groove, grooveId, ...rest } = props
  const wish = {
    id: text(command, 'id'),
    track,
    props: rest,
    ...given({ path: maybeText(command, 'path') }),
  }
  const clip = addClip(set, wish)
  try {
    if (groove !== undefined || grooveId !== undefined) {
      set.put(clip, given({ groove, grooveId }))
    }
    return []
  } catch (error) {
    // Any other error goes on to the caller, though the clip is in the Set by then.
    if (!(error instanceof Refusal)) throw error
    return [`groove: ${error.message}`]
  }
}
