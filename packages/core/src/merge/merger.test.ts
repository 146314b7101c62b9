/*
 * Merges small songs and compares the operations and conflicts that come out with written-out
 * expectations. `SONG` is the common start; `merge` turns lists of operations into the three
 * documents that `merge3` takes, Ann being the person who was offline and Ben the other one in the
 * session. `check` runs a table of named cases through `merge` and compares the applied operations
 * and the conflicts. Tests that look at slots, at whole records or at sizes call `merge`
 * themselves. Every run builds its documents anew, so cases share no state and can stand in any
 * order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { laneId } from '../base/index.ts'
import { Doc, NO_CHAIN } from '../document/index.ts'
import type { CreateOp, DocOp, Props } from '../document/index.ts'
import { applyAll, remove, set } from '../document/small-song.testing.ts'
import type { FileRef, NodeType } from '../schema/index.ts'
import { merge3, provenanceOf } from './index.ts'
import type { Conflict } from './index.ts'
import type { MergeResult } from './types.ts'

/**
 * Without an `order` the key is left out altogether. The strict `deepEqual` tells a missing key
 * from one that is `undefined`, so an expected operation would otherwise differ from the one that
 * the merge returns.
 */
const create = (
  type: NodeType,
  id: string,
  parent: string,
  props: Props = {},
  order?: string,
): CreateOp => ({ op: 'create', id, type, parent, ...(order && { order }), props })
const move = (id: string, parent: string, order?: string): DocOp => {
  return { op: 'move', id, parent, ...(order && { order }) }
}
/**
 * Replaces a stretch by a single point at its start. Both ends belong to the stretch: 0 to 4 on
 * the lane of `SONG` takes out the points at 0 and at 4. With `from` equal to `to` it sets one
 * point and leaves the others.
 */
const splice = (id: string, from: number, to: number, value: number): DocOp => {
  return { op: 'splice', id, from, to, points: [[from, value]] }
}

/**
 * A session clip's slot is its track, the parent, together with the scene named here. Moving it to
 * another slot of the track is therefore a `set` of `scene`, not a `move`.
 */
const inSlot = (scene: string): Props => ({ view: 'session', kind: 'midi', scene, length: 4 })
const EQ = { className: 'Eq8', kind: 'audio_effect' }
const SYNTH = { className: 'Operator', kind: 'instrument' }
/**
 * The id comes from the parent and the target, so two sides that each make a lane for the same
 * parameter make the same node. The points lie at beats 0, 4, 8 and 12, all with value 0; the
 * cases about stretches count on these places.
 */
const lane = (parent: string, target: string): CreateOp => {
  const points = [0, 4, 8, 12].map((time) => [time, 0])
  return create('lane', laneId(parent, target), parent, { target, kind: 'float', points })
}
const PAN = laneId('bass', 'mixer:pan')

/** Two tracks, “Bass” with most of the things that a track can have, and three scenes. */
const SONG: DocOp[] = [
  create('scene', 'sc01', 'song', { name: 'Verse' }, 'a1'),
  create('scene', 'sc02', 'song', {}, 'a2'),
  create('scene', 'sc03', 'song', {}, 'a3'),
  create('return', 'room', 'song', {}, 'a1'),
  create('track', 'bass', 'song', { kind: 'midi', name: 'Bass' }, 'a1'),
  create('track', 'lead', 'song', { kind: 'midi', name: 'Lead' }, 'a2'),
  create('device', 'eq01', 'bass', EQ, 'a1'),
  create('clip', 'cl01', 'bass', inSlot('sc01')),
  create('clip', 'cl02', 'bass', inSlot('sc02')),
  create('note', 'no01', 'cl01', { pitch: 60, start: 0, duration: 1 }),
  create('clip', 'arr1', 'bass', { view: 'arrangement', kind: 'midi', start: 0, length: 4 }),
  lane('bass', 'mixer:pan'),
]

/** Ann did `mine` offline, while Ben did `theirs`; what of the session is `own` she did herself. */
function merge(
  mine: DocOp[],
  theirs: DocOp[],
  own: DocOp[] = [],
  before: DocOp[] = [],
): MergeResult {
  // What is in `before` belongs to the base and so to all three documents: neither side counts as
  // having changed it.
  const base = applyAll(Doc.empty(), [...SONG, ...before])
  // Ann's own operations come after Ben's, so where both set one key the session ends up with her
  // value. The clone keeps the base as it was for `mine` and for the merge.
  const current = applyAll(base.clone(), [...theirs, ...own])
  // The batches stand in the order in which the session got them, Ben's first. They are what tells
  // the merge who did what in the session; the documents alone don't show it.
  const batches = Object.entries({ Ben: theirs, Ann: own }).map(([name, ops]) => {
    return { actor: { name, color: '#fff', kind: 'live' as const }, ops }
  })
  const provenance = provenanceOf(batches, ({ actor }) => actor.name === 'Ann')
  const author = { name: 'Ann', peer: 'peer-ann' }
  // The fixed time makes the records comparable: it comes back as `at: 7`. `mine` starts from its
  // own clone of the base, so nothing of Ben's work is in it.
  const result = merge3(base, applyAll(base.clone(), mine), current, { author, provenance, now: 7 })
  // Runs the returned operations against the session that they were made for, in their order. This
  // has to follow the merge, which needs the session without them.
  applyAll(current, result.ops)
  return result
}

