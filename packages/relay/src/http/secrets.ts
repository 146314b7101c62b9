// The keys and tokens that requests carry.
import { hash, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

const SCHEME = 'Bearer '

export function bearer(request: IncomingMessage): string | null {
  const { authorization, 'x-kestrin-key': key } = request.headers
  if (authorization?.startsWith(SCHEME)) return authorization.slice(SCHEME.length).trim()
  return key === undefined ? null : String(key)
}

/** Compares digests, so that the time taken tells nothing about the expected secret. */
export function sameSecret(given: string | null, expected: string): boolean {
  return given !== null && timingSafeEqual(digest(given), digest(expected))
}

const digest = (text: string): Buffer => hash('sha256', text, 'buffer')
