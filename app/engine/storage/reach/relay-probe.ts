// Probes a session's relay over HTTP once the live connection is lost: is it the network, the relay, or
// something between them?
import { request as httpRequest } from 'node:http'
import type { Agent } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { parseJson, timeoutSignal } from '@vantoro/core'
import { doorHeader, doorToken, keyHash, parsePassageAddress } from '../../access/index.ts'
import type { Passage } from '../../access/index.ts'
import { readText, thisComputer, withoutTrailingSlashes } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { isLocalUrl } from './local-address.ts'
import { hostIsGone, reasonOf } from './network-reason.ts'
import type { NetworkReason } from './network-reason.ts'

const PROBE_MS = 6000

export interface RelayProbe {
  http: 'ok' | 'host-away' | 'door' | 'blocked' | 'server-error' | NetworkReason
}

/** The platform's `fetch` fits. */
type ProbeFetch = (
  url: string,
  request: { headers: Record<string, string>; signal: AbortSignal },
) => Promise<Pick<Response, 'status' | 'text'>>

export interface ProbeOptions {
  /** The session key, with which a private session's relay tells more. */
  key?: string
  timeoutMs?: number
  fetch?: ProbeFetch
  computer?: Pick<Computer, 'clock' | 'httpAgent'>
}

/** Never rejects: no response is a result too. */
export async function probeRelay(baseUrl: string, options: ProbeOptions = {}): Promise<RelayProbe> {
  const passage = parsePassageAddress(baseUrl)
  try {
    return { http: await (passage ? probePassage(passage, options) : probePlain(baseUrl, options)) }
  } catch (error) {
    return { http: isLocalUrl(baseUrl) && hostIsGone(error) ? 'timeout' : reasonOf(error) }
  }
}

async function probePlain(baseUrl: string, options: ProbeOptions): Promise<RelayProbe['http']> {
  const { status } = await ask(`${withoutTrailingSlashes(baseUrl)}/api/info`, {}, options)
  if (status >= 500) return 'server-error'
  return status === 403 || status === 407 ? 'blocked' : 'ok'
}

async function probePassage(
  { relay, id }: Passage,
  options: ProbeOptions,
): Promise<RelayProbe['http']> {
  const { key } = options
  const door = key ? { Authorization: doorHeader(doorToken(keyHash(key), id)) } : {}
  const { status, body } = await ask(`${relay}/p/${id}/status`, door, options)
  if (status >= 500) return 'server-error'
  if (status === 403) return 'door'
  if (status === 407) return 'blocked'
  return (parseJson(body) as { host?: unknown } | null | undefined)?.host === true
    ? 'ok'
    : 'host-away'
}

async function ask(
  url: string,
  headers: Record<string, string>,
  options: ProbeOptions,
): Promise<{ status: number; body: string }> {
  const { computer = thisComputer(), timeoutMs = PROBE_MS } = options
  const { fetch = freshFetch(computer.httpAgent(url)) } = options
  const signal = timeoutSignal(computer.clock, timeoutMs)
  const answer = await fetch(url, { headers: { 'Cache-Control': 'no-store', ...headers }, signal })
  return { status: answer.status, body: await answer.text() }
}

/**
 * On a connection of its own: one from before may be as dead as the session's. The platform's `fetch`
 * also hides that a proxy refused.
 */
const freshFetch =
  (agent: Agent | false = false): ProbeFetch =>
  (url, { headers, signal }) =>
    new Promise((resolve, reject) => {
      const open = /^https:/i.test(url) ? httpsRequest : httpRequest
      const request = open(url, { headers, signal, agent }, (answer) => {
        resolve({ status: answer.statusCode ?? 0, text: () => readText(answer) })
      })
      request.on('error', reject).end()
    })
