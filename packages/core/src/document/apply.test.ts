/*
 * Feeds operations to a document's `apply` and checks what comes back: `applied` with the
 * effective operation and its changes, `noop` with the operation as given, or `dropped` with a
 * code and a reason. The tests before the last start from a new `smallSong()`, and within a test
 * the steps run on the same song, so their order matters: an operation often relies on what an
 * earlier one created, filled or removed. The effective operation is what a peer would be sent, so
 * several tests compare it with the one put in. The last test applies random operations instead
 * and looks at copies and consistency.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MAX_POINTS, SONG_ID } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import {
  CheckedDoc,
  expectConsistent,
  randomOp,
  randomSong,
  seededRandom,
} from '../testing/index.ts'
import { Doc } from './index.ts'
import type { ApplyResult, DocOp, DropCode, Props } from './index.ts'
import {
  NOTE,
  arrangementClip,
  create,
  envelope,
  lane,
  move,
  remove,
  sessionClip,
  set,
  smallSong,
} from './small-song.testing.ts'

/**
 * Narrows the result's type as well as asserting, so callers can take `op` and `changes` straight
 * from it. On failure the message is the whole result, which holds the reason for a drop.
 */
function applied(result: ApplyResult): Extract<ApplyResult, { status: 'applied' }> {
  assert.ok(result.status === 'applied', JSON.stringify(result))
  return result
}

test('a refused operation says why and changes nothing', () => {
  const song = smallSong()
  // The length is over the limit of 1,576,800 on purpose. With a missing parent or the song as
  // parent the expected reason is still the parent's, and only under `synth` does the length come
  // up: this pins the parent checks before the check of properties.
  const late = { ...arrangementClip(0), length: 2_000_000 }
  // An out-of-range value on a `clip` refuses the whole operation: `length: -1` takes the valid
  // `name` beside it down too. Compare the device parameters further below, which are clamped
  // instead.
  const cases: [op: DocOp, code: DropCode, reason: string][] = [
    [create('note', 'verse', 'gone', NOTE), 'exists', 'node verse already exists'],
    [create('master', 'mstr', SONG_ID), 'singleton', 'master cannot be created'],
    [create('clip', 'clp1', 'gone', late), 'parent_missing', 'parent gone does not exist'],
    [create('clip', 'clp1', SONG_ID, late), 'bad_parent', 'clip cannot be a child of song'],
    [create('clip', 'clp1', 'synth', late), 'invalid', 'clip.length: must be <= 1576800'],
    [create('clip', 'clp1', 'synth'), 'invalid', 'clip.view is required'],
    [{ ...create('scene', 'scn4'), order: null }, 'invalid', 'scene requires an order key'],
    [{ ...create('scene', 'scn4'), order: 'a10' }, 'invalid', 'scene requires an order key'],
    [
      create('clip', 'clp1', 'group', arrangementClip(0)),
      'kind_mismatch',
      'group tracks cannot hold clips',
    ],
    [
      create('clip', 'clp1', 'vocals', arrangementClip(0)),
      'kind_mismatch',
      'midi clip on audio track',
    ],
    [
      create('clip', 'clp1', 'synth', sessionClip('synth')),
      'missing',
      'session clip requires an existing scene',
    ],
    [
      create('clip', 'clp1', 'synth', { ...sessionClip('scene2'), start: 0 }),
      'invalid',
      'session clips have no start position',
    ],
    [
      create('clip', 'clp1', 'synth', { ...arrangementClip(0), start: null }),
      'invalid',
      'arrangement clips require a start position',
    ],
    [
      create('clip', 'clp1', 'synth', { ...arrangementClip(0), scene: 'scene1' }),
      'invalid',
      'arrangement clips have no scene',
    ],
    [
      create('clip', 'clp1', 'synth', { ...sessionClip('scene2'), take: 'take1' }),
      'invalid',
      'only Arrangement clips are in take lanes',
    ],
    [
      create('clip', 'clp1', 'vocals', { ...arrangementClip(0, 'audio'), take: 'take1' }),
      'missing',
      "a take lane's clip requires a take lane of its track",
    ],
    [
      { ...envelope('verse', 'mixer:pan'), id: 'abcd' },
      'invalid',
      'envelope id must be derived from its clip and target',
    ],
    [envelope('verse', 'clip:gain'), 'missing', 'envelope target does not exist'],
    [
      { ...lane('synth', 'mixer:pan'), id: 'abcd' },
      'invalid',
      'lane id must be derived from its parent and target',
    ],
    [set('gone', { name: 'x' }), 'missing', 'node gone does not exist'],
    [set('verse', { volumen: 1 }), 'invalid', "unknown property 'volumen' for clip"],
    [set('verse', { view: 'session' }), 'immutable', "property 'view' cannot be changed"],
    [set('verse', { name: 'x', length: -1 }), 'invalid', 'clip.length: must be >= 0'],
    [
      set('group', { kind: 'midi' }),
      'immutable',
      'a group track stays a group track, and no track becomes one',
    ],
    [set('synth', { kind: 'audio' }), 'kind_mismatch', 'a track that holds clips keeps its kind'],
    [set('intro', { name: 'x', scene: 'scene1' }), 'invalid', 'only session clips have a scene'],
    [set('verse', { start: 0 }), 'invalid', 'only arrangement clips have a start position'],
    [move('gone', SONG_ID), 'missing', 'node gone does not exist'],
    [move('master', SONG_ID), 'singleton', 'master cannot be moved'],
    [move('verse', 'gone'), 'parent_missing', 'parent gone does not exist'],
    [move('synth', 'verse'), 'bad_parent', 'track cannot be a child of clip'],
    [move('synth', SONG_ID, 'a'), 'invalid', 'invalid order key'],
    [move('verse', 'vocals'), 'kind_mismatch', 'clip type does not match the target track'],
    [remove('master'), 'singleton', 'master cannot be deleted'],
    [
      { op: 'splice', id: 'verse', from: 0, to: 1, points: [] },
      'invalid',
      'clip has no automation points',
    ],
    [{ op: 'rename', id: 'verse' } as never, 'unsupported', "unsupported operation 'rename'"],
  ]
  // All cases share one song, which works only as long as each is refused: `clp1` is used again
  // and again, and a create that got through would make the next one fail with `exists`. The
  // comparison is strict, so the result must also carry the operation just as it was given,
  // without any adjustment.
  for (const [op, code, reason] of cases) {
    assert.deepEqual(song.apply(op), { status: 'dropped', op, code, reason })
  }
  expectConsistent(song.doc)
})

