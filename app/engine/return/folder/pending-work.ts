// What waits for the storage folder, and how the document's changes bear on it: failed shares, shares
// that a pass has started again, changes that Live couldn't take, and owed files being handed over.
import { parseNestedSoundKey, valuesEqual } from '@vantoro/core'
import type { DocChange, SyncChange } from '@vantoro/core'
import type { FailedShare, FolderApply, FolderEntry, SoundPlace } from '../../context/index.ts'
import type { LedgerDeps } from './options.ts'
import { ReplacedValues } from './replaced-values.ts'
import { entryKey, knobOver, placeOf, soundKeyAt, watches } from './slot-names.ts'
import type { SlotName } from './slot-names.ts'

export interface Reshare {
  entry: FolderEntry
  /** The count of pairings when it started. */
  pairing: number
  merging: boolean
  /** Local writes of its keys during the merge. */
  newer: number
  /** A collaborator's write met it after it had started as a plain share. */
  turned: boolean
  /** Its plug-in got another place in the rack meanwhile. */
  moved?: true
}

const NOT_ANSWERING = "the folder with Vantoro's files wasn't answering"
const NOT_THERE = "the folder with Vantoro's files wasn't there"

/** Live still holds the person's change. What they do after a restart that lost it is another change. */
export const standsInLive = ({ owed, reopened }: FolderEntry): boolean =>
  !owed && reopened !== 'lost'

/** Both sides changed the slot, and the person's side is still to be merged. */
export const isContested = (entry: FolderEntry): boolean =>
  entry.theirs === true && standsInLive(entry)

function rekey<Value>(table: Map<string, Value>, keyOf: (value: Value) => string): void {
  const moved = [...table].filter(([key, value]) => key !== keyOf(value))
  for (const [key] of moved) table.delete(key)
  for (const [, value] of moved) table.set(keyOf(value), value)
}

function moveSound(entry: FolderEntry, to: SoundPlace): void {
  entry.slot = to.path
  if (!entry.basis) return
  const before = Object.keys(entry.basis).flatMap((key) => parseNestedSoundKey(key) ?? [])
  entry.places = [...(entry.places ?? before.map(placeOf)), placeOf(to)]
  const values = Object.entries(entry.basis).map(([key, value]) => [soundKeyAt(to, key), value])
  entry.basis = Object.fromEntries(values)
}

export class PendingWork {
  /** These four by `entryKey`; `sent` in the order first remembered. */
  readonly sent = new Map<string, FolderEntry>()
  readonly reshares = new Map<string, Reshare>()
  readonly giving = new Map<string, FailedShare>()
  readonly withdrawals = new Map<string, FailedShare>()
  readonly applied = new Map<string, FolderApply>()

  private readonly deps: LedgerDeps
  private readonly replaced = new ReplacedValues()
  /** By SHA-256: the nodes that wait to fetch a file which only this computer can bring. */
  private readonly heldFetches = new Map<string, Set<string>>()

  constructor(deps: LedgerDeps) {
    this.deps = deps
  }

  entryOf(slot: SlotName): FolderEntry | undefined {
    const key = entryKey(slot)
    return this.sent.get(key) ?? this.reshares.get(key)?.entry
  }

  /** Of what waits, and of what a pass shares or merges at this moment. */
  entries(): FolderEntry[] {
    return [...this.sent.values(), ...this.reshares.values().map(({ entry }) => entry)]
  }

  isContestedInside(docId: string): boolean {
    return this.entries().some(
      (entry) => entry.docId === docId && entry.slot !== undefined && isContested(entry),
    )
  }

  placeOf(docId: string, former: SoundPlace): string | undefined {
    return this.entries().find(
      (entry) => entry.docId === docId && entry.places?.includes(placeOf(former)),
    )?.slot
  }

  /** What a later merge needs stays that of the first failure. */
  noteSent(failure: FolderEntry, held = false): void {
    const earlier = this.entryOf(failure)
    const words =
      this.deps.watch?.words() ??
      (held ? NOT_ANSWERING : failure.words || earlier?.words || NOT_THERE)
    const { held: _, moved, ...entry } = { ...failure, words }
    if (earlier) {
      const { base, basis, was, theirs, by, places } = earlier
      delete entry.basis
      delete entry.was
      Object.assign(entry, { base }, basis && { basis }, was !== undefined && { was })
      Object.assign(entry, theirs && { theirs }, by !== undefined && { by }, places && { places })
    } else {
      // What collaborators have replaced stands where the session has the sound.
      if (moved) entry.slot = moved.from.path
      this.replaced.putUnder(entry)
      if (moved) moveSound(entry, moved.to)
    }
    this.sent.set(entryKey(entry), held ? { ...entry, held } : entry)
  }

  /** What waits of a plug-in inside a rack goes with it to its new place. */
  moveInnerSounds(docId: string, sig: string, places: ReadonlyMap<string, string>): void {
    const running = new Map(
      Array.from(this.reshares.values(), (reshare) => [reshare.entry, reshare]),
    )
    for (const entry of new Set([...this.sent.values(), ...running.keys()])) {
      const { kind, slot, owed } = entry
      const isInner = entry.docId === docId && kind === 'sound' && slot !== undefined && !owed
      const place = isInner ? places.get(slot) : undefined
      if (place === undefined) continue
      moveSound(entry, { sig, path: place })
      const reshare = running.get(entry)
      if (reshare) reshare.moved = true
    }
    rekey(this.sent, entryKey)
    rekey(this.reshares, ({ entry }) => entryKey(entry))
  }

