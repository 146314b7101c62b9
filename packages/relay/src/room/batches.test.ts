import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type ApplyResult,
  type BatchRecord,
  Doc,
  type DocOp,
  type Props,
  type WelcomeMessage,
  laneId,
} from '@vantoro/core'
import { TestSession, addTrack, set } from './session.testing.ts'

test('every peer receives every batch in one order, the sender too', () => {
  const session = new TestSession()
  const [ann, ben] = [session.join('ann1'), session.join('ben1', { peerId: 'bens-computer' })]
  ann.submit('b001', [addTrack('t001')])
  ben.submit('b002', [addTrack('t002'), addTrack('t001')])
  const batches = ann.take('batch')
  assert.deepEqual(ben.take('batch'), batches)
  assert.deepEqual(
    batches.map(({ seq, b, from, actor, ops }) => [seq, b, from, actor.peer, ops.length]),
    [
      [1, 'b001', 'ann1', undefined, 1],
      [2, 'b002', 'ben1', 'bens-computer', 1],
    ],
  )
  assert.deepEqual(batches[1]!.dropped, [
    { i: 1, code: 'exists', reason: 'node t001 already exists' },
  ])
  const copy = Doc.empty()
  for (const { ops, sum } of batches) {
    for (const op of ops) assert.equal(copy.apply(op).status, 'applied')
    assert.equal(copy.checksum(), sum)
  }
})

test('a batch without effect gets no number; one that is sent again gets its old one', () => {
  const session = new TestSession()
  const ann = session.join('ann1')
  ann.submit('b001', [addTrack('t001')])
  assert.deepEqual(ann.submit('b002', [set('t001', { name: 't001' })]), {
    t: 'ack',
    b: 'b002',
    seq: 1,
  })
  ann.submit('b003', [set('t001', { name: 'Lead' })])
  const again = { t: 'ack', b: 'b001', seq: 1, duplicate: true }
  assert.deepEqual(ann.submit('b001', [addTrack('t001')]), again)

  // The log remembers what memory forgot.
  session.room.leave('ann1')
  session.clock.run('6 min')
  session.rooms.sweep()
  assert.equal(session.rooms.stats().loaded, 0)
  assert.deepEqual(session.join('ann2').submit('b001', [addTrack('t001')]), again)
  assert.equal(session.room.currentSeq, 2)
})

test('what is refused whole changes nothing', () => {
  const session = new TestSession()
  const [ann, cleo] = [session.join('ann1'), session.join('cleo', { role: 'viewer' })]
  ann.submit('b001', [addTrack('t001')])
  const inherited = (key: string): DocOp => ({
    op: 'set',
    id: 't001',
    props: JSON.parse(`{"name":"x","${key}":1}`),
  })
  const cases: [ReturnType<typeof ann.submit>, code: string, message: string][] = [
    [cleo.submit('b002', [addTrack('t002')]), 'read_only', 'This session link is view-only'],
    ...['__proto__', 'constructor', 'toString'].map((key): (typeof cases)[0] => [
      ann.submit(`b-${key}`, [inherited(key)]),
      'bad_request',
      `'${key}' isn't a property of anything in a Set`,
    ]),
    [ann.submit('b004', [], { merge: 9 }), 'stale_base', 'the session is not at that point'],
  ]
  for (const [answer, code, message] of cases) {
    assert.equal(answer?.t, 'reject')
    assert.deepEqual([answer.code, answer.message], [code, message])
  }
  assert.equal(session.room.currentSeq, 1)
  assert.equal(session.metrics.get('kestrin_messages_rejected_total'), 3)
})

test('the last track of a Set stays, unless the batch brings another', () => {
  const session = new TestSession()
  const ann = session.join('ann1')
  ann.submit('b001', [addTrack('t001')])
  const answer = ann.submit('b002', [{ op: 'delete', id: 't001' }, set('song', { tempo: 99 })])
  assert.equal(answer?.t === 'batch' && answer.dropped?.[0]?.code, 'last')
  ann.submit('b003', [{ op: 'delete', id: 't001' }, addTrack('t002')])
  assert.equal(session.room.currentSeq, 3)
})

