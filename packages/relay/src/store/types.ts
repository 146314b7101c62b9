// What the store keeps, as the relay uses it.
import type { BatchRecord, SessionKind } from '@vantoro/core'

/** What a new session is stored with. Keys are stored as their hashes only. */
export interface NewRoom {
  id: string
  name: string
  createdAt: number
  editorKeyHash: string
  viewerKeyHash: string
  /** Null for sessions made before they had an owner key. */
  ownerKeyHash?: string | null
  kind?: SessionKind | null
  liveMajor?: number | null
}

export interface RoomRecord extends Required<NewRoom> {
  /** The last load, batch, snapshot or change of keys: expiry goes by it. */
  updatedAt: number
  /** The last batch. */
  seq: number
  /** The last batch that the stored snapshot holds. */
  snapshotSeq: number
}

/** What a request is authorised against. */
export type RoomKeys = Pick<RoomRecord, 'editorKeyHash' | 'viewerKeyHash'>

export interface LoggedBatch {
  batch: BatchRecord
  /** The scheme its checksum was made with; null for batches of an old relay. */
  checksum: number | null
  /** The length of its operations as they are stored. */
  size: number
}

/** Someone the host banned. */
export interface BanEntry {
  id: string
  name: string
  color?: string
  picture?: string
  /** The host's name. */
  by: string
  at: number
  /** The installation's secret. */
  word?: string
  /** Bans were by account and by the installation's id before. */
  account?: string
  peer?: string
}

/** A Live Set that someone saved for the others. */
export interface VersionRecord {
  roomId: string
  id: string
  createdAt: number
  author: string
  seq: number
  sha256: string
  name: string
  size: number
}
