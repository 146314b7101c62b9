// The clips that this person has just made or put elsewhere. Whoever deletes that scene or track at the same
// moment hasn't seen them there.
import type { Clock, Doc, SyncChange } from '@vantoro/core'

/** Time enough for an edit to reach everybody, and for a delete on its way to come back. */
const UNSEEN_MS = 1000

export class JustPlaced {
  private readonly clock: Clock
  private readonly placedAt = new Map<string, number>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  note({ origin, changes }: SyncChange, doc: Doc): void {
    if (origin !== 'local') return
    for (const change of changes) {
      const id = 'node' in change ? change.node.id : change.id
      const isPlace =
        change.kind === 'create' ||
        change.kind === 'move' ||
        (change.kind === 'set' && change.key === 'scene')
      if (isPlace && doc.get(id)?.type === 'clip') this.placedAt.set(id, this.clock.monotonic())
    }
  }

  clips(): string[] {
    const now = this.clock.monotonic()
    for (const [id, at] of this.placedAt) if (now - at > UNSEEN_MS) this.placedAt.delete(id)
    return [...this.placedAt.keys()]
  }
}
