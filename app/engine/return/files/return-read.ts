// Reads, for one return, the contents that Live's mirror doesn't hold. Slot by slot it decides whether
// the content changed since the resume point, exports it where it did, and gathers the person's version
// and its base.
import { isFileRef, isPluginKnobKey } from '@vantoro/core'
import type { Json, Props } from '@vantoro/core'
import { fileHash, isEmptyRack } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { NOT_KNOWN, hashOf, valuesFor } from '../merge-base.ts'
import type { AgreedLedger } from './agreed-ledger.ts'
import type { FileReader } from './file-reader.ts'
import { filesOf, managerSlot, slotKey, slotOf, slotValues, versionFor } from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import { knobsArePlayed } from './helper-waits.ts'
import type { HelperWaits } from './helper-waits.ts'
import type { KeptValues } from './kept-values.ts'
import { MERGE_READS, checkWanted } from './options.ts'
import type { Abort, ReturnContext, ReturnModules, ReturningOptions } from './options.ts'
import { RackVersions, formerSounds, propsIn, wasMissing } from './rack-versions.ts'
import { noteLoadedPreset } from './slot-records.ts'
import type { SlotRecords } from './slot-records.ts'
import { SlotsAtPoint, isBareHash } from './slots-at-point.ts'
import type { LiveSince, PointSlot, PointState } from './slots-at-point.ts'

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

/** A slot as it was last looked at. */
interface Seen extends PointSlot {
  /** The keys that its read gave. */
  gave: string[]
}

export class ReturnRead {
  /** By document id: what Live holds, and the values that it is merged from. */
  readonly mine = new Map<string, Props>()
  readonly base = new Map<string, Props>()
  readonly racks: RackVersions
  /** Files read, and the time waited for the helper and for the song to stop. */
  count = 0
  waitedMs = 0

  private readonly parts: ReadParts
  private readonly point: SlotsAtPoint
  private readonly skip: SkipSlot
  private readonly seen: Seen[] = []
  /** By Live id: every slot that was looked at. */
  private readonly listed = new Set<string>()
  private readonly notes: (() => void)[] = []
  private readonly editedOver = new Set<string>()

  constructor(parts: ReadParts, point: PointState, skip: SkipSlot, since: LiveSince) {
    this.parts = parts
    this.point = new SlotsAtPoint(parts, point, since)
    this.skip = skip
    this.racks = new RackVersions(this, parts.ctx.client)
  }

