import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import type { LiveChanges, LiveNode } from '../bridge/index.ts'
import { Shadow } from './shadow.ts'

const node = (type: string, id: string, parent: string | null, props: Props = {}): LiveNode => ({
  id,
  type,
  parent,
  props,
})
const changes = (fields: Partial<LiveChanges>): LiveChanges => ({
  upserts: [],
  deletes: [],
  orders: {},
  ...fields,
})

const mirror = (): Shadow =>
  Shadow.from({
    nodes: [
      node('song', 'song', null),
      node('return', 'R', 'song', { 'send:R': 0 }),
      node('scene', 'S', 'song'),
      node('track', 'A', 'song', { 'send:R': 1, 'sendOn:R': true, 'ov:send:R': false, name: 'A' }),
      node('device', 'D', 'A', { params: Array(12).fill({}), 'p:7': 1, 'p:8': 1, 'ov:p:11': true }),
      node('clip', 'C', 'A', { scene: 'S' }),
      node('note', 'N', 'C'),
    ],
    orders: { tracks: ['A'], 'devices:A': ['D'], 'takes:A': [] },
  })

test('a delete cascades to the objects that depend on it', () => {
  const shadow = mirror()
  const touched = shadow.apply(changes({ deletes: ['A'] }))
  assert.deepEqual([...touched].toSorted(), ['A', 'C', 'D', 'N'])
  assert.deepEqual([...shadow.orders.keys()], ['tracks'])

  const other = mirror()
  assert.deepEqual([...other.apply(changes({ deletes: ['R'] }))], ['R'])
  assert.deepEqual(other.get('A')?.props, { name: 'A' })
  assert.deepEqual([...other.apply(changes({ deletes: ['S'] }))].toSorted(), ['C', 'N', 'S'])
})

test('an update changes what it names; a shorter list of parameters takes their values', () => {
  const shadow = mirror()
  const params = Array<object>(8).fill({}) as Props[]
  shadow.apply(changes({ upserts: [node('device', 'D', 'R', { params })] }))
  assert.deepEqual(shadow.get('D'), node('device', 'D', 'R', { params, 'p:7': 1 }))
  assert.deepEqual([shadow.children('A', 'device'), shadow.children('R')], [[], [shadow.get('D')]])
  const evil = JSON.parse('{"__proto__":{"name":"x"}}') as Props
  shadow.apply(changes({ upserts: [node('device', 'D', 'R', evil)] }))
  assert.equal(shadow.get('D')?.props.name, undefined)
  const taken = shadow.snapshot()
  const copy = Shadow.from({ ...taken, nodes: taken.nodes.flat() })
  assert.deepEqual(copy.snapshot(), taken)
})

test('an answer does not bring back what Live deleted after it', () => {
  const shadow = mirror()
  const answer = changes({
    seq: 40,
    upserts: [
      node('clip', 'C', 'A', { name: 'x' }),
      node('track', 'B', 'song'),
      node('device', 'E', 'B'),
      node('note', 'N2', 'C'),
      node('note', 'N', 'C'),
    ],
    orders: { tracks: ['A', 'B'], 'devices:B': ['E'], 'devices:A': ['D'] },
  })
  assert.equal(shadow.withoutOvertaken({ ...answer, seq: 99 }).upserts.length, 5)
  // B was made by the batch that this answers, and deleted before the mirror ever held it.
  shadow.apply(changes({ seq: 41, deletes: ['B', 'N'] }))
  const kept = shadow.withoutOvertaken(answer)
  assert.deepEqual(
    kept.upserts.map(({ id }) => id),
    ['C', 'N2'],
  )
  assert.deepEqual(kept.orders, { tracks: ['A'], 'devices:A': ['D'] })

  const good = changes({ seq: 42, upserts: [node('track', 'B', 'song')] })
  assert.equal(shadow.withoutOvertaken(good), good, 'undone since')
})

test('a clip that left a track or a scene before that was deleted keeps its notes', () => {
  const clip = { id: 'clip', type: 'clip', parent: 'old', props: { scene: 'intro', name: 'Riff' } }
  const cases = [
    { deletes: ['old'], upserts: [{ ...clip, parent: 'new', props: {} }] },
    { deletes: ['intro'], upserts: [{ ...clip, props: { scene: 'verse' } }] },
  ]
  for (const changes of cases) {
    const nodes = [
      { id: 'intro', type: 'scene', parent: 'song', props: {} },
      ...['old', 'new'].map((id) => ({ id, type: 'track', parent: 'song', props: {} })),
      clip,
      { id: 'note', type: 'note', parent: 'clip', props: {} },
    ]
    const shadow = Shadow.from({ nodes, orders: {} })
    shadow.apply({ ...changes, orders: {} })
    assert.deepEqual([shadow.prop('clip', 'name'), shadow.has('note')], ['Riff', true])
  }
})

test('a snapshot stays as it was while the mirror changes', () => {
  const track = { id: 't001', type: 'track', parent: 'song', props: { name: 'Keys', pan: 0 } }
  const shadow = Shadow.from({ nodes: [track], orders: {} })
  const taken = shadow.snapshot()
  shadow.upsert({ ...track, props: { name: 'Lead' } })
  shadow.forgetProp('t001', 'pan')
  assert.deepEqual([taken.nodes.flat(), shadow.get('t001')?.props], [[track], { name: 'Lead' }])

  // Each one builds on the one before, and is the mirror of its moment all the same.
  const steps = [
    changes({ upserts: [node('clip', 'C', 't001'), node('note', 'N', 'C', { pitch: 60 })] }),
    changes({ upserts: [node('track', 'B', 'song'), node('clip', 'C', 'B')] }),
    changes({ upserts: [node('note', 'N', 'C', { pitch: 61 })], deletes: ['t001'] }),
    changes({ upserts: [node('note', 'N', 'C', { pitch: 62 })], deletes: ['N'] }),
    changes({ deletes: ['C'] }),
  ]
  const moments = steps.map((step) => {
    shadow.apply(step)
    const nodes = structuredClone([...shadow.nodes.values()])
    assert.deepEqual(
      [...shadow.exceptNotes()],
      nodes.filter(({ type }) => type !== 'note'),
    )
    return [shadow.snapshot().nodes.flat(), nodes]
  })
  for (const [snapshot, mirror] of moments) assert.deepEqual(snapshot, mirror)
})
