// Merges what a resume point doesn't hold: the contents of devices and clips. It reads them at a
// return, keeps the ledger that later points store, and merges single nodes between returns.
import { NO_CHAIN, chainPlaceOf } from '@vantoro/core'
import type { Json, Props } from '@vantoro/core'
import { sameValue } from '../../context/index.ts'
import { docProps } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import {
  NOT_KNOWN,
  knobKeysIn,
  presetTogether,
  sameByHash,
  setBase,
  soundTogether,
  valuesFor,
} from '../merge-base.ts'
import { AgreedLedger } from './agreed-ledger.ts'
import type { Ledger, StoredLedger } from './agreed-ledger.ts'
import { FileReader } from './file-reader.ts'
import { slotOf, valuesInVersions } from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import { HelperWaits } from './helper-waits.ts'
import { KeptValues } from './kept-values.ts'
import { MERGE_READS } from './options.ts'
import type { Abort, ReturnContext, ReturnModules, ReturningOptions } from './options.ts'
import { formerSounds, isReplaced } from './rack-versions.ts'
import { ReturnRead } from './return-read.ts'
import type { SkipSlot } from './return-read.ts'
import { SlotExport } from './slot-export.ts'
import { SlotRecords } from './slot-records.ts'
import type { LiveSince, PointState } from './slots-at-point.ts'

/** A change of the person's that couldn't be shared when it was made. */
export interface HeldFile {
  docId: string
  liveId: string
  slot: string
  /** The session's values when it was made, if they are known. */
  base?: Props | undefined
  /** The collaborator who has changed the slot since. */
  by?: string | undefined
  /** False once the merge is no longer wanted. */
  still?: () => boolean
  /** Rises whenever the person changes the slot again. */
  newer?: () => number
}

/** Knobs that the session has turned since `agreed` are the other side's change. */
const withKnobs = ({ slot }: FileSlot, agreed: Props, now: Props): Props =>
  slot === 'sound' ? { ...valuesFor(knobKeysIn(now), null), ...agreed } : agreed

export class Returning {
  readonly kept: KeptValues

  private readonly ctx: ReturnContext
  private readonly modules: ReturnModules
  private readonly options: ReturningOptions
  private readonly records: SlotRecords
  private readonly agreed: AgreedLedger
  private readonly exports: SlotExport
  private reading = false

  constructor(ctx: ReturnContext, modules: ReturnModules, options: ReturningOptions = {}) {
    this.ctx = ctx
    this.modules = modules
    this.options = options
    const kept = (this.kept = new KeptValues(ctx, options.keptChanged))
    const records = (this.records = new SlotRecords(modules))
    this.agreed = new AgreedLedger(ctx, {
      records,
      kept,
      previewValues: () => this.previewValues(),
    })
    this.exports = new SlotExport(ctx, modules)
  }

  /** A single node can be merged now. */
  get ready(): boolean {
    const { client } = this.ctx
    return client.status === 'synced' && !client.isMerging && !this.reading
  }

  /** The start of a return, with the ledger of its point. */
  reset(from: Ledger = new Map()): void {
    this.agreed.reset(from)
    this.kept.clear()
  }

  reopened(saved: Ledger): void {
    this.agreed.reopened(saved)
  }

  /** Live was started again, perhaps with a Set from before the versions of open conflicts. */
  forgetPlayed(): void {
    this.agreed.forgetPlayed()
  }

  /** Rejects when `abort` says so, and when the person cancels a wait. */
  async read(
    point: PointState,
    abort: Abort,
    skip: SkipSlot,
    since: LiveSince,
  ): Promise<ReturnRead> {
    const { ctx, modules, options, records, kept, agreed: ledger } = this
    const waits = new HelperWaits(ctx, options)
    const reader = new FileReader(ctx, this.exports, kept, options)
    const parts = {
      ctx,
      modules,
      options,
      ledger,
      records,
      kept,
      waits,
      reader,
      previewed: this.previewValues(),
    }
    const read = new ReturnRead(parts, point, skip, since)
    this.reading = true
    await read.run(abort).finally(() => (this.reading = false))
    return read
  }

