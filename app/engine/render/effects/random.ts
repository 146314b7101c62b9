// Live's Random effect: notes move by a random number of intervals, or in Alt mode by each in turn.
import type { DocNode } from '@vantoro/core'
import { round6 } from '../base/numbers.ts'
import { EVERY_NOTE, byDegrees, onKeyboard } from '../notes/scales.ts'
import { noteDice } from '../notes/stages.ts'
import type { NoteStage, PlayedNote, StageWay } from '../notes/types.ts'
import { lists, namesOf, readKnobs, unlistedWhy, usesClipScale } from './knobs.ts'
import type { Knobs } from './knobs.ts'

/** In the order of a route's word. */
export const RANDOM_KNOBS = {
  chance: ['Chance', 0],
  choices: ['Choices', 12],
  interval: ['Interval', 1],
  sign: ['Sign', 0],
  mode: ['Mode', 0],
} as const

type RandomKnobs = Knobs<typeof RANDOM_KNOBS>

/** By how many intervals a note moves. */
type Move = (note: PlayedNote, k: number) => number

const SIGN = { down: 1, both: 2 }

export const randomWay = (device: DocNode): NoteStage[] | string =>
  lists(device, namesOf(RANDOM_KNOBS))
    ? randomStage(readKnobs(device, RANDOM_KNOBS), usesClipScale(device))
    : unlistedWhy('Random')

/** No stage at all when it never moves a note. */
export function randomStage(given: RandomKnobs, scaled: boolean): NoteStage[] {
  if (given.chance <= 0 && !scaled) return []
  const choices = Math.max(1, Math.round(given.choices))
  const knobs = { ...given, choices, sign: Math.round(given.sign) }
  const randomOneWay =
    (move: Move): StageWay =>
    (note, k, time) => {
      const degrees = move(note, k) * Math.round(knobs.interval)
      const scale = (scaled && time.scale) || EVERY_NOTE
      return [{ ...note, pitch: onKeyboard(byDegrees(scale, note.pitch, degrees)) }]
    }
  const meet = scaled ? 'tracked' : 'host'
  if (Math.round(knobs.mode) !== 1) return [{ meet, scaled, way: randomOneWay(randomMove(knobs)) }]
  const begin = (): StageWay => randomOneWay(alternatingMove(knobs))
  return [{ meet, scaled, way: begin(), begin }]
}

const signed = (count: number, sign: number, down: boolean): number =>
  sign === SIGN.down || (sign === SIGN.both && down) ? -count : count

const randomMove =
  ({ chance, choices, sign }: RandomKnobs): Move =>
  (note, k) => {
    const dice = noteDice(note, k)
    if (dice() >= chance) return 0
    return signed(1 + Math.min(choices - 1, Math.floor(dice() * choices)), sign, dice() < 0.5)
  }

function alternatingMove({ chance, choices, sign }: RandomKnobs): Move {
  // A stage may be asked about a note again at its note-off: the turn moves on only once.
  const moves = new Map<string, number>()
  let turn = { pitch: NaN, next: 0, down: false }
  const nextMove = (pitch: number): number => {
    if (pitch !== turn.pitch) turn = { pitch, next: 0, down: false }
    const move = signed(turn.next, sign, turn.down)
    if (++turn.next >= choices) turn = { pitch, next: 0, down: !turn.down }
    return move
  }
  return (note, k) => {
    const id = `${note.pitch}|${round6(note.start)}|${round6(note.duration)}|${note.velocity}`
    const move = moves.get(id) ?? (noteDice(note, k)() < chance ? nextMove(note.pitch) : 0)
    moves.set(id, move)
    return move
  }
}
