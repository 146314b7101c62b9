// One peer on the relay, from the accepted WebSocket until it closes: it waits for the hello, joins
// the session's room, and is from then on the peer to that room. What arrives is measured against
// the limits before it is read, and checked before anything acts on it.
import {
  BANNED_TEXT,
  type BatchRecord,
  type Cancel,
  type ClientMessage,
  type HelloMessage,
  type Logger,
  type OpsMessage,
  PROTOCOL_VERSION,
  type PeerInfo,
  type RejectCode,
  type RelayErrorCode,
  type RelayMessage,
  type Role,
  decodeDirect,
  parseClientMessage,
} from '@vantoro/core'
import { errorText } from '../logger.ts'
import type { Metrics } from '../metrics.ts'
import { type ConnectionLimits, DEFAULT_CONNECTION_LIMITS, VIEWER_LIMITS } from '../rate-limits.ts'
import {
  type JoinRefusal,
  type Room,
  type RoomManager,
  type RoomPeer,
  encode,
} from '../room/index.ts'
import { Budgets } from './budgets.ts'
import { type Refusal, admit, noSuchSession, peerColor } from './hello.ts'
import { answerHost } from './host-requests.ts'
import { batchIdOf, isNestedTooDeep } from './message-text.ts'
import { PeerLink } from './peer-link.ts'
import type { PeerSocket } from './peer-socket.ts'

const CLOSE_CODES: Partial<Record<RelayErrorCode | 'update_required', number>> = {
  unauthorized: 4401,
  not_found: 4404,
  live_version: 4409,
  removed: 4410,
  banned: 4411,
  rekeyed: 4412,
  update_required: 4426,
}
const REFUSED_CLOSE = 4400
const FAILED_CLOSE = 1011

const JOIN_REFUSALS: Record<JoinRefusal, string> = {
  banned: BANNED_TEXT,
  room_full: 'this session is full',
  rate_limited: 'many people are joining this session; trying again',
}
const OLD_CLIENT = 'This Vantoro app is older than the session server. Update it.'
const OLD_RELAY = 'The session server runs an older Vantoro. Update the computer that runs it.'

export class Connection implements RoomPeer {
  clientId = ''
  peerId: string | null = null
  word: string | null = null
  account: string | null = null
  role: Role = 'viewer'
  /** Made when the peer joins; no room sees the connection before. */
  info!: PeerInfo
  private room: Room | null = null
  private readonly rooms: RoomManager
  private readonly log: Logger
  private readonly metrics: Metrics
  private readonly remote: string
  private readonly limits: ConnectionLimits
  private readonly link: PeerLink
  private budgets: Budgets
  private readonly stopHelloTimer: Cancel

  constructor(
    ws: PeerSocket,
    rooms: RoomManager,
    log: Logger,
    metrics: Metrics,
    remote: string,
    limits: ConnectionLimits = DEFAULT_CONNECTION_LIMITS,
  ) {
    this.rooms = rooms
    this.log = log
    this.metrics = metrics
    this.remote = remote
    this.limits = limits
    const who = () => ({ client: this.clientId, remote })
    this.link = new PeerLink(ws, log, metrics, limits, rooms.clock, who)
    this.budgets = new Budgets(limits, rooms.clock)
    this.stopHelloTimer = rooms.clock.after(limits.helloTimeoutMs, () => {
      this.fail('bad_request', 'expected hello', true)
    })
    ws.on('message', (data, isBinary) => this.receive(data, isBinary))
    ws.on('close', () => this.onClose())
    ws.on('error', (error) => log.debug('socket error', { error: errorText(error), remote }))
  }

  // ---- what a room does with a peer ----

  get roundTripMs(): number {
    return this.link.roundTripMs
  }

  send(text: string): void {
    this.link.send(text)
  }

  sendDirect(frame: Uint8Array): boolean {
    return this.link.sendDirect(frame)
  }

  close(code: number, reason: string): void {
    this.link.close(code, reason)
  }

  // ---- what the relay's server does with a connection ----

  get joined(): boolean {
    return this.room !== null
  }

  beat(): void {
    this.link.beat()
  }

  terminate(): void {
    this.link.terminate()
  }

