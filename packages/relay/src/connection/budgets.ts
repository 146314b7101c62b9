// Rate limits for one peer, checked before its messages are parsed.
import { type Clock, TokenBucket } from '@vantoro/core'
import type { ConnectionLimits } from '../rate-limits.ts'

export class Budgets {
  private readonly messages: TokenBucket
  private readonly bytes: TokenBucket
  private readonly ops: TokenBucket
  private readonly requests: TokenBucket
  private readonly directs: TokenBucket
  private readonly directBytes: TokenBucket

  constructor(limits: ConnectionLimits, clock: Clock) {
    this.messages = new TokenBucket(limits.messagesPerSecond, limits.messageBurst, clock)
    this.bytes = new TokenBucket(limits.bytesPerSecond, limits.bytesBurst, clock)
    this.ops = new TokenBucket(limits.opsPerSecond, limits.opsBurst, clock)
    this.requests = new TokenBucket(limits.requestsPerSecond, limits.requestBurst, clock)
    this.directs = new TokenBucket(limits.directPerSecond, limits.directBurst, clock)
    this.directBytes = new TokenBucket(limits.directBytesPerSecond, limits.directBytesBurst, clock)
  }

  takeText(text: string): boolean {
    return this.messages.take() && this.bytes.take(text.length)
  }

  takeOps(count: number): boolean {
    return this.ops.take(count)
  }

  takeRequest(): boolean {
    return this.requests.take()
  }

  takeDirect(frame: Uint8Array): boolean {
    return this.directs.take() && this.directBytes.take(frame.length)
  }
}
