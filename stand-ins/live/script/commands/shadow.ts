/*
 * Gives a track a shadow or takes it away, where a shadow is a map from clip ids to file paths,
 * kept in live.addOns.shadows under the track's id. Setting one swaps in a newly built map, so
 * clips that the command leaves out drop out of it.
 */
import { isPlainObject } from '@vantoro/core'
import { existsSync } from 'node:fs'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { text, type Command, type Result } from './fields.ts'

/** A track beside the Set's own that plays files in the place of a track's clips. */
export function shadow(live: Live, command: Command): Result {
  const { set, rig, addOns } = live
  const track = set.get(text(command, 'id'), 'track')
  if (addOns.declinesShadow(track.id, command.retry === true)) return { declined: true }
  const most = rig.edition.limits.tracks ?? Infinity
  const present = addOns.shadows.get(track.id)
  // Shadows use up the track limit too: with a limit of 8, 6 tracks and 2 shadows leave no room. A
  // track that already has one skips this check, since it adds none.
  if (!present && set.tree.order('tracks').length + addOns.shadows.size >= most) {
    throw new Refusal('no_room', 'This edition of Live has no room for another track')
  }
  const clips = isPlainObject(command.clips) ? Object.entries(command.clips) : []
  const failed: Record<string, string> = {}
  const playing = new Map<string, string>()
  for (const [clip, path] of clips) {
    if (existsSync(String(path))) playing.set(clip, String(path))
    else failed[clip] = 'The file isn’t there'
  }
  addOns.shadows.set(track.id, playing)
  // Counts clips new to the shadow: going from a and b to b and c gives 1, even if b's path
  // changed.
  const made = [...playing.keys()].filter((clip) => !present?.has(clip)).length
  return { track: !present, made, failed }
}

export function unshadow(live: Live, command: Command): Result {
  live.addOns.shadows.delete(text(command, 'id'))
  return {}
}
