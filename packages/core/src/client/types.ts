// The sync client's options, its socket interface and its events.
import type { Clock, Logger } from '../base/index.ts'
import type { DocChange, DocOp } from '../document/index.ts'
import type { Conflict, MovedToLane } from '../merge/index.ts'
import type {
  BatchMessage,
  BatchRecord,
  DroppedOp,
  HelloMessage,
  PeerInfo,
  RejectCode,
  RelayErrorCode,
  WelcomeMessage,
} from '../protocol/index.ts'

/** The platform's WebSocket fits, and so does a private session's stream. */
export interface ClientSocket {
  /** 0 while opening, 1 when open. */
  readonly readyState: number
  binaryType: string
  /** Bytes taken by `send` that have not left yet. */
  readonly bufferedAmount?: number
  /** Bytes that have arrived, those of an unfinished frame included, where the socket can tell. */
  readonly bytesReceived?: number
  send(data: string | Uint8Array<ArrayBuffer>): void
  close(code?: number, reason?: string): void
  onopen: ((event: never) => void) | null
  onmessage: ((event: { data: unknown }) => void) | null
  onclose: ((event: { code: number; reason: string }) => void) | null
  onerror: ((event: never) => void) | null
}

export type SyncStatus = 'idle' | 'connecting' | 'synced' | 'offline' | 'closed'

export interface StatusInfo {
  error?: string
  retryInMs?: number
}

/** A sync write keeps the document in sync with Live; a decision settles a conflict. */
export type OpKind = 'edit' | 'sync' | 'decision'

/** All of `hello` that the client doesn't know by itself is passed on as it is given. */
export interface SyncClientOptions extends Omit<HelloMessage, 't' | 'v' | 'lastSeq'> {
  url: string
  logger?: Logger
  createSocket?: (url: string) => ClientSocket
  /** Off: work done offline is sent as it is, without a merge. */
  merge?: boolean
  reconnect?: { enabled?: boolean; initialMs?: number; maxMs?: number }
  flushDelayMs?: number
  maxOpsPerBatch?: number
  heartbeatMs?: number
  timeoutMs?: number
  answerMs?: number
  probeMs?: number
  clock?: Clock
  random?: () => number
  newId?: () => string
}

export interface SyncError {
  code: RelayErrorCode | 'replaced' | 'incompatible'
  message: string
  fatal: boolean
  /** With `removed`: by whom, whether permanently, and how many unsent operations went with it. */
  removed?: { by: string; ban: boolean; dropped: number }
}

export type SyncChange =
  /** `isShown`: a preview had these; what now differs from it came as a `resync` just before. */
  | { origin: 'local'; changes: DocChange[]; kind: OpKind; isShown?: true }
  /** `committed`: also what this person's own unconfirmed work hides, and that may be all. */
  | { origin: 'remote'; changes: DocChange[]; committed: DocChange[]; batch: BatchMessage }
  /** `missed`: others made them while there was no connection, in these batches as far as the relay still has them. */
  | { origin: 'resync'; changes: DocChange[]; missed?: readonly MissedBatch[] }

export interface MissedBatch {
  committed: DocChange[]
  batch: BatchRecord
}

/** Local work that a collaborator's delete took, and that is shown here all the same. */
export interface KeptWork {
  batch: BatchRecord
  extended: { id: string; more: DocOp[]; roots: string[]; held: boolean }[]
  made: { id: string; target: string; ops: DocOp[]; roots: string[] }[]
}

/** What this person has on their computer that the session lacks; the session's runtime knows it. */
export interface UnsharedWork {
  versions: ReadonlyMap<string, DocOp[]>
  /** `withParent`: kept only if the delete is of what the object is in, or of a group: that names each of its tracks. */
  objects: readonly { target: string; record: string; withParent?: boolean }[]
}

/** What became of offline work. */
export interface Merged {
  applied: number
  conflicts: Conflict[]
  /** What is in a take lane now, as it lay in time that the other side has deleted. */
  movedToLanes: MovedToLane[]
}

export interface SyncEvents extends Record<string, unknown[]> {
  status: [status: SyncStatus, info: StatusInfo]
  error: [error: SyncError]
  peers: [peers: PeerInfo[]]
  removed: [removed: { clientId: string; name: string; by: string; ban: boolean }]
  key: [key: string]
  synced: [welcome: WelcomeMessage]
  change: [change: SyncChange]
  batch: [batch: BatchMessage, own: boolean]
  /** The session has taken this part of the person's offline work. */
  mergeTaken: [taken: MissedBatch]
  dropped: [dropped: { b: string; dropped: DroppedOp[]; ops: DocOp[] }]
  rejected: [rejected: { b: string; code: RejectCode; message: string; ops: DocOp[] }]
  kept: [kept: KeptWork]
  merged: [merged: Merged]
  idle: []
  direct: [from: string, body: Uint8Array]
}
