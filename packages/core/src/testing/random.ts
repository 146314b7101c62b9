// Seeded randomness, for tests that print their seed when they fail.
import { BASE62 } from '../base/index.ts'
import type { NewId } from '../base/index.ts'

export interface SeededRandom {
  /** From 0 up to, but not including, 1. */
  (): number
  /** A whole number from 0 up to, but not including, `below`. */
  int(below: number): number
  pick<T>(list: readonly T[]): T
  chance(probability: number): boolean
  shuffle<T>(list: readonly T[]): T[]
}

export function seededRandom(seed: number): SeededRandom {
  let state = seed >>> 0
  const next = (): number => {
    state = (state + 0x6d2b79f5) >>> 0
    let t = state
    t = Math.imul(t ^ (t >>> 15), t | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    return ((t ^ (t >>> 14)) >>> 0) / 0x100000000
  }
  const int = (below: number): number => Math.floor(next() * below)
  return Object.assign(next, {
    int,
    pick<T>(list: readonly T[]): T {
      if (list.length === 0) throw new Error('nothing to pick from')
      return list[int(list.length)]!
    },
    chance: (probability: number) => next() < probability,
    shuffle<T>(list: readonly T[]): T[] {
      const copy = [...list]
      for (let i = copy.length - 1; i > 0; i--) {
        const j = int(i + 1)
        ;[copy[i], copy[j]] = [copy[j]!, copy[i]!]
      }
      return copy
    },
  })
}

/** A `newId` that makes the same ids for the same seed. */
export function seededIds(seed: number): NewId {
  const random = seededRandom(seed)
  return (length = 16) => Array.from({ length }, () => BASE62[random.int(BASE62.length)]).join('')
}
