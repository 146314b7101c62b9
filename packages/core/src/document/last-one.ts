// A Set keeps at least one scene and one audio or MIDI track. The document itself doesn't enforce that;
// the sequencer and the merge check here first.
import { SONG_ID } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { Doc } from './doc.ts'
import type { DocOp } from './types.ts'

type Kept = 'scene' | 'track'

const REASONS: Record<Kept, string> = {
  scene: 'a Set keeps one scene',
  track: 'a Set keeps one audio or MIDI track',
}

function keptOne(type: NodeType, kind: Json | undefined): Kept | null {
  if (type === 'scene') return 'scene'
  return type === 'track' && kind !== 'group' ? 'track' : null
}

/** Why the operation at `at` must not delete what it names, or null. */
export function lastOne(doc: Doc, ops: readonly DocOp[], at: number): string | null {
  const op = ops[at]
  const node = op?.op === 'delete' ? doc.get(op.id) : undefined
  const kept = node ? keptOne(node.type, node.props['kind']) : null
  if (!node || !kept || node.parent !== SONG_ID) return null
  const hasSibling = doc.hasChild(
    SONG_ID,
    (other) => other.id !== node.id && keptOne(other.type, other.props['kind']) === kept,
  )
  if (hasSibling) return null
  const isReplaced = ops
    .slice(at + 1)
    .some(
      (later) =>
        later.op === 'create' &&
        !doc.has(later.id) &&
        keptOne(later.type, later.props['kind']) === kept,
    )
  return isReplaced ? null : REASONS[kept]
}
