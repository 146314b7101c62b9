// What the plug-ins on a Set's tracks hold. Whoever opens a copy of it gets that without: states are checked before they
// enter Live, and follow from the session.
import { MASTER_ID } from '@vantoro/core'
import { readSharedXml } from '../../live/index.ts'
import type { LiveNode, Shadow } from '../../live/index.ts'
import { parseAls } from '../automation/index.ts'
import { PLUGIN_CLASSES, pluginStateIn } from '../presets/index.ts'
import type { PresetState } from '../presets/index.ts'

export interface CopiedSound extends PresetState {
  className: string
  /** The list that the track is in, and its place there; the main track is in none. */
  track: { list: 'tracks' | 'returns'; place: number } | null
  /** The place among the track's devices. */
  device: number
}

export function soundsIn(set: Uint8Array): CopiedSound[] {
  const xml = readSharedXml(set)
  const { tracks, returns, main } = parseAls(xml)
  const devices = [
    ...tracks.map(({ devices }, place) => ({ track: { list: 'tracks' as const, place }, devices })),
    ...returns.map(({ devices }, place) => ({
      track: { list: 'returns' as const, place },
      devices,
    })),
    { track: null, devices: main?.devices ?? [] },
  ]
    .flatMap(({ track, devices }) => devices.map((device) => ({ track, ...device })))
    .sort((a, b) => a.start - b.start)
  return devices.flatMap(({ track, tag, index, start }, i) => {
    if (index < 0 || !PLUGIN_CLASSES.has(tag)) return []
    const state = pluginStateIn(xml.slice(start, devices[i + 1]?.start))
    return state ? [{ track, className: tag, device: index, ...state }] : []
  })
}

/** With the plug-ins of a Live that has just opened the copy. */
export function placeSounds(
  sounds: readonly CopiedSound[],
  shadow: Pick<Shadow, 'orders' | 'get'>,
): [LiveNode, PresetState][] {
  return sounds.flatMap(({ track, device, className, bytes, sound }) => {
    const { orders } = shadow
    const owner = track ? orders.get(track.list)?.[track.place] : MASTER_ID
    const live = shadow.get(orders.get(`devices:${owner}`)?.[device] ?? '')
    const state = { bytes: Buffer.from(bytes), sound: Buffer.from(sound) }
    return live?.props.className === className ? [[live, state]] : []
  })
}
