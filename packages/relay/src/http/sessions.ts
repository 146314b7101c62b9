// Sessions over HTTP: made, described, read and deleted.
import { pipeline } from 'node:stream/promises'
import {
  LEGACY_LIVE_MAJOR,
  SESSION_KINDS,
  type SessionKind,
  cleanText,
  parseLiveMajor,
  parseSessionKind,
} from '@vantoro/core'
import { StatusError } from '../errors.ts'
import { forgetSession } from '../files/index.ts'
import { authorize, requireOwner, requireRoom } from './access.ts'
import type { Route, SessionRoute } from './exchange.ts'
import { NO_ACCESS, SECURITY_HEADERS, clientNetwork, readJsonBody, sendJson } from './requests.ts'
import { bearer, sameSecret } from './secrets.ts'

const MAX_NAME = 120

export const createSession: Route = async (exchange) => {
  const { config, publicUrl, request, response, rooms, sessionLimits } = exchange
  if (config.createToken !== null && !sameSecret(bearer(request), config.createToken)) {
    throw new StatusError(401, 'creating sessions on this relay requires a token')
  }
  const wanted = parseNewRoom(await readJsonBody(request))
  // Whoever has the token may make as many as they like.
  const { createToken, trustProxy } = config
  if (createToken === null && !sessionLimits.take(clientNetwork(request, trustProxy))) {
    throw new StatusError(429, 'too many new sessions from this address; try again in an hour')
  }
  const { record, editorKey, viewerKey, ownerKey } = rooms.create(
    wanted.name,
    wanted.kind,
    wanted.liveMajor,
  )
  const { id, name, createdAt, kind } = record
  const base = publicUrl()
  const link = (key: string): string => `${base}/r/${id}#k=${key}`
  sendJson(response, 201, {
    room: { id, name, createdAt, kind, liveMajor: wanted.liveMajor ?? LEGACY_LIVE_MAJOR },
    editorKey,
    viewerKey,
    ownerKey,
    links: {
      editor: link(editorKey),
      viewer: link(viewerKey),
      ws: `${base.replace(/^http/, 'ws')}/ws`,
    },
  })
}

interface NewRoom {
  name: string
  kind: SessionKind
  liveMajor: number | null
}

function parseNewRoom(body: Record<string, unknown>): NewRoom {
  const name = typeof body.name === 'string' ? cleanText(body.name) : ''
  const kind = body.kind === undefined ? 'full' : parseSessionKind(body.kind)
  if (kind === null) throw new StatusError(400, `kind: one of ${SESSION_KINDS.join(', ')}`)
  const liveMajor = parseLiveMajor(body.liveMajor)
  if (body.liveMajor !== undefined && liveMajor === null) {
    throw new StatusError(400, "liveMajor: a whole number (Live's major version, e.g. 12)")
  }
  return { name: (name || 'Untitled session').slice(0, MAX_NAME), kind, liveMajor }
}

export const describeSession: SessionRoute = (exchange, { id }) => {
  const { record, role } = authorize(exchange, id)
  const room = exchange.rooms.get(id)
  sendJson(exchange.response, 200, {
    room: {
      id,
      name: record.name,
      createdAt: record.createdAt,
      kind: record.kind ?? 'full',
      liveMajor: record.liveMajor ?? LEGACY_LIVE_MAJOR,
    },
    role,
    seq: room?.currentSeq ?? record.seq,
    // Where somebody is may take 100 kB, of which any number would wait in memory for those who don't read it.
    peers: room?.peerList().map((peer) => ({ ...peer, focus: null })) ?? [],
    nodes: room?.nodeCount ?? null,
  })
}

export const sendSnapshot: SessionRoute = async (exchange, { id }) => {
  requireRoom(exchange, id)
  const room = exchange.rooms.get(id)
  if (!room) throw new StatusError(401, NO_ACCESS)
  exchange.response.writeHead(200, {
    ...SECURITY_HEADERS,
    'Content-Type': 'application/json',
    'Cache-Control': 'no-store',
  })
  // With backpressure: a client that asks a thousand times and reads nothing takes no memory.
  await pipeline(room.snapshotJson(), exchange.response)
}

export const deleteSession: SessionRoute = async (exchange, { id }) => {
  const { log, metrics, response, rooms } = exchange
  const record = requireOwner(exchange, id)
  if (record.ownerKeyHash === null) {
    throw new StatusError(
      403,
      "This session was made before sessions had a host's key: no key removes it.",
    )
  }
  rooms.remove(id)
  const { deleted } = await forgetSession(exchange, id)
  metrics.inc('kestrin_rooms_removed_total')
  log.info('session removed by its host', { room: id, files: deleted })
  sendJson(response, 200, { deleted: true })
}
