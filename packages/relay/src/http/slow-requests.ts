// Deadlines for request bodies. The server's idle timeout never fires for a client that sends a byte
// every few seconds: without these, such clients would hold sockets and reserved disk space forever.
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { clientAddress } from './requests.ts'

/** For every body but a file's. */
const BODY_MS = 30_000
/** An upload must bring this many bytes within each window. */
const UPLOAD_MIN_BYTES = 64 * 1024
const UPLOAD_WINDOW_MS = 120_000
// Closing at once would reset the connection under a client that still sends, and lose the response.
// No shorter than the keep-alive timeout that responses announce, during which clients reuse it.
const LINGER_MS = 5000
const WARNING_MS = 10_000

export interface SlowRequestsDeps {
  clock: Clock
  log: Logger
  trustProxy: boolean
}

export class SlowRequests {
  private readonly deps: SlowRequestsDeps
  /** When each body must have arrived, on the monotonic clock. */
  private readonly due = new WeakMap<IncomingMessage, number>()
  /** Each connection's newest request or upgrade. */
  private readonly latest = new WeakMap<Duplex, IncomingMessage>()
  private readonly lingering = new Map<Duplex, Cancel>()
  private warnedAt = -Infinity

  constructor(deps: SlowRequestsDeps) {
    this.deps = deps
  }

  /** Its timers end with the server's connections. */
  watch(server: Server): void {
    server.prependListener('upgrade', (request) => this.begin(request))
    server.prependListener('request', (request, response) => {
      this.begin(request)
      this.limitBody(request, response)
      response.once('finish', () => {
        if (response.statusCode >= 400 || !request.complete) this.closeSoon(request)
      })
    })
  }

  /** The body of a file upload, which may take any time while it keeps up the minimum rate. */
  uploadBody(request: IncomingMessage): AsyncIterable<Buffer> {
    this.allow(request, UPLOAD_WINDOW_MS)
    return this.counted(request)
  }

  private async *counted(request: IncomingMessage): AsyncIterable<Buffer> {
    let bytes = 0
    // A refusal still has to go out on this socket, which leaving the body would destroy.
    for await (const chunk of request.iterator({ destroyOnReturn: false })) {
      bytes += (chunk as Buffer).length
      if (bytes >= UPLOAD_MIN_BYTES) {
        bytes = 0
        this.allow(request, UPLOAD_WINDOW_MS)
      }
      yield chunk as Buffer
    }
  }

  private allow(request: IncomingMessage, ms: number): void {
    this.due.set(request, this.deps.clock.monotonic() + ms)
  }

  private begin(request: IncomingMessage): void {
    this.latest.set(request.socket, request)
    this.lingering.get(request.socket)?.()
  }

  private limitBody(request: IncomingMessage, response: ServerResponse): void {
    const { clock } = this.deps
    const { headers } = request
    if (!('content-length' in headers) && !('transfer-encoding' in headers)) return
    const check = (): void => {
      if (request.complete) return
      const left = this.due.get(request)! - clock.monotonic()
      if (left > 0) cancel = clock.after(left, check)
      else this.cut(request)
    }
    this.allow(request, BODY_MS)
    let cancel = clock.after(BODY_MS, check)
    // A pipelined response that never gets its turn emits no "close"; its request does.
    request.once('close', () => cancel())
    response.once('close', () => cancel())
  }

  /** Closes the connection unless the client goes on to another request. */
  private closeSoon(request: IncomingMessage): void {
    const { socket } = request
    if (socket.destroyed || this.latest.get(socket) !== request) return
    const cancel = this.deps.clock.after(LINGER_MS, () => this.cut(request))
    const end = (): void => {
      cancel()
      socket.off('close', end)
      this.lingering.delete(socket)
    }
    socket.once('close', end)
    this.lingering.set(socket, end)
  }

  private cut(request: IncomingMessage): void {
    const { clock, log, trustProxy } = this.deps
    const now = clock.monotonic()
    if (!request.complete && now - this.warnedAt >= WARNING_MS) {
      this.warnedAt = now
      log.warn('closing a connection whose request arrives too slowly', {
        remote: clientAddress(request, trustProxy),
        method: request.method,
        path: request.url?.split('?', 1)[0],
      })
    }
    request.socket.destroy()
  }
}