test('"__proto__", "constructor" and "toString" are ids like any other and no keys', () => {
  const song = smallSong()
  for (const id of ['__proto__', 'constructor', 'toString']) {
    assert.ok(!song.doc.has(id))
    // The return has to exist before `synth` can send to it, since a send to an unknown id is left
    // out. Removing it at the end of the round, with that send still set, also tests the clean-up
    // of references, which the consistency check after the loop covers.
    applied(song.apply(create('return', id)))
    applied(song.apply(set('synth', { [`send:${id}`]: 1 })))
    // `JSON.parse` makes `__proto__` an own key of the object. A plain assignment, `props[id] =
    // 1`, would reach the prototype's setter, which ignores a number, and the operation would
    // arrive with no keys to refuse.
    const props = JSON.parse(`{"${id}":1}`) as Props
    const refused = song.apply({ op: 'set', id, props })
    assert.ok(refused.status === 'dropped' && refused.reason.startsWith('unknown property'))
    applied(song.apply(remove(id)))
  }
  expectConsistent(song.doc)
})

test("a new track's references to deleted nodes are dropped", () => {
  const song = smallSong()
  // Of these four only `send:echo` and `sendOn:gone` survive the create. `vocals` goes as well,
  // although it exists, because it is an audio track and not a group.
  const sends = { 'send:echo': 1, 'send:gone': 1, 'ov:send:gone': true, 'sendOn:gone': true }
  const props = { kind: 'midi', group: 'vocals', ...sends }
  const { op, changes } = applied(song.apply(create('track', 'bass', SONG_ID, props)))
  const kept = { kind: 'midi', 'send:echo': 1, 'sendOn:gone': true }
  // The effective operation and the change must both hold the reduced properties. If the operation
  // kept the stale keys, a peer would be sent references that the author's own document doesn't
  // have.
  assert.deepEqual(op, create('track', 'bass', SONG_ID, kept))
  const node = { id: 'bass', type: 'track', parent: SONG_ID, order: 'a0', props: kept }
  assert.deepEqual(changes, [{ kind: 'create', node }])
})

