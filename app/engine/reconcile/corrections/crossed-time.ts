// Somebody inserts or deletes time while somebody else puts a clip or automation behind that beat, and neither has heard
// of the other: that goes where it was meant. Whoever did the later of the two sees to it.
import {
  arrangedClips,
  diffPointRanges,
  isArrangementClip,
  laneWinners,
  pointsOf,
} from '@vantoro/core'
import type {
  Clock,
  CreateOp,
  DocChange,
  DocNode,
  DocOp,
  Point,
  Props,
  SyncChange,
} from '@vantoro/core'
import {
  SAME_BEAT,
  asChangedTime,
  asDrag,
  bringsBack,
  changedTime,
  changedTimes,
  draggedClips,
  movedAsOne,
  movedPoint,
  movedTime,
  onTrack,
  sameValue,
} from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import { asTexts, drawnIn, movedTexts, pointsIn, textsIn } from './drawn-points.ts'
import type { Drawn } from './drawn-points.ts'
import { allGoneBack } from './gone-back.ts'
import { JustArranged } from './just-arranged.ts'
import { RefusedDrawings } from './refused-drawings.ts'
import { RemadeLanes } from './remade-lanes.ts'
import type { SongPlaces } from './song-places.ts'
import { unconfirmedClips, unconfirmedDeletes } from './unconfirmed-clips.ts'

/** While somebody else draws in a lane without a pause, the session refuses to move anything there. */
const AGAIN_MS = 50

type Context = Pick<SyncContext, 'client' | 'ids' | 'shadow' | 'submit'>

interface Crossing {
  time: ChangedTime
  /** What that has crossed. */
  clips: readonly string[]
  lanes: Drawn[]
  /** What the session must have answered first. */
  awaited: ReadonlySet<string>
  /** The person has moved the time, and the session may refuse that. */
  isOwn?: true
  /** Since when it waits. */
  at?: number
}

const isMove = (change: DocChange): boolean => change.kind === 'set' && change.key === 'start'

const isArranging = (op: DocOp): boolean =>
  op.op !== 'set' || ['start', 'length', 'time'].some((key) => key in op.props)

const isInSong = (node: DocNode | undefined): boolean =>
  node?.type === 'locator' || isArrangementClip(node)

/** Where the time has put a clip or locator. */
function placeAfter({ placeOf }: ChangedTime, { type, props }: DocNode): Props {
  if (type === 'locator') return { time: placeOf(Number(props.time)) ?? props.time! }
  const [start, length] = [Number(props.start), Number(props.length)]
  const [place, middle] = [placeOf(start), placeOf(start + length / 2)]
  // Where a gap between others became smaller, nobody knows what of it is gone.
  const isWhole = place !== null && Math.abs(Number(middle) - place - length / 2) < SAME_BEAT
  return { start: isWhole ? place : start }
}

export class CrossedTime {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly places: SongPlaces
  private readonly just: JustArranged
  private readonly crossings = new Set<Crossing>()
  /** By clip or lane: what has just moved it, the earliest first, until the session answers. */
  private readonly followed = new Map<string, Crossing[]>()
  /** What the session has refused of that, until it is done again. */
  private readonly rejected = new Set<Crossing[]>()
  private readonly drawings: RefusedDrawings
  private readonly remade: RemadeLanes
  /** What the session has just refused of the person's, as it went back. */
  private takenBack: readonly DocChange[] = []

  constructor(ctx: Context, clock: Clock, places: SongPlaces) {
    this.ctx = ctx
    this.clock = clock
    this.places = places
    this.just = new JustArranged(ctx, clock, places)
    this.drawings = new RefusedDrawings(ctx, clock, places)
    this.remade = new RemadeLanes(ctx, clock, places, this.drawings)
  }

