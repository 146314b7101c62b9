import assert from 'node:assert/strict'
import { test } from 'node:test'
import { laneId } from '../base/index.ts'
import { Doc } from '../document/index.ts'
import type { CreateOp, DocOp, Props } from '../document/index.ts'
import { applyAll, set } from '../document/small-song.testing.ts'
import type { NodeType } from '../schema/index.ts'
import { randomOp, randomSong, seededRandom } from '../testing/index.ts'
import type { SeededRandom } from '../testing/index.ts'
import { keptOps } from './kept-ops.ts'
import { inverseOps, recreateOps } from './recreate.ts'

const CLIP: Props = { kind: 'midi', view: 'arrangement', start: 0, length: 4 }

const create = (type: NodeType, id: string, parent: string, props: Props = {}): CreateOp => {
  return { op: 'create', id, type, parent, order: 'a0', props }
}

const LANE = create('lane', laneId('t001', 'mixer:pan'), 't001', {
  target: 'mixer:pan',
  kind: 'float',
  points: [
    [0, 0],
    [2, 0.2],
    [3, 0.3],
  ],
})

function docOf(...ops: DocOp[]): Doc {
  const doc = Doc.empty()
  applyAll(doc, ops)
  return doc
}

/** A song that several people worked on for a while. */
function livelySong(random: SeededRandom): Doc {
  const doc = randomSong(random, 250)
  for (let i = 0; i < 250; i++) {
    const op = randomOp(random, doc)
    // A move may leave what no `create` may make: notes in an audio clip, a device's envelope elsewhere.
    if (op.op !== 'move' || op.parent === doc.get(op.id)?.parent) doc.apply(op)
  }
  return doc
}

test('a delete that is undone leaves the document as it was', () => {
  for (let seed = 1; seed <= 40; seed++) {
    const random = seededRandom(seed)
    const doc = livelySong(random)
    const before = doc.checksum()
    for (const { id } of random.shuffle(doc.all()).slice(0, 20)) {
      if (id === 'song' || id === 'master') continue
      const ops = recreateOps(doc, id)
      doc.apply({ op: 'delete', id })
      applyAll(doc, ops)
      assert.equal(doc.checksum(), before, `seed ${seed}, ${doc.get(id)?.type} ${id}`)
    }
  }
})

test('held operations still apply after someone else deleted what they need', () => {
  let kept = 0
  for (let seed = 1; seed <= 40; seed++) {
    const random = seededRandom(seed)
    const view = livelySong(random)
    const held: DocOp[] = []
    const trial = view.clone()
    while (held.length < 12) {
      const op = randomOp(random, trial)
      const isPlain = op.op !== 'move' && op.op !== 'delete'
      if (isPlain && trial.apply(op).status === 'applied') held.push(op)
    }
    const around = held.flatMap(({ id }) => {
      const node = trial.get(id)!
      return [id, node.parent, node.props.scene, trial.get(node.parent ?? '')?.parent]
    })
    for (const id of new Set(around)) {
      if (typeof id !== 'string' || !view.get(id)?.parent || id === 'master') continue
      const doc = view.clone()
      const ops = keptOps(view, held, doc.deletionEffects(id).deleted)
      doc.apply({ op: 'delete', id })
      applyAll(doc, [...(ops ?? []), ...held])
      if (ops) kept++
    }
  }
  assert.ok(kept > 100, `only ${kept} deletes mattered`)
})

test('what a delete cleared on others is given back at the end', () => {
  const doc = docOf(
    create('return', 'r001', 'song'),
    create('track', 'g001', 'song', { kind: 'group' }),
    create('track', 't001', 'song', { kind: 'midi', group: 'g001', 'send:r001': 1 }),
    create('groove', 'gr01', 'song', { name: 'Swing' }),
    create('clip', 'c001', 't001', { ...CLIP, groove: 'Swing', grooveId: 'gr01' }),
    set('song', { groove: 0.5, defaultGroove: 'Swing', defaultGrooveId: 'gr01' }),
  )
  const restored = (id: string) => recreateOps(doc, id).filter((op) => op.op === 'set')
  assert.deepEqual(restored('r001'), [set('t001', { 'send:r001': 1 })])
  assert.deepEqual(restored('g001'), [set('t001', { group: 'g001' })])
  // The song's own "groove" is the global amount: undoing a delete leaves it alone.
  assert.deepEqual(restored('gr01'), [
    set('song', { defaultGroove: 'Swing', defaultGrooveId: 'gr01' }),
    set('c001', { groove: 'Swing', grooveId: 'gr01' }),
  ])
  // A track's references wait until all that they name exists.
  assert.deepEqual(restored('t001'), [set('t001', { group: 'g001', 'send:r001': 1 })])
  assert.deepEqual(recreateOps(doc, 'gone'), [])
})

