// A simulated network between a peer and the relay: messages have latency, queue up when bandwidth is
// low, and are lost when the connection breaks.
import type { ClientSocket, Clock } from '@vantoro/core'
import type { SeededRandom } from '@vantoro/core/testing'
import type { PeerSocket } from '@vantoro/relay'

/**
 * A message on its way in one direction. Its times are on the monotonic clock, and `thaw` moves
 * them when the line stood still.
 */
interface Packet {
  size: number
  /** When its first and its last byte reach the other end. */
  from: number
  to: number
  deliver: () => void
}

export interface NetworkConditions {
  /** One way, in ms: [shortest, longest]. */
  latency: [number, number]
  /** Null: unlimited. */
  bytesPerSecond: number | null
}

/** What travels one way. */
class Direction {
  sent = 0
  private readonly clock: Clock
  private readonly random: SeededRandom
  private readonly conditions: NetworkConditions
  private packets: Packet[] = []
  /**
   * When the last queued packet ends. The next one can't start before it, which keeps the order
   * despite random latency.
   */
  private freeAt = 0
  private frozen = false
  /**
   * Bytes of whole messages that were delivered; `transmitted` adds the part under way.
   */
  private arrived = 0

  constructor(clock: Clock, random: SeededRandom, conditions: NetworkConditions) {
    this.clock = clock
    this.random = random
    this.conditions = conditions
  }

  /** Bytes that haven't left yet. */
  get waiting(): number {
    return this.sent - this.transmitted
  }

  /** Those of all messages that haven't left whole. */
  get unfinished(): number {
    return this.sent - this.arrived
  }

  /** Bytes that have arrived, those of an unfinished message included. */
  get transmitted(): number {
    const now = this.clock.monotonic()
    // A 1000-byte packet from 100 to 600 counts 500 bytes at 350. Without bandwidth limit `from`
    // equals `to`, which would divide by zero, so such a packet counts only once delivered.
    const partly = (packet: Packet): number =>
      packet.to === packet.from
        ? 0
        : (packet.size * (now - packet.from)) / (packet.to - packet.from)
    const under = this.packets.reduce(
      (sum, packet) => sum + Math.min(packet.size, Math.max(0, partly(packet))),
      0,
    )
    return this.arrived + (this.frozen ? 0 : Math.floor(under))
  }

  send(size: number, deliver: () => void): void {
    const now = this.clock.monotonic()
    // Conditions are read at each send: a change applies to later messages, while queued ones keep
    // their times.
    const [least, most] = this.conditions.latency
    const start = Math.max(now + least + this.random() * (most - least), this.freeAt)
    const { bytesPerSecond } = this.conditions
    // At 2000 bytes per second, 500 bytes take 250 ms.
    const end = start + (bytesPerSecond === null ? 0 : (size / bytesPerSecond) * 1000)
    this.freeAt = end
    this.sent += size
    const packet: Packet = { size, from: start, to: end, deliver }
    this.packets.push(packet)
    if (!this.frozen) this.schedule(packet)
  }

  freeze(): void {
    this.frozen = true
  }

  /**
   * Must do nothing on a line that isn't frozen, or it would push back a packet that is already
   * under way.
   */
  thaw(): void {
    if (!this.frozen) return
    this.frozen = false
    // If the first packet should have begun 300 ms ago, all move by 300 ms, so it begins now and
    // the gaps stay. A first packet still to come gives a negative number, an empty queue
    // -Infinity, and nothing moves.
    const late = this.clock.monotonic() - (this.packets[0]?.from ?? Infinity)
    for (const packet of this.packets) {
      if (late > 0) {
        packet.from += late
        packet.to += late
      }
      this.schedule(packet)
    }
    this.freeAt = this.packets.at(-1)?.to ?? 0
  }

  /**
   * The timers go on, but find their packet no longer queued and do nothing.
   */
  clear(): void {
    this.packets = []
  }

  /**
   * A timer that fires while frozen delivers nothing, so `thaw` schedules every packet again. A
   * second timer for a delivered packet is harmless. The loop checks both conditions each time
   * because `deliver` itself may freeze or break the connection.
   */
  private schedule(packet: Packet): void {
    this.clock.after(packet.to - this.clock.monotonic(), () => {
      // In their order, whichever timer comes first.
      while (!this.frozen && this.packets.includes(packet)) {
        const next = this.packets.shift()!
        // Counted before the delivery, so that a handler that reads the byte counts sees this
        // message as arrived.
        this.arrived += next.size
        next.deliver()
      }
    })
  }
}

/** One WebSocket with its two ends. */
export class Connection {
  readonly client: ClientSocket
  readonly relay: PeerSocket
  readonly up: Direction
  readonly down: Direction
  state: 'opening' | 'open' | 'closed' = 'opening'
  isFrozen = false
  private readonly listeners: [event: string, listener: (...args: never[]) => void][] = []

