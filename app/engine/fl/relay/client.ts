// One peer's connection to an FL session's relay. Its document is never optimistic: this peer's own
// operations reach it only when the relay broadcasts them.
import { randomUUID } from 'node:crypto'
import type { Socket } from 'node:net'
import { WebSocket } from 'ws'
import { Emitter, TimerScope } from '@vantoro/core'
import type { JsonObject } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { FlDoc } from '../document.ts'
import type { FlOp } from '../document.ts'
import { isRecord } from '../values.ts'
import { NO_SUCH_SESSION, parseFrame } from './messages.ts'
import type { FlPeer, FlRelayMessage, PeerMessage, Welcome } from './messages.ts'
import { Outbox } from './outbox.ts'
import type { Batch } from './outbox.ts'

const RETRY_MS = { first: 500, longest: 5000 }
/** The largest document as JSON, where a character may take six. */
const MAX_MESSAGE = 512 * 1024 ** 2
const PING = { soonMs: [300, 900], everyMs: 15_000, slowestMs: 10_000, kept: 8 }

export interface RelayClientOptions {
  url: string
  httpUrl: string
  room: string
  name: string
  color?: string | undefined
  computer: Pick<Computer, 'clock' | 'fetch' | 'httpAgent'>
}

/** `address`: its host and port. */
export const urlsOf = (address: string) => ({
  url: `ws://${address}`,
  httpUrl: `http://${address}`,
})

export type Change = { ops: FlOp[]; mine: boolean; from: string }

interface Events {
  change: [change: Change]
  peers: [peers: FlPeer[]]
  refused: [why: string, id: string, props: string[] | undefined, by: string | undefined]
  presence: [from: string, p: JsonObject]
  closed: []
  back: []
}

export class RelayClient extends Emitter<Events> {
  doc = FlDoc.empty()
  me = ''
  seq = 0
  peers: FlPeer[] = []
  readonly presences = new Map<string, JsonObject>()
  /** The relay's clock minus this computer's, in ms. */
  clockOffset = 0
  /** The host ended the session: it never comes back under this room. */
  gone = false
  /**
   * Chooses what is sent after a reconnection, of the batches that never arrived. What did arrive is
   * in both documents, so that they differ by the others' changes alone.
   */
  rejoin = (_before: FlDoc, waiting: Batch[], _arrived: FlOp[]): Batch[] => waiting
  private options: RelayClientOptions
  private readonly outbox = new Outbox()
  private readonly id = randomUUID()
  private timers: TimerScope
  private socket: WebSocket | undefined
  private stream: Socket | undefined
  private presence: JsonObject | undefined
  private ready = false
  private retryMs = RETRY_MS.first
  private readings: { roundTrip: number; offset: number }[] = []

  constructor(options: RelayClientOptions) {
    super()
    this.options = options
    this.timers = new TimerScope(options.computer.clock)
  }

  get online(): boolean {
    return this.ready && this.socket?.readyState === WebSocket.OPEN
  }

  /** Of the connection, also while a large message is still on its way. */
  get bytesRead(): number {
    return this.stream?.bytesRead ?? 0
  }

  /** The relay has answered every batch of this peer. */
  get idle(): boolean {
    return this.outbox.isEmpty
  }

  /** This peer's operations that the relay has not answered. */
  get unanswered(): FlOp[] {
    return this.outbox.ops
  }

  inFlight(id: string, prop: string): boolean {
    return this.outbox.holds(id, prop)
  }

  connect(): Promise<void> {
    this.close()
    this.timers = new TimerScope(this.options.computer.clock)
    const first = Promise.withResolvers<void>()
    this.open(first)
    return first.promise
  }

  submit(ops: FlOp[], { share = false }: { share?: boolean } = {}): void {
    if (ops.length === 0) return
    const batch: Batch = { ops, ...(share && { share }) }
    this.send({ t: 'ops', ...batch, ref: this.outbox.add(batch) })
  }

  sendPresence(p: JsonObject): void {
    this.presence = p
    this.send({ t: 'presence', p })
  }

  ping(): void {
    this.send({ t: 'ping', c: this.timers.now() })
  }

  toRelay(t: number): number {
    return t + this.clockOffset
  }

  toLocal(t: number): number {
    return t - this.clockOffset
  }

  async putFile(sha: string, bytes: Blob): Promise<void> {
    const response = await this.fetchFile(sha, { method: 'PUT', body: bytes })
    await response.body?.cancel()
    if (!response.ok) throw new Error(`the relay did not take the file ${sha}: ${response.status}`)
  }

  async getFile(sha: string): Promise<AsyncIterable<Uint8Array>> {
    const response = await this.fetchFile(sha, {})
    if (!response.ok || !response.body)
      throw new Error(`the relay has no file ${sha}: ${response.status}`)
    return response.body
  }

  /** The relay has another address now. What waits goes there. */
  moveTo(address: string): void {
    this.options = { ...this.options, ...urlsOf(address) }
    this.drop()
  }

