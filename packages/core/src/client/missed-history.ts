// Tells a merge whose the session's values are: this person's own from an earlier run, or somebody else's.
import { provenanceOf, writtenKeys } from '../merge/index.ts'
import type { Provenance } from '../merge/index.ts'
import type { BatchRecord } from '../protocol/index.ts'

const valueId = (id: string, key: string): string => `${id} ${key}`

export class MissedHistory {
  /** The batches missed before the last welcome; null when it brought a snapshot. */
  missed: BatchRecord[] | null = null
  /** Those since in which others replaced something that this person had written in the missed ones, or got it back. */
  private later: BatchRecord[] = []
  private writers: Provenance = provenanceOf([], () => false)
  /** This person's values in the missed batches that are others' now. */
  private readonly replaced = new Set<string>()

  get batches(): BatchRecord[] {
    return [...(this.missed ?? []), ...this.later]
  }

  /** At a welcome. */
  reset(missed: BatchRecord[] | null, peer?: string): void {
    this.missed = missed
    this.later = []
    this.writers = provenanceOf(
      missed ?? [],
      ({ actor }) => peer !== undefined && actor.peer === peer,
    )
    this.replaced.clear()
  }

  /** A batch that came since. */
  note(batch: BatchRecord, own: boolean): void {
    const values = batch.ops.flatMap((op) =>
      writtenKeys(op).flatMap((key) => {
        const isNews = this.wroteMissed(op.id, key) && this.isOwn(op.id, key) !== own
        return isNews ? valueId(op.id, key) : []
      }),
    )
    if (values.length === 0) return
    this.later.push(batch)
    for (const value of values) {
      if (own) this.replaced.delete(value)
      else this.replaced.add(value)
    }
  }

  isOwn(id: string, key: string): boolean {
    return this.wroteMissed(id, key) && !this.replaced.has(valueId(id, key))
  }

  private wroteMissed(id: string, key: string): boolean {
    return this.writers.writer(id, key)?.own === true
  }
}
