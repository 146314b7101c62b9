// What the person has done to the Arrangement that the session is yet to confirm.
import { isArrangementClip, valuesEqual } from '@vantoro/core'
import type { DocChange } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'

type Client = SyncContext['client']

/** What the person has done to clips and locators that the session is yet to confirm, but for what they have taken back. */
export function unconfirmedClips(client: Client): DocChange[] {
  const { doc, confirmedDoc } = client
  return [...Map.groupBy(client.unconfirmedEdits(), ({ id }) => id)].flatMap(
    ([id, ops]): DocChange[] => {
      const node = doc.get(id)
      if (node?.type !== 'locator' && !isArrangementClip(node)) return []
      const before = confirmedDoc.get(id)?.props
      if (!before) return ops.some(({ op }) => op === 'create') ? [{ kind: 'create', node }] : []
      const keys = new Set(ops.flatMap((op) => (op.op === 'set' ? Object.keys(op.props) : [])))
      return [...keys].flatMap((key): DocChange | [] => {
        const [value, prev] = [node.props[key]!, before[key]]
        if (valuesEqual(value, prev)) return []
        return { kind: 'set', id, key, value, ...(prev !== undefined && { prev }) }
      })
    },
  )
}

/** What they have deleted, with what it held. */
export const unconfirmedDeletes = (client: Client): DocChange[] =>
  client.unconfirmedEdits().flatMap((op) => {
    const node = op.op === 'delete' && client.confirmedDoc.get(op.id)
    const nodes = node ? [node, ...client.confirmedDoc.children(node.id)] : []
    return nodes.map((one): DocChange => ({ kind: 'delete', node: one }))
  })
