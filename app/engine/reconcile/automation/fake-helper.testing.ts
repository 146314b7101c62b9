// The helper inside Live as a test wants it: it does what is asked, unless told to misbehave.
import { Emitter } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import type { BridgeEvents } from '../../live/index.ts'
import type { WriteOp } from './helper-protocol.ts'

export const FIRST: Point = [-63_072_000, 0]

type Fields = Record<string, unknown>

interface FakeLane extends Fields {
  parent: string
  target: string
  ver: number
  points: Point[]
}

export class FakeHelper extends Emitter<BridgeEvents> {
  readonly lanes = new Map<string, FakeLane>()
  /** The operation of each request, and the ops of each write. */
  readonly asked: unknown[] = []
  readonly writes: WriteOp[][] = []
  owners = ['master', 't001']
  startAnswer: Fields = { ok: true, clips: true, loops: true, remove: true }
  /** Changes an announcement's items. */
  garble = (items: Fields[]): Fields[] => items
  /** May answer an op in the helper's place. */
  intercept: (op: WriteOp) => Fields | undefined = () => undefined

  async request({ op, ops }: Fields): Promise<Fields> {
    this.asked.push(op)
    await Promise.resolve()
    if (op === 'start') this.announce([])
    if (op === 'resync') this.announce([{ k: 'reset' }])
    if (op !== 'write') return this.startAnswer
    this.writes.push(ops as WriteOp[])
    return { results: (ops as WriteOp[]).map((one) => this.intercept(one) ?? this.carryOut(one)) }
  }

  push(...items: Fields[]): void {
    this.emit('lanes', { owners: this.owners, clips: ['c001'], items })
  }

  /** The person draws a lane whole; null deletes it. */
  draw(
    target: string,
    points: Point[] | null,
    { parent = 't001', ...more }: Fields = {},
  ): FakeLane {
    const ver = (this.lanes.get(target)?.ver ?? 0) + 1
    const name = { parent: parent as string, target, kind: 'float', ...more }
    const lane = { ...name, ver, points: [FIRST, ...(points ?? [])] }
    if (points) this.lanes.set(target, lane)
    else this.lanes.delete(target)
    this.push({ k: points ? 'full' : 'gone', ...lane })
    return lane
  }

  pointsOf(target: string): Point[] | undefined {
    return this.lanes.get(target)?.points.slice(1)
  }

  carryOut(op: WriteOp): Fields {
    const { parent, target } = op
    if (op.o === 'create' || op.o === 'remove') {
      return { ok: true, ver: this.draw(target, op.o === 'create' ? [] : null, { parent }).ver }
    }
    const lane = this.lanes.get(target)!
    if (op.ver !== lane.ver) return { ok: false, code: 'stale' }
    if (op.o === 'splice') lane.points = lane.points.toSpliced(op.i0, op.del, ...op.points)
    const total = lane.points.length
    this.push({ ...lane, ...op, k: op.o, ver0: lane.ver, ver: ++lane.ver, total })
    return { ok: true, ver: lane.ver, total }
  }

  private announce(start: Fields[]): void {
    const items = Array.from(this.lanes.values(), (lane) => ({ k: 'full', ...lane }))
    this.push(...start, ...this.garble(items), { k: 'synced' })
  }
}
