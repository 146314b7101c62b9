// Both sides may have inserted or deleted time, each somewhere else: all of it counts. At one and the same place the same
// time counts once, as it may be one edit that both have seen.
import { SONG_ID } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { SAME_BEAT, near } from './arranged-clips.ts'
import { stepsAt, timeMovedSince, timeOf } from './followed-time.ts'
import type { MovedTime, TimeStep } from './followed-time.ts'
import type { Work } from './types.ts'

export const NO_TIME: MovedTime = { ...timeOf([]), tracks: new Set() }

/** Behind a stretch that was only dragged, everything lies where it did. */
const isStretch = ({ steps }: MovedTime): boolean =>
  near(
    steps.reduce((sum, { by }) => sum + by, 0),
    0,
  )

/** Locators stay where somebody drags the clips around them. */
function isDrag(base: Doc, moved: Doc, time: MovedTime): boolean {
  const beats = base.children(SONG_ID, 'locator').flatMap(({ id, props }) => {
    const [before, now] = [Number(props.time), moved.get(id)?.props.time]
    return now === undefined || near(time.nearestTo(before), before) ? [] : [[before, now]]
  })
  return isStretch(time) || (beats.length > 0 && beats.every(([before, now]) => before === now))
}

const isDeleted = ({ from, to, by }: TimeStep): boolean => near(to - from, -by)

/** What is left of deleted time without what somebody else has deleted of it. */
const restOf = (step: TimeStep, others: readonly TimeStep[]): TimeStep[] =>
  others.filter(isDeleted).reduce(
    (parts, other) =>
      parts
        .flatMap(({ from, to }) => [
          [from, Math.min(to, other.from)] as const,
          [Math.max(from, other.to), to] as const,
        ])
        .filter(([from, to]) => to - from > SAME_BEAT)
        .map(([from, to]) => ({ from, to, by: from - to })),
    [step],
  )

/** What one side did that the other didn't do as well: at one place the same time may be one edit that both have seen. */
const stepsApart = (one: MovedTime, other: MovedTime): TimeStep[] =>
  one.steps.flatMap((step) => {
    const there = stepsAt(step, other)
    if (isDeleted(step)) return restOf(step, there)
    return there.some(({ by }) => near(by, step.by)) ? [] : step
  })

/** One side's steps as the other side's song is. `isFirst`: of what both inserted at one beat. */
function stepsIn(
  steps: readonly TimeStep[],
  { steps: others }: MovedTime,
  isFirst: boolean,
): TimeStep[] {
  const isInserted = ({ by }: TimeStep): boolean => by > 0
  const placeOf = (beat: number, isBefore: boolean): number =>
    timeOf(
      others.filter((other) => !(isBefore && isInserted(other) && near(other.to, beat))),
    ).nearestTo(beat)
  return steps.flatMap((step) => {
    const { from, to, by } = step
    if (near(from, to)) {
      const beat = placeOf(from, isFirst)
      return { from: beat, to: beat, by }
    }
    // What the other side has inserted inside deleted time stays.
    const isInside = (beat: number): boolean => beat > from + SAME_BEAT && beat < to - SAME_BEAT
    const inside = isDeleted(step)
      ? others.filter((one) => isInserted(one) && isInside(one.to))
      : []
    const beats = [from, ...inside.map((one) => one.to), to]
    return beats.slice(1).map((end, i) => ({
      from: placeOf(beats[i]!, false),
      to: placeOf(end, true),
      by: inside.length > 0 ? beats[i]! - end : by,
    }))
  })
}

/** How time has moved on one side. */
export interface SideMoves {
  time: MovedTime
  /** What it did that the other side didn't do as well. */
  steps: TimeStep[]
  /** What the other side's time does to its beats. */
  since: MovedTime
}

export type Moves = Record<'ours' | 'theirs', SideMoves>

/** Null unless somebody has moved time. */
export function movesOf({ base, mine }: Work, session: Doc): Moves | null {
  const [own, others] = [mine, session].map((doc) => timeMovedSince(base, doc) ?? NO_TIME) as [
    MovedTime,
    MovedTime,
  ]
  if (own === NO_TIME && others === NO_TIME) return null
  // A dragged stretch isn't the time that the other side has moved as far.
  const isAlike = isStretch(own) === isStretch(others)
  const ownSteps = isAlike ? stepsApart(own, others) : own.steps
  const theirSteps = isAlike ? stepsApart(others, own) : others.steps
  // Nobody wants a clip that both have dragged twice as far away.
  const isClash = ownSteps.some((step) => stepsAt(step, others).length > 0)
  if (isClash && isDrag(base, mine, own) && isDrag(base, session, others)) return null
  const since = (steps: TimeStep[], there: MovedTime, time: MovedTime): MovedTime => ({
    ...timeOf(stepsIn(steps, there, there === own)),
    tracks: time.tracks,
  })
  return {
    ours: { time: own, steps: ownSteps, since: since(theirSteps, own, others) },
    theirs: { time: others, steps: theirSteps, since: since(ownSteps, others, own) },
  }
}

/** The last clips of one track may have been dragged. */
export const isOfAll = ({ tracks }: MovedTime): boolean => tracks.size > 1

/** Whether the clip lies in deleted time, at least in part. */
export const isInDeleted = ({ props }: DocNode, { steps }: Pick<MovedTime, 'steps'>): boolean =>
  steps.some(
    (step) =>
      isDeleted(step) &&
      step.to > Number(props.start) + SAME_BEAT &&
      step.from < Number(props.start) + Number(props.length) - SAME_BEAT,
  )

/** Not where a dragged stretch has covered others. */
export const isInDeletedTime = (moves: Moves | null, clip: DocNode): boolean =>
  [moves?.ours, moves?.theirs].some(
    (side) => side !== undefined && !isStretch(side.time) && isInDeleted(clip, side.time),
  )
