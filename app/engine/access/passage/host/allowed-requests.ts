// What of a guest's request may reach the host's own relay, and what of its answer goes back.
import type { IncomingHttpHeaders } from 'node:http'
import { barePath } from '../wire/http-heads.ts'

/** By the path below the session's own. */
const ROOM_ROUTES: readonly [path: RegExp, methods: readonly string[]][] = [
  [/^$/, ['GET']],
  [/^\/snapshot$/, ['GET']],
  [/^\/versions$/, ['GET', 'POST']],
  [/^\/blobs$/, ['POST']],
  [/^\/blobs\/[0-9a-f]{64}$/, ['GET', 'HEAD', 'PUT']],
  [/^\/blobs\/[0-9a-f]{64}\/parts(\/done)?$/, ['POST']],
  [/^\/blobs\/[0-9a-f]{64}\/parts\/\d+$/, ['PUT']],
  [/^\/pictures\/[0-9a-f]{64}$/, ['PUT']],
]

export const INFO_PATH = '/api/info'
export const REQUEST_HEADERS = [
  'authorization',
  'x-kestrin-key',
  'content-type',
  'content-length',
  'range',
  'x-kestrin-wait',
  'x-kestrin-upload',
  'if-none-match',
  'if-range',
]
export const RESPONSE_HEADERS = [
  'content-type',
  'content-length',
  'content-range',
  'accept-ranges',
  'etag',
  'cache-control',
]

/** The path to pass on, or null. It is compared as written: nothing is decoded or resolved. */
export function allowedRequest(method: string, path: string, room: string): string | null {
  const bare = barePath(path)
  if (bare === INFO_PATH) return method === 'GET' ? bare : null
  const own = `/api/rooms/${room}`
  if (!bare.startsWith(own)) return null
  const below = bare.slice(own.length)
  return ROOM_ROUTES.some(([route, methods]) => route.test(below) && methods.includes(method))
    ? bare
    : null
}

export function pickHeaders(
  headers: IncomingHttpHeaders,
  names: readonly string[],
): Record<string, string> {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = headers[name]
      return typeof value === 'string' ? [[name, value]] : []
    }),
  )
}
