// Follows Live's restarts, and judges whether the Live that is there now still holds a change that
// couldn't be shared: by the value's signature, or because the Set was saved with it.
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { FolderFound } from '../../capture/index.ts'
import type { FolderEntry } from '../../context/index.ts'
import { samePath } from '../../live/index.ts'
import { runOf } from './options.ts'
import type { LedgerDeps, LiveRun } from './options.ts'
import type { OwedFiles } from './owed-files.ts'
import type { PendingWork } from './pending-work.ts'
import { entryKey } from './slot-names.ts'

export type Finding = FolderFound['found']

/**
 * An 'unknown' that lasts this long counts as 'other', so a slot isn't kept waiting for good.
 */
const FOUND_WAIT_MS = 120_000
const SET_MARGIN_MS = 3000
const SET_LOOK_MS = 3000

const RESTARTED = "Live was restarted while the folder of Vantoro's files was out, and came back"
const VERDICTS = {
  mine: `${RESTARTED} with the person's change: it is shared`,
  session: `${RESTARTED} with the session's value: nothing to share`,
  other: `${RESTARTED} without the person's change: the session's value is written`,
}
const WITHDRAWN =
  'Live was restarted before a file this computer owes was uploaded, and came back without that ' +
  "value: the announcement is withdrawn (shared where it was the key's first)"

/**
 * liveLost() stamps the entries with the time of the loss, liveSeen() sorts out whether the same
 * run came back, and reopen() then judges one entry at a time. The look at the Set's file runs
 * beside this, and reopen() answers 'unknown' where it depends on a look that isn't done.
 */
export class LiveRestarts {
  /**
   * Goes up with each loss of Live. reshareEnded() compares it with the number its reshare began
   * with.
   */
  pairings = 0
  /** Since when Live has been away. */
  lostAt: number | undefined

  private readonly deps: LedgerDeps
  private readonly work: PendingWork
  private readonly owed: OwedFiles
  private run: LiveRun | undefined
  private setLook: { done: boolean; written?: number; cancel: Cancel } | undefined

  constructor(deps: LedgerDeps, work: PendingWork, owed: OwedFiles) {
    this.deps = deps
    this.work = work
    this.owed = owed
  }

  liveLost(): void {
    this.pairings++
    // A second loss before Live is seen again keeps the first time, and so does an entry that was
    // stamped earlier.
    this.lostAt ??= this.deps.clock.now()
    for (const entry of this.work.entries()) entry.goneAt ??= this.lostAt
  }

  liveSeen(run: LiveRun): void {
    const { instance, set } = run
    // A run without an instance is never taken for the same one.
    const sameRun = instance !== undefined && instance === this.run?.instance
    this.lostAt = undefined
    this.run = run
    // For an entry made in this very instance, Live wasn't restarted after all. This has to
    // precede forgetCut(), which spares whatever still carries a `goneAt`.
    for (const entry of this.work.entries())
      if (instance !== undefined && entry.instance === instance) delete entry.goneAt
    if (sameRun) return this.forgetCut()
    this.clear()
    // The file is looked at only if some verdict could hang on it: an entry that outlived its
    // Live, or a record of a Set from another run.
    const inDoubt =
      this.work
        .entries()
        .some(
          ({ goneAt, at, theirs, owed }) =>
            goneAt !== undefined && at !== undefined && !(theirs && owed),
        ) || this.owed.records().some((record) => record.set && record.instance !== instance)
    if (set !== undefined && inDoubt) this.lookAtSet(set)
  }

