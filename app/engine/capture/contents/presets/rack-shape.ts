// What Live reports a rack is made of: "[" and a place opens a chain, "]" closes it, and any other
// text is the class of the chain's next device.

export interface LiveChain {
  place: string
  classes: string[]
  /** The chains of the racks in it, by the device's index. */
  inner: Map<number, LiveChain[]>
}

/** Null for a report that isn't well formed. */
export function liveChains(shape: readonly unknown[]): LiveChain[] | null {
  const top: LiveChain[] = []
  const open: LiveChain[] = []
  for (const token of shape) {
    if (typeof token !== 'string' || token === '') return null
    const current = open.at(-1)
    if (token.startsWith('[')) {
      const chain: LiveChain = { place: token.slice(1), classes: [], inner: new Map() }
      if (current) {
        const device = current.classes.length - 1
        if (device < 0) return null
        current.inner.set(device, [...(current.inner.get(device) ?? []), chain])
      } else top.push(chain)
      open.push(chain)
    } else if (!current) return null
    else if (token === ']') open.pop()
    else current.classes.push(token)
  }
  return open.length === 0 ? top : null
}

/** The index pairs of a longest common subsequence; on a tie, an item of the first list is skipped. */
export function common(first: readonly string[], second: readonly string[]): [number, number][] {
  const width = second.length + 1
  const lengths = new Uint32Array((first.length + 1) * width)
  const from = (i: number, j: number): number => lengths[i * width + j]!
  for (let i = first.length - 1; i >= 0; i--) {
    for (let j = second.length - 1; j >= 0; j--) {
      lengths[i * width + j] =
        first[i] === second[j] ? from(i + 1, j + 1) + 1 : Math.max(from(i + 1, j), from(i, j + 1))
    }
  }
  const pairs: [number, number][] = []
  for (let i = 0, j = 0; i < first.length && j < second.length;) {
    if (first[i] === second[j]) pairs.push([i++, j++])
    else if (from(i + 1, j) >= from(i, j + 1)) i++
    else j++
  }
  return pairs
}