/**
 * What a case leaves out counts as an empty list. A case that gives just `theirs` thus claims that
 * the merge applies nothing and finds no conflict.
 */
interface Case {
  mine?: DocOp[]
  theirs?: DocOp[]
  own?: DocOp[]
  /** What the song has besides. */
  before?: DocOp[]
  /**
   * The operations that are applied, in their order, without the ones that write conflict records.
   */
  ops?: DocOp[]
  /**
   * The conflicts in their order, each with just the keys that matter to the case.
   */
  conflicts?: Partial<Conflict>[]
}

/**
 * The name of a case doubles as the message of its assertions, so a failure says which one it was.
 */
function check(cases: Record<string, Case>): void {
  for (const [
    name,
    { mine = [], theirs = [], own, before, ops = [], conflicts = [] },
  ] of Object.entries(cases)) {
    const result = merge(mine, theirs, own, before)
    // The merge puts the operations that write records behind the applied ones. With one applied
    // `set` and one conflict, `ops` has two entries and `applied` is 1, so the slice keeps the
    // `set` alone.
    assert.deepEqual(result.ops.slice(0, result.applied), ops, name)
    const found = result.conflicts.map((conflict, i) => {
      // A conflict that the case doesn't list is compared with all its keys, so it makes the
      // assertion fail and shows up in full. One that is listed but not found fails too, because
      // the lists then differ in length.
      const wanted = Object.keys(conflicts[i] ?? conflict)
      return Object.fromEntries(Object.entries(conflict).filter(([key]) => wanted.includes(key)))
    })
    assert.deepEqual(found, conflicts, name)
  }
}

test('a disputed preset keeps its own files, whichever side changed them', () => {
  // One digit makes the whole hash, so two refs name the same file exactly when their digits are
  // equal.
  const ref = (digit: string) => ({ sha256: digit.repeat(64), name: digit, size: 1 })
  const rack = (preset: string, file: string): DocOp[] => [
    set('eq01', { preset: ref(preset), presetFiles: [ref(file)] }),
  ]
  // `null` stands for a sound that was taken out. The files stay at `a`, so these cases differ in
  // the preset and the sound alone.
  const sounding = (preset: string, sound: FileRef | null): DocOp[] => [
    set('eq01', { preset: ref(preset), 'np:adc294:0.0:s': sound, presetFiles: [ref('a')] }),
  ]
  // Expects both versions whole and nothing applied. A side's files are in its version even where
  // that side left them as they were: with Ann at `1` and `b`, Ben's version still lists his `a`.
  // Choosing a preset then brings the files that belong to it.
  const both = (mine: DocOp[], theirs: DocOp[]): Case => {
    return { before: rack('0', 'a'), mine, theirs, conflicts: [{ mine, theirs }] }
  }
  // In the undisputed case both sides changed the files, to `b` and to `c`, yet there is no
  // conflict: only Ann changed the preset, and the files go with it. Where a sound is in one
  // version alone, the other version has it as `null`, so that taking that version also clears the
  // sound. In the last case Ann's version has `loopSig: 'empty'`, the value from the base,
  // although she set just `loop`.
  check({
    'Ann changed the files': both(rack('1', 'b'), rack('2', 'a')),
    'nobody changed the files': both(rack('1', 'a'), rack('2', 'a')),
    'Ben changed the files': both(rack('1', 'a'), rack('2', 'b')),
    'an undisputed one takes its files along': {
      before: rack('0', 'a'),
      mine: rack('1', 'b'),
      theirs: rack('0', 'c'),
      ops: rack('1', 'b'),
    },
    'the sounds inside it go with it': {
      before: rack('0', 'a'),
      mine: sounding('1', ref('c')),
      theirs: rack('2', 'a'),
      conflicts: [{ mine: sounding('1', ref('c')), theirs: sounding('2', null) }],
    },
    'so does one that only Ben took out': {
      before: sounding('0', ref('c')),
      mine: rack('1', 'a'),
      theirs: sounding('2', null),
      conflicts: [{ mine: sounding('1', ref('c')), theirs: sounding('2', null) }],
    },
    "a loop's signature follows it likewise": {
      before: [set('eq01', { loop: ref('0'), loopSig: 'empty' })],
      mine: [set('eq01', { loop: null })],
      theirs: [set('eq01', { loop: ref('1'), loopSig: 'a:1' })],
      conflicts: [{ mine: [set('eq01', { loop: null, loopSig: 'empty' })] }],
    },
  })
})

