// The app's Players in a Set file: plug-ins among a track's devices, whose state names their link.
import { parseJson } from '@vantoro/core'
import { isPluginClass, joinState, splitState } from '../devices/contents.ts'
import type { Player } from '../script/add-ons.ts'
import { writeDeviceElement } from './devices.ts'
import { OWN_PLUGINS, pluginName, stateOf } from './plugins.ts'
import type { XmlElement } from './xml.ts'

const [INSTRUMENT, EFFECT, TAP] = OWN_PLUGINS
const NAMES = { instrument: INSTRUMENT, effect: EFFECT, tap: TAP, dry: TAP }

/** `devices` holds the elements of the track's own devices, which `order` names. */
export function writePlayers(
  devices: XmlElement,
  order: readonly string[],
  players: readonly Player[],
  minor: number,
): void {
  const own = [...devices.kids]
  for (const { id: _, after, ...state } of players) {
    const props = {
      className: 'PluginDevice',
      insertName: NAMES[state.kind],
      kind: state.kind === 'instrument' ? 'instrument' : 'audio_effect',
    }
    const sound = joinState(Buffer.from(JSON.stringify(state)), new Uint8Array())
    const element = devices.list(writeDeviceElement({ props, inside: { sound } }, minor))
    devices.kids.pop()
    devices.kids.splice(devices.kids.indexOf(own[order.indexOf(after ?? '')]!) + 1, 0, element)
  }
}

/** Takes the Players out of the track's devices; `idAt` names the device at a place among those left. */
export function takePlayers(
  devices: XmlElement | undefined,
  track: string,
  idAt: (place: number) => string,
): Player[] {
  if (!devices) return []
  const players: Player[] = []
  devices.kids = devices.kids.filter((element, i) => {
    const ours =
      isPluginClass(element.tag) &&
      Object.values(NAMES).some((name) => name === pluginName(element))
    if (!ours) return true
    const state = parseJson(Buffer.from(splitState(stateOf(element))[0]).toString()) as Player
    const before = i - players.length - 1
    players.push({ ...state, id: track, ...(before >= 0 && { after: idAt(before) }) })
    return false
  })
  return players
}
