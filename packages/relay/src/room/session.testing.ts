// A session in memory on a simulated clock, with peers that only remember what they receive.
import { type DocOp, type PeerInfo, type RelayMessage, noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { Metrics } from '../metrics.ts'
import { Store } from '../store/index.ts'
import { RoomManager, type RoomManagerOptions } from './room-manager.ts'
import type { RoomPeer } from './room-peer.ts'
import type { Room } from './room.ts'
import type { BatchKind } from './sequencer.ts'

type Message<T extends RelayMessage['t']> = Extract<RelayMessage, { t: T }>

export class TestPeer implements RoomPeer {
  readonly clientId: string
  readonly peerId: string | null
  readonly word: string | null
  readonly account: string | null
  readonly role: RoomPeer['role']
  readonly info: PeerInfo
  roundTripMs: number
  readonly heard: RelayMessage[] = []
  readonly frames: Uint8Array[] = []
  closed: { code: number; reason: string } | null = null
  private readonly session: TestSession

  constructor(session: TestSession, clientId: string, who: Partial<RoomPeer & PeerInfo>) {
    this.session = session
    this.clientId = clientId
    this.peerId = who.peerId ?? null
    this.word = who.word ?? null
    this.account = who.account ?? null
    this.role = who.role ?? 'editor'
    this.roundTripMs = who.roundTripMs ?? 0
    this.info = {
      clientId,
      name: who.name ?? clientId,
      color: '#000000',
      kind: 'bot',
      role: this.role,
      focus: null,
      joinedAt: 0,
      ...(who.host && { host: who.host }),
    }
  }

  send(text: string): void {
    this.heard.push(JSON.parse(text))
  }
  sendDirect(frame: Uint8Array): boolean {
    this.frames.push(frame)
    return true
  }
  close(code: number, reason: string): void {
    this.closed = { code, reason }
  }

  submit(b: string, ops: DocOp[], kind?: BatchKind): RelayMessage | undefined {
    this.session.room.submit(this, b, ops, kind)
    return this.heard.at(-1)
  }
  /** What it received of one type since it was last asked. */
  take<T extends RelayMessage['t']>(t: T): Message<T>[] {
    const taken = this.heard.filter((message): message is Message<T> => message.t === t)
    this.heard.splice(0, Infinity, ...this.heard.filter((message) => message.t !== t))
    return taken
  }
}

export class TestSession {
  readonly clock = new ManualClock()
  readonly store = new Store(':memory:', { clock: this.clock })
  readonly metrics = new Metrics()
  readonly rooms: RoomManager
  readonly id: string

  constructor(opts: Partial<RoomManagerOptions> = {}) {
    const options = { clock: this.clock, ...opts }
    this.rooms = new RoomManager(this.store, noopLogger, this.metrics, options)
    this.id = this.rooms.create('Test').record.id
  }

  get room(): Room {
    return this.rooms.get(this.id)!
  }

  peer(clientId: string, who: Partial<RoomPeer & PeerInfo> = {}): TestPeer {
    return new TestPeer(this, clientId, who)
  }

  /** Waits for background work to finish. */
  async counts(metric: string): Promise<void> {
    const end = performance.now() + 10_000
    while (this.metrics.get(metric) === 0) {
      if (performance.now() > end) throw new Error(`${metric} is still 0`)
      await new Promise((resolve) => setImmediate(resolve))
    }
  }

  /** A peer that has joined. */
  join(clientId: string, who: Partial<RoomPeer & PeerInfo> = {}): TestPeer {
    const peer = this.peer(clientId, who)
    const welcome = this.room.join(peer, null)
    if ('error' in welcome) throw new Error(welcome.error)
    return peer
  }
}

export const addTrack = (id: string): DocOp => ({
  op: 'create',
  id,
  type: 'track',
  parent: 'song',
  order: 'a0',
  props: { kind: 'midi', name: id },
})

export const set = (id: string, props: Extract<DocOp, { op: 'set' }>['props']): DocOp => ({
  op: 'set',
  id,
  props,
})
