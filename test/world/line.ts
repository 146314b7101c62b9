// A line between a peer and the relay, as a network treats it: messages take their time, wait behind
// each other on a narrow line, and are lost with a connection that breaks.
import type { ClientSocket, Clock } from '@vantoro/core'
import type { SeededRandom } from '@vantoro/core/testing'
import type { PeerSocket } from '@vantoro/relay'

/**
 * Joins a client socket and a relay socket by two queues, one for each way. A send works out when
 * the first and last bytes arrive, queues the message and sets a timer, which hands it to the
 * other end's listeners. Freezing keeps the queues but stops delivery, thawing moves the times on
 * and sets new timers, and breaking empties both queues. The connection's state only moves
 * forward, and delayed callbacks check it where a close may have come first.
 */
export type Data = string | Uint8Array

interface Packet {
  size: number
  /** When its first and its last byte reach the other end. */
  from: number
  to: number
  deliver: () => void
}

export interface LineWeather {
  /** One way, in ms: [shortest, longest]. */
  latency: [number, number]
  /** Null: as wide as needed. */
  bytesPerSecond: number | null
}

/** What travels one way. */
class Direction {
  sent = 0
  private readonly clock: Clock
  private readonly random: SeededRandom
  private readonly weather: LineWeather
  private packets: Packet[] = []
  /**
   * When the last byte of the newest packet arrives. No later packet starts before it, so a
   * shorter random latency can't overtake.
   */
  private freeAt = 0
  private frozen = false
  private arrived = 0

  constructor(clock: Clock, random: SeededRandom, weather: LineWeather) {
    this.clock = clock
    this.random = random
    this.weather = weather
  }

  /** Bytes that haven't left yet. */
  get waiting(): number {
    return this.sent - this.transmitted
  }

  /** Bytes that have arrived, those of an unfinished message included. */
  get transmitted(): number {
    const now = this.clock.monotonic()
    const partly = (packet: Packet): number =>
      packet.to === packet.from
        ? 0
        : (packet.size * (now - packet.from)) / (packet.to - packet.from)
    // A packet that hasn't begun would count below zero and an overdue one above its size, hence
    // both limits. Of 15,000 bytes due from 400 to 900, 6000 have arrived at 600.
    const under = this.packets.reduce(
      (sum, packet) => sum + Math.min(packet.size, Math.max(0, partly(packet))),
      0,
    )
    return this.arrived + (this.frozen ? 0 : Math.floor(under))
  }

  send(size: number, deliver: () => void): void {
    const now = this.clock.monotonic()
    // The weather is read at each send, so a change leaves queued packets as they are. With
    // latency [300, 500], a draw of 0.5 and 30,000 bytes per second, 15,000 bytes sent at 0 run
    // from 400 to 900.
    const [least, most] = this.weather.latency
    const start = Math.max(now + least + this.random() * (most - least), this.freeAt)
    const { bytesPerSecond } = this.weather
    const end = start + (bytesPerSecond === null ? 0 : (size / bytesPerSecond) * 1000)
    this.freeAt = end
    this.sent += size
    const packet: Packet = { size, from: start, to: end, deliver }
    this.packets.push(packet)
    if (!this.frozen) this.schedule(packet)
  }

  /**
   * Timers keep running, but find the line frozen and leave their packets in the queue for thaw.
   */
  freeze(): void {
    this.frozen = true
  }

  thaw(): void {
    if (!this.frozen) return
    this.frozen = false
    // All packets move by the delay of the first, which keeps the gaps between them. Packets at
    // 100 to 150 and 150 to 250, thawed at 400, become 400 to 450 and 450 to 550. An empty queue
    // gives -Infinity, so nothing moves.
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

  clear(): void {
    this.packets = []
  }

  /**
   * Timers aren't cancelled. One whose packet was already delivered or cleared no longer finds it
   * in the queue and does nothing.
   */
  private schedule(packet: Packet): void {
    this.clock.after(packet.to - this.clock.monotonic(), () => {
      // In their order, whichever timer comes first.
      while (!this.frozen && this.packets.includes(packet)) {
        const next = this.packets.shift()!
        this.arrived += next.size
        next.deliver()
      }
    })
  }
}

const sizeOf = (data: Data): number => data.length

/** One WebSocket with its two ends. */
export class Connection {
  readonly client: ClientSocket
  readonly relay: PeerSocket
  private readonly up: Direction
  private readonly down: Direction
  private state: 'opening' | 'open' | 'closed' = 'opening'
  private readonly heard: Record<string, ((...args: never[]) => void)[]> = {}
  private frozen = false

