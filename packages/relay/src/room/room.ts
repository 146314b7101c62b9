// One live session on the relay: a facade over components that each own their state. Everything it
// needs comes from outside, so a whole session runs in one process on a simulated clock:
//
//   const clock = new ManualClock()
//   const rooms = new RoomManager(new Store(':memory:'), noopLogger, new Metrics(), { clock })
//   const room = rooms.get(rooms.create('Song').record.id)!
//   const welcome = room.join(peer, null)       // `peer` is any `RoomPeer`
//   room.submit(peer, 'batch-1', ops)           // the answers come through `peer.send`
import {
  type BatchRecord,
  CHECKSUM_VERSION,
  type DocOp,
  FEATURES,
  type Focus,
  LEGACY_LIVE_MAJOR,
  type LiveInfo,
  type Logger,
  PROTOCOL_VERSION,
  type PeerInfo,
  REPLACED_CLOSE,
  type RelayMessage,
  type ReplyMessage,
  type Role,
  type SessionKind,
  TokenBucket,
  type WelcomeMessage,
} from '@vantoro/core'
import type { Metrics } from '../metrics.ts'
import { type RoomRecord, type Store, snapshotJson, withSnapshot } from '../store/index.ts'
import { Bans } from './bans.ts'
import { EditLeases } from './edit-leases.ts'
import { HostTools, type Removal } from './host-tools.ts'
import { InstallationSecrets } from './installation-secrets.ts'
import { type LoadedDoc, loadDocument } from './load-document.ts'
import { DEFAULT_ROOM_OPTIONS, type RoomOptions } from './options.ts'
import type { RoomContext } from './room-context.ts'
import { type RoomPeer, encode } from './room-peer.ts'
import { RoomPeers } from './room-peers.ts'
import { type BatchKind, Sequencer } from './sequencer.ts'
import { Snapshots } from './snapshots.ts'

const VIEWERS_PART = 3 / 4
/** Everybody hears of each, and each is sent the whole Set. A class may come at once. */
const VIEWER_JOINS = { perSecond: 1, burst: 64 }

export type JoinRefusal = 'banned' | 'room_full' | 'rate_limited'

export class Room {
  readonly id: string
  readonly name: string
  readonly createdAt: number
  readonly kind: SessionKind
  readonly liveMajor: number
  /** Wall time of the last join, leave, batch or removal. */
  lastActivity: number
  private readonly context: RoomContext
  private readonly leases: EditLeases
  private readonly peers: RoomPeers
  private readonly sequencer: Sequencer
  private readonly snapshots: Snapshots
  private readonly words: InstallationSecrets
  private readonly bans: Bans
  private readonly hostTools: HostTools
  private readonly viewerJoins: TokenBucket

  /** Brings the session back from the store; throws when its batch log has a gap. */
  static load(
    record: RoomRecord,
    store: Store,
    log: Logger,
    metrics: Metrics,
    opts: RoomOptions = DEFAULT_ROOM_OPTIONS,
  ): Room {
    const start = opts.clock.monotonic()
    const roomLog = log.child?.({ room: record.id }) ?? log
    const loaded = loadDocument(record.id, store, roomLog)
    const context = { id: record.id, store, log: roomLog, metrics, opts }
    const room = new Room(record, loaded, context)
    roomLog.info('room loaded', {
      seq: loaded.seq,
      nodes: loaded.doc.size,
      ms: Math.round(opts.clock.monotonic() - start),
      ...(loaded.unverified > 0 && { unverified: loaded.unverified }),
    })
    return room
  }