  ledger(): StoredLedger {
    return this.agreed.current()
  }

  /** The ledger as the return has found it; `isConfirmed`: the session has the files that it has merged. */
  asRead(how: { isConfirmed: boolean }): StoredLedger {
    return this.agreed.asRead(how)
  }

  asFound(): StoredLedger {
    return this.agreed.asFound()
  }

  /**
   * Merges values read from Live as the person's. Without `base` every value that differs from the
   * session's is a conflict; `by` is whom its record names as the other side. Needs `ready`.
   */
  mergeRead(
    docId: string,
    mine: Props,
    base = valuesFor(Object.keys(mine), NOT_KNOWN),
    by?: string,
  ): void {
    const { client, log } = this.ctx
    const session = client.confirmedDoc
    const [before, after] = [session.clone(), session.clone()]
    const same = sameByHash(sameValue)
    setBase(before, docId, base, [mine, session.get(docId)?.props], log)
    after.apply({ op: 'set', id: docId, props: mine })
    soundTogether(before, after, session, same, log)
    presetTogether(before, after, session, same, log)
    const writer = (id: string) =>
      by !== undefined && id === docId ? { name: by, own: false } : null
    client.mergeOffline(before, after, { same, provenance: { writer } })
  }

  /** Reads the file from Live and merges it. Throws what the export throws. */
  async mergeHeld(held: HeldFile): Promise<'later' | 'gone' | 'agreed' | 'merged'> {
    const { client, shadow, log } = this.ctx
    const { docId, liveId, slot, by, still = () => true, newer = () => 0 } = held
    if (!this.ready) return 'later'
    for (let round = 1; ; round++) {
      const live = shadow.get(liveId)
      const file = slotOf(live, slot)
      if (!live || !file || !client.doc.has(docId)) return 'gone'
      const against = held.base ?? valuesFor(file.keys, NOT_KNOWN)
      const changes = newer()
      const { values, note } = await this.exports.readOnce({ file, live, docId, against })
      const rack = values && (await this.replacedRack(docId, live, file, values))
      if (!this.ready || !still()) return 'later'
      if (newer() !== changes && round < MERGE_READS) {
        log.info('a file held while the folder was out changed while it was read: read again', {
          node: docId,
          round,
        })
        continue
      }
      const session = client.confirmedDoc.get(docId)
      if (!session || !shadow.has(liveId)) return 'gone'
      note?.()
      if (!values) return 'agreed'
      if (rack) this.mergeRead(docId, { ...rack, ...values }, undefined, by)
      else this.mergeRead(docId, values, withKnobs(file, against, session.props), by)
      log.info('a file held while the folder was out was read and merged', { node: docId, slot })
      return 'merged'
    }
  }

  /** The contents that Live still has, with their chains, where the whole rack is the person's version. */
  private async replacedRack(
    docId: string,
    live: LiveNode,
    changed: FileSlot,
    read: Props,
  ): Promise<Props | undefined> {
    const session = this.ctx.client.confirmedDoc.get(docId)?.props ?? {}
    const file = changed.inner ? slotOf(live, 'preset') : changed
    const held = this.modules.presets.records.loadedOf(docId)
    if (file?.kind !== 'preset' || !isReplaced(session, live, held)) return undefined
    const against = valuesFor(file.keys, NOT_KNOWN)
    const contents =
      file === changed ? read : (await this.exports.readOnce({ file, live, docId, against })).values
    if (!contents) return undefined
    const isOfChain = (key: string): boolean => chainPlaceOf(key) !== undefined
    const theirs = Object.keys(session).filter((key) => isOfChain(key) && key.endsWith(':name'))
    const own = Object.entries(docProps(this.ctx.ids, 'device', live.props, true))
    return {
      ...valuesFor(formerSounds(session, live), null),
      ...valuesFor(theirs, NO_CHAIN),
      ...Object.fromEntries(own.filter(([key]) => isOfChain(key))),
      ...contents,
    }
  }

  private previewValues(): Map<string, Json> {
    return valuesInVersions(this.modules.previews().values())
  }
}
