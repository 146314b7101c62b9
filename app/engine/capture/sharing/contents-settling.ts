// A device's digest also changes without the person: Live settles after a load or after it took the
// session's Set, and Max patches inside take their knobs and write their data. These checks recognise
// those cases.
import { keepLatest } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import {
  CONTENTS,
  contentsBlobs,
  contentsShape,
  contentsShapeLoaded,
  contentsWithoutBlobs,
  textProp,
} from '../../context/index.ts'
import type { PresetRecords } from '../../context/index.ts'
import { isRackClass } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { FIRST_READ_LATEST_MS } from '../judging/first-reads.ts'
import { isNestedMaxKnobKey } from '../judging/key-families.ts'
import type { Trackers } from '../judging/rules.ts'
import type { CaptureScope } from '../scope.ts'
import { rackSig } from './share-keys.ts'

const CAME_LATELY_MS = 60_000
const TAKE_SETTLE_MS = 600_000
/** Data that moves so soon after a touch of Live's window may be the person's drawing. */
const DRAWN_MS = 2000
const RACK_SIGS_KEPT = 8

export interface SettlingOptions {
  /** For so long a device that was loaded or added here counts as come lately. */
  cameLatelyMs?: number | undefined
  /** For so long a Set that was opened for the session may settle. */
  takeSettleMs?: number | undefined
  /** The run began in a Set that the app had just opened for the session. */
  takes?: (() => boolean) | undefined
}

/** A digest that differs from the known one. */
export interface DigestChange {
  live: LiveNode
  node: DocNode
  known: string
  digest: string
}

interface Device {
  addedAt?: number
  /** The last digest that was taken for the person's change. */
  judged?: { digest: string; at: number }
  /** The load for which a move of data was taken for a drawing. */
  drawn?: string
  /** By digest: the rack's layout at that time. */
  rackSigs: Map<string, string>
}

const alike = (form: (digest: string) => string, { known, digest }: DigestChange): boolean =>
  form(known) === form(digest)
const withoutMaxMarks = (digest: string): string => digest.replace(/~m\d+/g, '')

export class ContentsSettling {
  private readonly scope: CaptureScope
  private readonly records: PresetRecords
  private readonly deps: Pick<Trackers, 'person' | 'reads'>
  private readonly options: SettlingOptions
  private readonly devices = new Map<string, Device>()
  private pairedAt: number | undefined

  constructor(
    scope: CaptureScope,
    deps: Pick<Trackers, 'person' | 'reads'>,
    options: SettlingOptions,
  ) {
    this.scope = scope
    this.records = scope.managers.presets.records
    this.deps = deps
    this.options = options
  }

  notePaired(): void {
    this.pairedAt = this.scope.now()
  }

  noteAdded(docId: string): void {
    this.device(docId).addedAt = this.scope.now()
  }

  noteJudged(docId: string, digest: string): void {
    this.device(docId).judged = { digest, at: this.scope.now() }
  }

  noteRackSig(live: LiveNode, docId: string): void {
    const digest = textProp(live, CONTENTS)
    if (digest === undefined) return
    keepLatest(this.device(docId).rackSigs, digest, rackSig(live), RACK_SIGS_KEPT)
  }

  /** Whether Live has told of other contents since it first told what is inside. */
  hasChanged(docId: string): boolean {
    return new Set(this.device(docId).rackSigs.keys().map(contentsShapeLoaded)).size > 1
  }

  forget(docId: string): void {
    this.devices.delete(docId)
  }

  /** Whether the Set that was opened for the session may still be settling. */
  takeSettling(): boolean {
    const { takes, takeSettleMs = TAKE_SETTLE_MS } = this.options
    if (!takes?.()) return false
    const pairedAgo = this.scope.since(this.pairedAt)
    if (pairedAgo < FIRST_READ_LATEST_MS) return true
    const builtAgo = this.scope.ctx.builtAgo()
    const youngest = Math.min(pairedAgo, builtAgo === null ? 0 : (builtAgo ?? Infinity))
    return youngest < takeSettleMs && this.deps.person.isAway()
  }

  /** Whether a first digest is of what the app loaded. Into a rack, whoever is at work may have put more. */
  firstAfterLoad({ id, props }: DocNode): boolean {
    const mayHoldMore = isRackClass(props.className) && !this.deps.person.isAway()
    return this.records.loadSettling(id) && !mayHoldMore
  }

