// Whoever has drawn in a lane keeps others off it for a moment, and so does whoever has moved time. What the person drew
// there with that in sight, or before others moved time, changes nothing of theirs: it is sent until the session takes it.
import { applySplice, diffPoints, pointsOf, pointsWithin } from '@vantoro/core'
import type { Clock, DocChange, DocOp, Point, SpliceOp } from '@vantoro/core'
import {
  haveMoved,
  isDrawn,
  movedPoints,
  pointText,
  samePoints,
  tracksIn,
} from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { clipsUntil, goneBack } from './gone-back.ts'
import type { SongPlaces } from './song-places.ts'

const AGAIN_MS = 50

/** What others have moved since the person drew: in the song, and in the lane, which may follow later. */
interface Moved {
  song: ChangedTime[]
  lane: ChangedTime[]
}

const changedId = (change: DocChange): string => ('node' in change ? change.node.id : change.id)

type Range = Pick<SpliceOp, 'from' | 'to'>

const isThere = (change: DocChange, { from, to }: Range): boolean =>
  change.kind !== 'splice' || (change.from <= to && from <= change.to)

const isWithin = ([beat]: Point, { from, to }: Range): boolean => from <= beat! && beat! <= to

type Places = Pick<SongPlaces, 'clipMoves' | 'inSight' | 'latest' | 'latestAt' | 'unseen'>

export class RefusedDrawings {
  private readonly ctx: Pick<SyncContext, 'client' | 'submit'>
  private readonly clock: Clock
  private readonly places: Places
  private readonly moved = new WeakMap<DocOp, Moved>()
  /** The time that the person had moved last when they drew. */
  private readonly drawnAfter = new WeakMap<DocOp, ChangedTime | null>()
  /** The whole lane as it was before. */
  private readonly former = new WeakMap<DocOp, Point[]>()
  /** Drawn before the person moved time, though Live told of it later. */
  private readonly earlier = new WeakSet<DocOp>()
  /** How lanes moved with refused time: the session is yet to refuse that as well. */
  private readonly lapsed = new WeakSet<DocOp>()

  constructor(ctx: Pick<SyncContext, 'client' | 'submit'>, clock: Clock, places: Places) {
    this.ctx = ctx
    this.clock = clock
    this.places = places
  }

  noteDrawn(changes: readonly DocChange[]): void {
    const { drawnAfter, former, places } = this
    for (const op of this.drawings()) {
      if (drawnAfter.has(op)) continue
      const drawn = changes.find((change) => change.kind === 'splice' && change.id === op.id)
      const lane = this.ctx.client.doc.get(op.id)
      if (lane && drawn?.kind === 'splice') {
        const points = [...pointsOf(lane)]
        applySplice(points, { ...drawn, points: drawn.removed })
        former.set(op, points)
      }
      // What moved with that time is no drawing.
      const hasMoved = haveMoved(pointsWithin(former.get(op) ?? [], op.from, op.to), op.points)
      if (!hasMoved && (places.inSight.get(op) ?? Infinity) < places.latestAt) this.earlier.add(op)
      drawnAfter.set(op, this.earlier.has(op) ? null : places.latest)
    }
  }

  /**
   * The session has refused the time that the person moved: what they drew in it since goes back with the clips, and
   * automation that had moved stays.
   */
  noteTakenBack(refused: readonly DocOp[], changes: readonly DocChange[]): void {
    const { latest, inSight } = this.places
    const { confirmedDoc } = this.ctx.client
    const tracks = tracksIn(latest!, confirmedDoc)
    const followed = new Set<string>()
    for (const op of new Set([...refused, ...this.drawings()].reverse())) {
      const lane =
        op.op === 'splice' && this.drawnAfter.get(op) === latest && confirmedDoc.get(op.id)
      // What was drawn before the lane moved is where it was.
      if (!lane || !tracks.has(lane.parent) || followed.has(op.id)) continue
      const before = pointsWithin(this.former.get(op) ?? pointsOf(lane), op.from, op.to)
      if (haveMoved(before, op.points)) {
        inSight.delete(op)
        this.lapsed.add(op)
        followed.add(op.id)
        continue
      }
      const back = goneBack(changes, this.ctx.client.doc, lane.parent!)
      const moved = this.movedSince(op)
      moved.song.push(back)
      moved.lane.push(back)
    }
  }

  noteOthers(committed: readonly DocChange[], time: ChangedTime | null): void {
    const { client } = this.ctx
    const { inSight } = this.places
    const drawn = this.drawings().filter((op) => inSight.has(op))
    if (drawn.length === 0) return
    const tracks = time && tracksIn(time, client.doc)
    for (const op of drawn) {
      const track = client.confirmedDoc.get(op.id)?.parent ?? null
      const moved = this.movedSince(op)
      const isMoved = tracks?.has(track) === true
      // A clip that the person has moved as well stays where they have it.
      const isOwn = (): boolean => {
        const clip = clipsUntil(client.doc, track!, op.to).at(-1)
        return clip !== undefined && client.hasPendingWrite(clip.id, 'start')
      }
      if (isMoved && (this.earlier.has(op) || !isOwn())) moved.song.push(time!)
      for (const change of committed) {
        if (changedId(change) !== op.id) continue
        const by = isMoved ? time : this.timeOf(change, track)
        if (by) moved.lane.push(by)
        else if (isThere(change, this.rangeOf(op))) inSight.delete(op)
      }
    }
  }

