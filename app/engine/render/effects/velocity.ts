// Live's Velocity effect: a range of velocities is bent and mapped onto another.
import { clamp } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { noteDice } from '../notes/stages.ts'
import type { NoteStage } from '../notes/types.ts'
import { lists, namesOf, readKnobs, unlistedWhy } from './knobs.ts'
import type { Knobs } from './knobs.ts'

/** In the order of a route's word. */
export const VELOCITY_KNOBS = {
  drive: ['Drive', 0],
  compand: ['Compand', 0],
  random: ['Random', 0],
  mode: ['Mode', 0],
  operation: ['Operation', 2],
  outHi: ['Out Hi', 127],
  outLow: ['Out Low', 1],
  range: ['Range', 127],
  lowest: ['Lowest', 1],
} as const

type VelocityKnobs = Knobs<typeof VELOCITY_KNOBS>

const MODE = { gate: 1, fixed: 2 }
const OPERATION = { velocityOnly: 0, releaseOnly: 1 }

export const velocityWay = (device: DocNode): NoteStage[] | string =>
  lists(device, namesOf(VELOCITY_KNOBS))
    ? [velocityRule(readKnobs(device, VELOCITY_KNOBS))]
    : unlistedWhy('Velocity')

export function velocityRule(knobs: VelocityKnobs): NoteStage {
  const operation = Math.round(knobs.operation)
  // A draw of 0.5 leaves the value alone; with `random` at 20, a draw of 0.75 adds 10. The clamp
  // applies only while `random` is above 0.
  const scatter = (value: number, draw: number, lowest: number): number =>
    knobs.random > 0 ? clamp(value + (2 * draw - 1) * knobs.random, lowest, 127) : value
  return {
    meet: 'host',
    way(note, k) {
      const dice = noteDice(note, k)
      // Both draws are taken whatever the operation, so the release gets the second one even when
      // the velocity is left alone.
      const [first, second] = [dice(), dice()]
      const made = { ...note }
      if (operation !== OPERATION.releaseOnly) {
        const velocity = mapped(knobs, note.velocity)
        if (velocity === undefined) return []
        made.velocity = scatter(velocity, first, 1)
        // Reached only without scatter, which stops at 1: with no bend, `outLow` 0 and `outHi` 50
        // turn the lowest input into 50 / 127, and the note is dropped.
        if (made.velocity < 1) return []
      }
      if (operation !== OPERATION.velocityOnly && note.release !== undefined) {
        const release = mapped(knobs, note.release)
        made.release = release === undefined ? 0 : scatter(release, second, 0)
      }
      return [made]
    },
  }
}

/** Undefined for a value that the gate keeps out. */
function mapped(knobs: VelocityKnobs, value: number): number | undefined {
  const { outHi, outLow, drive, compand } = knobs
  if (Math.round(knobs.mode) === MODE.fixed) return outHi
  const place = placeInRange(knobs, value)
  if (place === undefined) return undefined
  // With no drive, a place of 64 / 127 becomes exactly 0.5, the point that `compand` leaves fixed
  // as it bends both halves alike. The 128 / 127 below undoes this scaling.
  const centred = 2 * bend((place * 127) / 128, drive) - 1
  const curved = 0.5 + 0.5 * Math.sign(centred) * bend(Math.abs(centred), compand)
  return outLow + (outHi - outLow) * clamp((curved * 128) / 127, 1 / 127, 1)
}

function placeInRange({ mode, range, lowest }: VelocityKnobs, value: number): number | undefined {
  const gates = Math.round(mode) === MODE.gate
  const span = Math.min(range, 127 - lowest)
  if (span <= 0) {
    if (value === lowest) return 63 / 127
    return gates ? undefined : Number(value > lowest)
  }
  // The gate keeps out `lowest` itself, as 0 is less than any positive span, but lets in `lowest +
  // span`.
  if (gates && !((value - lowest) * 127 >= span && value <= lowest + span)) return undefined
  return clamp((value - lowest) / span, 0, 1)
}

/**
 * Leaves 0 and 1 in place and needs a value that isn't negative. For 0.5, an amount of 1 gives 0.5
 * ** 0.25, about 0.84, and -1 gives 0.5 ** 4 = 0.0625.
 */
const bend = (value: number, amount: number): number =>
  value ** (amount >= 0 ? 1 / (1 + 3 * amount) : 1 - 3 * amount)
