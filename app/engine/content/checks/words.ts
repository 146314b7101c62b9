// The presence fields about the checks: each unit's status, and a letter for each of the author's
// libraries.
import { MAX_CONTENT_ENTRIES, compareText } from '@vantoro/core'
import type { ContentWords, PeerInfo, SyncClient } from '@vantoro/core'
import { libraryLetters } from '../../render/index.ts'
import type { ContentEntry } from './entries.ts'

export type UnitWord = ContentWords['s'][number]

/**
 * Letters are held back during a check, even when the entry has a verdict.
 */
export const lettersOf = ({ status, verdict }: ContentEntry): string | undefined =>
  verdict && status !== 'checking' ? libraryLetters(verdict) : undefined

/**
 * Sorting by id before the cut makes the same units survive the limit whatever order the entries
 * come in. With no entries the result is undefined, not an empty list.
 */
export function wordsOf(entries: readonly ContentEntry[]): ContentWords | undefined {
  const words = entries
    .toSorted((a, b) => compareText(a.id, b.id))
    .slice(0, MAX_CONTENT_ENTRIES)
    .map((entry): UnitWord => {
      const letters = lettersOf(entry)
      return letters ? [entry.id, entry.status, letters] : [entry.id, entry.status]
    })
  return words.length > 0 ? { s: words } : undefined
}

/**
 * Undefined when the peer has published nothing about this unit, which contentView shows as
 * 'none'.
 */
export const wordOf = ({ focus }: PeerInfo, id: string): UnitWord | undefined =>
  focus?.content?.s.find(([unit]) => unit === id)

export const otherPeers = (client: Pick<SyncClient, 'peers' | 'clientId'>): PeerInfo[] =>
  client.peers.filter(({ clientId }) => clientId !== client.clientId)
