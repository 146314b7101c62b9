import assert from 'node:assert/strict'
import { test, type TestContext } from 'node:test'
import { startLive, type Live, type LiveOptions } from './index.ts'
import { TestApp, type Message } from './testing/app.ts'

async function begin(t: TestContext, options: LiveOptions = {}): Promise<Live> {
  const live = await startLive({ tickMs: 5, ...options })
  t.after(() => live.stop())
  return live
}

test('lets one app in, and observers beside it', async (t) => {
  const live = await begin(t)
  const hello = { t: 'hello', token: live.endpoint.token, agent: 'test' }
  const first = await TestApp.join(live)

  for (const [said, code] of [
    [{ ...hello, token: 'wrong' }, 'unauthorized'],
    [hello, 'busy'],
  ] as const) {
    const refused = await TestApp.dial(live)
    refused.send(said)
    assert.equal((await refused.next((message) => message.t === 'error')).code, code)
    await refused.closed
  }

  const observer = await TestApp.join(live, { role: 'observer' })
  assert.equal((await observer.request({ t: 'apply', cmds: [] })).t, 'error')
  await live.do.set({ id: 'song', props: { tempo: 90 } })
  await observer.request({ t: 'ping' })
  assert.ok(observer.heard.every((message) => message.t !== 'changes'))

  const second = await TestApp.join(live, { takeover: true })
  await first.closed
  assert.equal(second.props('song').tempo, 90)
  for (const app of [observer, second]) app.close()
})

test('a lost connection keeps the state, and opening another Set resets it', async (t) => {
  const live = await begin(t, { demo: true })
  const path = `${live.install.exports}/Song.als`
  live.save(path)
  const met: Message[] = []
  const meet = async (): Promise<{ tracks: string[]; clips: string[] }> => {
    const app = await TestApp.join(live)
    met.push(app.heard[0]!)
    const tracks = app.orders.tracks!
    const clips = tracks.flatMap((track) => app.of(track, 'clip').map(({ id }) => id))
    return { tracks, clips }
  }
  const before = await meet()
  await live.do.cut()
  assert.deepEqual(await meet(), before)
  await live.do.open({ path })
  const after = await meet()
  assert.deepEqual(after.tracks, before.tracks)
  assert.ok(after.clips.every((id) => !before.clips.includes(id)))
  const instances = met.map(({ instance }) => instance as string)
  assert.equal(instances[0], instances[1])
  assert.notEqual(instances[1], instances[2])
  assert.ok(met.every(({ pid }) => pid === met[0]!.pid))
})

test('a dialog blocks everything, and afterwards all of it runs in order', async (t) => {
  const live = await begin(t)
  const app = await TestApp.join(live)
  const opened = app.next((message) => message.t === 'modal')
  await live.do.dialog({ line: 'Save changes?' })
  assert.equal((await opened).modal.waiting, true)

  const since = app.heard.length
  const made = app.apply({ c: 'create', type: 'scene', id: 'sceneOne', props: {} })
  const pinged = app.request({ t: 'ping' })
  const dropped = app.request({ t: 'contents' })
  app.send({ t: 'cancel', rid: 4 })
  // Cancelled before it began: answered immediately, even now.
  assert.equal((await dropped).t, 'error')
  await live.do.rename({ id: live.set.tree.order('tracks')[0]!, name: 'Lead' })
  assert.equal(app.heard.length, since + 1)

  await live.do.answer({ answer: 'cancel' })
  assert.deepEqual(await made, [{ ok: true }])
  await pinged
  assert.ok(app.nodes.has('sceneOne'))
  app.close()
})

test('changes wait behind a late answer', async (t) => {
  const live = await begin(t)
  const app = await TestApp.join(live)
  await live.do.late({ ms: 400 })
  const answer = app.request({
    t: 'apply',
    cmds: [{ c: 'create', type: 'scene', id: 'sceneOne', props: {} }],
  })
  while (!live.set.tree.has('sceneOne')) await live.pass(1)
  const deletion = app.next((message) => message.deletes?.includes('sceneOne') === true)
  await live.do.erase({ id: 'sceneOne' })
  assert.equal((await Promise.race([deletion, answer])).t, 'apply')
  assert.equal((await answer).state.upserts[0].id, 'sceneOne')
  await deletion
  app.close()
})

