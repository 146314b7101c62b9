// Arrangement clips and locators move in an order in which none lands on one that has yet to leave: Live
// would cut the clip, or merge the locators.
import { SAME_BEAT, SONG_ID, clipSpan, isArrangementClip, spansOverlap } from '@vantoro/core'
import type { Props, Span } from '@vantoro/core'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

interface Placement {
  docId: string
  id: string
  commands: PlannedCommand[]
  /** The Live ids of the parents that it leaves and enters. */
  source: string
  target: string
  from: Span
  to: Span
}

const hasSpan = ({ start, length }: Props): boolean =>
  typeof start === 'number' && typeof length === 'number'

/** Takes the commands that place Arrangement clips out of the updates, and emits them. */
export function emitClipPlacements(p: Planning, updates: Set<PlannedCommand>): void {
  const placements = new Map<string, Placement>()
  for (const update of updates) {
    const { cmd, docId } = update
    if (cmd.c !== 'set' && cmd.c !== 'move') continue
    if (!placements.has(docId)) {
      const [dn, ln] = [p.doc.get(docId), p.shadow.get(cmd.id)]
      if (!isArrangementClip(dn) || !ln || !hasSpan(dn.props) || !hasSpan(ln.props)) continue
      if (cmd.c === 'set' && !('start' in cmd.props) && !('length' in cmd.props)) continue
      placements.set(docId, {
        docId,
        id: ln.id,
        commands: [],
        source: ln.parent!,
        target: p.ids.toLive(dn.parent!),
        from: clipSpan(ln),
        to: clipSpan(dn),
      })
    }
    placements.get(docId)!.commands.push(update)
    updates.delete(update)
  }
  const byTrack = Map.groupBy(placements.values(), ({ target }) => target)
  emitFreeFirst(p, [...byTrack.values()].flat(), spansOverlap, 'start')
}

/** Takes the commands that move locators out of the updates, and emits them. */
export function emitLocatorMoves(p: Planning, updates: Set<PlannedCommand>): void {
  const placements: Placement[] = []
  for (const update of updates) {
    const { cmd, docId } = update
    if (cmd.c !== 'set' || p.shadow.get(cmd.id)?.type !== 'locator') continue
    const [from, to] = [p.shadow.prop(cmd.id, 'time'), cmd.props.time]
    if (typeof from !== 'number' || typeof to !== 'number') continue
    placements.push({
      docId,
      id: cmd.id,
      commands: [update],
      source: SONG_ID,
      target: SONG_ID,
      from: [from, from],
      to: [to, to],
    })
    updates.delete(update)
  }
  emitFreeFirst(p, placements, ([a], [b]) => Math.abs(a - b) <= SAME_BEAT, 'time')
}

/**
 * Always the first whose place is free. Where all wait for each other, one steps aside first, behind everything else:
 * Live would cut or swallow what it lands on.
 */
function emitFreeFirst(
  p: Planning,
  placements: readonly Placement[],
  collide: (a: Span, b: Span) => boolean,
  key: 'start' | 'time',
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
  const inTheWay = new Set(placements)
  while (pending.size > 0) {
    const isFree = ([, blockers]: [Placement, Placement[]]): boolean =>
      !blockers.some((other) => inTheWay.has(other))
    const free = pending.entries().find(isFree)?.[0]
    if (free) {
      for (const command of free.commands) p.emit(command)
      pending.delete(free)
      inTheWay.delete(free)
    } else {
      const [first] = inTheWay
      stepAside(p, first!, placements, key)
      inTheWay.delete(first!)
    }
  }
}

function stepAside(
  p: Planning,
  one: Placement,
  placements: readonly Placement[],
  key: 'start' | 'time',
): void {
  const { docId, id, commands, source, from, to } = one
  const goTo = (time: number): PlannedCommand =>
    planned(docId, { c: 'set', id, props: { [key]: time } })
  const others = p.shadow.children(source).filter((other) => typeof other.props[key] === 'number')
  const behind = Math.max(
    ...placements.flatMap((other) => [other.from[1], other.to[1]]),
    ...others.map(({ props }) => Number(props[key]) + Number(props.length ?? 0)),
  )
  p.emit(goTo(behind + 1))
  one.from = [behind + 1, behind + 1 + from[1] - from[0]]
  if (!commands.some(({ cmd }) => cmd.c === 'set' && key in cmd.props)) commands.push(goTo(to[0]))
}
