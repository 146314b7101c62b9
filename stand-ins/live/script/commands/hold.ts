/*
 * Sets or lifts a hold on a device or on what is inside it; any `on` but `true` lifts it.
 */
import { changeInner, innerAt } from '../../actions/inner-devices.ts'
import type { Live } from '../../live.ts'
import { maybeText, text, type Command, type Result } from './fields.ts'

/** Switches a device off: until its delete, or until the app lets it go. */
export function hold({ set, addOns: { holds } }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const on = command.on === true
  const inner = maybeText(command, 'inner')
  // A hold for a delete has a mark of its own and stays out of `holds`; `inner` isn't looked at
  // then.
  if (command.why === 'delete') set.tree.set(device, '_deleting', on)
  else if (inner === undefined) {
    set.tree.set(device, '_held', on)
    if (on) holds.add(device.id)
    else holds.delete(device.id)
  } else {
    // `*` names no single inner device, so there is none to look up.
    if (inner !== '*') innerAt(device, inner)
    changeInner(set, device, inner, () => ({ held: on }))
  }
  return { held: on }
}
