import { readFileSync, writeFileSync } from 'node:fs'
import { isPlugin, soundWord } from '../../actions/devices.ts'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { maybeText, text, type Command, type Result } from './fields.ts'

/** Gives a plug-in another sound, and keeps the one it had. */
export function pstate({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  if (!isPlugin(device)) throw new Refusal('failed', 'The device is no plug-in')
  let sound: Uint8Array
  try {
    sound = readFileSync(text(command, 'path'))
  } catch {
    throw new Refusal('failed', 'the file can’t be read')
  }
  const before = device.inside?.sound
  const backup = maybeText(command, 'backup')
  const inside = { ...device.inside, sound }
  const words = soundWord(device.props, inside)
  if (before && Buffer.compare(before, sound) === 0) return { pstate: words._pstate!, same: true }
  if (before && backup !== undefined) writeFileSync(backup, before)
  set.tree.fill(device, inside)
  set.tree.set(device, '_pstate', words._pstate)
  return { pstate: words._pstate!, ...(before && backup !== undefined && { backup }) }
}
