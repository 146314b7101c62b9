// HTTP over simulated sockets: Node's own client and server speak it, so the relay is the real one.
import { Agent, request as httpRequest } from 'node:http'
import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import type { Host } from './host.ts'

const WITHOUT_BODY = new Set([204, 205, 304])

/** One connection for each request. A secure URL is spoken to in the clear. */
export function agentOf(host: Host, url: string): Agent {
  const secure = /^(?:https|wss):/i.test(url)
  const agent = Object.assign(new Agent(), {
    protocol: secure ? 'https:' : 'http:',
    defaultPort: secure ? 443 : 80,
  })
  agent.createConnection = (to) => host.connect(to.host ?? 'localhost', Number(to.port))
  return agent
}

/** As the platform's `fetch`, but it follows no redirect. */
export async function fetchFrom(
  host: Host,
  url: string,
  init: RequestInit = {},
): Promise<Response> {
  const { signal, method = 'GET', ...rest } = init
  const wanted = new Request(url, { method, ...rest })
  const body = wanted.body && Buffer.from(await wanted.arrayBuffer())
  signal?.throwIfAborted()
  return new Promise((resolve, reject) => {
    const headers = Object.fromEntries(wanted.headers)
    const request = httpRequest(url, { method, headers, agent: agentOf(host, url) })
    let response: IncomingMessage | undefined
    const abort = (): void => {
      reject(signal!.reason)
      response?.destroy(signal!.reason as Error)
      request.destroy()
    }
    signal?.addEventListener('abort', abort)
    request.on('close', () => signal?.removeEventListener('abort', abort))
    request.on('error', (cause) => reject(new TypeError('fetch failed', { cause })))
    request.on('response', (message) => {
      response = message
      resolve(responseOf(message, method))
    })
    request.end(body ?? undefined)
  })
}

function responseOf(message: IncomingMessage, method: string): Response {
  const { statusCode: status = 0, statusMessage: statusText = '' } = message
  const headers = Object.entries(message.headersDistinct).map(
    ([name, values = []]): [string, string] => [name, values.join(', ')],
  )
  const empty = method === 'HEAD' || WITHOUT_BODY.has(status)
  if (empty) message.resume()
  return new Response(empty ? null : Readable.toWeb(message), { status, statusText, headers })
}
