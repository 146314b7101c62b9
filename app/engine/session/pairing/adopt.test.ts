import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, deriveId, keysBetween } from '@vantoro/core'
import type { NodeType, Props } from '@vantoro/core'
import { IdMap, Shadow } from '../../live/index.ts'
import { adopt, matchConfidence } from './index.ts'

type Row = [id: string, type: NodeType, parent: string, props: Props]

const track = (id: string, name: string, kind = 'midi'): Row => [
  id,
  'track',
  'song',
  { name, kind },
]
const unnamed = (id: string, name: string): Row => [
  id,
  'track',
  'song',
  { name, nameOwn: '', kind: 'midi' },
]
const scene = (id: string): Row => [id, 'scene', 'song', {}]
const clip = (id: string, parent: string, scene: string): Row => [
  id,
  'clip',
  parent,
  { kind: 'midi', view: 'session', scene, length: 4 },
]
const lain = (id: string, parent: string, start: number, name = 'Loop', length = 4): Row => [
  id,
  'clip',
  parent,
  { kind: 'midi', view: 'arrangement', start, length, name },
]
const sample = (id: string, start: number, length: number, seconds: number): Row => [
  id,
  'clip',
  'drum',
  {
    kind: 'audio',
    view: 'arrangement',
    start,
    length,
    warps: [
      [0, 0],
      [4, seconds],
    ],
  },
]
const plugin = (id: string, parent: string, insertName: string, props: Props = {}): Row => [
  id,
  'device',
  parent,
  { className: 'PluginDevice', name: 'FX', insertName, ...props },
]
const groove = (id: string, name: string): Row => [id, 'groove', 'song', { name }]
const locator = (id: string, time: number, name: string): Row => [
  id,
  'locator',
  'song',
  { time, name },
]
const note = (id: string, parent: string, start: number): Row => [
  id,
  'note',
  parent,
  { pitch: 60, start, duration: 1, velocity: 100 },
]

function adopted(nodes: Row[], objects: Row[], options?: Parameters<typeof adopt>[3]) {
  const doc = Doc.empty()
  const keys = keysBetween(null, null, nodes.length)
  for (const [place, [id, type, parent, props]] of nodes.entries()) {
    const order = Shadow.orderKey(type, parent) ? keys[place]! : null
    equal(doc.apply({ op: 'create', id, type, parent, order, props }).status, 'applied', id)
  }
  const shadow = new Shadow()
  for (const [id, type, parent, props] of objects) {
    shadow.upsert({ id, type, parent, props })
    const key = Shadow.orderKey(type, parent)
    if (key) shadow.orders.set(key, [...(shadow.orders.get(key) ?? []), id])
  }
  const ids = new IdMap()
  adopt(doc, shadow, ids, options)
  return [Object.fromEntries(ids.pairs()), matchConfidence(doc, ids, shadow)]
}

