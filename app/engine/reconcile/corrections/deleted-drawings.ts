// What the person draws in bars that others are just deleting goes with those. Whoever takes that back may not have
// heard of the drawing by then: so the app of its person brings it back.
import type { Clock, Point } from '@vantoro/core'
import { bringsBack, movedPoint } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'

/** By then, whoever takes that back has long heard of it, and their own app brings it back. */
const HEARD_MS = 60_000

interface Deleted {
  lane: string
  point: Point
  time: ChangedTime
  /** What has brought it back. The session may refuse that at first. */
  backWith?: ChangedTime
}

const isBack = ({ point: [beat], time, backWith }: Deleted, later: ChangedTime): boolean =>
  backWith ? backWith === later : bringsBack(later, time, beat!)

export class DeletedDrawings {
  private readonly clock: Clock
  private readonly deleted = new Map<string, Deleted>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  note(lane: string, points: readonly Point[], time: ChangedTime): void {
    for (const point of points) {
      if (time.placeOf(point[0]!) !== null) continue
      const [key, one] = [`${lane} ${String(point)}`, { lane, point, time }]
      this.deleted.set(key, one)
      this.clock.after(HEARD_MS, () => this.deleted.get(key) === one && this.deleted.delete(key))
    }
  }

  /** The lanes in which something comes back with the time. */
  lanesBackWith(time: ChangedTime): Set<string> {
    return new Set([...this.deleted.values()].flatMap((one) => (isBack(one, time) ? one.lane : [])))
  }

  /** `points`: what the lane has by now. */
  bringBack(lane: string, points: readonly Point[], time: ChangedTime): Point[] {
    const back = [...this.deleted.values()].filter((one) => one.lane === lane && isBack(one, time))
    for (const one of back) one.backWith = time
    // Who took the time back had heard of the drawing, and not yet that it was gone.
    const texts = new Set(
      back.flatMap(({ point }) => [point, ...movedPoint(point, time)]).map(String),
    )
    return [...points.filter((one) => !texts.has(String(one))), ...back.map(({ point }) => point)]
  }
}
