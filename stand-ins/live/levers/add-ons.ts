// A person listens to, deletes, or turns on again the app's add-ons.
import type { ScoredClip } from '../../player/index.ts'
import { changeInner } from '../actions/inner-devices.ts'
import type { Live } from '../live.ts'
import type { Player } from '../script/add-ons.ts'
import { missing } from '../set/objects.ts'

/** The Players on a track, each with the clips that it plays. */
export const listen = (
  { addOns, playerHost }: Live,
  { track }: { track: string },
): (Player & { clips: ScoredClip[] })[] =>
  addOns.players
    .filter(({ id }) => id === track)
    .map((player) => ({ ...player, clips: playerHost.clipsOf(player.link) }))

export function deletePlayer({ addOns }: Live, { link }: { link: number }): void {
  if (!addOns.players.some((player) => player.link === link)) throw missing('Player')
  addOns.playerDeleted(link)
}

export function deleteShadow({ addOns }: Live, { track }: { track: string }): void {
  if (!addOns.shadows.has(track)) throw missing('shadow track')
  addOns.shadowDeleted(track)
}

/** Turns on a device that is kept off, on a track or at a path in a rack. */
export const turnOn = (live: Live, { id, inner }: { id: string; inner?: string }): void => {
  const { set, addOns } = live
  const device = set.get(id, 'device')
  set.edit('person', 'Device On', () => {
    if (inner !== undefined) changeInner(set, device, inner, () => ({ held: false }))
    else {
      addOns.holds.delete(id)
      set.tree.set(device, '_held', false)
    }
  })
}
