/*
 * Drives a LiveBridge through a FakeScript that plays Live's side: the handlers given to it answer
 * requests by their `t`, `say` sends messages to the bridge, and `heard` and `last` show what the
 * bridge sent. Time comes from the script's clock, which the tests move by hand, so a wait of many
 * minutes can be run through, and awaiting `arrived()` lets messages get across before the next
 * check. The tests cover connecting and retrying, timeouts, the order of answers and pushed
 * changes, and the reading of malformed fields.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { Shadow } from '../mirror/index.ts'
import type { BridgeError } from './bridge-error.ts'
import { DevicePresetError, SaveAsError } from './export-errors.ts'
import { FakeScript, WELCOME, arrived } from './script.testing.ts'

/**
 * A well-formed track record. The field-by-field test spoils one with `props: 1` to see it dropped
 * from a snapshot.
 */
const node = (id: string) => ({ id, type: 'track', parent: 'song', props: {} })
/**
 * Turns a rejection into a value and a success into null. The handler is attached at once, so a
 * request can be left open while the test moves the clock or drops the connection, without an
 * unhandled rejection.
 */
const failure = (promise: Promise<unknown>) =>
  promise.then(
    () => null,
    (error: BridgeError) => error,
  )

test('a connection sends hello, is welcomed and closes', async () => {
  const script = new FakeScript({}, { takeover: true })
  const welcome = await script.bridge.connect()
  assert.equal(welcome.script, '1.0.0')
  assert.equal(script.bridge.connected, true)
  const hello = { t: 'hello', token: 'key', agent: 'kestrin-app', takeover: true }
  assert.deepEqual(script.last('hello'), hello)

  const events: string[] = []
  script.bridge.on('disconnected', (reason) => events.push(reason))
  // Three requests are open when the connection drops, and each of them has to be rejected.
  const asked = [1, 2, 3].map(() => failure(script.bridge.request({ t: 'ping' })))
  await arrived()
  script.drop()
  for (const error of await Promise.all(asked)) {
    assert.deepEqual([error?.code, error?.message], ['closed', 'Live closed the connection'])
  }
  assert.deepEqual([events, script.bridge.welcome], [['connection closed'], null])

  await script.bridge.connect()
  const open = failure(script.bridge.request({ t: 'ping' }))
  await arrived()
  script.bridge.close()
  assert.equal((await open)?.message, 'bridge closed')
  assert.equal(events.length, 1, 'closing is no loss')
  assert.equal(script.clock.pending, 0)
  // Request ids run on over the reconnection: three pings before the drop and one after it give 1
  // to 4.
  const rids = script.heard.filter(({ t }) => t === 'ping').map(({ rid }) => rid)
  assert.deepEqual(rids, [1, 2, 3, 4])
})

test('connection attempts repeat with backoff until close', async () => {
  // Without an endpoint the bridge has to go by the discovery file, and with none at that path
  // each attempt fails.
  const script = new FakeScript({}, { endpoint: undefined!, discoveryFile: '/nowhere/bridge.json' })
  const waits: number[] = []
  const connecting = failure(
    script.bridge.connectWithRetry((error, delay) => {
      assert.equal(error.message, "Live isn't connected: open Ableton Live.")
      waits.push(delay)
    }),
  )
  // Polls, because an attempt fails asynchronously, some turns after the clock has run.
  const waited = async (count: number): Promise<void> => {
    while (waits.length < count) await arrived()
  }
  // A run of 5000 ms covers even the longest wait, so each round releases one retry. The first
  // failure and six rounds make seven waits.
  for (let attempt = 1; attempt <= 6; attempt++) {
    await waited(attempt)
    script.clock.run(5000)
  }
  await waited(7)
  // The wait doubles from 500 ms and is capped: after 4000 comes 5000, not 8000.
  assert.deepEqual(waits, [500, 1000, 2000, 4000, 5000, 5000, 5000])
  script.bridge.close()
  assert.equal((await connecting)?.message, 'bridge closed')
  assert.equal(script.clock.pending, 0)
})