test('a clip in a taken slot goes to the next free scene, else to one before', () => {
  const song = smallSong()
  // `verse` holds `scene1` on `synth`, so the first clip moves on to `scene2` and the second to
  // `scene3`. The third finds all three slots taken, and its entry is the dropped result itself
  // instead of a scene, which is why the reason is read from `places[2]`.
  const places = ['clp1', 'clp2', 'clp3'].map((id) => {
    const result = song.apply(create('clip', id, 'synth', sessionClip('scene1')))
    return result.status === 'applied' ? song.doc.get(id)!.props['scene'] : result
  })
  assert.deepEqual(places.slice(0, 2), ['scene2', 'scene3'])
  assert.equal((places[2] as { reason: string }).reason, 'no free clip slot on this track')
  // Nowhere to go: alone that is a refusal, beside another key it is left out.
  const full = song.apply(set('verse', { scene: 'scene2' }))
  assert.ok(full.status === 'dropped' && full.code === 'slot_occupied')
  // A clip doesn't stand in its own way: asking for the slot it already has is no change, even on
  // a full track.
  assert.equal(song.apply(set('verse', { scene: 'scene1' })).status, 'noop')
  // This frees `scene1` alone. `clp3` asks for `scene3`, which `clp2` has, finds no later scene
  // and so falls back to the earlier one.
  song.apply(remove('verse'))
  applied(song.apply(create('clip', 'clp3', 'synth', sessionClip('scene3'))))
  assert.equal(song.doc.sessionClipAt('synth', 'scene1')?.id, 'clp3')
  // The track is full again: `clp3`, `clp1` and `clp2` in scenes 1 to 3. Hence `scene` is left out
  // of the effective operation and the new name still goes through.
  const named = applied(song.apply(set('clp1', { name: 'Chorus', scene: 'scene1' })))
  assert.deepEqual(named.op, set('clp1', { name: 'Chorus' }))
})

test("a clip's move to a track whose slot is taken changes its scene", () => {
  const song = smallSong()
  song.apply(create('track', 'bass', SONG_ID, { kind: 'midi' }))
  // Takes `scene1` on `bass`, the scene that `verse` has on `synth`, so that the move below
  // collides.
  song.apply(create('clip', 'riff', 'bass', sessionClip('scene1')))
  const { op, changes } = applied(song.apply(move('verse', 'bass')))
  // The operation doesn't mention the new scene; only the changes do. Whoever applies this move
  // elsewhere has to find the free slot from their own document, so that search must give the same
  // result on equal documents.
  assert.deepEqual(op, { op: 'move', id: 'verse', parent: 'bass' })
  const place = { parent: 'bass', order: null, prevParent: 'synth', prevOrder: null }
  assert.deepEqual(changes, [
    { kind: 'move', id: 'verse', ...place },
    { kind: 'set', id: 'verse', key: 'scene', value: 'scene2', prev: 'scene1' },
  ])
  // The slot lookup has to follow both the track and the scene. An entry left behind under `synth`
  // would make an empty slot look taken.
  assert.equal(song.doc.sessionClipAt('synth', 'scene1'), undefined)
  assert.equal(song.doc.sessionClipAt('bass', 'scene2')?.id, 'verse')
})

