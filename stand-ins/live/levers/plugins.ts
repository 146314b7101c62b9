// A person at work in a plug-in's own window.
import { changeInner } from '../actions/inner-devices.ts'
import { pluginAt } from '../actions/plugins.ts'
import { joinState } from '../devices/contents.ts'
import type { Live } from '../live.ts'
import { byHand } from './lever.ts'

export function openWindow(
  { set }: Live,
  { id, inner, open = true }: { id: string; inner?: string; open?: boolean },
): void {
  set.edit('live', '', () => {
    const device = set.get(id, 'device')
    if (inner === undefined) set.tree.set(device, '_pedit', open)
    else changeInner(set, device, inner, () => ({ editor: open }))
  })
}

/** Picks another sound, in a plug-in on a track or at a path in a rack. */
export const pickSound = (
  live: Live,
  { id, inner, sound }: { id: string; inner?: string; sound: string },
): void =>
  byHand(live, 'Change Plug-in', () =>
    pluginAt(live.set, live.set.get(id, 'device'), inner).give(
      joinState(Buffer.from(sound), new Uint8Array()),
    ),
  )