test("work on a rack's chain follows it to the place where the other side put it", () => {
  const preset = (digit: string) => ({ sha256: digit.repeat(64), name: digit, size: 1 })
  // The number in a key is the chain's place in the rack: Kick is at 0 and Hat at 1.
  const kit = { preset: preset('0'), 'c:0:name': 'Kick', 'c:1:name': 'Hat', 'c:1:mute': false }
  // The rack once Kick is gone: Hat has moved up to place 0 with its mute, and place 1 is marked
  // as having no chain. `c:1:mute` isn't mentioned, so the value from `kit` stays there.
  const hat = { preset: preset('1'), 'c:0:name': 'Hat', 'c:0:mute': false, 'c:1:name': NO_CHAIN }
  const muted = (place: number): DocOp[] => [set('eq01', { [`c:${place}:mute`]: true })]
  // Ann muted Hat at place 1 while Ben's delete moved it to 0, so her change arrives as
  // `c:0:mute`. The other way round, Ben's mute already sits at place 1 of the session: it has to
  // be set at 0 and put back to `false` at 1, or it would stay on a place without a chain. In the
  // third case Ben's version names Kick at place 0 although he didn't touch it, because Ann's
  // version changes that key.
  check({
    'Ben deleted a chain': {
      before: [set('eq01', kit)],
      mine: muted(1),
      theirs: [set('eq01', hat)],
      ops: muted(0),
    },
    'Ann deleted a chain': {
      before: [set('eq01', kit)],
      mine: [set('eq01', hat)],
      theirs: muted(1),
      ops: [set('eq01', { ...hat, 'c:0:mute': true, 'c:1:mute': false })],
    },
    'each deleted another one': {
      before: [set('eq01', kit)],
      mine: [set('eq01', hat)],
      theirs: [set('eq01', { preset: preset('2'), 'c:1:name': NO_CHAIN })],
      conflicts: [
        {
          mine: [set('eq01', hat)],
          theirs: [set('eq01', { preset: preset('2'), 'c:0:name': 'Kick', 'c:1:name': NO_CHAIN })],
        },
      ],
    },
  })
})

test('a sound picked inside a rack follows its plug-in to the place where the other side put it', () => {
  const ref = (digit: string) => ({ sha256: digit.repeat(64), name: digit, size: 1 })
  // A file's position in the list becomes the place in its key, so `sounds('a', 'b')` puts `a` at
  // 0 and `b` at 1.
  const sounds = (...files: string[]): Props =>
    Object.fromEntries(files.map((file, place) => [`np:adc294:${place}.0:s`, ref(file)]))
  const rack = (preset: string, ...files: string[]): DocOp[] => [
    set('eq01', { preset: ref(preset), ...sounds(...files) }),
  ]
  const pick: DocOp[] = [set('eq01', { 'np:adc294:0.0:s': ref('c') })]
  // Ann picks `c` in place of `a`, which was at 0. Once Ben has swapped the two, `a` is at 1, and
  // the pick goes there. If Ann did the swapping, Ben's pick follows her order, which gives `b`,
  // `c`. Where Ben also put `d` in for `b`, the pick stays at place 0 and stands against `d`.
  check({
    'Ben swapped them': {
      before: rack('0', 'a', 'b'),
      mine: pick,
      theirs: rack('1', 'b', 'a'),
      ops: [set('eq01', { 'np:adc294:1.0:s': ref('c') })],
    },
    'Ann swapped them': {
      before: rack('0', 'a', 'b'),
      mine: rack('1', 'b', 'a'),
      theirs: pick,
      ops: rack('1', 'b', 'c'),
    },
    'Ben swapped them and picked one for the other': {
      before: rack('0', 'a', 'b'),
      mine: pick,
      theirs: rack('1', 'd', 'a'),
      conflicts: [{ mine: pick, theirs: [set('eq01', { 'np:adc294:0.0:s': ref('d') })] }],
    },
  })
})

