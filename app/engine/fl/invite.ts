// An FL session's invite is the host's address, "/" and the room's id.
import { parseJson } from '@vantoro/core'
import { readText } from '../live/index.ts'
import type { Computer } from '../live/index.ts'
import { RELAY_PORT } from './relay/messages.ts'
import { listOf, recordOf, textOf } from './values.ts'

const INVITE = /^([a-z\d.-]+|\[[\da-f:]+\])(?::(\d{1,5}))?\/([\w-]{8,64})$/i
const PRIVATE = /^(192\.168\.|10\.|172\.(1[6-9]|2\d|3[01])\.)/

export const NOT_AN_INVITE =
  "That isn't an FL Studio session's invite (it looks like 192.168.1.20:47390/…)."
export const SESSION_GONE =
  "That session isn't running on that computer any more (or the invite is an old one)."
export const unreachableMessage = (address: string): string =>
  `Couldn't reach ${address}. Is the session still running there, and can this computer reach it (the same network, or the port forwarded on the host's router)?`

export function parseFlInvite(text: string): { address: string; room: string } | undefined {
  const bare = text
    .trim()
    .replace(/^[a-z][a-z\d+.-]*:\/\//i, '')
    .replace(/\/+$/, '')
  const [, host, given, room] = INVITE.exec(bare) ?? []
  const port = Number(given ?? RELAY_PORT)
  return room && port >= 1 && port <= 65535 ? { address: `${host}:${port}`, room } : undefined
}

export type Peek =
  | { peers: { name: string; color: string }[] }
  | { error: 'invalid' | 'gone' | 'unreachable' }

export async function peek(
  text: string,
  computer: Pick<Computer, 'clock' | 'fetch'>,
  timeoutMs = 5000,
): Promise<Peek> {
  const invite = parseFlInvite(text)
  if (!invite) return { error: 'invalid' }
  const abort = new AbortController()
  const cancel = computer.clock.after(timeoutMs, () => abort.abort())
  try {
    const response = await computer.fetch(`http://${invite.address}/rooms/${invite.room}/info`, {
      signal: abort.signal,
      // It could lead to others in this computer's network.
      redirect: 'error',
    })
    if (!response.ok) return { error: response.status === 404 ? 'gone' : 'unreachable' }
    const peers = listOf(recordOf(parseJson(await readText(response.body))).peers).map(recordOf)
    return { peers: peers.map(({ name, color }) => ({ name: textOf(name), color: textOf(color) })) }
  } catch {
    return { error: 'unreachable' }
  } finally {
    cancel()
  }
}

export const isLocalAddress = (address: string): boolean =>
  /^(127\.|localhost)/i.test(address) || PRIVATE.test(address)

/** This computer's IPv4 addresses, private ranges first. */
export const flLanAddresses = (computer: Pick<Computer, 'networkInterfaces'>): string[] =>
  Object.values(computer.networkInterfaces())
    .flatMap((entries) => entries ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address)
    .sort((a, b) => Number(PRIVATE.test(b)) - Number(PRIVATE.test(a)))
