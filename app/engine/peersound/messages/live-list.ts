// For the person whose Live doesn't load a plug-in that may well be installed.
import type { Names } from './names.ts'

const MOST_NAMED = 6
const SETTINGS = "Live's Settings › Plug-Ins"
const RESCAN = `Rescan your plug-ins (${SETTINGS} › Rescan) or restart Live`

const kindOf = (format: string): string => (format === 'vst2' ? 'VST2' : 'VST3')
const customFolder = (format: string): string => `"Use ${kindOf(format)} Plug-In Custom Folder"`

export function missingHereMessage(where: string, name: string, back: boolean): string {
  const installed = `. ${name} is installed here now: open the Set again (or restart Live) to play it yourself`
  return `${where}: ${name} isn't loaded in this Live (it isn't installed on this computer, or Live couldn't load it), so the Vantoro Player plays it right after it, as rendered by somebody who has it${back ? installed : ''}`
}

export function rescanMessage(where: string, name: string, loads: boolean): string {
  const then = loads
    ? `: Vantoro then puts ${name} on the track by itself, with the session's sound, in place of what plays it for you now`
    : `, then put ${name} on the track yourself: it gets the session's sound`
  return `${where}: ${name} is installed on this computer, but Live hasn't found it yet. ${RESCAN}${then}`
}

export const notAddedMessage = (where: string, name: string, why: string): string =>
  `${where}: ${name} is installed on this computer, but Live hasn't found it, and Vantoro couldn't add it to Live's plug-in list (${why}). ${RESCAN}: Vantoro then puts ${name} on the track by itself`

export const addedToLiveMessage = (where: string, name: string): string =>
  `${where}: ${name} is installed on this computer, but Live hadn't found it, so Vantoro added it to Live's plug-in list (it's in Live's browser now too) and puts it on the track, with the session's sound`

export const addedNotTakenMessage = (where: string, name: string): string =>
  `${where}: Vantoro added ${name} to Live's plug-in list, but Live hasn't taken it yet. Restart Live: Vantoro then puts ${name} on the track by itself`

function howToTurnOn(name: string, format: string, declined: boolean): string {
  if (declined) {
    return `You turned ${customFolder(format)} off in ${SETTINGS} after Vantoro turned it on, so Vantoro leaves it off: turn it on there again (no folder needs to be chosen) to have ${name} on the track`
  }
  return format === 'vst2'
    ? `In ${SETTINGS}, turn on ${customFolder(format)} (any folder will do: Vantoro adds the plug-ins the session needs itself)`
    : `In ${SETTINGS}, turn on "Use VST3 Plug-In System Folders" or ${customFolder(format)}`
}

export function formatOffMessage(
  where: string,
  name: string,
  format: string,
  declined: boolean,
): string {
  const kind = kindOf(format)
  return `${where}: ${name} is a ${kind} plug-in, and Live reads no ${kind} plug-ins while all its ${kind} switches are off. ${howToTurnOn(name, format, declined)}`
}

/** `back`: the plug-ins of the person's own custom folder, which Live lists again with it. */
export function switchedOnMessage(name: string, format: string, back: Names): string {
  const kind = kindOf(format)
  const named = back.slice(0, MOST_NAMED).join(', ') + (back.length > MOST_NAMED ? '…' : '')
  const besides =
    back.length > 0
      ? `The folder you had chosen for ${kind} plug-ins is used again, so its plug-ins are back in Live too (${named})`
      : 'No folder is chosen there, so nothing else of yours is scanned'
  return `To load ${name}, Vantoro turned on ${customFolder(format)} in ${SETTINGS}: Live reads no ${kind} plug-ins while all its ${kind} switches are off. ${besides}. If you turn it off again, Vantoro leaves it off`
}
