// For each file slot: which of the session's values Live was known to hold, and Live's word then. Every
// resume point stores it, so that a return exports only the contents whose word has changed.
import { isFileRef, isPlainObject, valuesEqual } from '@vantoro/core'
import type { DocSnapshot, Json, Props } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { contentsShape, fileHash } from '../../context/index.ts'
import { NOT_KNOWN, hashOf } from '../merge-base.ts'
import {
  INNER,
  completedFile,
  filesOf,
  isSlotName,
  mayHaveFiles,
  slotKey,
  slotOf,
  slotValues,
  untoldFile,
  valuesSetBy,
  versionFor,
} from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import type { KeptValues } from './kept-values.ts'
import type { ReturnContext } from './options.ts'
import type { SlotRecords } from './slot-records.ts'

export interface AgreedEntry {
  /** A file among them may carry only its hash. */
  props?: Props
  word?: string
  /** Of a preset: its content key. */
  key?: string
  /** Of a preset: the Max devices without which Live loaded it, one a line. */
  lacks?: string
  /** Of a sample: the time of its file. */
  writtenAt?: number
  /** Live's word while it plays the person's version of an open conflict. */
  preview?: string
  /** A word that stands for a file of the session's, not of the person's. */
  notMine?: string
  /** Of a preset in a saved Set: what was agreed once its word had settled. Only the content key tells whether it has that. */
  later?: { props: Props | undefined; key: string | undefined } | undefined
}

/** By document id and slot. Entries are replaced, never changed. */
export type Ledger = Map<string, Map<string, AgreedEntry>>
export type StoredLedger = Record<string, Record<string, AgreedEntry>>

/** No word: the person may have picked the plug-in's sound while Live couldn't tell of it. */
const PICKED_UNTOLD = ''
const TEXT_FIELDS = ['word', 'key', 'lacks', 'preview', 'notMine'] as const

const objectsIn = (record: unknown): [string, Record<string, unknown>][] =>
  Object.entries(isPlainObject(record) ? record : {}).filter(
    (entry): entry is [string, Record<string, unknown>] => isPlainObject(entry[1]),
  )

function put(ledger: Ledger, docId: string, slot: string, entry: AgreedEntry): void {
  ledger.set(docId, (ledger.get(docId) ?? new Map<string, AgreedEntry>()).set(slot, entry))
}

/** Reads a stored ledger; what is malformed is dropped alone. */
export function agreedOf(stored: unknown): Ledger {
  const ledger: Ledger = new Map()
  for (const [docId, slots] of objectsIn(stored)) {
    for (const [slot, fields] of objectsIn(slots)) {
      const entry: AgreedEntry = isPlainObject(fields.props) ? { props: fields.props as Props } : {}
      for (const name of TEXT_FIELDS) {
        const text = fields[name]
        if (typeof text === 'string') entry[name] = text
      }
      if (typeof fields.writtenAt === 'number') entry.writtenAt = fields.writtenAt
      if (isPlainObject(fields.later)) entry.later = fields.later as AgreedEntry['later']
      if (isSlotName(slot)) put(ledger, docId, slot, entry)
    }
  }
  return ledger
}

/** By the document id of each device, the preset that Live held at a point: the session's, unless something else is noted. */
export function presetsAt(point: {
  agreed?: unknown
  doc: Pick<DocSnapshot, 'nodes'>
}): Map<string, string | null> {
  const ledger = agreedOf(point.agreed)
  const devices = point.doc.nodes.filter(({ type }) => type === 'device')
  return new Map(
    devices.map(({ id, props }) => {
      const held = ledger.get(id)?.get('preset')?.props ?? props
      return [id, hashOf(held.preset) ?? null]
    }),
  )
}

/** By document id, those of the objects that may have files. */
export function withFiles(
  nodes: Iterable<LiveNode>,
  ids: { toDoc(liveId: string): string },
): Map<string, LiveNode> {
  const objects = new Map<string, LiveNode>()
  for (const live of nodes) if (mayHaveFiles(live)) objects.set(ids.toDoc(live.id), live)
  return objects
}

/** By slot key, what Live says of each file in these objects. */
export function wordsIn(objects: Iterable<[docId: string, live: LiveNode]>): Map<string, string> {
  const words = new Map<string, string>()
  for (const [docId, live] of objects)
    for (const { slot, word } of filesOf(live))
      if (word !== undefined) words.set(slotKey(docId, slot), word)
  return words
}

