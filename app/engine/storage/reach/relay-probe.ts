// A look at a session's relay from beside the session, once the live connection is lost: is it the
// network, the relay, or something between them?
import { doorHeader, doorToken, keyHash, parsePassageAddress } from '../../access/index.ts'
import type { Passage } from '../../access/index.ts'
import { readJson } from '../relay/index.ts'
import { reasonOf } from './network-reason.ts'
import type { NetworkReason } from './network-reason.ts'

const PROBE_MS = 6000
const FRESH = { 'Cache-Control': 'no-store' }

export interface RelayProbe {
  http: 'ok' | 'host-away' | 'door' | 'blocked' | 'server-error' | NetworkReason
}

export interface ProbeOptions {
  /** The session key, with which a private session's relay tells more. */
  key?: string
  timeoutMs?: number
  fetch?: typeof globalThis.fetch
}

/** Never fails: a request without an answer says something too. */
export async function probeRelay(baseUrl: string, options: ProbeOptions = {}): Promise<RelayProbe> {
  const passage = parsePassageAddress(baseUrl)
  try {
    return { http: await (passage ? probePassage(passage, options) : probePlain(baseUrl, options)) }
  } catch (error) {
    return { http: reasonOf(error) }
  }
}

async function probePlain(baseUrl: string, options: ProbeOptions): Promise<RelayProbe['http']> {
  const answer = await ask(`${baseUrl.replace(/\/+$/, '')}/api/info`, FRESH, options)
  await answer.body?.cancel()
  if (answer.status >= 500) return 'server-error'
  return answer.status === 403 || answer.status === 407 ? 'blocked' : 'ok'
}

async function probePassage(
  { relay, id }: Passage,
  options: ProbeOptions,
): Promise<RelayProbe['http']> {
  const { key } = options
  const door = key ? { Authorization: doorHeader(doorToken(keyHash(key), id)) } : {}
  const answer = await ask(`${relay}/p/${id}/status`, { ...FRESH, ...door }, options)
  const body = readJson(await answer.text())
  if (answer.status >= 500) return 'server-error'
  if (answer.status === 403) return 'door'
  if (answer.status === 407) return 'blocked'
  return (body as { host?: unknown } | null)?.host === true ? 'ok' : 'host-away'
}

function ask(
  url: string,
  headers: Record<string, string>,
  options: ProbeOptions,
): Promise<Response> {
  const { fetch = globalThis.fetch, timeoutMs = PROBE_MS } = options
  return fetch(url, { headers, signal: AbortSignal.timeout(timeoutMs) })
}
