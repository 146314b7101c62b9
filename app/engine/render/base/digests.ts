// The digests that name sounds. Every peer must write the same text for the same values, so nothing
// here may depend on the locale, and a change here makes every stored render stale.
import { compareText, isPlainObject } from '@vantoro/core'
import { sha256Hex } from '../../live/index.ts'

/** The 64 hexadecimal digits of the SHA-256 of a value's compact JSON. */
export const fullDigest = (value: unknown): string => sha256Hex(JSON.stringify(value))

export const shortDigest = (value: unknown): string => fullDigest(value).slice(0, 32)

/** Sorts in place by the text that each entry starts with. */
export const sortedByFirst = <T extends readonly [string, ...unknown[]]>(entries: T[]): T[] =>
  entries.sort((a, b) => compareText(a[0], b[0]))

/** Evens a value out for a signature: seven significant digits, and records with sorted keys. */
export function quantize(value: unknown): unknown {
  if (typeof value === 'number') {
    const isShort = Number.isInteger(value) && Math.abs(value) < 1e7
    return isShort || !Number.isFinite(value) ? value : Number(value.toExponential(6))
  }
  if (Array.isArray(value)) return value.map(quantize)
  if (!isPlainObject(value)) return value
  return Object.fromEntries(
    sortedByFirst(Object.entries(value)).map(([key, member]) => [key, quantize(member)]),
  )
}
