// A web server for one person on this computer. Any page in their browser can reach loopback, so all
// addresses begin with a secret, and a WebSocket's origin is passed on to be checked.
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { WebSocketServer } from 'ws'
import type { WebSocket } from 'ws'

const HOST = '127.0.0.1'

const CONTENT_TYPES = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.json', 'application/json'],
  ['.png', 'image/png'],
  ['.svg', 'image/svg+xml'],
])

export async function fileResponse(path: string): Promise<Response> {
  const type = CONTENT_TYPES.get(extname(path)) ?? 'application/octet-stream'
  return new Response(await readFile(path), { headers: { 'Content-Type': type } })
}

export interface SiteHandlers {
  /** `path` is what follows the secret, from its "/" on. */
  request(path: string, request: IncomingMessage): Promise<Response>
  socket(socket: WebSocket, fromOwnPage: boolean): void
}

export class LoopbackSite {
  private readonly prefix = `/${randomBytes(12).toString('base64url')}`
  private readonly server = createServer((request, response) => void this.serve(request, response))
  private readonly sockets = new WebSocketServer({ noServer: true })
  private readonly handlers: SiteHandlers

  constructor(handlers: SiteHandlers) {
    this.handlers = handlers
    this.server.on('upgrade', (request, socket, head) => {
      socket.on('error', () => {})
      if (this.pathOf(request) === null) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
      this.sockets.handleUpgrade(request, socket, head, (webSocket) => {
        webSocket.on('error', () => {})
        handlers.socket(webSocket, request.headers.origin === this.origin)
      })
    })
  }

  get origin(): string {
    return `http://${HOST}:${(this.server.address() as AddressInfo).port}`
  }

  /** With the secret, and a "/" at its end. */
  get url(): string {
    return `${this.origin}${this.prefix}/`
  }

  async listen(): Promise<void> {
    await once(this.server.listen(0, HOST), 'listening')
  }

  close(): void {
    for (const socket of this.sockets.clients) socket.terminate()
    this.server.close()
    this.server.closeAllConnections()
  }

  private pathOf({ url = '' }: IncomingMessage): string | null {
    const expected = Buffer.from(`${this.prefix}/`)
    const given = Buffer.from(url).subarray(0, expected.length)
    const known = given.length === expected.length && timingSafeEqual(given, expected)
    return known ? url.slice(this.prefix.length) : null
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = this.pathOf(request)
    const answer =
      path === null
        ? new Response('Not allowed', { status: 403 })
        : await this.handlers.request(path, request).catch(() => new Response('', { status: 400 }))
    response.writeHead(answer.status, {
      ...Object.fromEntries(answer.headers),
      'Cache-Control': 'no-store',
      // The address holds the secret.
      'Referrer-Policy': 'no-referrer',
    })
    await pipeline(answer.body ?? [], response).catch(() => {})
  }
}
