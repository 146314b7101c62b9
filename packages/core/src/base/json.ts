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

/** No white space, keys in code-unit order, absent values left out of maps. */
export function canonicalJson(value: unknown): string {
  if (typeof value !== 'object' || value === null) {
    return value === undefined ? 'null' : JSON.stringify(value)
  }
  if (Array.isArray(value)) {
    let text = '['
    for (let i = 0; i < value.length; i++) {
      if (i > 0) text += ','
      text += canonicalJson(value[i])
    }
    return text + ']'
  }
  const map = value as Record<string, unknown>
  let text = '{'
  for (const key of Object.keys(map).toSorted()) {
    const member = map[key]
    if (member === undefined) continue
    if (text.length > 1) text += ','
    text += JSON.stringify(key) + ':' + canonicalJson(member)
  }
  return text + '}'
}

/** A copy that shares nothing with the value. */
export function cloneValue<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(cloneValue) as T
  const copy: Record<string, unknown> = {}
  for (const [key, member] of Object.entries(value)) setOwn(copy, key, cloneValue(member))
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
