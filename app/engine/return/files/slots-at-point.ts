// What a resume point says of each slot: what was agreed of it, and under which word Live had it. A return
// reads the slots of which it can't tell that they are as they were.
import { isFileRef, madeBy } from '@vantoro/core'
import type { Doc, DocOp, Json, Props } from '@vantoro/core'
import { contentsShape, isEmptyRack, loopHeld } from '../../context/index.ts'
import type { LiveNode, LiveSnapshot } from '../../live/index.ts'
import { hashOf } from '../merge-base.ts'
import type { AgreedEntry, AgreedLedger } from './agreed-ledger.ts'
import {
  completedFile,
  filesOf,
  slotKey,
  slotValues,
  valuesInVersions,
  valuesSetBy,
  wordOn,
} from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import type { HelperWaits } from './helper-waits.ts'
import type { ReturnContext } from './options.ts'
import type { SlotRead } from './slot-export.ts'
import type { SlotRecords } from './slot-records.ts'

/** Of the resume point. */
export interface PointState {
  doc: Doc
  pending: readonly DocOp[]
  /** What Live had of the person's and the session hadn't. */
  unshared?: string[]
  /** By record id: the person's versions of open conflicts that Live played. */
  previews?: Record<string, DocOp[]>
  /** The session when the Set's file was last saved, if that was before the point. */
  former?: Doc | undefined
  live: LiveSnapshot
  ids: readonly (readonly [liveId: string, docId: string])[]
  /** Set once a return from that Set was merged. */
  consumed?: object
}

export interface PointSlot extends SlotRead {
  atPoint: Props
  /** What was agreed of it. */
  entry: AgreedEntry | undefined
  /** Live's word for it at the point. */
  said: string | undefined
  /** Its word now, as that run of Live would say it. */
  word: string | undefined
}

/**
 * `idle`, `untouched`: it ran on, or was started again, and its Set is exactly as it was at the point;
 * `same-sounds`: it was started again, and at least its plug-ins sound as they did.
 */
export type LiveSince = 'running' | 'idle' | 'restarted' | 'same-sounds' | 'untouched'

interface Sources {
  ctx: ReturnContext
  ledger: AgreedLedger
  records: SlotRecords
  waits: HelperWaits
}

export class SlotsAtPoint {
  /** Live's words are of another run than the point's. */
  readonly isRestarted: boolean
  private readonly runsOn: boolean
  /** Its plug-ins are known to sound as they did then. */
  readonly hasSameSounds: boolean
  /** Live has exactly the Set of the point, so nobody has worked in it. */
  readonly isUntouched: boolean
  /** All that Live holds was merged already. */
  private readonly isMerged: boolean
  private readonly sources: Sources
  private readonly doc: Doc
  private readonly former: Doc | undefined
  private readonly own: ReadonlySet<string>
  private readonly pending: Map<string, Json>
  private readonly previewed: Map<string, Json>
  /** By document id. */
  private readonly live = new Map<string, LiveNode>()

  constructor(sources: Sources, point: PointState, since: LiveSince) {
    this.sources = sources
    this.isUntouched = since === 'untouched'
    this.isMerged = this.isUntouched && point.consumed !== undefined
    this.hasSameSounds = since !== 'running' && since !== 'restarted'
    this.runsOn = since === 'running' || since === 'idle'
    this.isRestarted = since === 'restarted' || since === 'same-sounds'
    this.doc = point.doc
    this.former = point.former
    this.own = new Set([...(point.unshared ?? []), ...madeBy(point.pending)])
    this.pending = valuesSetBy(point.pending)
    this.previewed = valuesInVersions(Object.values(point.previews ?? {}))
    const docIds = new Map(point.ids)
    for (const live of point.live.nodes) {
      if (live.type === 'device' || live.type === 'clip')
        this.live.set(docIds.get(live.id) ?? live.id, live)
    }
  }

  /** The version of an open conflict that Live played then: a later conflict may have another. */
  versionOf({ docId, file }: PointSlot): Json | undefined {
    return this.previewed.get(slotKey(docId, file.keys[0]))
  }

  slot(docId: string, live: LiveNode, file: FileSlot): PointSlot {
    const then = this.live.get(docId)
    // Live reports a rack's new chains a moment later: a save just after the edit has them, its point doesn't.
    const isAsThen = this.isUntouched && live.props._nsig === then?.props._nsig
    const entry: AgreedEntry | undefined =
      this.isMerged && !isAsThen && file.word !== undefined
        ? { notMine: file.word }
        : this.sources.ledger.entry(docId, file)
    const said = wordOn(then, file)
    const atPoint = this.doc.get(docId)?.props ?? {}
    const session = this.sources.ctx.client.doc.get(docId)?.props
    const agreed = entry?.props ?? slotValues(file, atPoint)
    const against = completedFile(file, agreed, [atPoint, session])
    const { key, lacks, later } = entry ?? {}
    const word = isAsThen && said !== undefined ? said : file.word
    const isKnown = [entry?.word, entry?.notMine, entry?.preview].includes(said)
    const isOlder = said !== undefined && !isKnown
    const earlier = this.former && slotValues(file, this.former.get(docId)?.props ?? {})
    const before = { earlier, against, key, lacks, later, atPoint, liveAtPoint: then, isOlder }
    return { file, live, docId, ...before, runsOn: this.runsOn, entry, said, word }
  }