  constructor(clock: Clock, random: SeededRandom, weather: LineWeather) {
    // Both directions must exist before the ends are made, which take them from the connection at
    // once.
    this.up = new Direction(clock, random, weather)
    this.down = new Direction(clock, random, weather)
    this.client = this.makeClient()
    this.relay = this.makeRelay()
  }

  /** The relay takes the connection, or nobody answers. */
  open(accept: (socket: PeerSocket) => void): void {
    this.up.send(500, () => {
      // A client that closes while opening leaves this packet in the queue, so the state has to be
      // checked again here.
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
    this.frozen = true
    this.up.freeze()
    this.down.freeze()
  }

  thaw(): void {
    this.frozen = false
    this.up.thaw()
    this.down.thaw()
  }

  /** The connection breaks: what was on its way is lost, and both ends learn it. */
  break(code = 1006, reason = ''): void {
    if (this.state === 'closed') return
    // Set before anyone is told, so that a listener that breaks the connection again returns at
    // once.
    this.state = 'closed'
    this.up.clear()
    this.down.clear()
    this.tellRelay('close')
    this.client.onclose?.({ code, reason })
  }

  private tellRelay(event: string, ...args: unknown[]): void {
    for (const listener of this.heard[event] ?? []) listener(...(args as never[]))
  }

  private makeClient(): ClientSocket {
    const { up, down } = this
    // The numbers of WebSocket's readyState; 2, for closing, doesn't occur.
    const state = (): number => ({ opening: 0, open: 1, closed: 3 })[this.state]
    const whole = this
    return {
      get readyState() {
        return state()
      },
      get bufferedAmount() {
        return up.waiting
      },
      get bytesReceived() {
        return down.transmitted
      },
      binaryType: 'arraybuffer',
      onopen: null,
      onmessage: null,
      onclose: null,
      onerror: null,
      send(data) {
        if (whole.state !== 'open') throw new Error('not open')
        const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data.slice()
        up.send(sizeOf(data), () => {
          // Text reaches the relay as bytes too, and only the last argument tells it from binary
          // data.
          whole.tellRelay('message', bytes, typeof data !== 'string')
        })
      },
      close(code = 1000, reason = '') {
        if (whole.state === 'closed') return
        whole.state = 'closed'
        // Only the way down is cleared: what the client sent earlier still reaches the relay,
        // ahead of the close.
        down.clear()
        // Over a frozen line the relay hears nothing of it.
        if (!whole.frozen) up.send(8, () => whole.tellRelay('close', code, reason))
      },
    }
  }

  private makeRelay(): PeerSocket {
    const { up, down } = this
    const whole = this
    return {
      get readyState() {
        // Counts as open while the client is still opening, since accept gets this socket before
        // then.
        return whole.state === 'closed' ? 3 : 1
      },
      get bufferedAmount() {
        return down.waiting
      },
      get bytesReceived() {
        return up.transmitted
      },
      send(data, { binary }) {
        const copy = binary ? data.slice().buffer : new TextDecoder().decode(data)
        down.send(data.length, () => {
          if (whole.state !== 'closed') whole.client.onmessage?.({ data: copy })
        })
      },
      ping() {
        // The answer passes through both queues, so a narrow or frozen line delays it like any
        // message.
        down.send(2, () => up.send(2, () => whole.tellRelay('pong')))
      },
      close(code, reason) {
        // Waits behind messages already sent down, whereas terminate breaks the connection at
        // once.
        down.send(8, () => whole.break(code, reason))
      },
      terminate() {
        whole.break()
      },
      on(event: string, listener: (...args: never[]) => void) {
        ;(whole.heard[event] ??= []).push(listener)
      },
    }
  }
}