test('what the person does during a batch is reported once, beside the answer', async (t) => {
  const live = await begin(t, { slowApplyTicks: 40 })
  const app = await TestApp.join(live)
  const [track] = app.orders.tracks!
  const answer = app.request({ t: 'apply', cmds: [{ c: 'set', id: 'song', props: { tempo: 90 } }] })
  while (live.set.song.props.tempo !== 90) await live.pass(1)
  const turned = live.do.set({ id: track!, props: { volume: 0.5 } })
  const added = live.do.addTracks({ name: 'New' })

  const { upserts } = (await answer).state as { upserts: Message[] }
  const id = await added
  await turned
  await app.listen()
  assert.deepEqual(upserts.find((node) => node.id === 'song')!.props, { tempo: 90 })
  assert.equal(upserts.find((node) => node.id === id)!.new, true)
  assert.equal(
    upserts.find((node) => node.id === track),
    undefined,
  )
  const pushed = app.heard
    .filter((message) => message.t === 'changes')
    .flatMap((m) => m.upserts as Message[])
  assert.deepEqual(
    pushed
      .filter((node) => node.id === track && 'volume' in node.props)
      .map((node) => node.props.volume),
    [0.5],
  )
  assert.ok(!pushed.some((node) => node.id === id && node.new))
  app.close()
})

test('undo is reported step by step, and only the step that the app names is undone', async (t) => {
  const live = await begin(t)
  const app = await TestApp.join(live)
  const began = app.next((message) => message.t === 'hist')
  await app.request({ t: 'undo', op: 'hist', on: true })
  const { seq, serial } = await began
  await live.do.set({ id: 'song', props: { tempo: 90 } })
  const { hist } = await app.listen()
  assert.deepEqual(hist.steps, [{ serial: serial + 1, kind: 'person', text: 'Change' }])
  assert.deepEqual([hist.seq, hist.top, hist.ack], [seq + 1, serial + 1, { seq, serial }])

  const take = (which: string, of: number): Promise<Message> =>
    app.request({ t: 'undo', op: 'live', which, serial: of })
  assert.deepEqual((await take('undo', serial)).code, 'stale')
  assert.equal((await take('undo', hist.top)).done, true)
  await live.script.reporter.flushed()
  assert.equal(live.set.song.props.tempo, 120)

  await app.request({ t: 'undo', op: 'arm', undo: true, redo: true })
  const key = app.next((message) => message.t === 'undo' && message.op === 'key')
  await live.do.redo()
  assert.equal((await key).which, 'redo')
  assert.equal(live.set.song.props.tempo, 120)
  app.close()
})

test('automation lanes are reported and written version by version', async (t) => {
  const live = await begin(t)
  const app = await TestApp.join(live)
  const parent = app.orders.tracks![0]!
  const lanes = (): Promise<Message> => app.next((message) => message.t === 'lanes')
  const announced = lanes()
  assert.equal((await app.request({ t: 'automation', op: 'start', clips: true })).ok, true)
  assert.deepEqual((await announced).items, [{ k: 'synced' }])

  const write = async (op: Message): Promise<Message> => {
    const ops = [{ parent, target: 'mixer:pan', ...op }]
    return (await app.request({ t: 'automation', op: 'write', ops })).results[0]
  }
  let told = lanes()
  assert.deepEqual(await write({ o: 'create' }), { ok: true, ver: 1, total: 1 })
  assert.equal((await told).items[0].k, 'full')
  told = lanes()
  const points = [
    [0, 0],
    [4, 1],
  ]
  assert.deepEqual(await write({ o: 'splice', ver: 1, i0: 1, del: 0, points }), {
    ok: true,
    ver: 2,
    total: 3,
  })
  const item = (await told).items[0] as Message
  assert.deepEqual([item.ver0, item.ver, item.i0, item.total], [1, 2, 1, 3])
  assert.equal((await write({ o: 'splice', ver: 1, i0: 0, del: 1, points: [] })).code, 'stale')
  assert.equal((await write({ o: 'create', target: 'gone:3' })).code, 'no_param')
  app.close()
})

