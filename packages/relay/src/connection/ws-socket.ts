// A peer's socket on the relay, with efficient writes. Messages sent in one turn of the event loop are
// written together at its end: under load, writing each batch to each peer separately would dominate
// the cost. A large message is sent in fragments, each once the previous one has left, so that a peer
// on a slow connection can answer pings in between and the backlog visibly shrinks.
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { PeerSocket } from './peer-socket.ts'

const PIECE_BYTES = 256 * 1024

interface Message {
  data: Uint8Array
  binary: boolean
}

export class WsSocket implements PeerSocket {
  private readonly ws: WebSocket
  /** What the WebSocket writes to. */
  private readonly stream: Duplex
  private corked = false
  /** A large message, of which `begun` bytes are on their way, and all that follows it. */
  private waiting: Message[] = []
  private waitingBytes = 0
  private begun = 0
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
    const follows = this.waiting.length > 0
    if (!follows && data.length <= PIECE_BYTES) {
      this.cork()
      this.ws.send(data, { binary })
      return
    }
    this.waiting.push({ data, binary })
    this.waitingBytes += data.length
    if (!follows) this.sendWaiting()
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

  private sendWaiting(): void {
    const [message] = this.waiting
    if (!message) {
      if (this.farewell) this.ws.close(...this.farewell)
      return
    }
    const { data, binary } = message
    const piece = data.subarray(this.begun, this.begun + PIECE_BYTES)
    this.begun += piece.length
    this.waitingBytes -= piece.length
    const fin = this.begun === data.length
    this.ws.send(piece, { binary, fin }, (error) => {
      if (error) return
      if (fin) {
        this.waiting.shift()
        this.begun = 0
      }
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
