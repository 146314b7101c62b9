// The latest committed batches in memory: they catch up peers that were away for a moment, and tell
// whether others changed what a merge of offline work is about to change.
import type { BatchRecord } from '@vantoro/core'

interface Entry {
  record: BatchRecord
  /** About the bytes that it takes. */
  size: number
  /** The ids of the nodes it changed. */
  nodes: ReadonlySet<string>
}

export class BatchWindow {
  private readonly maxBatches: number
  private readonly maxBytes: number
  /** Their numbers rise by one from entry to entry. */
  private readonly entries: Entry[] = []
  bytes = 0

  constructor(maxBatches: number, maxBytes: number) {
    this.maxBatches = maxBatches
    this.maxBytes = maxBytes
  }

  add(record: BatchRecord, size: number, nodes: ReadonlySet<string>): void {
    this.entries.push({ record, size, nodes })
    this.bytes += size
    this.shrinkTo(this.maxBytes)
  }

  /** A single message beyond the bound empties the window. */
  shrinkTo(maxBytes: number): void {
    while (this.entries.length > this.maxBatches || this.bytes > maxBytes) {
      this.bytes -= this.entries.shift()!.size
    }
  }

  /** Whether every batch after `seq` is still here. */
  reachesBackTo(seq: number): boolean {
    const oldest = this.entries[0]
    return oldest !== undefined && oldest.record.seq <= seq + 1
  }

  after(seq: number): BatchRecord[] {
    return this.entriesAfter(seq).map((entry) => entry.record)
  }

  /** The first batch after `seq` in which anyone but `clientId` changed one of the nodes. */
  firstChange(nodes: ReadonlySet<string>, seq: number, clientId: string): number | null {
    for (const entry of this.entriesAfter(seq)) {
      if (entry.record.from !== clientId && !nodes.isDisjointFrom(entry.nodes)) {
        return entry.record.seq
      }
    }
    return null
  }

  private entriesAfter(seq: number): Entry[] {
    const oldest = this.entries[0]
    return oldest ? this.entries.slice(Math.max(0, seq + 1 - oldest.record.seq)) : []
  }
}
