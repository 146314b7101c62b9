// Both sides may have inserted or deleted time, dragged clips, made new ones and drawn automation. All of it counts: what
// one side has put somewhere goes along with the time that the other side has moved there.
import { SONG_ID, diffPoints } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { arrangedClips, near } from './arranged-clips.ts'
import { wasHeard } from './giving-way.ts'
import type { Work } from './types.ts'
import { lanesUnlike, movedPoints, pointsIn, wentAlong } from './followed-lanes.ts'
import { NO_TIME, isInDeleted, isOfAll } from './both-times.ts'
import type { Moves, SideMoves } from './both-times.ts'
import { cutByTime, followedStart, shiftAt } from './followed-time.ts'

type BeatKey = 'start' | 'time'

/** What moves with time, and the key that says where it is. */
const inSong = (doc: Doc): [node: DocNode, key: BeatKey][] => [
  ...arrangedClips(doc).map((clip): [DocNode, BeatKey] => [clip, 'start']),
  ...doc.children(SONG_ID, 'locator').map((locator): [DocNode, BeatKey] => [locator, 'time']),
]

interface Timed extends Work {
  inSession: DocOp[]
  /** New clips that lie in time which the other side has deleted. */
  inDeletedTime: string[]
}

/** Gives the sides as they are with all the time that was moved, and what that does to the session's new things. */
export function inOneTime(
  { base: former, mine: own }: Work,
  session: Doc,
  moves: Moves | null,
): Timed {
  if (!moves) return { base: former, mine: own, inSession: [], inDeletedTime: [] }
  const { ours, theirs } = moves
  const [base, mine] = [former.clone(), own.clone()]
  const inSession: DocOp[] = []
  const put = (
    doc: Doc,
    { id }: DocNode,
    parent: string | null,
    key: BeatKey,
    beat: number,
  ): void => {
    if (doc.get(id)!.parent !== parent) doc.apply({ op: 'move', id, parent: parent! })
    doc.apply({ op: 'set', id, props: { [key]: beat } })
  }
  for (const [node, key] of inSong(former)) {
    const beat = Number(node.props[key])
    const [here, there] = [own.get(node.id), session.get(node.id)]
    const beatOf = ({ props }: DocNode): number => Number(props[key])
    /** How far time alone has moved it there; null if somebody has dragged it. */
    const shiftOf = (now: DocNode | undefined, { time, steps }: SideMoves): number | null => {
      if (!now) return shiftAt(steps, beat)
      const isMoved = isOfAll(time) && near(beatOf(now), time.nearestTo(beat))
      if (now.parent !== node.parent) return null
      if (isMoved) return shiftAt(steps, beat)
      // Whoever drags clips leaves the locators where they are.
      return near(beatOf(now), beat) && (key === 'time' || !isOfAll(time)) ? 0 : null
    }
    const [ownShift, theirShift] = [shiftOf(here, ours), shiftOf(there, theirs)]
    /** Where one side has dragged it, in the time that the other side has moved. */
    const dragged = (now: DocNode, { since }: SideMoves): number =>
      isOfAll(since) ? since.nearestTo(beatOf(now)) : beatOf(now)
    if (here && there) {
      if (ownShift === null && theirShift === null) {
        const [to, others] = [dragged(here, ours), dragged(there, theirs)]
        put(mine, node, here.parent, key, to)
        if (!near(others, beatOf(there)))
          inSession.push({ op: 'set', id: node.id, props: { [key]: others } })
        continue
      }
      const [parent, to] =
        ownShift === null
          ? [here.parent, dragged(here, ours)]
          : theirShift === null
            ? [there.parent, dragged(there, theirs)]
            : // Time was perhaps deleted over its beginning.
              [there.parent, near(beatOf(there), beat) ? beatOf(here) : beatOf(there) + ownShift]
      put(base, node, there.parent, key, beatOf(there))
      put(mine, node, parent, key, to)
    } else if (here) {
      // What one side deleted hasn't been edited by the other if it only moved with time.
      const to = ownShift === null ? dragged(here, ours) : beatOf(here) + theirShift!
      put(mine, node, here.parent, key, to)
      if (ownShift !== null) put(base, node, here.parent, key, to)
    } else if (!there) put(base, node, node.parent, key, theirs.time.nearestTo(beat) + ownShift!)
    else if (theirShift !== null) put(base, node, there.parent, key, beatOf(there))
  }
  const inDeletedTime: string[] = []
  /** What only one side has made. */
  const follow = (doc: Doc, { since }: SideMoves, other: Doc): DocOp[] =>
    inSong(doc).flatMap(([node, key]): DocOp[] => {
      if (former.has(node.id) || other.has(node.id)) return []
      if (!isOfAll(since) && !since.tracks.has(node.parent)) return []
      const isTaken = key === 'start' && isOfAll(since) && isInDeleted(node, since)
      if (isTaken && !wasHeard(former, doc, node)) {
        inDeletedTime.push(node.id)
        return [
          { op: 'set', id: node.id, props: { start: since.nearestTo(Number(node.props.start)) } },
        ]
      }
      const cut = key === 'start' && isOfAll(since) ? cutByTime(doc, node, since) : null
      if (cut) return cut
      const to =
        key === 'start' ? followedStart(node, since) : since.placeOf(Number(node.props.time))
      return to === null || near(to, Number(node.props[key]))
        ? []
        : [{ op: 'set', id: node.id, props: { [key]: to } }]
    })
  for (const op of follow(own, ours, session)) mine.apply(op)
  inSession.push(...follow(session, theirs, own))
  const unlike = new Set(
    [...lanesUnlike(former, own), ...lanesUnlike(former, session)].map(({ id }) => id),
  )
  for (const id of unlike) {
    const lane = own.get(id) ?? session.get(id)
    if (!lane) continue
    const went = (doc: Doc, { time }: SideMoves): boolean =>
      time !== NO_TIME && wentAlong(lane, former, doc, time)
    const [ownWent, theirWent] = [went(own, ours), went(session, theirs)]
    const [here, there] = [own, session].map((doc) => pointsIn(doc, id))
    const before = pointsIn(former, id)
    const moved = ownWent ? movedPoints(before, ours.time) : before
    const set = (doc: Doc, points: ReturnType<typeof pointsIn>): unknown =>
      doc.has(id) && doc.apply({ op: 'set', id, props: { points } })
    set(base, theirWent ? movedPoints(moved, ours.since) : moved)
    if (theirWent) set(mine, movedPoints(here!, ours.since))
    const splice = ownWent && there ? diffPoints(there, movedPoints(there, theirs.since)) : null
    if (splice && session.has(id)) inSession.push({ op: 'splice', id, ...splice })
  }
  return { base, mine, inSession, inDeletedTime }
}