test('connecting gives up after fifteen seconds of uninterrupted busy refusals', async () => {
  let attempts = 0
  const script = new FakeScript({
    hello: () => {
      attempts++
      // One refusal with another code breaks the run of busy ones.
      const code = attempts === 3 ? 'unauthorized' : 'busy'
      script.say({ t: 'error', code })
    },
  })
  let refused: BridgeError | null = null
  void script.bridge.connectWithRetry().catch((error: BridgeError) => (refused = error))
  const seconds = (): number => script.clock.monotonic() / 1000
  // The moment of giving up isn't known beforehand, so the clock goes on second by second. The
  // time read afterwards can be late by up to one step.
  while (!refused) await script.clock.runAsync('1 s')
  // The cast is needed because TypeScript doesn't see the assignment made in the callback and
  // still takes `refused` for null.
  assert.match((refused as BridgeError).message, /^Another Vantoro app is connected to this Live/)
  // The third attempt, 1.5 s in, restarted the timer.
  assert.ok(seconds() > 17 && seconds() < 25, `${seconds()} s`)
})

test('an incompatible script and a silent one fail the connection', async () => {
  // This welcome carries nothing but a `proto` in text form, and connecting fails with the code
  // `protocol`.
  const strange = new FakeScript({ hello: (_, script) => script.say({ t: 'welcome', proto: '1' }) })
  const error = await failure(strange.bridge.connect())
  assert.equal(error?.code, 'protocol')
  const silent = new FakeScript({ hello: () => {} })
  const connecting = failure(silent.bridge.connect())
  // Asked before any welcome has come. It ends as `closed` together with the failed connection,
  // not with a timeout of its own.
  const early = failure(silent.bridge.request({ t: 'ping' }))
  await silent.clock.runAsync('8 s')
  assert.equal((await connecting)?.message, "Live didn't answer Vantoro in time")
  assert.equal((await early)?.code, 'closed')
})

test('a dialog pauses the timeout of every request', async () => {
  const script = new FakeScript()
  const { bridge, clock } = script
  await bridge.connect()
  // Only time without a dialog counts against the 60 s: 20 before it and 39 after it make 59, so
  // the request is still open, and 2 more seconds end it.
  const asked = failure(bridge.request({ t: 'device' }, 60_000))
  await clock.runAsync('20 s')
  script.say({ t: 'modal', modal: { waiting: true, held: true } })
  await clock.runAsync('5 min')
  assert.equal(bridge.liveWaits(), true)
  script.say({ t: 'modal', modal: { waiting: false } })
  await clock.runAsync('39 s')
  // The text shows the whole wait, dialog included: 20 + 300 + 39 = 359 s.
  assert.deepEqual(bridge.waitingOn(), ['device (359 s)'])
  await clock.runAsync('2 s')
  assert.equal((await asked)?.message, "Live did not answer 'device' in time")
  // Giving up also tells Live, with a cancel that names the id of the abandoned request.
  assert.equal(script.last('cancel')?.rid, 1)
})

test("the helper's file reports a dialog only while it is fresh and from this Live", async (t) => {
  const file = join(temporaryFolder(t), 'devices.bin')
  const script = new FakeScript(
    { hello: (_, live) => live.say({ ...WELCOME, pid: 77 }) },
    { devicesFile: file },
  )
  await script.bridge.connect()
  // Writes a header in the helper's place and returns what the bridge makes of it. `age` is in
  // milliseconds, counted back from the clock's present time.
  const told = (age: number, pid: number, generation: number): boolean => {
    const header = Buffer.alloc(120)
    // The keys are byte offsets into the header and the values little-endian words of 32 bits.
    // Object.entries gives the offsets as text, hence the Number below.
    const words = { 0: 0x4c564544, 4: 1, 8: pid, 12: generation, 24: 1, 76: 130 }
    for (const [at, word] of Object.entries(words)) header.writeUInt32LE(word, Number(at))
    header.writeBigUInt64LE(BigInt(script.clock.now() - age), 88)
    writeFileSync(file, header)
    return script.bridge.liveWaits()
  }
  // The first call is the good one. Each of the others spoils a single thing: 4 s of age, a pid
  // other than the welcome's 77, a generation of 189.
  const answers = [told(0, 77, 190), told(4000, 77, 190), told(0, 78, 190), told(0, 77, 189)]
  assert.deepEqual(answers, [true, false, false, false])
})

