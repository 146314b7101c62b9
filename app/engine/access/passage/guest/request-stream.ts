// A sealed stream that carries HTTP exchanges to the host, one at a time.
import type { Cancel, Clock } from '@vantoro/core'
import { endedOf, networkFailure } from '../private-stream-error.ts'
import type { PrivateStreamError } from '../private-stream-error.ts'
import { PASSAGE_CLOSE } from '../wire/close-codes.ts'
import { parseResponseHead } from '../wire/http-heads.ts'
import type { RequestHead } from '../wire/http-heads.ts'
import { REC, jsonPayload, recordPieces } from '../wire/records.ts'
import { LIVE_KEEPALIVE } from '../wire/secure-stream.ts'
import type { SecureStream } from '../wire/secure-stream.ts'
import { IncomingAnswer } from './incoming-answer.ts'
import { openStream } from './open-stream.ts'
import type { GuestContext } from './open-stream.ts'

const QUIET_MS = 120_000
/** After an abort, the longest wait for the end of the answer. */
const DRAIN_MS = 10_000

export interface OutgoingRequest {
  head: RequestHead
  body: Iterable<Uint8Array> | AsyncIterable<Uint8Array>
  signal: AbortSignal | undefined
  /** After each block of the body, with the bytes so far. */
  onSent?: (bytes: number) => void
  /** The host has taken more of the body, which on a slow line is long after it was sent. */
  onTaken?: () => void
}

interface Exchange {
  answer: IncomingAnswer
  sending: boolean
  answering: boolean
  aborted: boolean
  onTaken: (() => void) | undefined
  /** Its timers and listeners. */
  cleanUp: Cancel[]
}

const lost = (reason: string): PrivateStreamError => endedOf(PASSAGE_CLOSE.cut, reason, false)

export class RequestStream {
  readonly opened: Promise<void>
  dead = false
  /** When it was last freed, on the monotonic clock. */
  usedAt = 0
  /** Whether any record of the latest request's answer has come. */
  heardAnswer = false

  private readonly clock: Clock
  private readonly onFree: () => void
  private readonly giveUp: () => void
  private stream!: SecureStream
  private exchange: Exchange | undefined
  private activeAt = 0
  private stopQuiet: Cancel | undefined
  private wakeSender: (() => void) | undefined

  /** `onFree` is called when an exchange is over, and when the stream has died or failed to open. */
  constructor(guest: GuestContext, key: string | null, onFree: () => void) {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    this.opened = promise
    this.clock = guest.computer.clock
    this.onFree = onFree
    this.giveUp = openStream(guest, 'http', key, {
      opened: (stream) => {
        this.stream = stream
        // A slow download sends credit so rarely that the host would take it for silence.
        stream.keepAlive({ ...LIVE_KEEPALIVE, deadMs: Infinity })
        resolve()
      },
      failed: (error) => {
        this.die(error)
        reject(networkFailure(error))
      },
      record: (type, payload) => this.record(type, payload),
      credited: () => {
        this.activeAt = this.clock.monotonic()
        this.exchange?.onTaken?.()
      },
      drain: () => this.wakeSender?.(),
      closed: (code, reason, clean) => this.die(endedOf(code, reason, clean)),
    })
  }

  /** Settles at the answer's head. */
  async request(request: OutgoingRequest): Promise<Response> {
    const { head, signal, onTaken } = request
    this.heardAnswer = false
    if (this.dead) throw networkFailure(lost('the stream had ended'))
    if (signal?.aborted) {
      this.free()
      throw signal.reason
    }
    const answer = new IncomingAnswer(head.m, {
      consumed: (bytes) => {
        this.activeAt = this.clock.monotonic()
        this.stream.consumed(bytes)
      },
      cancelled: (reason) => this.abort(exchange, reason),
    })
    const onAbort = (): void => this.abort(exchange, signal?.reason)
    const cleanUp = [() => signal?.removeEventListener('abort', onAbort)]
    const exchange: Exchange = {
      answer,
      sending: true,
      answering: true,
      aborted: false,
      onTaken,
      cleanUp,
    }
    this.exchange = exchange
    signal?.addEventListener('abort', onAbort)
    this.activeAt = this.clock.monotonic()
    this.watchQuiet()
    void this.send(exchange, request)
    return answer.response
  }

