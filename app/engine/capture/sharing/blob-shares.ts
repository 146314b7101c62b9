// Shares the data that a Max for Live device keeps in its BlobSlot. A patch writes that data by itself
// too: while it loads, after it routed itself, and when it takes back what the app gave it.
import { isFileRef } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import {
  EMPTY_BLOB_SIG,
  KeyedTimers,
  blobStanding,
  fileHash,
  isEmptiedBlob,
  sessionHasBlob,
  textProp,
} from '../../context/index.ts'
import type { BlobManager, FailedShare, PreparedBlob, Wanted } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { Trackers } from '../judging/rules.ts'
import type { CaptureScope } from '../scope.ts'
import { changeLostNotice } from './device-notices.ts'
import { ShareFlow } from './share-flow.ts'
import type { FlowDescription, Target } from './share-flow.ts'
import { UNSURE } from './share-keys.ts'

/** For so long after its first word, an empty slot may be a patch that hasn't loaded. */
const PATCH_LOAD_MS = 30_000
/** A loading patch that changes more values than this has put data of its own in place. */
const PATCH_OWN_VALUES = 4
/** When the session's blob is given again after that, in first-read windows. */
const BLOB_GIVE_AT = [0.3, 1]
const EMPTIED_SETTLE_MS = 2500

const SAYS_NOTHING_YET =
  "a Max device's patch is loading (its slot says nothing for now): not shared"
const WROTE_AFTER_ROUTING = "a Max device's patch wrote its blob after it routed itself: not shared"
const WROTE_WHILE_LOADING = "a Max device's patch wrote its blob while it loaded: not shared"
const WROTE_OWN_DATA =
  "a Max device's patch wrote data of its own over the session's blob while it loaded: not shared"

type Deps = Pick<Trackers, 'person' | 'reads' | 'patches'>

const wordOf = (live: LiveNode): string | undefined => textProp(live, '_blobsig')

export class BlobShares implements FlowDescription<string, PreparedBlob> {
  readonly kind = 'blob'
  readonly failureLog = "a Max device's BlobSlot could not be shared"
  readonly flow: ShareFlow<string, PreparedBlob>
  private readonly scope: CaptureScope
  private readonly blobs: BlobManager
  private readonly deps: Deps
  private readonly firstSeenAt = new Map<string, number>()
  /** The session's files of slots that went empty under the person's hand while the patch may load. */
  private readonly cleared = new Map<string, string>()
  private readonly given = new Map<string, { times: number; at: number }>()
  private readonly gives: KeyedTimers
  /** Words that came while the person was at work. They may be judged much later, after an export. */
  private readonly attended = new Map<string, string>()

  constructor(scope: CaptureScope, deps: Deps) {
    this.scope = scope
    this.blobs = scope.managers.blobs
    this.deps = deps
    this.gives = new KeyedTimers(scope.ctx.clock)
    this.flow = new ShareFlow(scope, this)
  }

  /** The known word once more means a change taken back, for which a collaborator's data may have waited. */
  reported(live: LiveNode): void {
    const { scope, blobs } = this
    const [word, node] = [wordOf(live), scope.nodeOf(live)]
    if (node && word !== EMPTY_BLOB_SIG) this.cleared.delete(node.id)
    // Live's answer to a command had this word already, but doesn't say whose it is: its first read does.
    if (node && this.isDrawn(node.id) && word !== node.props.blobSig)
      blobs.noteKnown(node.id, UNSURE)
    if (!node || word !== blobs.knownOf(node.id)) return this.changed(live)
    if (blobStanding(blobs, node, live).behind) scope.giveBack(node.id)
  }

  changed(live: LiveNode): void {
    const { scope, blobs } = this
    const [word, node] = [wordOf(live), scope.nodeOf(live)]
    if (word === undefined || !node || scope.viewer || !blobs.wants(live)) return
    if (word === blobs.knownOf(node.id)) return
    if (this.isDrawn(node.id) || this.deps.person.mayChangeInBuild(node.id))
      this.attended.set(node.id, word)
    if (this.isNobodysEdit(node, word)) return
    // A change during an export is picked up at its end.
    const target = this.flow.inFlight({ live }) ? undefined : this.flow.due({ live })
    if (!target) return
    if (word === EMPTY_BLOB_SIG) this.settleEmptied(target)
    else if (!this.flow.mergedInstead(target)) this.flow.start(target, word)
  }

  /** As Live says in its first read of the device. */
  private isDrawn(docId: string): boolean {
    return this.deps.person.hasTouched(docId, (key) => key === '_blobsig')
  }