  /** The relay had not confirmed what the person did there. */
  isUnconfirmed(docId: string, { keys }: FileSlot): boolean {
    return this.pending.has(slotKey(docId, keys[0]))
  }

  /**
   * Audio that the session never had may be hours of recordings, which Live still holds open: it is shared
   * after the merge like any other. Unless its track was deleted: the conflict's record then has to name the
   * file.
   */
  isSharedLater(docId: string, live: LiveNode, { kind }: FileSlot): boolean {
    const { client, ids } = this.sources.ctx
    if (kind !== 'sample') return false
    const known = client.confirmedDoc.get(docId)
    if (this.doc.has(docId)) return known?.type === 'clip' && !isFileRef(known.props.file)
    const parent = ids.toDoc(live.parent) ?? ''
    return client.confirmedDoc.has(parent) || !this.doc.has(parent)
  }

  /** A Looper's word counts recordings in one run of Live, and says nothing of the loop. */
  isDue(docId: string, live: LiveNode, file: FileSlot): boolean {
    return file.kind === 'loop' || this.hasMoved(docId, file) || this.isForced(docId, live, file)
  }

  /** The document at the point says by itself what Live held there. */
  isVouchedFor({ docId, file, atPoint, said }: PointSlot): boolean {
    return said !== undefined && this.sources.records.selfSays(file, docId, atPoint, said)
  }

  /** Live was never given the session's contents of the device, and nobody has put anything in since. */
  isStillEmpty({ live, file, entry, word = '' }: PointSlot): boolean {
    if (file.kind !== 'preset' || entry?.props?.preset !== null) return false
    // A shell that an older Live made in place of what it can't load. Of a rack its shape tells more.
    const isRack = live.props._nsig !== undefined
    return isRack
      ? isEmptyRack(live.props)
      : contentsShape(word) === contentsShape(entry.word ?? '')
  }

  /** The session had deleted it when the point of the save was written, some seconds later. */
  isDeleted({ docId }: PointSlot): boolean {
    return this.isUntouched && this.live.has(docId) && !this.doc.has(docId) && !this.own.has(docId)
  }

  /** Whatever a Looper's word counts, it held nothing and holds nothing. */
  hasNoLoop({ file, said, word }: PointSlot): boolean {
    const isEmpty = (one: string | undefined): boolean => one !== undefined && !loopHeld(one)
    return file.kind === 'loop' && isEmpty(said) && isEmpty(word)
  }

  /** Live holds what it held at the point, or a file of the session's. */
  isUnchanged(seen: PointSlot): boolean {
    const { docId, live, file, entry, said, word } = seen
    const { kind } = file
    if (this.hasNoLoop(seen)) return true
    const isTheirs =
      word !== undefined && word === entry?.notMine && !(kind === 'loop' && this.isRestarted)
    // What the person put over a conflict's version before the point is their work still.
    const isAsAgreed = kind !== 'loop' && word === (entry?.word ?? entry?.preview ?? said)
    const isTold = !this.sources.waits.isUnread(docId, file) && !this.isForced(docId, live, file)
    return (isTheirs || isAsAgreed) && isTold
  }

  /** A collaborator's file was still on its way at the point, and Live never held it. */
  wasOnTheWay(seen: PointSlot): boolean {
    const { entry, against, file } = seen
    const isNamed = isFileRef(against[file.keys[0]])
    return entry?.notMine !== undefined && !entry.props && isNamed && !this.isVouchedFor(seen)
  }

  private hasMoved(docId: string, file: FileSlot): boolean {
    const { ledger, waits } = this.sources
    const agreed = ledger.entry(docId, file)?.word ?? wordOn(this.live.get(docId), file)
    return file.word !== agreed || waits.isUnread(docId, file)
  }

  /** A rack's word says nothing across a restart. Where another of its files moved, that explains it. */
  private isForced(docId: string, live: LiveNode, { kind }: FileSlot): boolean {
    if (kind !== 'preset' || !this.isRestarted) return false
    return !filesOf(live).some((other) => other.kind !== 'preset' && this.hasMoved(docId, other))
  }
}

export const isBareHash = (value: Json): boolean => hashOf(value) !== undefined && !isFileRef(value)