  onDocChange(event: SyncChange): void {
    const { client } = this.ctx
    if (event.origin === 'local') {
      this.places.clipMoves.noteMade(event.changes)
      if (event.changes.some(({ kind }) => kind === 'splice'))
        this.drawings.noteDrawn(event.changes)
      for (const change of event.changes)
        if (change.kind === 'create' && change.node.type === 'track')
          this.places.noteCopy(change.node.id)
      this.just.noteDragged(event.changes)
      return this.just.noteMade(event.changes)
    }
    if (event.origin === 'resync') {
      this.takenBack = event.changes
      this.clock.after(0, () => (this.takenBack = []))
      // Also time that the person has moved and the session has refused: Live still shows that.
      // What they have put somewhere since tells nothing of it.
      const since = client.unconfirmedEdits().flatMap((op) => (isArranging(op) ? op.id : []))
      // What others have moved as far stays.
      const { latest } = this.places
      const hasMoved = latest && !latest.drags && event.changes.some(isMove)
      const time =
        changedTime(event.changes, client.doc, since) ??
        (hasMoved ? changedTimes(event.changes, client.doc) : null)
      const unseen = event.missed ? time : allGoneBack(event.changes, client.doc, time)
      if (unseen) this.places.noteUnseen(unseen)
      if (time && !event.missed && !client.isMerging) this.crossOwn(time, this.drawnSince())
      return
    }
    const { committed, batch } = event
    this.remade.drawAlone(committed, batch.ops)
    const time = this.just.noteTimeMoved(committed, batch)
    this.just.noteMade(committed, batch.from)
    if (time) {
      this.places.noteUnseen(time)
      const lanes = this.moveOn(time, committed)
      const isAgain = (op: DocOp): boolean => lanes.has(op.id) && this.drawings.moves.has(op)
      this.crossOwn(
        time,
        client.unconfirmedEdits().filter((op) => !isAgain(op)),
      )
      this.bringBack(time)
    }
    if (!time || time.drags) this.crossTheirs(committed)
    this.drawings.noteOthers(committed, time)
  }

  /** Somebody returns to a session in which others have moved time, and their Live has yet to show that. */
  noteBehind(): void {
    const { doc } = this.ctx.client
    const moved = arrangedClips(doc).flatMap((clip): DocChange[] => {
      const live = liveOf(this.ctx, clip.id)
      if (!live) return [{ kind: 'create', node: clip }]
      return ['start', 'length'].flatMap((key): DocChange | [] => {
        const [value, prev] = [clip.props[key]!, live.props[key]!]
        return sameValue(value, prev, key) ? [] : { kind: 'set', id: clip.id, key, value, prev }
      })
    })
    const time = changedTime(moved, doc)
    if (time) this.places.noteUnseen(time)
  }

  /** The app's Undo moves time and all that is drawn behind it at once. */
  noteUndone(changes: readonly DocChange[]): void {
    const moved = movedTime(changes, this.ctx.client.doc)
    if (!moved) return
    this.places.noteLatest(asChangedTime(moved))
    this.drawings.noteUndone(changes)
  }

  /** Whether the clip is yet to follow time that has crossed it. */
  isFollowing(clip: string): boolean {
    return [...this.crossings].some(({ clips }) => clips.includes(clip))
  }

  /** The session has answered something of the person's. */
  settle(): void {
    if (this.crossings.size + this.followed.size === 0) return
    const pending = new Set(this.ctx.client.unconfirmedEdits().map(({ id }) => id))
    for (const id of this.followed.keys()) if (!pending.has(id)) this.followed.delete(id)
    const answered = [...this.crossings].filter(({ awaited }) => awaited.isDisjointFrom(pending))
    for (const crossing of answered) this.crossings.delete(crossing)
    if (answered.length > 0) this.clock.after(0, () => this.follow(answered))
  }

