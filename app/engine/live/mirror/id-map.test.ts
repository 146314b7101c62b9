/*
 * Checks that pairing stays one to one and that ids and parameter indexes are translated inside
 * targets, Max mappings and props. The translation cases share one fixture, whose two parameter
 * lists differ in order and length, so an index has to go through the parameter map as well as the
 * id pair.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DocNode, Props } from '@vantoro/core'
import { IdMap, isUnmappedTarget } from './id-map.ts'
import { paramMapResolver } from './param-map-resolver.ts'

const names = (...list: string[]) => list.map((n) => ({ n, min: 0, max: 1 }))

/** L<n> in Live is D<n> in the document; the device's parameter "Gone" is not in the document. */
function pairs(): IdMap {
  const ids = IdMap.from([1, 2, 3, 5, 7, 9].map((n) => [`L${n}`, `D${n}`] as const))
  const props = (...list: string[]): Props => ({ className: 'Echo', params: names(...list) })
  const node = { id: 'D3', type: 'device', parent: 'T', order: 'a0' } as const
  const session: DocNode = { ...node, props: props('On', 'Gain', 'Width') }
  // By name, Live's indexes 0, 2 and 3 become the document's 0, 2 and 1; index 1 has no
  // counterpart.
  const live = { ...node, id: 'L3', props: props('On', 'Gone', 'Width', 'Gain') }
  ids.setParamMaps(
    paramMapResolver(
      (id) => (id === 'D3' ? session : undefined),
      () => live,
    ),
  )
  return ids
}

test('a pair replaces the pairs that either id was in', () => {
  const ids = new IdMap()
  ids.bind('L1', 'D1')
  ids.bind('L2', 'D1')
  assert.deepEqual([ids.pairs(), ids.toLive('D1'), ids.toDoc('L1')], [[['L2', 'D1']], 'L2', 'L1'])
  // Equal ids need no entry, so this bind only removes L2's pair and leaves the map empty.
  ids.bind('L2', 'L2')
  assert.deepEqual([ids.size, ids.toDoc(null)], [0, null])
})

test('ids are translated wherever they stand in a value', () => {
  const ids = pairs()
  // An unmatched index keeps its own number behind "?", and text with nothing before its first
  // colon comes back unchanged.
  const targets = {
    'mixer:send:L7': 'mixer:send:D7',
    'song:tempo': 'song:tempo',
    'L3:2': 'D3:2',
    'L3:3:mod': 'D3:1:mod',
    'L3:1:mod': 'D3:?1:mod',
    'L3:n:abcdef:0.1:Eq8:4': 'D3:n:abcdef:0.1:Eq8:4',
    ':odd': ':odd',
  }
  for (const [live, doc] of Object.entries(targets)) assert.equal(ids.target(live, 'toDoc'), doc)
  assert.equal(ids.target('D3:1', 'toLive'), 'L3:3')
  assert.equal(isUnmappedTarget('D3:?1:mod'), true)

  const maps = {
    '0|L5/slot:L9': '0|D5/slot:D9',
    '1|o:L2': '1|o:D2',
    '2|L5/mixer:send:L7': '2|D5/mixer:send:D7',
    '3|L3:0': '3|D3:0',
    '4|': '4|',
  }
  for (const [live, doc] of Object.entries(maps)) assert.equal(ids.maxMap(live, 'toDoc'), doc)

  const track = { 'send:L7': 1, inType: 't:L2', outType: 'ext', group: null, noStop: ['L9', 4] }
  const translated = {
    'send:D7': 1,
    inType: 't:D2',
    outType: 'ext',
    group: null,
    noStop: ['D9', 4],
  }
  assert.deepEqual(ids.props('track', track, 'toDoc'), translated)
  assert.deepEqual(ids.props('track', translated, 'toLive'), track)

  const dropped: string[] = []
  const device = { 'p:1': 0.1, 'p:3': 0.3, 'ov:p:2': true }
  // Without the id L3 no parameter map is looked up. The dropped `p:1` is Live's key for "Gone";
  // the `p:1` that remains is "Gain", moved from 3.
  const inSession = ids.props('device', device, 'toDoc', 'L3', dropped)
  assert.deepEqual([inSession, dropped], [{ 'p:1': 0.3, 'ov:p:2': true }, ['p:1']])
})
