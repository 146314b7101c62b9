// The arithmetic that the whole model shares. `Math.round` is the rounding meant everywhere: half up,
// towards positive infinity.
import { clamp, isFiniteNumber } from '@vantoro/core'

/** In beats: the tolerance of a clip's regions. */
export const EPS = 1e-9

/** In beats: the tolerance inside MIDI effects. */
export const FX_EPS = 1e-6

/** Never negative zero. */
export const round6 = (value: number): number => Math.round(value * 1e6) / 1e6 + 0

/** The remainder that is never negative. */
export const mod = (value: number, size: number): number => ((value % size) + size) % size

export const numberOr = (value: unknown, fallback: number): number =>
  isFiniteNumber(value) ? value : fallback

/** The tempos that Live can play; what isn't a number counts as the slowest. */
export const clampTempo = (tempo: number): number => clamp(tempo, 20, 999) || 20

export const clampVelocity = (velocity: number): number => clamp(velocity, 1, 127)

/** How many entries at the start of a sorted list pass the test. */
export function countLeading<T>(list: readonly T[], test: (entry: T) => boolean): number {
  let low = 0
  let high = list.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (test(list[middle]!)) low = middle + 1
    else high = middle
  }
  return low
}
