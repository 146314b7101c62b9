// Siblings in a new order: the fewest of them get new keys.
import { keysBetween } from '@vantoro/core'

/** The positions of one longest strictly increasing subsequence. */
export function longestIncreasing(values: readonly (number | string)[]): Set<number> {
  /** For each length, the position of the smallest value that ends a run so long. */
  const tails: number[] = []
  const before: (number | undefined)[] = []
  for (const [position, value] of values.entries()) {
    let low = 0
    let high = tails.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (values[tails[middle]!]! < value) low = middle + 1
      else high = middle
    }
    before[position] = tails[low - 1]
    tails[low] = position
  }
  const run = new Set<number>()
  for (let at = tails.at(-1); at !== undefined; at = before[at]) run.add(at)
  return run
}

/**
 * Order keys for siblings that are in this order, given the keys that they have (null for none): as
 * many as possible keep theirs.
 */
export function keysInOrder(keys: readonly (string | null)[]): string[] {
  const keyed = Array.from(keys.keys()).filter((position) => keys[position] !== null)
  const kept = longestIncreasing(keyed.map((position) => keys[position]!))
  const ordered: string[] = []
  const fillUpTo = (position: number, upper: string | null): void => {
    ordered.push(...keysBetween(ordered.at(-1) ?? null, upper, position - ordered.length))
  }
  for (const [at, position] of keyed.entries()) {
    if (!kept.has(at)) continue
    const key = keys[position]!
    fillUpTo(position, key)
    ordered.push(key)
  }
  fillUpTo(keys.length, null)
  return ordered
}