test('keys merge one by one', () => {
  const named = (name: string): DocOp[] => [set('bass', { name })]
  // A key goes into a conflict when both sides gave it different values; the rest of the same
  // operation is still applied, like `mute` here. `volume` isn't in the base at all, and two new
  // values dispute it just the same. What Ben alone changed gives no operation, since the session
  // has it. `nameOwn` goes along with a disputed `name`, so that it isn't applied beside Ben's
  // name.
  check({
    'nobody changed anything': {},
    'only Ann': { mine: named('Sub'), ops: named('Sub') },
    'only Ben': { theirs: named('Low') },
    'both alike': { mine: named('Sub'), theirs: named('Sub') },
    'each another key': {
      mine: named('Sub'),
      theirs: [set('bass', { color: 1 })],
      ops: named('Sub'),
    },
    'a key that only one side has': {
      mine: [set('bass', { volume: 0.5 })],
      ops: [set('bass', { volume: 0.5 })],
    },
    "the session's value is Ann's own": {
      mine: named('Sub'),
      own: named('Low'),
      ops: named('Sub'),
    },
    'both differently': {
      mine: [set('bass', { name: 'Sub', volume: 0.5, mute: true })],
      theirs: [set('bass', { name: 'Low', volume: 0.7 })],
      ops: [set('bass', { mute: true })],
      conflicts: [
        {
          target: 'bass',
          kind: 'value',
          keys: ['name', 'volume'],
          mine: [set('bass', { name: 'Sub', volume: 0.5 })],
          theirs: [set('bass', { name: 'Low', volume: 0.7 })],
          what: '“Sub” › name, volume',
          other: 'Ben',
          local: false,
        },
      ],
    },
    'a name that Ben set without the typed one': {
      mine: [set('bass', { name: 'Sub', nameOwn: 'Sub' })],
      theirs: named('Low'),
      conflicts: [{ mine: [set('bass', { name: 'Sub', nameOwn: 'Sub' })], theirs: named('Low') }],
    },
  })
})

test("a loop's two ends merge, unless it would end before it starts", () => {
  const loop = { loopStart: 0, loopEnd: 4 }
  const [before, mine] = [[set('cl01', loop)], [set('cl01', { loopEnd: 2, length: 2 })]]
  // The end stays at 4, so the length is what remains after the new start: a start of 1 gives 3, a
  // start of 3 gives 1.
  const ends = (loopStart: number) => [set('cl01', { loopStart, length: 4 - loopStart })]
  // A start of 1 and an end of 2 make a loop, so Ann's end is applied; the lengths 2 and 3 differ,
  // but cause no conflict. A start of 3 would lie behind the end of 2. Then each version holds
  // both ends, 0 to 2 or 3 to 4, so that either choice gives a loop that fits.
  check({
    'each one end': { before, mine, theirs: ends(1), ops: [set('cl01', { loopEnd: 2 })] },
    'ends that cross': {
      before,
      mine,
      theirs: ends(3),
      conflicts: [
        {
          mine: [set('cl01', { ...loop, loopEnd: 2 })],
          theirs: [set('cl01', { ...loop, loopStart: 3 })],
        },
      ],
    },
  })
})

test("a node's position merges independently of its content", () => {
  const toLead = move('eq01', 'lead', 'a1')
  check({
    'only Ann moved the device': { mine: [toLead], ops: [toLead] },
    'both to different tracks': {
      mine: [toLead],
      theirs: [move('eq01', 'master', 'a1')],
      conflicts: [
        { keys: ['@move'], mine: [toLead], theirs: [move('eq01', 'master', 'a1')], other: 'Ben' },
      ],
    },
    'both to other places in the row, with the same neighbours': {
      mine: [move('lead', 'song', 'a0')],
      theirs: [move('lead', 'song', 'Zz')],
    },
    'both to other places in the row': {
      before: [create('track', 'keys', 'song', { kind: 'midi' }, 'a3')],
      mine: [move('keys', 'song', 'a0')],
      theirs: [move('keys', 'song', 'a1V')],
      conflicts: [{ target: 'keys', keys: ['@move'], mine: [move('keys', 'song', 'a0')] }],
    },
    'both moved an arrangement clip in time': {
      mine: [set('arr1', { start: 8, name: 'Hook' })],
      theirs: [set('arr1', { start: 16 })],
      ops: [set('arr1', { name: 'Hook' })],
      conflicts: [
        {
          keys: ['@move', 'start'],
          mine: [set('arr1', { start: 8 })],
          theirs: [set('arr1', { start: 16 })],
        },
      ],
    },
  })
})