test('a take lane and its clips stay on one track', () => {
  const song = smallSong()
  song.apply(create('track', 'bass', SONG_ID, { kind: 'midi' }))
  // This works only while the lane is empty. The clip created next is in the lane, and from then
  // on neither of the two may leave `bass`.
  applied(song.apply(move('take1', 'bass')))
  applied(song.apply(create('clip', 'take2', 'bass', { ...arrangementClip(0), take: 'take1' })))
  const reasons = [move('take1', 'synth'), move('take2', 'synth')].map((op) => {
    const result = song.apply(op)
    // Gives `false` for a move that isn't refused, so the comparison below fails in that case too.
    return result.status === 'dropped' && result.reason
  })
  assert.deepEqual(reasons, [
    'a take lane with clips stays on its track',
    "a take lane's clip stays on its track",
  ])
  // Same track, new order key: a lane with clips can still be reordered.
  applied(song.apply(move('take1', 'bass', 'a5')))
})

test('a set applies the keys that fit and returns the effective operation', () => {
  const song = smallSong()
  // Gives the clip a groove with an id, so that the later cases can show what becomes of that id
  // when only the name is set.
  song.apply(set('verse', { groove: 'Swing', grooveId: 'swing' }))
  const cases: [op: DocOp, effective: Props | null][] = [
    [set('filter', { 'p:1': 500, 'p:0': -1, 'p:2': 1 }), { 'p:1': 127, 'p:0': 0 }],
    [set('filter', { 'p:2': 1 }), null],
    [set('synth', { 'send:gone': 1, 'sendOn:gone': true, mute: true }), { mute: true }],
    [set('synth', { group: 'vocals', 'send:reverb': 0.5 }), null],
    [set('synth', { group: null }), { group: null }],
    [set('verse', { scene: null, name: 'A' }), { name: 'A' }],
    // An absent key is not null.
    [set('verse', { color: null }), { color: null }],
    // A groove's name never travels without its id.
    [
      set('verse', { groove: 'Straight', grooveId: 'swing' }),
      { groove: 'Straight', grooveId: 'swing' },
    ],
    [set('verse', { groove: 'Other' }), { groove: 'Other', grooveId: null }],
    [set('song', { defaultGroove: 'Other' }), { defaultGroove: 'Other' }],
  ]
  // The cases build on each other. `p:2` is a no-op because the song has that value already, and
  // the bare `groove: 'Other'` clears the id that the case before it kept. Note that `p:1` goes
  // from 500 to 127 and `p:0` from -1 to 0: peers get the clamped values.
  for (const [op, effective] of cases) {
    const result = song.apply(op)
    if (effective === null) assert.deepEqual(result, { status: 'noop', op })
    else assert.deepEqual(applied(result).op, set(op.id, effective))
  }
  const { changes } = applied(song.apply(set('verse', { name: 'B', muted: true })))
  // `prev` is `A` from one of the cases above. `muted` had no value before, and its change then
  // has no `prev` key at all; the strict comparison would tell that from `prev: undefined`.
  assert.deepEqual(changes, [
    { kind: 'set', id: 'verse', key: 'name', value: 'B', prev: 'A' },
    { kind: 'set', id: 'verse', key: 'muted', value: true },
  ])
})

test('of two crossing files of a device, or loops of a clip, the later one ends as its author has it', () => {
  // Repeating one digit 64 times gives a string as long as a SHA-256 hash in hex, different for
  // each `n`.
  const file = (n: number) => ({ sha256: `${n}`.repeat(64), name: `${n}`, size: 1 })
  const cases: [id: string, before: Props, ann: Props, ben: Props][] = [
    [
      'filter',
      { preset: file(1), presetFiles: [file(2)] },
      { preset: file(3), presetFiles: [] },
      { preset: file(4), presetFiles: [file(2)] },
    ],
    ['verse', { loopStart: 0, loopEnd: 8 }, { loopStart: 6 }, { loopEnd: 4 }],
  ]
  for (const [id, before, anns, bens] of cases) {
    const [relay, ann, ben] = [smallSong(), smallSong(), smallSong()]
    for (const song of [relay, ann, ben]) song.apply(set(id, before))
    // Ben's song never sees Ann's operation, so his is made against the old state. In the loop
    // case the relay has 6 to 8 after Ann's, and Ben, who has 0 to 4, only set `loopEnd`. For the
    // relay to end at 0 to 4, his effective operation must also carry `loopStart: 0`, which the
    // relay no longer has. The same goes for `presetFiles`, which Ben gives unchanged.
    relay.apply(applied(ann.apply(set(id, anns))).op)
    relay.apply(applied(ben.apply(set(id, bens))).op)
    assert.deepEqual(relay.doc.get(id), ben.doc.get(id))
  }
})

