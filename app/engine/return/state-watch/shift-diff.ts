// A comparison of two buffers that survives inserted and removed bytes, in nearly linear time.

/** The bytes a[a0..a1) stand where b has b[b0..b1); either side may be empty. */
export type Site = [a0: number, a1: number, b0: number, b1: number]

/** The length of a probe. */
export const CONTEXT = 16
const RESYNC_MAX = 4096
const RESYNC_SHIFT = 256
/** How far a probe's match must extend. */
const STEP = 2 * CONTEXT
const BYTEWISE_LOOK_AHEAD = 64
/** Fewer distinct bytes match anywhere in a run of padding. */
const PROBE_VARIETY = 4

/** The length of the equal run from a[i] and b[j], at most `limit`. */
function commonLength(a: Buffer, i: number, b: Buffer, j: number, limit: number): number {
  let n = 0
  for (const step of [4096, 512, 64]) {
    while (n + step <= limit && a.compare(b, j + n, j + n + step, i + n, i + n + step) === 0)
      n += step
  }
  while (n < limit && a[i + n] === b[j + n]) n++
  return n
}

const distinct = (bytes: Buffer): number => new Set(bytes).size

/** The sites in order, one at a time: most callers know their answer long before the last. */
export function* shiftDiff(a: Buffer, b: Buffer): Generator<Site> {
  let [i, j] = [0, 0]
  while (i < a.length || j < b.length) {
    const run = commonLength(a, i, b, j, Math.min(a.length - i, b.length - j))
    i += run
    j += run
    if (i === a.length && j === b.length) return
    const [nextI, nextJ] = resync(a, i, b, j) ?? [a.length, b.length]
    yield [i, nextI, j, nextJ]
    i = nextI
    j = nextJ
  }
}

/** Where the buffers agree again after a difference at a[i] and b[j]. */
function resync(a: Buffer, i: number, b: Buffer, j: number): [i: number, j: number] | null {
  for (
    let d = 0;
    d <= RESYNC_MAX && i + d + CONTEXT <= a.length;
    d += d < BYTEWISE_LOOK_AHEAD ? 1 : 8
  ) {
    const from = i + d
    const probe = a.subarray(from, from + CONTEXT)
    if (distinct(probe) < PROBE_VARIETY) continue
    const window = b.subarray(0, j + d + RESYNC_SHIFT + CONTEXT)
    for (let at = window.indexOf(probe, j); at !== -1; at = window.indexOf(probe, at + 1)) {
      const limit = Math.min(STEP, a.length - from, b.length - at)
      if (commonLength(a, from, b, at, limit) === limit) return [from, at]
    }
  }
  return null
}
