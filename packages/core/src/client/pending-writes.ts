// Which keys of which nodes this client has written without the relay's confirmation: collaborators'
// writes to them stay hidden until then.
import { claimedKeys } from '../document/index.ts'
import type { DocOp } from '../document/index.ts'

export class PendingWrites {
  /** By node and key. */
  private readonly counts = new Map<string, Map<string, number>>()

  has(id: string, key: string): boolean {
    return this.counts.get(id)?.has(key) === true
  }

  hasAny(id: string): boolean {
    return this.counts.has(id)
  }

  add(op: DocOp): void {
    for (const key of claimedKeys(op)) this.addKey(op.id, key)
  }

  addKey(id: string, key: string): void {
    let keys = this.counts.get(id)
    if (!keys) this.counts.set(id, (keys = new Map()))
    keys.set(key, (keys.get(key) ?? 0) + 1)
  }

  remove(op: DocOp): void {
    const keys = this.counts.get(op.id)
    if (!keys) return
    for (const key of claimedKeys(op)) {
      const left = (keys.get(key) ?? 0) - 1
      if (left > 0) keys.set(key, left)
      else keys.delete(key)
    }
    if (keys.size === 0) this.counts.delete(op.id)
  }

  recount(ops: Iterable<DocOp>): void {
    this.counts.clear()
    for (const op of ops) this.add(op)
  }
}
