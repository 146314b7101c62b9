// Equal loops that lie behind each other differ only in their places. Which is which is told by the fewest things
// that somebody can have done to all of them: moved what lies behind a beat, trimmed, deleted or copied some.

/** In beats. */
export interface InRow {
  start: number
  end: number
  /** Where its own time begins. */
  zero: number
}

/** How unlikely each is; only their proportions count. */
const MOVED_TIME = 0.95
const DELETED_OR_COPIED = 0.5
const TRIMMED = 0.49
const EDITED = 0.4
const UNLIKE_OTHERS = 0.9
const NOT_LIKELIEST = 0.01

const SAME_BEAT = 1e-6
const near = (a: number, b: number): boolean => Math.abs(a - b) < SAME_BEAT

/** By how much a clip may have moved, if others tell; the likeliest first. */
type MovesOf<Before> = (clip: Before) => readonly number[]

/** A clip of the row is one of `found`, after those before it. */
interface Step<Before> {
  clip: Before | undefined
  /** Its place in `found`. */
  at: number
  /** How far it has moved. */
  by: number
  cost: number
  /** As above, unless time has moved right behind it. */
  withEnd: number
  last: Step<Before> | undefined
}

/** Both are in order. A clip that moved time has cut is in two pairs. */
export function pairRow<Before extends InRow, Now extends InRow>(
  row: Before[],
  found: Now[],
  movesOf: MovesOf<Before>,
  isEdited: (now: Now) => boolean,
): [Before, Now][] {
  const isStill = (clip: Before, now: Now | undefined): boolean =>
    now !== undefined &&
    (['start', 'end', 'zero'] as const).every((key) => near(clip[key], now[key])) &&
    near(movesOf(clip)[0] ?? 0, 0) &&
    !isEdited(now)
  // Mostly all of them: the rest takes time that grows with its square.
  const still = row.findIndex((clip, at) => !isStill(clip, found[at]))
  const pairs = row
    .slice(0, still < 0 ? undefined : still)
    .map((clip, at): [Before, Now] => [clip, found[at]!])
  return still < 0
    ? pairs
    : [...pairs, ...fewestChanges(row.slice(still), found.slice(still), movesOf, isEdited)]
}

function fewestChanges<Before extends InRow, Now extends InRow>(
  row: Before[],
  found: Now[],
  movesOf: MovesOf<Before>,
  isEdited: (now: Now) => boolean,
): [Before, Now][] {
  type One = Step<Before>
  const begin: One = { clip: undefined, at: -1, by: 0, cost: 0, withEnd: 0, last: undefined }
  /** The cheapest that end before each of `found`. */
  const before = [begin, ...found.map(() => begin)]
  /** The cheapest that end with a clip which has moved as far. */
  const along = new Map([[0, begin]])
  const keyOf = (by: number): number => Math.round(by / SAME_BEAT)
  const edits = found.map((now) => (isEdited(now) ? EDITED : 0))
  for (const clip of row) {
    const moves = movesOf(clip)
    const costOfTime = moves.length > 0 ? 0 : MOVED_TIME
    const steps: (One | undefined)[] = []
    for (const [at, now] of found.entries()) {
      const by = now.zero - clip.zero
      const [from, to] = [now.start - by, now.end - by]
      const isPart = from < clip.end - SAME_BEAT && to > clip.start + SAME_BEAT
      if (!isPart) continue
      let last = before[at]!
      let cost = last.cost + costOfTime
      const follow = (one: One, sum: number): void => {
        if (sum < cost) [last, cost] = [one, sum]
      }
      const same = along.get(keyOf(by))
      if (same && same.at < at) follow(same, same.withEnd + (near(from, clip.start) ? 0 : TRIMMED))
      const first = steps[at - 1]
      // Time has moved inside the clip.
      if (first && !near(first.by, by) && found[at - 1]!.end - first.by < from + SAME_BEAT)
        follow(first, first.cost + costOfTime + DELETED_OR_COPIED)
      const place = moves.findIndex((move) => near(move, by))
      // Of a clip and its copies the original is the one that stood still.
      const isLikeliest = found.length > row.length ? near(by, 0) : place <= 0
      if (moves.length > 0 && place < 0) cost += UNLIKE_OTHERS
      else if (!isLikeliest) cost += NOT_LIKELIEST
      cost += edits[at]! - 2 * DELETED_OR_COPIED
      const withEnd = cost + (near(to, clip.end) ? 0 : TRIMMED)
      steps[at] = { clip, at, by, cost, withEnd, last }
    }
    for (const at of found.keys()) {
      const step = steps[at]
      if (before[at]!.cost < before[at + 1]!.cost) before[at + 1] = before[at]!
      if (!step) continue
      if (step.cost < before[at + 1]!.cost) before[at + 1] = step
      const same = along.get(keyOf(step.by))
      if (!same || step.withEnd < same.withEnd) along.set(keyOf(step.by), step)
    }
  }
  const pairs: [Before, Now][] = []
  let step: One | undefined = [...along.values()].reduce((one, other) =>
    other.withEnd < one.withEnd ? other : one,
  )
  for (; step?.clip; step = step.last) pairs.unshift([step.clip, found[step.at]!])
  return pairs
}
