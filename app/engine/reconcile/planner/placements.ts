// Arrangement clips and locators move in an order in which none lands on one that has yet to leave: Live
// would cut the clip, or merge the locators.
import { clipSpan, isArrangementClip, spansOverlap } from '@vantoro/core'
import type { Props, Span } from '@vantoro/core'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

/** In beats. */
const SAME_TIME = 1e-6

interface Placement<Place> {
  commands: PlannedCommand[]
  /** The Live ids of the parents that it leaves and enters. */
  source: string | null
  target: string | null
  from: Place
  to: Place
}

const hasSpan = ({ start, length }: Props): boolean =>
  typeof start === 'number' && typeof length === 'number'

/** Takes the commands that place Arrangement clips out of the updates, and emits them. */
export function emitClipPlacements(p: Planning, updates: Set<PlannedCommand>): void {
  const placements = new Map<string, Placement<Span>>()
  for (const update of updates) {
    const { cmd, docId } = update
    if (cmd.c !== 'set' && cmd.c !== 'move') continue
    if (!placements.has(docId)) {
      const [dn, ln] = [p.doc.get(docId), p.shadow.get(cmd.id)]
      if (!isArrangementClip(dn) || !ln || !hasSpan(dn.props) || !hasSpan(ln.props)) continue
      if (cmd.c === 'set' && !('start' in cmd.props) && !('length' in cmd.props)) continue
      placements.set(docId, {
        commands: [],
        source: ln.parent,
        target: p.ids.toLive(dn.parent),
        from: clipSpan(ln),
        to: clipSpan(dn),
      })
    }
    placements.get(docId)!.commands.push(update)
    updates.delete(update)
  }
  const byTrack = Map.groupBy(placements.values(), ({ target }) => target)
  emitFreeFirst(p, [...byTrack.values()].flat(), spansOverlap)
}

/** Takes the commands that move locators out of the updates, and emits them. */
export function emitLocatorMoves(p: Planning, updates: Set<PlannedCommand>): void {
  const placements: Placement<number>[] = []
  for (const update of updates) {
    const { cmd } = update
    if (cmd.c !== 'set' || p.shadow.get(cmd.id)?.type !== 'locator') continue
    const [from, to] = [p.shadow.prop(cmd.id, 'time'), cmd.props.time]
    if (typeof from !== 'number' || typeof to !== 'number') continue
    placements.push({ commands: [update], source: null, target: null, from, to })
    updates.delete(update)
  }
  emitFreeFirst(p, placements, (a, b) => Math.abs(a - b) <= SAME_TIME)
}

/** Always the first whose place is free; when all wait for each other, the first. */
function emitFreeFirst<Place>(
  p: Planning,
  placements: readonly Placement<Place>[],
  collide: (a: Place, b: Place) => boolean,
): void {
  const bySource = Map.groupBy(placements, ({ source }) => source)
  const pending = new Map(
    placements.map((one) => [
      one,
      (bySource.get(one.target) ?? []).filter(
        (other) => other !== one && collide(one.to, other.from),
      ),
    ]),
  )
  while (pending.size > 0) {
    const [next] =
      pending.entries().find(([, blockers]) => !blockers.some((other) => pending.has(other))) ??
      pending.entries().next().value!
    pending.delete(next)
    for (const command of next.commands) p.emit(command)
  }
}
