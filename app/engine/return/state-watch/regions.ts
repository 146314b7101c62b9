// Byte ranges of a state that change by themselves: how they are found, carried from one state to the
// next, and when they are too many to mean anything.
import { CONTEXT, shiftDiff } from './shift-diff.ts'
import type { Site } from './shift-diff.ts'

export type Region = [start: number, end: number]

const EDGE = 1
const MERGE_GAP = 2 * CONTEXT
const MAX_SITES = 512
const VOLATILE_FEW = 256
const VOLATILE_SHARE = 16
/** Inside a longer site nothing says where a region went. */
const LONG_SITE = 256

export function joinRegions(regions: readonly Region[], gap = MERGE_GAP): Region[] {
  const joined: Region[] = []
  for (const region of regions.toSorted((x, y) => x[0] - y[0] || x[1] - y[1]))
    append(joined, region, gap)
  return joined
}

/** Returns the number of bytes that the list grew by. */
function append(joined: Region[], [start, end]: Region, gap: number): number {
  const last = joined.at(-1)
  if (!last || start > last[1] + gap) {
    joined.push([start, end])
    return end - start
  }
  const grown = Math.max(0, end - last[1])
  last[1] += grown
  return grown
}

const exceeds = (count: number, total: number, size: number): boolean =>
  count > MAX_SITES || 2 * total > size || (total > VOLATILE_FEW && VOLATILE_SHARE * total > size)

export function tooMuch(regions: readonly Region[], size: number): boolean {
  const total = regions.reduce((sum, [start, end]) => sum + end - start, 0)
  return exceeds(regions.length, total, size)
}

/** Where `b` differs from `a`; null as soon as that is too much. */
export function pairRegions(a: Buffer, b: Buffer): Region[] | null {
  const joined: Region[] = []
  let total = 0
  for (const [, , b0, b1] of shiftDiff(a, b)) {
    total += append(joined, [b0, b1], MERGE_GAP)
    if (exceeds(joined.length, total, b.length)) return null
  }
  return joined
}

/** Two reads of a state differ no more than noise does. */
export const calm = (a: Buffer, b: Buffer): boolean => pairRegions(a, b) !== null

/** The differences that no region of `a` explains. */
export function* beyond(a: Buffer, regions: readonly Region[], b: Buffer): Generator<Site> {
  for (const site of shiftDiff(a, b)) {
    const [a0, a1, b0, b1] = site
    const covers = ([start, end]: Region): boolean =>
      start - EDGE <= a0 && a1 <= end + EDGE && b1 - b0 <= 2 * (end - start) + CONTEXT
    if (!regions.some(covers)) yield site
  }
}

/** The regions of `old` in the coordinates of `next`. */
export function mapRegions(old: Buffer, regions: readonly Region[], next: Buffer): Region[] {
  if (regions.length === 0) return []
  const sites: Site[] = [
    ...shiftDiff(old, next),
    [old.length, old.length, next.length, next.length],
  ]
  const mapped = regions.map((region) => mapRegion(sites, region))
  return joinRegions(mapped.filter((region): region is Region => !!region && region[1] > region[0]))
}

/** The offset in the other buffer, or the site that `x` lies inside. */
function locate(sites: readonly Site[], x: number): number | Site {
  let [low, high] = [0, sites.length - 1]
  while (low < high) {
    const middle = (low + high) >> 1
    const [a0, a1] = sites[middle]!
    if (x <= a0 || x < a1) high = middle
    else low = middle + 1
  }
  const site = sites[low]!
  return x > site[0] && x < site[1] ? site : site[2] + x - site[0]
}

const isLong = (place: number | Site): boolean =>
  typeof place !== 'number' && Math.max(place[1] - place[0], place[3] - place[2]) > LONG_SITE

function mapRegion(sites: readonly Site[], [start, end]: Region): Region | null {
  const [from, to] = [locate(sites, start), locate(sites, end)]
  if (isLong(from) || isLong(to)) return null
  if (typeof from !== 'number' && from === to) {
    const [a0, a1, b0, b1] = from
    const [before, after] = [start - a0, a1 - end]
    if (before > EDGE && after > EDGE) {
      // In the middle of one site: it keeps its length and its distance from the closer edge.
      const moved = before <= after ? b0 + before : b1 - after - (end - start)
      const clamp = (x: number): number => Math.min(b1, Math.max(b0, x))
      return [clamp(moved), clamp(moved + end - start)]
    }
  }
  const startIn = ([a0, a1, b0, b1]: Site): number =>
    start - a0 <= EDGE ? b0 : Math.max(b0, b1 - (a1 - start))
  const endIn = ([a0, a1, b0, b1]: Site): number =>
    a1 - end <= EDGE ? b1 : Math.min(b1, b0 + end - a0)
  return [typeof from === 'number' ? from : startIn(from), typeof to === 'number' ? to : endIn(to)]
}
