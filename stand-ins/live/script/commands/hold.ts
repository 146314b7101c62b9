import type { Live } from '../../live.ts'
import { maybeText, text, type Command, type Result } from './fields.ts'

/** Switches a device off: until its delete, or until the app lets it go. */
export function hold({ set, holds }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const on = command.on === true
  if (command.why === 'delete') {
    set.tree.set(device, '_deleting', on)
  } else if (maybeText(command, 'inner') === undefined) {
    set.tree.set(device, '_held', on)
    if (on) holds.add(device.id)
    else holds.delete(device.id)
  }
  return { held: on }
}
