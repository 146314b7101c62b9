// One pass over all that waited for the storage folder: each change is shared, merged, given up for a
// collaborator's, withdrawn, told as lost, or left for the next pass.
import { messageOf } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import type { FolderApply, FolderEntry } from '../../context/index.ts'
import type { LiveRestarts } from './live-restarts.ts'
import type { LedgerDeps } from './options.ts'
import type { OwedFiles } from './owed-files.ts'
import type { PendingWork } from './pending-work.ts'
import { entryKey } from './slot-names.ts'

export interface FolderPassHooks {
  exists(entry: FolderEntry): boolean
  /** Only the person's version of a conflict has the object any more. */
  isOnlyHere(entry: FolderEntry): boolean
  /** True when a share started, which ends with `reshareEnded`. */
  reshare(entry: FolderEntry): boolean
  /** True when a merge started, which ends with `conflictEnded`. */
  conflict(entry: FolderEntry): boolean
  theirs(entry: FolderEntry, by: string | undefined): void
  lost(entry: FolderEntry): void
  withdraw(entry: FolderEntry, prev: Props, also: Props | undefined): void
  replan(change: FolderApply): boolean
}

const NOTHING = {
  reshared: 0,
  theirs: 0,
  merged: 0,
  gone: 0,
  lost: 0,
  alike: 0,
  withdrawn: 0,
  replanned: 0,
  left: 0,
  waiting: 0,
}
export type FolderPassCounts = typeof NOTHING

interface Parts {
  work: PendingWork
  owed: OwedFiles
  restarts: LiveRestarts
}

export function runPass(deps: LedgerDeps, parts: Parts, hooks: FolderPassHooks): FolderPassCounts {
  const { log, watch } = deps
  const { work } = parts
  const counts = { ...NOTHING }
  for (const key of Array.from(work.sent.keys())) {
    if (watch?.out()) break
    const entry = work.sent.get(key)
    if (!entry || entry.held) continue
    try {
      const outcome = sortOut(entry, parts, hooks)
      counts[outcome]++
      // A share that failed at once has put a new entry in its place.
      if (outcome !== 'waiting' && work.sent.get(key) === entry) work.sent.delete(key)
      // The contents of its rack may have waited for it.
      if (outcome === 'gone') work.replan([entry.docId])
    } catch (error) {
      endReshare(entry, work)
      const fields = { kind: entry.kind, node: entry.docId, error: messageOf(error) }
      log.warn(
        "a share remembered for the folder of Vantoro's files couldn't be sorted out",
        fields,
      )
    }
  }
  for (const [key, change] of work.applied) {
    if (watch?.out()) break
    try {
      if (!hooks.replan(change)) continue
      work.applied.delete(key)
      counts.replanned++
    } catch (error) {
      log.warn("a change remembered for the folder of Vantoro's files couldn't be planned again", {
        node: change.docId,
        error: messageOf(error),
      })
    }
  }
  counts.left = [...work.sent.values()].filter(({ held }) => !held).length + work.applied.size
  if (Object.entries(counts).some(([name, count]) => name !== 'waiting' && count > 0))
    log.info("what failed while the folder of Vantoro's files was out was sorted out", counts)
  return counts
}

function sortOut(entry: FolderEntry, parts: Parts, hooks: FolderPassHooks): keyof FolderPassCounts {
  const { work, owed, restarts } = parts
  if (!hooks.exists(entry)) return 'gone'
  // What others had changed there is gone with the object.
  if (entry.theirs && hooks.isOnlyHere(entry)) delete entry.theirs
  if (entry.theirs && entry.owed) return 'theirs'
  const found = restarts.reopen(entry)
  if (found === 'gone') return 'gone'
  if (found === 'unknown') return 'waiting'
  if (entry.theirs) {
    if ((found === 'same' || found === 'mine') && entry.kind !== 'groove')
      return start(entry, parts, () => hooks.conflict(entry)) ? 'merged' : 'waiting'
    hooks.theirs(entry, entry.by)
    return 'theirs'
  }
  if (found === 'session') return 'alike'
  const record = entry.owed && owed.recordOn(entry)
  if (found === 'other' && !record) {
    hooks.lost(entry)
    return 'lost'
  }
  if (entry.owed) work.give(entry)
  if (found === 'other' && record?.prev) {
    // First, because a withdrawal that can't be made remembers the entry again.
    work.sent.delete(entryKey(entry))
    hooks.withdraw(entry, record.prev, record.also)
    return 'withdrawn'
  }
  return start(entry, parts, () => hooks.reshare(entry)) ? 'reshared' : 'waiting'
}

function start(entry: FolderEntry, { work, restarts }: Parts, begin: () => boolean): boolean {
  const merging = entry.theirs === true
  const reshare = { entry, pairing: restarts.pairings, merging, newer: 0, turned: false }
  work.reshares.set(entryKey(entry), reshare)
  const started = begin()
  if (!started) endReshare(entry, work)
  return started
}

function endReshare(entry: FolderEntry, { reshares, giving }: PendingWork): void {
  for (const table of [reshares, giving]) table.delete(entryKey(entry))
}
