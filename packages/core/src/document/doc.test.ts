/*
 * Tests the document as a whole: its checksum, loading, cloning, unsetting and comparing. The
 * recurring method is to change a document in small steps and hold it against one that was built
 * another way, such as a fresh load of its snapshot or a second document edited in a different
 * order. Random tests use fixed seeds, so a failure repeats. Several use very long nodes or
 * hundreds of notes, where a sum or list kept up to date step by step could drift from the real
 * content.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MASTER_ID, SONG_ID } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import {
  CheckedDoc,
  expectConsistent,
  randomPoints,
  randomSong,
  seededRandom,
} from '../testing/index.ts'
import { Doc, baseHash, diffDocs, pointsSum } from './index.ts'
import { pointHash } from './checksum.ts'
import type { DocNode } from './index.ts'
import {
  NOTE,
  arrangementClip,
  create,
  lane,
  move,
  remove,
  set,
  smallSong,
} from './small-song.testing.ts'

/**
 * These four form one chain, clip on track on song, with the master beside it. Tests list them out
 * of order to put children before parents.
 */
const SONG: DocNode = { id: SONG_ID, type: 'song', parent: null, order: null, props: {} }
const MASTER: DocNode = { id: MASTER_ID, type: 'master', parent: SONG_ID, order: null, props: {} }
const TRACK: DocNode = { id: 't001', type: 'track', parent: SONG_ID, order: 'a0', props: {} }
const CLIP: DocNode = { id: 'c001', type: 'clip', parent: 't001', order: null, props: {} }

test('the checksum is the sum that every implementation computes', () => {
  const doc = Doc.empty()
  // Fixed values pin the scheme. If one of them changes, documents no longer compare equal with
  // those summed the old way.
  assert.equal(doc.checksum(), '378c1493b8497de6')
  doc.apply(create('track', 't001', SONG_ID, { kind: 'midi' }))
  assert.equal(doc.checksum(), 'b0b157d924619544')
  doc.apply(remove('t001'))
  // Deleting takes the track's hash off the sum again, which leaves the value of the empty
  // document.
  assert.equal(doc.checksum(), '378c1493b8497de6')
  assert.equal(pointHash([0, 1], 0), 0x8208b0d7006a7278n)
  // Negative zero has other bits than zero, so this holds because 0 is added to each value before
  // hashing.
  assert.equal(pointHash([-0, 1], 0), 0x8208b0d7006a7278n)
  // The ranks are 0, 1 and 0: the second point shares time 0 with the first, and the third starts
  // a new time.
  assert.equal(
    pointsSum([
      [0, 1],
      [0, 0.5],
      [1, 0],
    ]),
    0xbc5b76f491b82d85n,
  )
})

test('the checksum depends on what the nodes hold and on nothing else', () => {
  const { doc } = smallSong()
  const before = doc.checksum()
  // Both documents end up with the same three props, set in different orders and groupings.
  doc.apply(set('synth', { name: 'Lead', volume: 0.5 }))
  doc.apply(set('synth', { pan: -1 }))
  const other = smallSong().doc
  other.apply(set('synth', { pan: -1, volume: 0.5 }))
  other.apply(set('synth', { name: 'Lead' }))
  assert.notEqual(doc.checksum(), before)
  assert.equal(doc.checksum(), other.checksum())
  doc.unset('synth', ['name', 'volume', 'pan'])
  assert.equal(doc.checksum(), before)
  const nodes = [lane('synth', 'mixer:pan', [[0, 0]]), lane('synth', 'mixer:pan', [[0, 1]])].map(
    ({ id, props }): DocNode => ({ id, type: 'lane', parent: 'synth', order: null, props }),
  )
  // The base hash leaves out a lane's points, which are summed separately, so lanes that differ in
  // nothing else agree here.
  assert.equal(baseHash(nodes[0]!), baseHash(nodes[1]!))
})

test('the sum of a lane follows its splices, also where points share a time', () => {
  const random = seededRandom(5)
  const song = smallSong()
  const pan = lane('synth', 'mixer:pan', randomPoints(random, 40))
  song.apply(pan)
  for (let i = 0; i < 400; i++) {
    const from = random.int(16) * 4
    // The end may equal the start, which makes a splice at a single time.
    const to = from + random.int(3) * 4
    const points: Point[] = randomPoints(random, random.int(4), from, to)
    song.apply({ op: 'splice', id: pan.id, from, to, points })
    if (i % 20 === 0) expectConsistent(song.doc)
  }
})

