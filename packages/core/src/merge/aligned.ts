// What both sides did to the Arrangement is brought together here: the clips that one side has joined, cut or trimmed, the
// time that it has moved, and automation on clips that it has dragged. What is left after that is merged node by node.
import type { Doc, DocOp } from '../document/index.ts'
import { movesOf } from './both-times.ts'
import { cutAlike } from './cut-alike.ts'
import { draggedLanes } from './dragged-lanes.ts'
import { joinedClips, labelledClips } from './joined-clips.ts'
import { inOneTime } from './one-time.ts'
import type { Work } from './types.ts'

interface Aligned extends Work {
  session: Doc
  /** What the session gets. */
  ops: DocOp[]
  /**
   * The person's new clips that are others now, or of which others have left nothing. Also what they have written in clips
   * that others have joined.
   */
  cutAway: string[]
  /** New clips that lie in time which the other side has deleted. */
  inDeletedTime: string[]
}

export function withOps(doc: Doc, ops: readonly DocOp[]): Doc {
  if (ops.length === 0) return doc
  const changed = doc.clone()
  for (const op of ops) changed.apply(op)
  return changed
}

export function aligned(work: Work, session: Doc): Aligned {
  // Clips that are cut or joined alike tell less of that.
  const moves = movesOf(work, session)
  const joined = joinedClips(work, session, moves)
  const base = withOps(work.base, joined.inBase)
  const mine = withOps(work.mine, joined.inMine)
  const written = withOps(session, joined.inSession)
  const cut = cutAlike({ base, mine }, written, moves, joined.asked)
  const alike = withOps(written, cut.inSession)
  const timed = inOneTime(cut, alike, moves)
  const inTime = withOps(alike, timed.inSession)
  const dragged = draggedLanes(
    { base: cut.base, ours: cut.mine, theirs: alike },
    { base: timed.base, ours: timed.mine, theirs: inTime },
    moves,
  )
  const [ours, theirs] = [withOps(timed.mine, dragged.ours), withOps(inTime, dragged.theirs)]
  const labelled = labelledClips(theirs, ours, joined.labels)
  const apart = joined.inMine.flatMap(({ op, id }) => (op === 'delete' ? id : []))
  const copied = joined.inBase.flatMap(({ op, id }) => (op === 'create' ? id : []))
  return {
    base: withOps(timed.base, dragged.base),
    mine: withOps(ours, labelledClips(ours, theirs, joined.labels)),
    session: withOps(theirs, labelled),
    ops: [
      ...joined.inSession,
      ...cut.inSession,
      ...timed.inSession,
      ...dragged.theirs,
      ...labelled,
    ],
    cutAway: [...apart, ...copied, ...cut.cutAway],
    inDeletedTime: timed.inDeletedTime,
  }
}
