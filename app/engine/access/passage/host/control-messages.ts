// What a host and the passage service say to each other on the control socket.
import { REGISTER_LABEL } from '../../labels.ts'
import { PASSAGE_CLOSE } from '../wire/close-codes.ts'
import { PRIVATE_VERSION, signAs } from '../wire/handshake.ts'
import type { SessionKeyPair } from '../wire/handshake.ts'
import { jsonPayload, objectIn } from '../wire/records.ts'

export const REGISTER_HEADER = 'x-vantoro-register-token'
const STREAM_ID_RE = /^[\w-]{22}$/

export interface Registration {
  /** By the relay's clock, as far as it is known. */
  now: number
  /** 16 fresh random bytes. */
  nonce: Buffer
  doors: string[]
  token: string | undefined
  app: string
  os: string | undefined
}

/** The header value with which a host claims its passage. */
export function makeRegistration(
  pair: SessionKeyPair,
  { now, nonce, doors, token, app, os }: Registration,
): string {
  const [t, r] = [Math.round(now), nonce.toString('base64url')]
  const fields = JSON.stringify([t, r, doors, null, token ?? null, app, os ?? null])
  const sig = signAs(pair, Buffer.from([REGISTER_LABEL, pair.x, fields].join('\n'))).toString(
    'base64url',
  )
  return jsonPayload({ v: PRIVATE_VERSION, sig, t, r, doors, token, app, os }).toString('base64url')
}

export interface PassageError {
  t: 'error'
  code: string
  message: string
  close: number
  /** The relay's clock. */
  now: number | undefined
}

export type PassageMessage = { t: 'ready' | 'pong' } | { t: 'open'; s: string } | PassageError

export function parsePassageMessage(text: string): PassageMessage | null {
  const { t, s, code, message, close, now } = objectIn(text)
  if (t === 'ready' || t === 'pong') return { t }
  if (t === 'open') return typeof s === 'string' && STREAM_ID_RE.test(s) ? { t, s } : null
  if (t !== 'error' || typeof code !== 'string' || typeof message !== 'string') return null
  if (code.length > 64 || message.length > 1000) return null
  return {
    t,
    code,
    message,
    close: typeof close === 'number' ? close : PASSAGE_CLOSE.protocol,
    now: typeof now === 'number' && Number.isSafeInteger(now) ? now : undefined,
  }
}
