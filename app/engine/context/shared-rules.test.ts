import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, MAX_SWITCH_FLIPS, laneId, parseFocus } from '@vantoro/core'
import type { Focus, NodeType, PeerInfo, Props } from '@vantoro/core'
import { Shadow } from '../live/index.ts'
import { lanedKeys } from './laned-keys.ts'
import { instrumentLosers, notesInLive } from './live-limits.ts'
import {
  isOfLackingChain,
  isRouteNone,
  routeChannelKey,
  samePoint,
  sameValue,
} from './live-values.ts'
import { SharedSwitches } from './shared-switches.ts'
import { tracksMoved } from './track-changes.ts'

function twoInstruments(): Doc {
  const doc = Doc.empty()
  const add = (type: NodeType, id: string, parent: string, props: Props): unknown =>
    doc.apply({ op: 'create', type, id, parent, order: 'a0', props })
  add('track', 'bass', 'song', { kind: 'midi' })
  for (const id of ['aaaa', 'bbbb'])
    add('device', id, 'bass', { className: 'Drift', kind: 'instrument' })
  return doc
}

test('the later instrument stays, and the greater id on a tie', () => {
  const doc = twoInstruments()
  assert.deepEqual([...instrumentLosers(doc)], ['aaaa'])
  assert.deepEqual([...instrumentLosers(doc, (id) => (id === 'aaaa' ? Infinity : 7))], ['bbbb'])
})

test('a knob that Live rounded counts as the same, and a clip that moved a little late in a song does not', () => {
  const [beat, knob] = ['start', 'p:3']
  assert.ok(sameValue(700, 699.99945, knob) && !sameValue(700, 699.9, knob))
  assert.ok(sameValue(8000.1, Math.fround(8000.1), beat) && !sameValue(8000, 8000.005, beat))
  assert.ok(samePoint([8000, 700], [8000, 699.99945]) && !samePoint([8000, 700], [8000.005, 700]))
})

test("an inner rack's chain isn't taken for one of the rack's own, whatever its layout's signature", () => {
  const live = { 'c:0:name': 'A' }
  const keys = ['c:1:mute', 'c:r0:name', 'c:0:mute', 'c:0a1b2c:0.1.0:mute', 'c:123456:0.1.0:mute']
  assert.deepEqual(
    keys.filter((key) => isOfLackingChain(live, key)),
    ['c:1:mute', 'c:r0:name'],
  )
})

test('Live holds one note of a pitch at a time', () => {
  const note = (id: string, start: number, duration: number, pitch = 60) => ({
    id,
    props: { pitch, start, duration },
  })
  const rest = [note('b', 1, 1 + 1e-10), note('d', 2, 1), note('e', 0.5, 4, 61)]
  assert.deepEqual(notesInLive([note('c', 1, 9), note('a', 0, 2), ...rest]), [
    note('a', 0, 1),
    ...rest,
  ])
})

test('lanes drive keys of their track, its devices and the song', () => {
  const doc = twoInstruments()
  const fromLive = [-63_072_000, 0]
  for (const [parent, target, ...points] of [
    ['bass', 'mixer:speaker', fromLive, [1, 1]],
    // With Live's own point alone it automates nothing.
    ['bass', 'mixer:pan', fromLive],
    ['bass', 'aaaa:3', [1, 1]],
    ['master', 'mixer:tempo', [0, 120]],
  ] as const) {
    const props = { target, kind: 'float', points: points.map((point) => [...point]) }
    doc.apply({ op: 'create', type: 'lane', id: laneId(parent, target), parent, props })
  }
  const keys = ['bass', 'aaaa', 'bbbb', 'song', 'master'].map((id) => [
    ...lanedKeys(doc, doc.get(id)!),
  ])
  assert.deepEqual(keys, [['mute'], ['p:3'], [], ['tempo'], []])
})

test('each kind of routing key has its own value for none, and its own channel', () => {
  const cases = [
    ['x:input_routing_type', 'No Input', 'x:input_routing_channel'],
    ['x:audio_inputs.0.routing_channel', null, undefined],
    ['x:midi_side_chain', 6411357, 'x:midi_side_chain_channel'],
    ['x:carrier_source_channel', 0, undefined],
  ] as const
  for (const [key, none, channel] of cases) {
    assert.deepEqual(
      cases.map(([, value]) => value).filter((value) => isRouteNone(key, value)),
      [none],
    )
    assert.equal(routeChannelKey(key), channel)
  }
  assert.equal(isRouteNone('x:no_side_chain', -1), false)
})

test('a new name counts as a moved track, a new volume doesn’t', () => {
  const track = { id: 'bass', type: 'track', parent: 'song', props: { name: 'Bass' } }
  const shadow = Shadow.from({ nodes: [track], orders: {} })
  const moved = (props: Props): boolean =>
    tracksMoved(shadow, { upserts: [{ ...track, props }], deletes: [], orders: {} })
  assert.deepEqual([moved({ name: 'Sub' }), moved({ name: 'Bass', volume: 1 })], [true, false])
})

test('a switch that was turned on under the highest number can be turned off', () => {
  const [ann, ben] = [new SharedSwitches(), new SharedSwitches()]
  const learn = (who: SharedSwitches, sync: Focus['sync']): unknown =>
    who.learn([{ role: 'editor', focus: parseFocus({ sync }) } as unknown as PeerInfo])
  for (const one of [ann, ben]) learn(one, { play: { on: true, n: MAX_SWITCH_FLIPS } })
  ann.flip('play', false)
  learn(ben, ann.words())
  assert.deepEqual([ann.on('play'), ben.on('play')], [false, false])
})
