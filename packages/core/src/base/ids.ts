// Ids of nodes, batches, requests and peers. Most are random; what belongs to exactly one thing has
// an id derived from it, so that two peers who make it at once make the same node.
import { toB64url } from './base64url.ts'
import { fnv1a64 } from './hash.ts'

export const ID_PATTERN = /^[A-Za-z0-9_-]{4,64}$/
export const SONG_ID = 'song'
export const MASTER_ID = 'master'
export const BASE62 = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'

const DERIVED_DIGITS = 11
const SEPARATOR = '\u001f'

export function isValidId(value: unknown): value is string {
  return typeof value === 'string' && ID_PATTERN.test(value)
}

export type NewId = (length?: number) => string

export function newId(length = 16): string {
  let id = ''
  while (id.length < length) {
    const byte = randomByte()
    // 248 is 4 × 62: below it every digit is equally likely.
    if (byte < 248) id += BASE62[byte % 62]
  }
  return id
}

// Drawn for many ids at once: a call costs far more than its bytes.
const randomBytes = new Uint8Array(4096)
let bytesLeft = 0

function randomByte(): number {
  if (bytesLeft === 0) {
    crypto.getRandomValues(randomBytes)
    bytesLeft = randomBytes.length
  }
  return randomBytes[--bytesLeft]!
}

/** Random bytes as base64url without padding. */
export function newSecret(bytes = 24): string {
  return toB64url(crypto.getRandomValues(new Uint8Array(bytes)))
}

export function deriveId(...parts: (string | null | undefined)[]): string {
  let rest = fnv1a64(parts.join(SEPARATOR))
  let digits = ''
  for (let i = 0; i < DERIVED_DIGITS; i++) {
    digits = BASE62[Number(rest % 62n)]! + digits
    rest /= 62n
  }
  return 'd' + digits
}

export const envelopeId = (clipId: string, target: string): string =>
  deriveId(clipId, 'env', target)

export const laneId = (parentId: string, target: string): string =>
  deriveId(parentId, 'lane', target)
