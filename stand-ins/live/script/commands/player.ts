/*
 * Carries out one operation on Players, chosen by `op`. All but `droptaps` first look up the track
 * and build a place, which `put`, `remove` and `clear` hand to the add-ons. `render` freezes the
 * track instead.
 */
import type { Live } from '../../live.ts'
import { instrumentsOf } from '../../habits/chain.ts'
import { Refusal } from '../../set/objects.ts'
import type { PlayerKind, PlayerPlace } from '../add-ons.ts'
import { given, maybeNumber, maybeText, text, type Command, type Result } from './fields.ts'

const KINDS: readonly PlayerKind[] = ['instrument', 'effect', 'tap', 'dry']

/** Players stand on tracks beside the Set's own devices, and are no part of the tree. */
export function player(live: Live, command: Command): Result {
  const { set, addOns } = live
  const op = text(command, 'op')
  // This comes before the track is looked up, since it needs no `id`.
  if (op === 'droptaps') {
    addOns.dropTaps()
    return {}
  }
  const track = set.owner(text(command, 'id'))
  // An unknown or absent kind becomes `instrument`, and so meets the check for an occupied track
  // below. An empty `after` counts as absent.
  const place: PlayerPlace = {
    id: track.id,
    kind: KINDS.find((known) => known === command.kind) ?? 'instrument',
    ...given({
      after: maybeText(command, 'after') || undefined,
      inner: maybeText(command, 'inner'),
      key: maybeText(command, 'key'),
    }),
  }
  const link = maybeNumber(command, 'link')
  switch (op) {
    case 'put':
      if (!live.pluginList.hasPlayer)
        throw new Refusal('not_installed', 'The Player isn’t installed')
      // The device to stand after is looked up before anything is put.
      if (place.after !== undefined) set.get(place.after, 'device')
      // Only a Player of the kind `instrument` needs a track without one; the other kinds can join
      // an instrument.
      if (place.kind === 'instrument' && instrumentsOf(set, track.id).length > 0) {
        throw new Refusal('occupied', 'The track has an instrument')
      }
      // Without a `link`, a put takes 1, whereas `remove` passes the absence on.
      return addOns.putPlayer({ ...place, link: link ?? 1 }, command.retry === true)
    case 'remove':
      addOns.removePlayer(place, link)
      return {}
    case 'clear':
      addOns.clear(place)
      return {}
    case 'render':
      if (track.props.frozen === true) throw new Refusal('frozen', 'The track is frozen')
      if (set.ui.playing) throw new Refusal('busy', 'Live freezes no track while the song plays')
      live.playerFeed.freeze(track.id)
      // Milliseconds become seconds: a `freezeMs` of 2500 is answered as 2.5. The command doesn't
      // wait for that time to pass.
      return { seconds: live.options.freezeMs / 1000 }
    default:
      throw new Refusal('protocol', `Players have no “${op}”`)
  }
}
