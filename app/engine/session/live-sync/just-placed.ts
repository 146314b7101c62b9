// The clips and tracks that this person has just made or put elsewhere. Whoever deletes that scene, track or group at
// the same moment hasn't seen them there.
import type { Clock, Doc, DocOp, SyncChange } from '@vantoro/core'

/** For others' Lives to show them, and for somebody who is just deleting to notice it. */
const NOTICED_MS = 1000
/** Longer than the relay takes to pass on what it doesn't refuse. */
const ANSWERED_MS = 30_000

const PLACES: ReadonlySet<string> = new Set(['scene', 'group'])

interface Placed {
  at: number
  /** When the relay had passed it on. */
  sharedAt?: number
}

export class JustPlaced {
  private readonly clock: Clock
  private readonly placed = new Map<string, Placed>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  note({ origin, changes }: SyncChange, doc: Doc): void {
    if (origin !== 'local') return
    for (const change of changes) {
      const id = 'node' in change ? change.node.id : change.id
      const isPlace = change.kind === 'set' ? PLACES.has(change.key) : change.kind !== 'delete'
      const type = doc.get(id)?.type
      if (isPlace && (type === 'clip' || type === 'track'))
        this.placed.set(id, { at: this.clock.monotonic() })
    }
  }

  noteShared(ops: readonly DocOp[]): void {
    for (const { id } of ops) {
      const one = this.placed.get(id)
      if (one) one.sharedAt ??= this.clock.monotonic()
    }
  }

  ids(): string[] {
    const now = this.clock.monotonic()
    for (const [id, { at, sharedAt }] of this.placed) {
      // On a slow line others' deletes are on their way as long as this was.
      const end = sharedAt === undefined ? at + ANSWERED_MS : 2 * sharedAt - at + NOTICED_MS
      if (now > end) this.placed.delete(id)
    }
    return [...this.placed.keys()]
  }
}
