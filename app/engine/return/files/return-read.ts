// Reads, for one return, the contents that Live's mirror doesn't hold. Slot by slot it decides whether
// the content changed since the resume point, exports it where it did, and gathers the person's version
// and its base.
import { isFileRef, isPluginKnobKey } from '@vantoro/core'
import type { Doc, DocOp, Json, Props } from '@vantoro/core'
import { fileHash, loopHeld } from '../../context/index.ts'
import type { LiveNode, LiveSnapshot } from '../../live/index.ts'
import { NOT_KNOWN, hashOf, valuesFor } from '../merge-base.ts'
import type { AgreedLedger } from './agreed-ledger.ts'
import type { FileReader } from './file-reader.ts'
import {
  filesOf,
  managerSlot,
  slotKey,
  slotOf,
  slotValues,
  valuesSetBy,
  wordOn,
} from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import { knobsArePlayed } from './helper-waits.ts'
import type { HelperWaits } from './helper-waits.ts'
import type { KeptValues } from './kept-values.ts'
import { MERGE_READS, checkWanted } from './options.ts'
import type { Abort, ReturnContext, ReturnModules, ReturningOptions } from './options.ts'
import { RackVersions, propsIn } from './rack-versions.ts'
import type { SlotRead } from './slot-export.ts'
import type { SlotRecords } from './slot-records.ts'

/** Of the resume point. */
export interface PointState {
  doc: Doc
  pending: readonly DocOp[]
  live: LiveSnapshot
  ids: readonly (readonly [liveId: string, docId: string])[]
}

/** Whether someone else answers for the slot. "held": Live holds the file that the session names there. */
export type SkipSlot = (docId: string, slot: string) => boolean | 'held'

export interface ReadParts {
  ctx: ReturnContext
  modules: ReturnModules
  options: ReturningOptions
  ledger: AgreedLedger
  records: SlotRecords
  kept: KeptValues
  waits: HelperWaits
  reader: FileReader
  previewed: Map<string, Json>
}

/** A slot as it was last looked at, with the keys that its read gave. */
type Seen = SlotRead & { gave: string[] }

export class ReturnRead {
  /** By document id: what Live holds, and the values that it is merged from. */
  readonly mine = new Map<string, Props>()
  readonly base = new Map<string, Props>()
  readonly racks: RackVersions
  /** Files read, and the time waited for the helper and for the song to stop. */
  count = 0
  waitedMs = 0

  private readonly parts: ReadParts
  private readonly point: Doc
  private readonly pending: Map<string, Json>
  private readonly liveAtPoint = new Map<string, LiveNode>()
  private readonly skip: SkipSlot
  /** Live isn't the run that the point was taken in. */
  private readonly restarted: boolean
  private readonly seen: Seen[] = []
  /** By Live id: every slot that was looked at. */
  private readonly listed = new Set<string>()
  private readonly notes: (() => void)[] = []
  private readonly editedOver = new Set<string>()

  constructor(parts: ReadParts, point: PointState, skip: SkipSlot, restarted: boolean) {
    this.parts = parts
    this.point = point.doc
    this.pending = valuesSetBy(point.pending)
    this.skip = skip
    this.restarted = restarted
    this.racks = new RackVersions(this, parts.ctx.client)
    const docIds = new Map(point.ids)
    for (const live of point.live.nodes) {
      if (live.type === 'device' || live.type === 'clip')
        this.liveAtPoint.set(docIds.get(live.id) ?? live.id, live)
    }
  }

  /** Whether Live still plays the person's version of an open conflict for this key. */
  readonly plays = (docId: string, key: string): boolean =>
    !this.editedOver.has(slotKey(docId, key))

  /** Tells the managers what Live holds. A return that is given up before leaves them untouched. */
  settle(): void {
    for (const note of this.notes.splice(0)) note()
  }

