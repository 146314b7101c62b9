// Whoever has drawn in a lane keeps others off it for a moment, and so does whoever has moved time. What the person drew
// there with that in sight, or before others moved time, changes nothing of theirs: it is sent until the session takes it.
import { applySplice, diffPoints, pointsOf, pointsWithin } from '@vantoro/core'
import type { Clock, DocChange, DocOp, Point, SpliceOp } from '@vantoro/core'
import {
  haveMoved,
  isDrawn,
  movedPoints,
  movedThrough,
  onTrack,
  pointText,
  pointTexts,
  pointsBeside,
  samePoints,
  tracksIn,
} from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { movesPoints } from './drawn-points.ts'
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

export class RefusedDrawings {
  private readonly ctx: Pick<SyncContext, 'client' | 'submit'>
  private readonly clock: Clock
  private readonly places: SongPlaces
  private readonly moved = new WeakMap<DocOp, Moved>()
  /** The time that the person had moved last when they drew. */
  readonly drawnAfter = new WeakMap<DocOp, ChangedTime | null>()
  /** The whole lane as it was before. */
  readonly former = new WeakMap<DocOp, Point[]>()
  /** Drawn before the person moved time, though Live told of it later. */
  private readonly earlier = new WeakSet<DocOp>()
  /** These brought only what the person had drawn before. */
  readonly repeated = new WeakSet<DocOp>()
  /** With these the person has moved lanes and taken that back. */
  private readonly undone = new WeakSet<DocOp>()
  /** With these the app has only moved lanes after their clips. */
  readonly moves = new WeakSet<DocOp>()
  /** How lanes moved with refused time: the session is yet to refuse that as well. */
  private readonly lapsed = new WeakSet<DocOp>()

  constructor(ctx: Pick<SyncContext, 'client' | 'submit'>, clock: Clock, places: SongPlaces) {
    this.ctx = ctx
    this.clock = clock
    this.places = places
  }

  noteDrawn(changes: readonly DocChange[]): void {
    const { drawnAfter, former, places } = this
    const drawn = changes.flatMap((change) => (change.kind === 'splice' ? change : []))
    const before = new Map<string, Point[]>()
    const fresh = this.drawings().filter((op) => !drawnAfter.has(op))
    // The latest first: each is taken off what is there now.
    for (const op of fresh.toReversed()) {
      const lane = this.ctx.client.doc.get(op.id)
      const place = drawn.findLastIndex(({ id }) => id === op.id)
      if (lane && place >= 0) {
        const [{ removed, ...change }] = drawn.splice(place, 1) as [(typeof drawn)[number]]
        const points = [...(before.get(op.id) ?? pointsOf(lane))]
        applySplice(points, { ...change, points: removed })
        former.set(op, points)
        before.set(op.id, points)
      }
    }
    // What moved with that time is no drawing. A busy Live may tell of the clips much later.
    const hasMoved = (op: SpliceOp): boolean =>
      haveMoved(pointsWithin(former.get(op) ?? [], op.from, op.to), op.points)
    const last = fresh.findLast(hasMoved)
    const told = last && places.clipMoves.inLive.get(last)
    const movedAt = Math.min(places.latestAt, told?.at ?? Infinity)
    for (const op of fresh) {
      if (!hasMoved(op) && (places.inSight.get(op) ?? Infinity) < movedAt) this.earlier.add(op)
      drawnAfter.set(op, this.earlier.has(op) ? null : places.latest)
    }
  }

  /** Whether it brought the lane after the person's time, maybe with copies. */
  hasMoved(op: DocOp): boolean {
    const { latest } = this.places
    if (!latest || op.op !== 'splice' || this.repeated.has(op)) return false
    const time = this.drawnAfter.get(op)
    // It came with what they had moved before.
    if (time && time !== latest) return false
    const lane = this.ctx.client.confirmedDoc.get(op.id)
    const before = this.former.get(op) ?? (lane ? pointsOf(lane) : [])
    return movesPoints(op, onTrack(latest, lane?.parent ?? null), before)
  }

