import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type DocOp, type DroppedOp, envelopeId, laneId } from '@vantoro/core'
import { TestSession, type TestPeer, addTrack, set } from './session.testing.ts'

const LANE = laneId('t001', 'mixer:volume')
const lane: DocOp = {
  op: 'create',
  id: LANE,
  type: 'lane',
  parent: 't001',
  props: { kind: 'float', target: 'mixer:volume', points: [] },
}
const splice = (value: number): DocOp => ({
  op: 'splice',
  id: LANE,
  from: 0,
  to: 1,
  points: [[0, value]],
})
const move = (order: string): DocOp => ({ op: 'move', id: 't001', parent: 'song', order })

function start(editLeaseMs = 1200): { session: TestSession; ann: TestPeer; ben: TestPeer } {
  const session = new TestSession({ editLeaseMs })
  const ann = session.join('ann1', { name: 'Ann' })
  const ben = session.join('ben1', { name: 'Ben' })
  ann.submit('b000', [addTrack('t001'), lane])
  return { session, ann, ben }
}

let batches = 0
/** What was dropped of the peer's batch. */
function dropped(peer: TestPeer, ops: DocOp[], kind = {}): DroppedOp[] | undefined {
  const answer = peer.submit(`batch-${batches++}`, ops, kind)
  return answer?.t === 'batch' || answer?.t === 'ack' ? answer.dropped : undefined
}

test('the first editor gets a short lease, and the others are told who holds it', () => {
  const { session, ann, ben } = start()
  const busy = { i: 0, code: 'busy', holder: 'Ann' }
  dropped(ann, [set('t001', { volume: 0.5 }), move('a1'), splice(1)])
  session.clock.run(300)
  assert.deepEqual(dropped(ben, [set('t001', { volume: 0.1, name: 'Bass' })]), [
    { ...busy, reason: 'Ann is editing this', keys: ['volume'] },
  ])
  assert.deepEqual(dropped(ben, [move('a2')]), [{ ...busy, reason: 'Ann is moving this' }])
  assert.deepEqual(dropped(ben, [splice(0)]), [
    { ...busy, reason: 'Ann is editing this automation', keys: ['points'] },
  ])
  // Her own next turn of the knob renews the lease.
  assert.equal(dropped(ann, [set('t001', { volume: 0.6 })]), undefined)
  session.clock.run(1000)
  assert.equal(dropped(ben, [move('a2')]), undefined)
  assert.equal(dropped(ben, [set('t001', { volume: 0.1 })])?.length, 1)
  session.clock.run(200)
  assert.equal(dropped(ben, [set('t001', { volume: 0.1 })]), undefined)
})

test('leases hold off edits of Live itself, but not merges and deletes', () => {
  const { session, ann, ben } = start()
  const edit = [set('t001', { volume: 0.1 })]
  dropped(ann, [set('t001', { volume: 0.5 })])
  assert.equal(dropped(ben, edit, { sync: true })?.length, 1)
  assert.equal(dropped(ben, edit, { merge: session.room.currentSeq }), undefined)
  // Neither took a lease of its own.
  assert.equal(dropped(ann, [set('t001', { volume: 0.5 })]), undefined)
  dropped(ben, [addTrack('t002'), { op: 'delete', id: 't001' }, addTrack('t001')])
  assert.equal(dropped(ben, [set('t001', { volume: 0.2 })]), undefined)
})

const place = { view: 'arrangement', kind: 'midi', length: 4, loopStart: 0, loopEnd: 4 }
const addClip = (id: string, start: number, parent = 't001', name = ''): DocOp => ({
  op: 'create',
  id,
  type: 'clip',
  parent,
  props: { ...place, start, name },
})
const note = (parent: string, pitch: number): DocOp => {
  const props = { pitch, start: 1, duration: 1, velocity: 100 }
  return { op: 'create', id: `${parent}-${pitch}`, type: 'note', parent, props }
}

test("a clip's place is refused whole when two edits cross, and free once the other has seen it", () => {
  const { session, ann, ben } = start()
  dropped(ann, [addClip('c001', 0)])
  dropped(ann, [set('c001', { start: 16 })])
  const trim = { start: 1, length: 3, startMarker: 1 }
  assert.deepEqual(
    dropped(ben, [set('c001', { ...trim, name: 'Verse' })])?.[0]?.keys,
    Object.keys(trim),
  )
  assert.deepEqual(dropped(ben, [set('c001', { loopEnd: 1 })])?.[0]?.keys, ['loopEnd'])
  session.clock.run(400)
  const far = session.join('cat1', { name: 'Cat', roundTripMs: 600 })
  assert.equal(dropped(far, [set('c001', trim)])?.length, 1)
  assert.equal(dropped(ben, [set('c001', trim)]), undefined)
})

