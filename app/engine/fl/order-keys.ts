// Order keys and node ids of FL sessions.
import { compareText } from '@vantoro/core'

const KEY_DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const ID_CHARS = '0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ'
const MAX_DIGITS = 256

function digitAt(key: string | null, index: number, pastEnd: number): number {
  const character = key?.[index]
  if (character === undefined) return pastEnd
  const digit = KEY_DIGITS.indexOf(character)
  if (digit < 0) throw new RangeError(`not an order key: ${key}`)
  return digit
}

/** A key strictly between the two; null is no bound. */
export function flKeyBetween(a: string | null, b: string | null): string {
  if (a !== null && b !== null && a >= b) throw new RangeError(`no key between ${a} and ${b}`)
  let upper = b
  let key = ''
  for (let i = 0; i < MAX_DIGITS; i++) {
    const lo = digitAt(a, i, 0)
    const hi = digitAt(upper, i, KEY_DIGITS.length)
    if (hi - lo > 1) return key + KEY_DIGITS.charAt((lo + hi) >> 1)
    key += KEY_DIGITS.charAt(lo)
    if (hi - lo === 1) upper = null
  }
  throw new RangeError('keys too long to put one between')
}

type Ordered = { id: string; order: string | null }
export const byOrder = (a: Ordered, b: Ordered): number =>
  compareText(a.order ?? '', b.order ?? '') || compareText(a.id, b.id)

export const newFlId = (randomBytes: (count: number) => Uint8Array): string =>
  Array.from(randomBytes(16), (byte) => ID_CHARS[byte % ID_CHARS.length]).join('')
