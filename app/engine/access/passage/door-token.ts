// The relay that carries a private session lets guests in without learning the session's keys: they
// show a token that only a key's holder can make, and the relay knows nothing but its hash.
import { createHash, createHmac } from 'node:crypto'
import { DOOR_LABEL } from '../labels.ts'

const DOOR_SCHEME = 'Vantoro-Door'

/** The relay inside the host's app knows a session key by this hash. */
export const keyHash = (key: string): Buffer => createHash('sha256').update(key).digest()

export function doorToken(hash: Uint8Array, passageId: string): string {
  const data = Buffer.concat([Buffer.from(`${DOOR_LABEL}\0`), Buffer.from(passageId, 'base64url')])
  return createHmac('sha256', hash).update(data).digest('base64url')
}

/** The `Authorization` header that carries the token. */
export const doorHeader = (token: string): string => `${DOOR_SCHEME} ${token}`

/** What the passage service keeps in place of a token; null for a text that is no token. */
export const doorOf = (token: string): string | null =>
  /^[\w-]{43}$/.test(token)
    ? createHash('sha256').update(Buffer.from(token, 'base64url')).digest('base64url')
    : null