  /** Gives those that go out again, and those that took such back. */
  repeat(refused: readonly DocOp[]): DocOp[] {
    const splices = refused.filter((op) => op.op === 'splice')
    const { clipMoves, inSight } = this.places
    const { doc } = this.ctx.client
    // The person took back what the session hasn't taken either.
    const undone = new Set(splices.filter((op) => !inSight.has(op) && isDrawn(op, doc)))
    const sent = splices.filter(
      (op) => !undone.has(op) && !clipMoves.goesBack(op, this.former.get(op)),
    )
    const drawn = sent.filter((op) => inSight.has(op))
    const followed = sent.filter(
      (op) => !inSight.has(op) && clipMoves.wayOf(op, this.former.get(op) ?? []) !== undefined,
    )
    for (const op of followed) this.clock.after(0, () => this.moveAgain(op))
    for (const op of drawn) {
      const since = splices.slice(splices.indexOf(op)).filter((one) => undone.has(one))
      if (!since.some((one) => one.id === op.id && one.from <= op.to && op.from <= one.to))
        this.clock.after(0, () => this.drawAgain(op))
    }
    return [...drawn, ...followed, ...undone]
  }

  /** Others have just drawn in the lane, but the clips have moved: what is still there of theirs follows. */
  private moveAgain(op: SpliceOp): void {
    const { client, submit } = this.ctx
    const lane = client.doc.get(op.id)
    const before = this.former.get(op) ?? []
    const by = this.places.clipMoves.wayOf(op, before)
    if (!lane || !by) return
    const present = pointsOf(lane)
    const textsOf = (points: readonly Point[]): Set<string> =>
      new Set(points.map((one) => pointText(one)))
    const former = textsOf(pointsWithin(before, op.from, op.to))
    const [there, left] = [textsOf(present), former.difference(textsOf(op.points))]
    const moved = op.points.filter(
      (one) => !there.has(pointText(one)) && there.has(pointText(one, by)),
    )
    const after = [...present.filter((one) => !left.has(pointText(one))), ...moved]
    const splice = diffPoints(
      present,
      after.sort(([a], [b]) => a! - b!),
    )
    if (!splice) return
    const again: DocOp = { op: 'splice', id: op.id, ...splice }
    this.places.inSight.set(again, this.clock.monotonic())
    submit(again)
  }

  private drawAgain(op: SpliceOp): void {
    const { song, lane } = this.moved.get(op) ?? { song: [], lane: [] }
    const { client, submit } = this.ctx
    const { inSight } = this.places
    const { id, points } = op
    const node = client.doc.get(id)
    if (!node) return
    if (this.drawings(id).some((one) => this.lapsed.has(one)))
      return void this.clock.after(AGAIN_MS, () => this.drawAgain(op))
    const present = pointsOf(node)
    const drawnAt = inSight.get(op)!
    // What the person has done there since has the last word.
    const since = this.drawings(id).filter((one) => (inSight.get(one) ?? Infinity) > drawnAt)
    const range = this.rangeOf(op)
    const isReplaced = (point: Point): boolean =>
      isWithin(point, range) && !since.some((one) => isWithin(point, one))
    const there = new Set(present.map(String))
    const drawn = points.flatMap((point) => {
      const stayed = lane.reduce(movedPoints, [point])
      return there.has(String(stayed[0])) ? stayed : song.reduce(movedPoints, [point])
    })
    const after = [
      ...present.filter((point) => !isReplaced(point)),
      ...drawn.filter((point) => !since.some((one) => isWithin(point, one))),
    ]
    const splice = diffPoints(
      present,
      after.sort(([a], [b]) => a! - b!),
    )
    if (!splice) return
    const again: DocOp = { op: 'splice', id, ...splice }
    inSight.set(again, drawnAt)
    submit(again)
  }

  private movedSince(op: DocOp): Moved {
    const moved = this.moved.get(op) ?? { song: [], lane: [] }
    this.moved.set(op, moved)
    return moved
  }

  /** Where that is in the lane by now. */
  private rangeOf(op: SpliceOp): Range {
    const { lane } = this.moved.get(op) ?? { lane: [] }
    const placeOf = (beat: number): number => lane.reduce((at, time) => time.nearestTo(at), beat)
    return { from: placeOf(op.from), to: placeOf(op.to) }
  }

  /** What the session is yet to answer. */
  private drawings(lane?: string): SpliceOp[] {
    const edits = this.ctx.client.unconfirmedEdits()
    return edits.flatMap((op) => (op.op === 'splice' && op.id === (lane ?? op.id) ? op : []))
  }

  /** Automation that others moved with time may come a moment after the clips. */
  private timeOf(change: DocChange, track: string | null): ChangedTime | undefined {
    if (change.kind !== 'splice' || change.removed.length === 0) return undefined
    const { points, removed } = change
    return this.places.unseen(track).find((time) => samePoints(movedPoints(removed, time), points))
  }
}