const CASES: [name: string, nodes: Row[], objects: Row[], pairs: object, confidence: number][] = [
  [
    'a name that occurs once wins over the order',
    [track('keys', 'Keys'), track('bass', 'Bass')],
    [track('one', 'Bass'), track('two', 'Keys')],
    { one: 'bass', two: 'keys' },
    1,
  ],
  [
    'the number in an automatic name says nothing',
    [unnamed('keys', '1-Keys'), unnamed('bass', '2-Bass'), unnamed('lead', '3-Lead')],
    [unnamed('one', '1-Bass'), unnamed('two', '2-Lead')],
    { one: 'bass', two: 'lead' },
    2 / 3,
  ],
  [
    'tracks of one name pair in order, never across kinds and never backwards',
    [track('keys', 'A'), track('drum', 'A', 'audio')],
    [track('one', 'A', 'audio'), track('two', 'A')],
    { two: 'keys' },
    0.5,
  ],
  [
    'locators that moved with time are known by their names, and a renamed one by its place',
    [locator('vers', 8, 'Verse'), locator('solo', 12, 'Solo'), locator('end1', 40, 'End')],
    [locator('one', 12, 'Verse'), locator('two', 16, 'Solo'), locator('three', 40, 'Coda')],
    { one: 'vers', two: 'solo', three: 'end1' },
    1,
  ],
  [
    'grooves pair by a name that occurs once, which may be empty',
    [groove('extr', ''), groove('swin', 'Swing'), groove('soft', 'Swing')],
    [groove('one', 'Swing'), groove('two', '')],
    { two: 'extr' },
    1,
  ],
  [
    'equal ids pair whatever their names',
    [track('keys', 'Keys')],
    [track('one', 'Keys'), track('keys', 'Renamed')],
    {},
    1,
  ],
  [
    'a clip pairs within its scene, and its notes after rounding',
    [track('keys', 'K'), scene('sce1'), scene('sce2'), clip('clip', 'keys', 'sce2')].concat([
      note('not1', 'clip', 1),
      note('not2', 'clip', 2),
    ]),
    [track('keys', 'K'), scene('s1'), scene('s2'), clip('c1', 'keys', 's1')].concat([
      clip('c2', 'keys', 's2'),
      note('n1', 'c2', 2.0000001),
      note('n2', 'c2', 1.001),
    ]),
    { s1: 'sce1', s2: 'sce2', c2: 'clip', n1: 'not2' },
    1,
  ],
  [
    'a note pairs only within its clip, whatever its id',
    [track('keys', 'K'), scene('sce1'), scene('sce2'), clip('clip', 'keys', 'sce1')].concat([
      clip('riff', 'keys', 'sce2'),
      note('not1', 'clip', 1),
    ]),
    [track('keys', 'K'), scene('sce1'), scene('sce2'), clip('c2', 'keys', 'sce2')].concat([
      note('not1', 'c2', 2),
    ]),
    { c2: 'riff', not1: deriveId('not1', 'apart', 'c2') },
    1,
  ],
  [
    'a clip pairs in whatever scene or at whatever time its content lies, and a changed one in its place',
    [track('keys', 'K'), scene('sce1'), scene('sce2'), clip('riff', 'keys', 'sce1')].concat([
      note('not1', 'riff', 1),
      lain('vers', 'keys', 0, 'Verse'),
      lain('chor', 'keys', 8, 'Chorus'),
      lain('solo', 'keys', 16, 'Solo'),
    ]),
    [track('keys', 'K'), scene('sce1'), scene('sce2'), clip('c1', 'keys', 'sce2')].concat([
      note('n1', 'c1', 1),
      lain('c2', 'keys', 8, 'Verse'),
      lain('c3', 'keys', 0, 'Chorus'),
      lain('c4', 'keys', 16, 'Solo, softer'),
    ]),
    { c1: 'riff', n1: 'not1', c2: 'vers', c3: 'chor', c4: 'solo' },
    1,
  ],
  [
    'a sample that another one was put over is not taken for that',
    [track('drum', 'D', 'audio'), sample('kick', 0, 4, 2)],
    [track('drum', 'D', 'audio'), sample('one', 0, 3, 2), sample('two', 3, 4, 1.5)],
    { one: 'kick' },
    1,
  ],
  [
    'a clip that was put in the place of another is a new one, unlike one that was edited',
    [track('keys', 'K'), lain('vers', 'keys', 0, 'Verse'), note('not1', 'vers', 1)].concat([
      lain('chor', 'keys', 8, 'Chorus'),
      note('not2', 'chor', 1),
      lain('solo', 'keys', 16, 'Solo'),
      note('not3', 'solo', 1),
      lain('last', 'keys', 24, ''),
      note('not4', 'last', 1),
      lain('fast', 'keys', 32, ''),
      note('not5', 'fast', 1),
    ]),
    [track('keys', 'K'), lain('c1', 'keys', 0, 'Intro'), note('n1', 'c1', 2)].concat([
      lain('c2', 'keys', 8, 'Chorus, again'),
      note('n2', 'c2', 1),
      lain('c3', 'keys', 16, 'Without notes'),
      lain('c4', 'keys', 26, '', 2),
      note('n4', 'c4', 3),
      lain('c5', 'keys', 32, '', 2),
      note('n5', 'c5', 0.5),
    ]),
    { c2: 'chor', n2: 'not2', c5: 'fast' },
    1,
  ],
  [
    'a clip that was joined out of two is a new one, unlike one that was drawn out over another',
    [
      track('keys', 'K'),
      track('drum', 'D'),
      lain('vers', 'keys', 0),
      note('not1', 'vers', 1),
    ].concat([
      lain('chor', 'keys', 4),
      note('not2', 'chor', 1),
      lain('lop1', 'drum', 0),
      note('not3', 'lop1', 1),
      lain('lop2', 'drum', 4),
      note('not4', 'lop2', 1),
    ]),
    [track('keys', 'K'), track('drum', 'D'), lain('c1', 'keys', 0, 'Loop', 8)].concat([
      note('n1', 'c1', 1),
      note('n2', 'c1', 5),
      lain('c2', 'drum', 0, 'Loop', 8),
      note('n3', 'c2', 1),
    ]),
    { c2: 'lop1', n3: 'not3' },
    1,
  ],
  [
    'a clip that was copied and then edited is the one in its place, and one that was cut is where its beginning is',
    [track('keys', 'K'), lain('vers', 'keys', 0, 'Verse'), lain('solo', 'keys', 8, 'Solo')].concat(
      [1, 2, 3].map((start) => note(`not${start}`, 'vers', start)),
      [1, 3].map((start) => note(`sol${start}`, 'solo', start)),
    ),
    [track('keys', 'K'), lain('c1', 'keys', 0, 'Verse'), lain('c2', 'keys', 4, 'Verse')].concat(
      [1, 2].map((start) => note(`a${start}`, 'c1', start)),
      [1, 2, 3].map((start) => note(`b${start}`, 'c2', start)),
      [['c3', 40, 0] as const, ['c4', 10, 2] as const].flatMap(([id, start, startMarker]) => [
        [id, 'clip', 'keys', { ...lain(id, 'keys', start, 'Solo', 2)[3], startMarker }] as Row,
        ...[1, 3].map((beat) => note(`${id}${beat}`, id, beat)),
      ]),
    ),
    { c1: 'vers', a1: 'not1', a2: 'not2', c3: 'solo', c31: 'sol1', c33: 'sol3' },
    1,
  ],
  [
    'identical loops pair as the clips beside them have moved, also those of other tracks',
    [track('keys', 'K'), track('drum', 'D'), lain('vers', 'keys', 0, 'Verse')].concat([
      lain('chor', 'keys', 8, 'Chorus'),
      lain('lop1', 'drum', 0),
      lain('lop2', 'drum', 4),
      lain('lop3', 'drum', 8),
      lain('lop4', 'drum', 12),
    ]),
    // The second half of the verse was deleted.
    [track('keys', 'K'), track('drum', 'D'), lain('c1', 'keys', 0, 'Verse')].concat([
      lain('c2', 'keys', 4, 'Chorus'),
      lain('l1', 'drum', 0),
      lain('l3', 'drum', 4),
      lain('l4', 'drum', 8),
    ]),
    { c1: 'vers', c2: 'chor', l1: 'lop1', l3: 'lop3', l4: 'lop4' },
    1,
  ],
  [
    'of two identical clips that may lie at one place beside deleted time, it is the first',
    [track('keys', 'K'), track('drum', 'D'), lain('vers', 'keys', 0, 'Verse')].concat([
      lain('chor', 'keys', 8, 'Chorus'),
      lain('hit1', 'drum', 7, 'Hit', 0.5),
      lain('hit2', 'drum', 5, 'Hit', 0.5),
    ]),
    [track('keys', 'K'), track('drum', 'D'), lain('c1', 'keys', 0, 'Verse')].concat([
      lain('c2', 'keys', 6, 'Chorus'),
      lain('h1', 'drum', 5, 'Hit', 0.5),
    ]),
    { c1: 'vers', c2: 'chor', h1: 'hit2' },
    1,
  ],
  [
    'identical loops in time that was duplicated are those that stand where they did',
    [track('keys', 'K'), track('drum', 'D'), lain('vers', 'keys', 0, 'Verse')].concat(
      [lain('chor', 'keys', 16, 'Chorus')],
      [0, 4, 8, 12, 16].map((start) => lain(`lop${start}`, 'drum', start)),
    ),
    // From 8 to 16.
    [track('keys', 'K'), track('drum', 'D'), lain('c1', 'keys', 0, 'Verse')].concat(
      [lain('c2', 'keys', 24, 'Chorus')],
      [0, 4, 8, 12, 16, 20, 24].map((start) => lain(`l${start}`, 'drum', start)),
    ),
    {
      c1: 'vers',
      c2: 'chor',
      l0: 'lop0',
      l4: 'lop4',
      l8: 'lop8',
      l12: 'lop12',
      l24: 'lop16',
    },
    1,
  ],
  ...(
    [
      // Four beats were inserted at 8, and filled with another loop.
      [[0, 4, 8, 12, 16], [12, 4], { l0: 'lop0', l4: 'lop4', l12: 'lop8', l16: 'lop12' }],
      // Those from 4 to 8 were deleted.
      [[0, 4, 8], [4, -4], { l0: 'lop0', l4: 'lop8', l8: 'lop12' }],
    ] as const
  ).map(([loops, [at, by], pairs]): (typeof CASES)[number] => [
    `of identical loops alone, those move ${by} beats that lie behind time which has cut a long clip`,
    [track('keys', 'K'), track('drum', 'D'), lain('pads', 'keys', 0, 'Pad', 16)].concat(
      [note('not1', 'pads', 1)],
      [12, 4, 0, 8].map((start) => lain(`lop${start}`, 'drum', start)),
    ),
    [track('keys', 'K'), track('drum', 'D'), lain('c1', 'keys', 0, 'Pad', by > 0 ? 8 : 4)].concat(
      [note('n1', 'c1', 1), note('n2', 'c2', 1)],
      [['c2', 'clip', 'keys', { ...lain('c2', 'keys', at, 'Pad', 8)[3], startMarker: 8 }]],
      loops.map((start) => lain(`l${start}`, 'drum', start)),
    ),
    { c1: 'pads', n1: 'not1', ...pairs },
    1,
  ]),
  [
    'of loops that are all alike, those behind inserted time moved if the locators did',
    [
      track('drum', 'D'),
      ...[0, 4, 8, 12].map((start) => lain(`lop${start}`, 'drum', start)),
    ].concat([locator('vers', 4, 'Verse'), locator('solo', 8, 'Solo')]),
    [track('drum', 'D'), ...[0, 8, 12, 16].map((start) => lain(`l${start}`, 'drum', start))].concat(
      [locator('one', 8, 'Verse'), locator('two', 12, 'Solo')],
    ),
    { one: 'vers', two: 'solo', l0: 'lop0', l8: 'lop4', l12: 'lop8', l16: 'lop12' },
    1,
  ],
  [
    'loops that are all alike have kept their order where as many are there as before',
    [track('drum', 'D'), ...[0, 8, 12, 4].map((start) => lain(`lop${start}`, 'drum', start))],
    [track('drum', 'D'), ...[0, 6, 10, 14].map((start) => lain(`l${start}`, 'drum', start))],
    { l0: 'lop0', l6: 'lop4', l10: 'lop8', l14: 'lop12' },
    1,
  ],
  [
    'loops that are all alike have moved behind the one whose beginning was deleted',
    [track('drum', 'D')].concat(
      [0, 4, 8, 12].flatMap((start) => [
        lain(`lop${start}`, 'drum', start),
        note(`not${start}`, `lop${start}`, 3),
      ]),
    ),
    [track('drum', 'D')].concat(
      ([[0], [4, 2], [6], [10]] as const).flatMap(([start, length = 4]) => [
        [
          'l' + start,
          'clip',
          'drum',
          { ...lain('', '', start, 'Loop', length)[3], startMarker: 4 - length },
        ],
        note(`n${start}`, `l${start}`, 3),
      ]),
    ),
    {
      l0: 'lop0',
      n0: 'not0',
      l4: 'lop4',
      n4: 'not4',
      l6: 'lop8',
      n6: 'not8',
      l10: 'lop12',
      n10: 'not12',
    },
    1,
  ],
  [
    'a loop that was cut is its first piece, although another one was copied as well',
    [track('drum', 'D')].concat(
      [0, 4, 8].flatMap((start) => [
        lain(`lop${start}`, 'drum', start),
        note(`not${start}`, `lop${start}`, 1),
      ]),
    ),
    [track('drum', 'D')].concat(
      ([[0], [4, 1], [8], [12]] as const).flatMap(([start, length]) => [
        lain(`l${start}`, 'drum', start, undefined, length),
        note(`n${start}`, `l${start}`, 1),
      ]),
    ),
    { l0: 'lop0', n0: 'not0', l4: 'lop4', n4: 'not4', l8: 'lop8', n8: 'not8' },
    1,
  ],
  [
    'a clip that lies on another track is known by its notes, unless others there have them too',
    [track('keys', 'Keys'), track('bass', 'Bass'), lain('vers', 'keys', 0)].concat([
      note('not1', 'vers', 1),
      lain('lop1', 'keys', 4),
      note('not2', 'lop1', 2),
    ]),
    [track('one', 'Keys'), track('two', 'Bass'), lain('c1', 'two', 8), note('n1', 'c1', 1)].concat(
      [12, 16].flatMap((start) => [
        lain(`l${start}`, 'two', start),
        note(`n${start}`, `l${start}`, 2),
      ]),
    ),
    { one: 'keys', two: 'bass', c1: 'vers', n1: 'not1' },
    1,
  ],
  [
    'a plug-in pairs by its id, and by the name that inserts it while its id is unread',
    [track('keys', 'K'), plugin('glas', 'keys', 'Glass'), plugin('smok', 'keys', 'Smoke')].concat([
      plugin('haze', 'keys', 'Haze', { pluginId: 'c3' }),
    ]),
    [track('keys', 'K'), plugin('one', 'keys', 'Smoke')].concat([
      plugin('two', 'keys', 'Haze 64', { _pstate: 'c3:00:1' }),
    ]),
    { one: 'smok', two: 'haze' },
    1,
  ],
]