test("a batch doesn't time out while Live sends messages, and a late response still counts", async () => {
  const script = new FakeScript()
  const { bridge, clock } = script
  await bridge.connect()
  const set = { c: 'set', id: 'some', props: {} } as const
  const asked = failure(bridge.apply([set, set, { ...set, c: 'create', type: 'return' }]))
  // Each minute's message puts off the timeout, so 25 minutes pass with the batch still open. The
  // 10 silent minutes after them end it.
  for (let minute = 0; minute < 25; minute++) {
    await clock.runAsync('1 min')
    script.say({ t: 'changes' })
  }
  assert.deepEqual(bridge.waitingOn(), ['apply of 3 (2 set, 1 create) (1500 s)'])
  await clock.runAsync('10 min')
  const gaveUp = await asked
  assert.equal(gaveUp?.code, 'timeout')
  // This comes after the timeout but bears the id of the abandoned batch, so it settles `late`,
  // the promise that the timeout error carries.
  script.say({ t: 'apply', rid: 1, results: [{ ok: true }], state: { deletes: ['x'] } })
  const late = await gaveUp.late!
  assert.deepEqual([late.results, late.state.deletes], [[{ ok: true }], ['x']])

  // Only the newest 32 are remembered.
  const errors = Array.from({ length: 33 }, () => failure(bridge.apply([], 1000)))
  await clock.runAsync('20 min')
  // Of 33 abandoned batches the first is one too many, so its `late` is rejected, while the second
  // still waits for an answer.
  const [first, second] = await Promise.all(errors)
  assert.equal((await failure(first!.late!))?.message, "Live did not answer 'apply' in time")
  // The batch above had id 1, so these have 2 to 34, and 3 belongs to the second.
  script.say({ t: 'error', rid: 3, message: 'no' })
  assert.equal((await failure(second!.late!))?.message, 'no')
})

test("a response with Live's tree is delivered before any later change", async () => {
  const script = new FakeScript({
    // The change goes out right behind the response in one `say`, the case in which it could be
    // delivered before the awaiting caller goes on.
    snapshot: ({ rid }, live) => live.say({ t: 'snapshot', rid, nodes: [] }, { t: 'changes' }),
    apply: ({ rid }, live) =>
      live.say({ t: 'apply', rid, results: [], state: {} }, { t: 'changes' }, { t: 'changes' }),
  })
  await script.bridge.connect()
  const order: string[] = []
  script.bridge.on('changes', () => order.push('changes'))
  await script.bridge.snapshot()
  order.push('snapshot')
  await arrived()
  const { state } = await script.bridge.apply([])
  order.push('apply')
  await arrived()
  assert.deepEqual(order, ['snapshot', 'changes', 'apply', 'changes', 'changes'])
  // Every message from Live is counted: welcome 1, snapshot 2, changes 3, apply 4.
  assert.equal(state.seq, 4, 'the welcome was the first')
})

test('a snapshot that takes several turns to parse is not overtaken by a later change', async () => {
  // A hundred of these make a line of some 10 MB, long enough to need several turns.
  const note = { id: 'n', type: 'note', parent: 'clip', props: { text: 'x'.repeat(100_000) } }
  const nodes = Array.from({ length: 100 }, () => note)
  const script = new FakeScript({
    snapshot: ({ rid }, live) => live.say({ t: 'snapshot', rid, nodes }, { t: 'changes' }),
  })
  await script.bridge.connect()
  let read = 0
  // Resolves with what `read` holds when the change arrives. A 0 would mean that the change came
  // before the snapshot's caller had gone on.
  const readAtChange = new Promise((resolve) => script.bridge.on('changes', () => resolve(read)))
  read = (await script.bridge.snapshot()).nodes.length
  assert.equal(await readAtChange, nodes.length)
})

test('a mirror that takes several turns to fill is whole before a later change', async () => {
  // The ids differ so that the mirror can really grow to 25,000 nodes.
  const nodes = Array.from({ length: 25_000 }, (_, n) => {
    return { id: `n${n}`, type: 'note', parent: 'clip', props: {} }
  })
  const script = new FakeScript({
    snapshot: ({ rid }, live) => live.say({ t: 'snapshot', rid, nodes }, { t: 'changes' }),
  })
  await script.bridge.connect()
  const shadow = Shadow.from({ nodes: nodes.slice(0, 1), orders: {} })
  const sizes: number[] = []
  const changed = new Promise<void>((resolve) => {
    script.bridge.on('changes', () => resolve(void sizes.push(shadow.nodes.size)))
  })
  void script.bridge.mirrorInto(shadow, () => sizes.push(shadow.nodes.size))
  await changed
  // The callback runs before and after the filling and sees 1 and then 25,000 nodes. A change let
  // through too early would record a smaller number.
  assert.deepEqual(sizes, [1, 25_000, 25_000])
})

