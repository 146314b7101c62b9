// How the passage service checks a host's registration and a guest's door token.
import { createHash, createPublicKey, verify } from 'node:crypto'
import { isPlainObject, parseJson } from '@vantoro/core'

const REGISTER_LABEL = 'vantoro private session register v1'

export interface Registration {
  time: number
  nonce: string
  doors: string[]
  token: unknown
}

export const isDoorList = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.every((door) => typeof door === 'string' && /^[\w-]{43}$/.test(door))

/** Null unless it is signed by the key that names the passage. */
export function readRegistration(id: string, header: unknown): Registration | null {
  const fields =
    typeof header === 'string' && parseJson(Buffer.from(header, 'base64url').toString())
  if (!isPlainObject(fields)) return null
  const { v, sig, t, r, doors, token = null, app = null, os = null } = fields
  if (
    v !== 1 ||
    typeof sig !== 'string' ||
    typeof t !== 'number' ||
    typeof r !== 'string' ||
    !isDoorList(doors)
  )
    return null
  const text = `${REGISTER_LABEL}\n${id}\n${JSON.stringify([t, r, doors, null, token, app, os])}`
  const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: id }, format: 'jwk' })
  return verify(null, Buffer.from(text), key, Buffer.from(sig, 'base64url'))
    ? { time: t, nonce: r, doors, token }
    : null
}

export function opensDoor(authorization: string | undefined, doors: readonly string[]): boolean {
  const token = /^Vantoro-Door ([\w-]{43})$/.exec(authorization ?? '')?.[1]
  return (
    !!token &&
    doors.includes(createHash('sha256').update(Buffer.from(token, 'base64url')).digest('base64url'))
  )
}
