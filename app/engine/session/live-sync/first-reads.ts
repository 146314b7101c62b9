// The person was at work on a device when Live first reported it, so nothing says whether a value that
// differs from the session's is theirs. Such values are merged without a base, which asks them.
import type { Props } from '@vantoro/core'
import { KeyedTimers, sameValue } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { docProps } from '../../live/index.ts'
import type { Returning } from '../../return/index.ts'

const FIRST_MINE_TRIES = 120
const RETRY_MS = 250

export class FirstReads {
  private readonly ctx: SyncContext
  private readonly returning: Returning
  private readonly replan: (docId: string) => void
  private readonly retries: KeyedTimers<Props>

  constructor(ctx: SyncContext, returning: Returning, replan: (docId: string) => void) {
    this.ctx = ctx
    this.returning = returning
    this.replan = replan
    this.retries = new KeyedTimers(ctx.clock)
  }

  mergeAsMine(docId: string, touched: Props, tries = 1): void {
    const { client, shadow, ids, log } = this.ctx
    if (client.role === 'viewer') return
    if (!this.returning.ready) {
      if (tries < FIRST_MINE_TRIES)
        this.retries.set(touched, RETRY_MS, () => this.mergeAsMine(docId, touched, tries + 1))
      return
    }
    const [node, live] = [client.doc.get(docId), shadow.get(ids.toLive(docId))]
    if (!node || !live) return
    const mine = Object.entries(
      docProps(ids, node.type, live.props, true, { log, liveId: live.id }),
    ).filter(
      ([key, value]) =>
        key in touched && node.props[key] !== undefined && !sameValue(value, node.props[key], key),
    )
    if (mine.length === 0) return
    this.returning.mergeRead(docId, Object.fromEntries(mine))
    log.info(
      "a device's first read here came with its person's hands at work: merged as theirs, with no base",
      {
        node: docId,
        keys: mine.map(([key]) => key),
      },
    )
    this.replan(docId)
  }

  stop(): void {
    this.retries.clear()
  }
}