  /** Gives those of the refused operations that the session will take a moment later. */
  noteRefused(refused: readonly DocOp[]): ReadonlySet<DocOp> {
    const { crossings, places } = this
    const { confirmedDoc } = this.ctx.client
    places.clipMoves.noteRefused(refused)
    const moved = new Set(
      refused.flatMap((op) => ('props' in op && 'start' in op.props ? op.id : [])),
    )
    const gone = new Set(refused.flatMap((op) => (isArranging(op) ? op.id : [])))
    for (const crossing of crossings)
      if (!crossing.isOwn) {
        // What is there now is where the session has it.
        crossing.clips = crossing.clips.filter((id) => !gone.has(id))
        for (const lane of crossing.lanes) {
          const ops = refused.filter(({ id }) => id === lane.id)
          lane.points = lane.points.difference(asTexts(ops.flatMap(pointsIn)))
        }
      } else if (!crossing.awaited.isDisjointFrom(moved)) crossings.delete(crossing)
    if (places.latest?.ids.some((id) => moved.has(id))) {
      this.drawings.noteTakenBack(refused, this.takenBack)
      places.latest = null
    }
    const time = places.latest
    // Somebody has just drawn in lanes that moved with the clips: they follow as the session has them now.
    const undone = this.drawings.undoneMoves(refused)
    const splices = refused.flatMap((op) =>
      op.op === 'splice' && !undone.has(op) && this.drawings.hasMoved(op) ? op : [],
    )
    const others = new Set(refused).difference(undone).difference(new Set(splices))
    const drawn = this.drawings.repeat([...others])
    if (!time || splices.length === 0) return undone.union(new Set(drawn))
    const ids = new Set(splices.map(({ id }) => id))
    for (const crossing of crossings)
      if (crossing.isOwn) crossing.lanes = crossing.lanes.filter(({ id }) => !ids.has(id))
    const lanes = splices.map(({ id }) => ({
      id,
      points: textsIn(confirmedDoc, id).difference(places.inPlace.get(id) ?? new Set()),
    }))
    this.clock.after(0, () => this.follow([{ time, clips: [], lanes, awaited: new Set() }]))
    for (const op of splices)
      this.drawings.copyAgain(op, onTrack(time, confirmedDoc.get(op.id)?.parent ?? null))
    return undone.union(new Set([...splices, ...drawn]))
  }

  /** Somebody else has just made the lane or envelope in which the person has drawn. */
  drawAgain(op: CreateOp): void {
    const { latest } = this.places
    if (!this.remade.join(op) || !latest) return
    const lanes = [{ id: op.id, points: textsIn(this.ctx.client.confirmedDoc, op.id) }]
    this.cross({ time: latest, clips: [], lanes, awaited: new Set(latest.ids), isOwn: true })
  }

  /** Others have changed these again and again since. Gives whether they follow later. */
  noteRejected(ops: readonly DocOp[]): boolean {
    const ids = new Set(ops.map(({ id }) => id))
    const refused = new Set(
      Array.from(ids, (id) => this.followed.get(id)).filter((one) => one !== undefined),
    )
    for (const crossings of refused) {
      const again = crossings.map(({ clips, lanes, ...crossing }) => ({
        ...crossing,
        clips: clips.filter((id) => ids.has(id)),
        lanes: lanes.flatMap((lane) => (ids.has(lane.id) ? { ...lane } : [])),
      }))
      this.rejected.add(again)
      this.clock.after(AGAIN_MS, () => {
        this.rejected.delete(again)
        this.follow(again)
      })
    }
    return refused.size > 0
  }

  /**
   * Others have moved lanes with time that the app is yet to move after the person's. The session refuses that now, and
   * it goes on from there. Gives those lanes.
   */
  private moveOn(time: ChangedTime, committed: readonly DocChange[]): ReadonlySet<string> {
    const splices = committed.filter((change) => change.kind === 'splice')
    const moved = Map.groupBy(splices, ({ id }) => id)
    const lanes = new Set<string>()
    for (const crossings of new Set([...this.followed.values(), ...this.rejected])) {
      const left: Drawn[] = []
      for (const lane of crossings.flatMap((one) => one.lanes)) {
        const { id, points } = lane
        const changes = moved.get(id)
        if (!changes) continue
        const gone = asTexts(changes.flatMap(({ removed }) => removed))
        const way = onTrack(time, this.ctx.client.doc.get(id)?.parent ?? null)
        const stayed = points.difference(gone)
        lane.points = stayed.union(movedTexts(points.intersection(gone), way))
        left.push({ id, points: stayed })
        lanes.add(id)
      }
      // Once these are in place, the time may have been before them, too.
      if (left.length > 0) crossings.push({ time, clips: [], lanes: left, awaited: new Set() })
    }
    return lanes
  }

