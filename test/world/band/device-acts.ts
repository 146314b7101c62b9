// What people do with devices and Live's browser each week, beyond loading one and turning its knobs.
import { pause } from '@vantoro/core'
import type { Action } from './actions.ts'

type Test = (props: Record<string, unknown>) => boolean

const isRack: Test = ({ className }) => String(className).endsWith('GroupDevice')
const isPlugin: Test = ({ className }) => className === 'PluginDevice'
/** Its whole sound is in its knobs. */
const isPlain: Test = (props) =>
  !isRack(props) && !isPlugin(props) && !/^Mx|^Looper$|Simpler$/.test(String(props.className))

export const DEVICE_ACTS: Record<string, Action> = {
  moveToTrack: ({ hand, any }) => hand.move({ id: any('device'), track: any('track') }),
  copyDevice: ({ hand, any }) => hand.copyDevice({ id: any('device'), track: any('track') }),
  /** With the arrow keys, until one sounds right. */
  browsePresets: async ({ musician, hand, any, random }) => {
    const plugin = random.chance(0.5)
    const anew = random.chance(0.5)
    let id = any('device', plugin ? isPlugin : isPlain)
    for (let presets = 2 + random.int(8); presets > 0; presets--) {
      const name = `Preset ${random.int(1000)}`
      const preset = plugin ? { name, sound: name } : { name, props: { 'p:1': random() } }
      id = await hand.hotSwap({ id, preset, anew })
      await pause(musician.computer.clock, 100 + random.int(400))
    }
  },
  rackUp: ({ musician: { live }, hand, any, random }) => {
    const first = any('device', (props) => isPlain(props) || isPlugin(props))
    const order = live.set.tree.order(`devices:${live.set.get(first).parent}`)
    const at = order.indexOf(first)
    return hand.rackUp({ devices: order.slice(at, at + 1 + random.int(2)) })
  },
  unrack: ({ hand, any }) => hand.unrack({ id: any('device', isRack) }),
  /** Saved here, and dropped on another track. */
  dropPreset: async ({ musician: { computer }, hand, any }) => {
    const path = `${computer.homeDir}/${computer.newId()}.adg`
    await hand.savePreset({ id: any('device'), path })
    await hand.loadPreset({ track: any('track'), path })
  },
}
