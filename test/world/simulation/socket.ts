// A TCP connection in memory: bytes arrive in order and take their time on the simulated clock, and a
// reader that falls behind holds up the writer. It has as much of `net.Socket` as HTTP and WebSockets use.
import { Duplex } from 'node:stream'
import type { Cancel, Clock } from '@vantoro/core'
import type { Carried, Link } from './link.ts'

/** How much may be on its way before a write has to wait. */
const WINDOW_BYTES = 1024 * 1024
/** On a narrow line a large write arrives in pieces of this size. */
const SEGMENT_BYTES = 16 * 1024

export const systemError = (code: string, what: string): Error =>
  Object.assign(new Error(`${what} ${code}`), { code })

interface Packet {
  at: number
  size: number
  deliver: () => void
}

/** What travels in one direction. */
class Pipe {
  /** The reader's buffer is full. */
  blocked = false
  /** Whatever is sent gets lost. */
  stranded = false
  private readonly clock: Clock
  private readonly links: readonly Link[]
  private packets: Packet[] = []
  private inFlight = 0
  private freeAt = 0
  private timer: Cancel | null = null
  private writer: (() => void) | null = null

  constructor(clock: Clock, links: readonly Link[]) {
    this.clock = clock
    this.links = links
  }

  get bytesPerSecond(): number {
    return Math.min(...this.links.map((link) => link.bytesPerSecond ?? Infinity))
  }

  send(size: number, deliver: () => void): void {
    const now = this.clock.monotonic()
    const latency = this.links.reduce((sum, link) => sum + link.latencyAt(now), 0)
    this.freeAt = Math.max(now + latency, this.freeAt) + (size / this.bytesPerSecond) * 1000
    for (const link of this.links) link.bytes += size
    this.packets.push({ at: this.freeAt, size, deliver })
    this.inFlight += size
    this.resume()
  }

  whenWritable(writer: () => void): void {
    if (this.inFlight < WINDOW_BYTES) writer()
    else this.writer = writer
  }

  resume(): void {
    const [next] = this.packets
    if (!next || this.timer || this.held) return
    this.timer = this.clock.after(next.at - this.clock.monotonic(), () => this.deliver())
  }

  clear(): void {
    this.timer?.()
    this.timer = null
    this.packets = []
  }

  private get held(): boolean {
    return this.blocked || this.stranded || this.links.some(({ state }) => state === 'frozen')
  }

  /** One packet at a time: a real socket, too, lets promises continue before it reads on. */
  private deliver(): void {
    if (!this.held) {
      const { size, deliver } = this.packets.shift()!
      this.inFlight -= size
      deliver()
    }
    this.timer = null
    const { writer } = this
    this.writer = null
    if (writer) this.whenWritable(writer)
    this.resume()
  }
}

export class SimSocket extends Duplex {
  connecting = false
  bytesRead = 0
  timeout = 0
  remoteAddress = ''
  private readonly clock: Clock
  private readonly out: Pipe
  private peer!: SimSocket
  private idleTimer: Cancel | null = null

  private constructor(clock: Clock, links: readonly Link[]) {
    super({ allowHalfOpen: false })
    this.clock = clock
    this.out = new Pipe(clock, links)
  }

  /**
   * The client's end of a new connection over these links. `arrive` gets the server's end when the
   * first packet is there, and answers false when nobody listens.
   */
  static connect(
    clock: Clock,
    links: readonly Link[],
    arrive: (socket: SimSocket) => boolean,
  ): SimSocket {
    const [client, server] = [new SimSocket(clock, links), new SimSocket(clock, links)]
    client.peer = server
    server.peer = client
    // Also before the server has it, and after the server has let go of it.
    server.on('error', () => {})
    SimSocket.register([client, server], links)

    client.connecting = true
    client.out.send(0, () => {
      if (!arrive(server)) {
        server.destroy()
        client.destroy(systemError('ECONNREFUSED', 'connect'))
        return
      }
      server.out.send(0, () => {
        client.connecting = false
        if (!client.destroyed) client.emit('connect')
      })
    })
    return client
  }

  private static register(ends: readonly SimSocket[], links: readonly Link[]): void {
    const connection: Carried = {
      resume() {
        for (const end of ends) end.out.resume()
      },
      strand() {
        for (const end of ends) end.out.stranded = true
      },
      reset() {
        for (const end of ends) end.destroy(systemError('ECONNRESET', 'read'))
      },
    }
    for (const link of links) link.connections.add(connection)
    for (const end of ends) {
      end.once('close', () => {
        if (!ends.every(({ destroyed }) => destroyed)) return
        for (const { out } of ends) out.clear()
        for (const link of links) link.connections.delete(connection)
      })
    }
  }

  override _write(chunk: Buffer, _encoding: string, written: () => void): void {
    this.touch()
    // The writer may use its buffer again.
    const bytes = Buffer.from(chunk)
    const step = this.out.bytesPerSecond === Infinity ? bytes.length : SEGMENT_BYTES
    for (let at = 0; at < bytes.length; at += step) {
      const piece = bytes.subarray(at, at + step)
      this.out.send(piece.length, () => this.peer.receive(piece))
    }
    this.out.whenWritable(written)
  }

  override _writev(chunks: { chunk: Buffer }[], written: () => void): void {
    this._write(Buffer.concat(chunks.map(({ chunk }) => chunk)), 'buffer', written)
  }

  override _read(): void {
    this.peer.out.blocked = false
    this.peer.out.resume()
  }

  override _final(ended: () => void): void {
    this.sendEnd()
    ended()
  }

  override _destroy(error: Error | null, destroyed: (error: Error | null) => void): void {
    this.idleTimer?.()
    if (!this.writableFinished) this.sendEnd()
    this._read()
    destroyed(error)
  }

  setTimeout(ms: number, onTimeout?: () => void): this {
    this.timeout = ms
    if (onTimeout && ms > 0) this.once('timeout', onTimeout)
    else if (onTimeout) this.off('timeout', onTimeout)
    this.touch()
    return this
  }

  destroySoon(): void {
    this.end(() => this.destroy())
  }

  readonly setNoDelay = (): this => this
  readonly setKeepAlive = (): this => this
  readonly ref = (): this => this
  readonly unref = (): this => this

  private sendEnd(): void {
    this.out.send(0, () => this.peer.push(null))
  }

  /** Bytes from the other end. */
  receive(bytes: Buffer): void {
    if (this.destroyed) {
      return this.out.send(0, () => this.peer.destroy(systemError('ECONNRESET', 'read')))
    }
    this.bytesRead += bytes.length
    this.touch()
    this.peer.out.blocked = true
    if (this.push(bytes) || this.destroyed) this.peer.out.blocked = false
  }

  private touch(): void {
    this.idleTimer?.()
    const waits = this.timeout > 0 && !this.destroyed
    this.idleTimer = waits ? this.clock.after(this.timeout, () => this.emit('timeout')) : null
  }
}
