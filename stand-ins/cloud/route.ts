// What a service of the cloud is made of.
import type { IncomingHttpHeaders } from 'node:http'

export interface CloudRequest {
  url: URL
  headers: IncomingHttpHeaders
  /** The groups of the route's path. */
  params: string[]
  body: Buffer
}

export interface CloudResponse {
  status: number
  json?: unknown
  /** In place of `json`: a page or a picture. */
  body?: string | Buffer
  headers?: Record<string, string>
}

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  path: RegExp
  answer(request: CloudRequest): CloudResponse | Promise<CloudResponse>
}

export interface CloudService {
  readonly routes: readonly Route[]
}

export const refusal = (status: number, error: string): CloudResponse => ({
  status,
  json: { error },
})

/** The key, token or pass that the request carries; empty without one. */
export const bearerOf = ({ headers }: CloudRequest): string =>
  /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? ''
