// The relay's HTTP API: which request gets which response, and what a failure looks like.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { errorCode } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import { errorText } from '../logger.ts'
import { KeyedLimits, LOG_LINES, NEW_SESSIONS, PICTURES } from '../rate-limits.ts'
import type { Exchange, HttpDeps, Route, SessionRoute } from './exchange.ts'
import { downloadFile } from './file-downloads.ts'
import { beginParts, endParts, uploadPart } from './file-parts.ts'
import { listMissingFiles, uploadFile } from './file-uploads.ts'
import { sendHealth, sendInfo, sendMetrics, sendReadiness } from './operator-routes.ts'
import { showPage } from './pages.ts'
import { uploadPicture } from './pictures.ts'
import { originAllowed, sendJson } from './requests.ts'
import { type RoomPath, roomPath } from './room-paths.ts'
import { createSession, deleteSession, describeSession, sendSnapshot } from './sessions.ts'
import { listVersions, saveVersion } from './versions.ts'

/** By path, then by method; "any" answers them all. */
const ROUTES: Record<string, Record<string, Route>> = {
  '/healthz': { any: sendHealth },
  '/readyz': { any: sendReadiness },
  '/metrics': { any: sendMetrics },
  '/api/info': { GET: sendInfo },
  '/api/rooms': { POST: createSession },
}

/** By what follows a session's id, where <sha> is a file's hash, then by method. */
const SESSION_ROUTES: Record<string, Record<string, SessionRoute>> = {
  '': { GET: describeSession, DELETE: deleteSession },
  snapshot: { GET: sendSnapshot },
  versions: { GET: listVersions, POST: saveVersion },
  blobs: { POST: listMissingFiles },
  'blobs/<sha>': { PUT: uploadFile, GET: downloadFile, HEAD: downloadFile },
  'blobs/<sha>/parts': { POST: beginParts },
  'blobs/<sha>/parts/done': { POST: endParts },
  'blobs/<sha>/parts/<n>': { PUT: uploadPart },
  'pictures/<sha>': { PUT: uploadPicture },
}

export function createHttpHandler(
  deps: HttpDeps,
): (request: IncomingMessage, response: ServerResponse) => Promise<void> {
  const { clock } = deps.rooms
  const pictureLimits = new KeyedLimits(PICTURES, clock)
  const sessionLimits = new KeyedLimits(NEW_SESSIONS, clock)
  const logLimits = new KeyedLimits(LOG_LINES, clock)
  return async (request, response) => {
    const start = clock.monotonic()
    const method = request.method ?? 'GET'
    const path = (request.url ?? '/').split('?', 1)[0]!
    response.once('finish', () => {
      const ms = Math.round(clock.monotonic() - start)
      deps.log.debug('http', { method, path, status: response.statusCode, ms })
    })
    const limits = { pictureLimits, sessionLimits }
    const exchange: Exchange = { ...deps, ...limits, request, response, method, path }
    try {
      // Sent ahead of the last response, it waits: one packet could ask for a thousand large responses.
      if (!response.socket) await turnOf(exchange)
      if (response.socket) await route(exchange)
    } catch (error) {
      if (concernsOperator(exchange, error) && logLimits.take(error.message)) {
        deps.log.warn(error.message)
      }
      answerFailure(exchange, error)
    }
  }
}

/** Ends also when the client leaves before: a relay that stops waits for every request. */
const turnOf = ({ request, response }: Exchange): Promise<void> =>
  new Promise((resolve) => {
    response.once('socket', () => resolve())
    request.once('close', () => resolve())
  })

async function route(exchange: Exchange): Promise<void> {
  const { config, method, path, request } = exchange
  if (!originAllowed(request, config.allowedOrigins)) {
    throw new StatusError(403, 'other web sites have no access to this session server')
  }
  const methods = own(ROUTES, path)
  const answer = methods && (own(methods, method) ?? methods.any)
  if (answer) return answer(exchange)
  const session = roomPath(path)
  if (session) return answerSession(exchange, session)
  if (path.startsWith('/api/')) throw new StatusError(404, 'not found')
  return showPage(exchange)
}

async function answerSession(exchange: Exchange, path: RoomPath): Promise<void> {
  const { sub = '', sha, part } = path
  const parts = { '': '/parts', done: '/parts/done' }[part ?? ''] ?? '/parts/<n>'
  const below = sub + (sha === undefined ? '' : '/<sha>') + (part === undefined ? '' : parts)
  const answer = own(own(SESSION_ROUTES, below) ?? {}, exchange.method)
  if (!answer) throw new StatusError(405, 'method not allowed')
  return answer(exchange, path)
}

/** Only whoever runs the relay can make room on its disk, or say who may make sessions. */
const concernsOperator = ({ path }: Exchange, error: unknown): error is StatusError =>
  error instanceof StatusError &&
  (error.status === 507 || (error.status === 401 && path === '/api/rooms'))

function answerFailure(exchange: Exchange, error: unknown): void {
  const { log, method, path, request, response } = exchange
  // A client that disconnected during an upload or a response gets no error response, and nothing is
  // logged.
  if (request.readableAborted && !request.complete) return
  if (errorCode(error) === 'ERR_STREAM_PREMATURE_CLOSE') return
  const refusal = error instanceof StatusError ? error : null
  if (!refusal) log.error('request failed', { method, url: path, error: errorText(error) })
  if (response.headersSent) response.destroy()
  else if (!refusal) sendJson(response, 500, { error: 'internal error' })
  else sendJson(response, refusal.status, { error: refusal.message, code: refusal.code })
}

/** Paths and methods come from outside: "constructor" is no route. */
const own = <T>(table: Record<string, T>, key: string): T | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined
