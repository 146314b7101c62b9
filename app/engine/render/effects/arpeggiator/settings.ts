// The Arpeggiator's knobs, what they mean, and which of their settings aren't followed.
import { clamp } from '@vantoro/core'
import { ARP_GATE_WHY } from '../../notes/reasons.ts'
import { entryAt, isOn, knobMs } from '../knobs.ts'
import type { Knobs } from '../knobs.ts'

/** In the order of a route's word, which lacks the last two. "Tranpose" is Live's own spelling. */
export const ARP_KNOBS = {
  style: ['Style', 0],
  offset: ['Offset', 0],
  repeats: ['Repeats', 0],
  sync: ['Sync On', 1],
  syncedRate: ['Synced Rate', 8],
  freeRate: ['Free Rate', 0],
  gate: ['Gate', 50],
  retrigger: ['Retrigger Mode', 0],
  retriggerInterval: ['Ret. Interval', 8],
  transposeMode: ['Tranpose Mode', 0],
  transposeKey: ['Tranpose Key', 0],
  transposeSteps: ['Transp. Steps', 0],
  transposeDistance: ['Transp. Dist.', 12],
  velocityOn: ['Velocity On', 0],
  velocityRetrigger: ['Vel. Retrigger', 0],
  velocityDecay: ['Velocity Decay', 0.5],
  velocityTarget: ['Velocity Target', 64],
  hold: ['Hold On', 0],
  groove: ['Groove', 0],
} as const

/**
 * `scaled` isn't a knob of the table, so whoever builds this adds it.
 */
export type ArpKnobs = Knobs<typeof ARP_KNOBS> & { scaled: boolean }

/** In beats. */
const SYNCED_STEPS = [128, 96, 64, 48, 32, 24, 16, 12, 8, 6, 4, 3, 2, 1].map((part) => 4 / part)
/**
 * Indexed by the rounded interval knob: its default of 8 means 4 beats.
 */
const RETRIGGER_BEATS = [0.25, 0.5, 0.75, 1, 1.5, 2, 3, 3.5, 4, 4.5, 5, 6, 8, 12, 16]
/**
 * With any other value, neither keys nor beats retrigger the pattern.
 */
const RETRIGGER = { keys: 1, beat: 2 }

/**
 * Each test tells when a setting can't be followed. The first that applies supplies the reason, so
 * the order decides which one is given when several do.
 */
const UNFOLLOWED: readonly [applies: (knobs: ArpKnobs) => boolean, why: string][] = [
  [
    ({ hold }) => isOn(hold),
    "its Arpeggiator holds its keys (Hold), and goes on past the clip, which isn't followed here",
  ],
  [({ gate }) => Math.abs(gate - 100) <= 0.001, ARP_GATE_WHY],
  [
    ({ groove }) => Math.round(groove) !== 0,
    "its Arpeggiator plays with a groove (Groove), which isn't followed here",
  ],
  [
    ({ retrigger, sync }) => Math.round(retrigger) === RETRIGGER.beat && !isOn(sync),
    "its Arpeggiator starts its round again by the beat (Retrigger Beat) at a free rate, which wasn't measured",
  ],
  [
    ({ velocityOn, velocityTarget }) => isOn(velocityOn) && velocityTarget < 1,
    "its Arpeggiator's velocities fall to nothing (Velocity Target), which isn't followed here",
  ],
]

export const arpUnfollowed = (knobs: ArpKnobs): string | undefined =>
  UNFOLLOWED.find(([applies]) => applies(knobs))?.[1]

export interface ArpSettings {
  style: number
  /**
   * Added to the place in the round, and wrapped to its length. Random and shuffled styles ignore
   * it.
   */
  offset: number
  /** The round at which the pattern stops. */
  lastRound: number
  /** In beats; undefined at a free rate. */
  syncedStep: number | undefined
  /**
   * Filled in at a synced rate too, but only used when `syncedStep` is undefined.
   */
  freeSeconds: number
  /** The part of a step that a note lasts. */
  gate: number
  retriggersOnKeys: boolean
  /**
   * Undefined unless the pattern retriggers by the beat.
   */
  retriggerBeats: number | undefined
  /** How many rounds pass before the transposition starts again. */
  transpositions: number
  /**
   * Multiplied by the round's transposition and counted in degrees of the scale in use.
   */
  distance: number
  /**
   * Undefined leaves each key's own velocity as it is.
   */
  decay: { ms: number; target: number; retriggers: boolean } | undefined
}

export function arpSettings(knobs: ArpKnobs): ArpSettings {
  // The round that isn't transposed counts as well: 2 steps make 3 rounds, transposed 0, 1 and 2
  // times the distance.
  const transpositions = Math.max(0, Math.round(knobs.transposeSteps)) + 1
  // A repeat is a whole cycle of transpositions. With 2 repeats and 3 rounds to a cycle, the
  // pattern stops at round 6, after rounds 0 to 5; 0 repeats never stop.
  const repeats = Math.round(knobs.repeats)
  const retrigger = Math.round(knobs.retrigger)
  const decay = {
    ms: knobMs(knobs.velocityDecay),
    target: knobs.velocityTarget,
    retriggers: isOn(knobs.velocityRetrigger),
  }
  // The free rate is exponential: 0 gives 10 ms, 0.5 gives 100 ms and 1 gives a second. The synced
  // rate is rounded down while the retrigger interval goes to the nearest entry, so 8.9 reads
  // entry 8 in the one and 9 in the other.
  return {
    style: Math.round(knobs.style),
    offset: Math.round(knobs.offset),
    lastRound: repeats > 0 ? repeats * transpositions : Infinity,
    syncedStep: isOn(knobs.sync) ? entryAt(SYNCED_STEPS, Math.floor(knobs.syncedRate)) : undefined,
    freeSeconds: (10 * 100 ** clamp(knobs.freeRate, 0, 1)) / 1000,
    gate: knobs.gate / 100,
    retriggersOnKeys: retrigger === RETRIGGER.keys,
    retriggerBeats:
      retrigger === RETRIGGER.beat
        ? entryAt(RETRIGGER_BEATS, Math.round(knobs.retriggerInterval))
        : undefined,
    transpositions,
    distance: Math.round(knobs.transposeDistance),
    decay: isOn(knobs.velocityOn) ? decay : undefined,
  }
}
