// Random numbers that are the same on every computer: the generator is seeded with a text.

/** Each call draws a number from 0 up to, but not including, 1. */
export type Dice = () => number

/** Mulberry32, seeded with the text's 32-bit FNV-1a hash. */
export function dice32(text: string): Dice {
  let state = 0x811c9dc5
  for (let i = 0; i < text.length; i++) state = Math.imul(state ^ text.charCodeAt(i), 0x01000193)
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
