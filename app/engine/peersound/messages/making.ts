// For the person whose computer makes a plug-in's sound for the others.
import { byCount, listOfNames } from './names.ts'
import type { Names } from './names.ts'

export const renderFailedMessage = (where: string, why: string): string =>
  `Could not render ${where} for the others (${why}): they hear the last one, or nothing`

export const gaveUpMessage = (where: string, tries: number): string =>
  `Gave up rendering ${where} for the others after ${tries} tries: it is tried again when the clip changes or when rendering is switched off and on`

export const tooLongMessage = (where: string, minutes: number): string =>
  `${where}: this clip is longer than ${minutes} minutes of sound, which is as much as is rendered, so it is silent for the people who lack the plug-in`

const CAPTURE_REFUSALS = new Map([
  [
    'vst2',
    "this plug-in is a VST2, whose sound Vantoro can't share from your Live yet (restart Live if Vantoro was just updated)",
  ],
  [
    'format',
    "Vantoro can share a plug-in's sound from your Live only where the plug-in is a VST3 or a VST2",
  ],
])

export const captureArmedMessage = (where: string, who: Names): string =>
  `${where}: this track is armed, so what your Live plays there may be what you play into it, and isn't shared. Disarm the track and play its clips once for ${listOfNames(who, 'a collaborator')} to hear them`

export function captureRefusedMessage(where: string, who: Names, why: string): string {
  const refusal =
    CAPTURE_REFUSALS.get(why) ??
    "Vantoro can't share a plug-in's sound from this version of Live (update Vantoro and restart Live; a version of Live Vantoro doesn't know yet can't)"
  return `${where}: ${listOfNames(who, 'a collaborator')} ${byCount(who, 'needs', 'need')} this plug-in's sound as your Live plays it, but ${refusal}. They hear it rendered outside Live instead, without what only Live adds, or a guide sound`
}