test('one gesture is refused whole, unless it brings music that exists nowhere else', () => {
  const { session, ann, ben } = start()
  dropped(ann, [addClip('c001', 0), addClip('c002', 8), addClip('c003', 16), note('c002', 60)])
  const split = [set('c002', { length: 2 }), addClip('c004', 10), note('c004', 60)]
  const consolidation = [
    { op: 'delete', id: 'c002' },
    addClip('c005', 8),
    note('c005', 60),
  ] as DocOp[]
  const deletedTime = [{ op: 'delete', id: 'c002' }, set('c003', { start: 8 })] as DocOp[]
  const envelope: DocOp = {
    op: 'create',
    id: envelopeId('c003', 'mixer:pan'),
    type: 'envelope',
    parent: 'c003',
    props: { target: 'mixer:pan', points: [[1, 0.5]] },
  }
  const gestures: [ops: DocOp[], refused: number[]][] = [
    [consolidation, [0, 1, 2]],
    [deletedTime, [0, 1]],
    // What a busy Live had yet to show of the clip is taken back before that is deleted.
    [
      [set('c002', { name: 'Verse' }), ...deletedTime],
      [0, 1, 2],
    ],
    // Duplicated time, also of a clip that is gone meanwhile.
    [
      [set('c002', { start: 16 }), addClip('c006', 8), note('c006', 99)],
      [0, 1, 2],
    ],
    [[{ op: 'move', id: 'c002', parent: 't001' }], [0]],
    [
      [set('c001', { start: 4 }), set('c002', { start: 12 }), splice(1)],
      [0, 1, 2],
    ],
    [
      [set('c001', { length: 3 }), set('c002', { length: 7 })],
      [0, 1],
    ],
    [
      [...split, set('t001', { name: 'Bass' }), { op: 'delete', id: 'c003' }],
      [0, 1, 2, 4],
    ],
    // Whoever writes notes or draws automation elsewhere at that moment keeps those.
    [
      [set('c002', { start: 12 }), splice(1), note('c003', 65), envelope],
      [0, 1],
    ],
    [[...split, note('c004', 72)], []],
    [[set('c002', { length: 9 }), note('c002', 64)], []],
  ]
  for (const [place, [ops, refused]] of gestures.entries()) {
    session.clock.run(400)
    dropped(ann, [set('c002', { start: 24 + place })])
    assert.deepEqual(dropped(ben, ops)?.map(({ i }) => i) ?? [], refused)
  }
  session.clock.run(400)
  dropped(ann, consolidation)
  // What she has put in their place would stay where it is.
  assert.equal(dropped(ben, [set('c001', { start: 4 }), set('c002', { start: 12 })])?.length, 2)
  session.clock.run(400)
  dropped(ann, [{ op: 'delete', id: 'c005' }, set('c003', { start: 2 })])
  // What he consolidates is gone.
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c005' }, addClip('c006', 8)])?.length, 2)
})

test('another tempo is taken or refused with the lengths that clips have in it', () => {
  const { session, ann, ben } = start()
  dropped(ann, [addClip('c001', 0), addClip('c002', 8)])
  session.clock.run(2000)
  const tempo = (bpm: number): DocOp[] => [
    set('song', { tempo: bpm }),
    set('c001', { length: bpm / 30 }),
    set('c002', { length: bpm / 30 }),
  ]
  dropped(ann, [set('c001', { start: 1 })])
  assert.equal(dropped(ben, tempo(140))?.length, 3)
  session.clock.run(2000)
  assert.equal(dropped(ben, tempo(140)), undefined)
  // By now Ann has seen where the clips end, but Ben may still be turning the tempo.
  session.clock.run(1000)
  assert.equal(dropped(ann, tempo(126))?.length, 3)
})

