// Sorts a batch's objects for judging, and gives siblings their order keys in the document.
import { textProp } from '../../context/index.ts'
import { longestIncreasing, siblingKey } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

/**
 * The document takes a clip only on a track of its kind, and an envelope only on the track of its device:
 * tracks that carry their kind come first, and envelopes last.
 */
export function inJudgingOrder<T extends { up: LiveNode }>(
  scope: CaptureScope,
  upserts: readonly T[],
): T[] {
  const rank = ({ up }: T): number =>
    up.type === 'track' && 'kind' in up.props ? 0 : up.type === 'envelope' ? 2 : 1
  return slotsInOrder(
    scope,
    upserts.toSorted((a, b) => rank(a) - rank(b)),
  )
}

interface SlotMove {
  from: string
  to: string
}

/**
 * Has each Session clip leave its slot before another enters it: the document would put the one that
 * came too early into some other free slot.
 */
function slotsInOrder<T extends { up: LiveNode }>(scope: CaptureScope, upserts: T[]): T[] {
  const moves = upserts.flatMap((upsert, place) => {
    const move = slotMove(scope, upsert.up)
    return move ? [{ ...move, upsert, place }] : []
  })
  const places = moves.map(({ place }) => place)
  const occupied = new Set(moves.map(({ from }) => from))
  for (const place of places) {
    // When all wait for one another, the first goes.
    const free = moves.findIndex(({ to }) => !occupied.has(to))
    for (const { from, upsert } of moves.splice(Math.max(free, 0), 1)) {
      occupied.delete(from)
      upserts[place] = upsert
    }
  }
  return upserts
}

function slotMove(scope: CaptureScope, up: LiveNode): SlotMove | undefined {
  const scene = up.type === 'clip' ? textProp(up, 'scene') : undefined
  if (scene === undefined) return undefined
  const { ids, shadow } = scope.ctx
  const [live, node] = [shadow.get(up.id), scope.nodeOf(up)]
  if (!live || node?.props.view !== 'session') return undefined
  const from = `${node.parent}/${textProp(node, 'scene')}`
  const to = `${ids.toDoc(live.parent) ?? node.parent}/${ids.toDoc(scene)}`
  return from === to ? undefined : { from, to }
}

/** Moves the fewest nodes so that the document's order follows one of Live's lists. */
export function syncOrder(scope: CaptureScope, liveIds: readonly string[]): void {
  const { ids, pauseWaits, submit } = scope.ctx
  const here = liveIds.map((liveId) => ids.toDoc(liveId))
  const siblings = here.flatMap((docId) => {
    const { id, type, parent, order, props } = scope.doc.get(docId) ?? {}
    return id && type && parent && order && !pauseWaits.has(id)
      ? [{ id, type, parent, order, kind: props?.kind }]
      : []
  })
  const kept = longestIncreasing(siblings.map(({ order }) => order))
  let lower: string | null = null
  for (const [place, sibling] of siblings.entries()) {
    if (kept.has(place)) {
      lower = sibling.order
      continue
    }
    const next = siblings.find((_, later) => later > place && kept.has(later))?.order ?? null
    lower = siblingKey(scope.doc, sibling, here, lower, next)
    submit({ op: 'move', id: sibling.id, parent: sibling.parent, order: lower })
  }
}
