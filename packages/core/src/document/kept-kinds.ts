// A flattened track becomes an audio track, and its clips and devices go. While it holds a clip that somebody
// else put there meanwhile it keeps its kind, and must then keep the rest too.
import type { Doc } from './doc.ts'
import type { DocOp } from './types.ts'

/** The tracks whose kind the operations would change, but for clips that they leave there. */
export function tracksKeepingKind(doc: Doc, ops: readonly DocOp[]): Set<string> {
  const changed = ops.filter((op) => op.op === 'set' && 'kind' in op.props)
  if (changed.length === 0) return new Set()
  const leaving = new Set(
    ops.flatMap((op) => (op.op === 'delete' || op.op === 'move' ? op.id : [])),
  )
  const keeps = (op: DocOp): boolean =>
    op.op === 'set' &&
    op.props['kind'] !== doc.get(op.id)?.props['kind'] &&
    doc.children(op.id, 'clip').some(({ id }) => !leaving.has(id))
  return new Set(changed.filter(keeps).map(({ id }) => id))
}

/** Whether the operation puts an instrument or a MIDI effect on an audio track that stays one. */
export function lacksMidiTrack(
  doc: Doc,
  op: DocOp,
  ops: readonly DocOp[],
  keepingKind: ReadonlySet<string>,
): boolean {
  if (op.op !== 'create' || op.type !== 'device') return false
  const { kind } = op.props
  if (kind !== 'instrument' && kind !== 'midi_effect') return false
  if (doc.get(op.parent)?.props['kind'] !== 'audio') return false
  // Undo of a flattened track brings its devices back before its kind.
  const turnsMidi = (one: DocOp): boolean =>
    one.op === 'set' && one.id === op.parent && one.props['kind'] === 'midi'
  return keepingKind.has(op.parent) || !ops.some(turnsMidi)
}
