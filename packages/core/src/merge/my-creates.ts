// The person's new nodes, as far as what holds them is in the session or new as well.
import type { MergeState } from './merge-state.ts'
import { splitRefs } from './references.ts'
import { createOpOf, inCreationOrder } from './remake.ts'

export function myCreates(merge: MergeState): void {
  const { base, mine, current, handled, creates, updates } = merge
  const made = merge.missing.filter(
    (node) => !base.has(node.id) && !handled.has(node.id) && !merge.skip(node),
  )
  const creating = new Set<string>()
  for (const node of inCreationOrder(mine, made)) {
    const { id, parent } = node
    if (parent === null || !(current.has(parent) || creating.has(parent))) continue
    creating.add(id)
    const create = createOpOf(node)
    for (const key of merge.refKeys.get(id) ?? []) delete create.props[key]
    creates.push(create)
    const refs = splitRefs(create)
    if (refs) updates.push({ op: 'set', id, props: refs })
  }
}
