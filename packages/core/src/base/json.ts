// JSON values as the document holds them: compared, copied, and written as the one canonical text
// that the checksum and other hashes rest on.

export type Json = null | boolean | number | string | Json[] | JsonObject
export type JsonObject = { [key: string]: Json }

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Deep equality; an absent value equals only an absent value, and key order doesn't matter. */
export function valuesEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a)) {
    if (!Array.isArray(b) || a.length !== b.length) return false
    for (let i = 0; i < a.length; i++) if (!valuesEqual(a[i], b[i])) return false
    return true
  }
  if (Array.isArray(b)) return false
  const left = a as Record<string, unknown>
  const right = b as Record<string, unknown>
  const keys = Object.keys(left)
  if (keys.length !== Object.keys(right).length) return false
  for (const key of keys) {
    if (!Object.hasOwn(right, key) || !valuesEqual(left[key], right[key])) return false
  }
  return true
}

interface KeyOrder {
  given: string[]
  sorted: string[]
  /** The text before each member. */
  labels: string[]
}

// Sorting would cost more than all the rest, and most maps have the keys of one seen a moment ago.
const lately: (KeyOrder | undefined)[] = Array.from({ length: 256 })

function keyOrder(given: string[]): KeyOrder {
  const { length } = given
  const place = length === 0 ? 0 : (length * 31 + given[0]!.length * 7 + given.at(-1)!.length) % 256
  const known = lately[place]
  if (known?.given.length === length && known.given.every((key, i) => key === given[i]))
    return known
  const sorted = given.toSorted()
  const labels = sorted.map((key, i) => `${i === 0 ? '{' : ','}${JSON.stringify(key)}:`)
  return (lately[place] = { given, sorted, labels })
}

/** Nothing in it needs an escape. */
const PLAIN_TEXT = /^[ !#-[\]-~]*$/

/** No white space, keys in code-unit order, absent values left out of maps. */
export function canonicalJson(value: unknown): string {
  switch (typeof value) {
    case 'string':
      return PLAIN_TEXT.test(value) ? `"${value}"` : JSON.stringify(value)
    case 'number':
      return Number.isFinite(value) ? String(value) : 'null'
    case 'boolean':
      return value ? 'true' : 'false'
    case 'object':
      if (value !== null) return Array.isArray(value) ? canonicalList(value) : canonicalMap(value)
  }
  return 'null'
}

function canonicalList(list: unknown[]): string {
  let text = '['
  for (let i = 0; i < list.length; i++) text += (i > 0 ? ',' : '') + canonicalJson(list[i])
  return text + ']'
}

function canonicalMap(map: object): string {
  const { sorted, labels } = keyOrder(Object.keys(map))
  let text = ''
  for (let i = 0; i < sorted.length; i++) {
    const member = (map as Record<string, unknown>)[sorted[i]!]
    if (member === undefined) return canonicalMap(withoutAbsent(map))
    text += labels[i]! + canonicalJson(member)
  }
  return text === '' ? '{}' : text + '}'
}

/** Only the members that have a value. */
export const withoutAbsent = (map: object): Record<string, unknown> =>
  Object.fromEntries(Object.entries(map).filter(([, member]) => member !== undefined))

/** The props of a `set` that clears these keys. */
export const clearedProps = (keys: readonly string[]): JsonObject =>
  Object.fromEntries(keys.map((key) => [key, null]))

/** A copy that shares nothing with the value. */
export function cloneValue<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(cloneValue) as T
  // A spread copies plain members at once, and makes "__proto__" a key like any other.
  const copy = { ...value } as Record<string, unknown>
  for (const key in copy) {
    const member = copy[key]
    if (typeof member === 'object' && member !== null) copy[key] = cloneValue(member)
  }
  return copy as T
}

/** Sets a key that came from outside: "__proto__" becomes a plain key, never the prototype. */
export function setOwn(map: Record<string, unknown>, key: string, value: unknown): void {
  if (key === '__proto__') {
    Object.defineProperty(map, key, { value, enumerable: true, writable: true, configurable: true })
  } else {
    map[key] = value
  }
}

/** Equal within `eps`, absolutely or relative to the larger magnitude. */
export function nearlyEqual(a: number, b: number, eps = 1e-6): boolean {
  if (a === b) return true
  const distance = Math.abs(a - b)
  return distance <= eps || distance <= eps * Math.max(Math.abs(a), Math.abs(b))
}

/** The parsed value, or undefined when the text isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const [QUOTE, BACKSLASH, COMMA, LIST, MAP] = Array.from('"\\,[{', (sign) => sign.charCodeAt(0))

/** Tells before a text is parsed whether that gives more than so many values. */
export function hasMoreValues(text: string, most: number): boolean {
  if (text.length <= most) return false
  let values = 0
  let inString = false
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === QUOTE) inString = !inString
    else if (inString) at += code === BACKSLASH ? 1 : 0
    else if ((code === COMMA || code === LIST || code === MAP) && ++values > most) return true
  }
  return false
}
