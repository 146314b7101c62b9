// Both sides may have inserted or deleted time, dragged clips, made new ones and drawn automation. All of it counts: what
// one side has put somewhere goes along with the time that the other side has moved there.
import { SONG_ID, diffPoints } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { SAME_BEAT, arrangedClips, lengthOf, near } from './arranged-clips.ts'
import { NO_TIME, isInDeleted, isOfAll } from './both-times.ts'
import type { Moves, SideMoves } from './both-times.ts'
import { lanesUnlike, movedPoints, pointsIn, wentAlong } from './followed-lanes.ts'
import { cutByTime, followedStart, shiftAt } from './followed-time.ts'
import { wasHeard } from './giving-way.ts'
import type { Work } from './types.ts'

type BeatKey = 'start' | 'time'

/** What moves with time, and the key that says where it is. */
const inSong = (doc: Doc): [node: DocNode, key: BeatKey][] => [
  ...arrangedClips(doc).map((clip): [DocNode, BeatKey] => [clip, 'start']),
  ...doc.children(SONG_ID, 'locator').map((locator): [DocNode, BeatKey] => [locator, 'time']),
]

interface Timed extends Work {
  /** What the session gets. */
  inSession: DocOp[]
  /** New clips that lie in time which the other side has deleted. */
  inDeletedTime: string[]
}

/** Gives the sides as they are with all the time that was moved. */
export function inOneTime(work: Work, session: Doc, moves: Moves | null): Timed {
  if (!moves) return { ...work, inSession: [], inDeletedTime: [] }
  const time = new OneTime(work, session, moves)
  for (const [node, key] of inSong(work.base)) time.place(node, key)
  time.followNew()
  for (const id of time.lanes()) time.followLane(id)
  return time
}

/** Whoever trims a clip's beginning hasn't moved the rest of it. What slides in it keeps its length. */
function trimmedBy(before: DocNode, now: DocNode, key: BeatKey): number {
  const by = Number(now.props.startMarker ?? 0) - Number(before.props.startMarker ?? 0)
  const isTrimmed = key === 'start' && lengthOf(now) + by < lengthOf(before) + SAME_BEAT
  return isTrimmed ? by : 0
}

/** How far time alone has moved a clip or a locator; null if somebody has dragged it. */
function shiftByTime(
  before: DocNode,
  now: DocNode | undefined,
  key: BeatKey,
  { time, steps }: SideMoves,
): number | null {
  const beat = Number(before.props[key])
  if (!now) return shiftAt(steps, beat)
  if (now.parent !== before.parent) return null
  const to = Number(now.props[key]) - trimmedBy(before, now, key)
  if (isOfAll(time) && near(to, time.nearestTo(beat))) return shiftAt(steps, beat)
  // Whoever drags clips leaves the locators where they are.
  return near(to, beat) && (key === 'time' || !isOfAll(time)) ? 0 : null
}

/** Where one side has dragged something, in the time that the other side has moved. */
export const inTimeOf = ({ since }: SideMoves, beat: number): number =>
  isOfAll(since) ? since.nearestTo(beat) : beat

class OneTime implements Timed {
  readonly base: Doc
  readonly mine: Doc
  readonly inSession: DocOp[] = []
  readonly inDeletedTime: string[] = []
  private readonly former: Work
  private readonly session: Doc
  private readonly moves: Moves

  constructor(former: Work, session: Doc, moves: Moves) {
    this.former = former
    this.session = session
    this.moves = moves
    this.base = former.base.clone()
    this.mine = former.mine.clone()
  }

  /** Of what was there before, the sides differ only in what somebody has dragged. */
  place(node: DocNode, key: BeatKey): void {
    const { base, mine, former, session } = this
    const { ours, theirs } = this.moves
    const { id } = node
    const beatOf = ({ props }: DocNode): number => Number(props[key])
    const put = (doc: Doc, parent: string | null, to: number): void => {
      if (doc.get(id)!.parent !== parent) doc.apply({ op: 'move', id, parent: parent! })
      doc.apply({ op: 'set', id, props: { [key]: to } })
    }
    const [here, there] = [former.mine.get(id), session.get(id)]
    const ownShift = shiftByTime(node, here, key, ours)
    const theirShift = shiftByTime(node, there, key, theirs)
    if (here && there) {
      if (ownShift === null && theirShift === null) return this.placeDragged(here, there, key)
      put(base, there.parent, beatOf(there))
      if (ownShift === null) {
        put(mine, here.parent, inTimeOf(ours, beatOf(here)))
        this.cutDragged(former.mine, here, key, ours)
      } else if (theirShift === null) {
        put(mine, there.parent, inTimeOf(theirs, beatOf(there)))
        this.cutDragged(session, there, key, theirs)
      }
      // Time was perhaps deleted over its beginning.
      else if (near(beatOf(there), beatOf(node))) put(mine, there.parent, beatOf(here))
      else put(mine, there.parent, beatOf(there) + ownShift + trimmedBy(node, here, key))
    } else if (here) {
      // What one side deleted hasn't been edited by the other if it only moved with time.
      const to = ownShift === null ? inTimeOf(ours, beatOf(here)) : beatOf(here) + theirShift!
      put(mine, here.parent, to)
      if (ownShift !== null) put(base, here.parent, to)
    } else if (there) {
      if (theirShift !== null) put(base, there.parent, beatOf(there))
    } else put(base, node.parent, theirs.time.nearestTo(beatOf(node)) + ownShift!)
  }

