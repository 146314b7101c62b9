// Rate limits for each peer, so that a flood affects only its sender.
import { type Clock, TokenBucket, systemClock } from '@vantoro/core'

export interface ConnectionLimits {
  helloTimeoutMs: number
  maxHelloBytes: number
  /** A viewer only says where they are and what they hear. */
  maxViewerBytes: number
  /** Unsent data beyond which a peer is cut off. */
  maxBufferedBytes: number
  messagesPerSecond: number
  messageBurst: number
  opsPerSecond: number
  opsBurst: number
  bytesPerSecond: number
  bytesBurst: number
  /** Of the host: each writes to the disk, and new links are sent to everyone. */
  requestsPerSecond: number
  requestBurst: number
  directPerSecond: number
  directBurst: number
  directBytesPerSecond: number
  directBytesBurst: number
  /** Unsent data beyond which a peer gets no direct frames. */
  maxDirectBufferedBytes: number
}

const KIB = 1024
const MIB = 1024 * KIB

export const DEFAULT_CONNECTION_LIMITS: Readonly<ConnectionLimits> = {
  helloTimeoutMs: 10_000,
  maxHelloBytes: 64 * KIB,
  maxViewerBytes: 64 * KIB,
  maxBufferedBytes: 64 * MIB,
  messagesPerSecond: 400,
  messageBurst: 4000,
  opsPerSecond: 50_000,
  opsBurst: 400_000,
  // A Set with 200,000 notes is sent at once, and then no more than keeps the relay free for others.
  bytesPerSecond: 4 * MIB,
  bytesBurst: 64 * MIB,
  requestsPerSecond: 1,
  requestBurst: 60,
  directPerSecond: 1000,
  directBurst: 2000,
  directBytesPerSecond: 16 * MIB,
  directBytesBurst: 64 * MIB,
  maxDirectBufferedBytes: 16 * MIB,
}

/**
 * Somebody who only watches has little to say, but might hold many connections. What an app that
 * watches a large Set says of it takes half of the longest message, up to ten times a second.
 */
export const VIEWER_LIMITS = {
  messagesPerSecond: 12,
  messageBurst: 120,
  bytesPerSecond: 512 * KIB,
  bytesBurst: 2 * MIB,
  directPerSecond: 2,
  directBurst: 20,
  directBytesPerSecond: 2 * KIB,
  directBytesBurst: 16 * KIB,
} satisfies Partial<ConnectionLimits>

const MAX_BUCKETS = 10_000

/** A budget of requests for each session or address. */
export class KeyedLimits {
  private readonly buckets = new Map<string, TokenBucket>()
  private readonly limits: { perHour: number; burst: number }
  private readonly clock: Clock

  constructor(limits: KeyedLimits['limits'], clock: Clock = systemClock) {
    this.limits = limits
    this.clock = clock
  }

  take(key: string): boolean {
    let bucket = this.buckets.get(key)
    if (!bucket) {
      if (this.buckets.size >= MAX_BUCKETS) this.buckets.clear()
      const { perHour, burst } = this.limits
      bucket = new TokenBucket(perHour / 3600, burst, this.clock)
      this.buckets.set(key, bucket)
    }
    return bucket.take()
  }
}

/** The profile pictures that each session may still take. */
export const PICTURES = { perHour: 1800, burst: 64 }
/** The sessions that each address may still make: sessions stay for ever, and a school has one address. */
export const NEW_SESSIONS = { perHour: 30, burst: 200 }
/** Of each line that anybody's requests may bring into the log. */
export const LOG_LINES = { perHour: 60, burst: 1 }
