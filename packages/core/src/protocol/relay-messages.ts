// What the relay sends to a client, and the check a client runs before it acts on it.
import { hasMoreValues, isPlainObject, parseJson } from '../base/index.ts'
import { parseOps } from '../document/index.ts'
import { SESSION_KEY_RE } from './client-messages.ts'
import { isPictureHash, isValidColor } from './peer-records.ts'
import { isMatch } from './value-checks.ts'
import type { RelayMessage } from './types.ts'

type Fields = Record<string, unknown>

/** Types without an entry are unknown; those without a check are taken as they come. */
const CHECKS = new Map<unknown, ((message: Fields) => boolean) | null>([
  ['welcome', (m) => typeof m.clientId === 'string' && typeof m.seq === 'number'],
  ['batch', (m) => typeof m.seq === 'number' && Array.isArray(m.ops)],
  ['ack', null],
  ['reject', null],
  ['peer-join', null],
  ['peer-leave', null],
  ['peer-focus', null],
  [
    'peer-identity',
    (m) =>
      typeof m.clientId === 'string' &&
      typeof m.name === 'string' &&
      isValidColor(m.color) &&
      (m.picture === undefined || isPictureHash(m.picture)),
  ],
  [
    'peer-removed',
    (m) =>
      typeof m.clientId === 'string' &&
      typeof m.name === 'string' &&
      typeof m.by === 'string' &&
      typeof m.ban === 'boolean',
  ],
  ['reply', (m) => typeof m.rid === 'string' && typeof m.ok === 'boolean'],
  ['key', (m) => isMatch(SESSION_KEY_RE, m.key)],
  ['error', null],
  ['pong', null],
])

/** The largest song has some five million. */
const MOST_VALUES = 16_000_000

/** The message as received, or what is wrong with it. */
export function parseServerMessage(text: string): RelayMessage | string {
  // Anybody's link leads to a server: "{}," is three bytes long, and takes some sixty of memory.
  if (hasMoreValues(text, MOST_VALUES)) return 'more values than any session has'
  const message = parseJson(text)
  if (message === undefined) return 'invalid JSON'
  if (!isPlainObject(message) || typeof message.t !== 'string') return 'malformed message'
  const check = CHECKS.get(message.t)
  if (check === undefined) return 'unknown message type'
  if (check && !check(message)) return `malformed ${message.t}`
  if (message.t === 'batch') {
    const ops = parseOps(message.ops)
    if (typeof ops === 'string') return `unsupported batch from the relay: ${ops}`
  }
  return message as unknown as RelayMessage
}
