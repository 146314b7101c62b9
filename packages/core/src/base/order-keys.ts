// Fractional keys that sort siblings: between any two keys there is always another, so a node finds
// its place without renumbering the rest. A key is an integer part, whose head letter tells its
// length, followed by a fraction.

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const ZERO = '0'
/**
 * Head 'A' stands for 27 characters, the head included, so 26 zeros fill it.
 */
export const SMALLEST_INTEGER = 'A' + ZERO.repeat(26)
export const MAX_KEY_LENGTH = 256

const KEY_PATTERN = /^[A-Za-z][0-9A-Za-z]*$/
const LAST_DIGIT = 'z'

const fail = (message: string): never => {
  throw new Error(`fractional: ${message}`)
}

/**
 * DIGITS rises in code-unit order, so comparing keys as plain strings agrees with comparing their
 * digits by value.
 */
const valueOf = (digit: string): number => DIGITS.indexOf(digit)

/**
 * The length counts the head: 'a' gives 2 and 'z' 27, while 'Z' gives 2 and 'A' 27. Integers thus
 * grow longer away from the middle, and the head alone decides between different lengths. Any
 * other head, also the '' of an empty key, throws.
 */
function integerLength(head: string): number {
  if (head >= 'a' && head <= 'z') return head.charCodeAt(0) - 97 + 2
  if (head >= 'A' && head <= 'Z') return 90 - head.charCodeAt(0) + 2
  return fail(`invalid key head '${head}'`)
}

function validateInteger(integer: string): void {
  if (integer.length !== integerLength(integer.charAt(0))) fail(`invalid integer part '${integer}'`)
}

function integerPart(key: string): string {
  const length = integerLength(key.charAt(0))
  if (length > key.length) fail(`invalid key '${key}'`)
  return key.slice(0, length)
}

function validateKey(key: string): void {
  if (key === SMALLEST_INTEGER) fail(`invalid key '${key}'`)
  // No string sorts between 'a1' and 'a10', so a fraction must not end in 0. The integer part may,
  // as in 'b00'.
  if (key.slice(integerPart(key).length).endsWith(ZERO)) fail(`invalid key '${key}'`)
}

/** A digit string strictly between two fractions; `a` may be empty, `b` null for no bound. */
function midpoint(a: string, b: string | null): string {
  if (b !== null && a >= b) fail(`${a} >= ${b}`)
  if (a.endsWith(ZERO) || b?.endsWith(ZERO)) fail('trailing zero')
  if (b !== null) {
    // A digit missing from `a` counts as 0. Between '' and '01' the shared 0 is kept, and '' and
    // '1' remain to be split.
    let same = 0
    while ((a[same] ?? ZERO) === b[same]) same++
    if (same > 0) return b.slice(0, same) + midpoint(a.slice(same), b.slice(same))
  }
  const low = a === '' ? 0 : valueOf(a.charAt(0))
  // Without a bound the limit is 62, one past the last digit, so that 'z' can be reached too.
  const high = b === null ? DIGITS.length : valueOf(b.charAt(0))
  if (high - low > 1) return DIGITS.charAt(Math.round((low + high) / 2))
  // With neighbouring digits, the first digit of a longer `b` already lies between: '1' and '25'
  // give '2'.
  if (b !== null && b.length > 1) return b.charAt(0)
  // Keeping the digit of `a` stays below `b`, so the rest has no upper bound any more: '1' and '2'
  // give '1V'.
  return DIGITS.charAt(low) + midpoint(a.slice(1), null)
}

function incrementInteger(integer: string): string | null {
  validateInteger(integer)
  const head = integer.charAt(0)
  const digits = integer.slice(1).split('')
  for (let i = digits.length - 1; i >= 0; i--) {
    const next = valueOf(digits[i]!) + 1
    if (next < DIGITS.length) {
      digits[i] = DIGITS.charAt(next)
      return head + digits.join('')
    }
    // A full digit wraps to 0 and the carry moves left; past the loop all digits have wrapped and
    // the head must change.
    digits[i] = ZERO
  }
  if (head === 'Z') return 'a0'
  if (head === 'z') return null
  const nextHead = String.fromCharCode(head.charCodeAt(0) + 1)
  // Above 'a' a higher head means one digit more, below it one less: 'az' becomes 'b00', 'Yzz'
  // becomes 'Z0'.
  if (nextHead > 'a') digits.push(ZERO)
  else digits.pop()
  return nextHead + digits.join('')
}

