// A Looper that a collaborator made gets its loop only once Live has the device, so it is planned a
// second time after the batch that made it.
import { isFileRef } from '@vantoro/core'
import type { SyncChange } from '@vantoro/core'
import { isEmptiedLoop } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'

const LOOPS_OWED_PASSES = 20

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids'>

export class OwedLoops {
  private readonly ctx: Context
  private readonly replan: (docId: string) => void
  /** By device: the batches that went by without it. */
  private readonly passes = new Map<string, number>()

  constructor(ctx: Context, replan: (docId: string) => void) {
    this.ctx = ctx
    this.replan = replan
  }

  onDocChange({ origin, changes }: SyncChange): void {
    if (origin === 'local') return
    for (const change of changes) {
      if (change.kind !== 'create' || change.node.type !== 'device') continue
      const { id, props } = change.node
      if (isFileRef(props.loop) || isEmptiedLoop(props)) this.passes.set(id, 0)
    }
  }

  afterBatch(): void {
    const { client, shadow, ids } = this.ctx
    for (const [id, passes] of this.passes) {
      if (!client.doc.has(id) || passes >= LOOPS_OWED_PASSES) this.passes.delete(id)
      else if (!shadow.has(ids.toLive(id))) this.passes.set(id, passes + 1)
      else {
        this.passes.delete(id)
        this.replan(id)
      }
    }
  }
}