test('automation merges by time', () => {
  const target = 'mixer:pan'
  const id = laneId('lead', target)
  /** Live keeps a point of its own before the song. */
  const firstPoint = (beat: number): DocOp => {
    // Both sides' lanes have the first point alike, so they differ only in the point at `beat`.
    const points = [
      [-63_072_000, 0],
      [beat, 1],
    ]
    return create('lane', id, 'lead', { target, kind: 'float', points })
  }
  // Takes out the points at 8 and 12 and puts the given ones in: 12 and 16 are a shift by 4, 10
  // and 14 one by 2.
  const moved = (...beats: number[]): DocOp => {
    const points = beats.map((beat) => [beat, 0])
    return { op: 'splice', id: PAN, from: 8, to: 16, points }
  }
  // In the first case the session has Ben's lane under the same id, so Ann's point at 4 is spliced
  // into it and no lane is created. The stretches 0 to 4 and 4 to 8 share the point at 4, which is
  // enough to overlap. Both versions then cover 0 to 8: Ann's has her point and the old one at 8,
  // Ben's the old one at 0 and his at 4. In the last case the point at 0 is in the session
  // already, so just the one at 8 is added.
  check({
    'the first points of a lane': {
      mine: [firstPoint(4)],
      theirs: [firstPoint(8)],
      ops: [splice(id, 4, 4, 1)],
    },
    'in different stretches': {
      mine: [splice(PAN, 0, 4, 1)],
      theirs: [splice(PAN, 8, 12, 1)],
      ops: [splice(PAN, 0, 4, 1)],
    },
    'in stretches that overlap': {
      mine: [splice(PAN, 0, 4, 1)],
      theirs: [splice(PAN, 4, 8, 0.5)],
      conflicts: [
        {
          target: PAN,
          keys: ['points'],
          mine: [
            {
              op: 'splice',
              id: PAN,
              from: 0,
              to: 8,
              points: [
                [0, 1],
                [8, 0],
              ],
            },
          ],
          theirs: [
            {
              op: 'splice',
              id: PAN,
              from: 0,
              to: 8,
              points: [
                [0, 0],
                [4, 0.5],
              ],
            },
          ],
        },
      ],
    },
    'that both have moved with its clips': {
      mine: [moved(12, 16)],
      theirs: [moved(10, 14)],
      conflicts: [{ mine: [moved(12, 16)], theirs: [moved(10, 14)] }],
    },
    "Ann's own last splice doesn't make Ben's hers": {
      mine: [splice(PAN, 0, 0, 1), splice(PAN, 8, 8, 1)],
      theirs: [splice(PAN, 12, 12, 0.5)],
      own: [splice(PAN, 0, 0, 1)],
      ops: [splice(PAN, 8, 8, 1)],
    },
  })
})

test('a delete stands unless others worked on what it takes', () => {
  // The order matters: the device leaves the track first, or the delete would take it along.
  const away = [move('eq01', 'lead', 'a1'), remove('bass')]
  // A send to a return counts as work on it. In the case with the slots, Ben's rename keeps `cl02`
  // in `sc02`, so `cl01` can't go there, and deleting `sc01` would take `cl01` with it: one
  // dispute holds up the next two steps. A song keeps at least one scene, so of Ann's two deletes
  // one is applied and the other becomes a conflict. For the same reason the new scene is created
  // before the last old one goes.
  check({
    'nobody else touched the track': { mine: [remove('bass')], ops: [remove('bass')] },
    'Ben added a clip': {
      mine: [remove('bass')],
      theirs: [create('clip', 'cl03', 'bass', inSlot('sc03'))],
      conflicts: [
        { target: 'bass', kind: 'delete', keys: [], mine: [remove('bass')], other: 'Ben' },
      ],
    },
    'Ben sends to the return': {
      mine: [remove('room')],
      theirs: [set('bass', { 'send:room': 1 })],
      conflicts: [{ target: 'room', kind: 'delete' }],
    },
    'the device had left it before': { mine: away, ops: away },
    'the device had left it before, and Ben moved it inside': {
      mine: away,
      theirs: [move('eq01', 'bass', 'a2')],
      conflicts: [
        { target: 'bass', kind: 'delete', mine: away },
        { target: 'eq01', keys: ['@move'] },
      ],
    },
    "a clip finds no other slot than the deleted scene's": {
      before: [remove('sc03')],
      mine: [remove('cl02'), set('cl01', { scene: 'sc02' }), remove('sc01')],
      theirs: [set('cl02', { name: 'Ours' })],
      conflicts: [
        { target: 'cl02', kind: 'delete' },
        { target: 'cl01', keys: ['scene'] },
        { target: 'sc01', what: '“Verse” (what you moved out of it first has no place yet)' },
      ],
    },
    'the last scene stays, unless there is a new one': {
      mine: [remove('sc01'), remove('sc02')],
      theirs: [remove('sc03')],
      ops: [remove('sc01')],
      conflicts: [{ target: 'sc02', what: 'a scene (not taken: a Set keeps one scene)' }],
    },
    'new scenes replace all old ones': {
      mine: [create('scene', 'new1', 'song', {}, 'a0'), ...['sc01', 'sc02', 'sc03'].map(remove)],
      ops: [
        remove('sc01'),
        remove('sc02'),
        create('scene', 'new1', 'song', {}, 'a0'),
        remove('sc03'),
      ],
    },
  })
})