  /** The peer sent more than a hello may hold before it said one. */
  refuseLongHello(): void {
    if (this.link.closing) return
    this.metrics.inc('kestrin_messages_rejected_total')
    this.fail('too_large', 'expected a hello', true)
  }

  // ---- what arrives ----

  private receive(data: Uint8Array, isBinary: boolean): void {
    if (this.link.closing) return
    // Before it is decoded or parsed: both stall the relay for everybody.
    if (
      this.room &&
      !isBinary &&
      this.role === 'viewer' &&
      data.length > this.limits.maxViewerBytes
    ) {
      this.metrics.inc('kestrin_messages_rejected_total')
      return this.fail('too_large', 'a viewer has nothing that large to send', true)
    }
    try {
      if (isBinary) this.onBinary(data)
      else this.onMessage(Buffer.from(data.buffer, data.byteOffset, data.length).toString())
    } catch (error) {
      // One peer's message must never end the relay for all.
      this.log.error('handling a message failed', { error: errorText(error), remote: this.remote })
      this.close(FAILED_CLOSE, 'internal error')
    }
  }

  private onMessage(text: string): void {
    if (!this.room && text.length > this.limits.maxHelloBytes) return this.refuseLongHello()
    if (!this.budgets.takeText(text)) {
      return this.refuseText(text, 'rate_limited', 'too many messages', false)
    }
    const message = isNestedTooDeep(text) ? 'nested too deeply' : parseClientMessage(text)
    if (typeof message === 'string') {
      return this.refuseText(text, 'bad_request', message, !this.room)
    }
    if (this.room) return this.onJoinedMessage(this.room, message)
    if (message.t === 'hello') this.onHello(message)
    else this.fail('bad_request', 'expected hello', true)
  }

  private onJoinedMessage(room: Room, message: ClientMessage): void {
    switch (message.t) {
      case 'hello':
        return this.fail('bad_request', 'already joined', false)
      case 'ops':
        return this.onOps(room, message)
      case 'presence':
        return room.setFocus(this, message.focus)
      case 'identity':
        return room.setIdentity(this, message.name, message.color, message.live, message.picture)
      case 'ping':
        return this.sendMsg({ t: 'pong', ts: message.ts, now: this.rooms.clock.now() })
      default:
        if (!this.budgets.takeRequest()) {
          return this.fail('rate_limited', 'too many requests', false)
        }
        return this.sendMsg(answerHost(this.rooms, room, this, message, this.log))
    }
  }

  private onOps(room: Room, { b, ops, sync, merge }: OpsMessage): void {
    if (this.budgets.takeOps(ops.length)) {
      room.submit(this, b, ops, { sync: sync === true, merge })
      return
    }
    this.metrics.inc('kestrin_messages_rejected_total')
    this.reject(b, 'rate_limited', 'too many operations; slow down')
  }

  private onBinary(frame: Uint8Array): void {
    if (!this.room) {
      this.metrics.inc('kestrin_messages_rejected_total')
      return this.fail('bad_request', 'expected hello', true)
    }
    const direct = decodeDirect(frame)
    if (!direct) this.fail('bad_request', 'malformed direct message', false)
    if (
      direct &&
      this.budgets.takeDirect(frame) &&
      this.room.direct(this, direct.peer, direct.body)
    ) {
      this.metrics.inc('kestrin_direct_messages_total')
      this.metrics.inc('kestrin_direct_bytes_total', frame.length)
    } else {
      this.metrics.inc('kestrin_direct_dropped_total')
    }
  }

  private onClose(): void {
    this.stopHelloTimer()
    this.room?.leave(this.clientId)
    this.room = null
  }

  // ---- the hello ----

