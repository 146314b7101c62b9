// Live gives what its own Undo brings back new ids and order keys. Each of these objects becomes the node again that it
// was, so that the session, others' unshared work and the person's earlier steps still know it.
import { TYPE_RANK, hasPoints, isNodeType, recreateOps, textOf } from '@vantoro/core'
import type {
  CreateOp,
  DocChange,
  DocNode,
  DocOp,
  Json,
  NodeType,
  Props,
  SyncClient,
} from '@vantoro/core'
import type { IdMap, LiveChanges } from '../../live/index.ts'
import { idOfChange } from './changes.ts'
import { planInverse } from './plan-inverse.ts'
import type { UndoScope } from './scope.ts'
import type { HistoryStep } from './step-lists.ts'

const PRECISION = 1e-6

/** What tells an object from its siblings. Those that are alike in it come back in their order. */
const MARKS: Partial<Record<NodeType, readonly string[]>> = {
  track: ['name'],
  return: ['name'],
  scene: ['name'],
  locator: ['time'],
  groove: ['name'],
  device: ['className', 'name'],
  take: ['name'],
  clip: ['view', 'scene', 'take', 'start'],
  note: ['pitch', 'start'],
}

/**
 * The tracks that Live brings back, with all in them, of those that the session still has: the person's
 * delete is on its way, or a conflict over it isn't decided.
 */
const hiddenIn = (
  { upserts }: Pick<LiveChanges, 'upserts'>,
  ids: IdMap,
  { doc, confirmedDoc }: Pick<SyncClient, 'doc' | 'confirmedDoc'>,
): CreateOp[] =>
  upserts
    .filter(({ id, type }) => type === 'track' && !doc.has(ids.toDoc(id)))
    .flatMap(({ id }) => recreateOps(confirmedDoc, ids.toDoc(id)))
    .filter((op) => op.op === 'create')

const rounded = (value: Json | undefined): Json =>
  typeof value === 'number' ? Math.round(value / PRECISION) : (value ?? null)

const markOf = (type: NodeType, parent: string | null, props: Props): string =>
  JSON.stringify([type, parent, ...(MARKS[type] ?? []).map((key) => rounded(props[key]))])

/** `nodes`: what comes back, as it was. */
function pairReturned(
  ids: IdMap,
  { upserts, orders }: Pick<LiveChanges, 'upserts' | 'orders'>,
  nodes: readonly CreateOp[],
): void {
  // Tracks keep their ids in Live.
  const known = new Set(upserts.map(({ id }) => ids.toDoc(id)))
  const missing = [...new Map(nodes.map((node) => [node.id, node])).values()]
    .filter(({ id, type }) => MARKS[type] && !known.has(id))
    .toSorted((a, b) => ((a.order ?? '') < (b.order ?? '') ? -1 : 1))
  if (missing.length === 0) return
  const byMark = Map.groupBy(missing, ({ type, parent, props }) => markOf(type, parent, props))
  const places = new Map(Object.values(orders).flatMap((list) => list.map((id, at) => [id, at])))
  const placeOf = (id: string): number => places.get(id) ?? 0
  const made = upserts
    .flatMap(({ id, type, parent, props, new: isNew }) =>
      isNew && isNodeType(type) && MARKS[type] ? [{ id, type, parent, props }] : [],
    )
    // A clip names its scene and take lane: their ids come first.
    .sort((a, b) => TYPE_RANK[a.type] - TYPE_RANK[b.type] || placeOf(a.id) - placeOf(b.id))
  for (const { id, type, parent, props } of made) {
    const mark = markOf(type, ids.toDoc(parent), ids.props(type, props, 'toDoc'))
    const node = byMark.get(mark)?.shift()
    if (node) ids.bind(id, node.id)
  }
}

export class ReturnedObjects {
  private readonly scope: UndoScope
  /** What Live brings back, as it was, until the person does something else. */
  private nodes: readonly CreateOp[] = []
  /** Those of which this Live had only a part. */
  private inPart: ReadonlySet<string> = new Set()

  constructor(scope: UndoScope) {
    this.scope = scope
  }

  /** Live has taken the step back, and is about to tell what that changed. */
  expect({ changes }: HistoryStep): void {
    const { ctx, workers } = this.scope
    const { doc } = ctx.client
    const { ops } = planInverse(changes, doc)
    this.nodes = ops.filter((op) => op.op === 'create')
    this.inPart = new Set(
      changes.flatMap((one) => (one.kind === 'delete' && one.isUnshown ? one.node.id : [])),
    )
    // Just after a sound was loaded, automation that Live lacks is taken for lost with that, and written again. What the
    // step had drawn is to go.
    const isDrawn = ({ id }: DocOp): boolean =>
      hasPoints(doc.get(id)!.type) &&
      changes.find((change) => idOfChange(change) === id)?.kind === 'create'
    // What Live puts back into its order gets its old key, as earlier steps know it.
    const shared = ops.filter((op) =>
      op.op === 'move' ? op.order !== null : op.op === 'delete' && isDrawn(op),
    )
    if (shared.length > 0) workers.gate.shareDone(shared)
  }

  clear(): void {
    this.nodes = []
  }

  /** Call it before the changes are read into the session. */
  pair(changes: LiveChanges): void {
    const { client, ids } = this.scope.ctx
    const missing = this.nodes.filter(({ id }) => !client.doc.has(id))
    pairReturned(ids, changes, [...missing, ...hiddenIn(changes, ids, client)])
  }

  /** Earlier steps know the old order keys, and this Live may have, or tell of, only a part of what is inside. */
  restore(changes: readonly DocChange[]): void {
    const ops = changes.flatMap((change): DocOp[] => {
      if (change.kind !== 'create') return []
      const { id, parent, order } = change.node
      const before = this.nodes.find((op) => op.id === id)
      if (!before) return []
      const isMoved = parent && before.parent === parent && before.order !== order
      const props = this.lackedIn(change.node, before)
      return [
        ...(isMoved && before.order
          ? [{ op: 'move', id, parent, order: before.order } as const]
          : []),
        ...(Object.keys(props).length > 0 ? [{ op: 'set', id, props } as const] : []),
      ]
    })
    if (!this.scope.workers.presets.available) ops.push(...this.automationOf(changes))
    // After this change has been heard by everyone.
    if (ops.length > 0) queueMicrotask(() => this.scope.workers.gate.applyEdits(ops))
  }

  /** Without the helper, Live tells of it with the next save, and not of all. */
  private automationOf(changes: readonly DocChange[]): CreateOp[] {
    const back = new Set(changes.flatMap((one) => (one.kind === 'create' ? one.node.id : [])))
    const isOf = ({ parent, props }: CreateOp): boolean =>
      back.has(parent) || back.has(textOf(props.target).split(':', 1)[0]!)
    return this.nodes.filter((node) => hasPoints(node.type) && isOf(node))
  }

  private lackedIn({ id, props: now }: DocNode, { props }: CreateOp): Props {
    // Without the helper, Live tells of no sound, no rack's contents and no fades.
    if (!this.scope.workers.presets.available)
      return Object.fromEntries(Object.entries(props).filter(([key]) => !(key in now)))
    const { preset, presetFiles = [] } = props
    return preset && this.inPart.has(id) ? { preset, presetFiles } : {}
  }
}
