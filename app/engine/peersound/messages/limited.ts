// For the person who lacks a plug-in whose input only Live can make.
import { byCount, computersMake, listOfNames, livesOf, playerName } from './names.ts'
import type { Names } from './names.ts'

const ARRANGEMENT_ONLY =
  'It is heard while the song plays its Arrangement: not while a track plays a Session clip, a track is soloed, or you play into an armed track'

/** What is recorded there lacks what they should play. */
const RACKS_EMPTY =
  ". Once a collaborator's rack or Max device has come empty into your Live, bars that change play without it"

const devices = (names: Names, effect: boolean): string =>
  listOfNames(names, effect ? 'the effect' : 'the device')

export const exactCaptureOnlyMessage = (
  where: string,
  name: string,
  why: string,
  who: Names,
): string =>
  `${where}: ${why}, so ${name} can't be rendered outside Live: the Vantoro Player plays it as ${livesOf(who)} ${byCount(who, 'plays', 'play')} it (the same as a bounce there). A clip changed since keeps its last sound (or a guide sound) until it is played there again`

export const limitedInstrumentHeardMessage = (
  where: string,
  name: string,
  why: string,
  who: Names,
): string =>
  `${where}: ${why}, so ${name}'s sound can't be made from the clip's notes alone. The Vantoro Player is in ${name}'s place: ${computersMake(who)} its sound from the notes your Live gives it there, in the background. A clip plays with a guide sound the first time it plays after it changed, and with ${name} from then on. Nobody else has to play anything for that`

/** On a Mac. */
const behindEmptyRack = (where: string, name: string): string =>
  `${where}: the rack is empty in your Live, so the Vantoro Player's effect behind it plays ${name}, without the rack's other devices`

export function limitedInnerInstrumentMessage(
  where: string,
  name: string,
  who: Names,
  rackIsEmpty: boolean,
): string {
  const lives =
    who.length > 0
      ? livesOf(who)
      : "a collaborator's Live that has it, once one is in the session with Vantoro open,"
  if (rackIsEmpty) {
    return `${behindEmptyRack(where, name)}, as ${lives} plays it. A clip is heard once it has been played there, and again after it changed`
  }
  return `${where}: you don't have this plug-in, and it is inside a rack, where only Live can play it. The Vantoro Player's effect is in ${name}'s place inside the rack and plays each clip as ${lives} plays it. A clip is heard with ${name} once it has been played there, and again after it changed; until then the rack plays without ${name} here`
}

export function limitedInnerInstrumentMadeMessage(
  where: string,
  name: string,
  who: Names,
  rackIsEmpty: boolean,
): string {
  const how = rackIsEmpty
    ? behindEmptyRack(where, name)
    : `${where}: you don't have this plug-in. The Vantoro Player's effect is in ${name}'s place inside the rack and plays it`
  return `${how}: ${computersMake(who)} its sound from each clip's notes, in the background, and again after a change. Nobody has to play anything for that`
}

export function limitedEffectMessage(
  where: string,
  name: string,
  why: string,
  who: Names,
  bus = false,
  onMac = false,
): string {
  const place = `${where}: ${why}. The Vantoro Player's effect is in ${name}'s place`
  if (who.length === 0) {
    return `${place}, and plays it once the computer of somebody who has ${name} has made its sound from what your Live plays there. Nobody in the session has ${name} now, so ${bus ? 'this place' : 'the track'} plays without it here until somebody who has is in the session with Vantoro open`
  }
  const when = bus
    ? `Bars play without it the first time they play after anything on the tracks that feed this place changed (with more such effects behind one another, once for each), and with it from then on. ${ARRANGEMENT_ONLY}${onMac ? RACKS_EMPTY : ''}`
    : `A clip plays without ${name} the first time it plays after something before it changed, and with it from then on`
  return `${place}: ${computersMake(who)} its sound from what your Live plays there, in the background. ${when}`
}

export const limitedEffectCaptureMessage = (
  where: string,
  name: string,
  why: string,
  who: Names,
): string =>
  `${where}: ${why}, so its sound can't be made outside Live. The Vantoro Player's effect is in ${name}'s place and plays it as ${livesOf(who)} ${byCount(who, 'plays', 'play')} it. A clip plays without ${name} until ${livesOf(who)} ${byCount(who, 'has', 'have')} played it as it is now, and with it from then on`

export const limitedBusCaptureMessage = (
  where: string,
  name: string,
  why: string,
  who: Names,
): string =>
  `${where}: ${why}. The Vantoro Player's effect is in ${name}'s place: its sound can't be made outside Live, so it plays ${name} as ${livesOf(who)} ${byCount(who, 'plays', 'play')} the song. Bars play without it until ${livesOf(who)} ${byCount(who, 'has', 'have')} played them as they are now, and with it from then on. ${ARRANGEMENT_ONLY}`

export const limitedFrozenMessage = (where: string, names: Names, effect: boolean): string =>
  `${where}: the track is frozen, so ${devices(names, effect)} can't be captured for you from a collaborator's Live (a frozen track plays its freeze file, and Vantoro puts nothing on it). Its clips keep the sound they had; once the track is unfrozen, a clip sounds again after it is played there`

export const limitedNobodyMessage = (where: string, names: Names, effect: boolean): string =>
  `${where}: nobody in the session can play ${devices(names, effect)} for you now (it takes a collaborator whose Live has ${byCount(names, 'it', 'them')}): its clips keep the sound they had, and a new or changed clip ${effect ? 'plays without it' : 'plays a guide sound'}`

export const limitedFailedMessage = (
  where: string,
  names: Names,
  effect: boolean,
  why: string,
): string =>
  `${where}: ${playerName(effect)} could not be put on the track (${why}), so it plays without ${listOfNames(names, 'the device')} here`