  /** Whether the person has just worked on the device, which no load of before may still be changing. */
  isByHand(docId: string): boolean {
    return this.deps.person.justWorkedOn(docId) && !this.records.loadSettling(docId)
  }

  /** Whether the change is Live's own. Asked when the digest is reported. */
  isLivesOwn(change: DigestChange): boolean {
    if (this.settledAfterLoad(change)) return true
    const { node, known, digest } = change
    const why = this.patchesTookKnobs(change)
      ? "a Max device inside a rack loaded a moment ago took the knobs it is mapped to: the rack isn't shared again"
      : this.blobsMovedAlone(change) &&
        "a Max device inside a rack wrote its own data by itself: the rack isn't shared again"
    if (why) this.scope.ctx.log.info(why, { node: node.id, was: known, digest })
    return why !== false || this.settledAfterTake(change)
  }

  /** Asked again once the digest has stood for a while. */
  turnedOutLivesOwn(change: DigestChange): boolean {
    return this.settledAfterLoad(change) || this.blobsMovedAlone(change)
  }

  private settledAfterLoad(change: DigestChange): boolean {
    const { id } = change.node
    if (this.records.loadSettling(id) && alike(contentsShape, change)) return true
    return (
      alike(contentsShapeLoaded, change) &&
      this.scope.fromSession(id) &&
      (alike(contentsBlobs, change) || this.cameLately(id)) &&
      this.deps.person.isAway()
    )
  }

  private settledAfterTake(change: DigestChange): boolean {
    if (!this.takeSettling()) return false
    if (alike(contentsShape, change)) return true
    const sameDevices = alike(contentsShapeLoaded, change) || !this.madeOfOther(change)
    return sameDevices && this.deps.person.isAway()
  }

  private patchesTookKnobs(change: DigestChange): boolean {
    const { live, node } = change
    const { reads } = this.deps
    if (!alike(withoutMaxMarks, change)) return false
    const isFresh =
      this.loadedOrAddedLately(node.id) || reads.loadedLately(node.id) || reads.madeByBuild(node.id)
    const holdsMax =
      live.props._nmax === true ||
      [live, node].some(({ props }) => Object.keys(props).some(isNestedMaxKnobKey))
    return isFresh && holdsMax
  }

  private blobsMovedAlone(change: DigestChange): boolean {
    const { records, deps, scope } = this
    const { id } = change.node
    const device = this.device(id)
    if (alike(contentsBlobs, change)) return false
    const { judged } = device
    if (judged?.digest === change.digest && (records.loadedAtOf(id) ?? 0) <= judged.at) return false
    const onlyBlobs = alike(contentsWithoutBlobs, change)
    if (onlyBlobs && deps.reads.madeByBuild(id)) return true
    if (!this.cameLately(id)) return false
    const wasLoaded = this.lately(records.loadedAtOf(id))
    const load = records.loadedOf(id) ?? ''
    if (wasLoaded && device.drawn === load) return false
    if (onlyBlobs && deps.person.isAway()) return true
    const isFirstData = contentsBlobs(change.known) === '' && alike(contentsShapeLoaded, change)
    if (!wasLoaded || !isFirstData) return false
    if ((scope.ctx.personAgo() ?? Infinity) > DRAWN_MS || device.drawn !== undefined) return true
    device.drawn = load
    scope.ctx.log.info(
      "a Max device inside a rack loaded a moment ago moved its data with a hand on Live's window: taken for a drawing, this once",
      { node: id },
    )
    return false
  }

  /** Whether the rack holds other devices than it did with the known digest. */
  private madeOfOther({ live, node, known }: DigestChange): boolean {
    const was = this.device(node.id).rackSigs.get(known)
    return was !== undefined && was !== rackSig(live) && !this.records.loadSettling(node.id)
  }

  private cameLately(docId: string): boolean {
    return this.loadedOrAddedLately(docId) || this.takeSettling()
  }

  private loadedOrAddedLately(docId: string): boolean {
    return this.lately(this.records.loadedAtOf(docId)) || this.lately(this.device(docId).addedAt)
  }

  private lately(time: number | undefined): boolean {
    return this.scope.since(time) < (this.options.cameLatelyMs ?? CAME_LATELY_MS)
  }

  private device(docId: string): Device {
    let device = this.devices.get(docId)
    if (!device) this.devices.set(docId, (device = { rackSigs: new Map() }))
    return device
  }
}
