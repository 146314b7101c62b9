// Notices about what the others don't get from this computer.
import type { Props } from '@vantoro/core'
import {
  CONTENT_DEVICES,
  SIMPLER_CLASS,
  hybridLiveIr,
  isMaxClass,
  sharedItsOwnWay,
} from '../../live/index.ts'
import { listed } from '../../setup/index.ts'

const NAMES_SHOWN = 3
const OWN_MAX_DEVICE = 'a Max for Live device of your own (or one renamed before Vantoro saw it)'
const ONLY_WHERE_IT_RUNS =
  "as its file only where it runs fully in your Live, which it doesn't here"
const PAIRING =
  'Where somebody puts the same one on that track it is paired with yours, and its knobs follow'

function firstNames(names: readonly string[]): string {
  const shown = names.slice(0, NAMES_SHOWN).map((name) => `“${name}”`)
  const more = names.length - shown.length
  return shown.join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** Null for a device that is shared whole. `why` is the reason that no preset could be saved. */
export function unsharedMessage(
  where: string,
  props: Props,
  multisample = false,
  why?: string,
): string | null {
  if (sharedItsOwnWay(props) || hybridLiveIr(props)) return null
  if (isMaxClass(props.className)) {
    const reason = why
      ? `, shared as its file where it can be, and it couldn't be saved to share it (${why})`
      : `: Vantoro shares such a device ${ONLY_WHERE_IT_RUNS}`
    return `${where} is ${OWN_MAX_DEVICE}${reason}, so it isn't copied. ${PAIRING}`
  }
  const because = why ? ` (it couldn't be saved as a preset: ${why})` : ''
  if (props.className === SIMPLER_CLASS && multisample) {
    return `${where} plays several samples (key zones): the others get an empty Simpler, because Live lets Vantoro load only one sample into it${because}`
  }
  const device = CONTENT_DEVICES.get(props.className)
  if (!device) return null
  const { name, left } = device
  switch (device.holds) {
    case 'file':
      return `${where}: the others get it without ${left}, because Live gives Vantoro no way to load a file into a ${name}${because}`
    case 'samples':
      return `${where}: the others get an empty ${name}, because Live gives Vantoro no way to load a sample into one${because}`
    case 'chains':
      return `${where} is shared as an empty ${name}: the others get its name and macro settings, not ${left}${because || " (Vantoro doesn't run fully in this Live)"}`
  }
}

/** `names` are the files that the device was loaded without. */
export const partialNotSharedMessage = (where: string, names: readonly string[]): string =>
  `${where}: what changes inside it stays on this computer, as it was loaded here without ${listed(names)} (sharing it would take ${names.length === 1 ? 'that' : 'those'} away from the others)`

/** `where` is the first of the clips. */
export function mediaMissingMessage(where: string, count: number): string {
  const what =
    count > 1
      ? `${count} audio clips have no audio file on this computer (the first: ${where}): Live shows them as offline, so your collaborators don't get those clips`
      : `${where} has no audio file on this computer: Live shows it as offline, so your collaborators don't get that clip`
  return `${what}. Find the missing files in Live (its status bar says “Media files are missing”: click it) and Vantoro shares them by itself`
}

export function leftOutMessage(where: string, paths: readonly string[]): string {
  const names = firstNames(paths.map((path) => path.replace(/^.*[/\\]/s, '')))
  const patches = paths.filter((path) => /\.amxd$/i.test(path)).length
  const [one, many] =
    patches === 0
      ? ['sample', 'samples']
      : patches === paths.length
        ? ['Max patch', 'Max patches']
        : ['file', 'files']
  const [what, they] =
    paths.length === 1 ? [`a ${one}`, 'it is'] : [`${paths.length} ${many}`, 'they are']
  return `${where} refers to ${what} that Vantoro couldn't share (${names}): ${they} missing for the others, too`
}

export const notCopiedSummary = (names: readonly string[]): string =>
  `${names.length} devices from outside Live aren't copied to the others (${firstNames(names)}): Vantoro shares ${OWN_MAX_DEVICE} ${ONLY_WHERE_IT_RUNS}. ${PAIRING}`

/** With `inSet`, whoever joins gets them with the Set's file. */
export function unsharedSummary(names: readonly string[], inSet = false): string {
  const [are, their] = names.length === 1 ? ['device is', 'its'] : ['devices are', 'their']
  const others = inSet
    ? `whoever joins gets ${their} contents as you saved this Set last, so save it before they come`
    : 'the others get racks empty, and samplers without their samples'
  return `${names.length} ${are} shared without ${their} contents (${firstNames(names)}): ${others}`
}

export const pairedMessage = (where: string, kind: 'plug-in' | 'Max for Live device'): string =>
  `${where} is paired with the ${kind} that somebody else has put there: the two are one device now, and its knobs follow each other`

const inBrackets = (why: string | undefined): string => (why ? ` (${why})` : '')

export const changeLostMessage = (where: string, why?: string): string =>
  `${where} changed inside, but the change couldn't be shared${inBrackets(why)}: the others still have it as it was`

export const soundNotSharedMessage = (where: string, why?: string): string =>
  `The sound of ${where} couldn't be shared${inBrackets(why)}: the others have it as it was`

/** `samples` are the paths of those that the person had put into the device. */
export const undoneMessage = (by: string, where: string, samples: readonly string[]): string =>
  `${by} changed ${where} just before you — your change to it was undone` +
  (samples.length > 0 ? `. To have it back, drop ${firstNames(samples)} on it again` : '')
