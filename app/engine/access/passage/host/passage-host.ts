// Keeps a private session's passage open on the public relay, and serves the guests that come through
// it.
import { Emitter, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { WebSocket } from 'ws'
import { APP_VERSION } from '../../../live/index.ts'
import { doorOf, doorToken } from '../door-token.ts'
import { parsePassageAddress } from '../passage-address.ts'
import type { Passage } from '../passage-address.ts'
import { PASSAGE_CLOSE } from '../wire/close-codes.ts'
import { connectSocket, endpointOf, releaseOs } from '../wire/data-socket.ts'
import { REGISTER_HEADER, makeRegistration, parsePassageMessage } from './control-messages.ts'
import type { PassageError, PassageMessage } from './control-messages.ts'
import { GuestStream, MAKES_WAY } from './guest-stream.ts'
import type { HostedSession } from './guest-stream.ts'

/**
 * How often a registered host pings, and also how often the watch looks for silence.
 */
const PASSAGE_PING_MS = 25_000
/**
 * This comes to 62.5 s, but it is only looked at on the 25 s ticks. After the last pong the ticks
 * near 25 s and 50 s still pass, and the third one hangs up.
 */
const SILENT_MS = 2.5 * PASSAGE_PING_MS
const BACKOFF = { initialMs: 1000, maxMs: 30_000 }
const REFUSED_RETRY_MS = 300_000
const MAX_STREAMS = 400
/** Two computers that host the same session would take the passage from each other for ever. */
const REPLACED_TIMES = 3
/**
 * Counted on the monotonic clock, so setting the computer's time neither shortens nor stretches
 * the ten minutes.
 */
const REPLACED_WINDOW_MS = 600_000
/**
 * Closes after which a quick retry is pointless, so they wait REFUSED_RETRY_MS instead of the
 * backoff. A stale close lands here only when it brought no relay time, or when a corrected clock
 * was already tried.
 */
const REFUSALS = new Set<number>([
  PASSAGE_CLOSE.refused,
  PASSAGE_CLOSE.updateRequired,
  PASSAGE_CLOSE.badKey,
  PASSAGE_CLOSE.stale,
])

export interface PassageHostOptions extends HostedSession {
  address: string
  /** The public relay's token for creating sessions. */
  token?: string | undefined
}

export interface PassageState {
  status: 'connecting' | 'online' | 'offline' | 'refused' | 'stopped'
  since: number
  streams: number
  /**
   * Set only along with 'refused'.
   */
  code?: string | undefined
  detail?: string | undefined
}

const nameOf = (error: unknown): string => (error instanceof Error ? error.name : 'Error')

/**
 * Dials a control socket, registers on it, and opens one data socket for each guest that the
 * service announces. At most one control socket is current: hangUp lets go of it before another is
 * dialled, and events of a socket that isn't `control` are ignored. Each failure ends in
 * retryAfter or in an immediate new dial, so the host keeps trying until stop.
 */
export class PassageHost extends Emitter<{ state: [state: PassageState] }> {
  private readonly options: PassageHostOptions
  private readonly passage: Passage
  private readonly streams = new Set<GuestStream>()
  private current: Omit<PassageState, 'streams'>
  private control: WebSocket | undefined
  /** Whether the service has accepted the control socket. */
  private online = false
  private stopped = false
  private attempt = 0
  private stopRetry: Cancel | undefined
  private stopPinging: Cancel | undefined
  private pongAt = 0
  /**
   * The door list last given, joined to one string, so that an unchanged list isn't sent again.
   */
  private doorsGiven = ''
  /** The relay's clock minus this computer's. */
  private clockDiff = 0
  private clockTried = false
  private replacedAt: number[] = []

  constructor(options: PassageHostOptions) {
    super()
    const passage = parsePassageAddress(options.address)
    // An address that doesn't parse gives undefined here, which differs from the key too, so both
    // mistakes throw.
    if (passage?.id !== options.key.x)
      throw new Error("a private session's address must be its session server's and its own key's")
    this.options = options
    this.passage = passage
    this.current = { status: 'connecting', since: options.computer.clock.now() }
  }

  /**
   * The count is read from the set at each call. A guest who comes or goes emits no 'state' by
   * itself.
   */
  get state(): PassageState {
    return { ...this.current, streams: this.streams.size }
  }

  start(): void {
    this.stopped = false
    this.connect()
  }

  stop(): void {
    // Set before anything closes, so that a dial that still comes does nothing.
    this.stopped = true
    this.stopRetry?.()
    // The guests first: a service may cut their streams when the control socket goes.
    for (const stream of this.streams) stream.end(PASSAGE_CLOSE.hostLeft, 'the host left')
    this.hangUp(PASSAGE_CLOSE.done, 'the host stopped')
    this.enter('stopped')
  }

  /** Gives the service the door token hashes of the room's keys, and ends the streams of keys that are gone. */
  doorsChanged(): void {
    const hashes = this.readKeys()
    // Null means that the keys couldn't be read, which is no reason to withdraw doors or end
    // streams. An empty list does withdraw the doors, but the streams stay.
    if (!hashes) return
    const doors = this.doorsOf(hashes)
    // Before the service has accepted, nothing is sent: the registration carries the doors. A
    // change between the dial and the acceptance goes out with the first ping, which ready sends.
    if (this.online && doors.join() !== this.doorsGiven) {
      this.control?.send(JSON.stringify({ t: 'doors', d: doors }))
      this.doorsGiven = doors.join()
    }
    if (hashes.length === 0) return
    for (const stream of this.streams) {
      const { admittedWith } = stream
      // A stream without `admittedWith` has no key to compare and is left alone. Hashes are
      // compared by their bytes, as each read may give new buffers.
      if (!admittedWith || hashes.some((hash) => hash.equals(admittedWith))) continue
      this.options.logger.info('a stream let in with a key replaced by new links: ended')
      stream.endForNewLinks()
    }
  }

  private connect(): void {
    // A refusal stays on show while the host tries again, until the service accepts it.
    if (this.current.status !== 'refused') this.enter('connecting')
    this.dial()
  }

  private dial(): void {
    if (this.stopped) return
    const { key, token, computer } = this.options
    this.stopRetry?.()
    // Before the new socket exists, so that the old one's late close can't be taken for a drop of
    // the new one.
    this.hangUp(PASSAGE_CLOSE.done, 'dialled again')
    const doors = this.doorsOf(this.readKeys() ?? [])
    let registration: string | undefined
    let socket: WebSocket
    try {
      // In the relay's time: if its clock was found 90 s ahead, `clockDiff` is 90,000 and is added
      // here.
      const now = computer.clock.now() + this.clockDiff
      registration = makeRegistration(key, {
        now,
        nonce: computer.randomBytes(16),
        doors,
        token,
        app: APP_VERSION,
        os: releaseOs(computer),
      })
      socket = connectSocket(endpointOf(this.passage, 'host'), computer, {
        headers: { [REGISTER_HEADER]: registration },
      })
    } catch (error) {
      // A registration that is still undefined shows that the first step threw, not the
      // connecting. Either way the host tries again after the backoff.
      return this.dropped(
        `couldn't ${registration ? 'connect' : 'make its registration'} (${nameOf(error)})`,
      )
    }
    this.control = socket
    this.doorsGiven = doors.join()
    // Watched from the start: a service that never answers the registration must not hold it for ever.
    this.watchSilence()
    socket.on('message', (data: Buffer, isBinary) => {
      const message = socket === this.control && !isBinary && parsePassageMessage(data.toString())
      if (message) this.handle(message)
    })
    socket.on('close', (code) => {
      // Only closes that this end didn't ask for get here, as hangUp has cleared `control` by the
      // time its own arrive.
      if (socket === this.control)
        this.dropped(`${this.online ? 'closed' : "couldn't register"} (${code})`)
    })
  }

  private handle(message: PassageMessage): void {
    if (message.t === 'open') this.serve(message.s)
    else if (message.t === 'error') this.closedByService(message)
    else if (message.t === 'pong') this.pongAt = this.options.computer.clock.monotonic()
    else this.ready()
  }

  private ready(): void {
    this.online = true
    // Reset only on acceptance. A service that takes the socket but never accepts the registration
    // still meets growing waits.
    this.attempt = 0
    this.clockTried = false
    this.watchSilence()
    // Needs `online` to be set already, or ping would return at once.
    this.ping()
    this.options.logger.info("the private session's passage is open")
    this.enter('online')
  }

  private watchSilence(): void {
    const { clock } = this.options.computer
    // Starts as if a pong had just come, so a new socket gets the full time to answer.
    this.pongAt = clock.monotonic()
    this.stopPinging?.()
    this.stopPinging = clock.every(PASSAGE_PING_MS, () => {
      // Before the acceptance ping sends nothing, but the silence is still measured, which ends an
      // unanswered registration.
      if (clock.monotonic() - this.pongAt <= SILENT_MS) return this.ping()
      this.hangUp(PASSAGE_CLOSE.noPong, 'no answer')
      this.dropped('the session server stopped answering')
    })
  }

  private ping(): void {
    if (!this.online) return
    this.control?.send('{"t":"ping"}')
    // Looks at the keys with every ping, so changed keys reach the service within about 25 s even
    // if nobody calls doorsChanged.
    this.doorsChanged()
  }

  private closedByService({ code, message, close, now }: PassageError): void {
    const { logger, computer } = this.options
    logger.warn("the relay closed the private session's passage", { code })
    // First of all, so that the socket's own close isn't handled as a second failure.
    this.hangUp(PASSAGE_CLOSE.done, 'closed')
    if (close === PASSAGE_CLOSE.stale && now !== undefined && !this.clockTried) {
      // One correction until the next acceptance. Without this a relay that keeps answering stale
      // would be dialled in a tight loop, as this path doesn't wait.
      this.clockTried = true
      this.clockDiff = now - computer.clock.now()
      logger.info("this computer's clock differs from the relay's: registering again", {
        seconds: Math.round(this.clockDiff / 1000),
      })
      this.dial()
    } else if (REFUSALS.has(close) || (close === PASSAGE_CLOSE.replaced && this.noteReplaced())) {
      this.retryAfter(REFUSED_RETRY_MS)
      this.enter('refused', message, code)
    } else this.dropped(message)
  }

  /** True when it has happened too often. */
  private noteReplaced(): boolean {
    const now = this.options.computer.clock.monotonic()
    // Replaced at minutes 0, 4 and 9 makes three, so the host gives way. At 0, 6 and 12 the first
    // has expired and two remain, so it dials again after the backoff.
    this.replacedAt = [...this.replacedAt.filter((at) => now - at <= REPLACED_WINDOW_MS), now]
    return this.replacedAt.length >= REPLACED_TIMES
  }

  private dropped(reason: string): void {
    const { logger, computer } = this.options
    this.hangUp(PASSAGE_CLOSE.done, 'closed')
    logger.warn("the private session's passage dropped", { reason })
    // Waits of 1, 2, 4, 8 and 16 s, then 30 s from the sixth failure on. The exponent stops at 10
    // so that the power stays small however long the relay is away.
    const wait = Math.min(BACKOFF.maxMs, BACKOFF.initialMs * 2 ** Math.min(this.attempt++, 10))
    // Spreads the wait by a quarter either way, 30 s to between 22.5 and 37.5 s, so that hosts cut
    // off together don't all return together.
    this.retryAfter(wait * (0.75 + computer.random() / 2))
    if (this.current.status !== 'refused') this.enter('offline', reason)
  }

  private retryAfter(ms: number): void {
    // At most one retry is pending; a newer one takes the place of the older.
    this.stopRetry?.()
    this.stopRetry = this.options.computer.clock.after(ms, () => this.connect())
  }

  private hangUp(code: number, reason: string): void {
    this.control?.close(code, reason)
    // Cleared right after the close is asked for: the handlers compare with this field, and so
    // ignore what the old socket still delivers.
    this.control = undefined
    this.online = false
    this.stopPinging?.()
  }

  private serve(id: string): void {
    const { logger, computer } = this.options
    if (this.streams.size >= MAX_STREAMS && !this.makeWay())
      return logger.warn('too many streams of the private session: one not answered')
    const socket = connectSocket(endpointOf(this.passage, `data?s=${id}`), computer)
    // The callback names `stream` itself, so it may run only after the constructor has returned;
    // earlier it would throw.
    const stream: GuestStream = new GuestStream(socket, this.options, () =>
      this.streams.delete(stream),
    )
    this.streams.add(stream)
  }

  /** Somebody who only watches may hold every place. */
  private makeWay(): boolean {
    const streams = [...this.streams]
    // Tries the places in the order of MAKES_WAY and ends one stream at most. The set keeps the
    // order of arrival, so the first match is the oldest. False means that nobody could be moved,
    // and the new guest isn't answered.
    return MAKES_WAY.some((place) => {
      const oldest = streams.find((stream) => stream.place === place)
      oldest?.end(PASSAGE_CLOSE.busy)
      return oldest !== undefined
    })
  }

  private readKeys(): Buffer[] | null {
    try {
      return this.options.keyHashes()
    } catch (error) {
      this.options.logger.warn("the session's keys couldn't be read for its doors", {
        error: messageOf(error),
      })
      return null
    }
  }

  private doorsOf(hashes: readonly Buffer[]): string[] {
    // A hash for which doorOf gives nothing is left out.
    return hashes.flatMap((hash) => doorOf(doorToken(hash, this.passage.id)) ?? [])
  }

  private enter(status: PassageState['status'], detail?: string, code?: string): void {
    const { current } = this
    // Repeating the same state emits nothing and keeps `since`, so that it tells when the state
    // began, not when it was last confirmed.
    if (status === current.status && detail === current.detail && code === current.code) return
    this.current = { status, since: this.options.computer.clock.now(), detail, code }
    this.emit('state', this.state)
  }
}
