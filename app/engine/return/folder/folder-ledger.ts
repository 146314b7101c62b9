// Remembers the shares and writes that failed while the storage folder was out of reach, keeps the
// person's edits and the collaborators' apart meanwhile, and sorts everything out when it is back.
import { isNestedSoundKey } from '@vantoro/core'
import type { Cancel, Props, SyncChange } from '@vantoro/core'
import type {
  FailedShare,
  FolderApply,
  FolderEntry,
  FolderLedgerPort,
  Problem,
  ShareAbout,
  ShareKind,
  SoundPlace,
} from '../../context/index.ts'
import { transferTrouble } from '../../storage/index.ts'
import { FailureTriage } from './failure-triage.ts'
import { LiveRestarts } from './live-restarts.ts'
import { runOf } from './options.ts'
import type { LedgerDeps, LiveRun, OwedEntry } from './options.ts'
import { OwedFiles } from './owed-files.ts'
import type { OwedStore } from './owed-files.ts'
import { PendingWork, isContested, standsInLive } from './pending-work.ts'
import type { Reshare } from './pending-work.ts'
import { runPass } from './return-pass.ts'
import type { FolderPassCounts, FolderPassHooks } from './return-pass.ts'
import { entryKey, knobOver, slotName, watches } from './slot-names.ts'
import type { SlotName } from './slot-names.ts'

/**
 * Delays for again(): 5 s, 10 s, 20 s, 40 s, then 60 s, where doubling 40 would give 80 but stops
 * at the maximum. againDone() puts the next delay back to 5 s.
 */
const AGAIN_FIRST_MS = 5000
const AGAIN_MAX_MS = 60_000
const SEND_AGAIN_MS = 2 * 60_000

const BEING_SHARED = 'it was being shared'
const HELD_CONTESTED =
  'a share of what a collaborator wrote while the folder was out, at its submit: held back, merged by the pass'
const HELD_KNOB = "a knob of a sound held for the folder of Vantoro's files: held with it"
const CUT = "a share the folder's pass started was cut by Live's pairing: sorted out again"
const TURNED =
  "a share the folder's pass started of what a collaborator wrote meanwhile: merged by the next pass"
const MOVED =
  "a share the folder's pass started of a plug-in that was moved in its rack meanwhile: sorted out again"

/**
 * While the reshare is merging, an edit is only counted, and newerOf() hands that number out.
 * Otherwise the reshare is marked as turned, so that reshareEnded() remembers its entry again for
 * another pass.
 */
function noteNewEdit(reshare: Reshare): void {
  if (reshare.merging) reshare.newer++
  else reshare.turned = true
}

/**
 * Work is tracked per slot, under the key from entryKey(): `sent` holds what waits for a pass,
 * `reshares` what a pass is sharing now, `giving` and `withdrawals` what is under way besides.
 * Those maps belong to PendingWork and are shared with the triage and the restarts, so a change to
 * an entry made in one is seen by the others. The debts in `owed` are kept apart, by file hash,
 * and outlive clear().
 */
export class FolderLedger implements FolderLedgerPort {
  readonly owed: OwedFiles

  private readonly deps: LedgerDeps
  private readonly work: PendingWork
  private readonly triage: FailureTriage
  private readonly restarts: LiveRestarts
  /** Owed files that the relay said it lacks. */
  private readonly lacked = new Set<string>()
  private cancelRetry: Cancel | undefined
  private cancelSending: Cancel | undefined
  private retryMs = AGAIN_FIRST_MS

  /**
   * The order matters: the triage and the restarts are handed the very `work` and `owed` objects
   * that the ledger uses, so those two are built first.
   */
  constructor(deps: LedgerDeps, store?: OwedStore) {
    this.deps = deps
    this.owed = new OwedFiles(deps, store)
    this.work = new PendingWork(deps)
    this.triage = new FailureTriage(deps, this.work)
    this.restarts = new LiveRestarts(deps, this.work, this.owed)
  }

  /**
   * Without a watch the folder never counts as out.
   */
  out(): boolean {
    return this.deps.watch?.out() ?? false
  }

  // ---- failures ----

