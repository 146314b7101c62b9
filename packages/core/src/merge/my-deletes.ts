// What the person deleted and the session still has. A delete stands unless it would take along what
// others worked on meanwhile.
import { SONG_ID } from '../base/index.ts'
import type { DocNode, DocOp } from '../document/index.ts'
import { deleteClash } from './conflict-drafts.ts'
import type { MergeState } from './merge-state.ts'
import { outermost, placedInGone, samePlace, wentWhole } from './places.ts'
import { NODE_KEY } from './provenance.ts'
import { collateralKeys } from './references.ts'
import { inCreationOrder, nodesOf } from './recreate.ts'
import { isUsual } from './versions.ts'

export function myDeletes(merge: MergeState): void {
  const { base, gone, handled, skip } = merge
  const deleted = gone.filter((node) => !skip(node))
  for (const { id } of inCreationOrder(base, deleted))
    if (!handled.has(id)) myDelete(merge, withGroup(merge, id))
}

/** The node and, of a track, what the person deleted of its group: a group track and its tracks stay or go together. */
function withGroup({ base, mine, current }: MergeState, id: string): Set<string> {
  const isGone = (other: unknown): other is string =>
    typeof other === 'string' && base.has(other) && !mine.has(other) && current.has(other)
  const ids = new Set([id])
  // The walk reaches what is added to the set meanwhile.
  for (const at of ids) {
    const { kind, group } = current.get(at)!.props
    const isWhole = kind === 'group' && wentWhole(base, mine, at)
    const tracks = isWhole ? current.children(SONG_ID, 'track') : []
    const inside = tracks.filter((track) => track.props.group === at).map((track) => track.id)
    if (isGone(group) && wentWhole(base, mine, group)) ids.add(group)
    for (const other of inside) if (isGone(other)) ids.add(other)
  }
  return ids
}

function myDelete(merge: MergeState, ids: ReadonlySet<string>): void {
  const { current, handled, taken } = merge
  const parts = Array.from(ids, (id) => ({ id, ...whatGoes(merge, id) }))
  const touched = parts.flatMap((part) => part.touched)
  for (const { lost, kept } of parts)
    for (const inside of lost) if (!kept.has(inside)) handled.add(inside)

  if (touched.length > 0) {
    merge.drafts.add({
      ...deleteClash(current, outermost(current, ids)[0]!),
      mine: Array.from(ids, (id): DocOp => ({ op: 'delete', id })),
      other: firstName(merge, touched),
    })
    return
  }
  for (const { id, survivors, lost, kept } of parts) {
    const deletes = survivors.size > 0 ? merge.lateDeletes : merge.deletes
    deletes.push({ op: 'delete', id })
    for (const inside of lost) taken.add(inside)
    for (const inside of kept) handled.add(inside)
  }
}

interface Contents {
  /** What the person moved out before deleting the rest, and the session still has inside. */
  survivors: Set<string>
  /** What goes with the delete. */
  lost: Set<string>
  /** Those of the lost that the person has elsewhere, inside something that others deleted. */
  kept: Set<string>
  /** What others worked on in it, or made to refer to it. */
  touched: string[]
}

function whatGoes(merge: MergeState, root: string): Contents {
  const { mine, current } = merge
  const { deleted, changed } = current.deletionEffects(root)
  const survivors = new Set(
    nodesOf(mine, deleted)
      .filter((node) => node.id !== root && !placedInGone(merge, node))
      .map((node) => node.id),
  )
  const isCarried = (id: string): boolean => {
    let at: string | null | undefined = id
    while (at && at !== root && !survivors.has(at)) at = current.get(at)?.parent
    return at !== root && at != null
  }
  const lost = new Set([...deleted].filter((id) => survivors.size === 0 || !isCarried(id)))
  const kept = new Set([...lost].filter((id) => id !== root && mine.has(id)))
  const touched = [
    ...[...deleted].filter((inside) =>
      survivors.has(inside)
        ? !samePlace(merge, inside)
        : lost.has(inside) && merge.changedByThem(inside, inside === root),
    ),
    ...touchedReferences(merge, root, changed),
  ]
  return { survivors, lost, kept, touched }
}

/** Nodes that others made to refer to the deleted one, or whose reference they changed. */
function touchedReferences(merge: MergeState, id: string, changed: Iterable<string>): string[] {
  const { base, current } = merge
  const { type } = current.get(id)!
  const isTheirs = (holder: DocNode, key: string): boolean => {
    const before = base.get(holder.id)
    const isSame = merge.same(before?.props[key], holder.props[key], key)
    return !isSame && !isUsual(key, before, holder) && !merge.own(holder.id, key)
  }
  return [
    ...nodesOf(current, changed)
      .filter((holder) =>
        collateralKeys(type, id, holder.type).some((key) => isTheirs(holder, key)),
      )
      .map((holder) => holder.id),
    ...merge.refsInCurrent
      .to(id)
      .filter(({ holder, keys }) => keys.some((key) => !merge.own(holder, key)))
      .map(({ holder }) => holder),
  ]
}

function firstName(merge: MergeState, ids: Iterable<string>): string | null {
  for (const id of ids) {
    const name = merge.writerName(id, NODE_KEY) ?? merge.anyWriter(id)
    if (name !== null) return name
  }
  return null
}
