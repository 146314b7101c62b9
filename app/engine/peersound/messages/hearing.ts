// For the person who lacks a plug-in whose sound is rendered from the clips' notes.
import { byCount, listOfNames, livesOf, playerName } from './names.ts'
import type { Names } from './names.ts'

const ON_ITS_OWN = 'on a track of its own next to it'
const IT_TAKES = '(it takes somebody who has it installed, with Vantoro open)'

export const hearingMessage = (where: string, who: string): string =>
  `${where}: you don't have this plug-in, so you hear ${who}'s render of it, ${ON_ITS_OWN}. Put the same plug-in on the track to play it yourself`

export const hearingWithPlayerMessage = (where: string, who: string): string =>
  `${where}: you don't have this plug-in, so the Vantoro Player plays ${who}'s render of it on the track, in its place. Edit the notes as usual: a changed clip plays a plain guide sound until its new render arrives`

export const hearingEffectMessage = (where: string, who: string): string =>
  `${where}: you don't have this plug-in, so the Vantoro Player's effect plays ${who}'s render of the sound after it, in its place. Edit the notes as usual: a changed clip plays without it until its new render arrives`

export const exactCapturedMessage = (
  where: string,
  why: Names,
  who: Names,
  renderer: string,
): string =>
  `${where}: ${listOfNames(why, 'it needs Live itself')}, which only Live can play, so those clips play it as ${livesOf(who)} plays it (the same as a bounce there). Until a clip has been played there, ${renderer}'s render of it plays, without that`

export const exactHeardMessage = (where: string, renderer: string): string =>
  `${where}: some clips play with a groove, which only Live can play. Once a clip has played in your Live, ${renderer}'s computer makes its sound from the notes your Live gives the Vantoro Player there, in the background. Until then the clip plays ${renderer}'s render of it, without the groove`

export const standInArmedMessage = (where: string, name: string, monitorIn: boolean): string =>
  monitorIn
    ? `${where}: this track's Monitor is at In, so it plays what comes into it and not its clips, and you hear it without ${name}. Put its Monitor at Auto or Off to hear ${name}`
    : `${where}: this track is armed, so you hear what you play into it, without ${name}. Disarm the track to hear ${name}`

export function deletedWithPlayerMessage(where: string, names: Names, effect: boolean): string {
  const them = byCount(names, 'it', 'them')
  return `${where}: you deleted ${playerName(effect)}, so ${listOfNames(names, 'the plug-in')} ${byCount(names, 'is', 'are')} deleted for everyone, as if you had deleted ${them} (undo brings ${them} back)`
}

// ---- nobody makes the sound ----

export const nobodyRendersMessage = (where: string): string =>
  `${where}: this plug-in isn't here, and nobody in the session can render it ${IT_TAKES}, so the track is silent here`

export const nobodyRendersGuideMessage = (where: string): string =>
  `${where}: this plug-in isn't here, and nobody in the session can render it now ${IT_TAKES}, so the Vantoro Player plays its clips' notes with a plain guide sound here`

export const nobodyRendersEffectMessage = (where: string): string =>
  `${where}: this plug-in isn't here, and nobody in the session can render it ${IT_TAKES}, so the track plays without it here`

export const cannotRenderMessage = (where: string, why: string): string =>
  `${where} can't be heard without the plug-in: ${why}`

export const soundlessMessage = (where: string, here: boolean): string =>
  here
    ? `${where}: Live could not load this plug-in on this computer, and nobody else in the session has given its sound (Vantoro can't read it on a Mac), so only those hear it who have it. Once one of them picks another of its sounds on Windows, you hear it too`
    : `${where}: nobody in the session has given this plug-in's sound (it may not have loaded in the Live of whoever put it on the track, or Vantoro can't read it there, as on a Mac), so nothing can play it here yet and the track plays without it`

export const damagedRenderMessage = (where: string): string =>
  `${where}: the render of this clip is not a whole sound file, so that clip is silent here until it is rendered again`

// ---- Live doesn't play it ----

export const refusedFileMessage = (where: string, why: string): string =>
  `Live would not take the audio of ${where} (${why}): that clip is silent here`

export const shadowFailedMessage = (where: string, why: string): string =>
  `${where}: the track that plays the sound of its plug-in could not be made (${why}), so the track is silent here`

export const noRoomMessage = (where: string, why?: string): string =>
  `${where}: Live has no room for a track with the sound of its plug-in${why ? ` (${why})` : ''}, so the track is silent here`

export const playerFailedMessage = (where: string, why: string): string =>
  `${where}: the Vantoro Player could not be put on the track (${why}), so its sound plays ${ON_ITS_OWN}`

export const playerFxFailedMessage = (where: string, why: string): string =>
  `${where}: the Vantoro Player's effect could not be put after it (${why}), so the track plays without the plug-ins after it that you don't have`

export const playerUndoneMessage = (where: string, effect: boolean): string =>
  `${where}: Live's Undo also took out the Vantoro Player that plays this plug-in here, so ${effect ? 'the track plays without it' : 'it is silent'}. Live's Redo brings it back; or turn hearing plug-ins that you don't have off and on again (Settings › Plug-in sounds)`

export const playerMissingMessage = (where: string): string =>
  `${where}: the sound of its plug-in plays ${ON_ITS_OWN}, because Live doesn't have the Vantoro Player yet. Restart Live after installing Vantoro to hear it on the track itself`

export const playerNotAddedMessage = (where: string, why: string): string =>
  `${where}: the sound of its plug-in plays ${ON_ITS_OWN}, because Live doesn't have the Vantoro Player and Vantoro couldn't add it to Live's plug-in list (${why}). Rescan your plug-ins in Live (Settings › Plug-Ins › Rescan) or restart Live`

export function playerFxMissingMessage(where: string, ownTrack = false): string {
  const so = ownTrack ? `the track's sound plays ${ON_ITS_OWN}` : 'the track plays without it here'
  return `${where}: you don't have this plug-in, and Live doesn't have the Vantoro Player's effect yet, so ${so}. Restart Live after updating Vantoro to hear it on the track`
}