  shareFailed(share: FailedShare, error: unknown, problem: Problem | null): void {
    this.work.endGiving(share)
    this.triage.failed(error, problem, this.entryFor(share))
  }

  /**
   * Nothing is noted for a slot that is in hand already. The `cut` mark matters when the same run
   * of Live comes back: LiveRestarts.liveSeen() then drops the entry, unless it still carries a
   * `goneAt`.
   */
  shareCut(share: FailedShare): void {
    if (this.inHand(share)) return
    this.work.noteSent({ ...this.entryFor(share), words: BEING_SHARED, cut: true })
    this.deps.outlet().pass()
  }

  uploadFailed(error: unknown, problem: Problem): void {
    this.triage.failed(error, problem)
  }

  applyFailed(change: FolderApply, paths: readonly string[]): 'no' | 'out' | 'candidate' {
    return this.triage.applyFailed(change, paths)
  }

  decide(change: FolderApply, problems: readonly Problem[]): void {
    this.triage.decide(change, problems)
  }

  // ---- meanwhile ----

  onDocChange(event: SyncChange): void {
    this.work.onDocChange(event)
  }

  /** Those of an edit's keys that would overwrite a collaborator's change, or split a sound from its knobs. */
  heldAtSubmit(docId: string, given: string[]): string[] {
    const { sent, reshares } = this.work
    if (sent.size === 0 && reshares.size === 0) return []
    // A rack's new contents carry the session's sounds along: those aren't the person's.
    const keys = given.includes('preset') ? given.filter((key) => !isNestedSoundKey(key)) : given
    const held = new Set<string>()
    let contested = false
    // Besides answering, this fills `held` and `contested`, so it has to run on every entry that
    // qualifies. That is why `filter` is used below: `some` would stop at the first hit and leave
    // keys out.
    const hits = (entry: FolderEntry): boolean => {
      if (entry.docId !== docId || !standsInLive(entry)) return false
      // A knob over the entry's sound is held whoever changed what. The entry's own key is held
      // only once a collaborator has written there too; until then a newer edit by the person may
      // go out.
      const own = keys.filter(
        (key) => knobOver(entry, key) || (entry.theirs && watches(entry, key)),
      )
      for (const key of own) held.add(key)
      contested ||= own.length > 0 && isContested(entry)
      return own.length > 0
    }
    const remembered = [...sent.values()].filter(hits)
    // Contested is asked first on purpose: hits() would otherwise also hold keys for a reshare
    // that nobody else has touched.
    for (const reshare of reshares.values())
      if (isContested(reshare.entry) && hits(reshare.entry)) noteNewEdit(reshare)
    if (held.size === 0) return []
    this.deps.log.info(contested ? HELD_CONTESTED : HELD_KNOB, { node: docId, keys: [...held] })
    // While the folder is out a pass isn't asked for here; the keys are held all the same.
    if (remembered.length > 0 && !this.out()) this.passSoon()
    return [...held]
  }

  /** Whether a pass shares what the person changed there before. */
  isResharing(docId: string, keys: readonly string[]): boolean {
    return this.work.reshares
      .values()
      .some(({ entry }) => entry.docId === docId && keys.some((key) => watches(entry, key)))
  }

  /**
   * True when a contested entry takes the change over: a running reshare is told of the new edit,
   * or a remembered entry gets a pass. The reshare goes first if both exist. A remembered entry
   * alone gives false while the folder is out.
   */
  mergesInstead(docId: string, kind: ShareKind, slot?: string): boolean {
    const key = entryKey(slotName(docId, kind, slot))
    const [reshare, entry] = [this.work.reshares.get(key), this.work.sent.get(key)]
    if (reshare && isContested(reshare.entry)) noteNewEdit(reshare)
    else if (entry && isContested(entry) && !this.out()) this.deps.outlet().pass()
    else return false
    return true
  }