test('nobody splits or consolidates a clip without the notes that others write or change there, or erases it unheard', () => {
  const { session, ann, ben } = start()
  const write = (id: string, parent = 'c001'): DocOp => {
    const props = { pitch: 60, start: 3, duration: 1, velocity: 100 }
    return { op: 'create', id, type: 'note', parent, props }
  }
  const erase: DocOp = { op: 'delete', id: 'c001' }
  const consolidation = [erase, addClip('c002', 0), write('n004', 'c002')]
  dropped(ann, [addClip('c001', 0), write('n001')])
  const split = [set('c001', { length: 2 }), addClip('c003', 2), write('n003', 'c003')]
  assert.equal(dropped(ben, split)?.length, 3)
  session.clock.run(400)
  // His pieces still have the note that she deletes.
  dropped(ann, [addClip('c009', 40), note('c009', 72)])
  dropped(ann, [{ op: 'delete', id: 'c009-72' }])
  const pieces = [set('c009', { length: 2 }), addClip('c010', 42), note('c010', 72)]
  assert.equal(dropped(ben, pieces)?.length, 3)
  session.clock.run(400)
  // She has dragged it to another track.
  dropped(ann, [addTrack('t002'), addClip('c011', 48), note('c011', 73)])
  dropped(ann, [{ op: 'move', id: 'c011', parent: 't002' }])
  const halves = [set('c011', { length: 2 }), addClip('c012', 50), note('c012', 73)]
  assert.equal(dropped(ben, halves)?.length, 3)
  session.clock.run(400)
  // She has deleted it.
  dropped(ann, [addClip('c013', 56), note('c013', 74)])
  dropped(ann, [{ op: 'delete', id: 'c013' }])
  const rest = [set('c013', { length: 2 }), addClip('c014', 58), note('c014', 74)]
  assert.equal(dropped(ben, rest)?.length, 3)
  session.clock.run(400)
  dropped(ann, [write('n002')])
  for (const edit of [set('n002', { velocity: 20 }), { op: 'delete', id: 'n002' } as DocOp]) {
    assert.equal(dropped(ben, consolidation)?.length, 3)
    session.clock.run(400)
    dropped(ann, [edit])
  }
  assert.equal(dropped(ben, consolidation)?.length, 3)
  session.clock.run(400)
  dropped(ann, consolidation)
  assert.equal(dropped(ben, [erase])?.[0]?.code, 'busy')
  session.clock.run(400)
  dropped(ann, [addClip('c004', 8)])
  dropped(ann, [{ op: 'delete', id: 'c004' }])
  // Otherwise nothing would be left of the clip that he covers with it.
  const cover: DocOp[] = [{ op: 'delete', id: 'c002' }, set('c004', { start: 0 })]
  assert.equal(dropped(ben, cover)?.length, 2)
  session.clock.run(1200)
  // And nothing of the one that she has just covered.
  dropped(ann, [addClip('c005', 16)])
  dropped(ann, [{ op: 'delete', id: 'c002' }, set('c005', { start: 0 })])
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c005' }])?.[0]?.holder, 'Ann')
  session.clock.run(400)
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c005' }]), undefined)
})

test('who also writes notes in a clip splits it no sooner without those of others', () => {
  const { session, ann, ben } = start()
  const split = [set('c001', { length: 2 }), addClip('c002', 2), note('c002', 61)]
  dropped(ann, [addClip('c001', 0)])
  session.clock.run(400)
  dropped(ann, [note('c001', 60)])
  // Only his note is taken.
  const refused = dropped(ben, [note('c001', 61), ...split])?.map(({ i }) => i)
  assert.deepEqual(refused, [1, 2, 3])
  session.clock.run(400)
  dropped(ann, [note('c001', 62)])
  dropped(ben, [note('c001', 63)])
  assert.equal(dropped(ben, split)?.length, 3)
  session.clock.run(400)
  assert.equal(dropped(ben, split), undefined)
})

test('nobody consolidates a clip without what others have just set or automated in it, and a split takes that along', () => {
  const { session, ann, ben } = start()
  const id = envelopeId('c001', 'mixer:volume')
  const props = { target: 'mixer:volume', points: [] }
  dropped(ann, [addClip('c001', 0), { op: 'create', id, type: 'envelope', parent: 'c001', props }])
  const edits: DocOp[] = [
    set('c001', { muted: true }),
    { op: 'splice', id, from: 0, to: 1, points: [[0, 1]] },
    { op: 'delete', id },
  ]
  for (const [place, edit] of edits.entries()) {
    session.clock.run(400)
    dropped(ann, [edit])
    const split = [set('c001', { length: 3 - place }), addClip(`c01${place}`, 3 - place)]
    assert.equal(dropped(ben, split), undefined)
    assert.equal(dropped(ben, [{ op: 'delete', id: 'c001' }, addClip('c002', 0)])?.length, 2)
  }
  session.clock.run(400)
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c001' }, addClip('c002', 0)]), undefined)
})

