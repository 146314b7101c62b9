// Two peers can each put an instrument on one track at the same time, or a locator at one beat, where Live
// holds only one. The later one stays, and the earlier one is taken out of the session.
import { nodePath } from '@vantoro/core'
import type { Doc, DocNode, DocOp, SyncChange } from '@vantoro/core'
import { instrumentLosers, isInstrument, locatorLosers } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import { Placements } from './placements.ts'
import type { ClashTiming } from './placements.ts'

const SINGLE_SETTLE_MS = 1500
const SINGLE_FALLBACK_MS = 15_000

type Context = Pick<SyncContext, 'client' | 'clock' | 'log' | 'shadow' | 'ids' | 'problem'>

interface Options extends ClashTiming {
  host: boolean
  submit(ops: DocOp[]): void
}

const isSingle = (node: DocNode | undefined): boolean =>
  node?.type === 'locator' || isInstrument(node)

export class SingleClashes {
  private readonly ctx: Context
  private readonly options: Options
  private readonly placements: Placements
  /** What was created here, or moved here last. */
  private readonly mine = new Set<string>()

  constructor(ctx: Context, options: Options) {
    this.ctx = ctx
    this.options = options
    this.placements = new Placements(ctx, {
      what: 'instruments and locators',
      host: options.host,
      settleMs: options.settleMs ?? SINGLE_SETTLE_MS,
      fallbackMs: options.fallbackMs ?? SINGLE_FALLBACK_MS,
      places: (op) => this.places(op),
      settle: () => this.settle(),
    })
  }

  /** Among those that no batch has placed, the one that the host's Live has stays. */
  readonly order = (id: string): number =>
    this.placements.order(id) ?? (this.options.host && liveOf(this.ctx, id) ? -0.5 : -1)

  onDocChange({ origin, changes }: SyncChange): void {
    let any = false
    for (const change of changes) {
      const node = 'node' in change ? change.node : this.ctx.client.doc.get(change.id)
      if (!node || !isSingle(node) || change.kind === 'splice') continue
      if (change.kind === 'set' && !(node.type === 'locator' && change.key === 'time')) continue
      any = true
      if (change.kind === 'delete') {
        this.placements.forget(node.id)
        this.mine.delete(node.id)
        continue
      }
      this.placements.noteChanged(node.id, origin === 'local')
      if (origin === 'local') this.mine.add(node.id)
      else if (origin === 'remote') this.mine.delete(node.id)
    }
    if (any) this.placements.checkIn()
  }

  /** For clashes that came about while this peer was away. */
  checkSoon(): void {
    this.placements.checkIn()
  }

  stop(): void {
    this.placements.stop()
  }

  private places(op: DocOp): boolean {
    if (op.op === 'create') return op.type === 'device' || op.type === 'locator'
    if (op.op !== 'set') return op.op === 'move'
    return 'time' in op.props && this.ctx.client.doc.get(op.id)?.type === 'locator'
  }

  private settle(): void {
    const { doc } = this.ctx.client
    const ops: DocOp[] = []
    const find = (of: Doc): Set<string> =>
      instrumentLosers(of, this.order).union(locatorLosers(of, this.order))
    for (const id of this.placements.sessionLosers(find)) {
      const { type, parent, props } = doc.get(id)!
      const mine = this.mine.has(id)
      if (!this.placements.isDue(doc.children(parent!, type).filter(isSingle), mine)) continue
      this.ctx.log.info('taken out of the session: a later one has its place', {
        [type]: id,
        name: props.name,
        parent: doc.get(parent!)?.props.name,
        mine,
      })
      ops.push({ op: 'delete', id })
      const what = type === 'locator' ? 'a locator at one place' : 'an instrument on one track'
      const message = `Two people put ${what} at once, where Live holds only one: ${nodePath(doc, id)} made way`
      this.ctx.problem({ nodeId: id, code: 'made_way', message })
    }
    if (ops.length > 0) this.options.submit(ops)
  }
}
