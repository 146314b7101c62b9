import { remove } from '../../actions/remove.ts'
import type { Live } from '../../live.ts'
import type { LiveObject } from '../../set/objects.ts'
import type { OpenSet } from '../../set/open-set.ts'
import { text, type Command, type Result } from './fields.ts'

/** A take lane that can't be deleted is put out of the way: it says so, and plays nothing. */
function muteTake(set: OpenSet, take: LiveObject): void {
  set.put(take, { name: '(deleted)' })
  for (const clip of set.tree.children(take.parent!, 'clip')) {
    if (clip.props.take === take.id) set.put(clip, { muted: true })
  }
}

export function deleteObject(live: Live, command: Command): Result {
  const id = text(command, 'id')
  // An earlier command of the request may have taken it along: a group its tracks.
  if (live.set.scriptPending?.hasEnded(id)) return {}
  const object = live.set.get(id)
  if (object.type === 'take' && live.services.devices !== 'ready') muteTake(live.set, object)
  else remove(live.set, object)
  return {}
}
