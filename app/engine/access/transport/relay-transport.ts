// What the relay client needs of a transport. It runs straight to the relay's address, or sealed
// through another relay when the session is hosted privately.
import type { Readable } from 'node:stream'
import type { ClientSocket } from '@vantoro/core'
import type { PrivateStreamError } from '../passage/index.ts'

export interface FetchHooks {
  /** The whole exchange ends after this long. */
  timeoutMs?: number
  /** The session key to open a sealed connection with. */
  key?: string
  /** Called once, when the request really starts. */
  started?: () => void
}

export interface UploadRequest {
  /** PUT unless given. */
  method?: string
  headers: Readonly<Record<string, string>>
  /** In bytes. */
  size: number
  /** None for an empty upload. It is destroyed in any case. */
  body?: Readable | undefined
  /** The upload fails when no bytes move for this long. */
  stallMs: number
  signal?: AbortSignal | undefined
  progress?: ((sent: number) => void) | undefined
}

export interface UploadAnswer {
  status: number
  text: string
}

export interface RelayTransport {
  readonly private: boolean
  /** Of a private transport: why the session's live connection last failed. */
  readonly liveFailure?: PrivateStreamError | null
  /** Fails when the relay can't be reached; any status is an answer. */
  fetch(url: string, request?: RequestInit, hooks?: FetchHooks): Promise<Response>
  upload(url: string, request: UploadRequest): Promise<UploadAnswer>
  socket(url: string, key?: string): ClientSocket
}
