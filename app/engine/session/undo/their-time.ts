// Time that others have just moved: their clips come at once, and the automation below a moment later.
import { pointsOf } from '@vantoro/core'
import type { Clock, Doc, DocChange } from '@vantoro/core'
import { movedPoints, samePoints, tracksIn } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'
import { idOfChange } from './changes.ts'
import type { Splice } from './moved-time.ts'
import type { StepChange } from './step-lists.ts'

/** Until automation has come that others moved with clips. */
const LANES_FOLLOW_MS = 1000

export class TheirTime {
  private readonly clock: Clock
  private latest: { time: ChangedTime; until: number } | null = null
  /** Those that are yet to follow. */
  private lanes = new Set<string>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  note(time: ChangedTime, doc: Doc): void {
    this.latest = { time, until: this.clock.monotonic() + LANES_FOLLOW_MS }
    const tracks = [...tracksIn(time, doc)]
    this.lanes = new Set(
      tracks.flatMap((track) => (track ? doc.children(track, 'lane').map(({ id }) => id) : [])),
    )
  }

  /** Also those that the person has just cleared: the session may refuse that at first. */
  noteLanes(committed: readonly DocChange[]): void {
    for (const change of committed) if (change.kind === 'splice') this.lanes.delete(change.id)
  }

  /** Whether others only moved these points with that time. */
  hasMoved({ id, points, removed }: Splice): boolean {
    this.lanes.delete(id)
    const { time } = this
    return time !== null && samePoints(points, movedPoints(removed, time))
  }

  /** What the person removes from a lane that is yet to follow comes back where its clips are by then. */
  follow(change: StepChange): StepChange {
    const { time } = this
    if (!time || !this.lanes.has(idOfChange(change))) return change
    if (change.kind === 'delete') {
      const { node } = change
      const props = { ...node.props, points: movedPoints(pointsOf(node), time) }
      return { ...change, node: { ...node, props }, isUnshown: true }
    }
    if (change.kind !== 'splice' || change.points.length > 0) return change
    const removed = movedPoints(change.removed, time)
    const [from, to] = [removed[0], removed.at(-1)].map((point) => point?.[0] ?? change.from)
    return { ...change, from: from!, to: to!, removed, isUnshown: true }
  }

  private get time(): ChangedTime | null {
    return this.latest && this.latest.until >= this.clock.monotonic() ? this.latest.time : null
  }
}