  private onHello(hello: HelloMessage): void {
    this.stopHelloTimer()
    if (hello.v !== PROTOCOL_VERSION) return this.refuseVersion(hello)
    const admission = admit(this.rooms, hello)
    if ('code' in admission) return this.refuse(admission)
    const { record, role } = admission

    let room: Room | null
    try {
      room = this.rooms.get(record.id)
    } catch (error) {
      this.log.error('failed to load room', { room: record.id, error: errorText(error) })
      this.fail('internal', 'session could not be loaded; retrying', false)
      return this.close(FAILED_CLOSE, 'session could not be loaded')
    }
    if (!room) return this.refuse(noSuchSession(record.id))

    const host = hello.owner !== undefined && this.rooms.isHostKey(record, hello.owner)
    if (hello.owner !== undefined && !host) {
      this.log.info("a hello's owner key isn't this session's", { room: record.id })
    }
    this.clientId = this.rooms.newId()
    this.peerId = room.installation(hello.peer, hello.peerWord, host ? 'host' : role)
    this.word = hello.peerWord ?? null
    this.account = hello.account ?? null
    this.role = role
    if (role === 'viewer') {
      this.budgets = new Budgets({ ...this.limits, ...VIEWER_LIMITS }, this.rooms.clock)
    }
    this.info = this.peerInfo(hello, host, room.peerList())
    this.join(room, hello.lastSeq)
  }

  private join(room: Room, lastSeq: number | null | undefined): void {
    const welcome = room.join(this, lastSeq)
    if ('error' in welcome) {
      const { error: code } = welcome
      return this.refuse({ code, message: JOIN_REFUSALS[code], fields: { room: room.id } })
    }
    this.room = room
    this.metrics.inc('kestrin_connections_total')
    const { snapshot, catchup = [], ...rest } = welcome
    this.link.sendWelcome(snapshot ? room.snapshotJson(rest) : withCatchup(rest, catchup))
  }

  private peerInfo(hello: HelloMessage, host: boolean, others: readonly PeerInfo[]): PeerInfo {
    const { name, color, kind, app, live, picture } = hello.identity
    const info: PeerInfo = {
      clientId: this.clientId,
      name,
      color: peerColor(color, others),
      kind,
      role: this.role,
      focus: null,
      joinedAt: this.rooms.clock.now(),
    }
    if (app) info.app = app
    if (live) info.live = live
    if (hello.appVersion !== undefined) info.appVersion = hello.appVersion
    if (host) info.host = true
    if (picture !== undefined) info.picture = picture
    return info
  }

  // ---- refusals ----

  private refuseVersion({ v, appVersion }: HelloMessage): void {
    this.log.info('join refused', {
      code: 'version_mismatch',
      remote: this.remote,
      client: v,
      relay: PROTOCOL_VERSION,
      appVersion,
    })
    const older = v < PROTOCOL_VERSION
    this.sendMsg({
      t: 'error',
      code: 'version_mismatch',
      message: older ? OLD_CLIENT : OLD_RELAY,
      fatal: older,
      relayVersion: PROTOCOL_VERSION,
    })
    this.close(REFUSED_CLOSE, 'version mismatch')
  }

  private refuse({ code, message, fields }: Refusal): void {
    this.log.info('join refused', { code, remote: this.remote, ...fields })
    this.metrics.inc('kestrin_joins_refused_total')
    const fatal = code !== 'rate_limited'
    this.fail(code, message, fatal)
    if (!fatal) this.close(REFUSED_CLOSE, message)
  }

  /** A refused batch is answered by its id, so that its sender knows what became of it. */
  private refuseText(
    text: string,
    code: 'rate_limited' | 'bad_request',
    message: string,
    fatal: boolean,
  ): void {
    this.metrics.inc('kestrin_messages_rejected_total')
    const b = fatal ? null : batchIdOf(text, code === 'rate_limited')
    if (b === null) this.fail(code, message, fatal)
    else this.reject(b, code, message)
  }

  private reject(b: string, code: RejectCode, message: string): void {
    this.sendMsg({ t: 'reject', b, code, message })
  }

  private fail(code: RelayErrorCode, message: string, fatal: boolean): void {
    this.sendMsg({ t: 'error', code, message, fatal })
    if (fatal) this.close(CLOSE_CODES[code] ?? REFUSED_CLOSE, message)
  }

  private sendMsg(message: RelayMessage): void {
    this.send(encode(message))
  }
}

/** Made as it is sent: what somebody missed may be as large as a Set, and they may never read it. */
function* withCatchup(welcome: object, batches: readonly BatchRecord[]): Generator<Buffer> {
  yield Buffer.from(`${JSON.stringify(welcome).slice(0, -1)},"catchup":[`)
  for (const [i, batch] of batches.entries())
    yield Buffer.from(`${i > 0 ? ',' : ''}${JSON.stringify(batch)}`)
  yield Buffer.from(']}')
}
