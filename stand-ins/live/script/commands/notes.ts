/*
 * Adds, changes and removes notes of one clip in a single `changeNotes` call.
 */
import { changeNotes } from '../../actions/notes.ts'
import type { Live } from '../../live.ts'
import { propsOf, rows, text, texts, type Command, type Result } from './fields.ts'

export function notes({ set }: Live, command: Command): Result {
  const clip = set.get(text(command, 'clip'), 'clip')
  const list = (field: string) =>
    rows(command, field).map((row) => ({ id: text(row, 'id'), props: propsOf(row) }))
  const modify = list('modify')
  changeNotes(set, clip, { add: list('add'), modify, remove: texts(command, 'remove') })
  for (const { id, props } of modify) {
    // A note that was changed may be removed by the same command, so only those still in the tree
    // are included, with the keys that were asked.
    if (set.tree.has(id)) set.scriptPending?.include(id, Object.keys(props))
  }
  return {}
}
