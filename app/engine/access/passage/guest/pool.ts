// A bounded set of request streams. They are used again for a while, which saves a handshake for each
// request.
import type { Cancel } from '@vantoro/core'
import type { GuestContext } from './open-stream.ts'
import { RequestStream } from './request-stream.ts'

/** Both well below the time after which the host ends a silent stream. */
const REUSE_MS = 45_000
const IDLE_MS = 60_000
const SWEEP_MS = 15_000

export class Pool {
  private readonly guest: GuestContext
  private readonly size: number
  /** The most recently freed one last. */
  private idle: RequestStream[] = []
  /** Also those that are being opened. */
  private readonly busy = new Set<RequestStream>()
  private readonly waiting = new Set<() => void>()
  private stopSweep: Cancel | undefined

  constructor(guest: GuestContext, size: number) {
    this.guest = guest
    this.size = size
  }

  /** The stream is the caller's for one request. `key` serves if a new one is opened. */
  acquire(signal: AbortSignal | undefined, key: string | null): Promise<RequestStream> {
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted()
      const onAbort = (): void => {
        this.waiting.delete(serve)
        reject(signal?.reason)
      }
      const serve = (): void => {
        const stream = this.takeIdle() ?? this.open(key)
        this.busy.add(stream)
        void stream.opened
          .then(() => (signal?.aborted ? stream.free() : resolve(stream)), reject)
          .finally(() => signal?.removeEventListener('abort', onAbort))
      }
      signal?.addEventListener('abort', onAbort)
      this.waiting.add(serve)
      this.serveWaiting()
    })
  }

  /** Ends the streams that exist now. */
  close(): void {
    for (const stream of [...this.idle, ...this.busy]) stream.close()
  }

  private serveWaiting(): void {
    for (const serve of this.waiting) {
      if (this.busy.size >= this.size) return
      this.waiting.delete(serve)
      serve()
    }
  }

  private takeIdle(): RequestStream | undefined {
    this.closeOlderThan(REUSE_MS)
    return this.idle.pop()
  }

  private open(key: string | null): RequestStream {
    const stream: RequestStream = new RequestStream(this.guest, key, () => this.freed(stream))
    return stream
  }

  private freed(stream: RequestStream): void {
    const wasBusy = this.busy.delete(stream)
    this.idle = this.idle.filter((other) => other !== stream)
    if (!stream.dead) this.idle.push(stream)
    if (wasBusy) this.serveWaiting()
    if (this.idle.length > 0) {
      this.stopSweep ??= this.guest.computer.clock.every(
        SWEEP_MS,
        () => this.closeOlderThan(IDLE_MS),
        true,
      )
    } else {
      this.stopSweep?.()
      this.stopSweep = undefined
    }
  }

  private closeOlderThan(ms: number): void {
    const now = this.guest.computer.clock.monotonic()
    for (const stream of this.idle) if (now - stream.usedAt > ms) stream.close()
  }
}
