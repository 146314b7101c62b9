// Two copies of one Set for the tests of this folder: what Ann does reaches Ben as operations off the
// wire, and the lines are made of the changes that his copy met.
import { SONG_ID, envelopeId, laneId } from '../base/index.ts'
import { Doc, parseOps } from '../document/index.ts'
import type { CreateOp, DocChange, DocOp, Props } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { summarizeChanges } from './change-lines.ts'

export class Session {
  readonly ann = Doc.empty()
  readonly ben = Doc.empty()

  /** One batch; throws when a copy refuses any of it or they differ afterwards. */
  edit(...ops: DocOp[]): DocChange[] {
    const effective = ops.map((op) => {
      const result = this.ann.apply(op)
      if (result.status !== 'applied') throw new Error(`${JSON.stringify(op)}: ${reason(result)}`)
      return result.op
    })
    const received = parseOps(JSON.parse(JSON.stringify(effective)))
    if (typeof received === 'string') throw new Error(received)
    const changes = received.flatMap((op) => {
      const result = this.ben.apply(op)
      if (result.status !== 'applied') throw new Error(`for Ben: ${reason(result)}`)
      return result.changes
    })
    if (this.ann.checksum() !== this.ben.checksum()) throw new Error('the copies differ')
    return changes
  }

  /** What Ben reads of one batch. */
  lines(...ops: DocOp[]): string[] {
    return summarizeChanges(this.ben, this.edit(...ops)).map((line) => line.text)
  }
}

const reason = (result: { status: string; reason?: string }): string =>
  result.reason ?? result.status

const PARENTS: Partial<Record<NodeType, string>> = { clip: 't001', device: 't001', take: 't001' }

/** Without a parent given, clips, devices and take lanes stand on the track t001. */
export const create = (
  type: NodeType,
  id: string,
  props: Props = {},
  parent = PARENTS[type] ?? SONG_ID,
): CreateOp => ({ op: 'create', id, type, parent, order: 'a0', props })

export const set = (id: string, props: Props): DocOp => ({ op: 'set', id, props })
export const remove = (id: string): DocOp => ({ op: 'delete', id })

export const envelope = (clip: string, target: string): CreateOp =>
  create('envelope', envelopeId(clip, target), { target, points: [[0, 0.5]] }, clip)

export const lane = (parent: string, target: string): CreateOp =>
  create('lane', laneId(parent, target), { target, kind: 'float', points: [[0, 0.5]] }, parent)

export const notes = (clip: string, count: number): CreateOp[] =>
  Array.from({ length: count }, (_, i) =>
    create('note', `${clip}-n${i}`, { pitch: 60, start: i, duration: 1 }, clip),
  )

export const MIDI_CLIP: Props = { kind: 'midi', view: 'arrangement', start: 0, length: 8 }