test('a move keeps the order unless given one, and a move to the same place is a no-op', () => {
  const song = smallSong()
  assert.equal(song.apply(move('synth', SONG_ID)).status, 'noop')
  // A clip's order is null, so the key given here makes no difference and the place is the same.
  assert.equal(song.apply(move('verse', 'synth', 'a7')).status, 'noop')
  assert.deepEqual(applied(song.apply(move('filter', 'master'))).op, move('filter', 'master', 'a0'))
  const pan = lane('master', 'mixer:pan')
  song.apply(pan)
  assert.equal(song.apply(move(pan.id, 'master')).status, 'noop')
  // A lane's id is derived from its parent and target, so under another track it would no longer
  // match.
  assert.equal(song.apply(move(pan.id, 'synth')).status, 'dropped')
})

test('an envelope automates what its clip has', () => {
  const song = smallSong()
  song.apply(create('clip', 'voice', 'vocals', arrangementClip(0, 'audio')))
  // `verse` is a MIDI clip and `voice` an audio clip on another track. That decides much of the
  // two tables: `clip:gain` exists only for the audio clip, and the device `filter` can be reached
  // from `verse` but not from `voice`.
  const there = {
    verse: ['mixer:pan', 'mixer:volume:mod', 'mixer:speaker', 'mixer:send:echo:mod', 'midi:130'],
    voice: ['clip:gain', 'mixer:send:echo'],
  }
  const missing = {
    verse: [
      'clip:gain',
      'midi:131',
      'midi:7:mod',
      'mixer:speaker:mod',
      'mixer:send:synth',
      'swing:1',
      'filter',
      ':1',
      'filter:n:0a1b2c:0:Name:7',
      'filter:c:0a1b2c:0:speaker:mod',
    ],
    voice: ['clip:gain:mod', 'clip:other', 'midi:7', 'filter:1'],
  }
  // Near twins of entries in the table of missing targets: `0.1` in place of `0`, or no `:mod` at
  // the end, is enough to make the target exist.
  there.verse.push('filter:1:mod', 'filter:n:0a1b2c:0.1:Name:7', 'filter:c:0a1b2c:0:speaker')
  for (const [clip, targets] of Object.entries(there)) {
    for (const target of targets) applied(song.apply(envelope(clip, target)))
  }
  for (const [clip, targets] of Object.entries(missing)) {
    for (const target of targets) {
      const result = song.apply(envelope(clip, target))
      assert.ok(result.status === 'dropped' && result.code === 'missing', target)
    }
  }
})

test('a splice replaces one stretch of a lane', () => {
  const song = smallSong()
  const pan = lane('synth', 'mixer:pan', [
    [0, 0],
    [1, 1],
    [1, 0.5],
    [2, 0],
  ])
  song.apply(pan)
  const splice = (from: number, to: number, points: Point[]): DocOp => {
    return { op: 'splice', id: pan.id, from, to, points }
  }
  // Both ends of the range are inclusive: from 1 to 1 still takes out the two points that share
  // time 1 and puts a single one there.
  const drawn = splice(1, 1, [[1, 0.7]])
  const { op, changes } = applied(song.apply(drawn))
  assert.deepEqual(op, drawn)
  // Takes off `op`, as the change is expected to have the operation's other fields as they are,
  // plus the points removed, in their old order.
  const { op: _, ...stretch } = drawn as { op: string }
  assert.deepEqual(changes, [
    {
      kind: 'splice',
      ...stretch,
      removed: [
        [1, 1],
        [1, 0.5],
      ],
    },
  ])
  // The stretch already holds exactly this point, so sending the same splice twice changes
  // nothing.
  assert.equal(song.apply(drawn).status, 'noop')
  assert.deepEqual(song.doc.get(pan.id)!.props['points'], [
    [0, 0],
    [1, 0.7],
    [2, 0],
  ])
  expectConsistent(song.doc)
})

