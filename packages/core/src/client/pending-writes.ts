// Which keys of which nodes this client has written without the relay's confirmation: collaborators'
// writes to them stay hidden until then.
import { claimedKeys } from '../document/index.ts'
import type { DocOp } from '../document/index.ts'

const place = (id: string, key: string): string => `${id}\0${key}`

export class PendingWrites {
  private readonly counts = new Map<string, number>()

  has(id: string, key: string): boolean {
    return this.counts.has(place(id, key))
  }

  add(op: DocOp): void {
    for (const key of claimedKeys(op)) this.addKey(op.id, key)
  }

  addKey(id: string, key: string): void {
    const at = place(id, key)
    this.counts.set(at, (this.counts.get(at) ?? 0) + 1)
  }

  remove(op: DocOp): void {
    for (const key of claimedKeys(op)) this.removeKey(op.id, key)
  }

  removeKey(id: string, key: string): void {
    const at = place(id, key)
    const left = (this.counts.get(at) ?? 0) - 1
    if (left > 0) this.counts.set(at, left)
    else this.counts.delete(at)
  }

  recount(ops: Iterable<DocOp>): void {
    this.counts.clear()
    for (const op of ops) this.add(op)
  }
}
