// A room's options: its limits, its clock and its source of ids.
import { getHeapStatistics } from 'node:v8'
import { type Clock, EDIT_LEASE_MS, newId } from '@vantoro/core'
import { backgroundClock } from '../background-clock.ts'
import { LongWork } from '../long-work.ts'

export interface RoomOptions {
  /** Committed batches after which a snapshot is started. */
  snapshotEvery: number
  /** Batches kept in the store's log behind a written snapshot. */
  retainBatches: number
  /** Committed batches kept in memory. */
  memoryBatches: number
  /** The most bytes of them. */
  memoryBytes: number
  /** The most that is read back to catch up one peer: nobody is served meanwhile. */
  readBackBytes: number
  /** A returning peer that missed more operations gets a snapshot. */
  maxCatchupOps: number
  maxPeers: number
  /** How long an edit keeps others off what it changed; 0 or less turns that off. */
  editLeaseMs: number
  /** Batch ids remembered to recognise a batch that is sent again. */
  maxRecentIds: number
  clock: Clock
  /** All sessions share it. */
  work: LongWork
  /** Whether a batch of so many bytes may be written: a floor of free space is kept on the disk. */
  hasDiskFor: (bytes: number) => boolean
  /** Whether a document may grow from one size to another, in bytes. */
  mayGrow: (from: number, to: number) => boolean
  newId: () => string
}

/** What this process may hold. */
export const HEAP_BYTES = getHeapStatistics().heap_size_limit

export const DEFAULT_ROOM_OPTIONS: RoomOptions = {
  snapshotEvery: 1000,
  retainBatches: 5000,
  memoryBatches: 2000,
  memoryBytes: Math.min(HEAP_BYTES / 16, 64 * 1024 * 1024),
  readBackBytes: Math.min(HEAP_BYTES / 128, 8 * 1024 * 1024),
  maxCatchupOps: 200_000,
  maxPeers: 64,
  editLeaseMs: EDIT_LEASE_MS,
  maxRecentIds: 20_000,
  clock: backgroundClock,
  work: new LongWork(backgroundClock),
  hasDiskFor: () => true,
  mayGrow: () => true,
  newId,
}
