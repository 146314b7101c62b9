import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, envelopeId } from '@vantoro/core'
import type { DocOp, Props } from '@vantoro/core'
import type { LiveNode } from '../bridge/index.ts'
import { createOp, docProps, orderKeyFor } from './doc-values.ts'
import { IdMap } from './id-map.ts'
import { liveToDoc } from './live-to-doc.ts'
import { keysInOrder, longestIncreasing } from './longest-increasing.ts'
import { Shadow } from './shadow.ts'

const node = (type: string, id: string, parent: string | null, props: Props = {}): LiveNode => ({
  id,
  type,
  parent,
  props,
})
const track = (id: string, props: Props = {}) =>
  node('track', id, 'song', { kind: 'midi', ...props })
const applied = (doc: Doc, ...ops: (DocOp | null)[]): void => {
  for (const op of ops) assert.equal(op && doc.apply(op).status, 'applied', JSON.stringify(op))
}
const params = (...list: string[]) => list.map((n) => ({ n, min: 0, max: 1 }))

test("Live's values become valid ones of the document", () => {
  const ids = new IdMap()
  const raw = {
    volume: 1.2,
    name: 'x'.repeat(255) + '🎹',
    _path: '/a',
    odd: 1,
    mute: 'yes',
    kind: 'midi',
  }
  const name = 'x'.repeat(255)
  assert.deepEqual(docProps(ids, 'track', raw, false), { volume: 1, name, kind: 'midi' })
  const held = (_: string, key: string): boolean => key === 'name'
  assert.deepEqual(docProps(ids, 'track', raw, true, { held }), { volume: 1, kind: 'midi' })
  assert.deepEqual(docProps(ids, 'clip', { pitchCoarse: 2.5, view: 'session' }, true), {
    pitchCoarse: 3,
  })
  const dropped: string[] = []
  docProps(ids, 'device', { 'mx:a': '0|dddd:?4' }, true, { dropped })
  assert.deepEqual(dropped, ['mx:a'])
})

test('a new object is ordered between its neighbours and gets a valid name', () => {
  const ids = IdMap.from([['liveA', 'docA']])
  const nodes = [
    node('song', 'song', null),
    track('liveA'),
    track('newB', { inType: 'ext' }),
    track('docC'),
  ]
  const shadow = Shadow.from({ nodes, orders: { tracks: ['liveA', 'newB', 'docC'] } })
  const doc = Doc.empty()
  const known = (id: string, order: string): DocOp => ({
    op: 'create',
    id,
    type: 'track',
    parent: 'song',
    order,
    props: { kind: 'midi' },
  })
  applied(doc, known('docA', 'a1'), known('docC', 'a2'))
  const op = createOp(ids, shadow, doc, shadow.get('newB')!)!
  assert.deepEqual(op, { ...known('newB', op.order!), props: { kind: 'midi' } })
  assert.ok(op.order! > 'a1' && op.order! < 'a2')
  applied(doc, op, { op: 'set', id: 'docA', props: docProps(ids, 'track', { name: 'Sub' }, true) })

  // The document has the neighbours the other way round.
  applied(doc, { op: 'move', id: 'docA', parent: 'song', order: 'a3' })
  assert.ok(orderKeyFor(ids, shadow, doc, shadow.get('newB')!) > 'a3')
})

test('a new order moves the fewest siblings', () => {
  assert.deepEqual(longestIncreasing(['a', 'c', 'b', 'd']), new Set([3, 2, 0]))
  assert.deepEqual(longestIncreasing([]), new Set())
  const known = (id: string, order: string | null) => ({ id, order })
  const added = known('x', null)
  const [c, d] = [known('c', 'a2'), known('d', 'a2')]
  const keys = keysInOrder([known('a', 'a1'), known('b', 'a3'), added, c, d, known('e', 'a4')])
  assert.deepEqual([keys[0], ...keys.slice(3)], ['a1', 'a2', 'a2', 'a4'])
  assert.deepEqual(keys.toSorted(), keys)
  assert.equal(new Set(keys).size, 5)
  for (const row of [
    [d, c],
    [c, added, d],
  ]) {
    const apart = keysInOrder(row)
    assert.deepEqual([...new Set(apart)].toSorted(), apart)
  }
})

test("Live's Set as a document differs from the session's only in what differs", () => {
  const nodes = [
    node('song', 'song', null, { tempo: 120 }),
    node('master', 'master', 'song', { volume: 0.5 }),
    track('liveA', { name: 'A', 'send:rrrr': 0.5, group: 'gggg', inType: 'ext' }),
    node('track', 'gggg', 'song', { kind: 'group' }),
    node('return', 'rrrr', 'song', { 'send:rrrr': 0.1 }),
    node('scene', 'ssss', 'song'),
    node('clip', 'liveC', 'liveA', { view: 'session', kind: 'midi', length: 4, scene: 'ssss' }),
    node('note', 'nnnn', 'liveC', { pitch: 60, start: 0, duration: 1 }),
    node('envelope', envelopeId('liveC', 'liveD:2'), 'liveC', { target: 'liveD:2', points: [] }),
    node('device', 'liveD', 'liveA', {
      className: 'Echo',
      params: params('On', 'New', 'Gain'),
      'p:1': 0.1,
      'p:2': 0.2,
    }),
  ]
  const shadow = Shadow.from({
    nodes,
    orders: {
      tracks: ['gggg', 'liveA'],
      returns: ['rrrr'],
      scenes: ['ssss'],
      'devices:liveA': ['liveD'],
    },
  })
  const ids = IdMap.from([
    ['liveA', 'docA'],
    ['liveC', 'docC'],
    ['liveD', 'docD'],
  ])
  const first = liveToDoc(shadow, ids, Doc.empty())
  assert.equal(first.size, 10)
  assert.equal(first.sessionClipAt('docA', 'ssss')?.id, 'docC')
  assert.equal(first.get('docA')?.props.inType, undefined, "this computer's own input")

  // The session counts the device's knobs by the list of another Live.
  const session = first.clone()
  applied(session, {
    op: 'set',
    id: 'docD',
    props: { params: params('On', 'Gain') as never, 'p:1': 0.2 },
  })
  session.unset('docD', ['p:2'])
  const envelope = envelopeId('docC', 'docD:1')
  applied(
    session,
    { op: 'delete', id: envelopeId('docC', 'docD:2') },
    {
      op: 'create',
      id: envelope,
      type: 'envelope',
      parent: 'docC',
      props: { target: 'docD:1', points: [] },
    },
  )
  const again = liveToDoc(shadow, ids, session)
  assert.equal(again.checksum(), session.checksum())

  shadow.apply({
    upserts: [track('liveB')],
    deletes: [],
    orders: { tracks: ['liveB', 'gggg', 'liveA'] },
  })
  const changed = liveToDoc(shadow, ids, session)
  assert.deepEqual(
    changed.children('song', 'track').map(({ id }) => id),
    ['liveB', 'gggg', 'docA'],
  )
  for (const id of ['gggg', 'docA']) assert.equal(changed.get(id)?.order, session.get(id)?.order)
})