const sameFile = (
  { keys: [first] }: FileSlot,
  entry: AgreedEntry | undefined,
  session: Props,
): boolean => fileHash(entry?.props?.[first]) === fileHash(session[first])

/** Once the session has another file, nothing else tells what the former one was. */
function completedEntry<Entry extends AgreedEntry | undefined>(
  file: FileSlot,
  entry: Entry,
  known: readonly (Props | undefined)[],
): Entry {
  const value = entry?.props?.[file.keys[0]]
  if (value == null || isFileRef(value)) return entry
  return { ...entry, props: completedFile(file, entry!.props!, known) }
}

const wordOf = (entry: AgreedEntry | undefined): string | undefined => entry?.word ?? entry?.notMine

const sameKeys = (a: Props, b: Props = {}): boolean => Object.keys(b).every((key) => key in a)

type Stored = Record<string, unknown>

/** Of these objects alone: there may be thousands of others. */
const agreedOfSome = (stored: Stored, docIds: Iterable<string>): Ledger =>
  agreedOf(Object.fromEntries(Array.from(docIds, (id) => [id, stored[id]])))

const withEntries = (stored: Stored, ledger: Ledger): Stored =>
  ledger.size > 0 ? { ...stored, ...storedForm(ledger) } : stored

/** The ledger of an earlier moment, with what was agreed only later of files that Live held `then` already. */
export function agreedSince(
  earlier: Stored = {},
  now: Stored = {},
  then: ReadonlyMap<string, LiveNode>,
): Stored {
  const docIds = Object.keys(now).filter((id) => now[id] !== earlier[id])
  const ledger = agreedOfSome(earlier, docIds)
  for (const [docId, slots] of agreedOfSome(now, docIds))
    for (const [slot, entry] of slots) {
      const word = wordOf(entry)
      const before = ledger.get(docId)?.get(slot)
      // What has the same word later may be another file or stand in another place: a Looper says the same of a loop
      // that was loaded into it, and a plug-in that was moved in its rack sounds as it did.
      const isPlaced = slot === 'loop' || slot.startsWith(INNER)
      const stood = [before?.word, isPlaced ? before?.notMine : undefined]
      const held = slotOf(then.get(docId), slot)?.word
      if (word === undefined || held === undefined || stood.includes(held)) continue
      // The rack has another layout since, of which the values say nothing here.
      if (slot.startsWith(INNER) && before?.props && !sameKeys(before.props, entry.props)) continue
      if (word === held) put(ledger, docId, slot, entry)
      else if (slot === 'preset' && before && contentsShape(word) === contentsShape(held))
        put(ledger, docId, slot, { later: { props: entry.props, key: entry.key }, ...before })
    }
  return withEntries(earlier, ledger)
}

/**
 * The files that Live held `then` and that were replaced since, by whomever: the session has what Live holds in their
 * place, or their object is gone. `NOT_KNOWN` is held where the session is yet to get what Live has told of since: it
 * tells of sounds and Max data a moment late.
 */
export function replacedSince(
  then: ReadonlyMap<string, LiveNode>,
  now: Stored = {},
  live: (docId: string) => LiveNode | undefined,
): Map<string, string> {
  // The mirror copies the props of an object before it changes any.
  const changed = [...then].filter(([docId, { props }]) => live(docId)?.props !== props)
  const ledger = agreedOfSome(
    now,
    changed.map(([docId]) => docId),
  )
  const heldOf = (key: string, held: string): string | undefined => {
    const [docId = '', slot = ''] = key.split(' ')
    const node = live(docId)
    const file = slotOf(node, slot)
    if (!file) return !node || slot.startsWith(INNER) ? held : undefined
    const { word, kind } = file
    if (word === undefined) return undefined
    // A rack's word moves on by itself.
    if (slot === 'preset' && contentsShape(word) === contentsShape(held)) return undefined
    const entry = ledger.get(docId)?.get(slot)
    if (word === entry?.word || word === entry?.notMine) return held
    const isToldLate = (kind === 'sound' || kind === 'blob') && word !== held
    return isToldLate && word !== entry?.preview ? NOT_KNOWN : undefined
  }
  const replaced = new Map<string, string>()
  for (const [key, word] of wordsIn(changed)) {
    const held = heldOf(key, word)
    if (held !== undefined) replaced.set(key, held)
  }
  return replaced
}

/**
 * The ledger once the session has been told all that Live held `then`: none of it is the person's work any more.
 * `isReplaced`: the session has something else in its place.
 */
