/*
 * Hands a track's new kind, its properties and the `keep` list to `retypeTrack`, and turns skipped
 * routings into warnings.
 */
import { retypeTrack } from '../../actions/tracks.ts'
import type { Live } from '../../live.ts'
import {
  propsOf,
  routingWarnings,
  text,
  texts,
  withWarnings,
  type Command,
  type Result,
} from './fields.ts'

export function retype({ set }: Live, command: Command): Result {
  const track = set.get(text(command, 'id'), 'track')
  const props = propsOf(command)
  // Whatever isn't `audio` counts as `midi`.
  const kind = command.kind === 'audio' ? 'audio' : 'midi'
  const { skipped } = retypeTrack(set, track, kind, props, texts(command, 'keep'))
  return withWarnings(routingWarnings(props, skipped))
}
