// One data socket and one set of keys as an ordered, authenticated stream of typed records. Each end
// sends at most a window ahead of what the other's owner has taken.
import { messageOf } from '@vantoro/core'
import type { Cancel, Clock } from '@vantoro/core'
import { MAX_REASON_BYTES, PASSAGE_CLOSE, cutReason, socketCode } from './close-codes.ts'
import type { Role, StreamKeys } from './handshake.ts'
import {
  REC,
  RECORD_OVERHEAD,
  RecordOpener,
  RecordSealer,
  checkPayload,
  recordCost,
} from './records.ts'
import type { StreamRecord } from './records.ts'

const STREAM_WINDOW_BYTES = 2 * 1024 * 1024
/** A close is heard even when the window is used up. */
const CLOSE_ALLOWANCE = RECORD_OVERHEAD + 2 + MAX_REASON_BYTES
const CLOSE_WAIT_MS = 5000
const EMPTY = Buffer.alloc(0)

export interface KeepAliveTimes {
  everyMs: number
  deadMs: number
}
export const LIVE_KEEPALIVE: KeepAliveTimes = { everyMs: 20_000, deadMs: 65_000 }

export interface StreamLink {
  /** The bytes that haven't left yet. */
  readonly buffered: number
  send(frame: Buffer): void
  close(code: number, reason: string): void
}

export interface StreamHandlers {
  record(type: number, payload: Buffer): void
  /** `clean` when a sealed close came, or this end asked for it. */
  closed(code: number, reason: string, clean: boolean): void
  /** The other end has taken more of what was sent. */
  credited?(): void
  /** The records that waited for credit have all left. */
  drain?(): void
}

export class SecureStream {
  handlers: StreamHandlers | undefined
  /** The bytes of all frames that opened. */
  received = 0

  private readonly link: StreamLink
  private readonly clock: Clock
  private readonly sealer: RecordSealer
  private readonly opener: RecordOpener
  private readonly window: number
  /** The least credit that is sent at once. */
  private readonly grantStep: number

  private credit: number
  private waiting: StreamRecord[] = []
  private waitingBytes = 0
  /** What the other end may still send. */
  private allowed: number
  /** Consumed, and not yet given back as credit. */
  private ungranted = 0
  private paused = false
  private held: StreamRecord[] = []

  private closing: { run: () => void; cancel: Cancel } | undefined
  private ended = false
  private sentAt = 0
  private heardAt = 0
  private stopKeepAlive: Cancel | undefined

  constructor(
    link: StreamLink,
    keys: StreamKeys,
    role: Role,
    clock: Clock,
    window = STREAM_WINDOW_BYTES,
  ) {
    this.link = link
    this.clock = clock
    this.sealer = new RecordSealer(keys.seal, role)
    this.opener = new RecordOpener(keys.open, role === 'guest' ? 'host' : 'guest')
    this.window = this.credit = this.allowed = window
    this.grantStep = Math.ceil(window / 4)
  }

  /** The bytes that wait for credit or haven't left yet. */
  get buffered(): number {
    return this.waitingBytes + this.link.buffered
  }

  /** Whether any record waits for credit, be it an empty one. */
  get blocked(): boolean {
    return this.waiting.length > 0
  }

  /** False when the stream takes no more records. */
  send(type: number, payload: Uint8Array = EMPTY): boolean {
    checkPayload(payload)
    if (type === REC.CREDIT) throw new Error("credit is the stream's own to send")
    const cost = recordCost(payload)
    if (cost > this.window - this.grantStep)
      throw new Error("a record larger than the stream's window lets go")
    if (this.ended || this.closing) return false
    if (this.blocked || cost > this.credit) {
      this.waiting.push({ type, payload: Buffer.from(payload) })
      this.waitingBytes += payload.length
    } else {
      this.credit -= cost
      this.write(type, payload)
    }
    return true
  }

  /** The owner has taken this many payload bytes. */
  consumed(bytes: number): void {
    if (this.ended || bytes <= 0) return
    this.ungranted += bytes
    if (this.ungranted < this.grantStep) return
    const payload = Buffer.alloc(4)
    payload.writeUInt32BE(this.ungranted)
    this.allowed += this.ungranted
    this.ungranted = 0
    this.write(REC.CREDIT, payload)
  }

  pause(): void {
    this.paused = true
  }

  resume(): void {
    this.paused = false
    while (!this.paused && this.held.length > 0) this.deliver(this.held.shift()!)
  }