export function agreedMerged(
  earlier: Stored = {},
  then: ReadonlyMap<string, string>,
  { isReplaced = false } = {},
): Stored {
  const files = Array.from(then, ([key, word]) => ({ slot: key.split(' '), word }))
  const ledger = agreedOfSome(
    earlier,
    files.map(({ slot: [docId = ''] }) => docId),
  )
  for (const {
    slot: [docId = '', slot = ''],
    word,
  } of files) {
    const entry = ledger.get(docId)?.get(slot)
    if (word === NOT_KNOWN) {
      const { notMine: _, ...agreed } = entry ?? {}
      put(ledger, docId, slot, { ...agreed, word })
      continue
    }
    if (entry && [entry.preview, entry.notMine].includes(word)) continue
    // A sound that is picked in such a rack later has no place in the session's: the whole rack comes with it.
    const other = isReplaced && slot === 'preset' && { props: { preset: null } }
    // Said of a rack, it also speaks for the plug-ins in it.
    put(ledger, docId, slot, { ...(entry?.word === word ? entry : other), notMine: word })
  }
  return withEntries(earlier, ledger)
}

const storedForm = (ledger: Ledger): StoredLedger =>
  Object.fromEntries(Array.from(ledger, ([docId, slots]) => [docId, Object.fromEntries(slots)]))

export interface LedgerSources {
  records: SlotRecords
  kept: KeptValues
  previewValues(): Map<string, Json>
}

/** One slot as a point finds it. */
interface SlotNow {
  docId: string
  file: FileSlot
  word: string
  session: Props
  /** What the point before agreed. */
  was: AgreedEntry | undefined
  /** The version of an open conflict that is to play there. */
  previewed: Json | undefined
  /** The person's change there couldn't be shared. */
  isUnshared: boolean
}

export class AgreedLedger {
  private readonly ctx: ReturnContext
  private readonly sources: LedgerSources
  private agreed: Ledger = new Map()
  /** By slot key: the files that the last return merged from Live, until the session shows them. */
  private readonly merged = new Map<string, string>()
  /** By slot key: Live's word when a conflict's version was first to play there and wasn't known to. */
  private readonly unplayed = new Map<string, string>()
  private last: StoredLedger = {}

  constructor(ctx: ReturnContext, sources: LedgerSources) {
    this.ctx = ctx
    this.sources = sources
  }

  reset(from: Ledger): void {
    this.agreed = from
    this.merged.clear()
    this.unplayed.clear()
  }

  /** Which versions of open conflicts Live plays is to be seen anew. */
  forgetPlayed(): void {
    for (const slots of this.agreed.values())
      for (const [slot, { preview: _, ...entry }] of slots) slots.set(slot, entry)
    this.unplayed.clear()
  }

  /**
   * The session replaces all of the file that Live has opened. Whatever Live says no word of is as that was saved: the
   * entries of the Set that was open before would make it the person's work.
   */
  reopened(saved: Ledger): void {
    for (const [docId, { slot, word }] of this.slots()) {
      if (word !== undefined) continue
      const entry = saved.get(docId)?.get(slot)
      if (entry) put(this.agreed, docId, slot, entry)
      else this.agreed.get(docId)?.delete(slot)
    }
  }

  /** None where the values are a rack's former layout's: those say nothing of the keys it has now. */
  entry(docId: string, { slot, inner, keys }: FileSlot): AgreedEntry | undefined {
    const entry = this.agreed.get(docId)?.get(slot)
    const isFormer = inner && Object.keys(entry?.props ?? {}).some((key) => !keys.includes(key))
    return isFormer ? undefined : entry
  }

  noteMerged(docId: string, file: FileSlot, values: Props): void {
    this.merged.set(slotKey(docId, file.slot), fileHash(values[file.keys[0]]) ?? 'none')
  }