  noteApplied(change: FolderApply): void {
    const key = `${change.docId}:${change.kind}:${change.slot ?? ''}`
    this.applied.set(key, { ...this.applied.get(key), ...change })
  }

  give(share: FailedShare): void {
    if (share.base !== null) this.giving.set(entryKey(share), share)
  }

  ungive(sha256: string): void {
    const ended = [...this.giving].filter(([, { base }]) => base === sha256)
    for (const [key] of ended) this.giving.delete(key)
    this.replan(ended.map(([, { docId }]) => docId))
  }

  endGiving(slot: SlotName): void {
    if (this.giving.delete(entryKey(slot))) this.replan([slot.docId])
  }

  holdFetch(sha256: string, docId: string): boolean {
    if (!this.isPending(sha256)) return false
    this.heldFetches.set(sha256, (this.heldFetches.get(sha256) ?? new Set<string>()).add(docId))
    return true
  }

  /** Plans these nodes again, and those whose fetch needn't wait any more. */
  replan(docIds: string[] = []): void {
    const nodes = new Set(docIds)
    for (const [sha256, waiting] of this.heldFetches) {
      if (this.isPending(sha256)) continue
      this.heldFetches.delete(sha256)
      for (const docId of waiting) nodes.add(docId)
    }
    if (nodes.size > 0) this.deps.outlet().replan([...nodes])
  }

  /** Live now takes what waited for its files. */
  folderIsBack(): void {
    this.replaced.clear()
  }

  onDocChange(event: SyncChange): void {
    if (event.origin !== 'local' && this.deps.watch?.out()) this.replaced.note(event)
    if (this.heldFetches.size === 0 && this.tables.every(({ size }) => size === 0)) return
    const freed: string[] = []
    // A rack's new contents carry the session's sounds to their new keys: what waits isn't among them.
    const carriers = new Set(
      event.changes.flatMap((change) =>
        change.kind === 'set' && change.key === 'preset' ? change.id : [],
      ),
    )
    for (const change of event.changes) {
      if (change.kind === 'delete') this.forget(change.node.id)
      if (change.kind !== 'set') continue
      if (event.origin === 'local') {
        const isInner = parseNestedSoundKey(change.key) !== null
        if (!isInner || (change.value != null && !carriers.has(change.id)))
          this.wroteHere(change.id, change.key, event.kind === 'decision')
      } else this.wroteThere(change, event.origin === 'remote' ? event.batch.actor.name : undefined)
      for (const [key, given] of this.giving) {
        if (given.docId !== change.id || !watches(given, change.key)) continue
        this.giving.delete(key)
        freed.push(given.docId)
      }
    }
    this.replan(freed)
  }

  clear(): void {
    for (const table of [...this.tables, this.heldFetches]) table.clear()
  }

  private get tables(): { readonly size: number; clear(): void }[] {
    return [this.sent, this.reshares, this.giving, this.withdrawals, this.applied, this.replaced]
  }

  private isPending(sha256: string): boolean {
    const owed = this.sent.values().filter(({ owed }) => owed)
    return [...owed, ...this.giving.values(), ...this.withdrawals.values()].some(
      ({ base }) => base === sha256,
    )
  }

  /** `isDecision`: any other write is what the person has just done in Live, which has that already. */
  private wroteHere(docId: string, docKey: string, isDecision: boolean): void {
    this.replaced.forget(docId, docKey)
    for (const [key, entry] of this.sent) {
      if (entry.docId !== docId || !watches(entry, docKey)) continue
      this.sent.delete(key)
      if (isDecision && standsInLive(entry)) this.deps.outlet().gaveWay(entry)
    }
    for (const [key, reshare] of this.reshares) {
      const { entry } = reshare
      if (entry.docId !== docId) continue
      const watched = watches(entry, docKey)
      if (reshare.merging) {
        if (watched || knobOver(entry, docKey)) reshare.newer++
      } else if (watched) {
        this.reshares.delete(key)
        // The share's end will find no record, so the person must be told here.
        if (entry.owed && entry.reopened === 'lost') this.deps.outlet().sharedInstead(entry)
      }
    }
  }

  private wroteThere({ id, key, value, prev }: DocChange & { kind: 'set' }, by?: string): void {
    for (const entry of this.entries()) {
      if (entry.docId !== id || !(watches(entry, key) || knobOver(entry, key))) continue
      if (valuesEqual(value, prev)) continue
      entry.theirs = true
      if (by) entry.by = by
    }
  }

  private forget(docId: string): void {
    this.replaced.forget(docId)
    for (const table of [this.sent, this.giving, this.withdrawals, this.applied])
      for (const [key, record] of table) if (record.docId === docId) table.delete(key)
    for (const [key, { entry }] of this.reshares)
      if (entry.docId === docId) this.reshares.delete(key)
    for (const waiting of this.heldFetches.values()) waiting.delete(docId)
  }
}
