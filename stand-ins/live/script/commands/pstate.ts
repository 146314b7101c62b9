/*
 * Reads a sound from a file, gives it to the plug-in of a device or to an inner one, and answers
 * with its digest.
 */
import { writeFileSync } from 'node:fs'
import { pluginAt } from '../../actions/plugins.ts'
import { markedState } from '../../devices/contents.ts'
import type { Live } from '../../live.ts'
import { bytesOf, maybeText, text, type Command, type Result } from './fields.ts'

/** Gives a plug-in another sound, and keeps the one it had. */
export function pstate({ set }: Live, command: Command): Result {
  const device = set.get(text(command, 'id'), 'device')
  const plugin = pluginAt(set, device, maybeText(command, 'inner'))
  const given = bytesOf(command)
  // Any marking comes first, so that the digest and the comparison go by the bytes that the
  // plug-in gets.
  const sound = set.habits.has('soundOther') ? markedState(given, 'own') : given
  const { sound: before } = plugin
  const now = { pstate: plugin.digestOf(sound) }
  // With equal bytes nothing is given, and no backup is written.
  if (before && Buffer.compare(before, sound) === 0) return { ...now, same: true }
  const backup = before && maybeText(command, 'backup')
  // Written before the new sound goes in: if the writing fails, the error leaves the plug-in as it
  // was.
  if (backup !== undefined) writeFileSync(backup, before!)
  plugin.give(sound)
  return { ...now, ...(backup !== undefined && { backup }) }
}
