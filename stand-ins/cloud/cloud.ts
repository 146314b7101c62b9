// One HTTP server over all services. A new service is a file, a field and an entry of `services`.
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { messageOf } from '@vantoro/core'
import { PassageService } from './passages/passage-service.ts'
import { AccountService } from './accounts/account-service.ts'
import { ProblemReports } from './problem-reports.ts'
import { refusal } from './route.ts'
import type { CloudResponse, CloudService } from './route.ts'

export class Cloud {
  readonly passages = new PassageService()
  readonly accounts = new AccountService()
  readonly problemReports = new ProblemReports()
  /** Listens after `listen`; a simulation hands it its connections instead. */
  readonly server = createServer((request, response) => void this.serve(request, response)).on(
    'upgrade',
    this.passages.upgrade,
  )
  /** While set, every request is answered with this status. */
  failWith: number | undefined

  private readonly services: readonly CloudService[] = [
    this.passages,
    this.accounts,
    this.problemReports,
  ]

  /** On the loopback address; gives the cloud's address. */
  async listen(port = 0): Promise<string> {
    await once(this.server.listen(port, '127.0.0.1'), 'listening')
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`
  }

  async close(): Promise<void> {
    this.passages.cut()
    if (!this.server.listening) return
    const closed = once(this.server.close(), 'close')
    this.server.closeAllConnections()
    await closed
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const {
      status,
      json = {},
      body,
      headers,
    } = await this.answer(request).catch((error: unknown) => refusal(500, messageOf(error)))
    response
      .writeHead(status, {
        'Content-Type': 'application/json',
        Date: new Date(this.accounts.now()).toUTCString(),
        ...headers,
      })
      .end(body ?? JSON.stringify(json))
  }

  private async answer(request: IncomingMessage): Promise<CloudResponse> {
    const [url, body] = [new URL(request.url ?? '/', 'http://cloud'), await buffer(request)]
    if (this.failWith) return refusal(this.failWith, 'The service is out of order.')
    // The one route that the services share.
    if (request.method === 'GET' && url.pathname === '/api/info')
      return { status: 200, json: { ...this.passages.info, ...this.accounts.info } }
    for (const route of this.services.flatMap(({ routes }) => routes)) {
      const match = route.method === request.method && route.path.exec(url.pathname)
      if (match)
        return route.answer({ url, body, headers: request.headers, params: match.slice(1) })
    }
    return refusal(404, 'There is no such route.')
  }
}
