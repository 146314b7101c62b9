// Who last wrote each key of each node in the session, read from the batches since a merge's base.
import { MOVE_KEY, claimedKeys } from '../document/index.ts'
import type { DocOp } from '../document/index.ts'
import type { BatchRecord } from '../protocol/index.ts'
import type { Provenance, Writer } from './types.ts'

/** Stands for a node's existence among its keys. */
export const NODE_KEY = '@node'

export function writtenKeys(op: DocOp): string[] {
  if (op.op === 'create') return [NODE_KEY, MOVE_KEY, ...Object.keys(op.props)]
  return op.op === 'delete' ? [NODE_KEY] : claimedKeys(op)
}

/** `batches` are in the order of their sequence numbers. */
export function provenanceOf<Batch extends Pick<BatchRecord, 'actor' | 'ops'>>(
  batches: Iterable<Batch>,
  isOwn: (batch: Batch) => boolean,
): Provenance {
  const writers = new Map<string, Map<string, Writer>>()
  for (const batch of batches) {
    const writer = { name: batch.actor.name, own: isOwn(batch) }
    for (const op of batch.ops) {
      let keys = writers.get(op.id)
      if (!keys) writers.set(op.id, (keys = new Map()))
      // A splice leaves what others drew elsewhere in the lane: that mustn't count as one's own.
      if (op.op === 'splice' && writer.own && keys.get('points')?.own === false) continue
      for (const key of writtenKeys(op)) keys.set(key, writer)
    }
  }
  return { writer: (id, key) => writers.get(id)?.get(key) ?? null }
}
