// A person at work in a plug-in's own window.
import { pluginAt } from '../actions/plugins.ts'
import type { Live } from '../live.ts'
import { byHand } from './lever.ts'

export const openWindow = (
  { set }: Live,
  { id, open = true }: { id: string; open?: boolean },
): void => set.edit('live', '', () => set.tree.set(set.get(id, 'device'), '_pedit', open))

/** Picks another sound, in a plug-in on a track or at a path in a rack. */
export const pickSound = (
  live: Live,
  { id, inner, sound }: { id: string; inner?: string; sound: string },
): void =>
  byHand(live, 'Change Plug-in', () =>
    pluginAt(live.set, live.set.get(id, 'device'), inner).give(Buffer.from(sound)),
  )
