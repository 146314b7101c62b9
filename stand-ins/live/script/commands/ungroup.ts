/*
 * Looks the id up as a track, then leaves the work to the shared action.
 */
import { ungroup as dissolve } from '../../actions/tracks.ts'
import type { Live } from '../../live.ts'
import { text, type Command, type Result } from './fields.ts'

export function ungroup({ set }: Live, command: Command): Result {
  dissolve(set, set.get(text(command, 'id'), 'track'))
  return {}
}
