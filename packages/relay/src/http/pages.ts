// The relay's pages, on every path that isn't the API's.
import type { ServerResponse } from 'node:http'
import { StatusError } from '../errors.ts'
import { type Page, homePage, roomPage } from '../pages/index.ts'
import type { Route } from './exchange.ts'
import { SECURITY_HEADERS } from './requests.ts'
import { isRoomPage } from './room-paths.ts'

export const showPage: Route = ({ config, method, path, response }) => {
  if (method !== 'GET' && method !== 'HEAD') throw new StatusError(405, 'method not allowed')
  if (path === '/') sendPage(response, method, homePage(config.siteUrl))
  else if (isRoomPage(path)) sendPage(response, method, roomPage(config.siteUrl))
  else throw new StatusError(404, 'not found')
}

function sendPage(response: ServerResponse, method: string, { html, csp }: Page): void {
  response.writeHead(200, {
    ...SECURITY_HEADERS,
    'Content-Security-Policy': csp,
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Length': Buffer.byteLength(html),
    'Cache-Control': 'no-store',
  })
  response.end(method === 'HEAD' ? undefined : html)
}
