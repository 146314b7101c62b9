// Equal loops that lie behind each other differ in little but their places. Which is which is told by the fewest things
// that somebody can have done to all of them: moved what lies behind a beat, trimmed, deleted or copied some.
import { SAME_BEAT } from '../../context/index.ts'

/** In beats. */
export interface InRow {
  start: number
  end: number
  /** Where its own time begins. */
  zero: number
  /** What else tells it from its equals, such as its colour. */
  look: string
}

/** How unlikely each is; only their proportions count. */
const MOVED_TIME = 0.95
const DELETED_OR_COPIED = 0.5
const TRIMMED = 0.49
const EDITED = 0.4
const UNLIKE_OTHERS = 0.9
/** Somebody may give a clip any colour, but seldom that of another one. */
const LOOKS_LIKE_ANOTHER = 0.98
const NOT_LIKELIEST = 0.01

export const isNear = (a: number, b: number): boolean => Math.abs(a - b) < SAME_BEAT

/** By how much a clip may have moved, if others tell; the likeliest first. */
type MovesOf<Before> = (clip: Before) => readonly number[]

/** A clip of the row is one of `found`, after those before it. */
interface Step<Before> {
  clip: Before | undefined
  /** Its place in `found`. */
  at: number
  /** How far it has moved. */
  by: number
  /** Of all changes until here, but for what the clip lacks at its end: time deleted over that would explain it. */
  cost: number
  /** With that end, as where nothing has moved behind it. */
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
    (['start', 'end', 'zero'] as const).every((key) => isNear(clip[key], now[key])) &&
    clip.look === now.look &&
    isNear(movesOf(clip)[0] ?? 0, 0) &&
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
  const edits = found.map((now) => (isEdited(now) ? EDITED : 0))
  const looks = new Set(row.map(({ look }) => look))
  const search = new ChangeSearch<Before>(found, edits, looks, found.length > row.length)
  for (const clip of row) search.add(clip, movesOf(clip))
  return search.cheapest().map(({ clip, at }) => [clip!, found[at]!])
}

/** Clip by clip, it keeps only the cheapest steps from which the next clip can go on. */
class ChangeSearch<Before extends InRow> {
  private readonly found: readonly InRow[]
  private readonly edits: readonly number[]
  private readonly looks: ReadonlySet<string>
  private readonly hasCopies: boolean
  /** Those that end before each of `found`. */
  private readonly before: Step<Before>[]
  /** Those that end with a clip which has moved as far. */
  private readonly along: Map<number, Step<Before>>

  constructor(
    found: readonly InRow[],
    edits: readonly number[],
    looks: ReadonlySet<string>,
    hasCopies: boolean,
  ) {
    const begin = { clip: undefined, at: -1, by: 0, cost: 0, withEnd: 0, last: undefined }
    this.found = found
    this.edits = edits
    this.looks = looks
    this.hasCopies = hasCopies
    this.before = [begin, ...found.map(() => begin)]
    this.along = new Map([[0, begin]])
  }

  add(clip: Before, moves: readonly number[]): void {
    const steps: (Step<Before> | undefined)[] = []
    for (const at of this.found.keys()) steps[at] = this.stepTo(at, clip, moves, steps[at - 1])
    const { before, along } = this
    for (const [at, step] of steps.entries()) {
      if (before[at]!.cost < before[at + 1]!.cost) before[at + 1] = before[at]!
      if (!step) continue
      if (step.cost < before[at + 1]!.cost) before[at + 1] = step
      // Whatever comes next can as well begin anew. Most of a long row's end here.
      if (step.withEnd >= before[at + 1]!.cost + MOVED_TIME) continue
      const same = along.get(keyOf(step.by))
      if (!same || step.withEnd < same.withEnd) along.set(keyOf(step.by), step)
    }
  }

  cheapest(): Step<Before>[] {
    const steps: Step<Before>[] = []
    let step = [...this.along.values()].reduce((one, other) =>
      other.withEnd < one.withEnd ? other : one,
    )
    for (; step.last; step = step.last) steps.push(step)
    return steps.reverse()
  }

  /** `first`: the clip is also the one of `found` before that. */
  private stepTo(
    at: number,
    clip: Before,
    moves: readonly number[],
    first: Step<Before> | undefined,
  ): Step<Before> | undefined {
    const now = this.found[at]!
    const by = now.zero - clip.zero
    const [from, to] = [now.start - by, now.end - by]
    const isPart = from < clip.end - SAME_BEAT && to > clip.start + SAME_BEAT
    if (!isPart) return undefined
    const costOfTime = moves.length > 0 ? 0 : MOVED_TIME
    let last = this.before[at]!
    let cost = last.cost + costOfTime
    const follow = (one: Step<Before>, sum: number): void => {
      if (sum < cost) [last, cost] = [one, sum]
    }
    const same = this.along.get(keyOf(by))
    if (same && same.at < at) follow(same, same.withEnd + (isNear(from, clip.start) ? 0 : TRIMMED))
    // Time has moved inside the clip.
    if (first && !isNear(first.by, by) && this.found[at - 1]!.end - first.by < from + SAME_BEAT)
      follow(first, first.cost + costOfTime + DELETED_OR_COPIED)
    cost += this.unlikeliness(by, moves)
    cost += this.edits[at]! - 2 * DELETED_OR_COPIED
    if (now.look !== clip.look && this.looks.has(now.look)) cost += LOOKS_LIKE_ANOTHER
    const withEnd = cost + (isNear(to, clip.end) ? 0 : TRIMMED)
    return { clip, at, by, cost, withEnd, last }
  }

  private unlikeliness(by: number, moves: readonly number[]): number {
    const place = moves.findIndex((move) => isNear(move, by))
    if (moves.length > 0 && place < 0) return UNLIKE_OTHERS
    // Of a clip and its copies the original is the one that stood still.
    const isLikeliest = this.hasCopies ? isNear(by, 0) : place <= 0
    return isLikeliest ? 0 : NOT_LIKELIEST
  }
}

const keyOf = (by: number): number => Math.round(by / SAME_BEAT)
