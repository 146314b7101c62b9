/*
 * Looks up each track in `ids` and links them by the token; without one, `linkTracks` gets `null`.
 */
import { linkTracks } from '../../actions/tracks.ts'
import type { Live } from '../../live.ts'
import { maybeText, texts, type Command, type Result } from './fields.ts'

export function link({ set }: Live, command: Command): Result {
  const tracks = texts(command, 'ids').map((id) => set.get(id, 'track'))
  linkTracks(set, tracks, maybeText(command, 'token') ?? null)
  return {}
}
