// Values that are judged after a delay: a name that Live derived, a frozen track, a value that Live
// didn't take. Each timer looks at the mirror and the document again, and does nothing when either
// moved on.
import { SONG_ID } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'
import { SEND_SWITCH } from './key-families.ts'

const NAME_HOLD_MS = 800
/** Two Lives that derive different names, as when one lacks a plug-in, would answer each other for ever. */
const NAME_SHARES = 2
const FREEZE_SHARE_MS = 2000
/** Time enough for a return's maker to share its sends. */
const SENDS_HOLD_MS = 5000
const TOOK_ASK_MS = 2000
/** The least time between two new writes of one key that Live doesn't take. */
const TOOK_ASK_AGAIN_MS = 30_000
const ASKS_KEPT = 4096

export class ValueHolds {
  private readonly scope: CaptureScope
  private readonly names: KeyedTimers
  private readonly freezes: KeyedTimers
  private readonly sends: KeyedTimers
  private readonly asks: KeyedTimers
  private readonly namesShared = new Map<string, { name: string; times: number }>()
  private readonly notTaken = new Set<string>()
  private readonly askedAt = new Map<string, number>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    this.names = new KeyedTimers(scope.ctx.clock)
    this.freezes = new KeyedTimers(scope.ctx.clock)
    this.sends = new KeyedTimers(scope.ctx.clock)
    this.asks = new KeyedTimers(scope.ctx.clock)
    scope.holdsBack(() =>
      this.freezes.keys().map((id) => ({ op: 'set', id, props: { frozen: true } })),
    )
  }

  /** Live derived `name` from the typed name `own`, as it does when it numbers tracks anew. */
  holdName(docId: string, liveId: string, name: string, own: string): void {
    const { scope } = this
    this.names.set(docId, NAME_HOLD_MS, () => {
      const live = scope.ctx.shadow.get(liveId)?.props
      const node = scope.doc.get(docId)
      if (!scope.ready || !node || live?.nameOwn !== own || live.name !== name) return
      if (node.props.name === name) return
      const last = this.namesShared.get(docId)
      const times = last?.name === name ? last.times + 1 : 1
      this.namesShared.set(docId, { name, times })
      if (times <= NAME_SHARES) scope.set(docId, { name }, 'sync')
    })
  }

  cancelName(docId: string): void {
    this.names.cancel(docId)
  }

  holdFreeze(docId: string): void {
    if (this.freezes.has(docId)) return
    const inStep = this.scope.ctx.stepNow()
    this.freezes.set(docId, FREEZE_SHARE_MS, () => inStep(() => this.shareFreeze(docId)))
  }

  /** Live is going: nobody will thaw them before their time has come. */
  shareFreezes(): void {
    for (const docId of this.freezes.keys()) {
      this.freezes.cancel(docId)
      this.shareFreeze(docId)
    }
  }

  /**
   * Gives the session the sends that it has no value for, and that Lives may therefore hold differently:
   * between two returns that were made at once, or to one that came back. The Live that made the send's
   * return says its value first, then any. So too for whether a track is frozen, which its maker's
   * Live tells a moment after the track, and never if it crashed in between.
   */
  completeTracks(): void {
    const { scope } = this
    const share = (speaksFor: (returnId: string) => boolean, ...others: string[]): void => {
      if (!scope.mayShare) return
      // A build would hold the values back as echoes.
      if (scope.ctx.building()) return this.completeTracks()
      const returns = scope.doc.children(SONG_ID, 'return')
      const keys = returns
        .filter(({ id }) => speaksFor(id))
        .flatMap(({ id }) => [`send:${id}`, SEND_SWITCH + id])
        .concat(others)
      for (const { id, props } of [...scope.doc.children(SONG_ID, 'track'), ...returns]) {
        const lacking = keys.filter((key) => !(key in props))
        const live = lacking.length > 0 ? scope.liveOf(id) : undefined
        const values = Object.entries(live ? scope.docProps(live) : {})
        scope.set(id, Object.fromEntries(values.filter(([key]) => lacking.includes(key))), 'sync')
      }
    }
    this.sends.set('own', SENDS_HOLD_MS, () => share((id) => !scope.fromSession(id)))
    this.sends.set('all', 2 * SENDS_HOLD_MS, () => share(() => true, 'frozen'))
  }

  /** Live made another value of one that was written: it is written again, but not for ever. */
  askTakenSoon(docId: string, key: string): void {
    const { scope } = this
    const ask = `${docId}\n${key}`
    this.notTaken.add(docId)
    if (scope.ctx.building() || scope.since(this.askedAt.get(ask)) < TOOK_ASK_AGAIN_MS) return
    this.askedAt.set(ask, scope.now())
    if (this.askedAt.size > ASKS_KEPT) this.dropOldAsks()
    this.asks.set(ask, TOOK_ASK_MS, () => {
      if (scope.ready && scope.doc.has(docId) && this.notTaken.delete(docId)) scope.giveBack(docId)
    })
  }

  /** After a change of Live's structure, it may take what it didn't before. */
  askNotTakenAgain(): void {
    const { ctx, reconcile } = this.scope
    if (this.notTaken.size === 0 || ctx.building()) return
    for (const docId of this.notTaken) reconcile.dirty(docId)
    this.notTaken.clear()
    reconcile.soon()
  }

  stop(): void {
    this.names.clear()
    this.freezes.clear()
    this.sends.clear()
    this.asks.clear()
    this.notTaken.clear()
  }

  private shareFreeze(docId: string): void {
    const { scope } = this
    const live = scope.liveOf(docId)
    const session = scope.doc.get(docId)?.props
    if (!scope.ready || !session || live?.type !== 'track' || live.props.frozen !== true) return
    if (session.frozen !== true && session.kind === live.props.kind) {
      scope.set(docId, { frozen: true })
    }
  }

  private dropOldAsks(): void {
    for (const [ask, at] of this.askedAt) {
      if (this.scope.since(at) > TOOK_ASK_AGAIN_MS) this.askedAt.delete(ask)
    }
  }
}
