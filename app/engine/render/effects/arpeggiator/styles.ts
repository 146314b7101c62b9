// The Arpeggiator's styles: the keys that each step of one round plays.

export const STYLE = { chord: 14, random: 15, randomOther: 16, randomOnce: 17 }

/** From the held keys, ascending and in the order in which they were pressed. */
type Pattern = (up: number[], pressed: number[]) => number[]

const down = (up: number[]): number[] => up.toReversed()

/** 1 2 3 4 becomes 1 2 3 4 3 2. */
const andBack = (keys: number[]): number[] => [...keys, ...keys.slice(1, -1).reverse()]

const converge: (up: number[]) => number[] = (up) =>
  up.map((_, i) => up[i % 2 === 0 ? i / 2 : up.length - (i + 1) / 2]!)

const diverge: (up: number[]) => number[] = (up) =>
  up.map((_, i) => up[Math.floor(up.length / 2) + (i % 2 === 0 ? i / 2 : -(i + 1) / 2)]!)

const pinky = (others: number[], up: number[]): number[] =>
  others.flatMap((key) => [key, up.at(-1)!])

const thumb = (others: number[], up: number[]): number[] => others.flatMap((key) => [up[0]!, key])

/** With the pattern for the keys 1 2 3 4. The random styles draw from the ascending keys. */
// prettier-ignore
const PATTERNS: Record<number, Pattern> = {
  0:  (up) => up,                                  // 1 2 3 4
  1:  (up) => down(up),                            // 4 3 2 1
  2:  (up) => andBack(up),                         // 1 2 3 4 3 2
  3:  (up) => andBack(down(up)),                   // 4 3 2 1 2 3
  4:  (up) => [...up, ...down(up)],                // 1 2 3 4 4 3 2 1
  5:  (up) => [...down(up), ...up],                // 4 3 2 1 1 2 3 4
  6:  (up) => converge(up),                        // 1 4 2 3
  7:  (up) => diverge(up),                         // 3 2 4 1
  8:  (up) => andBack(converge(up)),               // 1 4 2 3 2 4
  9:  (up) => pinky(up.slice(0, -1), up),          // 1 4 2 4 3 4
  10: (up) => pinky(andBack(up.slice(0, -1)), up), // 1 4 2 4 3 4 2 4
  11: (up) => thumb(up.slice(1), up),              // 1 2 1 3 1 4
  12: (up) => thumb(andBack(up.slice(1)), up),     // 1 2 1 3 1 4 1 3
  13: (_, pressed) => pressed,
}

/** `keys` are the distinct held keys, ascending; `order` the same keys as they were pressed. */
export function arpRound(style: number, keys: number[], order: number[]): number[][] {
  if (style === STYLE.chord) return [keys]
  const pattern = PATTERNS[style]?.(keys, order) ?? []
  return (pattern.length > 0 ? pattern : keys).map((key) => [key])
}
