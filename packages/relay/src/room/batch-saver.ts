// Saves a session's batches. While that fails, as on a full disk, the peers keep what they do and are told why.
import type { BatchRecord, RejectMessage } from '@vantoro/core'
import { errorText } from '../logger.ts'
import { isDiskFull } from '../store/index.ts'
import type { RoomContext } from './room-context.ts'
import { type RoomPeer, encode } from './room-peer.ts'

const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 30_000
const DISK_FULL =
  "The session server's disk is full. What you do is kept in your Live, and shared once there is room."
const NOT_SAVED =
  "The session server can't save changes at the moment. What you do is kept in your Live, and shared once it can."

export class BatchSaver {
  private readonly context: RoomContext
  /** While saving fails: why, and when the next batch is tried. */
  private failure: { why: string; until: number; pauseMs: number } | null = null
  /** By client id: what each was told last. */
  private readonly told = new Map<string, string>()

  constructor(context: RoomContext) {
    this.context = context
  }

  get isFailing(): boolean {
    return this.failure !== null
  }

  /** For a batch that its sender has to send again later. */
  refusal(peer: RoomPeer, b: string, bytes: number): RejectMessage | null {
    const { clock, hasDiskFor } = this.context.opts
    if (this.failure && clock.monotonic() < this.failure.until) {
      return this.later(peer, b, this.failure.why)
    }
    return hasDiskFor(bytes) ? null : this.later(peer, b, DISK_FULL)
  }

  /** The refusal when it can't be saved. */
  save(peer: RoomPeer, record: BatchRecord): RejectMessage | null {
    const { id, log, opts, store } = this.context
    try {
      store.appendBatch(id, record)
    } catch (error) {
      if (!this.failure) {
        log.error('saving a batch failed; trying again', { error: errorText(error) })
      }
      const why = isDiskFull(error) ? DISK_FULL : NOT_SAVED
      const { pauseMs = FIRST_PAUSE_MS } = this.failure ?? {}
      const until = opts.clock.monotonic() + pauseMs
      this.failure = { why, until, pauseMs: Math.min(2 * pauseMs, LONGEST_PAUSE_MS) }
      return this.later(peer, record.b, why)
    }
    if (this.failure) log.info('batches are saved again')
    this.failure = null
    this.told.delete(peer.clientId)
    return null
  }

  private later(peer: RoomPeer, b: string, message: string): RejectMessage {
    if (this.told.get(peer.clientId) !== message) {
      peer.send(encode({ t: 'error', code: 'internal', message, fatal: false }))
    }
    this.told.set(peer.clientId, message)
    return { t: 'reject', b, code: 'rate_limited', message }
  }
}
