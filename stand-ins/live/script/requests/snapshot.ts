import type { Live } from '../../live.ts'
import { describeWhole, type NodeChange } from '../../set/pending-changes.ts'
import type { Message } from '../client.ts'

/** Everything the Set holds, parents first. */
export function snapshot(live: Live): Message {
  const { set, script } = live
  // What changed before the snapshot is reported before it: afterwards it would be reported twice.
  script.reporter.flush()
  const isReported = live.reach.whole && set.unread.size === 0 ? null : script.reporter.isReported
  const nodes: NodeChange[] = []
  const put = (id: string): void => {
    const object = set.tree.get(id)!
    nodes.push(describeWhole(object, isReported))
    for (const child of set.tree.children(id)) put(child.id)
  }
  put('song')
  return { nodes, orders: set.tree.orders(), focus: set.ui.focus(), set: set.record }
}