test('work inside what others deleted waits for a decision', () => {
  // A restored node is created with the content that it has in Ann's document, her change
  // included, not with that of the base.
  const restored = [create('clip', 'cl01', 'bass', { ...inSlot('sc01'), name: 'Hook' })]
  // Ann's version first brings back what was deleted, parents before children, and then what
  // refers to it. The note comes back with its clip when Ben deleted both. Where Ann moved the
  // clip into the track that Ben deleted, the note that he removed on its own stays away. A clip
  // lost with both its scene and its track gives one conflict, not two. A send to the deleted
  // return waits in the conflict, while `mute` from the same operation is applied.
  check({
    'Ann did nothing there': { theirs: [remove('bass')] },
    'Ann changed a clip of a deleted track': {
      mine: [set('cl01', { name: 'Hook' })],
      theirs: [remove('bass')],
      conflicts: [
        { target: 'bass', kind: 'orphan', theirs: [remove('bass')], what: '“Bass”', other: 'Ben' },
      ],
    },
    'Ann changed a deleted clip': {
      mine: [set('cl01', { name: 'Hook' })],
      theirs: [remove('no01'), remove('cl01')],
      conflicts: [
        {
          target: 'cl01',
          kind: 'orphan',
          mine: [...restored, create('note', 'no01', 'cl01', { pitch: 60, start: 0, duration: 1 })],
        },
      ],
    },
    'Ben deleted a note of the clip that Ann moved into a deleted track': {
      mine: [move('cl01', 'lead')],
      theirs: [remove('no01'), remove('lead')],
      conflicts: [
        {
          target: 'lead',
          mine: [
            create('track', 'lead', 'song', { kind: 'midi', name: 'Lead' }, 'a2'),
            move('cl01', 'lead'),
            create('clip', 'cl01', 'lead', inSlot('sc01')),
          ],
        },
      ],
    },
    'Ann put a new clip into a deleted scene': {
      mine: [create('clip', 'cl03', 'lead', inSlot('sc01'))],
      theirs: [remove('sc01')],
      conflicts: [{ target: 'sc01', kind: 'orphan' }],
    },
    'a clip went with its scene and with its track': {
      mine: [set('cl01', { name: 'Hook' })],
      theirs: [remove('bass'), remove('sc01')],
      conflicts: [{ target: 'sc01', kind: 'orphan', what: '“Verse” (with “Bass”)' }],
    },
    'Ann sends to a deleted return': {
      mine: [set('lead', { 'send:room': 1, mute: true })],
      theirs: [remove('room')],
      ops: [set('lead', { mute: true })],
      conflicts: [
        {
          target: 'room',
          kind: 'orphan',
          mine: [create('return', 'room', 'song', {}, 'a1'), set('lead', { 'send:room': 1 })],
        },
      ],
    },
    'Ann uses a deleted groove': {
      before: [create('groove', 'gr01', 'song', { name: 'Swing' })],
      mine: [set('cl01', { groove: 'Swing', grooveId: 'gr01' })],
      theirs: [remove('gr01')],
      conflicts: [
        {
          target: 'gr01',
          mine: [
            create('groove', 'gr01', 'song', { name: 'Swing' }),
            set('cl01', { groove: 'Swing', grooveId: 'gr01' }),
          ],
        },
      ],
    },
  })
})

