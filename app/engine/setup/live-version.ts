// Live's versions: read from a text and compared.

export interface LiveVersion {
  /** The dotted numbers. */
  parts: number[]
  /** The number of a beta or another pre-release; null for a release. */
  pre: number | null
  text: string
}

const VERSION = /(\d+(?:\.\d+)*)(?:\s*([a-z]+)\s*(\d+)?)?/i
const PRE_RELEASE: ReadonlySet<string> = new Set(['b', 'beta', 'a', 'alpha', 'd', 'dev', 'rc'])

export type Order = -1 | 0 | 1

/** Null for a text without a number. */
export function parseLiveVersion(text: unknown): LiveVersion | null {
  const [piece, numbers, word, count] = (typeof text === 'string' && VERSION.exec(text)) || []
  if (piece === undefined || numbers === undefined) return null
  const parts = numbers.split('.').map(Number)
  return word !== undefined && PRE_RELEASE.has(word.toLowerCase())
    ? { parts, pre: Number(count ?? 0), text: piece.trim() }
    : { parts, pre: null, text: numbers }
}

/** A missing number counts as 0. */
export function compareParts(a: readonly number[], b: readonly number[]): Order {
  for (let at = 0; at < Math.max(a.length, b.length); at++) {
    const difference = (a[at] ?? 0) - (b[at] ?? 0)
    if (difference !== 0) return difference < 0 ? -1 : 1
  }
  return 0
}

export function compareLiveVersions(a: LiveVersion, b: LiveVersion): Order {
  const byParts = compareParts(a.parts, b.parts)
  if (byParts !== 0 || a.pre === b.pre) return byParts
  if (a.pre === null) return 1
  return b.pre === null || a.pre < b.pre ? -1 : 1
}

/** Null when one of the texts names no version. */
export function compareLive(a: unknown, b: unknown): Order | null {
  const [one, other] = [parseLiveVersion(a), parseLiveVersion(b)]
  return one && other && compareLiveVersions(one, other)
}

/** The newest of the texts that name a version. */
export function newestLive(texts: readonly (string | null | undefined)[]): string | null {
  let newest: string | null = null
  for (const text of texts) {
    if (!text || !parseLiveVersion(text)) continue
    if (newest === null || compareLive(text, newest) === 1) newest = text
  }
  return newest
}

/** "12.1" of 12.1.5. */
export const minorOf = ({ parts }: LiveVersion): string | null =>
  parts.length < 2 ? null : parts.slice(0, 2).join('.')
