import { remove } from '../../actions/remove.ts'
import type { Live } from '../../live.ts'
import { text, type Command, type Result } from './fields.ts'

export function deleteObject(live: Live, command: Command): Result {
  const id = text(command, 'id')
  // An earlier command of the request may have taken it along: a group its tracks.
  if (live.set.scriptNews?.ended(id)) return {}
  remove(live.set, live.set.get(id))
  return {}
}
