// The phrases that the notices about plug-in content and shared samples are made of.
import { capitalize } from '@vantoro/core'

/** No kind of stand-in can take the plug-in's place on its track. */
export const NO_STAND_IN = Symbol('no stand-in')

/** What plays in a plug-in's place: a collaborator's render (their name), their capture, or nothing. */
export type HeardFrom =
  | typeof NO_STAND_IN
  | { live: string | undefined; bus: boolean }
  | string
  | undefined

export interface NamedLibrary {
  name: string
  version?: string | undefined
  files: number
  bytes: number
}

const UNITS = ['KB', 'MB', 'GB', 'TB']

export const heardNobody = (who: HeardFrom): boolean =>
  who === undefined || (typeof who === 'object' && who.live === undefined)

export const countText = (count: number): string => count.toLocaleString('en-US')

export const filesText = (count: number): string =>
  `${countText(count)} ${count === 1 ? 'file' : 'files'}`

export function bytesText(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`
  let [value, unit] = [bytes / 1024, 0]
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024
  return `${value >= 10 ? Math.round(value) : (Math.round(value * 10) / 10).toFixed(1)} ${UNITS[unit]}`
}

export function libraryText({ name, version, files, bytes }: NamedLibrary): string {
  const size = bytes > 0 ? `, ${bytesText(bytes)}` : ''
  return `“${name}”${version ? ` ${version}` : ''} (${filesText(files)}${size})`
}

export const saidText = (plugin: string, window: string | undefined): string =>
  window ? ` (${plugin} said: “${window}”)` : ''

export const onTrack = (track: string | undefined): string => (track ? ` on “${track}”` : '')

export const patchText = (whose: string, plugin: string, track: string | undefined): string =>
  `${whose} ${plugin} patch${onTrack(track)}`

/** `until` is a clause such as "until you have it". */
export function hearInstead(who: HeardFrom, until: string): string {
  if (who === NO_STAND_IN)
    return `Nothing can play it in its place on this track yet, so the track plays without it here ${until}`
  if (who === undefined)
    return `Nobody in the session can play it for you now (it takes somebody who has it, with Vantoro open), so it is silent here ${until}`
  if (typeof who === 'string') return `You hear ${who}'s sound of it ${until}`
  if (who.live === undefined)
    return `Nobody in the session can play it for you now (it takes somebody whose Live has it, with Vantoro open), so ${who.bus ? 'this place' : 'the track'} plays without it here ${until}`
  const first = who.bus
    ? 'so bars play without it the first time they play after anything on the tracks that feed this place changed (with more such effects behind one another, once for each), and with it from then on'
    : 'so a clip plays without it the first time it plays after a change before it, and with it from then on'
  return `${capitalize(until)}, the Vantoro Player's effect plays it in its place: ${who.live}'s computer makes its sound from what your Live plays there, ${first}`
}
