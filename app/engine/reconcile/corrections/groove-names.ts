// A clip names its groove twice, by id and by name, and so does the song. The name follows the id.
import { GROOVE_REFS } from '@vantoro/core'
import type { Doc, DocChange, SetOp } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { grooveUsersOf } from '../lookups.ts'

export function grooveNameCorrections(doc: Doc): SetOp[] {
  return grooveUsersOf(doc).flatMap((user): SetOp[] => {
    const keys = GROOVE_REFS[user.type]!
    const groove = doc.get(textProp(user, keys.id) ?? '')
    const name = textProp(groove, 'name')
    if (groove?.type !== 'groove' || name === undefined || name === user.props[keys.name]) return []
    return [{ op: 'set', id: user.id, props: { [keys.name]: name, [keys.id]: groove.id } }]
  })
}

export function touchesGrooveNames(doc: Doc, change: DocChange): boolean {
  if (change.kind !== 'set') return false
  const type = doc.get(change.id)?.type
  if (type === 'groove') return change.key === 'name'
  const keys = type && GROOVE_REFS[type]
  return change.key === keys?.name || change.key === keys?.id
}
