// Live shows a moment later what others do to the song's time. Until then a beat in Live is another one in the session,
// and whatever the person puts there is meant where the session has that.
import { SONG_ID, arrangedClips, clipSpan, cutByTime } from '@vantoro/core'
import type { Cancel, Clock, DocOp, Point, SpliceOp, TimeStep } from '@vantoro/core'
import {
  LANES_TOLD_MS,
  SAME_BEAT,
  asChangedTime,
  asDrag,
  latestSteps,
  onTrack,
  tracksIn,
} from '../../context/index.ts'
import type {
  ChangedTime,
  DraggedClip,
  LivePlace,
  MovedClips,
  MovedTime,
  OwnMoves,
  OwnTime,
  SongTimes,
  SyncContext,
} from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import type { LiveSight } from './live-sight.ts'
import { ClipMoves } from './clip-moves.ts'
import type { RunningTakes } from './running-takes.ts'
import { ShownClips } from './shown-clips.ts'
import { DeletedDrawings } from './deleted-drawings.ts'
import { copyInTime, isDuplicated } from './duplicated-time.ts'

const LOOK_MS = 50
/** Until the person has recorded, Live shows nothing of it. */
const TAKE_LOOK_MS = 1000
/** Until that is on its way to the session, though the app may be busy. */
const LANES_SHARED_MS = 2000
/** Until the session has the automation of a copied track. Nobody draws in a new one that soon. */
const COPIED_MS = 1000

interface Unseen {
  time: ChangedTime
  track: string | null
  ids: readonly string[]
  isDrag: boolean
  /** When Live got it. */
  shownAt?: number
}

interface Moved extends Omit<OwnTime, 'at' | 'tracks'> {
  by: number
  /** In Live and in the session. */
  from: { live: number; session: number }
}

/** Whether all of it lies in time that one of the steps has taken out. */
const isInside = ([start, end]: readonly [number, number], steps: readonly TimeStep[]): boolean =>
  steps.some(({ from, to }) => start > from - SAME_BEAT && end < to + SAME_BEAT)

/** The time, but for what lies in these clips. */
function besides(time: ChangedTime, clips: readonly (readonly [number, number])[]): ChangedTime {
  const isIn = (beat: number): boolean =>
    clips.some(([from, to]) => beat > from - SAME_BEAT && beat < to - SAME_BEAT)
  return {
    ...time,
    placeOf: (beat) => (isIn(beat) ? beat : time.placeOf(beat)),
    nearestTo: (beat) => (isIn(beat) ? beat : time.nearestTo(beat)),
  }
}

export class SongPlaces implements SongTimes {
  private readonly ctx: Pick<
    SyncContext,
    'client' | 'ids' | 'shadow' | 'submit' | 'changedInMaking'
  >
  private readonly clock: Clock
  private readonly sight: LiveSight
  private readonly takes: RunningTakes
  /** By track, as Live may show one later than another; the earliest first. */
  private readonly changed = new Set<Unseen>()
  private cancelLook: Cancel | undefined
  /** Those that Live hadn't shown when it made the report that is read now. */
  private reported: readonly Unseen[] = []
  /** What the person has moved in that report. */
  private moved: Moved | null = null
  /** Or the clips that they have dragged, with where the session had them. */
  private dragged: readonly (DraggedClip & { there: number })[] = []
  /** The clips that took their automation along in it: not those whose beginning was trimmed. */
  private took: ReadonlySet<string> = new Set()
  /** What it has put into the song. */
  private readonly placed = new Set<string>()
  /** Tracks that the person has just made, maybe of others. */
  private readonly copies = new Set<string>()
  /** Clips that came with duplicated time, though Live lacked the originals. */
  private readonly duplicated = new Set<string>()
  readonly clipMoves: ClipMoves
  readonly deleted: DeletedDrawings
  private readonly shownClips: ShownClips
  own: OwnTime | null = null
  /** In the session's beats. Also once Live has told of its automation, until the session has answered that. */
  latest: ChangedTime | null = null
  /** What came just before that, which may take it back. */
  former: ChangedTime | null = null
  /** When Live told of it. */
  latestAt = -Infinity
  readonly inPlace = new Map<string, ReadonlySet<string>>()
  readonly inSight = new WeakMap<DocOp, number>()

