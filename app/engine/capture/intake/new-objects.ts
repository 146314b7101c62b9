// An object of Live that the document lacks: created, paired with a node that waits, or left alone.
import {
  KeyedTimers,
  PLUGIN_ID_HOLD_MS,
  copiedFile,
  pluginIdOf,
  textProp,
} from '../../context/index.ts'
import type { InStep } from '../../context/index.ts'
import { externalKind, isUnmappedTarget } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { fileToShare } from '../../storage/index.ts'
import type { CaptureScope } from '../scope.ts'
import { healReturnNames } from '../sharing/device-notices.ts'
import type { Shares } from '../sharing/shares.ts'
import type { Creates } from './creates.ts'
import type { LaunchedCopies } from './launched-copies.ts'
import { pairGroove, pairWithWaiting } from './pairing.ts'

export class NewObjects {
  private readonly scope: CaptureScope
  private readonly creates: Creates
  private readonly shares: Shares
  private readonly launched: LaunchedCopies
  private readonly idHolds: KeyedTimers
  /** The person's steps that brought the held plug-ins. */
  private readonly steps = new Map<string, InStep>()
  /** Plug-ins whose id never came: they aren't held again. */
  private readonly heldInVain = new Set<string>()

  constructor(scope: CaptureScope, creates: Creates, shares: Shares, launched: LaunchedCopies) {
    this.launched = launched
    this.scope = scope
    this.creates = creates
    this.shares = shares
    this.idHolds = new KeyedTimers(scope.ctx.clock)
  }

  share(live: LiveNode): void {
    const { scope, shares } = this
    const { presets, grooves } = scope.managers
    const docId = scope.docIdOf(live)
    if (live.type === 'song' || live.type === 'master') return
    if (scope.reconcile.deletedBySession(docId) || !scope.hasParentOf(live)) return
    if (this.launched.makesWay(live)) return
    if (live.type === 'device' && pairWithWaiting(scope, live)) {
      this.creates.shareWaitingEnvelopes(live.id)
      return shares.wordsChanged(live)
    }
    const hasGrooveFile = grooves?.wants(live) === true
    if (live.type === 'groove' && !hasGrooveFile && pairGroove(scope, live)) return
    if (scope.ctx.unpaired.has(live.id)) {
      // It was in the Set before the session's version took its place, and Live's Undo may have brought it back.
      scope.reconcile.dirty(docId, live)
      return scope.reconcile.soon()
    }
    if (hasGrooveFile) return shares.grooves?.shareNew(live)
    if (presets.wants(live)) return shares.deviceAdded(live)
    if (this.envelopeWaits(live) || this.heldForPluginId(live)) return
    const file = copiedFile(scope.ctx, live, scope.doc)
    const create = (): boolean => this.creates.submit(live, undefined, file && { file })
    const inStep = this.steps.get(live.id)
    this.steps.delete(live.id)
    if (!(inStep ? inStep(create) : create())) return

    const path = fileToShare(live)
    if (path) scope.managers.samples.share(docId, path)
    if (live.type !== 'device') return
    shares.wordsChanged(live)
    healReturnNames(scope, live)
  }

  /** Until then the object must not be taken for one that the session doesn't want. */
  awaitsCreate(object: LiveNode): boolean {
    const { contents, grooves } = this.shares
    const live = this.creates.deviceOf(object) ?? object
    const flow = live.type === 'groove' ? grooves?.flow : contents.flow
    const waits = this.idHolds.has(live.id) || flow?.inFlight({ live }) === true
    return waits && !this.scope.nodeOf(live)
  }

  /** A plug-in waits for its id. */
  get isHolding(): boolean {
    return this.idHolds.keys().length > 0
  }

  stop(): void {
    this.idHolds.clear()
    this.steps.clear()
  }

  private envelopeWaits(live: LiveNode): boolean {
    if (live.type !== 'envelope') return false
    const target = this.scope.ctx.ids.target(textProp(live, 'target') ?? '', 'toDoc')
    if (isUnmappedTarget(target)) return true
    return this.creates.holdEnvelope(live, (device) => !this.scope.nodeOf(device))
  }

  /** Live says a plug-in's id a moment after the plug-in, and peers need it to load the right one. */
  private heldForPluginId(live: LiveNode): boolean {
    const { scope } = this
    const { id } = live
    if (live.type !== 'device' || !externalKind(live.props.className)) return false
    if (pluginIdOf(live) || this.heldInVain.has(id) || !scope.managers.plugins.available) {
      this.idHolds.cancel(id)
      return false
    }
    if (this.idHolds.has(id)) return true
    this.steps.set(id, scope.ctx.stepNow())
    this.idHolds.set(id, PLUGIN_ID_HOLD_MS, () => {
      this.heldInVain.add(id)
      const still = scope.ctx.shadow.get(id)
      if (still && scope.mayShare && !scope.nodeOf(still)) this.share(still)
    })
    return true
  }
}
