// When a session's document is written whole, after which the store can forget old batches.
import type { Doc } from '@vantoro/core'
import { errorText } from '../logger.ts'
import type { RoomContext } from './room-context.ts'

/** The document as the room's sequencer keeps it. */
interface Source {
  readonly doc: Doc
  readonly seq: number
  readonly broken: boolean
}

/** The batches since the last one take so much of the disk. */
const MOST_BYTES = 32 * 2 ** 20

export class Snapshots {
  private readonly context: RoomContext
  private readonly source: Source
  private batchesSinceSnapshot: number
  private bytesSinceSnapshot = 0
  private snapshotting = false

  /** A relay that is killed repeatedly must still reach its snapshot threshold. */
  constructor(context: RoomContext, source: Source, batchesSinceSnapshot: number) {
    this.context = context
    this.source = source
    this.batchesSinceSnapshot = batchesSinceSnapshot
  }

  get unsnapshotted(): number {
    return this.batchesSinceSnapshot
  }

  batchCommitted(bytes: number): void {
    this.batchesSinceSnapshot++
    this.bytesSinceSnapshot += bytes
    const { snapshotEvery } = this.context.opts
    const isDue =
      this.batchesSinceSnapshot >= snapshotEvery || this.bytesSinceSnapshot >= MOST_BYTES
    if (isDue) this.snapshotSoon()
  }

  /** Starts a snapshot in the background when there is anything new and none is running. */
  snapshotSoon(): void {
    if (this.source.broken || this.snapshotting || this.batchesSinceSnapshot === 0) return
    void this.saveInBackground()
  }

  /** Writes a snapshot at once. */
  persistSnapshot(): void {
    if (this.source.broken || (this.batchesSinceSnapshot === 0 && !this.snapshotting)) return
    const { id, opts, store } = this.context
    const start = opts.clock.monotonic()
    const { doc, seq } = this.source
    try {
      if (store.saveSnapshotNow(id, doc, seq, this.keepAfter(seq))) this.saved(seq, start)
      this.batchesSinceSnapshot = 0
    } catch (error) {
      this.failed(error)
    }
  }

  private async saveInBackground(): Promise<void> {
    const { id, opts, store } = this.context
    const start = opts.clock.monotonic()
    const { doc, seq } = this.source
    const batches = this.batchesSinceSnapshot
    this.snapshotting = true
    this.batchesSinceSnapshot = 0
    this.bytesSinceSnapshot = 0
    try {
      const written = await store.saveSnapshotAsync(id, doc, seq, this.keepAfter(seq))
      if (written) this.saved(seq, start)
    } catch (error) {
      // Counted again, so that the next batch tries once more.
      this.batchesSinceSnapshot += batches
      this.failed(error)
    } finally {
      this.snapshotting = false
    }
  }

  /** Batches up to this one go when the snapshot is written. */
  private keepAfter(seq: number): number {
    return Math.max(0, seq - this.context.opts.retainBatches)
  }

  private saved(seq: number, start: number): void {
    const { log, metrics, opts } = this.context
    const ms = Math.round(opts.clock.monotonic() - start)
    metrics.inc('kestrin_snapshots_total')
    metrics.inc('kestrin_snapshot_ms_total', ms)
    log.debug('snapshot saved', { seq, ms })
  }

  private failed(error: unknown): void {
    this.context.metrics.inc('kestrin_snapshot_failures_total')
    this.context.log.error('failed to save snapshot', { error: errorText(error) })
  }
}