  /** Whether the data is the session's, or its patch wrote it by itself. The word is then known. */
  private isNobodysEdit({ id, props }: DocNode, word: string): boolean {
    const { scope, blobs, deps } = this
    const file = fileHash(props.blob)
    const own = blobs.takeOwnForm(id, word)
    if (own !== undefined && props.blobSig !== word) {
      blobs.noteApplied(id, own, word)
      this.giveBack(id, "a Max device's patch wrote the session's blob back in its own form")
      return true
    }
    const isSessions = sessionHasBlob(props)
    if (blobs.knownOf(id) === undefined && (isSessions || scope.fromSession(id))) {
      if (isSessions) this.firstSeenAt.set(id, scope.now())
      const isDrawn = this.isDrawn(id)
      blobs.noteKnown(id, isDrawn ? UNSURE : word)
      if (!isDrawn && isSessions) scope.giveBack(id)
      if (!isDrawn) return true
    }
    if (word === EMPTY_BLOB_SIG && file && this.loadsFor(id) > 0) {
      if (deps.person.holds(id)) this.cleared.set(id, file)
      if (!this.cleared.has(id)) {
        this.restore(id, word, SAYS_NOTHING_YET)
        return true
      }
    }
    if (props.blobSig === word) {
      blobs.noteKnown(id, word)
      if (file) blobs.noteApplied(id, file, word)
      else if (isEmptiedBlob(props)) blobs.noteEmptied(id)
      return true
    }
    if (this.patchLoading(id, word)) {
      // With the session's blob in it, only the data can say what the patch did to that.
      if (file && blobs.appliedOf(id)) return false
      this.skip(id, word, WROTE_WHILE_LOADING)
      scope.giveBack(id)
      return true
    }
    const isRouting = deps.patches.routedLately(id) && this.unattended(id, word)
    if (isRouting) this.skip(id, word, WROTE_AFTER_ROUTING)
    return isRouting
  }

  /** Only the empty word settles: a patch may empty its slot just to fill it anew. */
  settled({ live, node }: Target): void {
    const { blobs, deps } = this
    const { id, props } = node
    if (wordOf(live) !== EMPTY_BLOB_SIG || blobs.knownOf(id) === EMPTY_BLOB_SIG) return
    const cleared = this.cleared.get(id)
    this.cleared.delete(id)
    const isPatchs = cleared
      ? cleared !== fileHash(props.blob)
      : deps.person.isAway() || deps.reads.madeByBuild(id)
    if (isFileRef(props.blob) && isPatchs) {
      return this.restore(
        id,
        EMPTY_BLOB_SIG,
        "a Max device's slot says nothing and nobody is at work in Live: its patch's doing, not shared",
      )
    }
    this.shareEmptied(node)
  }

  reshare(target: Target, entry?: FailedShare): boolean {
    const word = wordOf(target.live)
    if (word === undefined || !this.blobs.wants(target.live)) return false
    if (word !== EMPTY_BLOB_SIG) this.flow.start(target, word, entry)
    else if (!entry) this.settleEmptied(target)
    else if (this.loadsFor(target.node.id) > 0) return false
    else {
      this.shareEmptied(target.node)
      this.scope.ctx.folder.reshareEnded(entry)
    }
    return true
  }

  /** A patch may empty its slot too. */
  isChange({ live, node }: Target): boolean {
    const word = wordOf(live)
    return word !== EMPTY_BLOB_SIG || this.attended.get(node.id) === word
  }

  prepare({ live, node }: Target, word: string, wanted: Wanted): Promise<PreparedBlob> {
    const { id, props } = node
    const session = isFileRef(props.blob) ? props.blob : null
    const loading = (): boolean =>
      session !== null && this.blobs.appliedOf(id) === session.sha256 && this.patchLoading(id, word)
    return this.blobs.prepare(live, wanted, session, id, loading)
  }

  shared({ live, node: { id, props } }: Target, _: string, prepared: PreparedBlob): void {
    const { scope, blobs } = this
    if ('same' in prepared) {
      blobs.noteApplied(id, prepared.same, prepared.sig)
      this.giveBack(id, "a Max device's blob is the session's, as its patch writes it: not shared")
    } else if ('load' in prepared) this.loadWrote(id, prepared.load, prepared.sig)
    else {
      const { ref, sig, blobSig } = prepared
      if (fileHash(props.blob) !== ref.sha256) {
        scope.setFile(id, { blob: ref, blobSig }, !sessionHasBlob(props))
        scope.ctx.log.info("shared a Max device's BlobSlot", { node: id, bytes: ref.size })
      }
      blobs.noteApplied(id, ref.sha256, sig)
    }
    this.changed(live)
  }