  /** Without what was drawn before time that the session has refused: that is in place again. */
  private drawnSince(): DocOp[] {
    const edits = this.ctx.client.unconfirmedEdits().filter(({ id }) => !this.followed.has(id))
    const moves = new Map(
      edits.flatMap((op, at) => (this.drawings.hasMoved(op) ? [[op.id, at]] : [])),
    )
    return edits.filter(({ id }, at) => at >= (moves.get(id) ?? 0))
  }

  /** What the person has put into the song without having heard of the time. */
  private crossOwn(time: ChangedTime, edits: readonly DocOp[]): void {
    const { client } = this.ctx
    const arranged = new Set(edits.flatMap((op) => (isArranging(op) ? op.id : [])))
    const moved = new Set(time.ids)
    // Of time that two people have moved, one is refused or both stand.
    const isDecided =
      !arranged.isDisjointFrom(moved) && movedAsOne(unconfirmedClips(client), client.doc)
    const clips = [...arranged].filter(
      (id) => !time.drags && !isDecided && !moved.has(id) && isInSong(client.doc.get(id)),
    )
    const tracks = this.just.tracksBehind(time)
    const lanes = [...Map.groupBy(edits, ({ id }) => id)]
      .map(([id, ops]) => ({
        id,
        points: asTexts(
          ops.filter((op) => !isDecided || !this.drawings.hasMoved(op)).flatMap(pointsIn),
        ).difference(textsIn(client.confirmedDoc, id)),
      }))
      .filter(({ id, points }) => points.size > 0 && tracks.has(client.doc.get(id)?.parent ?? null))
    this.cross({ time, clips, lanes, awaited: new Set([...clips, ...lanes.map(({ id }) => id)]) })
  }

  /** Others may take back bars without having heard of what the person drew there. */
  private bringBack(time: ChangedTime): void {
    const lanes = this.places.deleted.lanesBackWith(time)
    if (lanes.size === 0) return
    const drawn = Array.from(lanes, (id) => ({ id, points: new Set<string>() }))
    this.cross({ time, clips: [], lanes: drawn, awaited: lanes })
    this.clock.after(0, () => this.settle())
  }

  /** The person has moved time, and these came first. */
  private crossTheirs(committed: readonly DocChange[]): void {
    const { client } = this.ctx
    const made = committed.flatMap((change) =>
      change.kind === 'create' && isInSong(change.node) ? change.node.id : [],
    )
    const dragged = this.just.noteDragged(committed)
    const own = unconfirmedClips(client)
    // The session has the person's time already, and may get the automation that moved with it only now.
    if (own.length === 0) return this.noteInPlace(drawnIn(committed))
    const changes = [...own, ...unconfirmedDeletes(client)]
    const moved = movedTime(changes, client.doc, this.just.unseen())
    // What is dragged at home, the merge leaves without others' automation.
    const drag = client.isMerging
      ? []
      : draggedClips(own, client.doc).filter(({ id }) => !this.sharesPlace(id))
    const time = moved ? asChangedTime(moved) : asDrag(drag)
    if (!time) return
    const { former } = this.places
    // Whoever drew in bars that are back, or gone again, has heard of neither.
    const isBack = (beat: number): boolean =>
      former !== null && (bringsBack(time, former, beat) || bringsBack(former, time, beat))
    const placeOf = (beat: number): number | null => (isBack(beat) ? beat : time.placeOf(beat))
    const tracks = this.just.tracksBehind(time)
    this.cross({
      time: { ...time, placeOf },
      clips: time.drags ? [] : [...made, ...dragged],
      lanes: drawnIn(committed).filter(({ id }) => tracks.has(client.doc.get(id)?.parent ?? null)),
      awaited: new Set(time.ids),
      isOwn: true,
    })
  }

