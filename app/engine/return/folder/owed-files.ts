// The files that this computer has named in the document and not yet uploaded: where a copy of each lies
// and what it was announced for. They are kept on disk, so that a later run can still deliver them.
import { Pauses, dropOldest, isFileRef, messageOf, parseNestedSoundKey } from '@vantoro/core'
import type { Cancel, Doc, NodeType } from '@vantoro/core'
import type { FailedShare, FolderEntry, ShareAbout } from '../../context/index.ts'
import type { OwedLedger, OwedRecord } from '../../session/index.ts'
import { runOf } from './options.ts'
import type { LedgerDeps } from './options.ts'
import { entryKey } from './slot-names.ts'

const OWED_KEPT = 2000
const OWED_WRITE_MS = 1000
/** A Set's samples come by the hundred, and each write holds them all. */
const SAMPLES_WRITE_MS = 100
const DEVICE_KEYS = new Map<string, OwedRecord['kind']>([
  ['pluginState', 'sound'],
  ['blob', 'blob'],
  ['loop', 'loop'],
  ['preset', 'preset'],
])

export interface OwedStore {
  loadOwed(): Promise<OwedLedger>
  saveOwed(ledger: OwedLedger): Promise<void>
}

interface Debt {
  path: string | undefined
  record: OwedRecord | undefined
  whenSettled?: (() => void)[]
}

/** Undefined for a key whose file is never owed. */
export function owedKind(
  type: NodeType,
  key: string,
): Pick<FailedShare, 'kind' | 'slot'> | undefined {
  if (key === 'file') return { kind: type === 'groove' ? 'groove' : 'sample' }
  if (type !== 'device') return undefined
  const inner = parseNestedSoundKey(key)
  if (inner?.what === 's') return { kind: 'sound', slot: inner.path }
  const kind = DEVICE_KEYS.get(key)
  return kind && { kind }
}

export class OwedFiles {
  private readonly deps: LedgerDeps
  private readonly store: OwedStore | undefined
  /** By SHA-256, the oldest first. */
  private debts = new Map<string, Debt>()
  private readonly uploads = new Map<string, number>()
  /** What the relay has got in this run. */
  private readonly arrived = new Set<string>()
  private written: string | undefined = JSON.stringify(this.stored())
  private writing = Promise.resolve()
  /** The write that follows `writing`. */
  private nextWrite: Promise<void> | undefined
  private samplesWrite: Promise<void> | undefined
  private readonly samplesPause: Pauses
  private cancelWrite: Cancel | undefined
  private stopped = false

  constructor(deps: LedgerDeps, store: OwedStore | undefined) {
    this.deps = deps
    this.store = store
    this.samplesPause = new Pauses(deps.clock)
  }

  owing(): string[] {
    return [...this.debts.keys()]
  }

  owedOf(sha256: string): OwedRecord | undefined {
    return this.debts.get(sha256)?.record
  }

  records(): OwedRecord[] {
    return [...this.debts.values()].flatMap(({ record }) => record ?? [])
  }

  /** What the entry's file was announced for, if that was on the entry's node. */
  recordOn({ base, docId }: Pick<FolderEntry, 'base' | 'docId'>): OwedRecord | undefined {
    const record = base === null ? undefined : this.owedOf(base)
    return record?.docId === docId ? record : undefined
  }

  owedCopy(sha256: string): string | null {
    const { path, record } = this.debts.get(sha256) ?? {}
    if (path === undefined) return null
    // A sample, which has no record, lies where its person keeps it.
    return !record || (this.deps.watch?.holds(path) ?? true) ? path : null
  }

  /** Resolves once the owed file is recorded on disk. */
  owe(sha256: string, path: string, about: ShareAbout): Promise<void> {
    this.uploadStarted(sha256)
    const before = this.debts.get(sha256)
    // The samples of a large Set must not push out what only its copy holds.
    if (about.kind === 'sample' && !before && this.debts.size >= OWED_KEPT) return this.writing
    const record = before?.record ?? this.record(sha256, about)
    this.debts.set(sha256, { ...before, path, record })
    dropOldest(this.debts, OWED_KEPT)
    const isKnown = before?.path === path && before.record === record
    if (isKnown) return this.samplesWrite ?? this.nextWrite ?? this.writing
    return about.kind === 'sample' ? this.writeSamples() : this.flushOwed()
  }

  /** What another session's document names, which this one begins with. */
  oweAll(doc: Doc): void {
    for (const { type, props } of doc.all()) {
      if (type !== 'device' && type !== 'groove') continue
      for (const ref of Object.values(props).flat())
        if (isFileRef(ref) && !('data' in ref) && !this.debts.has(ref.sha256))
          this.debts.set(ref.sha256, { path: undefined, record: undefined })
    }
    dropOldest(this.debts, OWED_KEPT)
    this.writeSoon()
  }

  uploadStarted(sha256: string): void {
    this.uploads.set(sha256, (this.uploads.get(sha256) ?? 0) + 1)
  }

