// Two Lives write one value with different digits. Live holds a decimal as a 32-bit float, so that is
// what is compared; an integer may need more bits and stays exact.
const NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$/
const DECIMAL = /[.eE]/
/** Tells any two 32-bit floats apart. */
const MOST_DIGITS = 9
/** A decimal of so few digits is the shortest text of its float already. */
const EXACT_DIGITS = 6

/** One text for all ways to write a number; any other text as it is. */
export function numberText(text: string): string {
  if (!NUMBER.test(text)) return text
  if (!DECIMAL.test(text)) return String(Number(text))
  const float = Math.fround(Number(text))
  if (text.length <= EXACT_DIGITS + 1 && !/e/i.test(text)) return String(Number(text))
  for (let digits = 1; ; digits++) {
    const rounded = Number(float.toPrecision(digits))
    if (digits === MOST_DIGITS || Math.fround(rounded) === float) return String(rounded)
  }
}

/** Two decimals at most `steps` 32-bit floats apart. */
export function nearFloats(a: string, b: string, steps: number): boolean {
  if (!NUMBER.test(a) || !NUMBER.test(b) || !DECIMAL.test(a + b)) return false
  const floats = Float32Array.of(Number(a), Number(b))
  const product = floats[0]! * floats[1]!
  if (product <= 0 || !Number.isFinite(product)) return floats[0] === floats[1]
  const bits = new Int32Array(floats.buffer)
  return Math.abs(bits[0]! - bits[1]!) <= steps
}