  /** What a patch writes by itself is nothing that the person misses. */
  describeFailure({ node: { id } }: Target, why: string, word: string) {
    return {
      problem: this.attended.get(id) === word ? changeLostNotice(this.scope, id, why) : null,
    }
  }

  failed({ live, node }: Target, word: string): void {
    this.blobs.noteKnown(node.id, word)
    this.changed(live)
  }

  cancelled({ live }: Target): void {
    this.changed(live)
  }

  forget(docId: string): void {
    this.gives.cancel(docId)
    this.given.delete(docId)
    this.firstSeenAt.delete(docId)
    this.cleared.delete(docId)
    this.attended.delete(docId)
  }

  stop(): void {
    this.gives.clear()
  }

  private shareEmptied({ id, props }: DocNode): void {
    const emptied = this.blobs.noteEmptied(id)
    if (isEmptiedBlob(props)) return
    // A new device's slot that never held anything is nobody's edit.
    this.scope.set(id, emptied, props.blob === undefined ? 'sync' : 'edit')
    this.scope.ctx.log.info("shared that a Max device's BlobSlot was emptied", { node: id })
  }

  /** What the person emptied stays so; a patch that was loading has its data by then. */
  private settleEmptied(target: Target): void {
    const ms = Math.max(EMPTIED_SETTLE_MS, this.loadsFor(target.node.id))
    if (!this.flow.settling(target)) this.flow.settle(target, ms)
  }

  /** How much longer the patch may take to load. */
  private loadsFor(docId: string): number {
    return PATCH_LOAD_MS - this.scope.since(this.firstSeenAt.get(docId))
  }

  private unattended(docId: string, word: string): boolean {
    return this.attended.get(docId) !== word && this.deps.person.nobodyAtWork()
  }

  /** The patch is loading, or takes in the blob that it was given again. */
  private patchLoading(docId: string, word: string): boolean {
    const { reads, patches } = this.deps
    if (reads.madeByBuild(docId) && this.attended.get(docId) !== word) return true
    const givenLately = this.scope.since(this.given.get(docId)?.at) <= patches.loadMs
    return (patches.patchLoading(docId) || givenLately) && this.unattended(docId, word)
  }

  /** A loading patch wrote over the session's blob; `apart` values differ. */
  private loadWrote(docId: string, apart: number | null, word: string): void {
    // During the build a drawing looks the same, and must not stay in this Live alone.
    const isOwnData = (apart ?? 0) > PATCH_OWN_VALUES || this.attended.get(docId) === word
    if (isOwnData && this.giveAgainSoon(docId)) {
      return this.skip(docId, word, `${WROTE_OWN_DATA}, the session's is given again`, apart)
    }
    this.skip(docId, word, isOwnData ? WROTE_OWN_DATA : WROTE_WHILE_LOADING, apart)
    this.scope.giveBack(docId)
  }

  /** The slot is empty, and that isn't shared. A plan alone leaves it so if the blob counts as applied. */
  private restore(docId: string, word: string, why: string): void {
    this.skip(docId, word, why)
    this.scope.giveBack(docId)
    if (!this.blobs.appliedOf(docId)) return
    // Only a patch is ever given up on, not a person who clears the slot once more.
    if (this.attended.get(docId) === word) this.given.delete(docId)
    this.giveAgainSoon(docId)
  }

  /** False when a give is pending, or the patch has had its share of them. */
  private giveAgainSoon(docId: string): boolean {
    const { scope } = this
    const times = this.given.get(docId)?.times ?? 0
    const part = BLOB_GIVE_AT[times]
    if (part === undefined || this.gives.has(docId)) return false
    this.gives.set(docId, part * this.deps.reads.firstReadMs, () => {
      const [live, node] = [scope.liveOf(docId), scope.doc.get(docId)]
      if (!live || wordOf(live) === node?.props.blobSig) return
      this.given.set(docId, { times: times + 1, at: scope.now() })
      this.blobs.giveAgain(docId)
      scope.giveBack(docId)
    })
    return true
  }

  private skip(docId: string, word: string, why: string, apart?: number | null): void {
    this.blobs.noteKnown(docId, word)
    this.scope.ctx.log.info(why, { node: docId, word, apart })
  }

  private giveBack(docId: string, why: string): void {
    this.scope.ctx.log.info(why, { node: docId })
    this.scope.giveBack(docId)
  }
}
