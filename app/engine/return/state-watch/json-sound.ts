// Some plug-ins keep their sound as JSON and shift its wavetables by a few bytes at every save. Two such
// states are the same sound.
import { isPlainObject, parseJson } from '@vantoro/core'

const MAX_SHIFT = 64
const TABLE_MIN = 1024
const [QUOTE, BACKSLASH, OPEN, CLOSE] = Buffer.from('"\\{}')

/** The first JSON object in the bytes. */
function jsonSpan(bytes: Buffer): [start: number, end: number] | null {
  const start = bytes.indexOf('{"')
  if (start === -1) return null
  let depth = 0
  let inString = false
  for (let at = start; at < bytes.length; at++) {
    const byte = bytes[at]
    if (byte === QUOTE) inString = !inString
    else if (inString) at += byte === BACKSLASH ? 1 : 0
    else if (byte === OPEN) depth++
    else if (byte === CLOSE && --depth === 0) return [start, at + 1]
  }
  return null
}

/** `b` is `a` behind a few zeros, cut to the same length. */
function isShifted(a: Buffer, b: Buffer): boolean {
  for (let shift = 1; shift <= MAX_SHIFT && shift < a.length && b[shift - 1] === 0; shift++) {
    if (b.subarray(shift).equals(a.subarray(0, -shift))) return true
  }
  return false
}

const movedTable = (a: Buffer, b: Buffer): boolean =>
  a.length === b.length && (isShifted(a, b) || isShifted(b, a))

const isTable = (text: string): boolean =>
  text.length >= TABLE_MIN && /^[A-Za-z0-9+/]+=*$/.test(text)

function alike(x: unknown, y: unknown): boolean {
  if (x === y) return true
  if (typeof x === 'string' && typeof y === 'string') {
    if (x.length !== y.length || !isTable(x) || !isTable(y)) return false
    return movedTable(Buffer.from(x, 'base64'), Buffer.from(y, 'base64'))
  }
  if (Array.isArray(x) && Array.isArray(y)) {
    return x.length === y.length && x.every((item, index) => alike(item, y[index]))
  }
  if (!isPlainObject(x) || !isPlainObject(y)) return false
  const keys = Object.keys(x)
  return (
    keys.length === Object.keys(y).length &&
    keys.every((key) => Object.hasOwn(y, key) && alike(x[key], y[key]))
  )
}

export function sameJsonSound(a: Buffer, b: Buffer): boolean {
  if (a.equals(b)) return true
  if (a.length !== b.length) return false
  const [span, other] = [jsonSpan(a), jsonSpan(b)]
  if (!span || !other || span[0] !== other[0] || span[1] !== other[1]) return false
  const [start, end] = span
  if (!a.subarray(0, start).equals(b.subarray(0, start))) return false
  if (!a.subarray(end).equals(b.subarray(end))) return false
  const value = parseJson(a.toString('utf8', start, end))
  return value !== undefined && alike(value, parseJson(b.toString('utf8', start, end)))
}
