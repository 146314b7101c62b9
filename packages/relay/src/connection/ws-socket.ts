// A peer's socket on the relay, with efficient writes. Messages sent in one turn of the event loop are
// written together at its end: under load, writing each batch to each peer separately would dominate
// the cost. A large message is sent in fragments, each once the previous one has left, so that a peer
// on a slow connection can answer pings in between and the backlog visibly shrinks.
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { PeerSocket } from './peer-socket.ts'

const PIECE_BYTES = 256 * 1024
const NOTHING = new Uint8Array()

interface Message {
  /** What isn't on its way yet, and the first of it. */
  rest: Iterator<Uint8Array>
  next: Uint8Array | undefined
  binary: boolean
}

export class WsSocket implements PeerSocket {
  private readonly ws: WebSocket
  /** What the WebSocket writes to. */
  private readonly stream: Duplex
  private corked = false
  /** A large message, a part of which is on its way, and all that follows it. */
  private waiting: Message[] = []
  private waitingBytes = 0
  private farewell: [code: number, reason: string] | null = null

  constructor(ws: WebSocket, stream: Duplex) {
    this.ws = ws
    this.stream = stream
    ws.on('close', () => {
      this.waiting = []
      this.waitingBytes = 0
    })
  }

  get readyState(): number {
    return this.ws.readyState
  }

  get bufferedAmount(): number {
    return this.ws.bufferedAmount + this.waitingBytes
  }

  get bytesReceived(): number {
    return (this.stream as Partial<Socket>).bytesRead ?? 0
  }

  send(data: Uint8Array, { binary }: { binary: boolean }): void {
    if (this.waiting.length === 0 && data.length <= PIECE_BYTES) {
      this.cork()
      this.ws.send(data, { binary })
      return
    }
    this.waitingBytes += data.length
    this.sendInTurn(cut(data), binary)
  }

  sendText(pieces: Iterable<Uint8Array>): void {
    this.sendInTurn(
      gather(pieces, (bytes) => (this.waitingBytes += bytes)),
      false,
    )
  }

  ping(): void {
    this.ws.ping()
  }

  close(code: number, reason: string): void {
    // The final messages still have to be sent.
    if (this.waiting.length > 0) this.farewell ??= [code, reason]
    else this.ws.close(code, reason)
  }

  terminate(): void {
    this.ws.terminate()
  }

  on(event: string, listener: (...args: never[]) => void): void {
    this.ws.on(event, listener as (...args: unknown[]) => void)
  }

  private sendInTurn(rest: Iterator<Uint8Array>, binary: boolean): void {
    this.waiting.push({ rest, next: rest.next().value, binary })
    if (this.waiting.length === 1) this.sendWaiting()
  }

  private sendWaiting(): void {
    const [message] = this.waiting
    if (!message) {
      if (this.farewell) this.ws.close(...this.farewell)
      return
    }
    const { next: piece = NOTHING, rest, binary } = message
    this.waitingBytes -= piece.length
    message.next = rest.next().value
    const fin = message.next === undefined
    this.ws.send(piece, { binary, fin }, (error) => {
      if (error) return
      if (fin) this.waiting.shift()
      this.sendWaiting()
    })
  }

  private cork(): void {
    if (this.corked) return
    this.corked = true
    this.stream.cork()
    setImmediate(() => {
      this.corked = false
      this.stream.uncork()
    })
  }
}

function* cut(data: Uint8Array): Generator<Uint8Array, undefined> {
  for (let at = 0; at < data.length; at += PIECE_BYTES) yield data.subarray(at, at + PIECE_BYTES)
}

/** In pieces of about the same size, each made only when it is wanted. */
function* gather(
  pieces: Iterable<Uint8Array>,
  made: (bytes: number) => void,
): Generator<Uint8Array, undefined> {
  let gathered: Uint8Array[] = []
  let bytes = 0
  const whole = (): Buffer => {
    const piece = Buffer.concat(gathered)
    made(bytes)
    gathered = []
    bytes = 0
    return piece
  }
  for (const piece of pieces) {
    for (const part of cut(piece)) {
      gathered.push(part)
      bytes += part.length
      if (bytes >= PIECE_BYTES) yield whole()
    }
  }
  yield whole()
}
