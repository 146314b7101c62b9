// Live may answer a drag as done and still put the object elsewhere. After drags its order is compared
// with the session's, and planned again a few times.
import { SONG_ID } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { DirtySet } from '../dirty-set.ts'
import { increment, liveOf } from '../lookups.ts'
import { treeOrder } from '../planner/index.ts'
import type { Answer } from '../run/answer-reading.ts'

const MAX_REORDER_ROUNDS = 3

const ORDER_LOGS = {
  again: "this Live's order isn't the session's after its moves: planned again",
  givenUp: "this Live's order still isn't the session's after its moves; left as it is",
}
const GROUP_LOGS = {
  again: 'a track sits in another group here than in the session: the tracks are planned again',
  givenUp: "this Live's groups still aren't the session's after its drags; left as they are",
}

type Ordered = 'scene' | 'return' | 'track'
type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids' | 'log'>

export class OrderChecks {
  private readonly ctx: Context
  private readonly dirty: DirtySet
  /** Passes in a row after which the order was still wrong. */
  private readonly rounds = new Map<Ordered, number>()

  constructor(ctx: Context, dirty: DirtySet) {
    this.ctx = ctx
    this.dirty = dirty
  }

  recheckOrders({ batch, results }: Answer): void {
    const moved = new Set<string | undefined>()
    for (const [index, { cmd }] of batch.entries()) {
      if (!results[index]?.ok) continue
      if (cmd.c === 'reorder') moved.add(this.ctx.shadow.get(cmd.id)?.type)
      if (cmd.c === 'reorder' || (cmd.c === 'create' && cmd.type === 'track')) moved.add('track')
    }
    for (const type of ['scene', 'return', 'track'] as const)
      if (moved.has(type)) this.recheck(type)
  }

  private recheck(type: Ordered): void {
    const { client, log } = this.ctx
    const nodes = client.doc.children(SONG_ID, type)
    if (type === 'track' ? this.tracksInPlace(nodes) : this.inOrder(type, nodes)) {
      this.rounds.delete(type)
      return
    }
    const round = increment(this.rounds, type)
    const logs = type === 'track' ? GROUP_LOGS : ORDER_LOGS
    if (round === MAX_REORDER_ROUNDS + 1) log.warn(logs.givenUp, { type })
    if (round > MAX_REORDER_ROUNDS) return
    log.debug(logs.again, { type, round })
    this.dirty.markEach(nodes)
  }

  /** Only what both sides have is compared. */
  private inOrder(type: Ordered, nodes: readonly DocNode[]): boolean {
    const { shadow, ids } = this.ctx
    const wanted = nodes.map(({ id }) => ids.toLive(id)).filter((id) => shadow.has(id))
    const known = new Set(wanted)
    const present = shadow.orders.get(`${type}s`)?.filter((id) => known.has(id)) ?? []
    return wanted.every((id, index) => id === present[index])
  }

  private tracksInPlace(tracks: DocNode[]): boolean {
    const tree = treeOrder(tracks)
    const inItsGroup = ([track, groupId]: (typeof tree)[number]): boolean => {
      const live = liveOf(this.ctx, track.id)
      const group = groupId === null ? null : liveOf(this.ctx, groupId)
      return !live || group === undefined || textProp(live, 'group') === group?.id
    }
    const inTreeOrder = tree.map(([track]) => track)
    return this.inOrder('track', inTreeOrder) && tree.every(inItsGroup)
  }
}