test('a return that one side deletes is no work in the tracks that send to it, and a new return none in it', () => {
  const before = [set('bass', { 'send:room': 0.5 })]
  const silent = create('track', 'drum', 'song', { kind: 'midi', 'send:room': 0 }, 'a3')
  const drums = create('track', 'drum', 'song', { kind: 'midi' }, 'a3')
  const [noRoom, noBass] = [remove('room'), remove('bass')]
  const hall = create('return', 'hall', 'song', {}, 'a3')
  const silentHall = { ...hall, props: { 'send:room': 0, 'sendOn:room': false } }
  // A new return touches the old one as well, which gets a send to it that is silent and off.
  const newReturn = [silentHall, set('room', { 'send:hall': 0, 'sendOn:hall': false })]
  // None of these cases has a conflict. Sends at 0 or switched off don't count as work on the
  // return, and losing a send because its return went isn't work on the track. Keys that point to
  // the deleted return drop out of what is created: `silentHall` arrives as `hall`, and `silent`
  // as `drums`.
  check({
    'Ann added a return': { mine: newReturn, theirs: [noRoom], ops: [hall] },
    'Ben added a return': { mine: [noRoom], theirs: newReturn, ops: [noRoom] },
    'Ann added a track': { mine: [silent], theirs: [noRoom], ops: [drums] },
    'Ben added a track': { mine: [noRoom], theirs: [silent], ops: [noRoom] },
    'Ann deleted a track': { before, mine: [noBass], theirs: [noRoom], ops: [noBass] },
    'Ben deleted a track': { before, mine: [noRoom], theirs: [noBass], ops: [noRoom] },
  })
})

test('new things come with what they need', () => {
  const drums = create('track', 'drum', 'song', { kind: 'midi', 'send:room': 0.5 }, 'a3')
  const sound = create('device', 'syn1', 'lead', SYNTH, 'a1')
  const knob = lane('lead', 'syn1:1')
  // The track's props without the send, as the first step of its creation has them.
  const { 'send:room': _, ...plain } = drums.props
  // A new node is created without its references, and a `set` adds them afterwards. The second
  // instrument can't be added beside Ben's, so Ann's version begins with removing his and carries
  // her automation along; his version is empty because the session is already that way. For the
  // flattened track `ops` is empty on purpose: when the change of kind is refused, the deletes and
  // the new clip that belong to it must not be applied alone.
  check({
    'references wait until everything is there': {
      mine: [drums, create('clip', 'cl03', 'drum', inSlot('sc01'))],
      ops: [
        { ...drums, props: plain },
        set('drum', { 'send:room': 0.5 }),
        create('clip', 'cl03', 'drum', inSlot('sc01')),
      ],
    },
    'a second instrument, with its automation': {
      mine: [sound, knob],
      theirs: [create('device', 'syn2', 'lead', SYNTH, 'a1')],
      conflicts: [
        {
          target: 'syn1',
          kind: 'orphan',
          mine: [remove('syn2'), sound, knob],
          theirs: [],
          what: '“Lead” › Operator (not added: the session has another instrument on that track)',
          other: 'Ben',
        },
      ],
    },
    'what the document refuses': {
      mine: [set('lead', { kind: 'audio' })],
      theirs: [create('clip', 'cl03', 'lead', inSlot('sc01'))],
      conflicts: [
        {
          target: 'lead',
          keys: ['kind'],
          what: '“Lead” › kind (not taken: a track that holds clips keeps its kind)',
        },
      ],
    },
    'a flattened track that got a clip meanwhile': {
      before: [sound, create('clip', 'cl03', 'lead', inSlot('sc01'))],
      mine: [
        remove('cl03'),
        remove('syn1'),
        set('lead', { kind: 'audio' }),
        create('clip', 'flat', 'lead', { ...inSlot('sc01'), kind: 'audio' }),
      ],
      theirs: [create('clip', 'cl04', 'lead', inSlot('sc02')), set('cl03', { name: 'Riff' })],
      ops: [],
      conflicts: [{ target: 'lead', kind: 'value', keys: ['kind'], other: 'Ben' }],
    },
  })
})

test('session clips come into the slots that they were given', () => {
  const to = (clip: string, scene: string): DocOp => set(clip, { scene })
  const newClip = (id: string, scene: string): DocOp => create('clip', id, 'lead', inSlot(scene))
  // The clip in each scene's slot of the track, from the first scene to the last, with `undefined`
  // for an empty slot.
  const slots = (doc: Doc, track: string): (string | undefined)[] =>
    ['sc01', 'sc02', 'sc03'].map((scene) => doc.sessionClipAt(track, scene)?.id)
  // The order of the steps counts: `cl02` has to leave `sc02` before `cl01` comes in, and a swap
  // needs `sc03` as a stopover. In the last case Ben's clip has `sc01`, and `new2` keeps the
  // `sc02` that it was given, so `new1` ends up in `sc03`.
  const cases: [name: string, mine: DocOp[], theirs: DocOp[], track: string, slots: unknown[]][] = [
    [
      'a step down',
      [to('cl02', 'sc03'), to('cl01', 'sc02')],
      [],
      'bass',
      [undefined, 'cl01', 'cl02'],
    ],
    [
      'swapped',
      [to('cl02', 'sc03'), to('cl01', 'sc02'), to('cl02', 'sc01')],
      [],
      'bass',
      ['cl02', 'cl01', undefined],
    ],
    [
      'only the one whose slot Ben took goes elsewhere',
      [newClip('new1', 'sc01'), newClip('new2', 'sc02')],
      [newClip('his1', 'sc01')],
      'lead',
      ['his1', 'new2', 'new1'],
    ],
  ]
  for (const [name, mine, theirs, track, expected] of cases) {
    // `merge` doesn't hand out its session, so the same one is built here again to look at the
    // slots after the merge.
    const session = applyAll(Doc.empty(), [...SONG, ...theirs])
    applyAll(session, merge(mine, theirs).ops)
    assert.deepEqual(slots(session, track), expected, name)
  }
})

