import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import type { PlayerKind } from '../players.ts'
import { instrumentsOf } from '../../habits/chain.ts'
import { maybeNumber, maybeText, text, type Command, type Result } from './fields.ts'

const KINDS: readonly PlayerKind[] = ['instrument', 'effect', 'tap', 'dry']

/** Players stand on tracks beside the Set's own devices, and are no part of the tree. */
export function player(live: Live, command: Command): Result {
  const { set, players } = live
  const op = text(command, 'op')
  if (op === 'droptaps') {
    players.dropTaps()
    return {}
  }
  const id = set.owner(text(command, 'id')).id
  const kind = KINDS.find((known) => known === command.kind) ?? 'instrument'
  const after = maybeText(command, 'after') ?? null
  const place = { id, kind, ...(after !== null && { after }) }
  switch (op) {
    case 'put':
      if (after) set.get(after, 'device')
      if (kind === 'instrument' && instrumentsOf(set, id).length > 0) {
        throw new Refusal('occupied', 'The track has an instrument')
      }
      return players.put({ ...place, link: maybeNumber(command, 'link') ?? 0 })
    case 'remove':
      players.remove(place, maybeNumber(command, 'link'))
      return {}
    case 'clear':
      return {}
    case 'render':
      throw new Refusal('busy', 'This Live renders no tracks')
    default:
      throw new Refusal('protocol', `Players have no “${op}”`)
  }
}
