// The places of devices in their chains and of take lanes on their tracks. An index holds only at the
// moment of its command, so each is taken from the list as the commands before it leave it.
import type { Doc, DocNode } from '@vantoro/core'
import { Shadow, chainSection } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { outOfOrder } from './list-order.ts'
import { planned } from './plan-result.ts'
import type { Planning } from './planning.ts'

/** The node and its like in the order in which Live holds them. */
export function siblingsOf(doc: Doc, { type, parent }: DocNode): DocNode[] {
  const siblings = doc.children(parent!, type)
  if (type !== 'device') return siblings
  return siblings.sort((a, b) => chainSection(a.props.kind) - chainSection(b.props.kind))
}

export const listKeyOf = (p: Planning, { type, parent }: DocNode): string =>
  Shadow.orderKey(type, p.ids.toLive(parent))!

/** Puts `id` into the list right after the nearest of those before it in `wanted`; gives its index. */
export function insertInOrder(list: string[], id: string, wanted: readonly string[]): number {
  let index = 0
  for (let rank = wanted.indexOf(id) - 1; rank >= 0 && index === 0; rank--) {
    index = list.lastIndexOf(wanted[rank]!) + 1
  }
  list.splice(index, 0, id)
  return index
}

export function isMisplaced(p: Planning, dn: DocNode, ln: LiveNode): boolean {
  if (dn.type !== 'device' && !(dn.type === 'take' && p.deps.takeMoves)) return false
  // A take lane stays on its track.
  if (ln.parent !== p.ids.toLive(dn.parent)) return dn.type === 'device'
  const wanted = siblingsOf(p.doc, dn)
    .map(({ id }) => p.ids.toLive(id))
    .filter((id) => p.shadow.has(id))
  const present = (p.shadow.orders.get(listKeyOf(p, dn)) ?? []).filter((id) => wanted.includes(id))
  return present.indexOf(ln.id) !== wanted.indexOf(ln.id)
}

export function emitChildMoves(p: Planning, misplaced: readonly DocNode[]): void {
  const { pauseWaits } = p.result
  for (const [key, nodes] of Map.groupBy(misplaced, (dn) => listKeyOf(p, dn))) {
    const { type, parent } = nodes[0]!
    const willExist = p.willExist(parent!)
    if (willExist ? type === 'device' && p.deps.pause : pauseWaits.has(parent!)) {
      for (const { id } of nodes) pauseWaits.add(id)
    } else if (willExist) arrange(p, p.list(key), nodes)
    else for (const { id } of nodes) p.defer(id)
  }
}

/** `misplaced` are children of one parent, whose list this is. */
function arrange(p: Planning, list: string[], misplaced: readonly DocNode[]): void {
  const first = misplaced[0]!
  const parent = p.ids.toLive(first.parent!)
  const flagged = new Set(misplaced.map(({ id }) => p.ids.toLive(id)))
  const wanted = siblingsOf(p.doc, first)
    .filter((dn) => !p.hasFailed(dn))
    .map(({ id }) => p.ids.toLive(id))
    .filter((id) => flagged.has(id) || list.includes(id))
  // Of two that have changed places, the one that the session moved is the one that moves.
  const movers = outOfOrder(list, wanted, (id) => (flagged.has(id) ? 1 : 2))
  for (const id of wanted) {
    if (!movers.has(id)) continue
    const source = p.list(Shadow.orderKey(first.type, p.shadow.get(id)?.parent ?? parent)!)
    if (source.includes(id)) source.splice(source.indexOf(id), 1)
    const index = insertInOrder(list, id, wanted)
    p.emit(planned(p.ids.toDoc(id), { c: 'move', id, parent, index }))
  }
}