test('a take outlasts the gesture that it is a part of, and consolidated sound does not', () => {
  const { session, ann, ben } = start()
  const sound = (id: string, start: number, file?: string): DocOp => {
    const ref = file && { sha256: file.repeat(64), name: 'Vocals.wav', size: 1 }
    const props = { ...place, kind: 'audio', start, ...(ref && { file: ref }) }
    return { op: 'create', id, type: 'clip', parent: 't002', props }
  }
  const voice = set('t002', { kind: 'audio' })
  dropped(ann, [addTrack('t002'), voice, sound('a001', 0, 'a'), sound('a002', 4, 'b')])
  const cut = set('a002', { start: 6, length: 2 })
  const gestures: [ops: DocOp[], refused: number[]][] = [
    [
      [sound('take', 5), set('a002', { length: 1 }), sound('rest', 6, 'b')],
      [1, 2],
    ],
    [
      [set('take', { length: 9 }), { op: 'delete', id: 'a001' }, cut],
      [1, 2],
    ],
    [
      [{ op: 'delete', id: 'a001' }, { op: 'delete', id: 'a002' }, sound('a003', 0)],
      [0, 1, 2],
    ],
  ]
  for (const [place, [ops, refused]] of gestures.entries()) {
    session.clock.run(400)
    dropped(ann, [set('a002', { start: 24 + place })])
    assert.deepEqual(
      dropped(ben, ops)?.map(({ i }) => i),
      refused,
    )
  }
})

test('what follows a refused gesture on its tracks is refused with it', () => {
  const { session, ann, ben } = start()
  dropped(ann, [addTrack('t002'), addClip('b001', 0, 't002'), note('b001', 60)])
  dropped(ann, [addClip('c001', 0), note('c001', 60), set('c001', { start: 8 })])
  assert.equal(dropped(ben, [set('c001', { start: 4 })])?.length, 1)
  session.clock.run(100)
  assert.equal(dropped(ben, [splice(1)])?.[0]?.holder, 'Ann')
  assert.equal(dropped(ben, [addClip('c002', 32), note('c002', 60)])?.length, 2)
  assert.equal(dropped(ben, [addClip('b002', 32, 't002'), note('b002', 60)]), undefined)
  assert.equal(dropped(ben, [set('b001', { start: 4 })]), undefined)
  session.clock.run(300)
  assert.equal(dropped(ben, [splice(1)]), undefined)

  // Their connection had come to a standstill, and goes on.
  dropped(ann, [set('c001', { start: 12 })])
  ben.roundTripMs = 3000
  assert.equal(dropped(ben, [set('c001', { start: 4 })])?.length, 1)
  ben.roundTripMs = 30
  session.clock.run(300)
  assert.equal(dropped(ben, [splice(0)]), undefined)
})

test('the automation of moved or copied time is refused with it also where that followed a refused gesture', () => {
  const { session, ann, ben } = start()
  dropped(ben, [addClip('c001', 0), note('c001', 60), addClip('c002', 16)])
  for (const [start, gesture] of [
    [8, [set('c001', { start: 12 }), set('c002', { start: 20 })]],
    [9, [addClip('c003', 32), note('c003', 60)]],
  ] as const) {
    session.clock.run(2000)
    dropped(ann, [set('c001', { start })])
    assert.equal(dropped(ben, [set('c001', { start: 4 })])?.length, 1)
    session.clock.run(200)
    assert.equal(dropped(ben, [...gesture])?.length, 2)
    session.clock.run(200)
    assert.equal(dropped(ben, [splice(1)])?.length, 1)
  }

  // Somebody moves clips on and on by holding a key.
  session.clock.run(2000)
  dropped(ann, [set('c001', { start: 10 })])
  const refused = [1, 2, 3, 4, 5, 6].map((by) => {
    session.clock.run(150)
    return dropped(ben, [set('c001', { start: by }), set('c002', { start: by + 16 })])?.length
  })
  assert.deepEqual(refused.slice(-2), [undefined, undefined])
})

