// The public relay's passages: it pairs each socket of a guest with one that the host opens for it, and
// passes frames between the two. Tests can record what it sees, and make it hostile.
import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { PROTOCOL_VERSION, isPlainObject, parseJson, systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { WebSocketServer } from 'ws'
import type { WebSocket } from 'ws'
import { refusal } from '../route.ts'
import type { CloudRequest, CloudResponse, CloudService, Route } from '../route.ts'
import { isDoorList, opensDoor, readRegistration } from './credentials.ts'

const ENDPOINT = /^\/p\/([\w-]{43})\/(host|s|data)$/
const CLOCK_TOLERANCE_MS = 300_000
const ANSWER_MS = 15_000
const MAX_FRAME_BYTES = 65_600

interface Passage {
  control: WebSocket | undefined
  doors: string[]
  guests: Set<WebSocket>
  /** By stream id: takes the host's socket. */
  unanswered: Map<string, (host: WebSocket) => void>
}

export interface PassingFrame {
  frame: Buffer
  from: 'guest' | 'host'
  /** Counts this direction of this stream from 0, which is the handshake. */
  index: number
  forward: (frame: Buffer) => void
  sendBack: (frame: Buffer) => void
}

export class PassageService implements CloudService {
  readonly routes: Route[] = [
    {
      method: 'GET',
      path: /^\/p\/([\w-]{43})\/status$/,
      answer: (request) => this.status(request),
    },
  ]
  readonly info = { name: 'passages', version: '1', protocol: PROTOCOL_VERSION, private: { v: 1 } }
  clock: Clock = systemClock
  maxStreams = 400
  /** Off: hosts never hear of their guests. */
  announces = true
  /** Guests of these versions must update. */
  readonly outdated = new Set<string>()
  /** While set, hosts must show it. */
  createToken: string | undefined
  /** While set, it collects every request head and message. */
  seen: Buffer[] | undefined
  /** While set, it decides what becomes of each frame. */
  intercept: ((passing: PassingFrame) => void) | undefined

  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })
  private readonly passages = new Map<string, Passage>()
  private readonly usedNonces = new Set<string>()

  readonly upgrade = (request: IncomingMessage, connection: Duplex, head: Buffer): void => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://relay')
    const [, id, endpoint] = ENDPOINT.exec(pathname) ?? []
    if (!id) return void connection.end('HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n')
    this.seen?.push(Buffer.from([request.url, ...request.rawHeaders].join('\n')))
    this.sockets.handleUpgrade(request, connection, head, (socket) => {
      socket.on('error', () => {})
      socket.on('message', (data: Buffer) => this.seen?.push(data))
      socket.on('close', (_, reason) => this.seen?.push(reason))
      if (endpoint === 'host')
        return this.register(id, socket, request.headers['x-vantoro-register-token'])
      if (endpoint === 's')
        return this.admit(id, socket, request.headers.authorization, searchParams.get('v') ?? '')
      const pair = this.passages.get(id)?.unanswered.get(searchParams.get('s') ?? '')
      if (pair) pair(socket)
      else socket.close(4400, 'no such stream')
    })
  }

  /** Every socket ends without a close, as when the network fails. */
  cut(): void {
    for (const socket of this.sockets.clients) socket.terminate()
  }

  private status({ params: [id = ''], headers }: CloudRequest): CloudResponse {
    const passage = this.passages.get(id)
    if (passage?.control && !opensDoor(headers.authorization, passage.doors))
      return refusal(403, 'This link opens no door.')
    return { status: 200, json: { host: !!passage?.control } }
  }

  private register(id: string, socket: WebSocket, header: unknown): void {
    const registration = readRegistration(id, header)
    const now = this.clock.now()
    if (!registration)
      return dismiss(socket, 4401, 'bad_key', "The registration isn't this passage's.")
    if (Math.abs(registration.time - now) > CLOCK_TOLERANCE_MS)
      return dismiss(socket, 4425, 'stale', "This computer's clock is off.", now)
    if (
      this.usedNonces.has(registration.nonce) ||
      (this.createToken && registration.token !== this.createToken)
    )
      return dismiss(socket, 4403, 'refused', "This server doesn't take the session.")
    this.usedNonces.add(registration.nonce)

    const passage: Passage = this.passages.get(id) ?? {
      control: undefined,
      doors: [],
      guests: new Set(),
      unanswered: new Map(),
    }
    this.passages.set(id, passage)
    if (passage.control)
      dismiss(
        passage.control,
        4409,
        'replaced',
        'This session is hosted from another computer now.',
      )
    passage.control = socket
    passage.doors = registration.doors
    socket.on('close', () => {
      if (passage.control === socket) passage.control = undefined
    })
    socket.on('message', (data: Buffer) => {
      const message = parseJson(data.toString())
      if (passage.control !== socket || !isPlainObject(message)) return
      if (message.t === 'ping') socket.send('{"t":"pong"}')
      if (message.t === 'doors' && isDoorList(message.d)) passage.doors = message.d
    })
    socket.send(JSON.stringify({ t: 'ready', streams: passage.guests.size }))
  }

  private admit(
    id: string,
    guest: WebSocket,
    authorization: string | undefined,
    version: string,
  ): void {
    const passage = this.passages.get(id)
    if (this.outdated.has(version)) return notify(guest, 4426, 'update required')
    if (!passage?.control) return guest.close(4503, 'host away')
    if (!opensDoor(authorization, passage.doors)) return notify(guest, 4406, 'no such door')
    if (passage.guests.size >= this.maxStreams) return notify(guest, 4429, 'busy')

    const stream = randomBytes(16).toString('base64url')
    const early: Buffer[] = []
    const hold = (frame: Buffer): void => void early.push(frame)
    const stopTimer = this.clock.after(ANSWER_MS, () => notify(guest, 4504, 'no answer'), true)
    const stopWaiting = (): void => {
      stopTimer()
      passage.unanswered.delete(stream)
      guest.off('message', hold)
    }
    passage.guests.add(guest)
    guest.on('message', hold).on('close', () => {
      stopWaiting()
      passage.guests.delete(guest)
    })
    passage.unanswered.set(stream, (host) => {
      stopWaiting()
      this.pipe('host', host, guest, [])
      this.pipe('guest', guest, host, early)
    })
    if (this.announces) passage.control.send(JSON.stringify({ t: 'open', s: stream }))
  }

  private pipe(
    from: PassingFrame['from'],
    source: WebSocket,
    target: WebSocket,
    early: Buffer[],
  ): void {
    let index = 0
    const [forward, sendBack] = [
      (frame: Buffer) => target.send(frame),
      (frame: Buffer) => source.send(frame),
    ]
    const pass = (frame: Buffer): void => {
      if (this.intercept) this.intercept({ frame, from, index, forward, sendBack })
      else forward(frame)
      index++
    }
    early.forEach(pass)
    source.on('message', pass)
    source.on('close', (code, reason) =>
      code === 1000 || code >= 3000 ? target.close(code, reason) : target.close(1001),
    )
  }
}

function dismiss(
  control: WebSocket,
  close: number,
  code: string,
  message: string,
  now?: number,
): void {
  control.send(JSON.stringify({ t: 'error', code, message, close, now }))
  control.close(close, code)
}

/** Says why in a frame, for the proxies that lose a close's code. */
function notify(socket: WebSocket, code: number, reason: string): void {
  socket.send(Buffer.concat([Buffer.of(0, code >> 8, code & 0xff), Buffer.from(reason)]))
  socket.close(1000)
}