  private constructor(record: RoomRecord, loaded: LoadedDoc, context: RoomContext) {
    this.id = record.id
    this.name = record.name
    this.createdAt = record.createdAt
    this.kind = record.kind ?? 'full'
    this.liveMajor = record.liveMajor ?? LEGACY_LIVE_MAJOR
    this.lastActivity = context.opts.clock.now()
    this.context = context
    this.leases = new EditLeases(context.opts.editLeaseMs)
    this.peers = new RoomPeers(context, this.leases)
    this.sequencer = new Sequencer(context, loaded.doc, loaded.seq, this.peers, this.leases)
    this.snapshots = new Snapshots(context, this.sequencer, loaded.seq - record.snapshotSeq)
    this.sequencer.onCommit = (bytes) => this.snapshots.batchCommitted(bytes)
    this.words = new InstallationSecrets(context)
    this.bans = new Bans(context)
    this.hostTools = new HostTools(context, this.peers, this.bans)
    const { perSecond, burst } = VIEWER_JOINS
    this.viewerJoins = new TokenBucket(perSecond, burst, context.opts.clock)
  }

  // ---- who is here ----

  /** The installation id that a newcomer may keep. */
  installation(
    peerId: string | undefined,
    word: string | undefined,
    as: Role | 'host',
  ): string | null {
    if (peerId === undefined) return null
    return this.words.proves(peerId, word, as) ? peerId : null
  }

  /** The welcome must be the newcomer's first message: send it before anything else runs. */
  join(
    peer: RoomPeer,
    lastSeq: number | null | undefined,
  ): WelcomeMessage | { error: JoinRefusal } {
    if (!peer.info.host && this.bans.isBanned(peer)) return { error: 'banned' }
    if (peer.role === 'viewer' && !this.viewerJoins.take()) return { error: 'rate_limited' }
    this.replaceOlder(peer)
    if (!peer.info.host && this.peers.size >= this.placesFor(peer.role)) {
      return { error: 'room_full' }
    }

    const welcome: WelcomeMessage = {
      t: 'welcome',
      v: PROTOCOL_VERSION,
      checksum: CHECKSUM_VERSION,
      features: [...FEATURES],
      epoch: this.context.store.epoch,
      clientId: peer.clientId,
      role: peer.role,
      room: this.info(),
      seq: this.currentSeq,
      sum: this.sequencer.doc.checksum(),
      peers: this.peerList(),
    }
    const catchup = typeof lastSeq === 'number' ? this.catchupAfter(lastSeq) : null
    if (catchup) welcome.catchup = catchup
    else welcome.snapshot = this.sequencer.doc.snapshotView()

    this.broadcast({ t: 'peer-join', peer: peer.info })
    this.peers.add(peer)
    this.touch()
    this.context.log.info('peer joined', {
      client: peer.clientId,
      name: peer.info.name,
      kind: peer.info.kind,
      catchup: catchup?.length ?? null,
    })
    return welcome
  }

  leave(clientId: string): void {
    if (this.peers.leave(clientId)) this.touch()
  }

  /** Puts a connection back without a welcome or an announcement; false when the room is full. */
  restorePeer(peer: RoomPeer): boolean {
    if (this.peers.has(peer)) return true
    if (this.peers.size >= this.context.opts.maxPeers) return false
    this.peers.add(peer)
    return true
  }

  get peerCount(): number {
    return this.peers.size
  }

  peerList(): PeerInfo[] {
    return this.peers.peerList()
  }

  info(): WelcomeMessage['room'] {
    const { id, name, createdAt, kind, liveMajor } = this
    return { id, name, createdAt, kind, liveMajor }
  }

  // ---- what peers tell each other ----

  broadcast(message: RelayMessage, except?: string): void {
    this.peers.broadcast(message, except)
  }

  setIdentity(
    peer: RoomPeer,
    name: string,
    color?: string,
    live?: LiveInfo,
    picture?: string | null,
  ): void {
    this.peers.setIdentity(peer, name, color, live, picture)
  }

  setFocus(peer: RoomPeer, focus: Focus | null): void {
    this.peers.setFocus(peer, focus)
  }

  direct(from: RoomPeer, to: string, body: Uint8Array): boolean {
    return this.peers.direct(from, to, body)
  }

  // ---- the document ----

  submit(peer: RoomPeer, b: string, ops: readonly DocOp[], kind: BatchKind = {}): void {
    if (this.isBroken || !this.peers.has(peer)) return
    this.touch()
    this.sequencer.submit(peer, b, ops, kind)
  }

