// Siblings in a new order: the fewest of them get new keys.
import { keysBetween } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'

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
 * Order keys for siblings that are in this order, given those that they have (null for none): as many as possible keep
 * theirs. Two may have the same, as both were added at once: then their ids decide.
 */
export function keysInOrder(siblings: readonly Pick<DocNode, 'id' | 'order'>[]): string[] {
  const keyed = Array.from(siblings.entries()).filter(([, { order }]) => order !== null)
  const kept = longestIncreasing(keyed.map(([, { id, order }]) => `${order} ${id}`))
  const ordered: string[] = []
  const fillUpTo = (position: number, upper: string | null): void => {
    ordered.push(...keysBetween(ordered.at(-1) ?? null, upper, position - ordered.length))
  }
  for (const [at, [position, { order }]] of keyed.entries()) {
    const hasNoRoom = order === ordered.at(-1) && position > ordered.length
    if (!kept.has(at) || hasNoRoom) continue
    fillUpTo(position, order)
    ordered.push(order!)
  }
  fillUpTo(siblings.length, null)
  return ordered
}