test("the app's add-ons stay until a person removes them", async (t) => {
  const live = await begin(t, { freezeMs: 5 })
  const app = await TestApp.join(live)
  const [id, other] = app.orders.tracks!
  const device = await live.do.load({ track: id!, device: 'Reverb' })
  const put = { c: 'player', op: 'put', id, kind: 'effect', after: device, link: 7 }
  const [made, next] = await app.apply(put, { ...put, id: other, after: '' })
  assert.deepEqual([made!.link, made!.made, next!.link], [7, true, 8])
  await live.do.cut()
  const again = await TestApp.join(live)
  const { players } = again.heard[0]!.player as Message
  assert.deepEqual(players[0], { id, kind: 'effect', after: device, link: 7 })

  const told = (): Promise<Message> => again.next((message) => message.t === 'player')
  let event = told()
  await live.do.deletePlayer({ link: 7 })
  assert.deepEqual([(await event).event, (await event).link], ['removed', 7])
  const results = await again.apply(put, { ...put, retry: true }, put)
  assert.deepEqual(results, [
    { ok: true, declined: true },
    { ok: true, link: 7, made: true },
    { ok: true, link: 7, made: false },
  ])
  for (const [lever, wanted] of [
    ['undo', ['removed', true]],
    ['redo', ['found', undefined]],
  ] as const) {
    event = told()
    await live.do[lever]()
    assert.deepEqual([(await event).event, (await event).undone], wanted)
  }
  event = told()
  await live.do.erase({ id: device })
  assert.equal((await event).event, 'gone')

  const instrument = { ...put, kind: 'instrument', after: undefined }
  for (const take of [
    () => live.do.load({ track: id!, device: 'Operator', kind: 'instrument' }),
    () => live.do.flatten({ id: id! }),
  ]) {
    await again.apply({ ...instrument, retry: true })
    event = told()
    await take()
    assert.equal((await event).event, 'removed')
    event = told()
    await live.do.undo()
    assert.equal((await event).event, 'found')
  }

  const render = { c: 'player', op: 'render', id }
  assert.deepEqual(await again.apply(render), [{ ok: true, seconds: 0.005 }])
  await live.do.play()
  assert.equal((await again.apply(render))[0]!.code, 'busy')
  again.close()
})

test('Players are saved with the Set, at their places and with their links', async (t) => {
  const live = await begin(t, {})
  const [id] = live.set.tree.order('tracks') as [string]
  const after = await live.do.load({ track: id, device: 'Reverb' })
  await live.do.load({ track: id, device: 'Delay' })
  live.addOns.putPlayer({ id, kind: 'effect', after, link: 7 }, false)
  live.addOns.putPlayer({ id, kind: 'instrument', link: 8 }, false)
  const path = `${live.install.exports}/Players.als`
  live.save(path)
  live.open(path)
  const devices = live.set.tree.order(`devices:${id}`)
  assert.equal(devices.length, 2)
  assert.deepEqual(live.addOns.players, [
    { id, kind: 'instrument', link: 8 },
    { id, kind: 'effect', after: devices[0], link: 7 },
  ])
})

test('a device that the edition lacks loads, but the Set is not saved while it is there', async (t) => {
  const live = await begin(t, { devicesOff: ['Reverb'], returns: 0 })
  const app = await TestApp.join(live)
  const demo = async (): Promise<unknown> =>
    ((await app.next(({ t }) => t === 'edition')).edition as Message).demoSet
  let told = demo()
  const id = await live.do.load({ track: app.orders.tracks![0]!, device: 'Reverb' })
  assert.equal(await told, true)
  const path = `${live.install.exports}/Demo.als`
  assert.equal((await app.request({ t: 'device', op: 'saveas', path })).code, 'demo')
  told = demo()
  await live.do.erase({ id })
  assert.equal(await told, false)
  app.close()
})