  /** Brings the ledger up to date from what is in memory. It is the same object until something in it changes. */
  current(): StoredLedger {
    const { client, log } = this.ctx
    const pending = valuesSetBy(client.unconfirmedOps())
    const previewed = this.sources.previewValues()
    const ledger: Ledger = new Map()
    for (const [docId, file] of this.slots()) {
      const node = client.confirmedDoc.get(docId)
      const first = slotKey(docId, file.keys[0])
      const version = versionFor(previewed, docId, file)
      const entry = node
        ? completedEntry(
            file,
            this.entryNow(docId, file, node.props, pending.has(first), version),
            [node.props, this.entry(docId, file)?.props],
          )
        : this.versionEntry(docId, file, version)
      if (entry && Object.keys(entry).length > 0) put(ledger, docId, file.slot, entry)
    }
    this.agreed = ledger
    const stored = storedForm(ledger)
    const { last } = this
    const news: [string, object][] = []
    for (const [docId, slots] of Object.entries(stored)) {
      const before = last[docId]
      // The same object as before, so that two ledgers are soon compared.
      if (before && valuesEqual(slots, before)) stored[docId] = before
      else news.push([docId, slots])
    }
    if (news.length === 0 && ledger.size === Object.keys(last).length) return last
    const agreed = JSON.stringify(Object.fromEntries(news)).slice(0, 600)
    log.debug('agreed of the files', { agreed })
    return (this.last = stored)
  }

  /** As the return has found it: with the files that it has merged, once the session has confirmed those. */
  asRead({ isConfirmed = true } = {}): StoredLedger {
    const before = this.agreed
    const ledger = agreedOf(this.current())
    for (const [docId, file] of this.slots()) {
      if (file.word === undefined) continue
      const merged = this.merged.get(slotKey(docId, file.slot))
      const node = this.ctx.client.doc.get(docId)
      const isTaken = !node || merged === (fileHash(node.props[file.keys[0]]) ?? 'none')
      if (merged === undefined || !isTaken) {
        const entry = ledger.get(docId)?.get(file.slot)
        const isKnown = [entry?.word, entry?.notMine, entry?.preview].includes(file.word)
        const waits =
          this.sources.kept.isKept(docId, file.slot) ||
          this.ctx.folder.isUnshared(docId, file.kind, file.inner?.path)
        // The return found nothing of the person's there, or what the session has changed or deleted since. A rack
        // has another word once its Set is opened again: what was agreed before tells that it is the same.
        if (!entry || !(isKnown || waits)) {
          const agreed = entry ?? before.get(docId)?.get(file.slot)
          put(ledger, docId, file.slot, { ...agreed, notMine: file.word })
        }
        continue
      }
      if (!isConfirmed) continue
      // The content key was the earlier preset's.
      const { key: _, ...entry } = this.entry(docId, file) ?? {}
      put(ledger, docId, file.slot, {
        ...entry,
        word: file.word,
        ...(node && { props: slotValues(file, node.props) }),
      })
    }
    return storedForm(ledger)
  }

  /** The session is about to be written over all that Live holds: none of it is the person's work any more. */
  asFound(): StoredLedger {
    const ledger: Ledger = new Map()
    for (const [docId, file] of this.slots())
      if (file.word !== undefined) put(ledger, docId, file.slot, { notMine: file.word })
    return storedForm(ledger)
  }

  private *slots(): Generator<[docId: string, file: FileSlot]> {
    const { shadow, ids } = this.ctx
    for (const live of shadow.exceptNotes().filter(mayHaveFiles)) {
      const docId = ids.toDoc(live.id)
      const files = filesOf(live)
      for (const file of files) yield [docId, file]
      for (const kind of ['preset', 'sound'] as const) {
        if (files.some((file) => file.kind === kind)) continue
        const isKnown =
          this.agreed.get(docId)?.has(kind) || this.sources.records.hasUntold(docId, kind)
        if (isKnown) yield [docId, untoldFile(kind)]
      }
    }
  }

  private entryNow(
    docId: string,
    file: FileSlot,
    session: Props,
    isPending: boolean,
    previewed: Json | undefined,
  ): AgreedEntry | undefined {
    const { records, kept } = this.sources
    const { word, slot, keys, kind, inner } = file
    const was = this.entry(docId, file)
    if (kept.isKept(docId, slot)) return was
    if (word === undefined) return was ?? this.untoldEntry(docId, file, session)
    const isFileUnshared = this.ctx.folder.isUnshared(docId, kind, inner?.path)
    // Whether the disk still has each of a thousand samples is no question for every point.
    const stands =
      kind === 'sample' && was?.word === word && sameFile(file, was, session) && !isFileUnshared
    const agrees = stands || records.agrees(file, docId, session, word)
    const isUnshared = !agrees && isFileUnshared
    const now = { docId, file, word, session, was, previewed, isUnshared }
    const entry = agrees
      ? {
          props: slotValues(file, session),
          word,
          ...records.applied(file, docId).more,
          ...(kind === 'sample' && records.writtenAt(word, session.file, stands ? was : undefined)),
        }
      : this.lastAgreed(now, isPending)
    const id = slotKey(docId, slot)
    if (agrees || this.merged.get(id) === fileHash(session[keys[0]])) this.merged.delete(id)
    const preview = this.previewWord(now)
    if (preview !== undefined) return { ...entry, preview }
    return agrees ? entry : this.entryApart(now, isPending, entry)
  }