  constructor(clock: Clock, random: SeededRandom, conditions: NetworkConditions) {
    this.up = new Direction(clock, random, conditions)
    this.down = new Direction(clock, random, conditions)
    this.client = new ClientEnd(this)
    this.relay = new RelayEnd(this)
  }

  /** The relay takes the connection. */
  open(accept: (socket: PeerSocket) => void): void {
    // The handshake costs a request and an answer, so opening takes a latency each way. Either end
    // may have closed meanwhile, hence the check of the state after each.
    this.up.send(500, () => {
      if (this.state !== 'opening') return
      accept(this.relay)
      this.down.send(200, () => {
        if (this.state !== 'opening') return
        this.state = 'open'
        this.client.onopen?.(undefined as never)
      })
    })
  }

  freeze(): void {
    this.isFrozen = true
    this.up.freeze()
    this.down.freeze()
  }

  thaw(): void {
    this.isFrozen = false
    this.up.thaw()
    this.down.thaw()
  }

  /** The connection breaks: what was on its way is lost, and both ends learn it. */
  break(code = 1006, reason = ''): void {
    if (this.state === 'closed') return
    // Set before anyone is told, so that a listener that closes or breaks the connection again
    // gets nowhere.
    this.state = 'closed'
    this.up.clear()
    this.down.clear()
    this.tellRelay('close')
    this.client.onclose?.({ code, reason })
  }

  onRelay(event: string, listener: (...args: never[]) => void): void {
    this.listeners.push([event, listener])
  }

  tellRelay(event: string, ...args: unknown[]): void {
    for (const [name, listener] of this.listeners)
      if (name === event) listener(...(args as never[]))
  }
}

class ClientEnd implements ClientSocket {
  binaryType = 'arraybuffer'
  onopen: ClientSocket['onopen'] = null
  onmessage: ClientSocket['onmessage'] = null
  onclose: ClientSocket['onclose'] = null
  onerror: ClientSocket['onerror'] = null
  private readonly connection: Connection

  constructor(connection: Connection) {
    this.connection = connection
  }

  get readyState(): number {
    // The numbers of the WebSocket standard; closing (2) doesn't occur, as `close` takes effect at
    // once.
    return { opening: 0, open: 1, closed: 3 }[this.connection.state]
  }

  /** A message counts until its last byte has left, as with `ws`. */
  get bufferedAmount(): number {
    return this.connection.up.unfinished
  }

  get bytesReceived(): number {
    return this.connection.down.transmitted
  }

  send(data: string | Uint8Array): void {
    if (this.connection.state !== 'open') throw new Error('not open')
    const isBinary = typeof data !== 'string'
    // Copied, because the caller may reuse its array before delivery. Text is encoded first so
    // that its size is in bytes.
    const bytes = isBinary ? data.slice() : new TextEncoder().encode(data)
    this.connection.up.send(bytes.length, () =>
      this.connection.tellRelay('message', bytes, isBinary),
    )
  }

  /**
   * What the client sent before still reaches the relay, and the close follows it in the queue.
   * `onclose` isn't called for the client's own close.
   */
  close(code = 1000, reason = ''): void {
    const { connection } = this
    if (connection.state === 'closed') return
    connection.state = 'closed'
    connection.down.clear()
    // Over a frozen connection the relay hears nothing of it.
    if (!connection.isFrozen)
      connection.up.send(8, () => connection.tellRelay('close', code, reason))
  }
}

class RelayEnd implements PeerSocket {
  private readonly connection: Connection

  constructor(connection: Connection) {
    this.connection = connection
  }

  get readyState(): number {
    return this.connection.state === 'closed' ? 3 : 1
  }

  /**
   * Shrinks while a message leaves: with 1000 bytes half gone it is 500, where the client's end
   * still says 1000.
   */
  get bufferedAmount(): number {
    return this.connection.down.waiting
  }

  get bytesReceived(): number {
    return this.connection.up.transmitted
  }

  send(data: Uint8Array, { binary }: { binary: boolean }): void {
    const { connection } = this
    const copy = binary ? data.slice().buffer : new TextDecoder().decode(data)
    connection.down.send(data.length, () => {
      if (connection.state !== 'closed') connection.client.onmessage?.({ data: copy })
    })
  }

  sendText(pieces: Iterable<Uint8Array>): void {
    this.send(Buffer.concat([...pieces]), { binary: false })
  }

  /**
   * Answered without the client's code, as a WebSocket does it. Over a frozen connection no pong
   * comes back.
   */
  ping(): void {
    const { up, down } = this.connection
    down.send(2, () => up.send(2, () => this.connection.tellRelay('pong')))
  }

  /**
   * Queued behind earlier messages, so the client gets those first. The break on arrival then
   * discards whatever is still on its way up.
   */
  close(code: number, reason: string): void {
    this.connection.down.send(8, () => this.connection.break(code, reason))
  }

  terminate(): void {
    this.connection.break()
  }

  on(event: string, listener: (...args: never[]) => void): void {
    this.connection.onRelay(event, listener)
  }
}