  /** The app's Undo has moved these lanes with the latest time. */
  noteUndone(changes: readonly DocChange[]): void {
    const lanes = new Set(changes.flatMap((one) => (one.kind === 'splice' ? one.id : [])))
    for (const id of lanes) {
      const op = this.drawings(id).at(-1)
      if (op) this.drawnAfter.set(op, this.places.latest)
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
      if (isMoved && (this.earlier.has(op) || !isOwn())) moved.song.push(onTrack(time!, track))
      const drawn = committed.filter((change) => changedId(change) === op.id)
      // Copies in duplicated time come with what that has moved.
      if (isMoved && drawn.length > 0) moved.lane.push(onTrack(time!, track))
      else
        for (const change of drawn) {
          const by = this.timeOf(change, track)
          if (by) moved.lane.push(by)
          else if (isThere(change, this.rangeOf(op))) inSight.delete(op)
        }
    }
  }

  /** Lanes that the person has moved and that are back by now: neither is done again. */
  undoneMoves(refused: readonly DocOp[]): Set<DocOp> {
    const { undone, places } = this
    const splices = refused.filter((op) => op.op === 'splice')
    for (const [at, op] of splices.entries()) {
      const former = this.former.get(op)
      if (!former || undone.has(op) || places.inSight.has(op)) continue
      const points = [...former]
      applySplice(points, op)
      const left = points.length
      const since = [...splices.slice(at + 1), ...this.drawings()].filter(({ id }) => id === op.id)
      const back = since.findIndex((later) => {
        applySplice(points, later)
        // Live may tell a moment later what else comes back with deleted time.
        const isBack = points.length === left && pointsBeside(points, former).length === 0
        return isBack || samePoints(points, former)
      })
      if (back >= 0) for (const one of [op, ...since.slice(0, back + 1)]) undone.add(one)
    }
    return new Set(splices.filter((op) => undone.has(op)))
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
    for (const op of drawn) {
      const since = splices.slice(splices.indexOf(op)).filter((one) => undone.has(one))
      if (!since.some((one) => one.id === op.id && one.from <= op.to && op.from <= one.to))
        this.clock.after(0, () => this.drawAgain(op))
    }
    return [...drawn, ...undone]
  }

  /** The lane follows the person's time as the session has it, and what they copied with that is drawn there. */
  copyAgain(op: SpliceOp, time: ChangedTime): void {
    const others = this.places.inPlace.get(op.id)
    const moved = movedPoints(this.former.get(op) ?? op.points, time)
    const points = pointsBeside(op.points, moved).filter((one) => !others?.has(String(one)))
    const [first, last] = [points[0], points.at(-1)]
    if (!first || !last) return
    const copies: SpliceOp = { ...op, from: first[0]!, to: last[0]!, points }
    this.places.inSight.set(copies, this.clock.monotonic())
    this.clock.after(0, () => this.drawAgain(copies))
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
    const since = this.drawings(id).filter(
      (one) => !this.moves.has(one) && (inSight.get(one) ?? Infinity) > drawnAt,
    )
    const before = pointsWithin(this.former.get(op) ?? [], op.from, op.to)
    const [drawn, taken] = [pointsBeside(points, before), pointsBeside(before, points)]
    for (const time of song) this.places.deleted.note(id, drawn, time)
    const there = pointTexts(present)
    const place = (point: Point): Point[] => {
      const stayed = lane.reduce(movedPoints, [point])
      const placed = stayed.some((one) => there.has(pointText(one)))
        ? stayed
        : movedThrough(point, song)
      return placed.filter((one) => !since.some((range) => isWithin(one, range)))
    }
    const gone = taken.flatMap((point) => lane.reduce(movedPoints, [point]))
    const after = [
      ...pointsBeside(
        present,
        gone.filter((one) => !since.some((range) => isWithin(one, range))),
      ),
      // Some of it may have come with the lane.
      ...pointsBeside(drawn.flatMap(place), present),
    ]
    const splice = diffPoints(
      present,
      after.sort(([a], [b]) => a! - b!),
    )
    if (!splice) return
    const again: DocOp = { op: 'splice', id, ...splice }
    inSight.set(again, drawnAt)
    this.repeated.add(again)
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
