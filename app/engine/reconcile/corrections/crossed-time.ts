// Somebody puts a clip behind the beat at which somebody else inserts or deletes time, and hasn't seen that yet: it
// goes where it was meant. Whoever did the later of the two sees to it.
import { arrangedClips, isArrangementClip } from '@vantoro/core'
import type { Clock, Doc, DocChange, DocNode, DocOp, Json, SyncChange } from '@vantoro/core'
import {
  SAME_BEAT,
  asChangedTime,
  changedTime,
  isUnshared,
  movedAsOne,
  movedTime,
  sameValue,
} from '../../context/index.ts'
import type { ChangedTime, SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import type { CrossedLanes } from './crossed-lanes.ts'
import type { MovedLanes } from './moved-lanes.ts'

/** For whoever goes on editing without a pause. */
const ANSWERS_MS = 2000
/** Until everybody's Live shows a new clip, or one whose sound has just been shared. */
const SHOWN_MS = 30_000

type Context = Pick<SyncContext, 'client' | 'ids' | 'shadow'>
type Placing = Extract<DocChange, { kind: 'create' | 'set' }>

const isCreate = (change: DocChange): boolean => change.kind === 'create'
const placesClip = (change: DocChange): change is Placing =>
  change.kind === 'create'
    ? isArrangementClip(change.node)
    : change.kind === 'set' && change.key === 'start'

const placedBy = (change: Placing): string =>
  change.kind === 'create' ? change.node.id : change.id
const arranges = (change: DocChange): boolean =>
  'node' in change
    ? isArrangementClip(change.node)
    : change.kind === 'set' && (change.key === 'start' || change.key === 'length')

/** Another edit of a clip, such as its colour, is no part of a gesture that arranges clips. */
const isArranging = (op: DocOp): boolean =>
  op.op !== 'set' || 'start' in op.props || 'length' in op.props

/** What the person has done to clips and locators that the session is yet to confirm. */
export function unconfirmedClips(client: Context['client']): DocChange[] {
  const { doc, confirmedDoc } = client
  return client.unconfirmedEdits().flatMap((op): DocChange[] => {
    const node = doc.get(op.id)
    if (node?.type !== 'locator' && !isArrangementClip(node)) return []
    if (op.op === 'create') return [{ kind: 'create', node }]
    const before = confirmedDoc.get(op.id)?.props
    if (op.op !== 'set' || !before) return []
    return Object.entries(op.props).map(([key, value]) => {
      const prev = before[key]
      return { kind: 'set', id: op.id, key, value, ...(prev !== undefined && { prev }) }
    })
  })
}

/** What the person sees in Live, where the session's changes come a moment later. */
export interface LiveSight {
  /** Whether Live is yet to show the clip as the document has it. */
  isBehind(docId: string): boolean
  /** After everybody has heard of the present change. */
  submitSoon(ops: DocOp[]): void
}

export function isUnseen(
  { ids }: Pick<ChangedTime, 'ids'>,
  doc: Doc,
  sight: Pick<LiveSight, 'isBehind'>,
): boolean {
  const clips = ids.filter((id) => doc.has(id))
  return clips.length > 0 && clips.every((id) => sight.isBehind(id))
}

/** Where the clips are that tell whether the session has taken a gesture. It takes sound that it lacks in any case. */
export function placesOf(ids: Iterable<string>, doc: Doc): Map<string, Json | undefined> {
  const clips = [...ids].flatMap((id) => doc.get(id) ?? []).filter((clip) => !isUnshared(clip))
  return new Map(clips.map(({ id, props }) => [id, props.start]))
}

export const standsIn =
  (doc: Doc) =>
  ([id, start]: readonly [id: string, start: Json | undefined]): boolean =>
    sameValue(doc.get(id)?.props.start, start, 'start')

export const isTaken = (starts: ReadonlyMap<string, Json | undefined>, doc: Doc): boolean =>
  [...starts].some(standsIn(doc))

function startAfter({ placeOf }: ChangedTime, start: number, length: number): number {
  const [place, middle] = [placeOf(start), placeOf(start + length / 2)]
  // Where a gap between others became smaller, nobody knows what of it is gone.
  const isWhole = place !== null && Math.abs(Number(middle) - place - length / 2) < SAME_BEAT
  return isWhole ? place : start
}

export class CrossedTime {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly sight: LiveSight
  private readonly lanes: Pick<MovedLanes, 'noteTime'>
  private readonly drawn: Pick<CrossedLanes, 'noteOwnTime' | 'noteOthersTime' | 'noteUnseenTime'>
  /** What this Live has yet to show. */
  private unseen: ChangedTime[] = []
  /** Clips that have just come, with who made them: others may have moved time without them. */
  private readonly fresh = new Map<string, string | undefined>()
  /** What the person does in one go. */
  private gesture: DocChange[] = []

  constructor(
    ctx: Context,
    clock: Clock,
    sight: LiveSight,
    lanes: Pick<MovedLanes, 'noteTime'>,
    drawn: Pick<CrossedLanes, 'noteOwnTime' | 'noteOthersTime' | 'noteUnseenTime'>,
  ) {
    this.ctx = ctx
    this.clock = clock
    this.sight = sight
    this.lanes = lanes
    this.drawn = drawn
  }

  onDocChange(event: SyncChange): void {
    const { client } = this.ctx
    if (event.origin !== 'remote') {
      this.noteFresh(event.changes)
      if (event.origin === 'local' && event.kind === 'edit') this.noteOwn(event.changes)
      return
    }
    const author = event.batch.from
    this.noteFresh(event.committed, author)
    const theirs = event.committed.filter(placesClip)
    if (theirs.length === 0) return
    const own = unconfirmedClips(client)
    const time = changedTime(event.committed, client.confirmedDoc)
    if (time) {
      this.drawn.noteOthersTime(time)
      this.drawn.noteUnseenTime(time)
      this.noteUnseen(time)
      const arranged = new Set(
        client.unconfirmedEdits().flatMap((op) => (isArranging(op) ? op.id : [])),
      )
      // A gesture that also concerns what has moved is refused whole, or taken as it is.
      if (arranged.isDisjointFrom(new Set(time.ids))) this.follow(own, [time])
    } else {
      this.noteMaybe(event.committed, author)
      this.followOwn(own, theirs.filter(isCreate))
    }
  }

  /**
   * New clips stayed behind those that moved. If that was time, the person who moved it hadn't seen them, and has them
   * follow. Else they have dragged the others.
   */
  private noteMaybe(changes: readonly DocChange[], author: string): void {
    const { doc, confirmedDoc } = this.ctx.client
    const startOf = (id: string): number => Number(doc.get(id)?.props.start)
    const before = changes.flatMap((change) =>
      change.kind === 'set' && change.key === 'start' ? Number(change.prev) : [],
    )
    const first = Math.min(...before)
    const unseen = [...this.fresh].flatMap(([id, by]) =>
      by !== author && startOf(id) > first ? id : [],
    )
    const time = unseen.length > 0 && changedTime(changes, confirmedDoc, unseen)
    if (!time) return
    const following = new Map(
      unseen.flatMap((id): [string, number][] => {
        const place = time.ids.includes(id) ? null : time.placeOf(startOf(id))
        return place === null ? [] : [[id, place]]
      }),
    )
    this.drawn.noteOthersTime(time, following)
    this.drawn.noteUnseenTime(time, following)
  }

  private noteFresh(changes: readonly DocChange[], author?: string): void {
    const made = changes.flatMap((change) => {
      if (change.kind === 'create') return isArrangementClip(change.node) ? change.node.id : []
      return change.kind === 'set' && change.key === 'file' ? change.id : []
    })
    if (made.length === 0) return
    for (const id of made) this.fresh.set(id, author)
    this.clock.after(SHOWN_MS, () => made.forEach((id) => this.fresh.delete(id)))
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
    if (!time) return
    this.drawn.noteUnseenTime(time)
    this.noteUnseen(time)
  }

  private noteUnseen(time: ChangedTime): void {
    this.unseen = [...this.unseen.filter((one) => this.isUnseen(one)), time]
  }

  private noteOwn(changes: readonly DocChange[]): void {
    if (this.unseen.length > 0) {
      this.unseen = this.unseen.filter((one) => this.isUnseen(one))
      const placed = changes.filter(placesClip)
      if (this.comesFromLive(placed)) this.follow(placed, this.unseen)
    }
    if (this.gesture.length === 0) {
      if (!changes.some(arranges)) return
      this.clock.after(0, () => this.endGesture())
    }
    this.gesture.push(...changes)
  }

  private endGesture(): void {
    const { ctx, gesture } = this
    const { doc } = ctx.client
    this.gesture = []
    if (!movedAsOne(gesture, doc)) return
    const lacking = arrangedClips(doc)
      .filter(({ id }) => !liveOf(ctx, id))
      .map((node): Placing => ({ kind: 'create', node }))
    const moved = movedTime([...gesture, ...lacking], doc)
    if (!moved) return
    const time = asChangedTime(moved)
    const { from, by } = moved
    const back = asChangedTime({ from: from + by, by: -by, ids: [] })
    this.lanes.noteTime(time, back)
    this.drawn.noteOwnTime(time, back)
    if (this.comesFromLive(gesture.filter(placesClip))) this.follow(lacking, [time])
  }

  /** An Undo knows the places in the session. */
  private comesFromLive(placed: readonly Placing[]): boolean {
    const clips = placed.flatMap((one) => this.ctx.client.doc.get(placedBy(one)) ?? [])
    // Others may have cut them since.
    const startsInLive = ({ id, props }: DocNode): boolean =>
      sameValue(liveOf(this.ctx, id)?.props.start, props.start, 'start')
    return clips.every((clip) => !isArrangementClip(clip) || startsInLive(clip))
  }

  /** The person moved time, and their Live had yet to show these clips. */
  private followOwn(own: readonly DocChange[], arriving: readonly Placing[]): void {
    if (arriving.length === 0) return
    const time = movedTime([...own, ...arriving], this.ctx.client.doc)
    if (time) this.follow(arriving, [asChangedTime(time)])
  }

  private isUnseen(time: ChangedTime): boolean {
    return isUnseen(time, this.ctx.client.doc, this.sight)
  }

  private follow(changes: readonly DocChange[], times: readonly ChangedTime[]): void {
    const { client } = this.ctx
    const moved = new Set(times.flatMap(({ ids }) => ids))
    const placed = new Set(changes.filter(placesClip).map(placedBy)).difference(moved)
    const shifts = [...placed].flatMap((id) => {
      const clip = client.doc.get(id)
      if (!isArrangementClip(clip)) return []
      const before = Number(clip.props.start)
      const start = times.reduce(
        (at, time) => startAfter(time, at, Number(clip.props.length)),
        before,
      )
      return start === before ? [] : { id, start }
    })
    if (shifts.length === 0) return
    const starts = placesOf(moved, client.doc)
    const startOf = (doc: Doc, id: string): Json | undefined => doc.get(id)?.props.start
    const now = new Map(shifts.map(({ id }) => [id, startOf(client.doc, id)]))
    // The session may refuse one of the two.
    const answered = client.whenIdle(ANSWERS_MS).catch(() => {})
    void answered.then(() => {
      const { confirmedDoc } = client
      if (!isTaken(starts, confirmedDoc)) return
      const ops = shifts
        .filter(({ id }) => startOf(confirmedDoc, id) === now.get(id))
        .map(({ id, start }): DocOp => ({ op: 'set', id, props: { start } }))
      this.sight.submitSoon(ops)
    })
  }
}
