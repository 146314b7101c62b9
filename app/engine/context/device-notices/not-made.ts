// Notices about what the session has and this Live can't make, or makes only in part.
import { isFileRef } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { CONTENT_DEVICES, SIMPLER_CLASS, hybridLiveIr, isMaxClass } from '../../live/index.ts'

/**
 * What plays in a missing plug-in's place: a peer's render (true), nothing (false), or a recording
 * from a peer's Live. "live" is for plug-ins that sound only inside Live, "bus" for buses.
 */
export type PlaysInstead = boolean | 'live' | 'live-bus' | 'capture' | 'bus'

const WITHOUT_IT = 'the track plays without it here'
const PLAYER = "the Vantoro Player's effect plays it in its place"
const FROM_YOUR_LIVE = `${PLAYER}: the computer of somebody who has it makes its sound from what your Live plays there`

const MEANWHILE: Record<`${PlaysInstead}`, string> = {
  live: `${PLAYER} as the Live of somebody who has it plays it: its sound can't be made outside Live (a clip plays without it until such a Live has played it as it is now, and with it from then on)`,
  'live-bus': `${PLAYER} as the Live of somebody who has it plays the song: its sound can't be made outside Live (bars play without it until such a Live has played them as they are now, and with it from then on)`,
  capture: `${FROM_YOUR_LIVE} (a clip plays without it the first time it plays, and with it from then on)`,
  bus: `${FROM_YOUR_LIVE} (bars play without it the first time they play after anything on the tracks that feed this place changed, and with it from then on)`,
  true: 'you hear it as audio where somebody can render it',
  false: WITHOUT_IT,
}

const anotherPlugin = (which: string): string =>
  `${which} of that name would be another plug-in, which can't take its sound`

export function notInstalledMessage(
  where: string,
  name: string,
  format: 'au' | 'vst3' | 'vst2' | null,
  instead: PlaysInstead,
  platform: NodeJS.Platform,
): string {
  const missing = (which: string, hint: string): string =>
    `${where}: ${which} isn't installed on this computer (or Live hasn't found it yet${hint}). Once Live has it, Vantoro puts it on the track by itself`
  if (format === 'au') {
    const vst = anotherPlugin('a VST')
    return platform === 'darwin'
      ? `${missing(`${name} as an Audio Unit`, `; ${vst}`)}; meanwhile ${WITHOUT_IT}`
      : `${where}: ${name} is an Audio Unit in this session, a plug-in of the kind only Live on a Mac loads (${vst}), so it can't be on your track: ${WITHOUT_IT}`
  }
  const [wanted, other] = format === 'vst3' ? ['VST3', 'VST2'] : ['VST2', 'VST3']
  const head = format
    ? missing(`${name} as a ${wanted}`, `; ${anotherPlugin(`a ${other}`)}`)
    : missing(name, '')
  return `${head}, with the session's sound; meanwhile ${MEANWHILE[`${instead}`]}`
}

export const maxMissingMessage = (where: string, name: string): string =>
  `${where}: ${name} is a Max for Live device that isn't in Live's browser on this computer (its Pack isn't installed here, or your Live's licence doesn't include it), so it can't be put on your track yet. The others have it; once your Live's browser has it, Vantoro puts it there by itself`

export const innerPluginMissingMessage = (where: string, name: string): string =>
  `${where}: ${name || 'a plug-in'}, inside this rack, isn't installed on this computer (or Live couldn't load it), so you hear the rack without it until the computer of a collaborator who has it has made its sound for you. To play it yourself, install ${name || 'it'} and restart Live`

export const maxUnloadableMessage = (name: string): string =>
  `“${name}” is a Max for Live device shared as its file, which Vantoro in this Live can't load yet (it is out of date: restart Live to finish updating it): it isn't made here (the others keep it)`

/** Whoever joins a session in a new Set gets that as the host has it. */
const NO_PRESETS =
  "this Live can't load device presets (Vantoro doesn't run fully in it). On a Mac, you get it whole in a new Set once a friend on Windows hosts a new version of the song"

/** How loading a device's preset went. */
export interface PresetLoad {
  loaded: boolean
  why?: string | undefined
}

/** Why a device was added empty or without its files; null when it wasn't. */
export function emptyMessage(
  where: string,
  props: Props,
  deviceSamples: boolean,
  load?: PresetLoad,
): string | null {
  if (load?.loaded || hybridLiveIr(props)) return null
  const { className } = props
  const device = CONTENT_DEVICES.get(className)
  const isSimpler = className === SIMPLER_CLASS
  if (isFileRef(props.preset)) {
    if (!device && !isSimpler && !isMaxClass(className)) return null
    const why = load?.why || NO_PRESETS
    if (device?.holds === 'file') return `${where} was added without ${device.left}: ${why}`
    const name = isSimpler ? 'Simpler' : (device?.name ?? (className as string))
    return `${where} was added as an empty ${name}: ${why}`
  }
  if (isSimpler && !deviceSamples && isFileRef(props.file)) {
    return `${where} was added without its sample: Vantoro in this Live is out of date and can't load one (restart Live to finish updating it)`
  }
  if (!device) return null
  return device.holds === 'chains'
    ? `${where} was added as an empty ${device.name}: its name and macro settings were shared, not ${device.left}`
    : `${where} was added without ${device.left}: Live gives Vantoro no way to load a sample into a ${device.name}`
}

export const contentsNotSetMessage = (where: string, why: string): string =>
  `${where} didn't get what the session has inside it: ${why}`

export const LINK_LIMITED_MESSAGE =
  'This edition of Live has no linked tracks: tracks your collaborators linked stay unlinked here (they stay linked for everyone else)'
