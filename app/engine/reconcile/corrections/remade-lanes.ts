// The person draws in a lane or envelope that somebody else makes or clears at the same moment.
import { applySplice, diffPointRanges, hasPoints, pointsOf } from '@vantoro/core'
import type { Clock, CreateOp, DocChange, DocOp, Point } from '@vantoro/core'
import { movedPoint, onTrack } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { isDefaultPoint, ownPoints } from '../../sets/index.ts'
import { asSplice, asTexts, movedTexts, pointsIn } from './drawn-points.ts'
import type { RefusedDrawings } from './refused-drawings.ts'
import type { SongPlaces } from './song-places.ts'

export class RemadeLanes {
  private readonly ctx: Pick<SyncContext, 'client' | 'submit'>
  private readonly clock: Clock
  private readonly places: SongPlaces
  private readonly drawings: RefusedDrawings

  constructor(
    ctx: Pick<SyncContext, 'client' | 'submit'>,
    clock: Clock,
    places: SongPlaces,
    drawings: RefusedDrawings,
  ) {
    this.ctx = ctx
    this.clock = clock
    this.places = places
    this.drawings = drawings
  }

  /**
   * Somebody else has just drawn the first points of the lane or envelope, which the person's join. Gives whether theirs
   * are yet to follow the person's time, as they were hidden here until now.
   */
  join(op: CreateOp): boolean {
    const { client, submit } = this.ctx
    const latest = op.type === 'lane' ? this.places.latest : null
    const lane = client.doc.get(op.id)
    if (!lane) return false
    const theirs = pointsOf(lane)
    const [beats, texts] = [new Set(theirs.map(([beat]) => beat)), asTexts(theirs)]
    // The person may have moved time since, and the points with it.
    const hasMoved = (point: Point): boolean =>
      latest !== null &&
      movedPoint(point, onTrack(latest, lane.parent)).every((moved) => texts.has(String(moved)))
    // Or have dragged them elsewhere.
    const since = client.unconfirmedEdits().filter((edit) => edit.op === 'splice')
    const isChanged = ([beat]: Point): boolean =>
      since.some(({ id, from, to }) => id === op.id && from <= beat! && beat! <= to)
    const own = pointsIn(op).filter(
      (point) => !beats.has(point[0]) && !hasMoved(point) && !isChanged(point),
    )
    const all = [...theirs, ...own].sort(([a], [b]) => a! - b!)
    for (const splice of diffPointRanges(theirs, all))
      submit({ op: 'splice', id: op.id, ...splice })
    return latest !== null && client.unconfirmedEdits().some(({ id }) => latest.ids.includes(id))
  }

  /** Somebody else has cleared automation in which the person has just drawn: that stands alone then. */
  drawAlone(committed: readonly DocChange[], ops: readonly DocOp[]): void {
    const { client, submit } = this.ctx
    const cleared = new Set(ops.flatMap(({ op, id }) => (op === 'delete' ? id : [])))
    const { latest } = this.places
    const edits = client.unconfirmedEdits()
    for (const change of committed) {
      if (change.kind !== 'delete' || !hasPoints(change.node.type)) continue
      const { id, type, parent, props } = change.node
      if (!cleared.has(id)) continue
      const before = committed.flatMap((one) =>
        one.kind === 'splice' && one.id === id ? one.removed : [],
      )
      const known = asTexts([...before, ...pointsOf(change.node)])
      // What was there may have moved with the person's time.
      const moved = latest ? movedTexts(known, onTrack(latest, parent)) : known
      const drawn: Point[] = []
      for (const op of edits)
        if (op.id === id && !this.drawings.hasMoved(op)) applySplice(drawn, asSplice(op))
      const alone = ownPoints(drawn).filter((point) => !known.union(moved).has(String(point)))
      if (alone.length === 0) continue
      const points = [...pointsOf(change.node).filter(isDefaultPoint), ...alone]
      const again: DocOp = { op: 'create', id, type, parent: parent!, props: { ...props, points } }
      this.clock.after(0, () => submit(again))
    }
  }
}
