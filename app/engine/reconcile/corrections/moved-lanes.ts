// Somebody inserts or deletes time while somebody else draws automation. Live tells of the clips first, so the session
// may have moved them by the time that it refuses the automation. That follows them, as the session has it now.
import { diffPointRanges, pointsOf } from '@vantoro/core'
import type { Clock, Doc, DocChange, DocOp, Json, Point, SyncChange } from '@vantoro/core'
import { movedPoint } from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { placesOf } from './crossed-time.ts'
import type { LiveSight } from './crossed-time.ts'

/** Until Live has told of the automation that moved with clips. */
const TOLD_MS = 300
/** Whoever draws has mostly gone on by then. */
const AGAIN_MS = 500
/** Until the session has taken or refused what the person did. */
const ANSWERED_MS = 2000

export interface Drawn {
  id: string
  points: ReadonlySet<string>
}

export const asWords = (points: readonly Point[]): Set<string> => new Set(points.map(String))

export function wordsIn(doc: Doc, id: string): Set<string> {
  const lane = doc.get(id)
  return asWords(lane ? pointsOf(lane) : [])
}

function newPoints(change: DocChange): Set<string> {
  if (change.kind === 'create') return asWords(pointsOf(change.node))
  const [now, before] =
    change.kind === 'splice'
      ? [change.points, change.removed]
      : change.kind === 'set' && change.key === 'points'
        ? [change.value, change.prev]
        : []
  return asWords((now ?? []) as Point[]).difference(asWords((before ?? []) as Point[]))
}

export const movedWith = ({ id, points }: Drawn, time: ChangedTime): Drawn => ({
  id,
  points: asWords([...points].flatMap((word) => movedPoint(word.split(',').map(Number), time))),
})

/** What came into lanes. */
export const drawnIn = (changes: readonly DocChange[]): Drawn[] =>
  changes.flatMap((change): Drawn | [] => {
    const points = newPoints(change)
    return points.size > 0 ? { id: 'node' in change ? change.node.id : change.id, points } : []
  })

/** Moves those of the points that the lane still has. */
function moveIn(doc: Doc, id: string, points: ReadonlySet<string>, time: ChangedTime): DocOp[] {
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
  time: ChangedTime
  /** What the lane had when the session refused to move it. What is drawn later is meant as it stands. */
  points?: ReadonlySet<string>
}

type Splice = Extract<DocChange, { kind: 'splice' }>

interface Gesture {
  time: ChangedTime
  /** Where it put the clips. */
  starts: ReadonlyMap<string, Json | undefined>
  /** Gives the former place of a beat. */
  back: ChangedTime
  isRefused: boolean
  /** What Live has told of since is in the new time, also in new lanes that were drawn before. */
  isTold: boolean
  moved: Drawn[]
}

/** What moved with clips of which Live tells only now. */
function movedIn({ id, points, removed }: Splice, back: ChangedTime): Drawn | [] {
  const wordOf = (point: Point): string => point.map((value) => value.toFixed(3)).join()
  const before = new Set(removed.map(wordOf))
  const moved = points.filter((point) =>
    movedPoint(point, back).some((former) => before.has(wordOf(former))),
  )
  return moved.length > 0 ? { id, points: asWords(moved) } : []
}

export class MovedLanes {
  private readonly client: SyncContext['client']
  private readonly clock: Clock
  private readonly sight: Pick<LiveSight, 'submitSoon'>
  /** What the person has just done. */
  private latest: Gesture | null = null
  /** What Live has just told of: of the clips that it moved with, it may tell later. */
  private readonly told = new Set<Splice>()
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

  /** The time that the person has just moved, while Live is yet to tell of the automation that went along. */
  get ownTime(): ChangedTime | null {
    const { latest } = this
    return latest && !latest.isTold && !latest.isRefused ? latest.time : null
  }

  noteTime(time: ChangedTime, back: ChangedTime): void {
    const moved = [...this.told].flatMap((change) => movedIn(change, back))
    for (const { id } of moved) this.followed.set(id, { time })
    const starts = placesOf(time.ids, this.client.doc)
    const latest: Gesture = { time, starts, back, isRefused: false, isTold: false, moved }
    this.latest = latest
    this.clock.after(TOLD_MS, () => (latest.isTold = true))
    this.clock.after(ANSWERED_MS, () => {
      if (this.latest === latest) this.latest = null
    })
  }

  onDocChange(event: SyncChange): void {
    if (event.origin === 'remote' && this.latest) this.noteOthers(this.latest, event.committed)
    if (event.origin !== 'local' || event.kind !== 'edit') return
    const { followed, told } = this
    const latest = this.latest?.isTold ? null : this.latest
    for (const change of event.changes) {
      if (!latest?.isRefused) latest?.moved.push(...drawnIn([change]))
      else if (change.kind === 'create') this.move(drawnIn([change]), latest.back)
      if (change.kind !== 'splice') continue
      told.add(change)
      this.clock.after(TOLD_MS, () => told.delete(change))
      if (!latest || latest.isRefused) followed.delete(change.id)
      else if (followed.get(change.id)?.time !== latest.time)
        followed.set(change.id, { time: latest.time })
    }
  }

  /** Somebody else may have moved the same points by as much: theirs stay if the person's gesture is refused. */
  private noteOthers(latest: Gesture, changes: readonly DocChange[]): void {
    for (const { id, points } of drawnIn(changes))
      for (const one of latest.moved) if (one.id === id) one.points = one.points.difference(points)
  }

  /** Also if the session refuses that at first. */
  move(drawn: readonly Drawn[], time: ChangedTime): void {
    const ops = drawn.flatMap(({ id, points }) => {
      const moves = moveIn(this.client.doc, id, points, time)
      const before = this.followed.get(id)
      const others = before?.time === time ? before.points : undefined
      if (moves.length > 0) this.followed.set(id, { time, points: others?.union(points) ?? points })
      return moves
    })
    if (ops.length > 0) this.sight.submitSoon(ops)
  }

  /** Whether the refused operation only moved automation with clips that the session has moved. */
  followsLater(op: DocOp): boolean {
    const { client, clock, due, followed, latest } = this
    const { id } = op
    if (op.op === 'create' && op.type === 'lane') {
      const drawn = (op.props.points ?? []) as Point[]
      clock.after(AGAIN_MS, () => {
        const back = latest?.isRefused && latest.back
        const points = back ? drawn.flatMap((point) => movedPoint(point, back)) : drawn
        this.sight.submitSoon([{ ...op, props: { ...op.props, points } }])
      })
      return true
    }
    if (op.op !== 'splice') {
      const start = 'props' in op ? op.props.start : undefined
      // Another edit of a clip that moved says nothing of that.
      if (!latest || start === undefined || start !== latest.starts.get(id)) return false
      if (!latest.isRefused) {
        latest.isRefused = true
        // What the session has refused of it as well is back already.
        clock.after(AGAIN_MS, () => this.move(latest.moved, latest.back))
      }
      // The clips themselves were refused, and what moves with them will be.
      for (const [lane, { time }] of followed) if (time === latest.time) followed.delete(lane)
      return false
    }
    const lane = followed.get(id)
    if (!lane) return false
    if (due.has(id)) return true
    due.add(id)
    const points = (lane.points ??= wordsIn(client.confirmedDoc, id))
    clock.after(AGAIN_MS, () => {
      due.delete(id)
      if (followed.get(id) === lane) this.move([{ id, points }], lane.time)
    })
    return true
  }
}