  /** Notes the verdict on the entry; one that needs no share any more is forgotten. */
  reopen(entry: FolderEntry): Finding {
    // 'lost' is final; Live isn't asked again.
    if (entry.reopened === 'lost') return 'other'
    const { clock, log } = this.deps
    const outlet = this.deps.outlet()
    const { found, liveId, instance } = outlet.found(entry)
    if (found === 'gone') return found
    if (found === 'same') return entry.reopened ?? found

    let verdict = found
    let rule = 'signature'
    // For an owed file the session's value is the person's own, already named in the document.
    // Where a collaborator wrote, the session's value is theirs, so the person's change is gone.
    if (found === 'session' && entry.owed) verdict = 'mine'
    else if (found === 'session' && entry.theirs) verdict = 'other'
    // A Set saved with the change outweighs what the signature says. While the file is still being
    // looked at, even 'other' is put off as 'unknown'.
    if (verdict === 'other' || verdict === 'unknown') {
      const saved = this.savedSince(entry)
      if (saved === 'yes') [verdict, rule] = ['mine', 'saved Set']
      else if (verdict === 'unknown') entry.movedAt ??= clock.now()
      if (saved === 'looking') return 'unknown'
    }
    if (verdict === 'unknown') {
      // With `movedAt` at 10,000 the answer stays 'unknown' up to 129,999 and becomes 'other' from
      // 130,000 on.
      if (clock.now() - (entry.movedAt ?? 0) < FOUND_WAIT_MS) return verdict
      verdict = 'other'
    }
    delete entry.movedAt

    // The verdict is noted because later calls may find 'same' and then return it.
    if (verdict === 'session') this.work.sent.delete(entryKey(entry))
    else entry.reopened = verdict === 'mine' ? 'mine' : 'lost'
    if (verdict === 'mine') {
      // Deleted first because runOf() leaves out what is undefined: an old Set or mark would
      // otherwise survive into the new run.
      for (const key of ['goneAt', 'instance', 'set', 'mark'] as const) delete entry[key]
      Object.assign(entry, runOf(outlet.live()), liveId && { liveId }, instance && { instance })
    }
    const message = verdict === 'other' && entry.owed ? WITHDRAWN : VERDICTS[verdict]
    log.info(message, { kind: entry.kind, node: entry.docId, rule })
    return verdict
  }

  clear(): void {
    this.setLook?.cancel()
    this.setLook = undefined
  }

  /** Where the same Live still holds it, the pairing looks at every word again. */
  private forgetCut(): void {
    for (const [key, { cut, goneAt }] of this.work.sent)
      if (cut && goneAt === undefined) this.work.sent.delete(key)
  }

  /** Whether the open Set's file was written between the change and the end of the Live that had it. */
  private savedSince({ at, goneAt, set, mark, owed }: FolderEntry): 'yes' | 'no' | 'looking' {
    const { run, setLook: look } = this
    // An owed entry has no upper limit, so any save after its announcement counts, even without a
    // `goneAt`.
    const end = owed ? Infinity : goneAt
    if (at === undefined || end === undefined || !set || !run?.set || !look) return 'no'
    if (!samePath(set, run.set, this.deps.platform) || (mark && mark !== run.mark)) return 'no'
    if (!look.done) return 'looking'
    const { written = NaN } = look
    // A change at 100,000 with Live lost at 160,000 accepts a file written from 97,000 to 163,000.
    // A time that couldn't be read is NaN, which fails both comparisons and gives 'no'.
    return written >= at - SET_MARGIN_MS && written <= end + SET_MARGIN_MS ? 'yes' : 'no'
  }

  private lookAtSet(path: string): void {
    const { clock, log } = this.deps
    // The answer and the timeout race, and the first one ends the look. The later one gets false,
    // so it neither changes the result nor logs.
    const end = (written?: number): boolean => {
      if (look.done) return false
      look.cancel()
      Object.assign(look, { done: true }, Number.isFinite(written) && { written })
      return true
    }
    const giveUp = (why: string, fields = {}): void => {
      if (end()) log.info(`the Set's file ${why}: Live's word for each value decides`, fields)
    }
    const cancel = clock.after(SET_LOOK_MS, () => giveUp("didn't answer in time"), true)
    const look = (this.setLook = { done: false, cancel })
    this.deps
      .outlet()
      .written(path)
      .then(end, (error: unknown) => giveUp("couldn't be looked at", { error: messageOf(error) }))
  }
}
