// Versions and their order, as Semantic Versioning 2.0.0 has them.
const LONGEST_VERSION = 64
const NUMBER = '(?:0|[1-9]\\d*)'
/**
 * A prerelease identifier is either a number without leading zeros or has a letter or hyphen
 * somewhere: 01 is refused, 01a is allowed.
 */
const PRE = `(?:${NUMBER}|\\d*[A-Za-z-][0-9A-Za-z-]*)`
const BUILD = '[0-9A-Za-z-]+'
/**
 * Build metadata is matched but not captured, so 1.0.0+a and 1.0.0+b compare as equal.
 */
const VERSION = new RegExp(
  `^(${NUMBER}\\.${NUMBER}\\.${NUMBER})(?:-(${PRE}(?:\\.${PRE})*))?(?:\\+${BUILD}(?:\\.${BUILD})*)?$`,
)

type Order = -1 | 0 | 1

export const isVersion = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= LONGEST_VERSION && VERSION.test(text)

/**
 * Each comparison counts only if those before it gave 0. A version without a prerelease part ranks
 * higher: 1.0.0-beta is below 1.0.0.
 */
export function compareVersions(a: string, b: string): Order {
  const [x, y] = [parse(a), parse(b)]
  return (
    compareIdentifiers(x.release, y.release) ||
    order(x.pre.length === 0, y.pre.length === 0) ||
    compareIdentifiers(x.pre, y.pre)
  )
}

/** False when either is no version. */
export const isNewer = (a: unknown, than: unknown): boolean =>
  isVersion(a) && isVersion(than) && compareVersions(a, than) > 0

function parse(text: string): { release: string[]; pre: string[] } {
  const [, release, pre] = VERSION.exec(text) ?? []
  if (!release) throw new Error(`not a version: ${text}`)
  return { release: release.split('.'), pre: pre?.split('.') ?? [] }
}

const order = <T>(a: T, b: T): Order => (a < b ? -1 : a > b ? 1 : 0)

/**
 * Numbers rank below text and compare as BigInt, which stays exact at any length: 9 is below 10.
 * If the shared part is equal, the shorter list is lower, so alpha comes before alpha.1.
 */
function compareIdentifiers(a: string[], b: string[]): Order {
  for (const [i, x] of a.slice(0, b.length).entries()) {
    const y = b[i]!
    const [xIsText, yIsText] = [/\D/.test(x), /\D/.test(y)]
    const result = order(xIsText, yIsText) || (xIsText ? order(x, y) : order(BigInt(x), BigInt(y)))
    if (result) return result
  }
  return order(a.length, b.length)
}
