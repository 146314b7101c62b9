// Two pure searches over racks: pairing two of them, and finding the channels that did not move.
type Match<T, C> = (token: T, channel: C) => boolean

/** Pairs of indices: the longest common run by `named`, its gaps filled in lockstep by `shaped`. */
export function align<T, C>(
  tokens: T[],
  channels: C[],
  named: Match<T, C>,
  shaped: Match<T, C>,
): [number, number][] {
  const holds = (match: Match<T, C>, i: number, j: number): boolean =>
    match(tokens[i]!, channels[j]!)
  const width = channels.length + 1
  const table = new Uint32Array((tokens.length + 1) * width)
  const run = (i: number, j: number): number => table[i * width + j] ?? 0
  for (let i = tokens.length - 1; i >= 0; i--)
    for (let j = channels.length - 1; j >= 0; j--)
      table[i * width + j] = holds(named, i, j)
        ? run(i + 1, j + 1) + 1
        : Math.max(run(i + 1, j), run(i, j + 1))

  const pairs: [number, number][] = []
  const fillGap = (endI: number, endJ: number): void => {
    let [i, j] = pairs.at(-1) ?? [-1, -1]
    while (++i < endI && ++j < endJ && holds(shaped, i, j)) pairs.push([i, j])
  }
  for (let i = 0, j = 0; i < tokens.length && j < channels.length;) {
    if (holds(named, i, j)) {
      fillGap(i, j)
      pairs.push([i++, j++])
    } else if (run(i + 1, j) >= run(i, j + 1)) i++
    else j++
  }
  fillGap(tokens.length, channels.length)
  return pairs
}

/** The indices of one longest strictly increasing run, skipping absent keys. */
export function increasing(keys: (string | null)[]): number[] {
  type Link = { index: number; key: string; previous: Link | undefined }
  const tails: Link[] = []
  for (const [index, key] of keys.entries()) {
    if (key === null) continue
    let [low, high] = [0, tails.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (tails[middle]!.key < key) low = middle + 1
      else high = middle
    }
    tails[low] = { index, key, previous: tails[low - 1] }
  }
  const indices: number[] = []
  for (let link = tails.at(-1); link; link = link.previous) indices.push(link.index)
  return indices.reverse()
}