  /**
   * True means that what Live holds stays, and the session's value isn't written over it for now.
   */
  keeps(docId: string, kind: ShareKind, slot: string | undefined, building: boolean): boolean {
    const name = slotName(docId, kind, slot)
    // Until withdrawEnded() removes it and has the node planned again, a withdrawal that is under
    // way leaves Live alone.
    if (this.work.withdrawals.has(entryKey(name))) return true
    // A rack's new contents would replace the sounds inside that are still to be merged.
    if (kind === 'preset' && this.work.isContestedInside(docId)) return true
    const entry = this.work.entryOf(name)
    // Once a collaborator has replaced a value whose file is owed, nothing of it needs protecting,
    // and theirs may be written.
    if (!entry || (entry.theirs && entry.owed)) return false
    // Only an entry in `sent` is judged afresh, since reopen() may delete it from there or change
    // it. One that is found elsewhere goes by the verdict it already carries, or 'same' without
    // one.
    const found = this.work.sent.has(entryKey(name))
      ? this.restarts.reopen(entry)
      : (entry.reopened ?? 'same')
    // What the session had before the change may reach Live only now: its file waited for the folder too.
    if (found === 'same') return !entry.owed || building
    // An undecided 'unknown' protects Live as well, because overwriting couldn't be undone if the
    // change turned out to be there. 'session', 'other', 'lost' and 'gone' let the write through.
    return found === 'mine' || found === 'unknown'
  }

  liveLost(): void {
    this.restarts.liveLost()
  }

  liveSeen(run: LiveRun): void {
    this.restarts.liveSeen(run)
  }

  rackRearranged(docId: string, sig: string, places: ReadonlyMap<string, string>): void {
    this.work.moveInnerSounds(docId, sig, places)
  }

  /** The nodes with a change of the person's that nobody else has. */
  unshared(): string[] {
    // An owed entry is left out because its key is in the document already and only the file is
    // missing. The set names a node once even if several of its slots wait.
    const waiting = this.work.sent.values().filter(({ owed }) => !owed)
    return [...new Set(waiting.map(({ docId }) => docId))]
  }

  isUnshared(docId: string, kind: ShareKind, slot?: string): boolean {
    const entry = this.work.entryOf(slotName(docId, kind, slot))
    return entry !== undefined && standsInLive(entry)
  }

  basisOf(docId: string, kind: ShareKind, slot?: string): Props | undefined {
    return this.work.entryOf(slotName(docId, kind, slot))?.basis
  }

  placeOf(docId: string, former: SoundPlace): string | undefined {
    return this.work.placeOf(docId, former)
  }

  entries(): { sent: FolderEntry[]; applied: FolderApply[] } {
    return { sent: [...this.work.sent.values()], applied: [...this.work.applied.values()] }
  }

  inHand(slot: SlotName): boolean {
    return this.work.entryOf(slot) !== undefined || this.work.giving.has(entryKey(slot))
  }

  // ---- the pass ----

  back(hooks: FolderPassHooks): FolderPassCounts {
    const { work, owed, restarts } = this
    const counts = runPass(this.deps, { work, owed, restarts }, hooks)
    // The retry is called off when nothing waits, or when the folder went out again during the
    // pass. If work is left with the folder there, the timer and its grown delay stay.
    if (counts.waiting === 0 || this.out()) this.againDone()
    // Asked again after the pass, which may itself have found the folder out.
    if (!this.out()) work.folderIsBack()
    work.replan()
    return counts
  }

  reshareEnded(slot: SlotName): void {
    const { sent, reshares } = this.work
    const key = entryKey(slot)
    const reshare = reshares.get(key)
    // Removed before anything else is decided, so the slot is free whatever the outcome. Without a
    // reshare, this was an ordinary share and only its giving ends.
    reshares.delete(key)
    if (!reshare) return this.work.endGiving(slot)
    const { entry, turned, moved } = reshare
    // Live was lost in between if the count has moved on: a reshare begun at pairing 2 that ends
    // at pairing 3 was cut.
    const cut = reshare.pairing !== this.restarts.pairings
    if (cut || turned || moved) {
      const { theirs, by } = entry
      // A newer entry remembered meanwhile stays and only takes over that a collaborator wrote,
      // and who. Replacing it would lose the newer failure; skipping the copy would lose the
      // conflict.
      sent.set(key, Object.assign(sent.get(key) ?? entry, theirs && { theirs }, by && { by }))
      const message = cut ? CUT : turned ? TURNED : MOVED
      this.deps.log.info(message, { kind: entry.kind, node: entry.docId })
    }
    // Left in, inHand() would go on answering true for this slot, and shareCut() would ignore
    // later cuts of it.
    this.work.giving.delete(key)
    // After a failed share the session's value goes into Live.
    this.work.replan([entry.docId])
    // An entry that is back in `sent` needs another pass. Otherwise, if an owed file was lost with
    // the former Live, the outlet hears that Live's present value was shared in its place.
    if (cut) this.deps.outlet().pass()
    else if (turned || moved) this.passSoon()
    else if (entry.owed && entry.reopened === 'lost') this.deps.outlet().sharedInstead(entry)
  }

