// The maker's hosted relay: our own relay, with the routes that only the hosted one has laid in front.
//
//   const hosted = new HostedRelay(() => sim.relay.running)
//   const sim = await simulation(t, { relay: { onServer: hosted.attach } })
import { once } from 'node:events'
import { request as httpRequest } from 'node:http'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { duplexPair } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { messageOf, parseJson } from '@vantoro/core'
import type { RunningRelay } from '@vantoro/relay'
import { PassageService } from '../passages/passage-service.ts'
import { refusal } from '../route.ts'
import type { CloudResponse, Route } from '../route.ts'
import { AccountStorage } from './account-storage.ts'
import { PartUploads } from './part-uploads.ts'
import type { FileLimits } from './part-uploads.ts'

const MiB = 1024 * 1024
const FILE = /^\/api\/rooms\/([^/]+)\/blobs\/([0-9a-f]{64})$/

export class HostedRelay {
  readonly passages = new PassageService()
  readonly uploads: PartUploads
  readonly accounts: AccountStorage
  /** What `/api/info` reports beyond our relay's own. */
  readonly info: Record<string, unknown>
  readonly routes: Route[]
  /** The connections over which this asks the relay behind it. */
  private readonly inner = new WeakSet<object>()
  private server: Server | undefined

  constructor(
    relay: () => RunningRelay,
    files: FileLimits = { single: 100 * MiB, parts: 32 * MiB },
  ) {
    this.accounts = new AccountStorage(relay)
    this.uploads = new PartUploads(relay, files, (path, key, bytes) =>
      this.askRelay('PUT', path, { authorization: `Bearer ${key}` }, bytes),
    )
    this.info = { files, accounts: { storage: true }, private: this.passages.info.private }
    const info: Route = { method: 'GET', path: /^\/api\/info$/, answer: () => this.describe() }
    this.routes = [info, ...this.uploads.routes, ...this.accounts.routes, ...this.passages.routes]
  }

  /** Takes the requests of a relay's server that doesn't listen yet. */
  readonly attach = (server: Server): void => {
    this.server = server
    const own = server.listeners('request')
    server.removeAllListeners('request')
    server.on('request', (request, response) => {
      // A private session's link shows the page of any other in a browser.
      request.url = request.url?.replace(/^\/p\/[^/]+(?=\/r\/[^/]+$)/, '')
      const url = new URL(request.url ?? '/', 'http://relay')
      const [, room, sha256] = (request.method === 'PUT' && FILE.exec(url.pathname)) || []
      if (room && sha256) this.accounts.noteFile(room, sha256)
      const answer = this.inner.has(request.socket) ? null : this.answer(request, url, !!room)
      if (answer) void send(response, answer)
      else for (const listener of own) listener.call(server, request, response)
    })
    const ownUpgrades = server.listeners('upgrade')
    server.removeAllListeners('upgrade')
    server.on('upgrade', (request, socket, head) => {
      if (request.url?.startsWith('/p/')) this.passages.upgrade(request, socket, head)
      else for (const listener of ownUpgrades) listener.call(server, request, socket, head)
    })
  }

  /** Null for a request that is the relay's own. */
  private answer(request: IncomingMessage, url: URL, isFile: boolean) {
    const { method, headers } = request
    if (isFile && Number(headers['content-length']) > this.uploads.limits.single)
      return buffer(request).then(() => refusal(413, 'Send a file of this size in parts.'))
    for (const route of this.routes) {
      const params = route.method === method && route.path.exec(url.pathname)?.slice(1)
      if (params)
        return buffer(request).then((body) => route.answer({ url, headers, params, body }))
    }
    return null
  }

  private async describe(): Promise<CloudResponse> {
    const { status, json } = await this.askRelay('GET', '/api/info')
    return { status, json: { ...(json as object), ...this.info } }
  }

  private async askRelay(method: string, path: string, headers = {}, body?: Buffer) {
    const [near, far] = duplexPair()
    this.inner.add(far)
    this.server?.emit('connection', far)
    try {
      const request = httpRequest({ method, path, headers, createConnection: () => near })
      const [response] = (await once(request.end(body), 'response')) as [IncomingMessage]
      const json = parseJson((await buffer(response)).toString())
      return { status: response.statusCode ?? 502, json }
    } finally {
      for (const end of [near, far]) end.destroy()
    }
  }
}

async function send(response: ServerResponse, answer: Promise<CloudResponse>): Promise<void> {
  const { status, json = {} } = await answer.catch((error) => refusal(500, messageOf(error)))
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(json))
}