test('inverse operations are computed from the state before them', () => {
  const doc = docOf(
    create('track', 't001', 'song', { kind: 'midi', name: 'Bass' }),
    create('clip', 'c001', 't001', CLIP),
    LANE,
  )
  const cases: [ops: DocOp[], inverse: DocOp[]][] = [
    [
      [create('track', 't002', 'song', { kind: 'midi' }), create('clip', 'c002', 't002', CLIP)],
      [{ op: 'delete', id: 't002' }],
    ],
    // The clip is back where it was before the track goes that it was moved to.
    [
      [
        create('track', 't002', 'song', { kind: 'midi' }),
        { op: 'move', id: 'c001', parent: 't002' },
      ],
      [
        { op: 'move', id: 'c001', parent: 't001' },
        { op: 'delete', id: 't002' },
      ],
    ],
    // The track is back before the clip returns that had been moved out of it.
    [
      [
        { op: 'move', id: 'c001', parent: 't002' },
        { op: 'delete', id: 't001' },
      ],
      [...recreateOps(doc, 't001'), { op: 'move', id: 'c001', parent: 't001' }],
    ],
    // A clip that was there before the operations stays, and the new note in it goes.
    [
      [create('clip', 'c001', 't001', CLIP), create('note', 'n001', 'c001')],
      [{ op: 'delete', id: 'n001' }],
    ],
    [[set('t001', { name: 'Sub', mute: true })], [set('t001', { name: 'Bass' })]],
    [[set('t001', { mute: true, constructor: 1 }), set('gone', { mute: true })], []],
    [
      [{ op: 'splice', id: LANE.id, from: 1, to: 2, points: [[1, 1]] }],
      [{ op: 'splice', id: LANE.id, from: 1, to: 2, points: [[2, 0.2]] }],
    ],
    [[{ op: 'move', id: 'c001', parent: 't002' }], [{ op: 'move', id: 'c001', parent: 't001' }]],
    [
      [{ op: 'delete', id: 'c001' }],
      [{ op: 'create', id: 'c001', type: 'clip', parent: 't001', props: CLIP }],
    ],
  ]
  for (const [ops, inverse] of cases) assert.deepEqual(inverseOps(doc, ops), inverse)
})

test('only what held operations touch is made again', () => {
  const doc = docOf(
    create('track', 't001', 'song', { kind: 'midi' }),
    create('clip', 'c001', 't001', CLIP),
    create('clip', 'c002', 't001', CLIP),
    create('device', 'd001', 't001', { className: 'Eq8' }),
  )
  const { deleted } = doc.deletionEffects('t001')
  const made = (...ops: DocOp[]) => keptOps(doc, ops, deleted)?.map(({ id }) => id) ?? null
  // Without the devices of its track a clip would sound otherwise, or not at all.
  assert.deepEqual(made(set('c001', { name: 'Solo' })), ['t001', 'd001', 'c001'])
  assert.deepEqual(made(create('device', 'd002', 't001', { className: 'Eq8' })), ['t001', 'd001'])
  assert.equal(made(set('song', { tempo: 90 }), { op: 'delete', id: 'c001' }), null)
  // What a return or a group track is made again with is no work in the tracks that refer to it.
  const group = create('track', 'g001', 'song', { kind: 'group' })
  const references = set('t001', { 'send:r001': 1, group: 'g001' })
  assert.equal(made(create('return', 'r001', 'song'), group, references), null)
})
