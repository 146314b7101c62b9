// A peer's socket on the relay. While many batches arrive at once, writing each to each peer by
// itself would cost more than everything else: what is said in one turn of the event loop goes out
// together, at its end.
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { PeerSocket } from './peer-socket.ts'

export class WsSocket implements PeerSocket {
  private readonly ws: WebSocket
  /** What the WebSocket writes to. */
  private readonly stream: Duplex
  private held = false

  constructor(ws: WebSocket, stream: Duplex) {
    this.ws = ws
    this.stream = stream
  }

  get readyState(): number {
    return this.ws.readyState
  }

  get bufferedAmount(): number {
    return this.ws.bufferedAmount
  }

  get bytesReceived(): number {
    return (this.stream as Partial<Socket>).bytesRead ?? 0
  }

  send(data: Uint8Array, options: { binary: boolean }): void {
    if (!this.held) {
      this.held = true
      this.stream.cork()
      setImmediate(() => {
        this.held = false
        this.stream.uncork()
      })
    }
    this.ws.send(data, options)
  }

  ping(): void {
    this.ws.ping()
  }

  close(code: number, reason: string): void {
    this.ws.close(code, reason)
  }

  terminate(): void {
    this.ws.terminate()
  }

  on(event: string, listener: (...args: never[]) => void): void {
    this.ws.on(event, listener as (...args: unknown[]) => void)
  }
}