  constructor(
    ctx: Pick<SyncContext, 'client' | 'ids' | 'shadow' | 'submit' | 'changedInMaking'>,
    clock: Clock,
    sight: LiveSight,
    takes: RunningTakes,
  ) {
    this.ctx = ctx
    this.clock = clock
    this.sight = sight
    this.takes = takes
    this.clipMoves = new ClipMoves(ctx, clock)
    this.deleted = new DeletedDrawings(ctx, clock)
    this.shownClips = new ShownClips(ctx, clock, sight)
  }

  get inLive(): SongTimes['inLive'] {
    return this.clipMoves.inLive
  }

  get staysForTake(): boolean {
    return this.takes.anyBehind
  }

  get isWriting(): boolean {
    return this.sight.isWriting()
  }

  get answeredAt(): number {
    return this.sight.answeredAt()
  }

  noteUnseen(time: ChangedTime): void {
    this.takes.noteMoved(time)
    const { changed } = this
    const { doc } = this.ctx.client
    // Live may lack a take for minutes, and moves the other tracks meanwhile.
    const trackInLive = (id: string) => liveOf(this.ctx, id) && (doc.get(id)?.parent ?? null)
    const byTrack = Map.groupBy(time.ids, trackInLive)
    const made = this.ctx.client
      .unconfirmedEdits()
      .flatMap((op) => (op.op === 'create' && op.type === 'clip' ? op.id : []))
    const own = [...this.ownClips(), ...made].flatMap((id) => doc.get(id) ?? [])
    const isUnseen = this.unseenNow()
    const added: Unseen[] = []
    for (const track of tracksIn(time, doc)) {
      const ids = byTrack.get(track) ?? time.ids
      if (!isUnseen(ids)) continue
      const stay = own.filter(({ parent }) => parent === track).map(clipSpan)
      added.push({
        time: stay.length > 0 ? besides(onTrack(time, track), stay) : onTrack(time, track),
        track,
        ids,
        isDrag: time.steps.length === 0,
      })
    }
    for (const one of added) changed.add(one)
    // Others may have taken back what Live was yet to show.
    this.look()
    for (const { track, ids } of added) if (track !== null) this.shownClips.noteMoved(track, ids)
  }

  /** One look for all: each goes through everything that Live is yet to show. */
  private look(): void {
    const { changed, clock } = this
    this.noteShown(clock.monotonic())
    this.cancelLook?.()
    if (changed.values().some(({ shownAt }) => shownAt === undefined))
      this.cancelLook = clock.after(this.staysForTake ? TAKE_LOOK_MS : LOOK_MS, () => this.look())
  }

  /** Live has just answered what it got at that time. */
  noteShown(beganAt: number): void {
    const { changed, clock } = this
    const isUnseen = this.unseenNow()
    for (const one of changed) {
      if (one.shownAt !== undefined || isUnseen(one.ids)) continue
      one.shownAt = beganAt
      clock.after(LANES_SHARED_MS, () => changed.delete(one))
    }
    this.shownClips.noteShown(beganAt)
  }

  unseen(track: string | null, at = -Infinity): ChangedTime[] {
    const unseen = [...this.changed].filter(({ shownAt = Infinity }) => shownAt >= at)
    return this.timesOn(track, unseen)
  }

  underClip(
    track: string | null,
    beat: number,
    at: number,
    since: OwnTime | null,
  ): number | undefined {
    return this.shownClips.placeOf(track, beat, at, since)
  }

  noteDeleted(lane: string, points: readonly Point[], time: ChangedTime): void {
    this.deleted.note(lane, points, time)
  }

  goesBack(op: SpliceOp): boolean {
    return this.clipMoves.goesBack(op, undefined, this.own?.at)
  }

  noteCopy(track: string): void {
    this.copies.add(track)
    this.clock.after(COPIED_MS, () => this.copies.delete(track))
  }

  /** Whoever copies a track copies what Live shows of it. */
  private timesOn(track: string | null, changed: readonly Unseen[]): ChangedTime[] {
    const isCopy = track !== null && this.copies.has(track)
    return [...new Set(changed.flatMap((one) => (isCopy || one.track === track ? one.time : [])))]
  }