test('malformed lines from Live are skipped one by one', async () => {
  const script = new FakeScript()
  await script.bridge.connect()
  const seen: unknown[] = []
  script.bridge.on('changes', ({ deletes }) => seen.push(...deletes))
  // The last line is a usable message with bad fields: of its deletes only "a" stays, and the
  // wrong types of `upserts` and `orders` don't sink it.
  script.write(
    '\n  \n[]\nnull\n{"t":\n7\n{"t":"changes","deletes":["a",7],"upserts":3,"orders":[]}\n',
  )
  // The 27 bytes up to the second-last quotation mark are ASCII, so ü, two bytes long in UTF-8,
  // lies at 27 and 28.
  const line = Buffer.from('{"t":"changes","deletes":["ü"]}\n')
  // A character cut in two.
  for (const part of [line.subarray(0, 27), line.subarray(27, 28), line.subarray(28)]) {
    script.write(part)
    await arrived()
  }
  // Each type comes bare, with an id that nobody asked for, and with fields of wrong types. The
  // name "constructor" is among them because plain objects inherit it, so a lookup by type could
  // find something that is no handler.
  for (const t of [
    'welcome',
    'modal',
    'input',
    'edition',
    'set',
    'lanes',
    'player',
    'undo',
    'constructor',
  ]) {
    script.say({ t }, { t, rid: 99 }, { t, [t]: [1], id: {}, live: 4, set: 'x', native: 'y' })
  }
  await arrived()
  assert.deepEqual(seen, ['a', 'ü'])
  assert.equal(script.bridge.connected, true)
  assert.deepEqual(
    script.logged.slice(0, 4),
    Array(4).fill(['ignoring malformed message from Live']),
  )
})

test('responses are read field by field', async () => {
  // What the stubbed requests are answered with. The handlers read it when a request arrives, so
  // each call of `given` has to be awaited before the next.
  let answer: Record<string, unknown> = {}
  const reply = ({ t, rid }: Record<string, unknown>, script: FakeScript) =>
    script.say({ t, rid, ...answer })
  const features = ['als-resync', 'set-contents', 'undo-live', 'mark', 'set-point']
  const script = new FakeScript({
    hello: () => script.say({ ...WELCOME, features, set: { path: '/a.als', point: 'p1' } }),
    ...Object.fromEntries(
      ['snapshot', 'apply', 'device', 'contents', 'mark', 'point'].map((t) => [t, reply]),
    ),
  })
  const { bridge } = script
  await bridge.connect()
  const given = <T>(fields: Record<string, unknown>, ask: () => Promise<T>): Promise<T> => {
    answer = fields
    return ask()
  }

  const snapshot = {
    nodes: [node('a'), node('b'), { ...node('c'), props: 1 }],
    orders: { tracks: ['a', 1] },
  }
  // The node with a number for `props` is gone, the order keeps only its text entry, and an absent
  // focus reads as null.
  const tree = await given(snapshot, () => bridge.snapshot())
  assert.deepEqual([tree.nodes.length, tree.orders, tree.focus], [2, { tracks: ['a'] }, null])
  await given(snapshot, () => bridge.snapshot())
  assert.equal(script.logged.length, 1, 'told once')

  // Unreadable results are replaced by failures and not dropped, so that each result keeps the
  // place of its command.
  const results = [{ ok: true }, 7, { ok: 'yes' }]
  const unreadable = { ok: false, code: 'protocol', error: 'an unreadable result' }
  const applied = await given({ results, state: {} }, () => bridge.apply([]))
  assert.deepEqual(applied.results, [{ ok: true }, unreadable, unreadable])
  // Without `state` the whole answer is refused, although the same results were accepted a line
  // earlier.
  assert.equal((await given({ results }, () => failure(bridge.apply([]))))?.code, 'protocol')

  // The negative `us` reads as 0, as does the absent size.
  const device = await given({ ok: true, path: 'x', us: -5 }, () => bridge.exportDevice('d'))
  assert.deepEqual(device, { path: 'x', size: 0, cls: '', us: 0 })
  const clip = await given({ ok: false }, () =>
    bridge.exportClip('c').catch((error: unknown) => error),
  )
  assert.ok(clip instanceof DevicePresetError)
  assert.deepEqual([clip.code, clip.message], ['failed', 'Live could not write the clip'])
  const saved = await given({ ok: false, code: 'exists', gen: 400 }, () =>
    bridge.saveSetAs('/b.als', { need: 10.4 }).catch((error: unknown) => error),
  )
  assert.ok(saved instanceof SaveAsError)
  assert.deepEqual(
    [saved.code, saved.reason, saved.gen],
    ['exists', "Live didn't save the Set", 400],
  )
  // The 10.4 asked for above was rounded on its way out.
  assert.equal(script.last('device')?.need, 10)

  // One negative count makes the whole answer null.
  assert.equal(await given({ tracks: 3, clips: -1, devices: 2 }, () => bridge.contents()), null)
  assert.equal(await given({ ok: true }, () => bridge.mark('my-room', 'https://r')), true)
  assert.equal(await given({ ok: true }, () => bridge.notePoint(null)), true)
  // The room came in with `mark`, and the point "p1" of the welcome went with `notePoint(null)`;
  // Live sent no new Set record for either.
  assert.deepEqual(bridge.welcome?.set, { path: '/a.als', room: 'my-room' })

  assert.deepEqual(await bridge.undoKeys(true), null, 'without the feature nothing is asked')
  const undone = bridge.undoLive('undo', 5)
  // The connection drops while the undo is open, and the answer says so without a rejection. Asked
  // again on the closed connection, it isn't sent at all.
  script.drop()
  assert.deepEqual(await undone, { done: false, code: 'failed' })
  assert.deepEqual(await bridge.undoLive('undo', 5), { done: false, code: 'unsupported' })
})

