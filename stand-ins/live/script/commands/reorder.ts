/*
 * Changes an object's place in its order. Tracks are dragged, with a group if one is named; scenes
 * and returns are arranged in a list of their own.
 */
import { dragTrack } from '../../actions/layout.ts'
import { reorder as arrange } from '../../actions/objects.ts'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { maybeText, text, type Command, type Result } from './fields.ts'

/**
 * From an object's type to the name of its list; a type that isn't here is refused.
 */
const LISTS: Record<string, string> = { scene: 'scenes', return: 'returns' }

export function reorder({ set }: Live, command: Command): Result {
  const object = set.get(text(command, 'id'))
  // `null` stands for no object to come before.
  const before = maybeText(command, 'before') ?? null
  if (object.type === 'track') dragTrack(set, object, before, maybeText(command, 'group') ?? null)
  else {
    const list = LISTS[object.type]
    if (list === undefined) throw new Refusal('failed', `A ${object.type} has no order`)
    arrange(set, list, object.id, before)
  }
  return {}
}
