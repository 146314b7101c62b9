// The client of one session on a relay. An edit shows immediately in the optimistic document and is
// sent later; others' edits are applied beneath it. This class is the facade over the connection, the
// documents, the peers and the host's requests, which know nothing of each other.
import { Emitter, messageOf, newId, noopLogger, systemClock } from '../base/index.ts'
import type { Clock, Logger } from '../base/index.ts'
import { CHECKSUM_VERSION } from '../document/index.ts'
import type { ApplyResult, Doc, DocOp, DocSnapshot } from '../document/index.ts'
import type { MergeSettings } from '../merge/index.ts'
import {
  FATAL_ERRORS,
  PROTOCOL_VERSION,
  decodeDirect,
  encodeDirect,
  parseServerMessage,
} from '../protocol/index.ts'
import type {
  BatchRecord,
  ErrorMessage,
  Focus,
  HelloMessage,
  HostRequest,
  Identity,
  LiveInfo,
  PeerInfo,
  RelayMessage,
  ReplyMessage,
  Role,
  WelcomeMessage,
} from '../protocol/index.ts'
import { LIMITS } from '../schema/index.ts'
import {
  DIFFERENT_CHECKSUMS,
  REPLACED,
  UNREADABLE_SESSION,
  versionMismatch,
} from './client-errors.ts'
import { DocumentSync } from './document-sync.ts'
import type { HeldPreview } from './held-previews.ts'
import { HostRequests, NOT_CONNECTED, OLD_SERVER } from './host-requests.ts'
import { LostBatches } from './lost-batches.ts'
import type { BatchDate } from './lost-batches.ts'
import { OwnPresence } from './own-presence.ts'
import { PeerTable } from './peer-table.ts'
import { RelayClock } from './relay-clock.ts'
import { RelayLink } from './relay-link.ts'
import type {
  SyncClientOptions,
  SyncError,
  SyncEvents,
  SyncStatus,
  UnsharedWork,
  ClientSocket,
} from './types.ts'

const READ_ONLY = 'This session link is read-only'
const LEFT = 'You left the session.'
const RELOADED_CLOSE = 1011
const OLD_RELAY_RETRY_MS = 30_000
const HELLO_OVERDUE = 'expected hello'
const MOST_FAILURES = 3
const FAILURE_WINDOW_MS = 60_000
const ARRIVAL_LOOK_MS = 1000
/** Keep-alives are smaller, and bring nothing of the session. */
const LEAST_ARRIVAL_BYTES = 1024

type WithoutRid<T> = T extends unknown ? Omit<T, 'rid'> : never

export class SyncClient extends Emitter<SyncEvents> {
  private readonly options: SyncClientOptions
  private readonly clock: Clock
  private readonly logger: Logger
  private readonly link: RelayLink
  private readonly documents: DocumentSync
  private readonly presence: OwnPresence
  private readonly table = new PeerTable()
  private readonly relayClock = new RelayClock()
  private readonly requests: HostRequests

  private sessionKey: string
  private welcome: WelcomeFacts | null = null
  private joined = false
  private wantsSnapshot = false
  private readonly lost = new LostBatches()
  private failures: number[] = []

  constructor(options: SyncClientOptions) {
    super()
    this.options = options
    this.clock = options.clock ?? systemClock
    this.logger = options.logger ?? noopLogger
    this.sessionKey = options.key
    this.presence = new OwnPresence(options.identity, this.clock, (message) => {
      if (this.status === 'synced') this.send(message)
    })
    this.requests = new HostRequests(this.clock)
    this.documents = new DocumentSync({
      clock: this.clock,
      logger: this.logger,
      newId: options.newId ?? newId,
      flushDelayMs: options.flushDelayMs ?? 15,
      maxOpsPerBatch: options.maxOpsPerBatch ?? LIMITS.maxOpsPerBatch,
      author: () => {
        const { name } = this.presence.identity
        return { name, ...(options.peer && { peer: options.peer }) }
      },
      isSynced: () => this.status === 'synced',
      send: (text) => {
        const sent = this.link.send(text)
        if (sent) this.link.watch()
        return sent
      },
      emit: (event, ...args) => this.emit(event, ...args),
      resynchronise: (reason, fullSnapshot) => this.resynchronise(reason, fullSnapshot),
    })
    this.link = new RelayLink(
      {
        url: options.url,
        createSocket: options.createSocket ?? platformSocket,
        clock: this.clock,
        random: options.random ?? Math.random,
        logger: this.logger,
        reconnect: { enabled: true, initialMs: 500, maxMs: 15_000, ...options.reconnect },
        heartbeatMs: options.heartbeatMs ?? 15_000,
        timeoutMs: options.timeoutMs ?? 45_000,
        answerMs: options.answerMs ?? 10_000,
        probeMs: options.probeMs ?? 8000,
      },
      {
        status: (status, info) => this.emit('status', status, info),
        opened: () => this.sayHello(),
        text: (text) => this.receive(text),
        direct: (bytes) => this.receiveDirect(bytes),
        ping: () => this.ping(),
        lost: () =>
          this.requests.failAll('The connection to the session was lost. Try again in a moment.'),
        replaced: () => this.fail(REPLACED),
        waitingSince: () => {
          return this.documents.outbox.pending.find(({ sentAt }) => sentAt !== undefined)?.sentAt
        },
        hasPending: () => this.documents.outbox.pending.length > 0,
      },
    )
  }