  /**
   * Without a result the entry is remembered again, unless a newer one already stands under its
   * key. The reshare is deleted either way, as that comes first in the condition.
   */
  conflictEnded(entry: FolderEntry, made: boolean): void {
    const { sent, reshares } = this.work
    const key = entryKey(entry)
    // Without a record, the node was deleted or the ledger cleared.
    if (reshares.delete(key) && !made && !sent.has(key)) sent.set(key, entry)
  }

  newerOf(slot: SlotName): number {
    return this.work.reshares.get(entryKey(slot))?.newer ?? 0
  }

  inConflict(slot: SlotName): boolean {
    return this.work.reshares.get(entryKey(slot))?.entry.theirs === true
  }

  /** Runs it later, and each time later than the last. */
  again(run: () => void): void {
    // One timer at a time: a call made while it is pending is dropped together with its `run`, and
    // doesn't lengthen the delay.
    if (this.cancelRetry) return
    const retry = (): void => {
      // Cleared before the run, which may itself call again() and would otherwise be turned away.
      this.cancelRetry = undefined
      run()
    }
    this.cancelRetry = this.deps.clock.after(this.retryMs, retry, true)
    this.retryMs = Math.min(2 * this.retryMs, AGAIN_MAX_MS)
  }

  againDone(): void {
    this.cancelRetry?.()
    this.cancelRetry = undefined
    this.retryMs = AGAIN_FIRST_MS
  }

  // ---- owed files ----

  owe(sha256: string, path: string, about: ShareAbout): Promise<void> {
    const written = this.owed.owe(sha256, path, about)
    // Not awaited: the giving ends at once, while the returned promise tells the caller when the
    // debt is on disk.
    this.ungive(sha256)
    return written
  }

  whenSettled(sha256: string, run: () => void): void {
    this.owed.whenSettled(sha256, run)
  }

  paid(sha256: string): void {
    // First, because owed.paid() runs the callbacks of whenSettled() straight away, and lacks()
    // must already answer false to them.
    this.lacked.delete(sha256)
    this.owed.paid(sha256)
    this.ungive(sha256)
  }

  failed(sha256: string, error?: unknown): void {
    this.owed.failed(sha256)
    this.triage.uploadCut(error)
    // A refused file isn't sent again, as the same file would meet the same refusal. Without an
    // error nothing is scheduled either.
    if (error && transferTrouble(error).kind !== 'refused') this.sendOwedLater()
  }

  lacks(sha256: string): boolean {
    return this.lacked.has(sha256)
  }

  holdFetch(sha256: string, docId: string): boolean {
    return this.work.holdFetch(sha256, docId)
  }

  /** Has the next pass read the file from Live again; false when its key is remembered already. */
  noteOwed(share: OwedEntry): boolean {
    const key = entryKey(share)
    if (this.work.sent.has(key)) return false
    const entry: FolderEntry = { ...share, owed: true, words: '' }
    const [record, run] = [this.owed.recordOn(share), this.deps.outlet().live()]
    const otherRun = record?.instance && run.instance && record.instance !== run.instance
    // The record counts only if it was made for this very key. If it comes from another run, with
    // both instances known, or names another Live id, the entry takes over the record's id, time,
    // signature and run, so that reopen() judges from the moment of the announcement.
    if (record && entryKey(record) === key && (otherRun || record.liveId !== share.liveId)) {
      const { liveId, sig, at } = record
      // The share's own signature has to go even if the record has none, or it would pass for the
      // announced one.
      delete entry.sig
      Object.assign(entry, { liveId, at }, sig && { sig }, runOf(record))
      this.deps.log.info(
        'a file this computer owes, announced in another run of Live: judged by what Live holds now',
        { kind: entry.kind, node: entry.docId },
      )
    } else if (record) Object.assign(entry, { at: record.at }, runOf(run))
    this.work.sent.set(key, entry)
    return true
  }