  drop(): void {
    this.socket?.terminate()
  }

  close(): void {
    const { socket } = this
    this.timers.stop()
    this.socket = undefined
    socket?.close()
  }

  private fetchFile(sha: string, request: RequestInit): Promise<Response> {
    const { computer, httpUrl, room } = this.options
    return computer.fetch(`${httpUrl}/rooms/${room}/files/${sha}`, {
      ...request,
      redirect: 'error',
    })
  }

  private send(message: PeerMessage): void {
    if (this.online) this.socket?.send(JSON.stringify(message))
  }

  private open(first?: PromiseWithResolvers<void>): void {
    const { url, room, name, color, computer } = this.options
    const socket = new WebSocket(url, { agent: computer.httpAgent(url), maxPayload: MAX_MESSAGE })
    this.socket = socket
    this.ready = false
    socket.on('open', () =>
      socket.send(
        JSON.stringify({ t: 'hello', room, name, color, client: this.id } satisfies PeerMessage),
      ),
    )
    socket.on('upgrade', (response) => (this.stream = response.socket))
    socket.on('error', (error) => first?.reject(error))
    socket.on('message', (data) => {
      const message = parseFrame(data)
      if (this.socket !== socket || !isRecord(message)) return
      try {
        this.receive(message as FlRelayMessage, first)
      } catch {
        // A malformed message may have left the copy behind: the next welcome replaces it.
        socket.terminate()
      }
    })
    socket.on('close', (code, reason) => {
      first?.reject(new Error(reason.toString() || `the relay closed the connection (${code})`))
      if (this.socket !== socket) return
      this.socket = undefined
      if (first && !this.ready) return
      this.gone = reason.toString() === NO_SUCH_SESSION
      if (!this.gone) this.timers.after(this.retryMs, () => this.open())
      this.retryMs = Math.min(this.retryMs * 2, RETRY_MS.longest)
      this.emit('closed')
    })
  }

  private receive(message: FlRelayMessage, first: PromiseWithResolvers<void> | undefined): void {
    switch (message.t) {
      case 'welcome': {
        const before = this.doc
        this.welcomed(message)
        if (!first) return this.resume(before, message.received ?? 0)
        this.timers.every(PING.everyMs, () => this.ping(), true)
        return first.resolve()
      }
      case 'ops': {
        const mine = message.from === this.me
        this.seq = message.seq
        if (mine) this.outbox.confirm(message.ref)
        const ops = message.ops.filter((op) => this.doc.apply(op))
        if (ops.length > 0) this.emit('change', { ops, mine, from: message.from })
        return
      }
      case 'peers':
        this.takePeers(message.peers)
        return this.emit('peers', this.peers)
      case 'refused':
        this.outbox.refuse(message.ref, message)
        return this.emit('refused', message.why, message.id, message.props, message.by)
      case 'presence':
        return this.takePresence(message)
      case 'pong':
        return this.readClock(message.c, message.s)
    }
  }

  private welcomed({ nodes, me, seq, peers, presences }: Welcome): void {
    this.doc = FlDoc.fromNodes(nodes)
    this.me = me
    this.seq = seq
    this.takePeers(peers)
    this.ready = true
    this.retryMs = RETRY_MS.first
    this.presences.clear()
    for (const presence of presences) this.takePresence(presence)
    if (this.presence) this.sendPresence(this.presence)
    this.ping()
    for (const ms of PING.soonMs) this.timers.after(ms, () => this.ping(), true)
  }

  private resume(before: FlDoc, received: number): void {
    const { arrived, waiting } = this.outbox.takeAll(received)
    const ops = arrived.flatMap((batch) => batch.ops).filter((op) => before.apply(op))
    let batches = waiting
    try {
      batches = this.rejoin(before, waiting, ops)
    } catch {
      // Sending all of them loses no work.
    }
    for (const batch of batches) this.submit(batch.ops, batch)
    // In place of the echoes that were lost.
    if (ops.length > 0) this.emit('change', { ops, mine: true, from: this.me })
    this.emit('peers', this.peers)
    this.emit('back')
  }

  private takePeers(peers: FlPeer[]): void {
    this.peers = peers.map(({ id, name, color }) => ({ id, name, color }))
    for (const id of this.presences.keys())
      if (!peers.some((peer) => peer.id === id)) this.presences.delete(id)
  }

  private takePresence({ from, p }: { from: string; p: JsonObject }): void {
    this.presences.set(from, p)
    this.emit('presence', from, p)
  }

  private readClock(sent: number, relayTime: number): void {
    const now = this.timers.now()
    const roundTrip = now - sent
    if (!(roundTrip >= 0 && roundTrip < PING.slowestMs && Number.isFinite(relayTime))) return
    this.readings = [
      ...this.readings,
      { roundTrip, offset: relayTime + roundTrip / 2 - now },
    ].slice(-PING.kept)
    this.clockOffset = this.readings.reduce((best, next) =>
      next.roundTrip < best.roundTrip ? next : best,
    ).offset
  }
}