test('a take that goes on while others move time keeps no later gesture from being refused whole', () => {
  const { session, ann, ben } = start()
  const take = { ...place, kind: 'audio', start: 5 }
  dropped(ben, [addTrack('t002'), set('t002', { kind: 'audio' }), addClip('c001', 0)])
  dropped(ben, [{ op: 'create', id: 'take', type: 'clip', parent: 't002', props: take }])
  session.clock.run(2000)
  const moveTime = (by: number): DocOp[] => [
    set('take', { start: 5 + by }),
    set('c001', { start: by }),
  ]
  dropped(ann, moveTime(4))
  assert.equal(dropped(ben, [set('take', { length: 9 })]), undefined)
  assert.equal(dropped(ben, moveTime(8))?.length, 2)
  session.clock.run(100)
  assert.equal(dropped(ben, [splice(1)])?.length, 1)
})

test('whoever deletes a piece of a clip whose cut was refused deletes nothing of it', () => {
  const { session, ann, ben } = start()
  dropped(ann, [addClip('c001', 0), addClip('c002', 16), set('c001', { start: 8 })])
  assert.equal(dropped(ben, [set('c001', { length: 1 })])?.length, 1)
  session.clock.run(100)
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c001' }])?.[0]?.holder, 'Ann')
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c002' }]), undefined)
  session.clock.run(400)
  assert.equal(dropped(ben, [{ op: 'delete', id: 'c001' }]), undefined)
})

test('a clip that is drawn in the same instant as a refused edit on another track stays', () => {
  const { session, ann, ben } = start()
  dropped(ann, [addTrack('t002'), addClip('b001', 0, 't002'), note('b001', 60)])
  dropped(ann, [addClip('c001', 0), note('c001', 72)])
  const draw = (id: string): DocOp[] => [addClip(id, 16, 't002'), note(id, 61)]
  const cases: [other: DocOp, refused: number[]][] = [
    [set('c001', { start: 4 }), [0]],
    [set('b001', { start: 4 }), [0, 1, 2]],
  ]
  for (const [at, [other, refused]] of cases.entries()) {
    session.clock.run(400)
    dropped(ann, [set(other.id, { start: 8 })])
    const batch = [other, ...draw(`b01${at}`)]
    assert.deepEqual(
      dropped(ben, batch)?.map(({ i }) => i),
      refused,
    )
  }
  session.clock.run(400)
  dropped(ann, [addClip('c002', 40), set('c001', { start: 10 })])
  assert.equal(dropped(ben, [set('c001', { start: 4 }), set('c002', { start: 44 })])?.length, 2)
  const dragged = [{ op: 'delete', id: 'c001' }, addClip('c010', 4), note('c010', 72)] as DocOp[]
  const follows = [...dragged, addClip('b020', 24, 't002', 'Verse'), note('b020', 72)]
  assert.deepEqual(
    dropped(ben, follows)?.map(({ i }) => i),
    [0, 1, 2],
  )
  session.clock.run(2000)
  dropped(ann, [{ op: 'delete', id: 'c002' }, set('c001', { start: 12 })])
  const late = [{ op: 'delete', id: 'c002' }, set('c001', { start: 4 })] as DocOp[]
  const drawn = ['b030', 'b031'].flatMap((id, i) => [
    addClip(id, 60 + 8 * i, 't002', `Bridge ${i}`),
    note(id, 63 + i),
  ])
  assert.deepEqual(
    dropped(ben, [...late, ...drawn])?.map(({ i }) => i),
    [0, 1],
  )

  // He has made a clip longer, over one that she has just moved, and that plays what he draws elsewhere.
  session.clock.run(2000)
  dropped(ann, [addClip('c003', 80), set('c001', { start: 84 })])
  const longer = [{ op: 'delete', id: 'c001' }, set('c003', { length: 8 })] as DocOp[]
  assert.deepEqual(
    dropped(ben, [...longer, addClip('b040', 90, 't002', 'Solo'), note('b040', 72)])?.map(
      ({ i }) => i,
    ),
    [0, 1],
  )
})