test('a long node is hashed like any other, whichever of its keys changes', () => {
  const random = seededRandom(6)
  const song = new CheckedDoc(randomSong(random, 60))
  const device = song.doc.all().find((node) => node.type === 'device')!
  const params = Array.from({ length: 300 }, (_, i) => ({ n: `Macro ${i}`, min: 0, max: 1 }))
  // One long value and then 300 keys make the node's text long before the random changes begin.
  song.apply(set(device.id, { params }))
  for (let i = 0; i < 300; i++) song.apply(set(device.id, { [`p:${i}`]: random() }))
  for (let i = 0; i < 100; i++) {
    // Picks an existing key, a new one, or one from the first few, so that changes fall in
    // different places of the node.
    const key = random.pick([`p:${random.int(300)}`, `x:new.${i}`, `p:${random.int(9)}`])
    song.apply(set(device.id, { [key]: random(), name: `Bass ${i % 7}` }))
    // The parent is part of the hashed text, so a move alone must change the sum.
    if (i % 10 === 0) song.apply(move(device.id, random.pick([MASTER_ID, device.parent!])))
    // The clone is changed and thrown away; the check below fails if that reached this document.
    if (i % 15 === 0) song.doc.clone().apply(set(device.id, { name: 'elsewhere' }))
    expectConsistent(song.doc)
  }
})

test('a long node that loses all its keys is hashed as an empty one', () => {
  const doc = Doc.empty()
  const before = doc.checksum()
  doc.apply(set(SONG_ID, { info: 'x'.repeat(4096) }))
  assert.notEqual(doc.checksum(), before)
  doc.unset(SONG_ID, ['info'])
  assert.equal(doc.checksum(), before)
})

test('a snapshot loads in any order, parents first', () => {
  const doc = Doc.fromSnapshot({ schema: 1, nodes: [CLIP, MASTER, TRACK, SONG] })
  // Nodes come out depth first, each parent before its children, whatever the order of the input.
  assert.deepEqual(doc.all(), [SONG, TRACK, CLIP, MASTER])
  // These compare identity: a snapshot's nodes are copied, while fromNodes keeps the very objects
  // it is given. Whoever passes them must not change them afterwards.
  assert.notEqual(doc.get('t001'), TRACK)
  assert.equal(
    Doc.fromNodes([
      [CLIP, MASTER],
      [TRACK, SONG],
    ]).get('t001'),
    TRACK,
  )
})

test('an invalid snapshot is refused', () => {
  // A chain of 80 clips, each the child of the one before, listed from the deepest up. It has no
  // cycle, so it is refused for its depth alone.
  const deep = Array.from({ length: 80 }, (_, i): DocNode => {
    return { ...CLIP, id: `c${i}`, parent: i === 0 ? SONG_ID : `c${i - 1}` }
  }).toReversed()
  // In the second case the clip's parent is the track and the track's parent is the clip.
  const cases: [nodes: DocNode[], message: string][] = [
    [[SONG, MASTER, CLIP], 'snapshot node c001 has missing parent t001'],
    [[SONG, MASTER, CLIP, { ...TRACK, parent: 'c001' }], 'document snapshot is too deep or cyclic'],
    [[SONG, MASTER, ...deep], 'document snapshot is too deep or cyclic'],
    [[SONG, TRACK], 'snapshot is missing the song or master node'],
  ]
  for (const [nodes, message] of cases) {
    assert.throws(() => Doc.fromSnapshot({ schema: 1, nodes }), { message })
    assert.throws(() => Doc.fromNodes([nodes]), { message })
  }
  const message = 'unsupported document schema 2'
  assert.throws(() => Doc.fromSnapshot({ schema: 2, nodes: [SONG, MASTER] }), { message })
  assert.throws(() => Doc.fromNodes([[SONG, MASTER]], 2), { message })
  // The song appears in two separate lists; ids have to be unique across them, not just within
  // one.
  assert.throws(() => Doc.fromNodes([[SONG], [MASTER, SONG]]), {
    message: 'snapshot node song is listed twice',
  })
})

test("a clone and a snapshot don't see later changes", () => {
  const { doc } = smallSong()
  const pan = lane('synth', 'mixer:pan', [
    [0, 0],
    [1, 1],
  ])
  doc.apply(pan)
  const clone = doc.clone()
  const view = doc.snapshotView()
  const text = JSON.stringify(view)
  const sum = doc.checksum()
  // Both get the same edits, so the original must not see the clone's changes nor the clone the
  // original's, and their sums must agree at the end.
  for (const changed of [doc, clone]) {
    changed.apply({ op: 'splice', id: pan.id, from: 1, to: 1, points: [] })
    changed.apply(create('note', 'note2', 'verse', NOTE))
    changed.apply(remove('scene1'))
    changed.apply(set('synth', { name: 'Lead' }))
    assert.notEqual(changed.checksum(), sum)
    expectConsistent(changed)
  }
  assert.equal(doc.checksum(), clone.checksum())
  // The view was taken before the edits and must still read as it did then, although nothing was
  // copied out of it.
  assert.equal(JSON.stringify(view), text)
  assert.equal(Doc.fromSnapshot(JSON.parse(text)).checksum(), sum)
})

