// A person puts away, or turns on again, what the app has put beside the Set.
import { changeInner } from '../actions/inner-devices.ts'
import type { Live } from '../live.ts'

export const deletePlayer = ({ beside }: Live, { link }: { link: number }): void =>
  beside.playerDeleted(link)

export const deleteShadow = ({ beside }: Live, { track }: { track: string }): void =>
  beside.shadowDeleted(track)

/** Turns on a device that is kept off, on a track or at a path in a rack. */
export const turnOn = (live: Live, { id, inner }: { id: string; inner?: string }): void => {
  const { set, beside } = live
  const device = set.get(id, 'device')
  set.edit('person', 'Device On', () => {
    if (inner !== undefined) changeInner(set, device, inner, () => ({ held: false }))
    else {
      beside.holds.delete(id)
      set.tree.set(device, '_held', false)
    }
  })
}
