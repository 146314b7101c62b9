import { giveLoop } from '../../actions/contents.ts'
import type { Live } from '../../live.ts'
import { bytesOf, maybeText, text, type Command, type Result } from './fields.ts'

/** Puts a loop into a Looper, or clears it. */
export function loopset({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  giveLoop(set, device, maybeText(command, 'path') === undefined ? undefined : bytesOf(command))
  return {}
}