test('a merge is refused when others changed what it touches', () => {
  const session = new TestSession({ memoryBatches: 4 })
  const [ann, ben] = [session.join('ann1'), session.join('ben1')]
  ann.submit('b001', [addTrack('t001'), addTrack('t002')])
  ben.submit('b002', [set('t001', { name: 'Ben' })])
  const why = (b: string, ops: DocOp[], merge: number): string => {
    const answer = ann.submit(b, ops, { merge })
    return answer?.t === 'reject' ? answer.message : answer!.t
  }
  const changed = 'changed by someone else since (#2)'
  assert.equal(why('m001', [set('t001', { name: 'Ann' })], 1), changed)
  assert.equal(why('m002', [{ op: 'delete', id: 't001' }], 1), changed)
  const props = { kind: 'midi', view: 'arrangement', start: 0, length: 4 }
  const clip: DocOp = { op: 'create', id: 'clip1', type: 'clip', parent: 't001', props }
  assert.equal(why('m003', [clip], 1), changed)
  assert.equal(why('m004', [set('t002', { name: 'Ann' })], 1), 'batch')
  // Her own changes don't count, and neither do the leases on Ben's.
  assert.equal(why('m005', [set('t002', { name: 'Ann 2' })], 2), 'batch')
  assert.equal(why('m006', [set('t001', { name: 'Ann' })], 4), 'batch')
  assert.equal(why('m007', [set('t001', { name: 'Ann 2' })], 0), 'too much changed since')
})

test('a returning peer is caught up from memory, then from the log, then by a snapshot', async () => {
  const session = new TestSession({
    memoryBatches: 3,
    retainBatches: 6,
    snapshotEvery: 10,
    maxCatchupOps: 8,
  })
  const ann = session.join('ann1')
  ann.submit('b001', [addTrack('t001')])
  for (let i = 2; i <= 10; i++) ann.submit(`b00${i}`, [set('t001', { name: `${i}` })])
  await session.counts('kestrin_snapshots_total')
  const missed = (lastSeq: number): number[] | undefined =>
    session.room.catchupAfter(lastSeq)?.map((batch) => batch.seq)
  assert.deepEqual(missed(10), [])
  assert.deepEqual(missed(7), [8, 9, 10])
  assert.deepEqual(missed(4), [5, 6, 7, 8, 9, 10])
  for (const lastSeq of [3, 11, -1]) assert.equal(missed(lastSeq), undefined)

  const welcome = session.room.join(session.peer('ben1'), 3)
  assert.ok('snapshot' in welcome && !('catchup' in welcome))
  const copy = Doc.fromSnapshot(JSON.parse(JSON.stringify(welcome.snapshot)))
  assert.deepEqual([copy.checksum(), welcome.seq], [welcome.sum, 10])

  for (let i = 11; i <= 16; i++) ann.submit(`b0${i}`, [set('t001', { name: `${i}` })])
  assert.equal(missed(7), undefined, 'nine operations are more than a catch-up may carry')
})

test('a log too large to read back is replaced by a snapshot', () => {
  for (const [readBackBytes, served] of [
    [2000, false],
    [20_000, true],
  ] as const) {
    const session = new TestSession({ memoryBatches: 1, readBackBytes })
    const ann = session.join('ann1')
    for (let i = 0; i < 30; i++) ann.submit(`batch-${i}`, [addTrack(`t00${i}`)])
    assert.equal(session.room.catchupAfter(1)?.length === 29, served)
  }
})

test('a batch that breaks the document code is refused by the room loaded after it', (t) => {
  const session = new TestSession()
  const [ann, ben] = [session.join('ann1'), session.join('ben1')]
  ann.submit('b001', [addTrack('t001')])
  const apply = Reflect.get(Doc.prototype, 'apply') as (op: DocOp) => ApplyResult
  t.mock.method(Doc.prototype, 'apply', function (this: Doc, op: DocOp) {
    if (op.id === 'poison') throw new Error('a fault in the document code')
    return apply.call(this, op)
  })
  const batch = [set('t001', { name: 'half applied' }), addTrack('poison')]
  ann.submit('b002', batch)
  for (const peer of [ann, ben]) {
    assert.deepEqual(peer.closed, { code: 1011, reason: 'session reloading' })
  }
  assert.equal(
    JSON.parse([...session.room.snapshotJson()].join('')).snapshot.nodes.at(-1).props.name,
    't001',
  )
  // Before she sends hers again, his breaks the next room.
  session.join('ben2').submit('x002', batch)
  const returned = session.join('ann2')
  for (const b of ['b002', 'x002']) {
    const answer = returned.submit(b, batch)
    assert.deepEqual(
      answer?.t === 'reject' && answer.message,
      'This change could not be applied and was dropped',
    )
  }
  assert.equal(returned.submit('b003', [set('t001', { name: 'Lead' })])?.t, 'batch')
})

