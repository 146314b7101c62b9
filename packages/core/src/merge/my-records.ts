// Records of earlier conflicts that the person decided, made or removed offline: that always holds.
import { valuesEqual } from '../base/index.ts'
import { specFor } from '../schema/index.ts'
import type { MergeState } from './merge-state.ts'
import { createOpOf, setOpOf } from './remake.ts'

export function records({ base, mine, current, creates, updates, deletes }: MergeState): void {
  for (const record of mine.all()) {
    if (record.type !== 'conflict') continue
    const before = base.get(record.id)
    const now = current.get(record.id)
    if (!now) {
      // A record that was in the base but is gone from the session was removed there, so it stays
      // removed; only one new since the base is created.
      if (!before) creates.push(createOpOf(record))
      continue
    }
    const changed = Object.keys(record.props).filter((key) => {
      const value = record.props[key]
      // Without a base version every key counts as the person's, so differing values overwrite the
      // session's, immutable keys excepted.
      const isMine = !before || !valuesEqual(value, before.props[key])
      return isMine && !specFor('conflict', key)?.immutable && !valuesEqual(value, now.props[key])
    })
    const set = setOpOf(record, changed)
    if (set) updates.push(set)
  }
  // Removed records no longer turn up in `mine`, so the base is walked to find them.
  for (const { id, type } of base.all()) {
    if (type === 'conflict' && !mine.has(id) && current.has(id)) deletes.push({ op: 'delete', id })
  }
}