test('no copy stands alone of what somebody else has just deleted or renamed', () => {
  const { session, ann, ben } = start()
  const addParts = (line: string, start: number): DocOp[] => [
    addClip(`a${line}`, start),
    note(`a${line}`, 60),
    addClip(`b${line}`, start, 't002'),
    note(`b${line}`, 72),
  ]
  dropped(ann, [addTrack('t002'), ...addParts('001', 0), addClip('a002', 4)])
  session.clock.run(2000)
  const gone = ['a001', 'b001'].map((id): DocOp => ({ op: 'delete', id }))
  dropped(ann, [...gone, set('a002', { start: 0 })])
  assert.equal(dropped(ben, [set('a002', { start: 8 }), ...addParts('003', 4)])?.length, 5)

  // What its person has cut out is nowhere else.
  session.clock.run(2000)
  dropped(ben, [addClip('c001', 40), note('c001', 50)])
  dropped(ben, [{ op: 'delete', id: 'c001' }])
  dropped(ann, [set('a002', { start: 16 })])
  const pasted = [addClip('c002', 40, 't002'), note('c002', 50)]
  assert.equal(dropped(ben, [set('a002', { start: 8 }), ...pasted])?.length, 1)

  // He drags what she has just renamed and moved.
  session.clock.run(2000)
  dropped(ann, [set('c002', { name: 'Chorus', start: 48 })])
  const dragged = [{ op: 'delete', id: 'c002' }, addClip('c003', 40), note('c003', 50)] as DocOp[]
  assert.equal(dropped(ben, dragged)?.length, 3)

  // He consolidates what she has just dragged to another track.
  session.clock.run(2000)
  dropped(ann, [{ op: 'move', id: 'c002', parent: 't001' }])
  const replaced = [{ op: 'delete', id: 'c002' }, addClip('c004', 48, 't002'), note('c004', 50)]
  assert.equal(dropped(ben, replaced as DocOp[])?.length, 3)
})

test('a Session clip stays if the one that was dropped on it is kept from its slot', () => {
  const { session, ann, ben } = start()
  const scenes = ['one1', 'two2', 'three3']
  const inSlot = (id: string, scene: string): DocOp => ({
    op: 'create',
    id,
    type: 'clip',
    parent: 't001',
    props: { view: 'session', kind: 'midi', length: 4, scene },
  })
  dropped(ann, [
    ...scenes.map((id): DocOp => ({
      op: 'create',
      id,
      type: 'scene',
      parent: 'song',
      order: 'a0',
      props: {},
    })),
    inSlot('riff', 'one1'),
    inSlot('hook', 'two2'),
  ])
  session.clock.run(2000)
  const dropOnHook: DocOp[] = [{ op: 'delete', id: 'hook' }, set('riff', { scene: 'two2' })]
  dropped(ann, [set('riff', { scene: 'three3' })])
  assert.deepEqual(
    dropped(ben, dropOnHook)?.map(({ i }) => i),
    [0, 1],
  )
  session.clock.run(1200)
  assert.equal(dropped(ben, dropOnHook), undefined)
})

test('automation is drawn in different beats of one lane at once', () => {
  const { ann, ben } = start()
  dropped(ann, [splice(1)])
  const draw = (from: number): DocOp => ({ ...splice(0), from, to: 9, points: [] }) as DocOp
  assert.deepEqual([dropped(ben, [draw(2)]), dropped(ben, [draw(0.5)])?.length], [undefined, 1])
})

test("what is said of a rack's chains is taken or refused with its contents, whole", () => {
  const { session, ann, ben } = start()
  const preset = (digit: string) => ({ sha256: digit.repeat(64), name: 'Kit', size: 1 })
  const props = { className: 'DrumGroupDevice', 'c:0:mute': true, 'c:1:mute': true }
  dropped(ann, [{ op: 'create', id: 'kit1', type: 'device', parent: 't001', order: 'a0', props }])
  session.clock.run(2000)
  dropped(ann, [set('kit1', { 'c:0:mute': false })])
  const contents = (digit: string) => [set('kit1', { preset: preset(digit), 'c:0:mute': true })]
  dropped(ben, [set('kit1', { 'c:1:mute': false })])
  assert.equal(dropped(ben, contents('a')), undefined)
  assert.equal(dropped(ann, [set('kit1', { 'c:0:mute': false, 'c:1:mute': true })]), undefined)
  assert.deepEqual(dropped(ann, contents('b'))?.[0]?.keys, ['preset', 'c:0:mute'])
})

test('leases end with their holder, but for edits that cross theirs, and can be turned off', () => {
  const { session, ann, ben } = start()
  dropped(ann, [set('t001', { volume: 0.5 }), splice(1)])
  assert.equal(session.room.leaseCount, 2)
  session.room.leave('ann1')
  assert.equal(dropped(ben, [set('t001', { volume: 0.1 })]), undefined)
  // He hasn't heard of that yet.
  assert.equal(dropped(ben, [splice(0)])?.[0]?.code, 'busy')

  const free = start(0)
  dropped(free.ann, [set('t001', { volume: 0.5 })])
  assert.equal(dropped(free.ben, [set('t001', { volume: 0.1 })]), undefined)
  assert.equal(free.session.room.leaseCount, 0)
})
