// Stands in for a WebSocket under the sync client, so that the sync protocol runs unchanged through a
// sealed stream. It serves one connection.
import type { ClientSocket } from '@vantoro/core'
import { endedOf } from '../private-stream-error.ts'
import type { PrivateStreamError } from '../private-stream-error.ts'
import { PASSAGE_CLOSE } from '../wire/close-codes.ts'
import { MessageAssembler, UNAUTHORIZED, sendMessage } from '../wire/messages.ts'
import { LIVE_KEEPALIVE } from '../wire/secure-stream.ts'
import type { SecureStream } from '../wire/secure-stream.ts'
import { openStream } from './open-stream.ts'
import type { GuestContext } from './open-stream.ts'

const MAX_MESSAGE_BYTES = 512 * 1024 * 1024
/**
 * The order counts: close takes every state from CLOSING up as one where nothing is left to do.
 */
const [CONNECTING, OPEN, CLOSING, CLOSED] = [0, 1, 2, 3]

/**
 * The state only moves forward and may skip a step: a connection that fails goes from CONNECTING
 * straight to CLOSED. The callbacks of openStream check it, so an opening or a failure that is
 * reported after close was called changes nothing.
 */
export class PrivateSocket implements ClientSocket {
  readyState = CONNECTING
  binaryType = 'arraybuffer'
  onopen: ClientSocket['onopen'] = null
  onmessage: ClientSocket['onmessage'] = null
  onclose: ClientSocket['onclose'] = null
  onerror: ClientSocket['onerror'] = null

  private readonly assembler = new MessageAssembler(MAX_MESSAGE_BYTES)
  private readonly told: (failure: PrivateStreamError | null) => void
  private readonly giveUp: () => void
  private stream: SecureStream | undefined

  /** `told` hears what prevented or ended the connection, and null when it opens. */
  constructor(
    guest: GuestContext,
    key: string | null,
    told: (failure: PrivateStreamError | null) => void,
  ) {
    this.told = told
    this.giveUp = openStream(guest, 'sync', key, {
      opened: (stream) => this.opened(stream),
      failed: (error) => this.failed(error),
      record: (type, payload) => this.record(type, payload),
      closed: (code, reason, clean) => this.ended(code, reason, clean),
    })
  }

  get bufferedAmount(): number {
    return this.stream?.buffered ?? 0
  }

  /** So that a large message on a slow connection isn't taken for silence, in either direction. */
  get bytesReceived(): number {
    return this.stream?.received ?? 0
  }

  send(data: string | Uint8Array): void {
    if (!this.stream || this.readyState !== OPEN) throw new Error("the connection isn't open")
    sendMessage(this.stream, data)
  }

  /**
   * With a stream, CLOSED and onclose wait until the stream reports its end to ended. Without one,
   * the attempt is given up and finish runs right here. A second call does nothing.
   */
  close(code: number = PASSAGE_CLOSE.done, reason = ''): void {
    if (this.readyState >= CLOSING) return
    this.readyState = CLOSING
    if (this.stream) return this.stream.close(code, reason)
    this.giveUp()
    this.finish(code, reason)
  }

  private opened(stream: SecureStream): void {
    if (this.readyState !== CONNECTING) return
    this.stream = stream
    stream.keepAlive(LIVE_KEEPALIVE)
    // Set before the callbacks run, because send throws in every other state and onopen may want
    // to send at once.
    this.readyState = OPEN
    this.told(null)
    this.onopen?.({} as never)
  }

  private failed(error: PrivateStreamError): void {
    if (this.readyState !== CONNECTING) return
    this.told(error)
    this.finish(PASSAGE_CLOSE.cut, error.message)
  }

  private record(type: number, payload: Buffer): void {
    const message = this.assembler.take(this.stream!, type, payload)
    if (message === undefined || this.readyState !== OPEN) return
    // A Node Buffer can be a window into a larger shared ArrayBuffer. Copying its bytes into a new
    // array gives a buffer that holds this message and nothing else.
    this.onmessage?.({
      data: typeof message === 'string' ? message : new Uint8Array(message).buffer,
    })
  }

  /**
   * An unclean end reaches onclose as a cut, whatever its code was. UNAUTHORIZED has to go out
   * before finish, since messages are for an open socket only.
   */
  private ended(code: number, reason: string, clean: boolean): void {
    const failure = endedOf(code, reason, clean)
    if (!clean || failure.sealed) this.told(failure)
    // The sync client then stops as it does for any relay that refuses its key.
    if (failure.sealed && this.readyState === OPEN) this.onmessage?.({ data: UNAUTHORIZED })
    this.finish(clean ? code : PASSAGE_CLOSE.cut, reason)
  }

  /**
   * Runs once: the first code and reason win. The state changes immediately but onclose follows in
   * a microtask, so code that has just called close or the constructor finishes first and can
   * still set its handler.
   */
  private finish(code: number, reason: string): void {
    if (this.readyState === CLOSED) return
    this.readyState = CLOSED
    queueMicrotask(() => this.onclose?.({ code, reason }))
  }
}