  async run(abort: Abort): Promise<void> {
    const { ctx, waits } = this.parts
    const { clock, log } = ctx
    const began = clock.monotonic()
    this.waitedMs = await waits.untilStill(abort, this.moving)
    await this.lookAtNew(abort)
    await this.keepRacksWhole(abort)
    const { count, waitedMs } = this
    if (count === 0 && waitedMs <= 1000) return
    log.info("return: read from Live what its first picture can't say", {
      count,
      waitedMs,
      ms: clock.monotonic() - began,
    })
  }

  /** Reads the slots that are new, or whose word has moved, since they were looked at; gives their number. */
  async again(abort: Abort): Promise<number> {
    const { ctx, waits, kept } = this.parts
    const movedOn = ({
      live: { id },
      file,
      docId,
    }: Seen): Pick<Seen, 'live' | 'file'> | undefined => {
      const live = ctx.shadow.get(id)
      const now = slotOf(live, file.slot)
      return live && now && now.word !== file.word && !kept.isKept(docId, file.slot)
        ? { live, file: now }
        : undefined
    }
    let count = 0
    for (let round = 1; round <= MERGE_READS; round++) {
      await waits.untilStill(abort, this.moving)
      count += await this.lookAtNew(abort)
      const moved = this.seen.filter(movedOn)
      if (moved.length === 0) break
      for (const seen of moved) {
        const now = movedOn(seen)
        if (!now) continue
        Object.assign(seen, now)
        const { docId, file, gave } = seen
        const mine = propsIn(this.mine, docId)
        for (const key of [...file.keys, ...gave]) delete mine[key]
        if (!(await this.read(seen, abort))) Object.assign(mine, whole(seen.against))
        count++
        ctx.log.info('return: a file changed in Live while the return went on: read again', {
          node: docId,
          slot: file.slot,
          round,
        })
      }
    }
    if (count > 0) await this.keepRacksWhole(abort)
    return count
  }

  /** Looks at every slot that wasn't there before; gives the number of files read. */
  private async lookAtNew(abort: Abort): Promise<number> {
    const { ctx, waits, options } = this.parts
    const { shadow, ids } = ctx
    const before = this.count
    const slots = [...shadow.exceptNotes()].flatMap((live) => {
      const docId = ids.toDoc(live.id)
      const files = filesOf(live).filter(
        (file) =>
          !this.listed.has(slotKey(live.id, file.slot)) && !this.isSharedLater(docId, live, file),
      )
      return files.map((file) => ({
        liveId: live.id,
        docId,
        slot: file.slot,
        isDue: this.isDue(docId, live, file),
      }))
    })
    const of = slots.filter(({ isDue }) => isDue).length
    let done = 0
    if (of > 0) options.progress?.({ stage: 'reading', done, of })
    for (const { liveId, docId, slot, isDue } of slots) {
      checkWanted(abort)
      this.listed.add(slotKey(liveId, slot))
      if (isDue) options.progress?.({ stage: 'reading', done: ++done, of })
      const now = shadow.get(liveId)
      if (now && this.moving(now)) await waits.untilStill(abort, this.moving)
      const live = shadow.get(liveId)
      const file = slotOf(live, slot)
      if (live && file) await this.lookAt(docId, live, file, abort)
    }
    return this.count - before
  }

  private readonly moving = (live: LiveNode): boolean => {
    if (!knobsArePlayed(live)) return false
    const docId = this.parts.ctx.ids.toDoc(live.id)
    return filesOf(live).some(({ kind, slot }) => kind === 'sound' && !this.skip(docId, slot))
  }

  /**
   * The audio of a new clip may be hours of recordings, and is shared after the merge like any other.
   * Unless its track was deleted: the conflict's record then has to name the file.
   */
  private isSharedLater(docId: string, live: LiveNode, { kind }: FileSlot): boolean {
    const { client, ids } = this.parts.ctx
    const parent = ids.toDoc(live.parent) ?? ''
    return (
      kind === 'sample' &&
      !this.point.has(docId) &&
      (client.confirmedDoc.has(parent) || !this.point.has(parent))
    )
  }

