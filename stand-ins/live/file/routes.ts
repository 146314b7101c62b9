// Where a track's sound and notes come from and go to, as files write it.
import type { Rename } from '../set/references.ts'

/**
 * Translates a track's route to the target path that a file holds, and such a path back to a
 * route. Tracks go by number in the file, so both directions take a function that maps them. What
 * neither side recognises becomes `External` or `ext`.
 */
const NAMED: readonly (readonly [route: string, target: string])[] = [
  ['main', 'Main'],
  ['group', 'GroupTrack'],
  ['resampling', 'Resampling'],
  ['ext', 'External'],
]

export function routeToFile(
  route: string,
  way: 'In' | 'Out',
  number: (id: string) => number,
): string {
  if (route.startsWith('t:')) return `Audio${way}/Track.${number(route.slice(2))}/Track${way}`
  const none = /^none(?::(\d+))?$/.exec(route)
  if (none) return `Audio${way}/None${none[1] === undefined ? '' : `.${none[1]}`}`
  return `Audio${way}/${NAMED.find(([name]) => name === route)?.[1] ?? 'External'}`
}

export function routeFromFile(target: string, id: Rename): string {
  const track = /\/Track\.(\d+)\//.exec(target)
  if (track) return `t:${id(track[1]!)}`
  const none = /\/None(?:\.(\d+))?$/.exec(target)
  // `AudioOut/None.2` gives `none:2`, which routeToFile turns back into the same path.
  if (none) return none[1] === undefined ? 'none' : `none:${none[1]}`
  return NAMED.find(([, name]) => target.endsWith(`/${name}`))?.[0] ?? 'ext'
}
