// Sorts a batch's objects for judging, and gives siblings their order keys in the document.
import { textProp } from '../../context/index.ts'
import { rowKeys } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { BatchFacts } from '../judging/report.ts'
import type { CaptureScope } from '../scope.ts'

type Reported = Pick<BatchFacts, 'first'> & { up: LiveNode }

/** Of a clip: what Live reports by itself, some time after it was made. */
const isFirstRead = ({ up, first }: Reported): boolean =>
  up.type === 'clip' &&
  first.keys.length > 0 &&
  Object.keys(up.props).every((key) => first.keys.includes(key))

/**
 * The document takes a clip only on a track of its kind, and an envelope only on the track of its device:
 * tracks that carry their kind come first, and envelopes last. What nobody did is sent apart, and would cut a
 * gesture in two that the relay takes or refuses whole.
 */
export function inJudgingOrder<T extends Reported>(
  scope: CaptureScope,
  upserts: readonly T[],
): T[] {
  const rank = (upsert: T): number => {
    const { type, props } = upsert.up
    if (type === 'scene' || (type === 'track' && 'kind' in props)) return 0
    if (type === 'envelope') return 2
    // A new clip comes before its notes.
    return isFirstRead(upsert) && scope.nodeOf(upsert.up) ? 3 : 1
  }
  return slotsInOrder(
    scope,
    upserts.toSorted((a, b) => rank(a) - rank(b)),
  )
}

interface SlotMove {
  /** Absent for a new clip. */
  from: string | undefined
  to: string
}

/**
 * Has each Session clip leave its slot before another enters it: the document would put the one that
 * came too early into some other free slot. New clips stay ahead of their notes.
 */
function slotsInOrder<T extends { up: LiveNode }>(scope: CaptureScope, upserts: T[]): T[] {
  const moves = upserts.flatMap((upsert) => {
    const move = slotMove(scope, upsert.up)
    return move ? [{ ...move, upsert }] : []
  })
  if (moves.length < 2) return upserts
  const first = upserts.indexOf(moves[0]!.upsert)
  const moving = new Set(moves.map(({ upsert }) => upsert))
  const occupied = new Set(moves.map(({ from }) => from))
  const ordered: T[] = []
  while (moves.length > 0) {
    // When all wait for one another, the first goes.
    const free = moves.findIndex(({ to }) => !occupied.has(to))
    for (const { from, upsert } of moves.splice(Math.max(free, 0), 1)) {
      occupied.delete(from)
      ordered.push(upsert)
    }
  }
  const others = upserts.filter((upsert) => !moving.has(upsert))
  return [...others.slice(0, first), ...ordered, ...others.slice(first)]
}

function slotMove(scope: CaptureScope, { id, type }: LiveNode): SlotMove | undefined {
  const { ids, shadow } = scope.ctx
  const live = type === 'clip' ? shadow.get(id) : undefined
  const scene = live && textProp(live, 'scene')
  if (!live || scene === undefined) return undefined
  const node = scope.nodeOf(live)
  const from = node && `${node.parent}/${textProp(node, 'scene')}`
  const to = `${ids.toDoc(live.parent)}/${ids.toDoc(scene)}`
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
  const [first] = siblings
  if (!first) return
  for (const [place, order] of rowKeys(siblings, scope.doc, first, here).entries()) {
    const { id, parent, order: before } = siblings[place]!
    if (order !== before) submit({ op: 'move', id, parent, order })
  }
}