  /** Of contents of which Live says no word. */
  private untoldEntry(docId: string, file: FileSlot, session: Props): AgreedEntry | undefined {
    if (file.inner) return undefined
    if (file.kind === 'preset') return this.sources.records.heldBefore(file, docId, session)
    return file.kind === 'sound' ? { notMine: PICKED_UNTOLD } : undefined
  }

  /** What was agreed before Live or the session moved on. */
  private lastAgreed(
    { docId, file, word, session, was }: SlotNow,
    isPending: boolean,
  ): AgreedEntry {
    const { records } = this.sources
    const isOwn = isPending || this.merged.has(slotKey(docId, file.slot))
    const last =
      (sameFile(file, was, session) ? was : records.heldBefore(file, docId, session, word)) ??
      was ??
      (isOwn ? undefined : records.heldFile(file, docId, word))
    const { preview: _preview, notMine: _notMine, ...entry } = last ?? {}
    return entry
  }

  /** Live doesn't hold what the session has: by the person's work, or as the session's is yet to come. */
  private entryApart(now: SlotNow, isPending: boolean, entry: AgreedEntry): AgreedEntry {
    const { docId, file, word, session, was } = now
    const { records } = this.sources
    if (now.isUnshared) return this.unsharedEntry(now, entry)
    // Until the rack's new contents are shared, a collaborator may pick another sound for the plug-in.
    if (records.isMoved(file, docId))
      return was?.word === NOT_KNOWN ? was : (records.beforeMove(file, docId, session) ?? entry)
    const isOwn = isPending || this.merged.has(slotKey(docId, file.slot))
    if (isOwn || !records.notMine(file, docId, word, session, was)) return entry
    // A rack's word moves on by itself after a load. A run that doesn't know which preset that was
    // never loads a collaborator's newer one.
    const loaded = file.kind === 'preset' && records.appliedFile(file, docId, word)
    return { ...(loaded || entry), notMine: word }
  }

  /** Of an object that only the person's version of a conflict has nothing is agreed. */
  private versionEntry(
    docId: string,
    file: FileSlot,
    previewed: Json | undefined,
  ): AgreedEntry | undefined {
    const { word, kind, inner } = file
    if (word === undefined) return undefined
    const was = this.entry(docId, file)
    const isUnshared = this.ctx.folder.isUnshared(docId, kind, inner?.path)
    const now = { docId, file, word, session: {}, was, previewed, isUnshared }
    const preview = this.previewWord(now)
    return preview === undefined ? undefined : { preview }
  }

  /** Live's word for the conflict's version that it plays; undefined where it plays none. */
  private previewWord(now: SlotNow): string | undefined {
    const { docId, file, word, was, previewed, isUnshared } = now
    const id = slotKey(docId, file.slot)
    const isPlayed =
      previewed !== undefined &&
      !isUnshared &&
      this.sources.records.holds(file, docId, previewed, word)
    if (isPlayed || previewed === undefined) {
      this.unplayed.delete(id)
      return isPlayed ? word : undefined
    }
    const loaded = this.sources.records.heldBefore(file, docId, { [file.keys[0]]: previewed }, word)
    const first = this.unplayed.get(id) ?? loaded?.word ?? word
    this.unplayed.set(id, first)
    // Edited over: without the preview's word, a return would take the one at its point for it.
    const before = was?.preview === NOT_KNOWN ? undefined : was?.preview
    const played = before ?? (isUnshared ? NOT_KNOWN : first)
    return played === word ? undefined : played
  }

  /** The word of a failed share is known too, yet a return must read the slot. */
  private unsharedEntry({ docId, file, session }: SlotNow, entry: AgreedEntry): AgreedEntry {
    const { kind, inner, keys } = file
    const hasSessions = entry.word !== undefined || fileHash(session[keys[0]]) !== null
    if (hasSessions && !this.sources.records.isMoved(file, docId)) return entry
    // The session still has the sound under the place that the plug-in had when it was changed.
    const basis = inner && this.ctx.folder.basisOf(docId, kind, inner.path)
    return { props: slotValues(file, basis ?? session), word: NOT_KNOWN }
  }
}
