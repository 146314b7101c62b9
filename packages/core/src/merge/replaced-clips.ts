// A clip that the person has deleted, and in which others have worked since, is theirs to decide about. Not if they have
// put another one in its place: then both are kept, as of any two clips at one place, and the former moves into a take
// lane.
import type { Doc, DocNode } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { laneWinners, takeLaneMove } from '../words/index.ts'
import { withOps } from './aligned.ts'
import type { Conflict, MergeResult } from './types.ts'

export function keepReplaced(session: Doc, result: MergeResult): MergeResult {
  const merged = withOps(session, result.ops)
  const isHeard = ({ id, props }: DocNode): boolean =>
    props.kind === 'audio' || merged.children(id, 'note').length > 0
  const isReplaced = ({ kind, target }: Conflict): boolean => {
    const clip = kind === 'delete' ? merged.get(target) : undefined
    if (!clip || !laneWinners(merged, clip, new Set()).some(isHeard)) return false
    // A recording that nobody else has yet would be lost by the move.
    return clip.props.kind !== 'audio' || isFileRef(clip.props.file)
  }
  const replaced = result.conflicts.filter(isReplaced)
  if (replaced.length === 0) return result
  const records = new Set(replaced.map(({ id }) => id))
  const moves = replaced.flatMap(
    ({ target, other }) =>
      takeLaneMove(merged, target, other === null ? 'Take' : `${other}'s take`) ?? [],
  )
  return {
    ...result,
    ops: [...result.ops.filter(({ id }) => !records.has(id)), ...moves],
    conflicts: result.conflicts.filter(({ id }) => !records.has(id)),
  }
}