  private hasMoved(docId: string, file: FileSlot): boolean {
    const { ledger, waits } = this.parts
    const agreed = ledger.entry(docId, file)?.word ?? wordOn(this.liveAtPoint.get(docId), file)
    return file.word !== agreed || waits.isUnread(docId, file)
  }

  /** A rack's word says nothing across a restart. Where another of its files moved, that explains it. */
  private isForced(docId: string, live: LiveNode, { kind }: FileSlot): boolean {
    if (kind !== 'preset' || !this.restarted) return false
    return !filesOf(live).some((other) => other.kind !== 'preset' && this.hasMoved(docId, other))
  }

  /** A Looper's word counts recordings in one run of Live, and says nothing of the loop. */
  private isDue(docId: string, live: LiveNode, file: FileSlot): boolean {
    return file.kind === 'loop' || this.hasMoved(docId, file) || this.isForced(docId, live, file)
  }

  private async lookAt(docId: string, live: LiveNode, file: FileSlot, abort: Abort): Promise<void> {
    const { ledger, records, waits, previewed } = this.parts
    const { kind, word, keys } = file
    const first = slotKey(docId, keys[0])
    const unconfirmed = this.pending.has(first)
    const skipped = !unconfirmed && this.skip(docId, file.slot)
    const entry = ledger.entry(docId, file)
    if (skipped === 'held' && !entry) {
      const session = this.parts.ctx.client.doc.get(docId)
      this.noteHeld({ docId, file }, session?.props[keys[0]])
    }
    if (skipped) return
    const said = wordOn(this.liveAtPoint.get(docId), file)
    const atPoint = this.point.get(docId)?.props ?? {}
    const against = this.completed(docId, entry?.props ?? slotValues(file, atPoint))
    const seen: Seen = { file, live, docId, against, key: entry?.key, atPoint, gave: [] }
    const isReadable = word !== undefined || kind === 'blob' || kind === 'loop'
    const isVouchedFor = (): boolean =>
      said !== undefined && records.selfSays(file, docId, atPoint, said)
    // A collaborator's file that was still on its way at the point, and that Live never held.
    let isOnTheWay = false

    if (previewed.has(first)) {
      if (word === undefined) return
      const version = previewed.get(first)!
      if (kind === 'loop' && this.restarted) {
        if (await this.holds(seen, version, abort)) return
      } else if (word === entry?.preview) return this.noteHeld(seen, version)
      else if (word === (entry?.preview ?? said)) return
      for (const key of keys) this.editedOver.add(slotKey(docId, key))
      Object.assign(seen, { against: slotValues(file, atPoint), key: undefined })
    } else if (!unconfirmed) {
      if (!entry && !isVouchedFor())
        return isReadable ? this.readWithoutBase(seen, said, abort) : undefined
      const isTheirs =
        word !== undefined && word === entry?.notMine && !(kind === 'loop' && this.restarted)
      const isUnchanged = isTheirs || (kind !== 'loop' && word === (entry?.word ?? said))
      if (isUnchanged && !waits.isUnread(docId, file) && !this.isForced(docId, live, file)) {
        this.seen.push(seen)
        if (word === entry?.word) this.noteHeld(seen, against[keys[0]], entry?.key)
        return this.takeUnchanged(seen)
      }
      isOnTheWay =
        entry?.notMine !== undefined &&
        !entry.props &&
        isFileRef(against[keys[0]]) &&
        !isVouchedFor()
    }
    if (!isReadable) return
    this.seen.push(seen)
    if (!(await this.read(seen, abort))) return this.takeUnchanged(seen)
    const agreed = isOnTheWay ? valuesFor(keys, NOT_KNOWN) : slotValues(file, seen.against)
    Object.assign(propsIn(this.base, docId), agreed)
  }

  /** Reads the slot, whose word says nothing. */
  private async holds(seen: Seen, value: Json, abort: Abort): Promise<boolean> {
    const against = { [seen.file.keys[0]]: value }
    const { values, note } = await this.parts.reader.read({ ...seen, against }, abort)
    if (!values && note) this.notes.push(note)
    return !values
  }