  uploading(sha256: string): boolean {
    return this.uploads.has(sha256)
  }

  /** Not for a file that another clip names as well, and that the relay is only asked about again. */
  arriving(sha256: string): boolean {
    return this.uploading(sha256) && !this.arrived.has(sha256)
  }

  failed(sha256: string): void {
    const running = (this.uploads.get(sha256) ?? 0) - 1
    if (running > 0) this.uploads.set(sha256, running)
    else this.uploads.delete(sha256)
  }

  paid(sha256: string): void {
    this.uploads.delete(sha256)
    this.arrived.add(sha256)
    this.settleOwed([sha256])
  }

  whenSettled(sha256: string, run: () => void): void {
    const debt = this.debts.get(sha256)
    if (debt) (debt.whenSettled ??= []).push(run)
    else run()
  }

  settleOwed(sha256s: Iterable<string>): void {
    for (const sha256 of sha256s) {
      const debt = this.debts.get(sha256)
      if (!debt) continue
      this.debts.delete(sha256)
      this.writeSoon()
      for (const run of debt.whenSettled ?? []) run()
    }
  }

  /** From now on the entry's file counts as its key's first value. */
  dropEarlier(entry: FolderEntry): void {
    const record = this.recordOn(entry)
    if (!record) return
    delete record.prev
    delete record.also
    this.writeSoon()
  }

  async loadOwed(): Promise<void> {
    try {
      const stored = await this.store?.loadOwed()
      if (!stored) return
      const meanwhile = this.debts
      this.debts = new Map(
        stored.owed.map((sha256) => [
          sha256,
          { path: stored.at[sha256], record: stored.of?.[sha256] },
        ]),
      )
      // A write made meanwhile has replaced what was read.
      this.written = meanwhile.size > 0 ? undefined : JSON.stringify(this.stored())
      for (const [sha256, debt] of meanwhile) this.debts.set(sha256, debt)
      dropOldest(this.debts, OWED_KEPT)
      if (meanwhile.size > 0) this.writeSoon()
    } catch (error) {
      const fields = { error: messageOf(error) }
      this.deps.log.warn("the files this computer owes the session couldn't be read", fields)
    }
  }

  /** One write covers all that changes while the last one runs. */
  flushOwed(): Promise<void> {
    if (this.stopped) return this.writing
    this.cancelWrite?.()
    this.cancelWrite = undefined
    this.samplesPause.end()
    return (this.nextWrite ??= this.writing.then(() => {
      this.nextWrite = undefined
      return (this.writing = this.write())
    }))
  }

  /** Uploads go on after the session was left. By then its next run may write what that owes. */
  stop(): void {
    void this.flushOwed()
    this.stopped = true
  }

  private writeSamples(): Promise<void> {
    return (this.samplesWrite ??= this.samplesPause.wait(SAMPLES_WRITE_MS).then(() => {
      this.samplesWrite = undefined
      return this.flushOwed()
    }))
  }

  private async write(): Promise<void> {
    const stored = this.stored()
    const text = JSON.stringify(stored)
    if (!this.store || text === this.written) return
    this.written = text
    try {
      await this.store.saveOwed(stored)
    } catch (error) {
      const fields = { error: messageOf(error) }
      this.deps.log.warn("the files this computer owes the session couldn't be written", fields)
      this.written = undefined
    }
  }

  private writeSoon(): void {
    this.cancelWrite ??= this.deps.clock.after(OWED_WRITE_MS, () => void this.flushOwed(), true)
  }

  private stored(): OwedLedger {
    const at: OwedLedger['at'] = {}
    const of: OwedLedger['of'] = {}
    for (const [sha256, { path, record }] of this.debts) {
      if (path !== undefined) at[sha256] = path
      if (record) of[sha256] = { ...record }
    }
    return { owed: this.owing(), at, ...(Object.keys(of).length > 0 && { of }) }
  }

  private record(sha256: string, about: ShareAbout): OwedRecord | undefined {
    const { kind, liveId, slot } = about
    if (kind === 'sample') return undefined
    const outlet = this.deps.outlet()
    try {
      const announced = outlet.announced(about, sha256)
      if (!announced) return undefined
      const { docId, sig } = announced
      const key = entryKey({ ...about, docId })
      // An earlier value that is itself owed is nothing to go back to.
      const replaced = Object.values(announced.prev ?? {})
        .map((value) => (isFileRef(value) ? this.owedOf(value.sha256) : undefined))
        .find((record) => record && entryKey(record) === key)
      const { prev, also } = replaced ?? announced
      return {
        kind,
        docId,
        ...(slot !== undefined && { slot }),
        liveId,
        ...(sig !== undefined && { sig }),
        at: this.deps.clock.now(),
        ...runOf(outlet.live()),
        ...(prev && { prev }),
        ...(also && { also }),
      }
    } catch (error) {
      const fields = { error: messageOf(error) }
      this.deps.log.warn("what a file owed is announced for couldn't be told", fields)
      return undefined
    }
  }
}
