// Others may have put something where an Undo brings clips back: that goes on to play.
import { SONG_ID, isArrangementClip, isFileRef, laneLosers, takeLaneMove } from '@vantoro/core'
import type { Doc, DocOp } from '@vantoro/core'

function docAfter(doc: Doc, ops: readonly DocOp[]): Doc {
  const after = doc.clone()
  for (const op of ops) after.apply(op)
  return after
}

/**
 * Whether clips would go back over others, as when somebody has worked in the time that the step inserted. What it
 * deleted comes back all the same.
 */
export function coversClips(ops: readonly DocOp[], doc: Doc): boolean {
  const places = ops.some(
    (op) =>
      isArrangementClip(doc.get(op.id)) &&
      (op.op === 'move' || (op.op === 'set' && ('start' in op.props || 'length' in op.props))),
  )
  if (!places || ops.some((op) => op.op === 'create')) return false
  return laneLosers(docAfter(doc, ops)).size > laneLosers(doc).size
}

/** What moves the clips that `ops` put over others into take lanes. */
export function moveAside(ops: readonly DocOp[], doc: Doc): DocOp[] {
  if (!ops.some((op) => op.op === 'create' && op.type === 'clip')) return []
  const after = docAfter(doc, ops)
  const isPut = (op: DocOp): boolean =>
    op.op === 'create' || op.op === 'move' || (op.op === 'set' && 'start' in op.props)
  const put = new Set(
    ops.flatMap((op) => (isPut(op) && isArrangementClip(after.get(op.id)) ? op.id : [])),
  )
  // An empty clip never silences another.
  const isEmpty = (id: string): boolean =>
    after.get(id)!.props.kind === 'midi' && after.children(id, 'note').length === 0
  const lateness = (id: string): number => (put.has(id) ? 1 : isEmpty(id) ? 0 : 2)
  const covered = laneLosers(after, null, lateness).intersection(put)
  return [...covered].flatMap((id) => {
    const { parent, props } = after.get(id)!
    // Only who has a sound can bring it into another clip.
    if (props.kind === 'audio' && !isFileRef(props.file)) return []
    const number = after.children(parent!, 'take').length + 1
    const move = takeLaneMove(after, id, `Take ${number}`) ?? []
    for (const op of move) after.apply(op)
    return move
  })
}

/** Live has one locator at a beat: one that would go back onto another's stands beside it. */
export function besideLocators(ops: readonly DocOp[], doc: Doc): DocOp[] {
  const leave = new Set(
    ops.flatMap((op) =>
      op.op === 'delete' || (op.op === 'set' && 'time' in op.props) ? op.id : [],
    ),
  )
  const stay = doc.children(SONG_ID, 'locator').filter(({ id }) => !leave.has(id))
  const taken = new Set(stay.map(({ props }) => Number(props.time)))
  return ops.map((op) => {
    if (op.op !== 'set' || !('time' in op.props) || doc.get(op.id)?.type !== 'locator') return op
    let time = Number(op.props.time)
    while (taken.has(time)) time++
    taken.add(time)
    return { ...op, props: { ...op.props, time } }
  })
}