  /** The mirror is still as it was. */
  beginReport({ time, drag, cut = null }: OwnMoves): void {
    const { doc } = this.ctx.client
    const ids = time?.ids ?? drag.map(({ id }) => id)
    this.took = new Set(ids.map((id) => this.ctx.ids.toDoc(id)))
    this.dragged = drag.flatMap((clip) => {
      const node = doc.get(this.ctx.ids.toDoc(clip.id))
      return node
        ? { ...clip, id: node.id, track: node.parent, there: Number(node.props.start) }
        : []
    })
    const isUnseen = this.unseenNow()
    this.reported = [...this.changed].filter((one) => !one.isDrag && isUnseen(one.ids))
    this.placed.clear()
    this.moved = null
    const isOwnCut = cut?.ids.some((id) => !doc.has(this.ctx.ids.toDoc(id)))
    const moved = time && !this.isRepeat(time) ? time : isOwnCut && cut
    if (!moved) return
    const { by } = moved
    const own = { ...moved, ids: moved.ids.map((id) => this.ctx.ids.toDoc(id)) }
    const times = new Set(this.reported.map(({ time }) => time))
    const from = [...times].reduce((beat, time) => time.nearestTo(beat), own.from)
    this.moved = {
      by,
      from: { live: own.from, session: from },
      live: asChangedTime(own),
      back: asChangedTime({ ids: [], from: own.from + by, by: -by }),
      session: asChangedTime({ ...own, from }),
      sessionBack: asChangedTime({ ids: [], from: from + by, by: -by }),
    }
  }

  toSession(place: LivePlace): number {
    const { id, track, beat, before } = place
    if (this.took.has(id)) this.clipMoves.noteDragged(place)
    const { moved, placed, reported } = this
    placed.add(id)
    const node = this.ctx.client.doc.get(id)
    const there = node && Number(node.props[node.type === 'locator' ? 'time' : 'start'])
    if (beat === there && !moved) return beat
    // Sums would leave slivers of clips.
    if (reported.length === 0 && (there ?? before) === before) return beat
    const times = this.timesOn(track, reported)
    const show = (at: number): number => times.reduce((to, time) => time.nearestTo(to), at)
    if (!moved) return show(beat)
    const { from, by } = moved
    if (there !== undefined && before !== undefined)
      return there > from.session - SAME_BEAT ? there + beat - before : there
    const shift = beat > from.live + by - SAME_BEAT ? by : 0
    return show(beat - shift) + shift
  }

  endReport(isBack = false): readonly string[] {
    const { moved } = this
    this.reported = []
    this.moved = null
    const isCopied = (time: MovedTime): boolean =>
      !isBack && isDuplicated(this.ctx.client.doc, this.placed, time)
    if (!moved) {
      this.noteDragged(isCopied)
      return []
    }
    const time = { from: moved.from.session, by: moved.by }
    const copied = isCopied(time)
    const tracks = tracksIn(moved.live, this.ctx.client.doc)
    this.noteOwn({ ...moved, tracks, ...(copied && { copied: time }) })
    return this.followUnseen(moved.session.steps, time, copied)
  }

  /**
   * What Live is yet to show moves with the rest, and is cut or copied where Live would have done that. Gives what Live
   * is to get of it.
   */
  private followUnseen(steps: readonly TimeStep[], time: MovedTime, isCopied: boolean): string[] {
    const { clock, ctx, placed } = this
    const { doc } = ctx.client
    const exact = latestSteps(steps)
    const awaited = new Set(this.sight.awaited())
    const made: string[] = []
    for (const node of [...arrangedClips(doc), ...doc.children(SONG_ID, 'locator')]) {
      const key = node.type === 'locator' ? 'time' : 'start'
      const beat = Number(node.props[key])
      const isAwaited = awaited.has(node.id)
      // Live's own Undo of duplicated time leaves a copy that Live never had.
      if (this.duplicated.has(node.id) && isInside(clipSpan(node), exact)) {
        ctx.submit({ op: 'delete', id: node.id })
        continue
      }
      const copy = isAwaited && isCopied ? copyInTime(doc, node, time, clock.now()) : []
      for (const { id } of copy) this.duplicated.add(id)
      const parts = (isAwaited && cutByTime(doc, node, { steps: exact })) || []
      // They belong to the person's step: its Undo makes the clip whole again.
      for (const op of [...parts, ...copy]) {
        ctx.submit(op)
        made.push(op.id)
      }
      // Locators stay when somebody drags the last clips, and so does a running take.
      const isShown = parts.length > 0 || liveOf(ctx, node.id)?.props[key] === beat
      if (!isShown && !placed.has(node.id) && beat > time.from - SAME_BEAT)
        ctx.submit({ op: 'set', id: node.id, props: { [key]: beat + time.by } })
    }
    return made
  }

