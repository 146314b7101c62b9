// The index files that are merged entry by entry when a set-aside folder and the storage folder both
// have one. The storage folder's entries win.
import { readFile } from 'node:fs/promises'
import { SHA256_RE, errorCode, fieldsOf, isPlainObject, listOf, parseJson } from '@vantoro/core'
import { foldPath, replaceFile } from '../../live/index.ts'
import { SHARES_INDEX, isShareFace } from '../layout/index.ts'
import type { PlaceContext } from './place-context.ts'

/**
 * Merges an aside's JSON index into the store's, with one rule for each known file. `mergeIndex`
 * reads both files, lets the rule build the merged object, and replaces the store's file only if
 * the rule returns one. The rules check the aside's entries before taking them, because the result
 * is written without a further check.
 */
type Index = Record<string, unknown>

export interface IndexRule {
  /** Null when nothing is new. */
  merge(store: Index | null, aside: Index, platform: NodeJS.Platform): Index | null
  /** An index that passes goes through `merge` even when the store has none. */
  check?(aside: Index): boolean
}

/** The aside's items that fit and that the store lacks, each once. */
const newItems = (store: unknown, aside: unknown, fit: RegExp): unknown[] =>
  [...new Set(listOf(aside))].filter(
    (item) => typeof item === 'string' && fit.test(item) && !listOf(store).includes(item),
  )

const copies: IndexRule = {
  merge(store, aside) {
    const known = fieldsOf(store?.copies)
    // A hash that the store knows is skipped whole: its path lists aren't joined. For a new hash,
    // a list such as ['/b', 7] is cut down to ['/b'].
    const added = Object.entries(fieldsOf(aside.copies))
      .filter(([hash, paths]) => SHA256_RE.test(hash) && Array.isArray(paths) && !(hash in known))
      .map(([hash, paths]) => [hash, listOf(paths).filter((path) => typeof path === 'string')])
    return added.length > 0
      ? { ...store, copies: { ...known, ...Object.fromEntries(added) } }
      : null
  },
}

const shares: IndexRule = {
  check: ({ v }) => v === 1,
  merge(store, aside, platform) {
    // A store index of another version is left as it is; a missing one may be started from the
    // aside.
    if (aside.v !== 1 || (store && store.v !== 1)) return null
    // Faces are compared with slashes made alike and the path folded, so `a/b` and `a\b` count as
    // one, while `have` keeps the spelling it was given.
    const faceKey = (face: string): string => foldPath(face.replaceAll('/', '\\'), platform)
    const have = { ...fieldsOf(store?.have) }
    const known = new Set(Object.keys(have).map(faceKey))
    const before = known.size
    for (const [face, entry] of Object.entries(fieldsOf(aside.have))) {
      const { list, files } = fieldsOf(entry)
      const isValid = isShareFace(face) && typeof list === 'string' && typeof files === 'number'
      if (!isValid || known.has(faceKey(face))) continue
      known.add(faceKey(face))
      have[face] = entry
    }
    const letters = newItems(store?.letters, aside.letters, /^[A-Z]$/)
    // `known` grows with each face taken, so an equal size means that no face was new.
    if (letters.length === 0 && known.size === before) return null
    return { ...store, v: 1, letters: [...listOf(store?.letters), ...letters], have }
  },
}

const switches: IndexRule = {
  merge(store, aside) {
    const [on = [], declined = []] = ['on', 'declined'].map((key) =>
      newItems(store?.[key], aside[key], /^vst[23]$/),
    )
    if (on.length + declined.length === 0) return null
    return {
      ...store,
      on: [...listOf(store?.on), ...on],
      declined: [...listOf(store?.declined), ...declined],
    }
  },
}

export const MERGED_INDEXES: ReadonlyMap<string, IndexRule> = new Map([
  ['copies.json', copies],
  [SHARES_INDEX, shares],
  ['render/live-switches.json', switches],
])

function parseIndex(text: string): Index | null {
  const index = parseJson(text)
  return isPlainObject(index) ? index : null
}

/** False when the aside's index is to be moved like any other file. */
export async function mergeIndex(
  ctx: PlaceContext,
  asideFile: string,
  storeFile: string,
  rule: IndexRule,
): Promise<boolean> {
  // Only a missing file counts as no index. Any other read error is thrown, so that an index which
  // can't be read now isn't replaced by the aside's.
  const stored = await readFile(storeFile, 'utf8').catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error
    return null
  })
  const aside = parseIndex(await readFile(asideFile, 'utf8'))
  // Of the rules here only `shares` has a `check`, so with no store file the other indexes are
  // left to be moved whole.
  if (stored === null && !(aside && rule.check?.(aside))) return false
  const merged = aside && rule.merge(parseIndex(stored ?? ''), aside, ctx.platform)
  if (merged) await replaceFile(storeFile, JSON.stringify(merged), undefined, ctx)
  // Also true when nothing was written: the aside's index had nothing to add or couldn't be
  // parsed.
  return true
}
