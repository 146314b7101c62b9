// Clips that somebody drags, copies or cuts take their automation along, which Live tells of a moment later. When the
// session refuses the clips, that goes back with them.
import { isArrangementClip, pointsOf, pointsWithin, zeroOf } from '@vantoro/core'
import type { Clock, DocChange, DocNode, DocOp, Point, SpliceOp } from '@vantoro/core'
import { movedBy } from '../../context/index.ts'
import type { LivePlace, SongTimes, SyncContext } from '../../context/index.ts'

/** Until the session has answered what the person did to clips, and to their automation. */
const ANSWERED_MS = 5000

const ALL = { from: -Infinity, to: Infinity }

interface Move {
  track: string | null
  /** Where the clip was dragged from, or those are that it may be a copy of. */
  from: readonly number[]
  to: number
}

interface Refused {
  at: number
  track: string | null
  ways: readonly number[]
  /** What was cut away, from one beat to another. */
  cut: readonly [number, number]
}

export class ClipMoves {
  private readonly ctx: Pick<SyncContext, 'client'>
  private readonly clock: Clock
  /** By clip: all that the person has just done, the earliest first. Others may move time before the session answers. */
  private readonly moves = new Map<string, Move[]>()
  /** The clips that the person deletes in the same gesture: what is left of one may be new, as of the last in deleted time. */
  private readonly gone = new Set<DocNode>()
  private readonly refused = new Set<Refused>()
  readonly inLive: SongTimes['inLive'] = new WeakMap()

  constructor(ctx: Pick<SyncContext, 'client'>, clock: Clock) {
    this.ctx = ctx
    this.clock = clock
  }

  /** In Live's beats: others may have moved the clip as far. */
  noteDragged({ id, track, beat, before = beat }: LivePlace): void {
    if (beat !== before) this.note(id, { track, from: [before], to: beat })
  }

  noteMade(changes: readonly DocChange[]): void {
    const { clock, gone } = this
    const zeros = new Map<string | null, number[]>()
    for (const change of changes) {
      if (!('node' in change) || !isArrangementClip(change.node)) continue
      const { id, parent: track } = change.node
      if (change.kind === 'delete') {
        if (gone.size === 0) clock.after(0, () => gone.clear())
        gone.add(change.node)
        continue
      }
      const from = zeros.get(track) ?? this.zerosOn(track!)
      zeros.set(track, from)
      this.note(id, { track, from, to: zeroOf(change.node) })
    }
  }

  private zerosOn(track: string): number[] {
    const clips = this.ctx.client.doc.children(track, 'clip').filter(isArrangementClip)
    return [...clips, ...[...this.gone].filter(({ parent }) => parent === track)].map(zeroOf)
  }

  private note(clip: string, move: Move): void {
    const { clock, moves } = this
    moves.set(clip, [...(moves.get(clip) ?? []), move])
    clock.after(ANSWERED_MS, () => {
      const later = moves.get(clip)!.slice(1)
      if (later.length > 0) moves.set(clip, later)
      else moves.delete(clip)
    })
  }

  noteRefused(ops: readonly DocOp[]): void {
    for (const op of ops) {
      if (op.op === 'set' && !('start' in op.props) && !('length' in op.props)) continue
      const clip = this.ctx.client.confirmedDoc.get(op.id)
      const moves = this.moves.get(op.id) ?? []
      if (moves.length === 0 && !isArrangementClip(clip)) continue
      const { track } = moves.at(-1) ?? { track: clip!.parent }
      const [start, length] = [Number(clip?.props.start), Number(clip?.props.length)]
      // Live may have moved it only now to where the session had it already, over what is there.
      const isCut = op.op === 'set' && op.props.start !== start
      const left = isCut ? Number(op.props.length ?? length) : 0
      const cut: Refused['cut'] = [start + left, start + length]
      const ways = moves.flatMap(({ from, to }) => from.map((beat) => to - beat))
      const one: Refused = { at: this.clock.monotonic(), track, ways, cut }
      this.refused.add(one)
      this.clock.after(ANSWERED_MS, () => this.refused.delete(one))
    }
  }

  /**
   * Whether the automation changed only with clips whose change the session has refused. `former`: the whole lane.
   * `movedAt`: when a busy Live told of the latest clips that the person moved.
   */
  goesBack(op: SpliceOp, former = this.pointsOf(op), movedAt = -Infinity): boolean {
    const told = this.inLive.get(op)
    if (!told) return false
    // What the person has done since takes automation along again.
    const refused = [...this.refused].filter(
      ({ at, track }) => track === this.trackOf(op) && Math.max(told.at, movedAt) <= at,
    )
    if (refused.length === 0) return false
    const hasMoved = (by: number): boolean =>
      movedBy(op, by, former) || movedBy({ ...ALL, points: told.points }, by, told.former)
    if (refused.some(({ ways }) => ways.some(hasMoved))) return true
    const removed = pointsWithin(former, op.from, op.to)
    const [there, left] = [removed, op.points].map((points) => new Set(points.map(String)))
    const isCut = ([beat]: Point): boolean =>
      refused.some(({ cut: [from, to] }) => from <= beat! && beat! < to)
    return (
      op.points.every((point) => there!.has(String(point))) &&
      removed.every((point) => left!.has(String(point)) || isCut(point))
    )
  }

  private trackOf({ id }: SpliceOp): string | null {
    return this.ctx.client.doc.get(id)?.parent ?? null
  }

  private pointsOf({ id }: SpliceOp): Point[] {
    const lane = this.ctx.client.doc.get(id)
    return lane ? pointsOf(lane) : []
  }
}