  /**
   * Where the other side has inserted time, a dragged clip is cut as if it had lain there before. Its new parts are on all
   * sides, so that each has what anybody did in the clip.
   */
  private cutDragged(dragged: Doc, clip: DocNode, key: BeatKey, { since }: SideMoves): void {
    if (key !== 'start' || !isOfAll(since) || isInDeleted(clip, since)) return
    const { former, base, mine, session, inSession } = this
    const cutIn = (doc: Doc): DocOp[] =>
      cutByTime(doc, clip, since)?.slice(doc === dragged ? 0 : 1) ?? []
    for (const op of cutIn(former.base)) base.apply(op)
    for (const op of cutIn(former.mine)) mine.apply(op)
    inSession.push(...cutIn(session))
  }

  /** Both have dragged it, which is for the merge to tell. */
  private placeDragged(here: DocNode, there: DocNode, key: BeatKey): void {
    const { id } = here
    const { ours, theirs } = this.moves
    const [own, others] = [Number(here.props[key]), Number(there.props[key])]
    this.mine.apply({ op: 'set', id, props: { [key]: inTimeOf(ours, own) } })
    const to = inTimeOf(theirs, others)
    if (!near(to, others)) this.inSession.push({ op: 'set', id, props: { [key]: to } })
  }

  /** What only one side has made follows the other side's time. */
  followNew(): void {
    const { ours, theirs } = this.moves
    for (const op of this.followed(this.former.mine, this.session, ours)) this.mine.apply(op)
    this.inSession.push(...this.followed(this.session, this.former.mine, theirs))
  }

  private followed(doc: Doc, other: Doc, { since }: SideMoves): DocOp[] {
    const { base } = this.former
    return inSong(doc).flatMap(([node, key]): DocOp[] => {
      const { id, parent } = node
      const isFollowing = isOfAll(since) || since.tracks.has(parent)
      if (base.has(id) || other.has(id) || !isFollowing) return []
      const beat = Number(node.props[key])
      const isCut = key === 'start' && isOfAll(since)
      if (isCut && isInDeleted(node, since) && !wasHeard(base, doc, node)) {
        this.inDeletedTime.push(id)
        return [{ op: 'set', id, props: { start: since.nearestTo(beat) } }]
      }
      const parts = isCut ? cutByTime(doc, node, since) : null
      if (parts) return parts
      const to = key === 'start' ? followedStart(node, since) : since.placeOf(beat)
      return to === null || near(to, beat) ? [] : [{ op: 'set', id, props: { [key]: to } }]
    })
  }

  /** In which somebody has drawn, or that have moved. */
  lanes(): Set<string> {
    const { base, mine } = this.former
    const unlike = [mine, this.session].flatMap((doc) => lanesUnlike(base, doc))
    return new Set(unlike.map(({ id }) => id))
  }

  followLane(id: string): void {
    const { former, session, inSession } = this
    const { ours, theirs } = this.moves
    const lane = former.mine.get(id) ?? session.get(id)!
    const went = (doc: Doc, { time }: SideMoves): boolean =>
      time !== NO_TIME && wentAlong(lane, former.base, doc, time)
    const put = (doc: Doc, points: Point[]): unknown =>
      doc.has(id) && doc.apply({ op: 'set', id, props: { points } })
    const before = pointsIn(former.base, id)
    const isOwnTime = went(former.mine, ours)
    const moved = isOwnTime ? movedPoints(before, ours.time) : before
    if (went(session, theirs)) {
      put(this.base, movedPoints(moved, ours.since))
      put(this.mine, movedPoints(pointsIn(former.mine, id), ours.since))
    } else put(this.base, moved)
    if (!isOwnTime || !session.has(id)) return
    const there = pointsIn(session, id)
    const splice = diffPoints(there, movedPoints(there, theirs.since))
    if (splice) inSession.push({ op: 'splice', id, ...splice })
  }
}
