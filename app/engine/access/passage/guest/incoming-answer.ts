// The host's response to one request, as a `Response`. Its body is pulled: credit goes back as the
// reader takes pieces, so at most one window of it waits here.
import { networkFailure } from '../private-stream-error.ts'
import { lengthIn } from '../wire/http-heads.ts'
import type { ResponseHead } from '../wire/http-heads.ts'
import { objectIn } from '../wire/records.ts'

const WITHOUT_BODY = new Set([204, 205, 304])

interface AnswerHooks {
  /** These body bytes have left the queue. */
  consumed(bytes: number): void
  cancelled(reason: unknown): void
}

export class IncomingAnswer {
  private readonly result = Promise.withResolvers<Response>()
  readonly response = this.result.promise
  /** Whether its head has come. */
  begun = false

  private readonly method: string
  private readonly hooks: AnswerHooks
  /** While there is a body to fill. */
  private body: ReadableStreamDefaultController<Uint8Array> | undefined
  private queue: Buffer[] = []
  private readerWaits = false
  private declared = 0
  private received = 0

  constructor(method: string, hooks: AnswerHooks) {
    this.method = method
    this.hooks = hooks
  }

  head({ s: status, h: headers }: ResponseHead): void {
    this.begun = true
    this.declared = lengthIn(headers['content-length']) ?? 0
    const body = this.method === 'HEAD' || WITHOUT_BODY.has(status) ? null : this.newBody()
    this.result.resolve(new Response(body, { status, headers }))
  }

  add(piece: Buffer): void {
    if (!this.body) return this.hooks.consumed(piece.length)
    this.received += piece.length
    this.queue.push(piece)
    if (this.readerWaits) this.handOver()
  }

  end(trailer: Buffer): void {
    const error = errorIn(trailer)
    if (!this.begun)
      return this.fail(networkFailure(new Error(error ?? 'the answer ended before it began')))
    const why =
      error ??
      (this.received < this.declared ? `${this.received} of ${this.declared} bytes` : undefined)
    if (why !== undefined) return this.fail(new TypeError(`the answer broke off (${why})`))
    // The stream serves the next request now, whose window a reader that is slow here must not hold.
    while (this.queue.length > 0) this.handOver()
    this.body?.close()
    this.body = undefined
  }

  /** Fails the response, or the reading of its body; what comes later is dropped. */
  fail(error: unknown): void {
    this.result.reject(error)
    this.body?.error(error)
    this.body = undefined
    for (const piece of this.queue.splice(0)) this.hooks.consumed(piece.length)
  }

  private newBody(): ReadableStream<Uint8Array> {
    return new ReadableStream<Uint8Array>(
      {
        start: (controller) => void (this.body = controller),
        pull: () => this.handOver(),
        cancel: (reason) => this.hooks.cancelled(reason),
      },
      { highWaterMark: 0 },
    )
  }

  private handOver(): void {
    const piece = this.queue.shift()
    this.readerWaits = !piece
    if (!piece) return
    this.body?.enqueue(piece)
    this.hooks.consumed(piece.length)
  }
}

function errorIn(trailer: Buffer): string | undefined {
  if (trailer.length === 0) return undefined
  const { error } = objectIn(trailer)
  return typeof error === 'string' ? error : 'the answer broke off'
}
