// A merge's conflicts, and the nodes of the document that record them for everyone.
import { deriveId } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { DocOp, Props } from '../document/index.ts'
import { LIMITS, specFor, validateValue } from '../schema/index.ts'
import { conflictLabel } from '../words/index.ts'
import type { Draft } from './conflict-drafts.ts'
import type { Conflict, MergeAuthor, ConflictKind } from './types.ts'

const LONGEST_LABEL = 256
const LONGEST_KEY = 128
const MOST_KEYS = 2000

const isTooLarge = (ops: DocOp[]): boolean =>
  validateValue(specFor('conflict', 'mine')!, ops) !== null

export function conflictOf(draft: Draft, author: MergeAuthor): Conflict {
  const { target, kind, mine, theirs, other, where, reason } = draft
  const keys = [...draft.keys].toSorted()
  const label = conflictLabel(where, target, keys, kind)
  return {
    id: conflictId(author.peer ?? author.name, target, kind, keys),
    target,
    kind,
    keys,
    mine,
    theirs,
    what: reason === null ? label : `${label} (${reason})`,
    other,
    local: isTooLarge(mine) || isTooLarge(theirs),
  }
}

/** The record's props but for the two that never change. */
export function recordProps(conflict: Conflict, author: MergeAuthor, now: number): Props {
  const { keys, what, mine, theirs, local, other } = conflict
  return {
    // The document takes no longer names and no more of them; the label tells the rest.
    keys: keys.filter((key) => key.length <= LONGEST_KEY).slice(0, MOST_KEYS),
    what: what.slice(0, LONGEST_LABEL),
    mine: local ? [] : asJson(mine),
    theirs: local ? [] : asJson(theirs),
    local,
    author: author.name.slice(0, LIMITS.maxPeerName),
    authorPeer: author.peer ?? null,
    other: other?.slice(0, LONGEST_LABEL) ?? null,
    at: now,
    status: 'open',
    resolvedBy: null,
    resolvedAt: null,
  }
}

const asJson = (ops: DocOp[]): Json => ops as unknown as Json

/** One id per conflict, whoever merges and in whatever order the keys come. */
export const conflictId = (
  author: string,
  target: string,
  kind: ConflictKind,
  keys: readonly string[],
): string => deriveId(author, 'conflict', target, kind, keys.toSorted().join(','))
