// A person at work in a plug-in's own window, and in Live's plug-in settings.
import { changeInner } from '../actions/inner-devices.ts'
import { joinState } from '../devices/contents.ts'
import { knobKey, pluginAt } from '../actions/plugins.ts'
import { idsOf } from '../habits/configure.ts'
import type { Live } from '../live.ts'
import { oneOf } from '../options.ts'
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

/** Turns a knob in the window. With `configure`, Live lists it from now on. */
export const turnKnob = (
  live: Live,
  { id, knob, value, configure }: { id: string; knob: number; value: number; configure?: boolean },
): void =>
  byHand(live, 'Change Plug-in', () => {
    const { set } = live
    const device = set.get(id, 'device')
    const ids = idsOf(device.props['x:configure'])
    const place = ids.indexOf(String(knob)) + 1
    const key = knobKey(device, knob)
    if (place > 0) {
      set.put(device, { [`p:${place}`]: value })
      set.pending.addExtra(id, key, value)
    } else if (configure) {
      set.put(device, { 'x:configure': [...ids, knob].join(' ') })
      set.later(0, () => set.tree.has(id) && set.put(device, { [`p:${ids.length + 1}`]: value }))
    } else set.put(device, { [key]: value })
  })

/** Puts a plug-in into Live's own folders, or takes it out. Live notices when it next reads its list. */
export function installPlugin(
  { pluginList }: Live,
  { name, installed = true }: { name: string; installed?: boolean },
): void {
  if (installed) pluginList.installed.add(name)
  else pluginList.installed.delete(name)
}

export const rescan = ({ pluginList }: Live): void => void pluginList.read()

/** Turns a switch of a format on, or all of them off. */
export function pluginSwitch(
  { pluginList }: Live,
  { format, on }: { format: 'vst2' | 'vst3'; on: boolean },
): void {
  oneOf('a format', format, Object.keys(pluginList.gates))
  pluginList.gates[format] = on
  pluginList.read()
}
