// Somebody inserts or deletes time while somebody else draws automation. Live tells of the clips first, so the session
// may have moved them by the time that it refuses the automation. That follows them, as the session has it now.
import { diffPoints, pointsOf } from '@vantoro/core'
import type { Clock, DocOp, Point, SyncChange } from '@vantoro/core'
import { movedBeat } from '../../context/index.ts'
import type { MovedClips, MovedTime, SyncContext } from '../../context/index.ts'
import type { LiveSight } from './crossed-time.ts'

/** Until Live has told of the automation that moved with clips. */
const TOLD_MS = 300
/** Whoever draws has mostly gone on by then. */
const AGAIN_MS = 500

/** Without what lay in deleted time. */
const movedPoints = (points: readonly Point[], time: MovedTime): Point[] =>
  points
    .filter(([beat]) => beat! < time.from + time.by || beat! >= time.from)
    .map(([beat, ...values]) => [movedBeat(beat!, time), ...values])

export class MovedLanes {
  private readonly client: SyncContext['client']
  private readonly clock: Clock
  private readonly sight: Pick<LiveSight, 'submitSoon'>
  /** What the person has just done. */
  private latest: MovedClips | null = null
  /** By lane: what its latest own change belonged to. */
  private readonly followed = new Map<string, MovedClips>()
  /** The lanes that are about to follow: of several refusals only one moves them. */
  private readonly due = new Set<string>()

  constructor(
    { client }: Pick<SyncContext, 'client'>,
    clock: Clock,
    sight: Pick<LiveSight, 'submitSoon'>,
  ) {
    this.client = client
    this.clock = clock
    this.sight = sight
  }

  noteTime(time: MovedClips): void {
    this.latest = time
    this.clock.after(TOLD_MS, () => {
      if (this.latest === time) this.latest = null
    })
  }

  onDocChange(event: SyncChange): void {
    if (event.origin !== 'local' || event.kind !== 'edit') return
    for (const change of event.changes) {
      if (change.kind !== 'splice') continue
      if (this.latest) this.followed.set(change.id, this.latest)
      else this.followed.delete(change.id)
    }
  }

  /** Whether the refused operation only moved automation with clips that the session has moved. */
  followsLater({ op, id }: DocOp): boolean {
    const { client, clock, due, followed, sight } = this
    if (op !== 'splice') {
      // The clips themselves were refused, and what moves with them will be.
      if (this.latest?.ids.includes(id)) this.latest = null
      for (const [lane, { ids }] of followed) if (ids.includes(id)) followed.delete(lane)
      return false
    }
    if (!followed.has(id)) return false
    if (due.has(id)) return true
    due.add(id)
    clock.after(AGAIN_MS, () => {
      due.delete(id)
      const [lane, time] = [client.doc.get(id), followed.get(id)]
      const splice = lane && time && diffPoints(pointsOf(lane), movedPoints(pointsOf(lane), time))
      if (splice) sight.submitSoon([{ op: 'splice', id, ...splice }])
    })
    return true
  }
}
