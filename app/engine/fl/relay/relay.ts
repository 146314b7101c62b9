// The relay that the host of an FL session runs inside its engine. Whoever knows the room's id may join.
import { once } from 'node:events'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocketServer } from 'ws'
import type { WebSocket } from 'ws'
import { pause, systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { FreeSpace, statfsFree } from '@vantoro/relay'
import type { FlDoc } from '../document.ts'
import { isRecord, isSound } from '../values.ts'
import { serveFile } from './file-store.ts'
import { NO_SUCH_SESSION, parseFrame } from './messages.ts'
import { Room, send } from './room.ts'

const HOLD_MS = 1000
const SWEEP_MS = 30_000
const MAX_FRAME = 64 * 1024 ** 2
/** Of all connections together: what of a message has come, and what isn't read. The largest makes way. */
const MAX_WAITING = 256 * 1024 ** 2
/** What a connection may send, and how long it may take, until it has said which session it joins. */
const HELLO = { bytes: 64 * 1024, limitMs: 10_000 }
/** Of the host's disk. */
const STAYS_FREE = 1024 ** 3
const ROOM = /^[\w-]{1,64}$/
const ROUTE = /^\/rooms\/([\w-]{1,64})\/(?:info|files\/([0-9a-f]{64}))$/

export interface FlRelayOptions {
  port?: number
  host?: string
  /** When given, every other room is refused. */
  rooms?: string[]
  filesDir?: string | undefined
  keepEmptyMs?: number
  /** 0 turns holds off. */
  holdMs?: number
  clock?: Clock
}

export interface FlRelay {
  url: string
  httpUrl: string
  port: number
  doc(room: string): FlDoc | undefined
  close(): Promise<void>
}

export async function startFlRelay(options: FlRelayOptions = {}): Promise<FlRelay> {
  const {
    host = '127.0.0.1',
    keepEmptyMs = 600_000,
    holdMs = HOLD_MS,
    clock = systemClock,
  } = options
  const filesDir = options.filesDir ?? join(tmpdir(), 'vantoro-fl-relay')
  const space = new FreeSpace(filesDir, STAYS_FREE, statfsFree, clock)
  const rooms = new Map<string, Room>()
  /** By connection, the bytes of a message that isn't whole yet. */
  const arriving = new Map<WebSocket, number>()
  const serves = (id: string): boolean => options.rooms?.includes(id) ?? true

  function route(request: IncomingMessage, response: ServerResponse): void {
    const [, id = '', sha] = ROUTE.exec(request.url ?? '') ?? []
    const room = rooms.get(id)
    if (sha && serves(id))
      serveFile(join(filesDir, id, sha), space, request, response).catch(() => response.destroy())
    else if (room && request.method === 'GET') {
      const peers = room.peers.map(({ name, color }) => ({ name, color }))
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ peers }))
    } else response.writeHead(404).end()
  }

  function accept(socket: WebSocket, { socket: stream }: IncomingMessage): void {
    let room: Room | undefined
    arriving.set(socket, 0)
    // Before the WebSocket, which may find the end of the message in it.
    stream.prependListener('data', (chunk: Buffer) => {
      const heard = arriving.get(socket)! + chunk.length
      arriving.set(socket, heard)
      if (!room && heard > HELLO.bytes) socket.terminate()
      makeWay()
    })
    const stopWaiting = clock.after(HELLO.limitMs, () => room ?? socket.terminate())
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      stopWaiting()
      arriving.delete(socket)
      room?.leave(socket)
    })
    socket.on('message', (data) => {
      arriving.set(socket, 0)
      if (socket.readyState !== socket.OPEN) return
      const message = parseFrame(data)
      if (message === undefined) return socket.close(1003, 'not JSON')
      if (!isRecord(message) || !isSound(message)) return
      const { t, c, room: id } = message
      if (t === 'ping' && typeof c === 'number')
        return send(socket, { t: 'pong', c, s: clock.now() })
      if (t !== 'hello') return room?.receive(socket, message)
      if (room || typeof id !== 'string' || !ROOM.test(id)) return socket.close(1008, 'a bad hello')
      if (!serves(id)) return socket.close(1008, NO_SUCH_SESSION)
      if (rooms.get(id)?.isFull) return socket.close(1008, 'the session is full')
      room = rooms.get(id) ?? new Room(clock, holdMs)
      rooms.set(id, room)
      room.admit(socket, message)
    })
  }

  function makeWay(): void {
    const waiting = Array.from(arriving, ([socket, bytes]) => ({
      socket,
      bytes: bytes + socket.bufferedAmount,
    }))
    if (waiting.reduce((sum, { bytes }) => sum + bytes, 0) <= MAX_WAITING) return
    waiting.reduce((most, one) => (one.bytes > most.bytes ? one : most)).socket.terminate()
  }

  function sweep(): void {
    for (const [id, room] of rooms) {
      if (room.emptySince !== undefined && clock.now() - room.emptySince > keepEmptyMs)
        rooms.delete(id)
      else room.dropExpiredHolds()
    }
  }

  await mkdir(filesDir, { recursive: true })
  // A large file on a slow network takes longer than Node's default limit for a request.
  const server = createServer({ requestTimeout: 0 }, route)
  await once(server.listen(options.port ?? 0, host), 'listening')
  // Nobody can enter an earlier session again, so its files are of no more use.
  if (options.rooms)
    for (const id of await readdir(filesDir))
      if (!serves(id)) await rm(join(filesDir, id), { recursive: true, force: true })
  const sockets = new WebSocketServer({ server, maxPayload: MAX_FRAME }).on('connection', accept)
  const stopSweep = clock.every(SWEEP_MS, sweep, true)
  const { port } = server.address() as AddressInfo
  return {
    url: `ws://${host}:${port}`,
    httpUrl: `http://${host}:${port}`,
    port,
    doc: (id) => rooms.get(id)?.doc,
    async close() {
      stopSweep()
      for (const socket of sockets.clients) socket.close(1008, NO_SUCH_SESSION)
      for (let wait = 0; wait < 50 && sockets.clients.size > 0; wait++) await pause(systemClock, 10)
      for (const socket of sockets.clients) socket.terminate()
      await new Promise((resolve) => sockets.close(resolve))
      await new Promise((resolve) => server.close(resolve).closeAllConnections())
    },
  }
}
