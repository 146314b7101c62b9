// Tells a merge whose the session's values are: this person's own from an earlier run, or somebody else's.
import { provenanceOf, writtenKeys } from '../merge/index.ts'
import type { Provenance } from '../merge/index.ts'
import type { BatchRecord } from '../protocol/index.ts'

const wordFor = (id: string, key: string): string => `${id} ${key}`

export class MissedHistory {
  private missed: Provenance = provenanceOf([], () => false)
  /** This person's values in it that are others' now. */
  private readonly replaced = new Set<string>()
  /** What was missed, and the later batches that changed whose something of this person's in it is. */
  private known: BatchRecord[] = []

  get batches(): BatchRecord[] {
    return [...this.known]
  }

  /** With what was missed before a welcome. */
  reset(missed: readonly BatchRecord[], peer: string | undefined): void {
    this.missed = provenanceOf(missed, ({ actor }) => peer !== undefined && actor.peer === peer)
    this.known = [...missed]
    this.replaced.clear()
  }

  /** A batch that came since. */
  note(batch: BatchRecord, own: boolean): void {
    const words = batch.ops.flatMap((op) =>
      writtenKeys(op).flatMap((key) => {
        const isNews = this.wroteMissed(op.id, key) && this.isOwn(op.id, key) !== own
        return isNews ? wordFor(op.id, key) : []
      }),
    )
    if (words.length === 0) return
    this.known.push(batch)
    for (const word of words) {
      if (own) this.replaced.delete(word)
      else this.replaced.add(word)
    }
  }

  isOwn(id: string, key: string): boolean {
    return this.wroteMissed(id, key) && !this.replaced.has(wordFor(id, key))
  }

  private wroteMissed(id: string, key: string): boolean {
    return this.missed.writer(id, key)?.own === true
  }
}