  /**
   * Whether the person's version of an open conflict still stands for this key. What was put over it and can't be
   * shared decides nothing.
   */
  readonly plays = (docId: string, key: string): boolean =>
    !this.editedOver.has(slotKey(docId, key)) || this.parts.kept.isKept(docId, key)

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
          !this.listed.has(slotKey(live.id, file.slot)) &&
          !this.point.isSharedLater(docId, live, file),
      )
      return files.map((file) => ({
        liveId: live.id,
        docId,
        slot: file.slot,
        isDue: this.point.isDue(docId, live, file),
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

  private async lookAt(docId: string, live: LiveNode, file: FileSlot, abort: Abort): Promise<void> {
    const { point } = this
    const isUnconfirmed = point.isUnconfirmed(docId, file)
    if (!isUnconfirmed && this.isSkipped(docId, file)) return
    const seen: Seen = { ...point.slot(docId, live, file), gave: [] }
    if (file.inner && this.isInNewerRack(seen)) return this.leaveHere(seen)
    const version = versionFor(this.parts.previewed, docId, file, this.plays(docId, 'preset'))
    if (version !== undefined && (await this.playsVersion(seen, version, abort))) return
    const isAgreed = version === undefined && !isUnconfirmed
    if (isAgreed && (await this.isAsAtPoint(seen, abort))) return this.takeUnchanged(seen)

    const { kind, word, keys } = file
    if (word === undefined && kind !== 'blob' && kind !== 'loop') return
    if (isAgreed && this.isUnknownAtPoint(seen)) return this.readWithoutBase(seen, abort)
    const wasOnTheWay = isAgreed && point.wasOnTheWay(seen)
    this.seen.push(seen)
    if (!(await this.read(seen, abort))) return this.takeUnchanged(seen)
    const agreed = wasOnTheWay ? valuesFor(keys, NOT_KNOWN) : slotValues(file, seen.against)
    Object.assign(propsIn(this.base, docId), agreed)
  }

  /** Whether only a newer Live can load the rack: this one has something else in its place. */
  private isInNewerRack({ atPoint: { preset } }: Seen): boolean {
    return isFileRef(preset) && this.parts.modules.presets.isTooNew(preset)
  }

  /** What Live holds stays on this computer, and the session's stays in the session. */
  private leaveHere(seen: Seen): void {
    const { docId, file, atPoint } = seen
    this.noteHeld(seen, this.parts.ctx.client.doc.get(docId)?.props[file.keys[0]])
    this.takeUnchanged({ ...seen, against: slotValues(file, atPoint) })
  }

  /** Whether Live still plays the version of an open conflict that is to play there. */
  private async playsVersion(seen: Seen, version: Json, abort: Abort): Promise<boolean> {
    const { docId, live, file, atPoint } = seen
    const { client } = this.parts.ctx
    if (await this.stillPlays(seen, version, abort)) {
      if (!client.confirmedDoc.has(docId)) this.takeVersion(seen)
      return true
    }
    // A rack that was rearranged lacks the places for which the version has sounds.
    const shown = client.doc.get(docId)?.props ?? {}
    const former = file.kind === 'preset' ? formerSounds(shown, live) : []
    for (const key of [...file.keys, ...former]) this.editedOver.add(slotKey(docId, key))
    // A Set from before the version has what was agreed then, of which the session may know nothing any more.
    const isOlder = this.point.isRestarted && this.point.versionOf(seen) === undefined
    if (!isOlder) Object.assign(seen, { against: slotValues(file, atPoint), key: undefined })
    else if (!seen.entry?.props)
      Object.assign(seen, { against: valuesFor(file.keys, NOT_KNOWN), key: undefined })
    return false
  }

  /** Whether the person has changed nothing there since the point, as can be told without a look into Live. */
  private async isAsAtPoint(seen: Seen, abort: Abort): Promise<boolean> {
    const { point } = this
    const { entry, against, file, word, said } = seen
    const decided = point.versionOf(seen)
    if (decided !== undefined && (await this.stillPlays(seen, decided, abort))) {
      this.seen.push(seen)
      // Which file that was isn't known: the session's is loaded again.
      if (entry?.preview === undefined && word === said) this.noteHeld(seen, undefined)
      return true
    }
    if (this.isUnknownAtPoint(seen)) return point.isDeleted(seen) || this.isInTheirRack(seen)
    if (point.isStillEmpty(seen)) {
      this.noteHeld(seen, undefined)
      return true
    }
    if (!point.isUnchanged(seen) || (await this.isRewritten(seen))) return false
    this.seen.push(seen)
    if (word === entry?.word) this.noteHeld(seen, against[file.keys[0]], entry?.key)
    // A file of the session's, but nobody knows which: the one that it has now is loaded again.
    else if (word === entry?.notMine) this.noteHeld(seen, undefined)
    return true
  }

  /** Whether somebody has put another recording in the place of the agreed one. */
  private async isRewritten({ file, word, entry, against }: Seen): Promise<boolean> {
    const agreed = against[file.keys[0]]
    if (file.kind !== 'sample' || !isFileRef(agreed)) return false
    if (word === undefined || word !== entry?.word) return false
    return this.parts.modules.samples.isRewritten(word, agreed, entry.writtenAt)
  }

  private isUnknownAtPoint(seen: Seen): boolean {
    return !seen.entry && !this.point.isVouchedFor(seen)
  }

  /** A plug-in as it was in a rack whose contents gave way to a collaborator's has no sound that counts. */
  private isInTheirRack({ docId, live, file, said }: Seen): boolean {
    const rack = file.inner && slotOf(live, 'preset')
    if (!rack || file.word !== said) return false
    return this.parts.ledger.entry(docId, rack)?.notMine === this.point.slot(docId, live, rack).word
  }

  private isSkipped(docId: string, file: FileSlot): boolean {
    const skipped = this.skip(docId, file.slot)
    if (skipped === 'held') {
      const [key] = file.keys
      const session = this.parts.ctx.client.doc.get(docId)?.props[key]
      const agreed = this.parts.ledger.entry(docId, file)
      // Live may have an older Set open than the one with what is still to be uploaded.
      const isOlder =
        agreed?.word === file.word && fileHash(agreed?.props?.[key]) !== fileHash(session)
      if (!isOlder) this.noteHeld({ docId, file }, session)
    }
    return skipped !== false
  }

  /** Whether Live plays the person's version of an open conflict as it did at the point. */
  private async stillPlays(seen: Seen, version: Json, abort: Abort): Promise<boolean> {
    const { entry, said, file, word, docId } = seen
    const { kind, inner, keys } = file
    if (word === undefined || this.point.hasNoLoop(seen)) return true
    // A sound picked in one's own version of a rack is shared once that is decided. Of a plug-in that Live lacked
    // at the point, the sound comes with that version.
    const isOfRack = inner !== undefined && !this.parts.previewed.get(slotKey(docId, keys[0]))
    if (isOfRack && (said === undefined || word === said)) return true
    const then = entry?.preview ?? said
    // Without its helper Live had no word at the point. Those of Loopers and racks move on with each run.
    const saysNothing =
      then === undefined || kind === 'loop' || (kind === 'preset' && word !== then)
    if (saysNothing) {
      // A save from before the conflict has what was agreed then.
      const before = this.point.versionOf(seen) ?? seen.against[file.keys[0]]
      return (
        (await this.holds(seen, version, abort)) ||
        (before !== undefined && (await this.holds(seen, before, abort))) ||
        this.point.isUntouched
      )
    }
    if (word === entry?.preview) this.noteHeld(seen, this.point.versionOf(seen) ?? version)
    const isOlder = word === said && word === entry?.word
    if (isOlder) this.noteHeld(seen, seen.against[keys[0]])
    // From before the conflict, too, but nobody knows which file that is.
    else if (word === entry?.notMine) this.noteHeld(seen, undefined)
    return word === then || isOlder
  }

  /** Reads the slot, whose word says nothing. */
  private async holds(seen: Seen, value: Json, abort: Abort): Promise<boolean> {
    const [first] = seen.file.keys
    const isAgreed = hashOf(value) === hashOf(seen.against[first])
    // The rest of what was agreed is said of that file alone.
    const other = {
      against: { [first]: value },
      key: undefined,
      lacks: undefined,
      later: undefined,
    }
    const read = isAgreed ? seen : { ...seen, ...other }
    const { values, note } = await this.parts.reader.read(read, abort)
    if (!values && note) this.notes.push(note)
    return !values
  }

  /** Nothing says what Live held at the point: wherever it differs from the session, the person is asked. */
  private async readWithoutBase(seen: Seen, abort: Abort): Promise<void> {
    const { ctx, records } = this.parts
    const { docId, file, said } = seen
    const { kind, word, keys } = file
    if (file.inner && wasMissing(seen, file.inner.name)) return this.takeUnchanged(seen)
    const confirmed = ctx.client.confirmedDoc.get(docId)?.props
    seen.against = slotValues(file, ctx.client.doc.get(docId)?.props ?? seen.atPoint)
    // Live had yet to tell of what came just before a save. If that is what the session had then, it is nobody's work.
    seen.earlier ??= slotValues(file, seen.atPoint)
    // A Live without the helper got the rack empty, or the plug-in with its first sound, and nobody has put
    // anything in since. Or the rack was shared from such a Live, and others have filled it.
    const isEmpty = kind === 'preset' && isEmptyRack(seen.live.props)
    const isAsMade = isEmpty || (kind === 'sound' && this.point.hasSameSounds)
    const shared = isEmpty ? [seen.atPoint, seen.against] : [seen.atPoint]
    if (said === undefined && isAsMade && shared.some((props) => isFileRef(props[keys[0]]))) {
      if (isEmpty) this.notes.push(() => this.parts.modules.presets.records.noteLoaded(docId, null))
      return this.takeUnchanged(seen)
    }
    if (kind === 'loop' && word !== undefined && said !== undefined) {
      const isTheirs = !this.point.isRestarted && word === said && confirmed
      if (this.point.hasNoLoop(seen) || (isTheirs && records.notMine(file, docId, word, confirmed)))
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
    for (const knob of seen.gave.filter(isPluginKnobKey)) base[knob] ??= atPoint[knob] ?? null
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

  /** An object that only the person's version has, and that is made from it again if they keep that. */
  private takeVersion(seen: Seen): void {
    const { docId, file } = seen
    const versions = file.keys.map((key) => [key, this.parts.previewed.get(slotKey(docId, key))])
    const against: Props = Object.fromEntries(versions.filter(([, value]) => value !== undefined))
    this.takeUnchanged({ ...seen, against })
  }

  private takeUnchanged({ docId, against }: Seen): void {
    for (const side of [this.mine, this.base])
      side.set(docId, { ...whole(against), ...side.get(docId) })
  }

  /** The managers start empty: without this they would load what Live holds, or miss what it lacks. */
  private noteHeld(
    { docId, file, lacks }: Pick<Seen, 'docId' | 'file' | 'lacks'>,
    value: Json | undefined,
    key?: string,
  ): void {
    const { presets, plugins } = this.parts.modules
    const { kind, word } = file
    const sha = hashOf(value)
    if (word === undefined) return
    if (kind === 'sound') {
      const slot = managerSlot(docId, file)
      this.notes.push(() =>
        sha === undefined ? plugins.noteKnown(slot, word) : plugins.noteApplied(slot, sha, word),
      )
    }
    if (kind !== 'preset') return
    this.notes.push(() => {
      presets.records.noteKnown(docId, { digest: word, key })
      noteLoadedPreset(this.parts.ctx, presets.records, docId, sha, lacks)
    })
  }
}

/** Without what the document would refuse. */
const whole = (values: Props): Props =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isBareHash(value)))