test('while a batch takes long, others are served and its own session waits in order', (t) => {
  const session = new TestSession()
  const { work } = session.rooms['opts']
  const other = new TestSession({ work })
  const [ann, cat] = [session.join('ann1'), other.join('cat1')]
  ann.submit('b001', [addTrack('t001')])
  const apply = Reflect.get(Doc.prototype, 'apply') as (op: DocOp) => ApplyResult
  t.mock.method(Doc.prototype, 'apply', function (this: Doc, op: DocOp) {
    session.clock.run(1)
    return apply.call(this, op)
  })
  ann.submit(
    'b002',
    Array.from({ length: 200 }, (_, i) => addTrack(`track${i}`)),
  )
  ann.submit(
    'b003',
    Array.from({ length: 20 }, (_, i) => set(`track${i}`, { name: 'Last' })),
  )
  assert.equal(cat.submit('x001', [addTrack('t001')])?.t, 'batch')
  const welcome = session.room.join(session.peer('ben1'), null)
  assert.ok('snapshot' in welcome && welcome.snapshot?.nodes.length === 3 && welcome.seq === 1)
  const states = new Map([[welcome.sum, welcome.seq]])
  work.run({}, joinAgainAndAgain())
  session.clock.run('1 s')
  assert.deepEqual([...states.values()], [1, 2, 3])
  const batches = ann.take('batch').map(({ seq, ops }) => [seq, ops.length])
  assert.deepEqual(batches, [
    [1, 1],
    [2, 200],
    [3, 20],
  ])

  /** Between the pieces of the session's own work. */
  function* joinAgainAndAgain(): Generator {
    while (states.size < 3) {
      const { sum, seq } = session.room.join(session.peer('cem1'), null) as WelcomeMessage
      states.set(sum, seq)
      session.clock.run(6)
      yield
    }
  }
})

test('where few operations take long, others are served, and no more waits than there is memory for', (t) => {
  const session = new TestSession({ mayGrow: (_, size) => size < 10_000 })
  const ann = session.join('ann1')
  ann.submit('b001', [addTrack('t001')])
  const apply = Reflect.get(Doc.prototype, 'apply') as (op: DocOp) => ApplyResult
  t.mock.method(Doc.prototype, 'apply', function (this: Doc, op: DocOp) {
    session.clock.run(60)
    return apply.call(this, op)
  })
  ann.submit('b002', [addTrack('t002')])
  const before = session.clock.monotonic()
  const rename = (i: number): DocOp[] => [
    set('t001', { name: `${i}` }),
    set('t002', { name: `${i}` }),
  ]
  for (let i = 0; i < 100; i++) ann.submit(`name${i}`, rename(i))
  assert.equal(session.clock.monotonic() - before, 60)
  session.clock.run('20 s')
  const refused = ann.take('reject')
  assert.ok(refused.length > 0 && refused.every(({ code }) => code === 'rate_limited'))
  assert.equal(ann.take('batch').length + refused.length, 102)
  ann.submit('again', rename(100))
  session.clock.run('1 s')
  assert.equal(ann.take('batch').length, 1)
})

test('while batches cannot be stored, their senders know why and keep them', (t) => {
  const session = new TestSession()
  const [ann, ben] = [session.join('ann1'), session.join('ben1')]
  ann.submit('b001', [addTrack('t001')])
  const failing = t.mock.method(session.store, 'appendBatch', () => {
    throw Object.assign(new Error('database or disk is full'), { errcode: 13 })
  })
  const send = () => ann.submit('b002', [set('t001', { name: 'Lead' })])
  for (let second = 0; second < 60; second++) {
    const answer = send()
    assert.ok(answer?.t === 'reject' && answer.code === 'rate_limited')
    session.clock.run('1 s')
  }
  assert.equal(failing.mock.callCount(), 6)
  const told = ann.take('error').map(({ message }) => message)
  assert.ok(told.length === 1 && /disk is full/.test(told[0]!))
  assert.deepEqual([ann.closed, ben.closed, ben.take('error')], [null, null, []])
  assert.equal(session.room.peerList().length, 2)
  const welcome = session.room.join(session.peer('cat1'), null)
  assert.ok('seq' in welcome && welcome.seq === 1)
  assert.equal(welcome.snapshot?.nodes.at(-1)?.props.name, 't001')
  failing.mock.restore()
  session.clock.run('30 s')
  const answer = send()
  assert.equal(answer?.t === 'batch' && answer.seq, 2)
})