  // ---- the connection ----

  get status(): SyncStatus {
    return this.link.status
  }

  get lastClose(): { code: number; reason: string } | null {
    return this.link.lastClose
  }

  /** Whether this client was ever in the session, or starts from a stored state of it. */
  get joinedOnce(): boolean {
    return this.joined
  }

  get key(): string {
    return this.sessionKey
  }

  setKey(key: string): void {
    this.sessionKey = key
  }

  connect(): void {
    this.link.connect()
  }

  /** Stops permanently; the documents and what is unsent stay for the next `connect`. */
  close(): void {
    this.documents.stop()
    this.presence.stop()
    this.requests.failAll(LEFT)
    this.link.close()
  }

  /** A hint that the connection may have changed, such as "the computer woke up". */
  checkConnection(reason: string): void {
    this.link.check(reason)
  }

  /** Bytes of the session that have arrived while it is being loaded. */
  get arriving(): number {
    return this.status === 'connecting' ? this.link.arriving : 0
  }

  /** Rejects once nothing of the session has arrived for so long: a large one may take minutes. */
  whenSynced(timeoutMs = 30_000): Promise<void> {
    if (this.status === 'synced') return Promise.resolve()
    let movedAt = this.clock.monotonic()
    let arrived = 0
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void): void => {
        for (const stop of stops) stop()
        settle()
      }
      const stops = [
        this.on('synced', () => finish(resolve)),
        this.on('error', ({ fatal, message }) => {
          if (fatal) finish(() => reject(new Error(message)))
        }),
        this.on('status', (status) => {
          if (status === 'closed') finish(() => reject(new Error(LEFT)))
        }),
        this.clock.every(Math.min(ARRIVAL_LOOK_MS, timeoutMs), () => {
          const now = this.clock.monotonic()
          const { arriving } = this
          const moved = arriving - arrived >= LEAST_ARRIVAL_BYTES
          // A new connection begins at 0 again.
          if (moved || arriving < arrived) arrived = arriving
          if (moved) movedAt = now
          else if (now - movedAt >= timeoutMs)
            finish(() => reject(new Error(`could not join the session within ${timeoutMs} ms`)))
        }),
      ]
    })
  }

  /** Starts from a document stored earlier, so that only what was missed is fetched. */
  restore(state: { snapshot: DocSnapshot; seq: number; batchDates: readonly BatchDate[] }): void {
    if (this.status !== 'idle') throw new Error('restore() must be called before connect()')
    this.documents.restore(state.snapshot, state.seq)
    this.joined = true
    this.lost.dates = [...state.batchDates]
  }

  // ---- the documents ----

  /** What the person sees. */
  get doc(): Doc {
    return this.documents.replica.optimistic
  }

  /** The relay's order of batches up to `seq`. */
  get confirmedDoc(): Doc {
    return this.documents.replica.confirmed
  }

  get seq(): number {
    return this.documents.replica.seq
  }

  /** To be restored with the document: they tell this session from another copy of it. */
  get batchDates(): BatchDate[] {
    return [...this.lost.dates]
  }

  get lastCatchup(): BatchRecord[] | null {
    return this.documents.history.missed
  }

  /** Whether this person wrote the key in an earlier run, and nobody else has since. */
  wroteBefore(id: string, key: string): boolean {
    return this.documents.history.isOwn(id, key)
  }

  /** Shows the operations at once and sends what took effect. */
  submit(ops: DocOp[], options: { decision?: boolean; sync?: boolean } = {}): ApplyResult[] {
    if (this.role === 'viewer') throw new Error(READ_ONLY)
    return this.documents.submit(
      ops,
      options.decision ? 'decision' : options.sync ? 'sync' : 'edit',
    )
  }

  /**
   * Sends what is about something that the session has lost meanwhile: the gesture that it is a part of may have
   * to be refused with it.
   */
  submitLate(op: DocOp): void {
    if (this.role !== 'viewer' && this.status === 'synced') this.documents.submitLate(op)
  }

  /** Own operations that the relay hasn't confirmed; held previews don't count. */
  get pendingOps(): number {
    return this.documents.pendingOps
  }

  hasPendingWrite(id: string, key: string): boolean {
    return this.documents.writes.has(id, key)
  }

  unconfirmedOps(): DocOp[] {
    return this.documents.localOps()
  }

  unconfirmedEdits(): DocOp[] {
    return this.documents.localOps({ held: false })
  }

  /** What the person changed that hasn't been sent, as during a merge. */
  unsentEdits(): DocOp[] {
    return this.documents.outbox.queuedOps('edit')
  }

  whenIdle(timeoutMs = 30_000): Promise<void> {
    return this.documents.whenIdle(timeoutMs)
  }

  get isMerging(): boolean {
    return this.documents.merge.isActive
  }

  /**
   * Merges work done without the session, given as the document before and after it. Gives the new clips of which the
   * session's cuts leave nothing.
   */
  mergeOffline(base: Doc, mine: Doc, settings: MergeSettings = {}): ReadonlySet<string> {
    if (this.status !== 'synced') throw new Error('mergeOffline() needs a synced client')
    if (this.role === 'viewer') throw new Error(READ_ONLY)
    return this.documents.mergeOffline(base, mine, settings)
  }

  /** Asked before a collaborator's delete takes something: what does the session not know yet? */
  setUnshared(unshared: (() => UnsharedWork | null) | null): void {
    this.documents.unshared = unshared
  }

  // ---- held previews: shown here, never sent ----

  hold(id: string, ops: DocOp[]): void {
    this.documents.replaceHolds([], [[id, ops]])
  }

  unhold(id: string): void {
    this.documents.replaceHolds([id], [])
  }

  /** Ends and shows any number of previews as one change. */
  replaceHolds(ended: readonly string[], shown: readonly HeldPreview[] = []): void {
    this.documents.replaceHolds(ended, shown)
  }

  /** Releases previews and runs a send of the decided operations as one step. */
  unholdInto(id: string | readonly string[], send: () => void): void {
    this.documents.unholdInto([id].flat(), send)
  }

  holds(): string[] {
    return this.documents.held.ids()
  }

  heldOps(id: string): DocOp[] | undefined {
    return this.documents.held.get(id)
  }

  holdsTouchedBy(op: DocOp): string[] {
    return this.documents.held.touchedBy(op, this.doc)
  }

  /** Conflict records that the session had no space for. */
  get unrecorded(): ReadonlySet<string> {
    return this.documents.held.unrecorded
  }

  // ---- people ----

  get clientId(): string | undefined {
    return this.welcome?.clientId
  }

  get role(): Role | undefined {
    return this.welcome?.role
  }

  get room(): WelcomeMessage['room'] | undefined {
    return this.welcome?.room
  }

  get features(): string[] {
    return this.welcome?.features ?? []
  }

  /** The others in the session, never this client. */
  get peers(): PeerInfo[] {
    return this.table.list()
  }

  get identity(): Readonly<Identity> {
    return this.presence.identity
  }

  /** The program that this peer works in. The relay learns it with the next hello. */
  setApp(app: string): void {
    this.presence.identity = { ...this.identity, app }
  }

  /** A colour or picture not given stays; a picture of null is removed. */
  setIdentity(name: string, color?: string, picture?: string | null): void {
    this.presence.setIdentity(name, color, picture)
  }

  setLive(live: LiveInfo): void {
    this.presence.setLive(live)
  }

  setFocus(focus: Focus | null): void {
    this.presence.setFocus(focus)
  }

  /** The relay's reply, whatever it says: the caller looks at `ok`. */
  async request(message: WithoutRid<HostRequest>): Promise<ReplyMessage> {
    if (this.status !== 'synced') throw new Error(NOT_CONNECTED)
    if (!this.features.includes('host-tools')) throw new Error(OLD_SERVER)
    const rid = (this.options.newId ?? newId)()
    if (!this.send({ ...message, rid })) throw new Error(NOT_CONNECTED)
    return this.requests.wait(rid)
  }

  /** Whether the frame was handed to the socket. */
  sendDirect(to: string, body: Uint8Array): boolean {
    const offered = this.features.includes('direct')
    if (this.status !== 'synced' || !this.link.isOpen || !offered) return false
    try {
      return this.link.send(encodeDirect(to, body))
    } catch (error) {
      this.logger.warn('a direct message could not be sent', { error: messageOf(error) })
      return false
    }
  }

  /** Bytes that the socket still holds, for callers that pace themselves. */
  get buffered(): number {
    return this.link.buffered
  }

  // ---- the relay's clock ----

  get clockOffset(): number | null {
    return this.relayClock.offset
  }

  toRelayTime(localMs: number): number | null {
    return this.relayClock.toRelay(localMs)
  }

  fromRelayTime(relayMs: number): number | null {
    return this.relayClock.fromRelay(relayMs)
  }

  // ---- messages ----

  private send(message: object): boolean {
    return this.link.send(JSON.stringify(message))
  }

  private ping(): void {
    this.link.send(JSON.stringify({ t: 'ping', ts: this.clock.now() }), 'ping')
  }

  private sayHello(): void {
    const { peer, peerWord, appVersion, os, owner, account, room } = this.options
    const hello: HelloMessage = {
      t: 'hello',
      v: PROTOCOL_VERSION,
      room,
      key: this.sessionKey,
      lastSeq: this.lost.asksAfter ?? (this.joined && !this.wantsSnapshot ? this.seq : null),
      identity: this.presence.identity,
      ...(peer && { peer }),
      ...(peer && peerWord && { peerWord }),
      ...(appVersion && { appVersion }),
      ...(os && { os }),
      ...(owner && { owner }),
      ...(account && { account }),
    }
    this.send(hello)
  }

  private receive(text: string): void {
    try {
      const message = parseServerMessage(text)
      if (typeof message !== 'string') this.handle(message)
      else if (message.startsWith('unsupported batch')) throw new Error(message)
      else this.logger.warn('ignoring malformed relay message', { error: message })
    } catch (error) {
      this.noteFailure(error)
    }
  }

  private handle(message: RelayMessage): void {
    switch (message.t) {
      case 'welcome':
        this.handleWelcome(message)
        break
      case 'batch':
        if (!this.joined) break
        this.documents.handleBatch(message)
        if (message.seq === this.seq) this.lost.note(message)
        break
      case 'ack':
        this.documents.handleAck(message)
        break
      case 'reject':
        this.documents.handleReject(message)
        break
      case 'reply':
        this.requests.answer(message)
        break
      case 'pong':
        this.relayClock.sample(message.ts, message.now, this.clock.now())
        break
      case 'key':
        this.sessionKey = message.key
        this.emit('key', message.key)
        break
      case 'error':
        this.handleError(message)
        break
      default: {
        const changed = this.table.apply(message)
        if (message.t === 'peer-removed') {
          const { clientId, name, by, ban } = message
          this.emit('removed', { clientId, name, by, ban })
        }
        if (changed) this.emit('peers', this.peers)
      }
    }
  }

  private handleWelcome(welcome: WelcomeMessage): void {
    if (welcome.v !== PROTOCOL_VERSION) {
      this.refuseRelay(welcome.v)
      // This relay let us in, so it won't close the connection itself.
      if (!this.link.isStopped) this.link.drop('the relay speaks another protocol version')
      return
    }
    if (welcome.checksum !== undefined && welcome.checksum !== CHECKSUM_VERSION) {
      this.fail(DIFFERENT_CHECKSUMS)
      return
    }
    const { documents } = this
    const before = this.confirmedDoc
    // Others may have taken it past our own number while that was being asked.
    const isOlder = this.mayMerge && (welcome.seq < this.seq || this.lost.isAsking)
    const othersWorked = isOlder && this.lost.othersWorked(welcome)
    if (othersWorked === null) {
      this.resynchronise('the session came back without its newest changes', true)
      return
    }
    // Taken now: the welcome changes the confirmed document under it.
    const work = isOlder || this.mustMerge(welcome) ? documents.merge.takeWork() : null
    this.link.markWelcomed()
    const { clientId, role, room, features = [] } = welcome
    this.welcome = { clientId, role, room, features }
    this.table.replace(welcome.peers)

    const drift = documents.takeWelcome(welcome, work)
    if (drift) {
      if (this.mayMerge) this.lost.noteOvertaken(welcome.seq)
      this.resynchronise(drift, true)
      return
    }
    const local = this.confirmedDoc.checksum()
    if (local !== welcome.sum) {
      this.logger.error('snapshot checksum mismatch', { local, relay: welcome.sum })
      this.fail(DIFFERENT_CHECKSUMS)
      return
    }
    if (work && isOlder) documents.bringBack(work, before, othersWorked)
    if (isOlder) this.lost.startAnew()
    const now = this.clock.now()
    const wholeSession = { seq: welcome.seq, at: this.toRelayTime(now) ?? now }
    for (const batch of welcome.catchup ?? [wholeSession]) this.lost.note(batch)
    const returning = this.joined
    this.joined = true
    this.wantsSnapshot = false
    // A relay whose disk is full sends everyone away after each change, and loads the session again.
    if (this.link.lastClose?.code !== RELOADED_CLOSE) this.link.resetAttempts()
    this.link.lastClose = null
    documents.resume(work)
    if (returning) documents.showMissed()
    else documents.rebuildQuietly()
    // A change listener may have closed the client.
    if (!this.link.isWelcomed) return
    documents.sendPending()
    this.link.synced(welcome.keepalive)
    this.ping()
    this.presence.resend()
    this.emit('peers', this.peers)
    if (!this.link.isWelcomed) return
    this.emit('synced', welcome)
    documents.reportMissedDrops()
    documents.merge.sendNext()
    documents.flush()
    documents.checkIdle()
  }

  /** Whether the person has work that the session, which went on without them, may not take as it is. */
  private mustMerge(welcome: WelcomeMessage): boolean {
    const { outbox } = this.documents
    const missed = welcome.catchup ?? []
    const othersWrote =
      welcome.snapshot !== undefined || !this.joined || missed.some(({ b }) => !outbox.find(b))
    // A relay that only loaded the session again has what we have.
    if (this.link.closeCode === RELOADED_CLOSE && !othersWrote) return false
    return this.mayMerge && this.documents.hasUnsent()
  }

  private get mayMerge(): boolean {
    return this.joined && this.options.merge !== false && this.role !== 'viewer'
  }

  private handleError(message: ErrorMessage): void {
    const { code, message: text, removed } = message
    if (code === 'version_mismatch') {
      this.refuseRelay(message.relayVersion ?? PROTOCOL_VERSION - 1)
    } else if (code === 'bad_request' && text === HELLO_OVERDUE) {
      // Our hello is always the first message, so the connection has stalled: the next one may do better.
      this.link.drop('the relay got no hello in time')
    } else if (code === 'removed') {
      const by = typeof removed?.by === 'string' ? removed.by : 'The host'
      const dropped = this.documents.forgetUnsent()
      this.fail({
        code,
        message: text,
        fatal: true,
        removed: { by, ban: removed?.ban === true, dropped },
      })
    } else this.fail({ code, message: text, fatal: message.fatal || FATAL_ERRORS.has(code) })
  }

  private refuseRelay(relayVersion: number): void {
    const error = versionMismatch(relayVersion)
    if (!error.fatal) this.link.nextRetryMs = OLD_RELAY_RETRY_MS
    this.fail(error)
  }

  private fail(error: SyncError): void {
    const { code, message } = error
    if (error.fatal) this.logger.error('relay error', { code, message })
    else this.logger.warn('relay error', { code, message })
    this.emit('error', error)
    if (error.fatal) this.close()
  }

  /** A message that could not be handled: what we have may be wrong, so all is loaded again. */
  private noteFailure(error: unknown): void {
    const now = this.clock.monotonic()
    this.failures = [...this.failures.filter((at) => now - at <= FAILURE_WINDOW_MS), now]
    this.logger.error('could not handle a relay message', { error: messageOf(error) })
    if (this.failures.length >= MOST_FAILURES) this.fail(UNREADABLE_SESSION)
    else this.resynchronise('a relay message could not be handled', true)
  }

  private resynchronise(reason: string, fullSnapshot: boolean): void {
    this.logger.warn('resynchronizing with the relay', { reason, fullSnapshot })
    if (fullSnapshot) {
      this.wantsSnapshot = true
      // The confirmed document may already have what the optimistic one lacks: offline work taken from
      // their difference would undo it.
      this.documents.replica.wasRebased = true
    }
    this.link.resetAttempts()
    this.link.drop(reason)
  }

  private receiveDirect(bytes: Uint8Array): void {
    const frame = decodeDirect(bytes)
    if (!frame) {
      this.logger.warn('ignoring a malformed direct message', { bytes: bytes.length })
      return
    }
    this.emit('direct', frame.peer, frame.body)
  }
}

type WelcomeFacts = Pick<WelcomeMessage, 'clientId' | 'role' | 'room'> & { features: string[] }

// The default socket: the platform's own WebSocket.
function platformSocket(url: string): ClientSocket {
  const WebSocket = (globalThis as { WebSocket?: new (url: string) => ClientSocket }).WebSocket
  if (!WebSocket) throw new Error('No WebSocket implementation available')
  return new WebSocket(url)
}
