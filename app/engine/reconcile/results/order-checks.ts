// Live may answer a drag as done and still put the object elsewhere, and an index misses its place when
// the person changed the list meanwhile. So Live's order is compared with the session's afterwards, and
// planned again a few times.
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { Shadow } from '../../live/index.ts'
import type { DirtySet } from '../dirty-set.ts'
import { increment, liveOf } from '../lookups.ts'
import { siblingsOf, treeOrder } from '../planner/index.ts'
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

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids' | 'log'>

export class OrderChecks {
  private readonly ctx: Context
  private readonly dirty: DirtySet
  /** By list of Live's: passes in a row after which the order was still wrong. */
  private readonly rounds = new Map<string, number>()

  constructor(ctx: Context, dirty: DirtySet) {
    this.ctx = ctx
    this.dirty = dirty
  }

  recheckOrders({ batch, results }: Answer): void {
    const { client, ids } = this.ctx
    const lists = new Map<string, DocNode>()
    for (const [index, { cmd, docId }] of batch.entries()) {
      const places = cmd.c === 'reorder' || cmd.c === 'create' || cmd.c === 'move'
      const node = places && results[index]?.ok ? client.doc.get(docId) : undefined
      const key = node && Shadow.orderKey(node.type, ids.toLive(node.parent))
      if (key) lists.set(key, node)
    }
    for (const [key, member] of lists) this.recheck(key, member)
  }

  private recheck(list: string, member: DocNode): void {
    const { client, log } = this.ctx
    const { type } = member
    const nodes = siblingsOf(client.doc, member)
    if (type === 'track' ? this.tracksInPlace(nodes) : this.inOrder(list, nodes)) {
      this.rounds.delete(list)
      return
    }
    const round = increment(this.rounds, list)
    const logs = type === 'track' ? GROUP_LOGS : ORDER_LOGS
    if (round === MAX_REORDER_ROUNDS + 1) log.warn(logs.givenUp, { type })
    if (round > MAX_REORDER_ROUNDS) return
    log.debug(logs.again, { type, round })
    this.dirty.markEach(nodes)
  }

  /** Only what both sides have is compared. */
  private inOrder(list: string, nodes: readonly DocNode[]): boolean {
    const { shadow, ids } = this.ctx
    const wanted = nodes.map(({ id }) => ids.toLive(id)).filter((id) => shadow.has(id))
    const known = new Set(wanted)
    const present = shadow.orders.get(list)?.filter((id) => known.has(id)) ?? []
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
    return this.inOrder('tracks', inTreeOrder) && tree.every(inItsGroup)
  }
}
