// Two peers can each put an instrument on one track at the same time. The later one stays, and the
// earlier one is taken out of the session.
import type { DocOp, SyncChange } from '@vantoro/core'
import { instrumentLosers, isInstrument } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import { Placements } from './placements.ts'
import type { ClashTiming } from './placements.ts'

export const INSTRUMENT_SETTLE_MS = 1500
export const INSTRUMENT_FALLBACK_MS = 15_000

type Context = Pick<SyncContext, 'client' | 'clock' | 'log' | 'shadow' | 'ids'>

interface Options extends ClashTiming {
  host: boolean
  submit(ops: DocOp[]): void
}

export class InstrumentClashes {
  private readonly ctx: Context
  private readonly options: Options
  private readonly placements: Placements
  /** Instruments that were created or moved here. */
  private readonly mine = new Set<string>()

  constructor(ctx: Context, options: Options) {
    this.ctx = ctx
    this.options = options
    this.placements = new Placements(ctx, {
      what: 'instruments',
      host: options.host,
      settleMs: options.settleMs ?? INSTRUMENT_SETTLE_MS,
      fallbackMs: options.fallbackMs ?? INSTRUMENT_FALLBACK_MS,
      places: (op) => op.op === 'move' || (op.op === 'create' && op.type === 'device'),
      settle: () => this.settle(),
    })
  }

  /** Among instruments that no batch has placed, the one that the host's Live has stays. */
  readonly order = (id: string): number =>
    this.placements.order(id) ?? (this.options.host && liveOf(this.ctx, id) ? -0.5 : -1)

  onDocChange({ origin, changes }: SyncChange): void {
    let any = false
    for (const change of changes) {
      if (change.kind === 'set' || change.kind === 'splice') continue
      const node = change.kind === 'move' ? this.ctx.client.doc.get(change.id) : change.node
      if (!node || !isInstrument(node)) continue
      any = true
      if (change.kind === 'delete') {
        this.placements.forget(node.id)
        this.mine.delete(node.id)
        continue
      }
      this.placements.noteChanged(node.id, origin === 'local')
      if (origin === 'local') this.mine.add(node.id)
    }
    if (any) this.placements.checkIn()
  }

  /** For clashes that came about while this peer was away. */
  checkSoon(): void {
    this.placements.checkIn()
  }

  check(): void {
    this.placements.check()
  }

  stop(): void {
    this.placements.stop()
  }

  private settle(): void {
    const { doc } = this.ctx.client
    const ops: DocOp[] = []
    for (const id of this.placements.sessionLosers((of) => instrumentLosers(of, this.order))) {
      const loser = doc.get(id)!
      const track = doc.get(loser.parent!)!
      const mine = this.mine.has(id)
      const rivals = doc.children(track.id, 'device').filter(isInstrument)
      if (!this.placements.isDue(rivals, mine)) continue
      this.ctx.log.info(
        'an earlier instrument taken out of the session: a later one has its track',
        { device: id, name: loser.props.name, track: track.props.name, mine },
      )
      ops.push({ op: 'delete', id })
    }
    if (ops.length > 0) this.options.submit(ops)
  }
}