for (const [name, nodes, objects, pairs, confidence] of CASES)
  test(name, () => deepEqual(adopted(nodes, objects), [pairs, confidence]))

test('a Live that had the tracks in another order than the session has them so again', () => {
  const nodes = [unnamed('drums', '1-MIDI'), unnamed('bass', '2-MIDI')]
  const objects = [unnamed('one', '1-MIDI'), unnamed('two', '2-MIDI')]
  const places = new Map([
    ['bass', 0],
    ['drums', 1],
  ])
  const [pairs] = adopted(nodes, objects, { former: { lacked: new Set(), places } })
  deepEqual(pairs, { one: 'bass', two: 'drums' })
})

test('what is recorded over all of a clip is another clip, unlike another sample that is put into it', () => {
  const voice = (id: string, start: number, props: Props): Row => {
    const place = { kind: 'audio', view: 'arrangement', start, length: 4 }
    return [id, 'clip', 'drum', { ...place, name: 'Verse', ...props }]
  }
  const nodes = [track('drum', 'D', 'audio'), voice('vers', 0, {}), voice('chor', 4, {})]
  const take = voice('one', 0, { name: '2-Audio', _path: '/Recorded/take.wav' })
  const other = voice('two', 4, { _path: '/Recorded/chorus R.wav' })
  const samples = new Map([
    ['vers', 'verse.wav'],
    ['chor', 'chorus.wav'],
  ])
  const [pairs] = adopted(nodes, [track('drum', 'D', 'audio'), take, other], {
    former: { samples },
  })
  deepEqual(pairs, { two: 'chor' })
})
