import { readFileSync, writeFileSync } from 'node:fs'
import { pluginAt } from '../../actions/plugins.ts'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { maybeText, text, type Command, type Result } from './fields.ts'

/** Gives a plug-in another sound, and keeps the one it had. */
export function pstate({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const plugin = pluginAt(set, device, maybeText(command, 'inner'))
  let sound: Uint8Array
  try {
    sound = readFileSync(text(command, 'path'))
  } catch {
    throw new Refusal('failed', 'the file can’t be read')
  }
  const { sound: before } = plugin
  const now = { pstate: plugin.wordFor(sound) }
  if (before && Buffer.compare(before, sound) === 0) return { ...now, same: true }
  const backup = before && maybeText(command, 'backup')
  if (backup !== undefined) writeFileSync(backup, before!)
  plugin.give(sound)
  return { ...now, ...(backup !== undefined && { backup }) }
}