  /** Whether another clip lies there, too: others see that one, and draw for it. */
  private sharesPlace(id: string): boolean {
    const { confirmedDoc } = this.ctx.client
    const clip = confirmedDoc.get(id)
    return clip !== undefined && laneWinners(confirmedDoc, clip, new Set()).length > 0
  }

  private noteInPlace(lanes: readonly Drawn[]): void {
    const { latest, inPlace } = this.places
    if (!latest) return
    for (const { id, points } of lanes) inPlace.set(id, points.union(inPlace.get(id) ?? new Set()))
  }

  private cross(crossing: Crossing): void {
    if (crossing.clips.length + crossing.lanes.length > 0)
      this.crossings.add({ ...crossing, at: this.clock.monotonic() })
  }

  /** Together, as the session may have taken back the time before it answers. */
  private follow(crossings: Crossing[]): void {
    const { client, submit } = this.ctx
    const { deleted, latest, latestAt } = this.places
    // If that is refused, it is done again from the start.
    const left = crossings.map((one) => ({ ...one, lanes: one.lanes.map((lane) => ({ ...lane })) }))
    const moved = new Map<string, Point[]>()
    for (let crossing; (crossing = left.shift());) {
      const { time, clips, lanes, isOwn, at = Infinity } = crossing
      for (const id of [...clips, ...lanes.map((lane) => lane.id)]) this.followed.set(id, crossings)
      for (const id of clips) {
        const node = client.doc.get(id)
        const props = node ? placeAfter(time, node) : {}
        if (Object.entries(props).some(([key, beat]) => beat !== node!.props[key]))
          submit({ op: 'set', id, props }, 'decision')
      }
      for (const { id, points: drawn } of lanes) {
        const lane = client.doc.get(id)
        if (!lane) continue
        const way = onTrack(time, lane.parent)
        // The person may have moved time since.
        const isSince = latest && latest !== time && (!isOwn || latestAt > at)
        const points = isSince
          ? drawn.union(movedTexts(drawn, onTrack(latest, lane.parent)))
          : drawn
        if (isSince && isOwn) {
          // What their own operations had hidden didn't move with that.
          const hidden = drawn.intersection(asTexts(moved.get(id) ?? pointsOf(lane)))
          const behind = { id, points: movedTexts(hidden, way) }
          left.unshift({ time: latest, clips: [], lanes: [behind], awaited: new Set(), isOwn })
        }
        const isDrawn = (point: Point): boolean => points.has(String(point))
        const before = moved.get(id) ?? pointsOf(lane)
        const after = before.flatMap((one) => (isDrawn(one) ? movedPoint(one, way) : [one]))
        moved.set(id, deleted.bringBack(id, after, way))
        deleted.note(id, before.filter(isDrawn), way)
        if (isOwn) this.noteInPlace([{ id, points: movedTexts(points, way) }])
        // What crossed the person's own time one after another moves with it once.
        const others = left.filter((one) => !isOwn || !one.isOwn)
        for (const later of [...others, ...this.crossings])
          for (const other of later.lanes)
            if (other.id === id) other.points = movedTexts(other.points, way)
      }
    }
    for (const [id, points] of moved) {
      const after = points.sort(([a], [b]) => a! - b!)
      for (const splice of diffPointRanges(pointsOf(client.doc.get(id)!), after)) {
        const op: DocOp = { op: 'splice', id, ...splice }
        this.drawings.moves.add(op)
        submit(op, 'decision')
      }
    }
  }
}
