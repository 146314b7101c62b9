// The comparable values of a copy, their two signatures, and the differences between two copies.
import { createHash } from 'node:crypto'
import { compareText } from '@vantoro/core'
import type { Status } from '../tables/status.ts'

export interface WatchMember {
  /** Where the device, chain or envelope that holds the value lies; empty for the copy's own. */
  obj: string
  cls: string
  path: string
  /** The path without its numbers: the key of the status tables. */
  family: string
  value: string
  status: Status
}

export interface WatchNorm {
  cls: string
  members: WatchMember[]
  /** Over all members. */
  live: string
  /** Over the members that nothing syncs. */
  untracked: string
}

export interface WatchDiff extends Pick<WatchMember, 'obj' | 'cls' | 'path' | 'status'> {
  a: string | null
  b: string | null
}

export interface NormalizeOptions {
  /** Families that count as untracked whatever the tables say. */
  untracked?: ReadonlySet<string>
}

/** Long work that yields wherever it may be paused. */
export type Steps<T> = Generator<void, T, void>
/** How many elements or members are handled between two yields. */
export const SLICE = 1000

const FRACTION = /^-?(?:(?:\d+\.\d*|\.\d+)(?:[eE][+-]?\d+)?|\d+[eE][+-]?\d+)$/

/**
 * A copy of its own: a part of a text keeps the whole in memory, here with the plug-ins' states in it.
 * Parts of up to 12 characters are copies anyway.
 */
export const detached = (part: string): string =>
  part.length > 12 ? Buffer.from(part).toString() : part

/** Two Lives write the same setting with different last digits. */
export function normValue(text: string, digits = 5): string {
  if (!FRACTION.test(text)) return detached(text)
  const value = Number(text)
  if (!Number.isFinite(value)) return text
  return Math.abs(value) < 1e-9 ? '0' : String(Number(value.toPrecision(digits)))
}

export const generalize = (text: string): string => text.replace(/\.\d+(?=[/[@]|$)/g, '.N')

export const lineOf = ({ obj, path, value }: WatchMember): string => `${obj}\t${path}\t${value}`

function* hash(cls: string, members: readonly WatchMember[]): Steps<string> {
  const digest = createHash('sha256').update(`${cls}\n`)
  for (let from = 0; from < members.length; from += SLICE) {
    const lines = members.slice(from, from + SLICE).map(lineOf)
    digest.update((from > 0 ? '\n' : '') + lines.join('\n'))
    yield
  }
  return digest.digest('hex').slice(0, 16)
}

const byPlace = (a: WatchMember, b: WatchMember): number =>
  compareText(a.obj, b.obj) || compareText(a.path, b.path)

/** Stable. One call of `sort` would hold up the event loop for the members of a long clip. */
function* sorted(members: WatchMember[]): Steps<WatchMember[]> {
  if (members.length <= SLICE) return members.sort(byPlace)
  const half = members.length >> 1
  const [low, high] = [yield* sorted(members.slice(0, half)), yield* sorted(members.slice(half))]
  for (let i = 0, j = 0; i + j < members.length;) {
    const at = i + j
    const fromLow = j === high.length || (i < low.length && byPlace(low[i]!, high[j]!) <= 0)
    members[at] = fromLow ? low[i++]! : high[j++]!
    if (at % SLICE === 0) yield
  }
  return members
}

export function* signed(cls: string, found: WatchMember[]): Steps<WatchNorm> {
  const members = yield* sorted(found)
  const untracked = members.filter(({ status }) => status === 'untracked')
  return { cls, members, live: yield* hash(cls, members), untracked: yield* hash(cls, untracked) }
}

/** Equal for two copies with the same devices and chains in the same places. */
export const devicesIn = (members: readonly WatchMember[]): string =>
  [...new Set(members.map(({ obj, cls }) => `${obj}\t${cls}`))].join('\n')

export function diffMembers(a: readonly WatchMember[], b: readonly WatchMember[]): WatchDiff[] {
  const keyOf = ({ obj, path }: WatchMember): string => `${obj}\t${path}`
  const others = new Map(b.map((member) => [keyOf(member), member]))
  const diffs: WatchDiff[] = []
  for (const member of a) {
    const { obj, cls, path, status, value } = member
    const other = others.get(keyOf(member))?.value ?? null
    others.delete(keyOf(member))
    if (other !== value) diffs.push({ obj, cls, path, status, a: value, b: other })
  }
  for (const { obj, cls, path, status, value } of others.values()) {
    diffs.push({ obj, cls, path, status, a: null, b: value })
  }
  return diffs
}
