// Automation doesn't survive every change under it: new warp markers take a clip's envelope points along
// with the sound. Loading over a device loses its automation too, which `reloadDevice` sees to.
import type { Point } from '@vantoro/core'
import { isFirstPoint } from '../actions/automation.ts'
import type { Habit } from './habit.ts'

/** The value at `x` of the line through the pairs, continued beyond its ends. */
function along(pairs: readonly Point[], x: number): number {
  const after = pairs.findIndex(([at]) => at! > x)
  const i = after < 0 ? pairs.length - 1 : Math.max(1, after)
  const [[x0, y0], [x1, y1]] = [pairs[i - 1], pairs[i]] as [[number, number], [number, number]]
  return x1 === x0 ? y0 : y0 + ((x - x0) * (y1 - y0)) / (x1 - x0)
}

export const swapLoses: Habit = {
  start: false,
  settle: ({ tree }, changes) => {
    for (const change of changes) {
      if (change.what !== 'set' || change.key !== 'warps') continue
      const [before, after] = [change.before ?? [], change.after ?? []] as [Point[], Point[]]
      if (before.length < 2 || after.length < 2) continue
      const beatsBySecond = after.map((marker) => marker.toReversed())
      const shifted = (points: Point[]): Point[] =>
        points.map((point) =>
          isFirstPoint(point)
            ? point
            : point.with(0, along(beatsBySecond, along(before, point[0]!))),
        )
      for (const lane of tree.lanesOf(change.object.id)) {
        tree.putLane({ ...lane, points: shifted(lane.points) })
      }
      for (const envelope of tree.children(change.object.id, 'envelope')) {
        tree.set(envelope, 'points', shifted(envelope.props.points as Point[]))
      }
    }
  },
}