  receive(frame: Buffer): void {
    if (this.ended) return
    let record: StreamRecord
    try {
      record = this.opener.open(frame)
    } catch (error) {
      return this.fail(PASSAGE_CLOSE.protocol, messageOf(error))
    }
    const { type, payload } = record
    this.received += frame.length
    this.heardAt = this.clock.monotonic()
    if (type === REC.CREDIT) return this.takeCredit(payload)
    this.allowed -= recordCost(payload)
    if (this.allowed < (type === REC.CLOSE ? -CLOSE_ALLOWANCE : 0))
      return this.fail(PASSAGE_CLOSE.protocol, 'the other end sent beyond its window')
    if (type === REC.CLOSE) {
      const code = payload.length < 2 ? PASSAGE_CLOSE.done : payload.readUInt16BE()
      this.end(code, payload.subarray(2).toString(), true)
    } else if (this.paused) this.held.push(record)
    else this.deliver(record)
  }

  keepAlive({ everyMs, deadMs }: KeepAliveTimes): void {
    if (this.ended || this.stopKeepAlive) return
    this.sentAt = this.heardAt = this.clock.monotonic()
    this.stopKeepAlive = this.clock.every(Math.max(50, Math.min(everyMs, deadMs) / 4), () => {
      const now = this.clock.monotonic()
      if (now - this.heardAt > deadMs) this.fail(PASSAGE_CLOSE.timeout, 'the other end went silent')
      else if (now - this.sentAt >= everyMs && !this.blocked) this.send(REC.PING)
    })
  }

  /** After the records that wait for credit, if it comes soon. */
  close(code: number = PASSAGE_CLOSE.done, reason = ''): void {
    if (this.ended || this.closing) return
    const run = (): void => this.endWithClose(code, reason, true)
    if (this.blocked) this.closing = { run, cancel: this.clock.after(CLOSE_WAIT_MS, run) }
    else run()
  }

  /** For a fault of this end, which the other is told. */
  failClosing(code: number, reason: string): void {
    if (this.closing) this.fail(code, reason)
    else this.endWithClose(code, reason, false)
  }

  fail(code: number, reason: string): void {
    this.end(code, reason, false)
  }

  linkClosed(code: number, reason: string): void {
    this.end(code, reason || 'the connection was cut', false)
  }

  private write(type: number, payload: Uint8Array): void {
    if (this.ended) return
    let frame: Buffer | undefined
    try {
      frame = this.sealer.seal(type, payload)
      this.sentAt = this.clock.monotonic()
      this.link.send(frame)
    } catch (error) {
      const why = messageOf(error)
      this.fail(PASSAGE_CLOSE.protocol, frame ? `the connection failed (${why})` : why)
    }
  }

  private deliver({ type, payload }: StreamRecord): void {
    // The overhead is never the owner's to consume, nor is anything of a ping.
    this.consumed(type === REC.PING ? recordCost(payload) : RECORD_OVERHEAD)
    if (type === REC.PING) return
    try {
      this.handlers?.record(type, payload)
    } catch (error) {
      this.failClosing(PASSAGE_CLOSE.protocol, `a record couldn't be handled (${messageOf(error)})`)
    }
  }

  private takeCredit(payload: Buffer): void {
    const bytes = payload.length === 4 ? payload.readUInt32BE() : 0
    if (bytes < this.grantStep || this.credit + bytes > this.window)
      return this.fail(PASSAGE_CLOSE.protocol, "a credit that isn't one")
    this.credit += bytes
    this.handlers?.credited?.()
    if (!this.blocked) return
    while (this.waiting[0] && recordCost(this.waiting[0].payload) <= this.credit) {
      const next = this.waiting.shift()!
      this.waitingBytes -= next.payload.length
      this.credit -= recordCost(next.payload)
      this.write(next.type, next.payload)
    }
    if (this.blocked) return
    if (this.closing) return this.closing.run()
    try {
      this.handlers?.drain?.()
    } catch (error) {
      this.failClosing(PASSAGE_CLOSE.protocol, messageOf(error))
    }
  }

  private endWithClose(code: number, reason: string, clean: boolean): void {
    this.write(
      REC.CLOSE,
      Buffer.concat([Buffer.of(code >> 8, code & 0xff), Buffer.from(cutReason(reason))]),
    )
    this.end(code, reason, clean)
  }

  private end(code: number, reason: string, clean: boolean): void {
    if (this.ended) return
    const { handlers } = this
    this.ended = true
    this.handlers = undefined
    this.waiting = []
    this.waitingBytes = 0
    this.held = []
    this.closing?.cancel()
    this.stopKeepAlive?.()
    this.link.close(socketCode(code), cutReason(reason))
    try {
      handlers?.closed(code, reason, clean)
    } catch {
      // The stream is over, and nobody is left to tell.
    }
  }
}