test('copies of a large song stay apart, however many notes come and go in each', () => {
  const random = seededRandom(8)
  const song = smallSong().doc
  const copies = [song, song.clone(), song.clone()]
  for (let take = 0; take < 6; take++) {
    const doc = random.pick(copies)
    for (let n = 0; n < 600; n++) doc.apply(create('note', `take${take}-${n}`, 'verse', NOTE))
    // The copy may replace any of the three, so they end up sharing more or less of their past.
    copies[random.int(3)] = doc.clone()
    // What was recorded first often comes back when someone presses Undo.
    for (let n = 0; n < 590; n++) doc.apply(remove(`take${take}-${n}`))
    // Brings back an id that was deleted in the first round. In a copy that still holds the note,
    // the create is simply dropped.
    doc.apply(create('note', 'take0-0', 'verse', NOTE))
    for (const one of copies) {
      expectConsistent(one)
      const [loaded, other] = [one, copies[0]!].map((each) => Doc.fromSnapshot(each.toSnapshot()))
      // Freshly loaded documents have no editing history, so their difference shows what the
      // copies' own difference should be.
      assert.deepEqual(diffDocs(other!, loaded!), diffDocs(copies[0]!, one))
    }
  }
})

test('children stay listed when the notes that came before them are gone', () => {
  const { doc } = smallSong()
  for (let n = 0; n < 1200; n++) doc.apply(create('note', `note${n}`, 'verse', NOTE))
  // The locator is recorded after 1200 notes, so removing those leaves a large gap in front of it.
  doc.apply(create('locator', 'mark', 'song', { time: 1 }))
  for (let n = 0; n < 1200; n++) doc.apply(remove(`note${n}`))
  const before = doc.children('song')
  // One more create after the gap must not disturb the children listed before.
  doc.apply(create('note', 'late', 'verse', NOTE))
  assert.deepEqual(doc.children('song'), before)
})

test('unset takes off what a set may change, and nothing else', () => {
  const { doc } = smallSong()
  doc.unset('verse', ['view', 'length', 'gone'])
  doc.unset('gone', ['name'])
  // Of the keys named, just length went: view has to stay, and an unknown key or node is passed
  // over without an error.
  assert.deepEqual(doc.get('verse')!.props, { view: 'session', kind: 'midi', scene: 'scene1' })
  doc.unset('verse', ['scene'])
  // Taking off the scene must also free the slot, or the lookup would still find the clip.
  assert.equal(doc.sessionClipAt('synth', 'scene1'), undefined)
})

test('a difference lists what turns one document into the other', () => {
  const { doc } = smallSong()
  const later = Doc.fromSnapshot(doc.toSnapshot())
  assert.deepEqual(diffDocs(doc, later), [])
  later.apply(remove('take1'))
  later.apply(create('track', 'bass', SONG_ID, { kind: 'midi' }, 'a9'))
  later.apply(create('clip', 'riff', 'synth', arrangementClip(4)))
  // The clip is older than the track that it stands on.
  later.apply(create('track', 'new1', SONG_ID, { kind: 'midi' }))
  // The clip isn't in the old document, so this move shows up as a create under new1, and new1 has
  // to be created first.
  later.apply(move('riff', 'new1'))
  later.apply(move('synth', SONG_ID, 'a7'))
  later.apply(set('synth', { name: 'Lead' }))
  later.unset('synth', ['send:reverb'])
  // The strict comparison tells a missing property from an undefined one: a removed key has no
  // value and an added key has no prev.
  assert.deepEqual(
    diffDocs(doc, later).map((change) =>
      change.kind === 'create' || change.kind === 'delete'
        ? `${change.kind} ${change.node.id}`
        : change,
    ),
    [
      'delete take1',
      {
        kind: 'move',
        id: 'synth',
        parent: SONG_ID,
        order: 'a7',
        prevParent: SONG_ID,
        prevOrder: 'a2',
      },
      { kind: 'set', id: 'synth', key: 'send:reverb', prev: 0.5 },
      { kind: 'set', id: 'synth', key: 'name', value: 'Lead' },
      'create bass',
      'create new1',
      'create riff',
    ],
  )
})

test('a clip with many props keeps a true checksum when a move pushes it into another scene', () => {
  const doc = Doc.empty()
  const make = (id: string, type: 'scene' | 'track' | 'clip', parent: string, props = {}) =>
    doc.apply({ op: 'create', id, type, parent, props, ...(type !== 'clip' && { order: 'a0' }) })
  for (const id of ['s001', 's002']) make(id, 'scene', 'song')
  // A hundred pairs make each clip's hashed text long.
  const warps = Array.from({ length: 100 }, (_, i) => [i, i])
  for (const n of [1, 2]) {
    make(`t00${n}`, 'track', 'song', { kind: 'audio' })
    // Both clips take the slot of s001, each on its own track, which sets up the clash for the
    // move.
    make(`c00${n}`, 'clip', `t00${n}`, {
      view: 'session',
      kind: 'audio',
      scene: 's001',
      length: 4,
      warps,
    })
  }
  doc.checksum()
  doc.apply({ op: 'set', id: 'c001', props: { length: 8 } })
  // Summing between the edits means that anything remembered from before the move would show up in
  // the final comparison.
  doc.checksum()
  // The slot of s001 on t002 is held by c002, so c001 lands in s002. The move thus changes a prop
  // as well as the parent, and the sum must take in both.
  doc.apply({ op: 'move', id: 'c001', parent: 't002' })
  assert.equal(doc.get('c001')?.props.scene, 's002')
  assert.equal(doc.checksum(), Doc.fromSnapshot(doc.toSnapshot()).checksum())
})