  /** Nothing says what Live held at the point: wherever it differs from the session, the person is asked. */
  private async readWithoutBase(seen: Seen, said: string | undefined, abort: Abort): Promise<void> {
    const { ctx, records } = this.parts
    const { docId, file } = seen
    const { kind, word, keys } = file
    const confirmed = ctx.client.confirmedDoc.get(docId)?.props
    seen.against = slotValues(file, ctx.client.doc.get(docId)?.props ?? seen.atPoint)
    if (kind === 'loop' && word !== undefined && said !== undefined) {
      const isTheirs = !this.restarted && word === said && confirmed
      const isEmptyStill = !loopHeld(word) && !loopHeld(said)
      if (isEmptyStill || (isTheirs && records.notMine(file, docId, word, confirmed)))
        return this.takeUnchanged(seen)
    }
    this.seen.push(seen)
    if (!(await this.read(seen, abort))) return this.takeUnchanged(seen)
    // Where the session never had a version there is nothing to ask, and none that could be put into Live.
    const theirs = seen.against[keys[0]]
    if (theirs === undefined || (theirs === null && file.inner)) return
    Object.assign(propsIn(this.base, docId), valuesFor(keys, NOT_KNOWN))
  }

  /** True when Live holds something new. */
  private async read(seen: Seen, abort: Abort): Promise<boolean> {
    const { docId, file, atPoint } = seen
    const { values, held, note } = await this.parts.reader.read(seen, abort)
    if (note) this.notes.push(note)
    if (held) Object.assign(seen, { against: held, key: undefined })
    seen.gave = Object.keys(values ?? {})
    if (!values) return false
    this.count++
    this.notes.push(() => this.parts.ledger.noteMerged(docId, file, values))
    Object.assign(propsIn(this.mine, docId), values)
    const base = propsIn(this.base, docId)
    for (const knob of seen.gave.filter(isPluginKnobKey)) base[knob] ??= atPoint?.[knob] ?? null
    this.racks.noteNew(seen)
    return true
  }

  private async keepRacksWhole(abort: Abort): Promise<void> {
    for (const seen of this.racks.replaced(this.seen)) {
      Object.assign(seen, { against: valuesFor(seen.file.keys, NOT_KNOWN), key: undefined })
      await this.read(seen, abort)
    }
    this.racks.join()
  }

  private takeUnchanged({ docId, against }: Seen): void {
    for (const side of [this.mine, this.base])
      side.set(docId, { ...whole(against), ...side.get(docId) })
  }

  /** The managers start empty: without this they would load what Live holds, or miss what it lacks. */
  private noteHeld(
    { docId, file }: Pick<Seen, 'docId' | 'file'>,
    value: Json | undefined,
    key?: string,
  ): void {
    const { presets, plugins } = this.parts.modules
    const { kind, word } = file
    const sha = hashOf(value)
    if (word === undefined) return
    if (kind === 'sound' && sha !== undefined)
      this.notes.push(() => plugins.noteApplied(managerSlot(docId, file), sha, word))
    if (kind !== 'preset') return
    this.notes.push(() => {
      presets.records.noteKnown(docId, { digest: word, key })
      presets.records.noteLoaded(docId, sha ?? null)
    })
  }

  /** With whole references in place of bare hashes, as far as a document has them. */
  private completed(docId: string, values: Props): Props {
    const docs = [this.point, this.parts.ctx.client.doc]
    const complete = ([key, value]: [string, Json]): [string, Json] => {
      const known = docs.map((doc) => doc.get(docId)?.props[key])
      return [
        key,
        (isBareHash(value) && known.find((ref) => fileHash(ref) === hashOf(value))) || value,
      ]
    }
    return Object.fromEntries(Object.entries(values).map(complete))
  }
}

const isBareHash = (value: Json): boolean => hashOf(value) !== undefined && !isFileRef(value)

/** Without what the document would refuse. */
const whole = (values: Props): Props =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isBareHash(value)))