test('a document is limited in bytes, its automation and made-up names included', () => {
  const sizes: [number, number][] = []
  const session = new TestSession({
    mayGrow: (...size) => sizes.push(size) > 0 && size[1] < 100_000,
  })
  const ann = session.join('ann1')
  const points = (count: number) => Array.from({ length: count }, (_, beat) => [beat, 0.5])
  const id = laneId('t001', 'mixer:volume')
  const lane = { op: 'create', id, type: 'lane', parent: 't001' } as const
  ann.submit('b001', [addTrack('t001')])
  const draw = (b: string, count: number) =>
    ann.submit(b, [
      { ...lane, props: { kind: 'float', target: 'mixer:volume', points: points(count) } },
    ])
  assert.equal(draw('b002', 5000)?.t, 'reject')
  assert.equal(draw('b003', 1000)?.t, 'batch')
  ann.submit('b004', [{ op: 'delete', id }])
  ann.submit('b005', [set('t001', { name: 'Lead' })])
  assert.equal(sizes.at(-1)![0], sizes[1]![0])
  const groove = { op: 'create', id: 'swing', type: 'groove', parent: 'song' } as const
  const device = { op: 'create', id: 'd001', type: 'device', parent: 't001', order: 'a0' } as const
  const numbers = (prefix: string, many: number): Props =>
    Object.fromEntries(Array.from({ length: many }, (_, i) => [prefix + i, 0]))
  const file = { sha256: 'a'.repeat(64), name: 'x.agr', size: 5, ...numbers('x', 3500) }
  assert.equal(ann.submit('b006', [{ ...groove, props: { name: 'Swing', file } }])?.t, 'reject')
  ann.submit('b007', [{ ...device, props: { kind: 'instrument', className: 'Operator' } }])
  const taken = [1, 2, 3, 4, 5, 6, 7, 8, 9].filter(
    (n) => ann.submit(`knobs${n}`, [set('d001', numbers(`p:${n}`, 400))])?.t === 'batch',
  )
  assert.equal(taken.length, 6)
})

test('a full server still takes what adds nothing', () => {
  let isFull = false
  const session = new TestSession({ mayGrow: (from, to) => !isFull || to <= from })
  const ann = session.join('ann1')
  const [low, high] = [{ volume: 0.25 }, { volume: 0.5 }]
  const long = { name: 'A much longer name' }
  ann.submit('b001', [addTrack('t001'), addTrack('t002'), set('t001', { ...high, ...long })])
  isFull = true
  const edits: [DocOp[], answer: string][] = [
    [[set('t001', low), set('t001', high), set('t001', low)], 'batch'],
    [[{ op: 'delete', id: 't002' }], 'batch'],
    [[addTrack('t003')], 'reject'],
    // What is shortened again and again makes no room.
    [[...Array.from({ length: 50 }, () => set('t001', { name: 'A' })), addTrack('t003')], 'reject'],
    [[set('t001', { name: `${long.name} still` })], 'reject'],
  ]
  for (const [i, [ops, answer]] of edits.entries())
    assert.equal(ann.submit(`full${i}`, ops)?.t, answer, `${i}`)
})

test('a full server still takes a merge while somebody else moves a fader', () => {
  const session = new TestSession()
  const [ann, ben] = [session.join('ann1'), session.join('ben1')]
  ann.submit('b001', [addTrack('t001'), addTrack('t002')])
  Object.defineProperty(session.rooms, 'memory', { value: Infinity })
  for (let i = 1; i < 10; i++) ben.submit(`fader${i}`, [set('t001', { volume: i / 10 })])
  assert.equal(ann.submit('m001', [set('t002', { name: 'Ann' })], { merge: 2 })?.t, 'batch')
})

test('a log with a hole is not loaded', () => {
  const session = new TestSession()
  const record = (seq: number): BatchRecord => ({
    seq,
    b: `b00${seq}`,
    from: 'ann1',
    ops: [addTrack(`t00${seq}`)],
    actor: { name: 'Ann', color: '#000000', kind: 'bot' },
    at: 0,
    sum: '',
  })
  session.store.appendBatch(session.id, record(1))
  session.store.appendBatch(session.id, record(3))
  const message = `room ${session.id}: batch log has a gap at 2 (found 3)`
  assert.throws(() => session.room, { message })
  assert.equal(session.rooms.stats().loaded, 0)
})