test('records of conflicts carry what the person decided, and are written once', () => {
  const clash: Case = { mine: [set('bass', { name: 'A' })], theirs: [set('bass', { name: 'B' })] }
  // The only change is disputed, so nothing is applied and the record is the first operation.
  const { ops } = merge(clash.mine!, clash.theirs!)
  const record = ops[0] as CreateOp
  // A record that exists already is written with a `set`, which carries everything but `target`
  // and `kind`.
  const { target: _, kind: __, ...rest } = record.props
  assert.deepEqual(record.props, {
    target: 'bass',
    kind: 'value',
    keys: ['name'],
    what: '“A” › name',
    mine: clash.mine,
    theirs: clash.theirs,
    local: false,
    author: 'Ann',
    authorPeer: 'peer-ann',
    other: 'Ben',
    at: 7,
    status: 'open',
    resolvedBy: null,
    resolvedAt: null,
  })
  const decided = set(record.id, { status: 'mine' })
  // Ann's decision is applied even where the session has another one: records give no conflicts of
  // their own. A record that the session has under another `authorPeer` gets just that key
  // corrected, and isn't created a second time.
  check({
    decided: { before: [record], mine: [decided], ops: [decided] },
    'decided on both sides': {
      before: [record],
      mine: [decided],
      theirs: [set(record.id, { status: 'theirs' })],
      ops: [decided],
    },
    removed: { before: [record], mine: [remove(record.id)], ops: [remove(record.id)] },
    made: { mine: [record], ops: [record] },
    // The relay lets nobody write a record in another's name.
    'brought along by somebody else': {
      mine: [record],
      theirs: [record, set(record.id, { authorPeer: null })],
      ops: [set(record.id, { authorPeer: 'peer-ann' })],
    },
  })
  // The session has it already, from a run of this merge that was broken off.
  assert.deepEqual(merge(clash.mine!, [...clash.theirs!, record]).ops, [set(record.id, rest)])
  // The record is in the base and the session, Ann removed it, and the same clash comes up again.
  // Her delete must not go through, because the merge writes to that record: it is opened again
  // with a `set`.
  const again = merge([remove(record.id), ...clash.mine!], clash.theirs!, [], [record])
  assert.deepEqual(again.ops, [set(record.id, rest)])
  // The delete was dropped, and operations that write records don't count as applied.
  assert.equal(again.applied, 0)
})

test('a conflict that is too large for the document stays on this computer', () => {
  const notes = Array.from({ length: 5001 }, (_, i): DocOp => {
    return create('note', `note${i}`, 'cl01', { pitch: 60, start: i, duration: 1 })
  })
  // 520 devices with this text hold 2,129,920 characters, yet are far fewer operations than the
  // 4000 notes that pass, so that case meets the limit on text and not the one on their number.
  const info = 'x'.repeat(4096)
  const devices = (size: number) => {
    return Array.from({ length: size }, (_, i) =>
      create('device', `dev${i}`, 'bass', { ...EQ, info }, 'a1'),
    )
  }
  const cases: [what: string, inside: DocOp[], local: boolean][] = [
    ['some notes', notes.slice(0, 4000), false],
    ['more operations than a list may have', notes, true],
    ['more text than a list may have', devices(520), true],
  ]
  for (const [what, inside, local] of cases) {
    // Ann renamed the track that Ben deleted, so her version has to bring back the track with all
    // of `inside`. That is how the list grows to the size that is wanted.
    const { ops, conflicts } = merge([set('bass', { name: 'A' })], [remove('bass')], [], inside)
    assert.equal(conflicts[0]!.local, local, what)
    // The full list stays in the returned conflict even when it is too large; it is longer than
    // `inside` because the track itself comes back too.
    assert.ok(conflicts[0]!.mine.length > inside.length, what)
    const { mine } = (ops[0] as CreateOp).props
    // The record in the document has an empty list for a local conflict, and otherwise as many
    // operations as the conflict that is returned.
    assert.equal((mine as unknown[]).length, local ? 0 : conflicts[0]!.mine.length, what)
  }
})