test('pushed messages become events and keep the welcome current', async () => {
  const script = new FakeScript({ hello: () => script.say({ ...WELCOME, features: ['flash'] }) })
  const { bridge } = script
  await bridge.connect()
  const news: unknown[] = []
  for (const event of ['hist', 'changes', 'player', 'undoKey', 'set'] as const) {
    bridge.on(event, (record: object) => news.push({ of: event, ...record }))
  }
  const hist = { seq: 1, serial: 2 }
  script.say(
    { t: 'changes', hist, focus: { playing: true } },
    { t: 'player', id: 't1', kind: 'synth', link: '3' },
    ...[35.7, 0, undefined].map((count) => ({ t: 'undo', op: 'key', which: 'undo', count })),
    { t: 'undo', op: 'key', which: 'again' },
    { t: 'set', set: { path: '/b.als', name: 7 } },
  )
  await arrived()
  const read = { ...hist, top: 0, redo: 0, open: false, steps: [] }
  const focus = { playing: true }
  // The counts 35.7, 0 and none arrive as 20, 1 and 1, the key "again" gives no event, the kind
  // "synth" reads as "instrument", and the link "3", being text, as 0. The history inside the
  // changes message becomes an event of its own, ahead of the changes.
  assert.deepEqual(news, [
    { of: 'hist', ...read },
    { of: 'changes', upserts: [], deletes: [], orders: {}, focus, seq: 2, hist: true },
    { of: 'player', event: '', id: 't1', kind: 'instrument', link: 0, after: null, undone: false },
    ...[20, 1, 1].map((count) => ({ of: 'undoKey', which: 'undo', count })),
    { of: 'set', path: '/b.als' },
  ])
  assert.equal(bridge.welcome?.set.path, '/b.als')

  // An older script flashes the tracks of what it can't show.
  bridge.flash({ name: 'Mia', color: '#ff0000' }, [
    { id: 'd1', kind: 'device', ref: 't1' },
    { id: 'p1', kind: 'param' },
  ])
  await arrived()
  // The param has no `key`, so even this script can show it. The device turns into its track,
  // which is put behind the items that are kept.
  assert.deepEqual(script.last('flash')?.items, [
    { id: 'p1', kind: 'param' },
    { id: 't1', kind: 'track' },
  ])
})
