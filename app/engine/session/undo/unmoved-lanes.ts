// Somebody inserts or deletes time, and the session has their clips a moment before their automation. What the person
// removes of that in between is still at its former place, and comes back where it would have gone.
import type { Clock, Doc, DocChange } from '@vantoro/core'
import type { ChangedTime } from '../../context/index.ts'
import { followTime } from './moved-time.ts'

/** Until Live has told of the automation that moved with clips. */
const TOLD_MS = 300

export class UnmovedLanes {
  private readonly clock: Clock
  private latest: { time: ChangedTime; at: number } | null = null
  /** By lane: when others last moved or removed some of it. Live may tell of that before the clips. */
  private readonly changed = new Map<string, number>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  noteTime(time: ChangedTime): void {
    this.latest = { time, at: this.clock.monotonic() }
  }

  noteOthers(changes: readonly DocChange[]): void {
    for (const change of changes)
      if (change.kind === 'splice' && change.removed.length > 0)
        this.changed.set(change.id, this.clock.monotonic())
  }

  /** Of the person's changes, those that removed automation follow the time. */
  follow(changes: readonly DocChange[], doc: Doc): readonly DocChange[] {
    const { latest } = this
    if (!latest || this.clock.monotonic() - latest.at > TOLD_MS) return changes
    const isUnmoved = (id: string): boolean =>
      (this.changed.get(id) ?? -Infinity) < latest.at - TOLD_MS
    return changes.flatMap((change) => {
      const id =
        change.kind === 'delete' && change.node.type === 'lane'
          ? change.node.id
          : change.kind === 'splice' && change.points.length === 0 && change.id
      if (!id || !isUnmoved(id)) return change
      const step = { changes: [change], last: latest.at }
      followTime([step], latest.time, [], doc)
      return step.changes
    })
  }
}
