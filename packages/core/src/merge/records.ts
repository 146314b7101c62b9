// Records of earlier conflicts that the person decided, made or removed offline: these changes never
// conflict.
import { valuesEqual } from '../base/index.ts'
import type { DocNode } from '../document/index.ts'
import { specFor } from '../schema/index.ts'
import type { MergeState } from './merge-state.ts'
import { createOpOf, setOpOf } from './recreate.ts'

/**
 * Adds to the merge's `creates`, `updates` and `deletes` and returns nothing. Conflict records are
 * handled apart from other nodes, and where both sides changed the same key, the person's value is
 * the one that is set.
 */
export function records(merge: MergeState): void {
  const { base, creates, updates, deletes } = merge
  const isRecord = ({ type }: DocNode): boolean => type === 'conflict'
  for (const record of merge.missing.filter(isRecord)) {
    // Otherwise the session removed it.
    if (!base.has(record.id)) creates.push(createOpOf(record))
  }
  for (const { before, mine, now } of merge.shared) {
    if (!isRecord(mine)) continue
    // A key counts only if its value differs from both base and session: with a in the base and b
    // here, it is set over a or c, but not over b.
    const decided = Object.keys(mine.props).filter((key) => {
      const isSame = (other?: DocNode): boolean => valuesEqual(mine.props[key], other?.props[key])
      return !isSame(before) && !isSame(now) && !specFor('conflict', key)?.immutable
    })
    const set = setOpOf(mine, decided)
    if (set) updates.push(set)
  }
  for (const { id } of merge.gone.filter(isRecord)) deletes.push({ op: 'delete', id })
}
