// Brings a session's document back: the latest snapshot, and every batch since then applied again.
import { CHECKSUM_VERSION, type Doc, type Logger } from '@vantoro/core'
import type { LoggedBatch, Store } from '../store/index.ts'

// A few large batches in memory at a time, never the whole log.
const READ_AT_ONCE = 10

export interface LoadedDoc {
  doc: Doc
  seq: number
  /** Batches whose checksum an older relay made in another way. */
  unverified: number
}

/** Throws when a batch is missing from the log. */
export function loadDocument(id: string, store: Store, log: Logger): LoadedDoc {
  const loaded: LoadedDoc = { ...store.loadDoc(id), unverified: 0 }
  for (;;) {
    const batches = store.logAfter(id, loaded.seq, READ_AT_ONCE)
    for (const batch of batches) replay(id, loaded, batch, log)
    if (batches.length < READ_AT_ONCE) return loaded
  }
}

function replay(
  id: string,
  loaded: LoadedDoc,
  { batch, checksum }: LoggedBatch,
  log: Logger,
): void {
  const expected = loaded.seq + 1
  if (batch.seq !== expected) {
    throw new Error(`room ${id}: batch log has a gap at ${expected} (found ${batch.seq})`)
  }
  for (const op of batch.ops) {
    const { status } = loaded.doc.apply(op)
    if (status !== 'applied') {
      log.error('stored op did not re-apply cleanly', { seq: batch.seq, status })
    }
  }
  if (checksum !== CHECKSUM_VERSION) loaded.unverified++
  else if (loaded.doc.checksum() !== batch.sum) {
    log.error('checksum mismatch while replaying the batch log', { seq: batch.seq })
  }
  loaded.seq = batch.seq
}
