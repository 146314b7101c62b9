// Shares what a Looper has recorded.
import {
  EMPTY_LOOP_SIG,
  fileHash,
  isEmptiedLoop,
  loopEdits,
  loopHeld,
  sessionHasLoop,
  textProp,
} from '../../context/index.ts'
import type { FailedShare, LoopManager, PreparedLoop, Wanted } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { changeLostNotice } from './device-notices.ts'
import { ShareFlow } from './share-flow.ts'
import type { FlowDescription, Target } from './share-flow.ts'

/**
 * Counted from the first change: with changes at 0, 100 and 140 ms, the share falls due at 150 ms
 * and takes the word of that moment.
 */
const LOOP_SETTLE_MS = 150

const wordOf = (live: LiveNode): string | undefined => textProp(live, '_loop')

export class LoopShares implements FlowDescription<string, PreparedLoop> {
  readonly kind = 'loop'
  readonly failureLog = "a Looper's loop could not be shared"
  readonly flow: ShareFlow<string, PreparedLoop>
  private readonly scope: CaptureScope
  private readonly loops: LoopManager

  constructor(scope: CaptureScope, loops: LoopManager) {
    this.scope = scope
    this.loops = loops
    this.flow = new ShareFlow(scope, this)
  }

  /**
   * Ends at once when Live's word is the known one, which is what stops the calls from shared,
   * failed and cancelled from going round forever. A word that differs but has the same loopEdits
   * is only noted, not shared.
   */
  changed(live: LiveNode): void {
    const { scope, loops, flow } = this
    const [word, node] = [wordOf(live), scope.nodeOf(live)]
    if (word === undefined || !node || scope.viewer || !loops.wants(live)) return
    const known = loops.knownOf(node.id)
    if (word === known) return
    // The first word becomes known before it is shared. So a first recording goes on to settle
    // although its word equals the known one, and settled must not compare the two.
    if (known === undefined) {
      loops.noteKnown(node.id, word)
      if (sessionHasLoop(node.props)) return scope.giveBack(node.id)
      // One that was made from the session came empty: what it holds was recorded before its first report.
      if (!loopHeld(word)) return
    } else if (loopEdits(word) === loopEdits(known)) return loops.noteTheirs(node.id, word)
    // The first timer stands: an overdub that goes on must not put the share off.
    if (!flow.settling({ live })) flow.settle({ live }, LOOP_SETTLE_MS)
  }

  /**
   * Reads the word afresh. Giving up while a share is in flight loses nothing, since shared and
   * failed look at the Looper again.
   */
  settled(target: Target): void {
    const word = this.shareable(target)
    if (word === undefined || this.flow.inFlight(target) || this.flow.mergedInstead(target)) return
    this.flow.start(target, word)
  }

  /** A share fell due while Live wasn't paired. Its word may be known already, as a first one is. */
  shareWaiting(): void {
    // By way of changed, a word that is already known would end there unshared.
    for (const live of this.flow.takeWaiting()) this.flow.settle({ live }, 0)
  }

  reshare(target: Target, entry?: FailedShare): boolean {
    const word = this.shareable(target)
    if (word !== undefined) this.flow.start(target, word, entry)
    return word !== undefined
  }

  prepare({ live }: Target, _: string, wanted: Wanted): Promise<PreparedLoop> {
    return this.loops.prepare(live, wanted)
  }

  shared({ live, node: { id, props } }: Target, word: string, prepared: PreparedLoop): void {
    const { scope, loops } = this
    if ('empty' in prepared) {
      const emptied = loops.noteEmptied(id, word)
      if (!isEmptiedLoop(props)) {
        scope.set(id, emptied)
        scope.ctx.log.info('shared that a Looper holds nothing', { node: id })
      }
    } else {
      const { ref, sig } = prepared
      if (fileHash(props.loop) !== ref.sha256) {
        // Has to be read before noteApplied below replaces it.
        const known = loops.knownOf(id)
        // Taking back the first recording empties the Looper again.
        if (!sessionHasLoop(props) && known !== undefined && !loopHeld(known))
          scope.ctx.submit({ op: 'set', id, props: { loopSig: EMPTY_LOOP_SIG } }, 'sync')
        scope.setFile(id, { loop: ref, loopSig: sig }, true)
        scope.ctx.log.info("shared a Looper's loop", { node: id, bytes: ref.size })
      }
      // Notes the word that the share started with, also when the session had the file already.
      // What was recorded meanwhile still differs from it, and the call below finds that.
      loops.noteApplied(id, ref.sha256, word)
    }
    this.changed(live)
  }

  describeFailure({ node }: Target, why: string) {
    return { problem: changeLostNotice(this.scope, node.id, why) }
  }

  /**
   * Without noting the word, changed would settle the same failed loop again every 150 ms. Now
   * only a newer edit starts another share.
   */
  failed({ live, node }: Target, word: string): void {
    this.loops.noteKnown(node.id, word)
    this.changed(live)
  }

  /**
   * Nothing is noted here, so an edit that isn't known yet settles again.
   */
  cancelled({ live }: Target): void {
    this.changed(live)
  }

  private shareable({ live }: Target): string | undefined {
    return this.loops.available && this.loops.wants(live) ? wordOf(live) : undefined
  }
}
