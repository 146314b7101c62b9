// What every route does with a request and its response.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { isPlainObject, parseJson } from '@vantoro/core'
import { StatusError } from '../errors.ts'

export const SECURITY_HEADERS = {
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'no-referrer',
  'X-Frame-Options': 'DENY',
  'Cross-Origin-Opener-Policy': 'same-origin',
} as const

/** One text for both, so that nobody learns which sessions exist. */
export const NO_ACCESS = "This session doesn't exist, or its link is wrong."

export async function readJsonBody(
  request: IncomingMessage,
  maxBytes = 65_536,
): Promise<Record<string, unknown>> {
  const bytes = await readBody(request, maxBytes)
  if (!bytes) throw new StatusError(413, 'request body too large')
  if (bytes.length === 0) return {}
  const body = parseJson(bytes.toString())
  if (!isPlainObject(body)) throw new StatusError(400, 'invalid JSON body')
  return body
}

/** Null when there is more than `maxBytes`. */
export async function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | null> {
  const chunks: Buffer[] = []
  let size = 0
  // The refusal still has to go out on this socket, which leaving the loop would destroy by default.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += (chunk as Buffer).length
    if (size > maxBytes) break
    chunks.push(chunk as Buffer)
  }
  if (size <= maxBytes) return Buffer.concat(chunks)
  // The rest is dropped as it comes: the client's next request waits behind it.
  request.resume()
  return null
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  const text = JSON.stringify(body)
  response.writeHead(status, {
    ...SECURITY_HEADERS,
    'Content-Type': 'application/json; charset=utf-8',
    'Content-Length': Buffer.byteLength(text),
    'Cache-Control': 'no-store',
  })
  response.end(text)
}

/** The address a request comes from; behind a reverse proxy, the one the proxy saw. */
export function clientAddress(request: IncomingMessage, trustProxy: boolean): string {
  const direct = request.socket.remoteAddress ?? '?'
  if (!trustProxy) return direct
  const forwarded = [request.headers['x-forwarded-for'] ?? []].flat().join(',').split(',')
  return forwarded.map((entry) => entry.trim()).findLast((entry) => entry !== '') ?? direct
}

/** As `clientAddress`, but one for all that a single customer of a provider may use. */
export function clientNetwork(request: IncomingMessage, trustProxy: boolean): string {
  const address = clientAddress(request, trustProxy)
  if (!address.includes(':') || address.includes('.')) return address
  return address.split('::')[0]!.split(':').slice(0, 4).join(':')
}

/** Programs send no origin; a browser's page must be the relay's own or one that was allowed. */
export function originAllowed({ headers }: IncomingMessage, allowed: readonly string[]): boolean {
  const { origin, host = '' } = headers
  return origin === undefined || allowed.includes(origin) || URL.parse(origin)?.host === host
}

/** Refuses a WebSocket upgrade before the handshake. `status` is for instance "404 Not Found". */
export function refuseUpgrade(socket: Duplex, status: string): void {
  socket.write(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`)
  socket.destroy()
}
