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
  bytesPerSecond: 32 * MIB,
  bytesBurst: 256 * MIB,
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

const PICTURES_PER_MINUTE = 30
const PICTURE_BURST = 64
const MAX_PICTURE_BUCKETS = 10_000

/** How many profile pictures each session may still take. */
export class PictureLimits {
  private readonly buckets = new Map<string, TokenBucket>()
  private readonly clock: Clock

  constructor(clock: Clock = systemClock) {
    this.clock = clock
  }

  take(roomId: string): boolean {
    let bucket = this.buckets.get(roomId)
    if (!bucket) {
      if (this.buckets.size >= MAX_PICTURE_BUCKETS) this.buckets.clear()
      bucket = new TokenBucket(PICTURES_PER_MINUTE / 60, PICTURE_BURST, this.clock)
      this.buckets.set(roomId, bucket)
    }
    return bucket.take()
  }
}