  /** The relay has said which of the owed files it lacks. */
  owedAnswered(lacking: ReadonlySet<string>): void {
    // With a and b owed and only b lacking, b is noted here, while a leaves `sent` and its debt is
    // settled. A file without an owed entry in `sent` isn't settled by this answer.
    for (const sha256 of lacking) this.lacked.add(sha256)
    const delivered = this.forgetOwed((sha256) => !lacking.has(sha256))
    this.owed.settleOwed(delivered)
  }

  owedUnanswered(): void {
    // Only the entries go. The debts stay, since nothing shows that the relay has the files, and
    // sendOwed() takes them up later.
    this.forgetOwed(() => true)
    this.sendOwedLater()
  }

  give(entry: OwedEntry): void {
    this.work.give(entry)
  }

  ungive(sha256: string): void {
    this.work.ungive(sha256)
  }

  withdrawStarted(entry: FolderEntry): void {
    // An entry without a file has nothing to withdraw. While it is noted, keeps() protects its
    // slot and withdrawing() answers true for its file.
    if (entry.base !== null) this.work.withdrawals.set(entryKey(entry), entry)
  }

  withdrawEnded(entry: FolderEntry): void {
    this.work.withdrawals.delete(entryKey(entry))
    this.work.replan([entry.docId])
  }

  withdrawing(sha256: string): boolean {
    return this.work.withdrawals.values().some(({ base }) => base === sha256)
  }

  /** There is nothing to go back to: the next pass shares what Live holds. */
  noEarlier(entry: FolderEntry): void {
    this.owed.dropEarlier(entry)
    if (!this.work.sent.has(entryKey(entry))) this.work.sent.set(entryKey(entry), entry)
  }

  /** The owed files stay. */
  clear(): void {
    // The timers are called off along with the state, or they would still run for work that has
    // been dropped.
    for (const part of [this.work, this.triage, this.restarts, this.lacked]) part.clear()
    this.againDone()
    this.cancelSending?.()
    this.cancelSending = undefined
  }

  private entryFor(share: FailedShare): FolderEntry {
    const outlet = this.deps.outlet()
    const { kind, docId, liveId, slot, base, sig, was, moved } = share
    // liveLost() stamps only the entries that exist at that moment, so one made while Live is away
    // takes the time of the loss from here.
    const [basis, goneAt] = [outlet.basis(share), this.restarts.lostAt]
    return {
      kind,
      docId,
      liveId,
      base,
      words: '',
      at: this.deps.clock.now(),
      ...runOf(outlet.live()),
      ...(slot !== undefined && { slot }),
      ...(sig !== undefined && { sig }),
      ...(was !== undefined && { was }),
      ...(moved && { moved }),
      ...(basis && { basis }),
      ...(goneAt !== undefined && { goneAt }),
    }
  }

  /** Gives the files of the forgotten entries. */
  private forgetOwed(which: (sha256: string) => boolean): string[] {
    const [files, nodes]: [string[], string[]] = [[], []]
    // A file named by two entries is listed twice, which settleOwed() tolerates: it skips a debt
    // that is gone. Deleting from a Map while walking it is allowed.
    for (const [key, { owed, base, docId }] of this.work.sent) {
      if (!owed || base === null || !which(base)) continue
      this.work.sent.delete(key)
      files.push(base)
      nodes.push(docId)
    }
    this.work.replan(nodes)
    return files
  }

  /** An upload or a question can also give up on a relay that is there, as when its disk is full. */
  private sendOwedLater(): void {
    this.cancelSending ??= this.deps.clock.after(
      SEND_AGAIN_MS,
      () => {
        // Cleared first, so that an upload failing again can set up the next attempt.
        this.cancelSending = undefined
        this.deps.outlet().sendOwed()
      },
      true,
    )
  }

  private passSoon(): void {
    // A microtask lets the caller finish first: heldAtSubmit() has returned its keys before the
    // pass starts.
    queueMicrotask(() => this.deps.outlet().pass())
  }
}