  /** Back to its pool. */
  free(): void {
    for (const cancel of this.exchange?.cleanUp ?? []) cancel()
    this.exchange = undefined
    this.stopQuiet?.()
    this.usedAt = this.clock.monotonic()
    this.onFree()
  }

  close(): void {
    this.giveUp()
    this.end(PASSAGE_CLOSE.done, 'done')
  }

  private async send(exchange: Exchange, { head, body, onSent }: OutgoingRequest): Promise<void> {
    const wanted = (): boolean => !this.dead && !exchange.aborted && exchange.answering
    try {
      this.stream.send(REC.HEAD, jsonPayload(head))
    } catch (error) {
      exchange.answer.fail(error)
      return this.free()
    }
    try {
      let sent = 0
      for await (const block of body) {
        for (const piece of recordPieces(block)) {
          if (!wanted()) break
          this.stream.send(REC.BODY, piece)
          this.activeAt = this.clock.monotonic()
          // A record that has to wait is copied: reading further ahead would only copy them all.
          if (this.stream.blocked) await new Promise<void>((wake) => (this.wakeSender = wake))
        }
        if (!wanted()) break
        onSent?.((sent += block.length))
      }
    } catch (error) {
      if (!exchange.answer.begun) exchange.answer.fail(error)
    }
    if (!exchange.aborted) this.stream.send(REC.END)
    exchange.sending = false
    this.freeIfOver(exchange)
  }

  private record(type: number, payload: Buffer): void {
    const { exchange } = this
    if (!exchange?.answering) return this.end(PASSAGE_CLOSE.protocol, 'an answer to nothing')
    const { answer } = exchange
    this.heardAnswer = true
    this.activeAt = this.clock.monotonic()
    if (type === REC.BODY) return answer.add(payload)
    this.stream.consumed(payload.length)
    if (type === REC.HEAD) {
      const head = answer.begun ? null : parseResponseHead(payload)
      if (!head)
        this.end(
          PASSAGE_CLOSE.protocol,
          'an answer of the wrong shape',
          "the host's answer wasn't one",
        )
      else answer.head(head)
      // A response that has failed already has no reader.
      if (exchange.aborted) answer.fail(undefined)
    } else if (type === REC.END) {
      exchange.answering = false
      answer.end(payload)
      this.wakeSender?.()
      this.freeIfOver(exchange)
    } else this.end(PASSAGE_CLOSE.protocol, 'not an answer')
  }

  private abort(exchange: Exchange, reason: unknown): void {
    if (exchange !== this.exchange || exchange.aborted) return
    exchange.aborted = true
    exchange.answer.fail(reason ?? new DOMException('This operation was aborted', 'AbortError'))
    // Also when the answer is over: the host still waits for the rest of the request.
    this.stream.send(REC.ABORT)
    exchange.cleanUp.push(this.clock.after(DRAIN_MS, () => this.close()))
    this.wakeSender?.()
  }

  /** One timer that looks at the last activity is cheaper than a new one for each record. */
  private watchQuiet(): void {
    const left = this.activeAt + QUIET_MS - this.clock.monotonic()
    if (left > 0) this.stopQuiet = this.clock.after(left, () => this.watchQuiet())
    else
      this.end(
        PASSAGE_CLOSE.timeout,
        'nothing came or went',
        'nothing came or went for two minutes',
      )
  }

  private freeIfOver(exchange: Exchange): void {
    if (exchange === this.exchange && !exchange.sending && !exchange.answering) this.free()
  }

  private end(code: number, reason: string, why = reason): void {
    if (!this.stream) return
    this.die(lost(why))
    this.stream.close(code, reason)
  }

  private die(error: PrivateStreamError): void {
    if (this.dead) return
    this.dead = true
    this.exchange?.answer.fail(networkFailure(error))
    this.wakeSender?.()
    this.free()
  }
}
