// A song of few nodes, one of nearly each kind, and shorthands for operations.
import { SONG_ID, envelopeId, laneId } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import { SCHEMA } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { CheckedDoc } from '../testing/index.ts'
import type { CreateOp, Doc, DocOp, Props } from './index.ts'

export const create = (
  type: NodeType,
  id: string,
  parent = SONG_ID,
  props: Props = {},
  order = 'a0',
): CreateOp => ({ op: 'create', id, type, parent, ...(SCHEMA[type].ordered && { order }), props })

export const set = (id: string, props: Props): DocOp => ({ op: 'set', id, props })
export const remove = (id: string): DocOp => ({ op: 'delete', id })
export const move = (id: string, parent: string, order?: string): DocOp => ({
  op: 'move',
  id,
  parent,
  ...(order !== undefined && { order }),
})

export const lane = (parent: string, target: string, points: Point[] = []): CreateOp =>
  create('lane', laneId(parent, target), parent, { target, kind: 'float', points })
export const envelope = (clip: string, target: string, points: Point[] = []): CreateOp =>
  create('envelope', envelopeId(clip, target), clip, { target, points })

export const sessionClip = (scene: string, kind = 'midi'): Props => ({
  view: 'session',
  kind,
  scene,
  length: 4,
})
export const arrangementClip = (start: number, kind = 'midi'): Props => ({
  view: 'arrangement',
  kind,
  start,
  length: 4,
})
export const NOTE: Props = { pitch: 60, start: 0, duration: 1 }

export function smallSong(): CheckedDoc {
  const song = new CheckedDoc()
  const params = [
    { n: 'On', min: 0, max: 1 },
    { n: 'Cutoff', min: 0, max: 127 },
  ]
  for (const op of [
    create('scene', 'scene1', SONG_ID, {}, 'a1'),
    create('scene', 'scene2', SONG_ID, {}, 'a2'),
    create('scene', 'scene3', SONG_ID, {}, 'a3'),
    create('return', 'reverb', SONG_ID, {}, 'a1'),
    create('return', 'echo', SONG_ID, {}, 'a2'),
    create('track', 'group', SONG_ID, { kind: 'group' }, 'a1'),
    create('track', 'synth', SONG_ID, { kind: 'midi', group: 'group', 'send:reverb': 0.5 }, 'a2'),
    create('track', 'vocals', SONG_ID, { kind: 'audio' }, 'a3'),
    create('device', 'filter', 'synth', { className: 'AutoFilter', params, 'p:1': 64 }),
    create('take', 'take1', 'synth'),
    create('groove', 'swing', SONG_ID, { name: 'Swing' }),
    create('clip', 'verse', 'synth', sessionClip('scene1')),
    create('clip', 'intro', 'synth', arrangementClip(0)),
    create('note', 'note1', 'verse', NOTE),
  ]) {
    const result = song.apply(op)
    if (result.status !== 'applied') throw new Error(JSON.stringify(result))
  }
  return song
}

/** Fails the test when an operation is dropped. */
export function applyAll(doc: Doc, ops: readonly DocOp[]): Doc {
  for (const op of ops) {
    const result = doc.apply(op)
    if (result.status === 'dropped') throw new Error(JSON.stringify(result).slice(0, 500))
  }
  return doc
}
