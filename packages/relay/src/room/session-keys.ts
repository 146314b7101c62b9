// A session's keys as the relay keeps them: hashes, compared in a time that tells nothing.
import { createHash, timingSafeEqual } from 'node:crypto'

export interface SessionKeys {
  editor: string
  viewer: string
}

/** SHA-256 in 64 lowercase hex digits. */
export const hashKey = (key: string): string => createHash('sha256').update(key).digest('hex')

export function safeEqualHex(a: string, b: string): boolean {
  const left = Buffer.from(a, 'hex')
  const right = Buffer.from(b, 'hex')
  return left.length === right.length && timingSafeEqual(left, right)
}
