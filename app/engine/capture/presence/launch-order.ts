// Who follows whom when peers start playback or launch clips at about the same time. Every peer orders
// the same moves alike, by their relay times, so that all end up hearing the same.
import type { JumpEvent, LaunchEvent } from '@vantoro/core'

/** Two starts or launches at most this far apart are together. */
const SIMULTANEOUS_START_MS = 1500
/** The age of an older move isn't made up for. */
const MAX_MOVE_AGE_MS = 2500
/** How far in the future a heard move may lie. */
const MAX_OUTPUT_LATENCY_MS = 500
/** The most that is added to a followed playhead for the time Live took to start. */
export const MAX_FALLBACK_WAIT_MS = 1500

export interface Launch {
  move: LaunchEvent
  /** The client id of the peer who made it. */
  by: string
}

export interface FollowedLaunch extends Launch {
  /** The local time at which it fired here; absent until it has. */
  firedAt?: number | undefined
}

export type TrackOfClip = (clipId: string) => string | null | undefined

const areTogether = (a: number | undefined, b: number | undefined): boolean =>
  a !== undefined && b !== undefined && Math.abs(a - b) <= SIMULTANEOUS_START_MS

/** What starts, stops or moves the song, or keeps it running: a launched clip or scene. */
export interface SongMove extends JumpEvent {
  /** Absent for a jump of the playhead. */
  on?: boolean
  /** The client id of the peer who made it. */
  by: string
  /** The song runs from the move's beat. False for a launch: one that starts the song comes with a start of its own. */
  places: boolean
}

function isEarlier(a: SongMove, b: SongMove): boolean {
  if (a.t !== b.t) return (a.t ?? 0) < (b.t ?? 0)
  return a.by === b.by ? a.n < b.n : a.by < b.by
}

/**
 * The moves that crossed on their way, and how the song runs in the end: every peer hears of them in
 * another order, and comes to the same.
 */
export class SongMoves {
  private crossed: SongMove[] = []

  add(move: SongMove): void {
    this.crossed = [...this.crossed.filter((other) => areTogether(other.t, move.t)), move].sort(
      (a, b) => (isEarlier(a, b) ? -1 : 1),
    )
  }

  /** By it the song runs or rests. */
  get last(): SongMove | undefined {
    return this.crossed.findLast(({ on }) => on !== undefined)
  }

  /** From its beat the song runs; absent when it ran before. What came before the last stop counts no more. */
  get place(): SongMove | undefined {
    const stop = this.crossed.findLastIndex(({ on }) => on === false)
    const since = this.crossed.slice(stop + 1)
    // Whoever launched a clip behind the stop hadn't heard of it.
    return since.findLast(({ places }) => places) ?? (stop < 0 ? undefined : since[0])
  }
}

/** How long ago a move was heard; null when that isn't known or can't be trusted. */
export function heardAge(localTime: number | null | undefined, now: number): number | null {
  if (localTime == null) return null
  const age = now - localTime
  return age >= -MAX_OUTPUT_LATENCY_MS && age <= MAX_MOVE_AGE_MS ? age : null
}

export const playheadAfter = (at: number, ageMs: number, tempo: number): number =>
  at + ((ageMs / 1000) * tempo) / 60

export const together = (a: Launch, b: Launch): boolean => areTogether(a.move.t, b.move.t)

export function launchedBefore(a: Launch, b: Launch): boolean {
  if (a.move.t === undefined || b.move.t === undefined) return false
  if (a.move.t !== b.move.t) return a.move.t < b.move.t
  return a.by === b.by ? a.move.n < b.move.n : a.by < b.by
}

/** Whether one launch replaces the other. A scene and a stop of all clips meet everything. */
export function launchesMeet(a: Launch, b: Launch, trackOfClip: TrackOfClip): boolean {
  const trackOf = ({ move: { what, id } }: Launch): string | null | undefined => {
    if (what === 'stop') return id
    return what === 'clip' && id !== undefined ? trackOfClip(id) : undefined
  }
  const [one, other] = [trackOf(a), trackOf(b)]
  return !one || !other || one === other
}

/** Fired here after `later`, `earlier` would wrongly be the one that stays. */
const displaces = (earlier: Launch, later: Launch, trackOfClip: TrackOfClip): boolean =>
  together(earlier, later) &&
  launchedBefore(earlier, later) &&
  launchesMeet(earlier, later, trackOfClip)

const inOrder = <L extends Launch>(launches: Iterable<L>): L[] =>
  [...launches].sort((a, b) => Number(launchedBefore(b, a)) - Number(launchedBefore(a, b)))

/** Launches that fire again, with those of `known` that came after them and would be replaced by them. */
function withLater<L extends Launch>(
  again: readonly L[],
  known: readonly L[],
  trackOfClip: TrackOfClip,
): L[] {
  const all = new Set(again)
  for (const later of inOrder(known)) {
    const isReplaced = all
      .values()
      .some((one) => launchedBefore(one, later) && launchesMeet(one, later, trackOfClip))
    if (isReplaced) all.add(later)
  }
  return inOrder(all)
}

/** The fresh launches in order, with those already `done` that must fire again behind them. */
export function launchesToFire<L extends Launch>(
  fresh: readonly L[],
  done: readonly L[],
  trackOfClip: TrackOfClip,
): L[] {
  const stamped = fresh.filter(({ move }) => move.t !== undefined)
  const again = done.filter((later) => stamped.some((one) => displaces(one, later, trackOfClip)))
  return [
    ...inOrder([...stamped, ...withLater(again, done, trackOfClip)]),
    ...fresh.filter(({ move }) => move.t === undefined),
  ]
}

/** This peer's own launches that an earlier one fired, or will fire, over: another peer's, or one that fired again. */
export function ownToFireAgain<L extends FollowedLaunch>(
  own: readonly L[],
  followed: readonly L[],
  madeAt: (n: number) => number | null,
  trackOfClip: TrackOfClip,
): L[] {
  const again = own.filter((mine) => {
    const made = madeAt(mine.move.n)
    if (made === null) return false
    return followed.some(
      (earlier) => (earlier.firedAt ?? Infinity) > made && displaces(earlier, mine, trackOfClip),
    )
  })
  return withLater(again, [...followed, ...own], trackOfClip)
}