test('the document, a clip and a lane are full at their limits', () => {
  const doc = smallSong().doc
  // Starts from the notes that `verse` already has, so that it ends at exactly 25,000.
  for (let i = doc.noteCount('verse'); i < 25_000; i++) {
    doc.apply(create('note', `note-${i}`, 'verse', NOTE))
  }
  const points = Array.from({ length: MAX_POINTS }, (_, i): Point => [i, 0])
  const pan = lane('synth', 'mixer:pan', points)
  applied(doc.apply(pan))
  // The splice takes out the one point at time 0 and brings two, which would make 250,001. What
  // counts is the lane's size after the splice, not the number of points in the operation.
  const cases: [op: DocOp, reason: string][] = [
    [create('note', 'more', 'verse', NOTE), 'clip already has 25000 notes'],
    [
      {
        op: 'splice',
        id: pan.id,
        from: 0,
        to: 0,
        points: [
          [0, 1],
          [0, 2],
        ],
      },
      'automation is limited to 250000 points',
    ],
  ]
  for (const [op, reason] of cases) {
    assert.deepEqual(doc.apply(op), { status: 'dropped', op, code: 'limit', reason })
  }
  // A note that moves is not counted.
  applied(doc.apply(create('clip', 'other', 'synth', arrangementClip(8))))
  applied(doc.apply(create('note', 'more', 'other', NOTE)))
  // The limit holds for creating a note, so a full clip can go to 25,001 this way. Code that reads
  // notes can't take 25,000 as an upper bound.
  applied(doc.apply(move('more', 'verse')))
  assert.deepEqual([doc.noteCount('verse'), doc.noteCount('other')], [25_001, 0])
  // Built as plain nodes for `Doc.fromNodes`, which spares applying some 300,000 creates. With the
  // nodes of an empty document they fill it, so one more scene is refused.
  const scenes = Array.from({ length: 299_998 }, (_, i) => {
    const { id, type } = create('scene', `scene-${i}`)
    return { id, type, parent: SONG_ID, order: 'a0', props: {} }
  })
  const full = Doc.fromNodes([Doc.empty().all(), scenes]).apply(create('scene', 'more'))
  assert.ok(full.status === 'dropped' && full.reason === 'document is full')
})

test('whatever peers send, copies stay equal and nothing dangles', () => {
  for (let seed = 1; seed <= 8; seed++) {
    const random = seededRandom(seed)
    const song = new CheckedDoc(randomSong(random, seed * 60))
    const copies: { doc: Doc; sum: string }[] = []
    try {
      for (let i = 0; i < 600; i++) {
        song.apply(randomOp(random, song.doc))
        // Takes six copies, after operations 1, 101 and so on up to 501, each with its checksum at
        // that moment. They are compared only when all 600 are done, so every copy has seen at
        // least 99 later operations go by: one that edited a shared node in place would alter a
        // copy's sum.
        if (i % 100 === 0) copies.push({ doc: song.doc.clone(), sum: song.doc.checksum() })
      }
      // A copy shares its nodes with the song and yet doesn't see later changes.
      for (const { doc, sum } of copies) {
        assert.equal(doc.checksum(), sum)
        expectConsistent(doc)
      }
      expectConsistent(song.doc)
    } catch (error) {
      // Names the seed, so that a failing run can be repeated with it alone; the original error
      // stays on as the cause.
      throw new Error(`seed ${seed}`, { cause: error })
    }
  }
})
