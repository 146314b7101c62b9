// A held preview can hide a return or a group track here that the session still has. A write that
// names it loses the reference in the optimistic document, but the relay must get it.
import { sendReturn } from '../document/index.ts'
import type { Doc, DocOp, Props } from '../document/index.ts'

/** The effective operation, with what it lost only because of a held preview. */
export function withHiddenReferences(submitted: DocOp, effective: DocOp, confirmed: Doc): DocOp {
  if (submitted.op !== 'create' && submitted.op !== 'set') return effective
  if (effective.op !== 'create' && effective.op !== 'set') return effective
  const hidden: Props = {}
  for (const [key, value] of Object.entries(submitted.props)) {
    if (Object.hasOwn(effective.props, key)) continue
    const target = confirmed.get(key === 'group' ? (value as string) : (sendReturn(key) ?? ''))
    const known = key === 'group' ? target?.props['kind'] === 'group' : target?.type === 'return'
    if (known) hidden[key] = value
  }
  if (Object.keys(hidden).length === 0) return effective
  return { ...effective, props: { ...effective.props, ...hidden } }
}
