// The peers of one session and what they learn of each other: who is there, who they are, where
// they look, and the bytes one of them sends to exactly one other.
import {
  type Focus,
  type LiveInfo,
  type PeerInfo,
  type RelayMessage,
  encodeDirect,
  valuesEqual,
} from '@vantoro/core'
import type { EditLeases } from './edit-leases.ts'
import { PresenceThrottle } from './presence-throttle.ts'
import type { RoomContext } from './room-context.ts'
import { type RoomPeer, encode } from './room-peer.ts'

/** What the presence of all viewers together takes of everybody's connection. */
const VIEWERS_CHARS_PER_MS = 128
/** Until the others hear of somebody's next name, picture or Live. */
const IDENTITY_MS = 1000

const identityOf = ({ name, color, live, picture }: PeerInfo) => ({
  name,
  color,
  ...(live && { live }),
  ...(picture && { picture }),
})

export class RoomPeers {
  /** In the order they joined. */
  private readonly peers = new Map<string, RoomPeer>()
  private readonly context: RoomContext
  private readonly leases: EditLeases
  private readonly focus: PresenceThrottle
  private readonly identities: PresenceThrottle

  constructor(context: RoomContext, leases: EditLeases) {
    this.context = context
    this.leases = leases
    this.focus = new PresenceThrottle(context.opts.clock, (clientId) => this.sendFocus(clientId))
    this.identities = new PresenceThrottle(context.opts.clock, (clientId) =>
      this.sendIdentity(clientId),
    )
  }

  get size(): number {
    return this.peers.size
  }

  get viewers(): number {
    return this.all().filter(({ role }) => role === 'viewer').length
  }

  get(clientId: string): RoomPeer | undefined {
    return this.peers.get(clientId)
  }

  has(peer: RoomPeer): boolean {
    return this.peers.get(peer.clientId) === peer
  }

  all(): RoomPeer[] {
    return [...this.peers.values()]
  }

  peerList(): PeerInfo[] {
    return this.all().map((peer) => peer.info)
  }

  add(peer: RoomPeer): void {
    this.peers.set(peer.clientId, peer)
  }

  /** Removes a peer with its leases, without a broadcast. */
  drop(clientId: string): RoomPeer | undefined {
    const peer = this.peers.get(clientId)
    if (!peer) return undefined
    this.peers.delete(clientId)
    this.focus.forget(clientId)
    this.identities.forget(clientId)
    // Others may have sent something before they heard of this one's last edits, which would be lost unsaid.
    this.leases.dropLeases((lease) => lease.clientId === clientId && lease.crossedAt === undefined)
    return peer
  }

  /** False when the peer had gone already. */
  leave(clientId: string): boolean {
    const peer = this.drop(clientId)
    if (!peer) return false
    this.broadcast({ t: 'peer-leave', clientId })
    this.context.log.info('peer left', { client: clientId, name: peer.info.name })
    return true
  }

  broadcast(message: RelayMessage, except?: string): void {
    this.sendToAll(encode(message), except)
  }

  /** One text for everyone: a message is never encoded once for each peer. */
  sendToAll(text: string, except?: string): void {
    for (const peer of this.peers.values()) if (peer.clientId !== except) peer.send(text)
  }

  closeAll(code: number, reason: string, notice?: RelayMessage): void {
    const text = notice && encode(notice)
    for (const peer of this.all()) {
      this.drop(peer.clientId)
      if (text !== undefined) peer.send(text)
      peer.close(code, reason)
    }
  }

  /** What is absent stays as it is; a null picture takes the picture away. */
  setIdentity(
    peer: RoomPeer,
    name: string,
    color?: string,
    live?: LiveInfo,
    picture?: string | null,
  ): void {
    if (!this.has(peer)) return
    const { info } = peer
    const before = identityOf(info)
    info.name = name
    if (color !== undefined) info.color = color
    if (live) info.live = live
    if (picture) info.picture = picture
    else if (picture === null) delete info.picture
    if (!valuesEqual(identityOf(info), before)) this.identities.changed(peer.clientId)
  }

  setFocus(peer: RoomPeer, focus: Focus | null): void {
    if (!this.has(peer)) return
    // At once, so that whoever joins meanwhile gets the latest.
    peer.info.focus = focus
    this.focus.changed(peer.clientId)
  }

  /** Passes bytes to one other peer, which learns from whom; false when they were not taken. */
  direct(from: RoomPeer, to: string, body: Uint8Array): boolean {
    if (to === from.clientId || !this.has(from)) return false
    return this.peers.get(to)?.sendDirect(encodeDirect(from.clientId, body)) ?? false
  }

  private sendIdentity(clientId: string): number {
    const { info } = this.peers.get(clientId)!
    this.broadcast({ t: 'peer-identity', clientId, ...identityOf(info) }, clientId)
    return IDENTITY_MS
  }

  private sendFocus(clientId: string): number {
    const { role, info } = this.peers.get(clientId)!
    const text = encode({ t: 'peer-focus', clientId, focus: info.focus })
    this.sendToAll(text, clientId)
    return role === 'viewer' ? (text.length * this.viewers) / VIEWERS_CHARS_PER_MS : 0
  }
}