  catchupAfter(lastSeq: number): BatchRecord[] | null {
    return this.sequencer.catchupAfter(lastSeq)
  }

  refuseBatch(b: string): void {
    this.sequencer.refused.add(b)
  }

  get currentSeq(): number {
    return this.sequencer.seq
  }

  get nodeCount(): number {
    return this.sequencer.doc.size
  }

  /** About the bytes that the session takes in memory. */
  get memory(): number {
    return this.sequencer.memory
  }

  forgetBatches(): void {
    this.sequencer.forgetBatches()
  }

  get isBroken(): boolean {
    return this.sequencer.broken
  }

  get refusedBatches(): ReadonlySet<string> {
    return this.sequencer.refused
  }

  sweepLeases(now = this.context.opts.clock.monotonic()): void {
    this.leases.sweepLeases(now)
  }

  get leaseCount(): number {
    return this.leases.leaseCount
  }

  /** By default the number of the last batch, with the document after it, as JSON in pieces. */
  snapshotJson(fields: object = { seq: this.currentSeq }): Iterable<Buffer> {
    return withSnapshot(fields, snapshotJson(this.sequencer.doc))
  }

  get unsnapshotted(): number {
    return this.snapshots.unsnapshotted
  }

  snapshotSoon(): void {
    this.snapshots.snapshotSoon()
  }

  persistSnapshot(): void {
    this.snapshots.persistSnapshot()
  }

  // ---- the host ----

  remove(by: RoomPeer, rid: string, clientId: string, ban: boolean): Removal {
    const removal = this.hostTools.remove(by, rid, clientId, ban)
    if (removal.removed.length > 0) this.touch()
    return removal
  }

  unban(by: RoomPeer, rid: string, id: string): ReplyMessage {
    return this.hostTools.unban(by, rid, id)
  }

  listBans(by: RoomPeer, rid: string): ReplyMessage {
    return this.hostTools.listBans(by, rid)
  }

  /** Gives everyone but the host who asked the new key of their own role. */
  sendKeys(keys: { editor: string; viewer: string }, except: string): void {
    const texts = {
      editor: encode({ t: 'key', key: keys.editor }),
      viewer: encode({ t: 'key', key: keys.viewer }),
    }
    for (const peer of this.peers.all()) {
      if (peer.clientId !== except) peer.send(texts[peer.role])
    }
  }

  // ---- the end ----

  closeAll(code: number, reason: string, notice?: RelayMessage): void {
    this.context.opts.work.cancel(this.sequencer)
    this.peers.closeAll(code, reason, notice)
  }

  /** The guests see the host go before the room is emptied. */
  hostLeft(): void {
    for (const peer of this.peers.all()) if (peer.info.host) this.leave(peer.clientId)
  }

  /** Viewers leave some to those who edit. */
  private placesFor(role: Role): number {
    const { maxPeers } = this.context.opts
    return role === 'viewer' ? Math.ceil(maxPeers * VIEWERS_PART) : maxPeers
  }

  /** A computer may come back before its old connection was noticed dead. */
  private replaceOlder(newcomer: RoomPeer): void {
    const { log, metrics } = this.context
    if (newcomer.peerId === null) return
    for (const older of this.peers.all()) {
      if (older.peerId !== newcomer.peerId || older.clientId === newcomer.clientId) continue
      // A viewer's id isn't proven, and others may know it.
      if (older.word !== newcomer.word && !newcomer.info.host) continue
      if (older.info.host && !newcomer.info.host) {
        log.warn("a hello with the host's installation ID and no owner key: the host stays", {
          client: newcomer.clientId,
        })
        metrics.inc('kestrin_host_replacements_refused_total')
        continue
      }
      log.info('peer replaced by its new connection', {
        client: older.clientId,
        by: newcomer.clientId,
        name: older.info.name,
      })
      metrics.inc('kestrin_peers_replaced_total')
      this.leave(older.clientId)
      older.close(REPLACED_CLOSE, 'replaced by a newer connection from the same computer')
    }
  }

  private touch(): void {
    this.lastActivity = this.context.opts.clock.now()
  }
}
