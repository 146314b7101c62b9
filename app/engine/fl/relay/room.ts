// One session on the relay: its document, members, presences and holds.
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { dropOldest, PEER_COLORS } from '@vantoro/core'
import type { Clock, Json, JsonObject } from '@vantoro/core'
import { FlDoc, isFlOp, SESSION_ID } from '../document.ts'
import type { FlOp, FlSet } from '../document.ts'
import { isRecord, recordOf, textOf } from '../values.ts'
import type { Value } from '../values.ts'
import type { FlPeer, FlRelayMessage, Refusal } from './messages.ts'

/** In bytes. Half a million notes fit. */
const MAX_DOCUMENT = 64 * 1024 ** 2
/** The first upload of a project has a few thousand. */
const MAX_OPS = 50_000
const MAX_PEERS = 64
const MAX_PRESENCE = 4096
/** Holds, and people who may come back. */
const REMEMBERED = 20_000
const MAX_NAME = 80
const COLOR = /^#[0-9a-f]{6}$/

type Connection = Pick<WebSocket, 'send'>
/** `client` stays the same when the person reconnects, unlike the peer's id. */
type Member = { peer: FlPeer; client: string }

const unheld = (id: string, key: string): boolean => id === SESSION_ID && key.startsWith('sw.')

/** A plug-in and the knobs that it comes with are taken or refused as one. */
function judgedBy(key: string, props: JsonObject): string {
  const [, slot, knob] = /^(fx\d+)?(p\d+)$/.exec(key) ?? []
  const plugin = slot ?? 'plugin'
  return knob && Object.hasOwn(props, plugin) ? plugin : key
}

const isPresence = (p: Value): p is JsonObject =>
  isRecord(p) &&
  typeof p.playing === 'boolean' &&
  Number.isFinite(p.pos) &&
  Number.isFinite(p.speed) &&
  Number.isInteger(p.arr) &&
  JSON.stringify(p).length <= MAX_PRESENCE

export const send = (to: Connection, message: FlRelayMessage): void =>
  to.send(JSON.stringify(message))

export class Room {
  readonly doc = FlDoc.empty()
  emptySince: number | undefined
  private seq = 0
  private readonly members = new Map<Connection, Member>()
  private readonly holds = new Map<string, Member & { until: number }>()
  /** By client, the `ref` of its last batch. */
  private readonly received = new Map<string, number>()
  private readonly presences = new Map<string, JsonObject>()
  private readonly clock: Clock
  private readonly holdMs: number

  constructor(clock: Clock, holdMs: number) {
    this.clock = clock
    this.holdMs = holdMs
  }

  get isFull(): boolean {
    return this.members.size >= MAX_PEERS
  }

  get peers(): FlPeer[] {
    return Array.from(this.members.values(), ({ peer }) => peer)
  }

  admit(connection: Connection, hello: JsonObject): void {
    const secret = textOf(hello.client)
    const client = secret && secret.length <= MAX_NAME ? secret : randomUUID()
    for (const [lost, member] of this.members) if (member.client === client) this.leave(lost)
    const taken = new Set(this.peers.map((peer) => peer.color))
    const wanted = textOf(hello.color).toLowerCase()
    const color =
      [wanted, ...PEER_COLORS].find((c) => COLOR.test(c) && !taken.has(c)) ?? PEER_COLORS[0]
    const peer = {
      id: randomUUID(),
      name: textOf(hello.name).slice(0, MAX_NAME) || 'Somebody',
      color,
    }
    this.members.set(connection, { peer, client })
    this.emptySince = undefined
    const { seq, peers } = this
    const presences = Array.from(this.presences, ([from, p]) => ({ from, p }))
    const received = this.received.get(client) ?? 0
    const nodes = this.doc.all()
    send(connection, { t: 'welcome', me: peer.id, seq, nodes, peers, presences, received })
    this.broadcast({ t: 'peers', peers })
  }

  leave(connection: Connection): void {
    this.presences.delete(this.members.get(connection)?.peer.id ?? '')
    this.members.delete(connection)
    this.broadcast({ t: 'peers', peers: this.peers })
    if (this.members.size === 0) this.emptySince = this.clock.now()
  }

  receive(connection: Connection, { t, ops, share, ref, p }: JsonObject): void {
    const member = this.members.get(connection)
    if (!member) return
    const { peer, client } = member
    if (t === 'ops' && Array.isArray(ops)) {
      // Each refusal repeats the `ref`.
      if (ops.length > MAX_OPS || textOf(ref).length > MAX_NAME) return
      const refuse = (refusal: Refusal): void => send(connection, { t: 'refused', ref, ...refusal })
      if (typeof ref === 'number') this.received.set(client, ref)
      dropOldest(this.received, REMEMBERED)
      const applied = this.order(ops, member, share !== true && this.holdMs > 0, refuse)
      if (applied.length > 0)
        this.broadcast({ t, seq: ++this.seq, from: peer.id, ops: applied, ref })
    } else if (t === 'presence' && isPresence(p)) {
      this.presences.set(peer.id, p)
      this.broadcast({ t, from: peer.id, p }, connection)
    }
  }

  dropExpiredHolds(): void {
    for (const [key, hold] of this.holds) if (hold.until <= this.clock.now()) this.holds.delete(key)
  }

  private order(
    ops: Json[],
    member: Member,
    withHolds: boolean,
    refuse: (refusal: Refusal) => void,
  ): FlOp[] {
    const now = this.clock.now()
    const applied: FlOp[] = []
    for (const sent of ops as unknown[]) {
      let op = isFlOp(sent) ? sent : undefined
      if (op?.op === 'set' && withHolds) {
        op = this.withoutHeld(op, member, now, refuse)
        if (!op) continue
      }
      if (!op || !this.doc.apply(op, MAX_DOCUMENT)) {
        const { op: kind, id } = recordOf(sent)
        refuse({ why: `${textOf(kind)} ${textOf(id)}`, id: textOf(id) })
        continue
      }
      applied.push(op)
      if (op.op !== 'set' || !withHolds) continue
      for (const key of Object.keys(op.props))
        if (!unheld(op.id, key))
          this.holds.set(`${op.id} ${key}`, { ...member, until: now + this.holdMs })
      dropOldest(this.holds, REMEMBERED)
    }
    return applied
  }

  /** Undefined when holds left nothing of the operation. */
  private withoutHeld(
    op: FlSet,
    { client }: Member,
    now: number,
    refuse: (refusal: Refusal) => void,
  ): FlSet | undefined {
    const props = { ...op.props }
    const held: string[] = []
    let by = ''
    for (const key of Object.keys(props)) {
      const hold = this.holds.get(`${op.id} ${judgedBy(key, op.props)}`)
      if (!hold || hold.client === client || hold.until <= now) continue
      delete props[key]
      held.push(key)
      by = hold.peer.name
    }
    if (held.length === 0) return op
    refuse({ why: `held by ${by}`, id: op.id, props: held, by })
    return Object.keys(props).length > 0 || op.order !== undefined ? { ...op, props } : undefined
  }

  private broadcast(message: FlRelayMessage, except?: Connection): void {
    // As bytes, which are in memory once, however many read slowly.
    const bytes = Buffer.from(JSON.stringify(message))
    for (const connection of this.members.keys())
      if (connection !== except) connection.send(bytes, { binary: false })
  }
}
