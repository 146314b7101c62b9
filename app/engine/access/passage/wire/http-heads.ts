// The heads of an HTTP exchange, as the first record of a request and of its answer carries them.
import { isPlainObject } from '@vantoro/core'
import { objectIn } from './records.ts'

export const HEADER_VALUE = /^[\t\x20-\x7e\x80-\xff]*$/
const HEADER_NAME = /^[!#$%&'*+.^`|~\w-]+$/

export interface RequestHead {
  m: string
  /** With its query. */
  p: string
  h: Record<string, string>
}

export interface ResponseHead {
  s: number
  h: Record<string, string>
}

export const barePath = (path: string): string => path.split('?', 1)[0]!

export function parseRequestHead(payload: Buffer): RequestHead | null {
  const { m, p, h } = objectIn(payload)
  const headers = parseHeaders(h)
  if (!headers || !isText(m, 16) || !isText(p, 4096) || !p.startsWith('/')) return null
  return { m: m.toUpperCase(), p, h: headers }
}

/** Null unless a `Response` can be made of it. */
export function parseResponseHead(payload: Buffer): ResponseHead | null {
  const { s, h } = objectIn(payload)
  const headers = parseHeaders(h)
  if (!headers || typeof s !== 'number' || !Number.isInteger(s) || s < 200 || s > 599) return null
  const valid = Object.entries(headers).every(
    ([name, value]) => HEADER_NAME.test(name) && HEADER_VALUE.test(value),
  )
  return valid ? { s, h: headers } : null
}

/** Undefined unless the header is a whole number. */
export const lengthIn = (header: string | undefined): number | undefined =>
  header !== undefined && /^\d{1,15}$/.test(header) ? Number(header) : undefined

function parseHeaders(value: unknown): Record<string, string> | null {
  if (!isPlainObject(value)) return null
  const headers: [string, string][] = []
  for (const [name, text] of Object.entries(value)) {
    if (name.length > 128 || !isText(text, 8192)) return null
    headers.push([name.toLowerCase(), text])
  }
  return headers.length > 64 ? null : Object.fromEntries(headers)
}

const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length <= most
