// Live's Note Length effect: every note gets one length, from its start or from its end on.
import { clamp } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { EPS, round6 } from '../base/numbers.ts'
import { LIVE_RELEASE } from '../notes/settle.ts'
import type { NoteStage, PlayedNote, WayTime } from '../notes/types.ts'
import { entryAt, isOn, knobMs, lists, namesOf, readKnobs, unlistedWhy } from './knobs.ts'
import type { Knobs } from './knobs.ts'

/** In the order of a route's word. */
export const NOTE_LENGTH_KNOBS = {
  trigger: ['Trigger Source', 0],
  latch: ['Latch', 0],
  sync: ['Sync On', 0],
  syncedLength: ['Synced Length', 4],
  timeLength: ['Time Length', 0.2646797299385071],
  gate: ['Gate', 100],
  releaseVelocity: ['Release Velocity', 0],
  decayTime: ['Decay Time', 1],
  decayKeyScale: ['Decay Key Scale', 0],
} as const

type NoteLengthKnobs = Knobs<typeof NOTE_LENGTH_KNOBS>

/** In beats. */
const SYNCED_LENGTHS = [0, 1 / 16, 1 / 12, 1 / 8, 1 / 6, 1 / 4, 1 / 3, 1 / 2, 2 / 3, 1]

export const noteLengthWay = (device: DocNode): NoteStage[] | string =>
  lists(device, namesOf(NOTE_LENGTH_KNOBS))
    ? noteLengthRule(readKnobs(device, NOTE_LENGTH_KNOBS))
    : unlistedWhy('Note Length')

/**
 * Gives one stage, or the reason when Latch is on, because a latched length depends on later notes
 * while this stage looks at one note at a time.
 */
export function noteLengthRule(knobs: NoteLengthKnobs): NoteStage[] | string {
  if (isOn(knobs.latch)) {
    return "its Note Length holds the notes until the next ones (Latch), and the last past the clip, which isn't followed here"
  }
  const atNoteOff = Math.round(knobs.trigger) === 1
  // Triggered by the release, a note from 0 to 1 starts at 1.
  const way: NoteStage['way'] = (note, _, time) => {
    const start = atNoteOff ? round6(note.start + note.duration) : note.start
    const length = lengthFrom(knobs, start, time)
    // A gate or synced length of 0 drops the note; written this way, the test catches NaN too.
    if (!(length > 0)) return []
    // At 120 BPM, 100 ms at Gate 1 is 0.002 beats, which becomes 0.005.
    const duration = length < 0.01 ? 0.005 : round6(length)
    const velocity = atNoteOff ? velocityAtNoteOff(knobs, note, time) : note.velocity
    // Spreading `false` adds nothing, so a note without a release velocity stays without one.
    const release = note.release !== undefined && { release: LIVE_RELEASE }
    return [{ ...note, start, duration, velocity, ...release }]
  }
  return [{ meet: 'length', ons: !atNoteOff, way }]
}

function lengthFrom(knobs: NoteLengthKnobs, start: number, time: WayTime): number {
  const gate = knobs.gate / 100
  if (Math.round(knobs.sync) === 1) {
    // EPS keeps a value just under a whole number from falling to the entry below.
    return entryAt(SYNCED_LENGTHS, Math.floor(knobs.syncedLength + EPS)) * gate
  }
  // Asking the time for the end beat lets the length follow the tempo at that place.
  return gate > 0 ? time.after(start, (knobMs(knobs.timeLength) * gate) / 1000) - start : 0
}

/** It decays while the key is held, and is then mixed with the release velocity. */
function velocityAtNoteOff(knobs: NoteLengthKnobs, note: PlayedNote, time: WayTime): number {
  let { velocity } = note
  // At 1 the knob means no decay at all.
  if (knobs.decayTime < 1) {
    const heldMs = time.seconds(note.start, note.start + note.duration) * 1000
    // Key 64 is the pivot: with a scale of 1, key 96 decays at half the rate.
    const rate = 1 - (knobs.decayKeyScale * (note.pitch - 64)) / 64
    velocity *= 10 ** ((-4.2 * heldMs * rate) / knobMs(knobs.decayTime))
  }
  const balance = clamp(knobs.releaseVelocity / 100, 0, 1)
  // A balance of 0 keeps the decayed velocity and 1 takes the release velocity alone; the result
  // never goes below 1.
  return Math.max(1, (1 - balance) * velocity + balance * (note.release ?? LIVE_RELEASE))
}