function decrementInteger(integer: string): string | null {
  validateInteger(integer)
  const head = integer.charAt(0)
  const digits = integer.slice(1).split('')
  for (let i = digits.length - 1; i >= 0; i--) {
    const next = valueOf(digits[i]!) - 1
    if (next >= 0) {
      digits[i] = DIGITS.charAt(next)
      return head + digits.join('')
    }
    digits[i] = LAST_DIGIT
  }
  if (head === 'a') return 'Zz'
  if (head === 'A') return null
  const nextHead = String.fromCharCode(head.charCodeAt(0) - 1)
  // The mirror image of the increment: 'Z0' becomes 'Yzz' and 'b00' becomes 'az'.
  if (nextHead < 'Z') digits.push(LAST_DIGIT)
  else digits.pop()
  return nextHead + digits.join('')
}

/** A key above `a` and below `b`; null means no bound on that side. */
export function keyBetween(a: string | null, b: string | null): string {
  if (a !== null) validateKey(a)
  if (b !== null) validateKey(b)
  if (a !== null && b !== null && a >= b) fail(`${a} >= ${b}`)
  if (a === null) {
    if (b === null) return 'a0'
    const integer = integerPart(b)
    if (integer === SMALLEST_INTEGER) return integer + midpoint('', b.slice(integer.length))
    // When `b` has a fraction, its bare integer part is already lower: 'a0V' gives 'a0'.
    if (integer < b) return integer
    const before = decrementInteger(integer) ?? fail('cannot decrement any more')
    // The smallest integer is no key by itself: nobody could place a node before `b`.
    return before === SMALLEST_INTEGER ? before + midpoint('', null) : before
  }
  const integer = integerPart(a)
  const fraction = a.slice(integer.length)
  // Going to the next integer drops the fraction, so appending after 'a0V' gives the short 'a1'.
  // Only the largest integer has no next one and grows a fraction.
  if (b === null) return incrementInteger(integer) ?? integer + midpoint(fraction, null)
  const upper = integerPart(b)
  if (integer === upper) return integer + midpoint(fraction, b.slice(upper.length))
  const next = incrementInteger(integer) ?? fail('cannot increment any more')
  // From 'a0V' to 'a1' the next integer is `b` itself, so the fraction is raised instead: 'a0l'.
  return next < b ? next : integer + midpoint(fraction, null)
}

/** `n` rising keys between `a` and `b`. */
export function keysBetween(a: string | null, b: string | null, n: number): string[] {
  if (n <= 0) return []
  if (n === 1) return [keyBetween(a, b)]
  if (b === null) {
    const keys = [keyBetween(a, null)]
    while (keys.length < n) keys.push(keyBetween(keys.at(-1)!, null))
    return keys
  }
  if (a === null) {
    const keys = [keyBetween(null, b)]
    // Each key is placed below the one before, so they come out falling and are turned round at
    // the end.
    while (keys.length < n) keys.push(keyBetween(null, keys.at(-1)!))
    return keys.reverse()
  }
  // Splitting around a middle key makes fractions grow with the depth of the halving, not with
  // `n`. For 3 keys, one goes on either side.
  const half = Math.floor(n / 2)
  const middle = keyBetween(a, b)
  return [...keysBetween(a, middle, half), middle, ...keysBetween(middle, b, n - half - 1)]
}

export function isValidOrderKey(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_KEY_LENGTH) return false
  // The pattern comes before integerLength, which would throw on a wrong head.
  if (!KEY_PATTERN.test(value) || value === SMALLEST_INTEGER) return false
  const length = integerLength(value.charAt(0))
  return value.length === length || (value.length > length && !value.endsWith(ZERO))
}

/** The order of siblings: by key, those without one first, then by id. */
export function compareOrdered(
  x: { order: string | null; id: string },
  y: { order: string | null; id: string },
): number {
  const a = x.order ?? ''
  const b = y.order ?? ''
  if (a !== b) return a < b ? -1 : 1
  return x.id === y.id ? 0 : x.id < y.id ? -1 : 1
}