  private noteOwn(moved: Omit<OwnTime, 'at'>): void {
    const own = { ...moved, at: this.clock.monotonic() }
    this.own = own
    this.clock.after(LANES_TOLD_MS, () => {
      if (this.own === own) this.own = null
    })
    this.noteLatest(own.session)
  }

  /** Live tells a moment later of the automation that went along. */
  private noteDragged(isCopied: (time: MovedTime) => boolean): void {
    const { doc } = this.ctx.client
    const clips = this.dragged.flatMap(({ there, ...live }) => {
      const by = Number(doc.get(live.id)?.props.start) - there
      return by ? { live, session: { ...live, from: there, by } } : []
    })
    const [inLive, inSession] = [clips.map((one) => one.live), clips.map((one) => one.session)]
    const [live, session] = [asDrag(inLive, true), asDrag(inSession, true)]
    const [back, sessionBack] = [inLive, inSession].map((dragged) =>
      asDrag(dragged.map((one) => ({ ...one, from: one.from + one.by, by: -one.by }))),
    )
    if (!live || !session || !back || !sessionBack) return
    const tracks = new Set(inLive.map(({ track }) => track))
    // A single clip behind duplicated time moves as if it were dragged.
    const copied = inSession.length === 1 && isCopied(inSession[0]!) && { copied: inSession[0]! }
    this.noteOwn({ live, back, session, sessionBack, tracks, ...copied })
  }

  noteLatest(time: ChangedTime): void {
    this.former = this.latest
    this.latest = time
    this.latestAt = this.clock.monotonic()
    this.inPlace.clear()
    this.clock.after(LANES_SHARED_MS, () => this.forgetAnswered(time))
  }

  /** What the person draws after that moves nothing, though others may keep them from it. */
  private forgetAnswered(time: ChangedTime): void {
    if (this.latest !== time) return
    if (this.ctx.client.unconfirmedEdits().some(({ op }) => op === 'splice'))
      this.clock.after(LOOK_MS, () => this.forgetAnswered(time))
    else this.latest = null
  }

  /** The session has the clips there already. That is the person's doing only if others have moved other time as far. */
  private isRepeat({ ids, from, by }: MovedClips): boolean {
    const { client, ids: known, shadow, changedInMaking } = this.ctx
    const isThere = ids.every((id) => {
      const start = client.doc.get(known.toDoc(id))?.props.start
      const before = changedInMaking.get(id)?.get('start') ?? shadow.prop(id, 'start')
      return start === undefined || start === Number(before) + by
    })
    const before = from - 2 * SAME_BEAT
    const isSame = ({ time: { placeOf } }: Unseen): boolean =>
      placeOf(from) === from + by && placeOf(before) !== before + by
    return isThere && (this.reported.length === 0 || this.reported.some(isSame))
  }

  /** Whether Live is yet to move such clips. Tracks without any share one list of all that moved. */
  private unseenNow(): (ids: readonly string[]) => boolean {
    const { doc } = this.ctx.client
    const own = this.ownClips()
    const answers = new Map<readonly string[], boolean>()
    const isUnseen = (ids: readonly string[]): boolean => {
      const theirs = ids.filter((id) => doc.has(id) && !own.has(id))
      return theirs.length > 0 && theirs.every((id) => this.sight.isBehind(id))
    }
    return (ids) => {
      const answer = answers.get(ids) ?? isUnseen(ids)
      answers.set(ids, answer)
      return answer
    }
  }

  /** What the person has moved as well is where they have it, in Live and in the document. */
  private ownClips(): Set<string> {
    const edits = this.ctx.client.unconfirmedEdits()
    return new Set(edits.flatMap((op) => (op.op === 'set' && 'start' in op.props ? op.id : [])))
  }
}
