// What the person deleted and the session still has. A delete stands unless it would take along what
// others worked on meanwhile.
import { deleteClash } from './conflict-drafts.ts'
import type { MergeState } from './merge-state.ts'
import { placedInGone, samePlace } from './places.ts'
import { NODE_KEY } from './provenance.ts'
import { collateralKeys } from './references.ts'
import { inCreationOrder, nodesOf } from './recreate.ts'

export function myDeletes(merge: MergeState): void {
  const { base, gone, handled, skip } = merge
  const deleted = gone.filter((node) => !skip(node))
  for (const { id } of inCreationOrder(base, deleted)) if (!handled.has(id)) myDelete(merge, id)
}

function myDelete(merge: MergeState, id: string): void {
  const { current, handled, taken } = merge
  const effects = current.deletionEffects(id)
  const { survivors, kept, lost } = whatGoes(merge, id, effects.deleted)
  const touched = [
    ...[...effects.deleted].filter((inside) =>
      survivors.has(inside)
        ? !samePlace(merge, inside)
        : lost.has(inside) && merge.changedByThem(inside),
    ),
    ...touchedReferences(merge, id, effects.changed),
  ]
  for (const inside of lost) if (!kept.has(inside)) handled.add(inside)

  if (touched.length === 0) {
    const deletes = survivors.size > 0 ? merge.lateDeletes : merge.deletes
    deletes.push({ op: 'delete', id })
    for (const inside of lost) taken.add(inside)
    for (const inside of kept) handled.add(inside)
    return
  }
  merge.drafts.add({
    ...deleteClash(current, id),
    other: firstName(merge, touched),
  })
}

interface Contents {
  /** What the person moved out before deleting the rest, and the session still has inside. */
  survivors: Set<string>
  /** What goes with the delete. */
  lost: Set<string>
  /** Those of the lost that the person has elsewhere, inside something that others deleted. */
  kept: Set<string>
}

function whatGoes(merge: MergeState, root: string, deleted: ReadonlySet<string>): Contents {
  const { mine, current } = merge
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
  return { survivors, lost, kept }
}

/** Nodes that others made to refer to the deleted one, or whose reference they changed. */
function touchedReferences(merge: MergeState, id: string, changed: Iterable<string>): string[] {
  const { base, current } = merge
  const { type } = current.get(id)!
  const isTheirs = (holder: string, key: string): boolean =>
    !merge.same(base.get(holder)?.props[key], current.get(holder)?.props[key], key) &&
    !merge.own(holder, key)
  return [
    ...nodesOf(current, changed)
      .filter((holder) =>
        collateralKeys(type, id, holder.type).some((key) => isTheirs(holder.id, key)),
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
