// Joins a guest's sync stream to a WebSocket of the host's own relay, for this one session. The relay
// checks the key in the hello as for anyone.
import type { Logger } from '@vantoro/core'
import type { WebSocket } from 'ws'
import { PASSAGE_CLOSE, socketCode } from '../wire/close-codes.ts'
import { connectSocket } from '../wire/data-socket.ts'
import type { PassageComputer } from '../wire/data-socket.ts'
import { MessageAssembler, NO_ACCESS, UNAUTHORIZED, sendMessage } from '../wire/messages.ts'
import { objectIn } from '../wire/records.ts'
import { LIVE_KEEPALIVE } from '../wire/secure-stream.ts'
import type { SecureStream, StreamHandlers } from '../wire/secure-stream.ts'

const FIRST_MESSAGE_BYTES = 64 * 1024
const MAX_GUEST_MESSAGE = 16 * 1024 * 1024
const SLOW_GUEST_BYTES = 64 * 1024 * 1024

/** The session that guests are passed on to. */
export interface ProxyTarget {
  relayUrl: string
  room: string
  logger: Logger
  computer: PassageComputer
}

export class SyncProxy implements StreamHandlers {
  private readonly stream: SecureStream
  private readonly target: ProxyTarget
  private readonly assembler = new MessageAssembler(FIRST_MESSAGE_BYTES)
  private loopback: WebSocket | undefined
  /** Until the loopback has opened. */
  private waiting: (string | Buffer)[] | undefined = []
  /** The bytes sent to the guest after the first message, which holds the whole Set. */
  private sentSinceWelcome: number | undefined
  /** How the stream ends once the loopback has closed. */
  private ending: [code: number, reason: string] | undefined
  private over = false

  constructor(stream: SecureStream, target: ProxyTarget) {
    this.stream = stream
    this.target = target
    stream.keepAlive(LIVE_KEEPALIVE)
  }

  /** Until the guest has said hello. */
  get isIdle(): boolean {
    return !this.loopback
  }

  record(type: number, payload: Buffer): void {
    if (this.over || this.ending) return
    const message = this.assembler.take(this.stream, type, payload)
    if (message === undefined || (!this.loopback && !this.greet(message))) return
    if (this.waiting) this.waiting.push(message)
    else this.loopback?.send(message)
  }

  closed(code: number): void {
    this.end(code, 'the guest left', socketCode(code))
  }

  close(): void {
    this.end(PASSAGE_CLOSE.hostLeft, 'the host left')
  }

  /** Takes no more from the guest, but passes on what the relay has sent it so far. */
  finish(code: number, reason: string): void {
    if (this.waiting) return this.end(code, reason)
    this.ending = [code, reason]
    this.loopback?.close(PASSAGE_CLOSE.done, 'closed')
  }

  private greet(message: string | Buffer): boolean {
    const { room, logger } = this.target
    const hello = typeof message === 'string' ? objectIn(message) : {}
    if (hello.t !== 'hello') {
      logger.warn("a guest's live connection began with something else than a hello: refused")
      this.end(PASSAGE_CLOSE.protocol, 'say hello first')
    } else if (hello.room !== room) {
      logger.warn("a guest's live connection asked for another session: refused")
      sendMessage(this.stream, UNAUTHORIZED)
      this.end(PASSAGE_CLOSE.badKey, NO_ACCESS)
    } else this.connect()
    return !this.over
  }

  private connect(): void {
    const { relayUrl, room, computer } = this.target
    this.assembler.max = MAX_GUEST_MESSAGE
    // No limit: a whole Set arrives as one message, from this app's own relay.
    const loopback = connectSocket(`${relayUrl}/ws?room=${encodeURIComponent(room)}`, computer, {
      maxPayload: 0,
    })
    this.loopback = loopback
    loopback.on('open', () => {
      for (const message of this.waiting ?? []) loopback.send(message)
      this.waiting = undefined
    })
    loopback.on('message', (data: Buffer, isBinary) => this.toGuest(data, isBinary))
    loopback.on('close', (code, reason) => {
      if (this.ending) this.end(...this.ending)
      else this.end(socketCode(code, PASSAGE_CLOSE.relayFailed), reason.toString())
    })
  }

  private toGuest(data: Buffer, isBinary: boolean): void {
    if (this.over) return
    sendMessage(this.stream, isBinary ? data : data.toString())
    this.sentSinceWelcome =
      this.sentSinceWelcome === undefined ? 0 : this.sentSinceWelcome + data.length
    // One large message alone says nothing of the guest's speed.
    const buffered = Math.min(this.stream.buffered, this.sentSinceWelcome)
    if (buffered <= Math.max(SLOW_GUEST_BYTES, 1.1 * data.length)) return
    this.target.logger.warn("a guest's live connection was too slow: closed")
    this.end(PASSAGE_CLOSE.tooSlow, 'too slow')
  }

  private end(code: number, reason: string, loopbackCode: number = PASSAGE_CLOSE.done): void {
    if (this.over) return
    this.over = true
    this.loopback?.close(loopbackCode, code === PASSAGE_CLOSE.hostLeft ? 'closed' : reason)
    this.stream.close(code, reason)
  }
}
