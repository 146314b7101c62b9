// What the person draws in bars that others are just deleting goes with those. Whoever takes that back may not have
// heard of the drawing by then: so the app of its person brings it back.
import { clipSpan } from '@vantoro/core'
import type { Clock, Point } from '@vantoro/core'
import { bringsBack, movedPoint } from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { clipsUntil } from './gone-back.ts'

/** By then, whoever takes that back has long heard of it, and their own app brings it back. */
const HEARD_MS = 20_000

interface Deleted {
  lane: string
  point: Point
  time: ChangedTime
  /** What has brought it back. The session may refuse that at first. */
  backWith?: ChangedTime
}

export class DeletedDrawings {
  private readonly ctx: Pick<SyncContext, 'client'>
  private readonly clock: Clock
  private readonly deleted = new Map<string, Deleted>()

  constructor(ctx: Pick<SyncContext, 'client'>, clock: Clock) {
    this.ctx = ctx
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
    return new Set(
      [...this.deleted.values()].flatMap((one) => (this.isBack(one, time) ? one.lane : [])),
    )
  }

  /** `points`: what the lane has by now. */
  bringBack(lane: string, points: readonly Point[], time: ChangedTime): Point[] {
    const back = [...this.deleted.values()].filter(
      (one) => one.lane === lane && this.isBack(one, time),
    )
    for (const one of back) one.backWith = time
    // Who took the time back had heard of the drawing, and not yet that it was gone.
    const texts = new Set(
      back.flatMap(({ point }) => [point, ...movedPoint(point, time)]).map(String),
    )
    return [...points.filter((one) => !texts.has(String(one))), ...back.map(({ point }) => point)]
  }

  private isBack({ lane, point: [beat], time, backWith }: Deleted, later: ChangedTime): boolean {
    if (backWith) return backWith === later
    if (!bringsBack(later, time, beat!)) return false
    // Bars that somebody only inserts there are empty.
    const { doc } = this.ctx.client
    const clip = clipsUntil(doc, doc.get(lane)?.parent ?? '', beat).at(-1)
    return clip !== undefined && clipSpan(clip)[1] > beat!
  }
}
