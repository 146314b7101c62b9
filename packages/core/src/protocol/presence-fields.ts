// The engine-to-engine fields of presence: the settings watchdog's checks, requests for Set copies, the
// status of plug-in contents, and plug-in lending. A record that fails any check is rejected whole.
import { isPlainObject, isValidId } from '../base/index.ts'
import { isFileRef } from '../schema/index.ts'
import { isCount, isIdList, isMatch, isOneOf, isStamp } from './value-checks.ts'
import type { ContentStatus, ContentWords, LendWords, ResyncWords, WatchPresence } from './types.ts'

export const MAX_WATCH_LOOKS = 32
/**
 * Lowercase hex alone passes, and both anchors are needed: '0123abcd' matches, while seven digits
 * or '0123ABCD' do not.
 */
const WATCH_SIG_RE = /^[0-9a-f]{8,16}$/
/** Flags of a watchdog's look: the peer can't heal the object, is stuck with it, or keeps it apart. */
export const WATCH_CANT_HEAL = 1
/**
 * The flags are single bits that add up in one number: a look that is stuck (2) and kept apart (4)
 * carries 6.
 */
export const WATCH_STUCK = 2
export const WATCH_APART = 4

const MAX_RESYNC_GIVES = 8
const RESYNC_FAIL_RE = /^[a-z_]{1,32}$/

export const MAX_CONTENT_ENTRIES = 256
const CONTENT_STATUSES: readonly ContentStatus[] = [
  'same',
  'missing',
  'different',
  'blocked',
  'cantLoad',
  'unknown',
  'checking',
]
/** One letter for each library that a plug-in state needs. */
const CONTENT_LIBS_RE = /^[smdu]{1,64}$/

export const MAX_LEND_DEVICES = 256
export const MAX_LEND_USES = 16

/**
 * Null tells the caller to refuse the whole record. An empty `d` is a good value and stays, since
 * `since` still says something without any looks.
 */
export function parseWatch(value: unknown): WatchPresence | null {
  if (!isPlainObject(value)) return null
  const { since, can, d } = value
  if (!isCount(since) || !(can === undefined || typeof can === 'boolean')) return null
  if (!Array.isArray(d) || d.length > MAX_WATCH_LOOKS || !d.every(isLook)) return null
  // Each look gets its own new array, so the result shares no list with the value that was passed
  // in.
  const looks = d.map((look) => look.slice() as typeof look)
  // An absent `can` gets no key at all, because a key that holds undefined would still count as a
  // key.
  return can === undefined ? { since, d: looks } : { since, can, d: looks }
}

/**
 * The length must be exactly six before the entries are taken apart, so a short or longer look
 * fails instead of losing data silently.
 */
function isLook(look: unknown): look is WatchPresence['d'][number] {
  if (!Array.isArray(look) || look.length !== 6) return false
  const [id, dx, live, untracked, edited, flags] = look as unknown[]
  return (
    isValidId(id) &&
    [dx, live, untracked].every((signature) => isMatch(WATCH_SIG_RE, signature)) &&
    isCount(edited) &&
    isCount(flags, 255)
  )
}

/**
 * Either half may be absent. When neither `ask` nor a filled `give` is there, the result is `{}`,
 * which `unlessEmpty` in presence.ts then drops from the record.
 */
export function parseResync(value: unknown): ResyncWords | null {
  if (!isPlainObject(value)) return null
  const { ask, give } = value
  const words: ResyncWords = {}
  if (ask !== undefined) {
    if (!isPlainObject(ask)) return null
    const { from, n, t } = ask
    // `isStamp` accepts undefined but not null, so `t: null` refuses the request while a missing
    // `t` is fine.
    if (!isValidId(from) || !isCount(n) || !isStamp(t)) return null
    words.ask = t === undefined ? { from, n } : { from, n, t }
  }
  if (give !== undefined) {
    if (!Array.isArray(give) || give.length > MAX_RESYNC_GIVES) return null
    const gives = give.map(parseGive)
    // One bad entry refuses the list; the good ones are not kept without it.
    if (!gives.every((entry) => entry !== null)) return null
    if (gives.length > 0) words.give = gives
  }
  return words
}

/** The response to a request: the manifest of the copy, or why none came. */
function parseGive(value: unknown): NonNullable<ResyncWords['give']>[number] | null {
  if (!isPlainObject(value)) return null
  const { to, n, m, fail } = value
  if (!isValidId(to) || !isCount(n)) return null
  // Exactly one of `m` and `fail` must be there. With both, this branch and the next each turn the
  // entry down; with neither, `fail` doesn't match the pattern.
  if (isFileRef(m) && fail === undefined) {
    // Copying field by field drops whatever else the sender put on the file reference.
    return { to, n, m: { sha256: m.sha256, name: m.name, size: m.size } }
  }
  return m === undefined && isMatch(RESYNC_FAIL_RE, fail) ? { to, n, fail } : null
}

export function parseContent(value: unknown): ContentWords | null {
  if (!isPlainObject(value) || !Array.isArray(value.s)) return null
  // The limit counts the list as sent, before repeats are merged: 257 entries for the same device
  // are refused.
  if (value.s.length > MAX_CONTENT_ENTRIES || !value.s.every(isContentEntry)) return null
  const entries = new Map<string, ContentWords['s'][number]>()
  for (const entry of value.s) {
    // The first entry for a device wins: ['d001', 'same'] followed by ['d001', 'missing'] leaves
    // 'same'. The Map keeps the order in which devices first appeared.
    if (!entries.has(entry[0])) entries.set(entry[0], entry.slice() as typeof entry)
  }
  return { s: [...entries.values()] }
}

function isContentEntry(entry: unknown): entry is ContentWords['s'][number] {
  if (!Array.isArray(entry) || entry.length < 2 || entry.length > 3) return false
  const [device, status, libraries] = entry as unknown[]
  return (
    isValidId(device) &&
    isOneOf(CONTENT_STATUSES, status) &&
    (entry.length === 2 || isMatch(CONTENT_LIBS_RE, libraries))
  )
}

export function parseLend(value: unknown): LendWords | null {
  if (!isPlainObject(value)) return null
  const { on, can, use } = value
  const words: LendWords = {}
  if (on !== undefined && typeof on !== 'boolean') return null
  // `false` is valid but says the same as a missing `on`, so only `true` is written.
  if (on) words.on = on
  if (can !== undefined) {
    if (!isIdList(can, MAX_LEND_DEVICES)) return null
    // Repeated ids collapse after the length check, so they still count toward the limit.
    if (can.length > 0) words.can = [...new Set(can)]
  }
  if (use !== undefined) {
    if (!Array.isArray(use) || use.length > MAX_LEND_USES || !use.every(isIdPair)) return null
    // New pairs are built here, but unlike `can`, repeated pairs stay.
    if (use.length > 0) words.use = use.map(([device, clientId]) => [device, clientId])
  }
  return words
}

/**
 * `isIdList` sets only an upper bound, so the second check is what refuses ['d001'] and [].
 */
function isIdPair(value: unknown): value is [string, string] {
  return isIdList(value, 2) && value.length === 2
}
