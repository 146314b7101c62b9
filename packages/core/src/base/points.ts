// Automation points: lists sorted by time, changed by splices that replace a time range, so that two
// people who draw in different ranges of one lane don't overwrite each other.

/** [time, value], or with the four control values of a curve. */
export type Point = number[]

/** Replaces every point with from ≤ time ≤ to. */
export interface Splice {
  from: number
  to: number
  points: Point[]
}

export type PointEquality = (a: Point, b: Point) => boolean

export const MAX_POINTS = 250_000
const MOST_ARGUMENTS = 10_000

const timeOf = (point: Point): number => point[0]!

export function pointsEqual(a: Point, b: Point): boolean {
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}

export function pointListsEqual(a: Point[], b: Point[], eq: PointEquality = pointsEqual): boolean {
  return a.length === b.length && a.every((point, i) => eq(point, b[i]!))
}

/** The index of the first point at or after `time`. */
export function lowerBound(points: Point[], time: number): number {
  let low = 0
  let high = points.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (timeOf(points[middle]!) < time) low = middle + 1
    else high = middle
  }
  return low
}

/** The index of the first point after `time`. */
export function upperBound(points: Point[], time: number): number {
  let low = 0
  let high = points.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if (timeOf(points[middle]!) <= time) low = middle + 1
    else high = middle
  }
  return low
}

/** The indexes [start, end) that a splice replaces. */
export function spliceRange(
  points: Point[],
  { from, to }: { from: number; to: number },
): [start: number, end: number] {
  return [lowerBound(points, from), upperBound(points, to)]
}

/** Replaces the covered points in place and returns them. */
export function applySplice(points: Point[], splice: Splice): Point[] {
  const [start, end] = spliceRange(points, splice)
  const removed = points.slice(start, end)
  const { length } = splice.points
  const replaced = Math.min(removed.length, length)
  for (let i = 0; i < replaced; i++) points[start + i] = splice.points[i]!
  // Only what is left over moves the rest of the list.
  if (removed.length > replaced) points.splice(start + replaced, removed.length - replaced)
  // In steps: a function takes only so many arguments.
  for (let i = replaced; i < length; i += MOST_ARGUMENTS) {
    points.splice(start + i, 0, ...splice.points.slice(i, i + MOST_ARGUMENTS))
  }
  return removed
}

export function pointsWithin(points: Point[], from: number, to: number): Point[] {
  return points.slice(lowerBound(points, from), upperBound(points, to))
}

/** The one splice that turns `a` into `b`, or null when they are equal. */
export function diffPoints(a: Point[], b: Point[], eq: PointEquality = pointsEqual): Splice | null {
  const shorter = Math.min(a.length, b.length)
  let start = 0
  while (start < shorter && eq(a[start]!, b[start]!)) start++
  if (start === a.length && start === b.length) return null
  let tail = 0
  while (tail < shorter - start && eq(a[a.length - 1 - tail]!, b[b.length - 1 - tail]!)) {
    tail++
  }
  const bounds = (): { from: number; to: number } => {
    const endA = a.length - tail
    const endB = b.length - tail
    let from = Infinity
    let to = -Infinity
    if (start < endA) {
      from = Math.min(from, timeOf(a[start]!))
      to = Math.max(to, timeOf(a[endA - 1]!))
    }
    if (start < endB) {
      from = Math.min(from, timeOf(b[start]!))
      to = Math.max(to, timeOf(b[endB - 1]!))
    }
    return { from, to }
  }
  // The range covers exactly the points it replaces, also where neighbours share a time with them.
  let range = bounds()
  while (start > 0 && timeOf(a[start - 1]!) >= range.from) {
    start--
    range = bounds()
  }
  while (tail > 0 && timeOf(a[a.length - tail]!) <= range.to) {
    tail--
    range = bounds()
  }
  return { ...range, points: b.slice(start, b.length - tail) }
}

/** The time ranges in which `b` differs from `a`, each with `b`'s points there. */
export function diffPointRanges(a: Point[], b: Point[], eq: PointEquality = pointsEqual): Splice[] {
  const ranges: Splice[] = []
  let from: number | null = null
  let to = 0
  const close = (): void => {
    if (from !== null) ranges.push({ from, to, points: pointsWithin(b, from, to) })
    from = null
  }
  let i = 0
  let j = 0
  while (i < a.length || j < b.length) {
    const time = Math.min(
      i < a.length ? timeOf(a[i]!) : Infinity,
      j < b.length ? timeOf(b[j]!) : Infinity,
    )
    const startA = i
    const startB = j
    // Not "===": a stranger's list may have something else for a time, and this must end.
    while (i < a.length && !(timeOf(a[i]!) > time)) i++
    while (j < b.length && !(timeOf(b[j]!) > time)) j++
    let same = i - startA === j - startB
    for (let k = 0; same && startA + k < i; k++) same = eq(a[startA + k]!, b[startB + k]!)
    if (same) close()
    else {
      from ??= time
      to = time
    }
  }
  close()
  return ranges
}

/** An error text, or null for a good list. */
export function checkPointList(value: unknown, maxPoints = MAX_POINTS): string | null {
  if (!Array.isArray(value)) return 'points must be an array'
  if (value.length > maxPoints) return 'too many points'
  let last = -Infinity
  for (const point of value as unknown[]) {
    if (!Array.isArray(point) || (point.length !== 2 && point.length !== 6)) {
      return 'point must be [t,v] or [t,v,c1x,c1y,c2x,c2y]'
    }
    for (let i = 0; i < point.length; i++) {
      if (!Number.isFinite(point[i])) return 'point values must be finite numbers'
    }
    if (point[0] < last) return 'points must be sorted by time'
    last = point[0]
  }
  return null
}

export function checkSplice(from: unknown, to: unknown, points: unknown): string | null {
  if (!Number.isFinite(from)) return 'from must be a finite number'
  if (!Number.isFinite(to)) return 'to must be a finite number'
  const start = from as number
  const end = to as number
  if (start > end) return 'from must not be after to'
  const error = checkPointList(points)
  if (error) return error
  const list = points as Point[]
  if (list.length > 0 && (timeOf(list[0]!) < start || timeOf(list.at(-1)!) > end)) {
    return 'points must lie within [from, to]'
  }
  return null
}
