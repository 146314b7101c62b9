// Somebody inserts or deletes time while somebody else draws automation. Live tells of the clips first, so the session
// may have moved them by the time that it refuses the automation. That follows them, as the session has it now.
import { diffPointRanges, pointsOf } from '@vantoro/core'
import type { Clock, Doc, DocOp, Point, SyncChange } from '@vantoro/core'
import { asChangedTime } from '../../context/index.ts'
import type { ChangedTime, MovedClips, SyncContext } from '../../context/index.ts'
import type { LiveSight } from './crossed-time.ts'

/** Until Live has told of the automation that moved with clips. */
const TOLD_MS = 300
/** Whoever draws has mostly gone on by then. */
const AGAIN_MS = 500

/** Without what lay in deleted time. */
function movedPoint([beat, ...values]: Point, { placeOf }: ChangedTime): Point[] {
  const place = placeOf(beat!)
  return place === null ? [] : [[place, ...values]]
}

export const asWords = (points: readonly Point[]): Set<string> => new Set(points.map(String))

export function wordsIn(doc: Doc, id: string): Set<string> {
  const lane = doc.get(id)
  return asWords(lane ? pointsOf(lane) : [])
}

/** Moves those of the points that the lane still has. */
export function moveIn(
  doc: Doc,
  id: string,
  points: ReadonlySet<string>,
  time: ChangedTime,
): DocOp[] {
  const lane = doc.get(id)
  if (lane?.type !== 'lane') return []
  const before = pointsOf(lane)
  const after = before
    .flatMap((point) => (points.has(String(point)) ? movedPoint(point, time) : [point]))
    .sort(([a], [b]) => a! - b!)
  // What others draw between them meanwhile stays.
  return diffPointRanges(before, after).map((splice) => ({ op: 'splice', id, ...splice }))
}

interface Followed {
  time: MovedClips
  /** What the lane had when the session refused to move it. What is drawn later is meant as it stands. */
  points?: Set<string>
}

export class MovedLanes {
  private readonly client: SyncContext['client']
  private readonly clock: Clock
  private readonly sight: Pick<LiveSight, 'submitSoon'>
  /** What the person has just done. */
  private latest: MovedClips | null = null
  /** By lane: what its latest own change belonged to. */
  private readonly followed = new Map<string, Followed>()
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
      if (!this.latest) this.followed.delete(change.id)
      else if (this.followed.get(change.id)?.time !== this.latest)
        this.followed.set(change.id, { time: this.latest })
    }
  }

  /** Whether the refused operation only moved automation with clips that the session has moved. */
  followsLater({ op, id }: DocOp): boolean {
    const { client, clock, due, followed, sight } = this
    if (op !== 'splice') {
      // The clips themselves were refused, and what moves with them will be.
      if (this.latest?.ids.includes(id)) this.latest = null
      for (const [lane, { time }] of followed) if (time.ids.includes(id)) followed.delete(lane)
      return false
    }
    const lane = followed.get(id)
    if (!lane) return false
    if (due.has(id)) return true
    due.add(id)
    lane.points ??= wordsIn(client.confirmedDoc, id)
    clock.after(AGAIN_MS, () => {
      due.delete(id)
      if (followed.get(id) === lane)
        sight.submitSoon(moveIn(client.doc, id, lane.points!, asChangedTime(lane.time)))
    })
    return true
  }
}
