import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { SONG_ID } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { Picture, decodeBody, encodeBody, parseLenderMsg } from '../../app/engine/content/index.ts'
import type { LendViewEvent } from '../../app/engine/content/index.ts'
import { amplitudeAt } from '../../stand-ins/render/index.ts'
import { KIT, install } from '../content/checks.testing.ts'
import { synthTrack } from '../peersound/peer-sound.testing.ts'
import { apps, saveAs } from '../service/apps.ts'
import type { App } from '../service/apps.ts'
import { LACKING, OWNING, borrowing, lendingDuo, mouse, sessionOf, tap } from './lending.testing.ts'

const stateIn = (app: App, deviceId: string) =>
  sessionOf(app).client.doc.get(deviceId)!.props.pluginState as unknown as FileRef

const soundInLive = ({ live }: App): string =>
  Buffer.from(
    [...live.set.tree.all()].find(({ props }) => props.name === 'Nova')!.inside!.sound!,
  ).toString('latin1')

/** What a window that saw only these events shows. */
function painted(events: LendViewEvent[]): Uint8Array {
  let picture = new Picture(1, 1)
  for (const event of events) {
    if (event.t !== 'frame') continue
    if (event.key) picture = new Picture(event.W, event.H)
    picture.put(event, event.rgba)
  }
  return picture.bgra
}

test('Ben asks, Ann says no and then yes; he sees, turns and hears her plug-in, and her Live follows', async (t) => {
  const { ann, ben, bens, clock, deviceId, lentPrograms } = await lendingDuo(t, {
    on: false,
  })
  const [name, where] = [ben.state.profile.name, ben.view.lend!.plugins[0]!.where]
  deepEqual(ann.view.lend, { on: false, lendable: 1, lending: [], asks: [], plugins: [] })
  const questions = () => ann.state.notices.filter(({ action }) => action?.command === 'lend.set')

  await bens.open()
  deepEqual([bens.status(), questions()[0]?.title], ['asked', `${name} asks to use your Nova`])
  await ann.call('lend.decline', ann.view.lend!.asks[0]!)
  await clock.runAsync('1 s')
  deepEqual(
    [bens.status(), ann.view.lend!.asks, lentPrograms()],
    ['declined: they said no', [], []],
  )

  await bens.open()
  await ann.call('lend.set', { on: true })
  await clock.runAsync('6 s')
  deepEqual([bens.status(), questions(), await bens.slider()], ['open', [], 320])
  deepEqual(ann.view.lend!.lending, [{ deviceId, where, plugin: 'Nova', by: name }])

  const before = stateIn(ann, deviceId)
  await bens.input(mouse('down', 5), mouse('move', 80))
  await clock.runAsync('10 s')
  deepEqual([await bens.slider(), stateIn(ann, deviceId)], [80, before], 'no read while he drags')
  await bens.input(mouse('up', 80))
  await clock.runAsync('40 s')
  deepEqual([bens.borrow()!.states, stateIn(ann, deviceId).name], [1, 'Nova sound.bin'])
  match(soundInLive(ann), /knob1="0.25"/)
  deepEqual(stateIn(ann, deviceId), stateIn(ben, deviceId))
  deepEqual(painted(bens.events), (await ben.call('lend.picture', { deviceId }))!.rgba)

  await ben.call('lend.play', { deviceId, on: true })
  await ben.call('lend.notes', { deviceId, events: [['on', 69, 127, 0]] })
  await clock.runAsync('1 s')
  const stereo = bens.events.flatMap((event) => (event.t === 'audio' ? [...event.audio] : []))
  const sound = Float32Array.from(stereo.filter((_, i) => i % 2 === 0).slice(-22050))
  // The knob at a quarter leaves 7/16 of the level.
  ok(Math.abs(amplitudeAt(sound, 440, 44100) - (0.2 * 7) / 16) < 0.002)

  // The last change before he closes is read at once.
  await bens.drag(160)
  await ben.call('lend.close', { deviceId })
  await clock.runAsync('40 s')
  match(soundInLive(ann), /knob1="0.5"/)
  deepEqual([bens.status(), ann.view.lend!.lending, lentPrograms().length], ['closed', [], 1])
  const policy = lentPrograms()[0]!.args[2]!
  await clock.runAsync('90 s')
  deepEqual([lentPrograms(), existsSync(policy)], [[], false])
})

test("the lent instance follows the session's state, also back to one of its own", async (t) => {
  const { ann, ben, bens, clock, deviceId, liveId } = await lendingDuo(t)
  await bens.open()
  await bens.drag(80)
  await clock.runAsync('30 s')
  const own = { ...sessionOf(ben).client.doc.get(deviceId)!.props }

  await bens.input(mouse('down', 80, 'right'), mouse('down', 80), mouse('up', 80))
  await ann.do.pickSound({ id: liveId, sound: 'pad knob1="0.75"' })
  await clock.runAsync('20 s')
  equal(await bens.slider(), 80, 'not while a button is held')
  await bens.input(mouse('up', 80, 'right'))
  await clock.runAsync('10 s')
  deepEqual([await bens.slider(), bens.borrow()!.states], [240, 1])

  const { lend } = sessionOf(ben).sync
  const submit = (id = own.pluginId as string, sig = own.pluginSig as string) =>
    lend.submitState(deviceId, own.pluginState as unknown as FileRef, id, sig)
  deepEqual(
    [submit('i'.repeat(17)), submit(undefined, 's'.repeat(65)), submit()],
    [false, false, true],
  )
  await clock.runAsync('10 s')
  equal(await bens.slider(), 80)

  await ann.do.erase({ id: liveId })
  await clock.runAsync('10 s')
  equal(bens.status(), "gone: the plug-in isn't lent from here any more")
})

test('a sound that changes while an open is decided is the one that opens', async (t) => {
  const { ann, bens, clock, liveId } = await lendingDuo(t)
  const { lend } = sessionOf(ann).sync
  const [lendable, slow] = [lend.lendable.bind(lend), Promise.withResolvers<void>()]
  t.mock.method(lend, 'lendable', (dev: string) => lendable(dev).finally(() => slow.promise))
  await bens.open()
  await ann.do.pickSound({ id: liveId, sound: 'pad knob1="0.75"' })
  await clock.runAsync('60 s')
  slow.resolve()
  await clock.runAsync('10 s')
  equal(await bens.slider(), 240)
})

test('a borrower who has the plug-in gets the new state into their own Live too', async (t) => {
  const unchecked = { ...OWNING, service: { lend: true, content: false as const } }
  const { ben, bens, clock } = await lendingDuo(t, { people: { ann: unchecked, ben: unchecked } })
  await bens.open()
  await bens.drag(80)
  await clock.runAsync('20 s')
  match(soundInLive(ben), /knob1="0.25"/)
})

test('a knob turned while the session is still being written into Live is shared', async (t) => {
  const { ann, ben, add, bens, clock, deviceId } = await lendingDuo(t)
  // Kept warm, so that Cy's window opens at once.
  await bens.open()
  await ben.call('lend.close', { deviceId })
  const cy = await add('cy', LACKING)
  await cy.call('session.join', { link: ann.link })
  const cys = borrowing(cy, deviceId)
  await clock.runAsync('1 s')
  await cy.call('lend.open', { deviceId, lenderId: '' })
  await clock.runAsync('1 s')
  await cys.drag(80)
  await clock.runAsync('3 s')
  equal(cys.borrow()!.states, 1)
})

/** Ben hosts, so that Ann can go away while the session goes on. */
async function lendingGuest(t: TestContext) {
  const made = await apps(t, { ann: OWNING, ben: LACKING }, { onDisk: true })
  const { ann, ben, clock } = made
  await ben.call('session.host')
  await ann.call('session.join', { link: ben.link })
  const { device } = await synthTrack(ann)
  const noise = ann.computer.randomBytes(100_000).toString('hex')
  await ann.do.pickSound({ id: device, sound: `pad knob1="1" ${noise}` })
  await ann.call('lend.set', { on: true })
  await clock.runAsync('30 s')
  const setFile = await saveAs(ann, 'Song')
  const deviceId = sessionOf(ann).sync.ids.toDoc(device)!
  const bens = borrowing(ben, deviceId)
  await bens.open()
  return { ...made, bens, deviceId, setFile }
}

test("a borrower's change outlasts the lender's app and Live, which end during its upload", async (t) => {
  const { ann, ben, bens, clock, deviceId, setFile } = await lendingGuest(t)
  const { files } = sessionOf(ann)
  ann.computer.network.bytesPerSecond = 20_000
  await bens.drag(80)
  await clock.until(() => bens.borrow()!.states === 1)
  await ann.restart(() => {
    files!.stop()
    ann.computer.network.drop()
    return ann.computer.startLive({ plugins: ['Nova'], setFile })
  })
  ann.computer.network.bytesPerSecond = Infinity
  await ann.call('session.join', { link: ben.link })
  await clock.runAsync('60 s')
  match(soundInLive(ann), /knob1="0.25"/)
  deepEqual(await clock.finish(sessionOf(ben).files!.missing([stateIn(ben, deviceId).sha256])), [])
})

test("a borrower's last change before the lender leaves reaches the session, if there is time to upload it", async (t) => {
  const { ann, ben, bens, clock, deviceId } = await lendingGuest(t)
  const leaveAfter = async (x: number): Promise<boolean> => {
    const before = stateIn(ben, deviceId).sha256
    await bens.drag(x)
    await ann.call('session.leave')
    await clock.runAsync('5 s')
    const { sha256 } = stateIn(ben, deviceId)
    deepEqual(await clock.finish(sessionOf(ben).files!.missing([sha256])), [])
    return sha256 !== before
  }
  equal(await leaveAfter(80), true)
  await ann.call('session.join', { link: ben.link })
  await ann.call('lend.set', { on: true })
  await clock.runAsync('30 s')
  await bens.open()
  ann.computer.network.bytesPerSecond = 20_000
  equal(await leaveAfter(160), false)
})

test('what a borrower changes just before leaving reaches the session', async (t) => {
  const { ann, ben, bens, clock } = await lendingDuo(t)
  await bens.open()
  await bens.drag(80)
  await ben.call('session.leave')
  await clock.runAsync('30 s')
  match(soundInLive(ann), /knob1="0.25"/)
})

test('a lost piece costs one ask for a keyframe', async (t) => {
  const { ann, ben, bens, clock } = await lendingDuo(t)
  ben.computer.network.latency = [200, 200]
  const fromAnn = tap(ann, (head) => head.k === 'frame' && head.seq === 3)
  const fromBen = tap(ben)
  await bens.open()
  await bens.input(mouse('down', 5))
  for (let x = 10; x <= 200; x += 10) await bens.input(mouse('move', x))
  await clock.runAsync('10 s')
  equal(fromBen.filter(({ k }) => k === 'key').length, 1)
  equal(fromAnn.filter((head) => head.k === 'frame' && head.key).length, 2)
  equal(await bens.slider(), 200)
})

test('on a slow connection pictures wait for their acknowledgements, and edits get through', async (t) => {
  const { ann, ben, bens, clock } = await lendingDuo(t)
  ann.computer.render.install({ name: 'Nova', noisyRows: 100 })
  ben.computer.network.bytesPerSecond = 400_000
  const { client } = sessionOf(ann)
  const fromAnn = tap(ann, ({ k }) => (k === 'frame' && waiting.push(unacknowledged()), false))
  const [acked, waiting]: [Set<unknown>, number[]] = [new Set(), []]
  const unacknowledged = () =>
    fromAnn
      .slice(0, -1)
      .reduce((sum, head) => sum + (head.k === 'frame' && !acked.has(head.seq) ? head.bytes : 0), 0)
  const emit = client.emit.bind(client)
  // Before the lender hears of it.
  client.emit = (event, ...args) => {
    if (event === 'direct') acked.add(decodeBody(args[1] as Uint8Array)!.head.seq)
    return emit(event, ...args)
  }
  await bens.open()
  await clock.runAsync('10 s')
  // The plug-in draws 2.9 MB a second.
  const most = Math.max(...waiting)
  ok(most > 400_000 && most < 512 * 1024, `${most} bytes were unacknowledged`)

  client.submit([{ op: 'set', id: SONG_ID, props: { tempo: 99 } }])
  await clock.runAsync('2 s')
  equal(sessionOf(ben).client.doc.get(SONG_ID)!.props.tempo, 99)
})

test('limits, refusals and the ends of a borrow', async (t) => {
  const { ann, ben, add, clock, ids, lentPrograms } = await lendingDuo(t, { devices: 5 })
  const [cy, dee, eve] = [
    await add('cy', LACKING),
    await add('dee', LACKING),
    await add('eve', LACKING),
  ]
  for (const guest of [cy, dee]) await guest.call('session.join', { link: ann.link })
  await eve.call('session.join', { link: ann.view.invite.view! })
  await clock.runAsync('20 s')
  const limit = 'limit: too many of their plug-ins are lent now'
  const opens: [App, number, string][] = [
    [eve, 0, "viewer: a viewer of the session can't use a lent plug-in"],
    [ben, 0, 'open'],
    [ben, 1, 'open'],
    [ben, 2, limit],
    [ben, 1, 'open'],
    [cy, 0, `busy: ${ben.state.profile.name} is using it`],
    [cy, 2, 'open'],
    [cy, 3, 'open'],
    [dee, 4, limit],
  ]
  for (const [who, device, outcome] of opens) {
    const theirs = borrowing(who, ids[device]!)
    await theirs.open()
    equal(theirs.status(), outcome)
    if (outcome === 'open') equal(await theirs.slider(), 320)
  }
  await rejects(dee.call('lend.open', { deviceId: 'none', lenderId: '' }), {
    message: "The plug-in can't be opened: nobody in the session can lend this plug-in now.",
  })

  await ann.call('lend.stop', { deviceId: ids[0]! })
  await cy.call('session.leave')
  await ann.call('lend.set', { on: false })
  await clock.runAsync('1 s')
  deepEqual(
    ids.slice(0, 2).map((id) => borrowing(ben, id).status()),
    ['stopped: the lender stopped lending it', 'stopped: the lender stopped lending'],
  )
  await ann.call('lend.set', { on: true })
  await clock.runAsync('1 s')
  const dees = borrowing(dee, ids[2]!)
  await dees.open()
  deepEqual([dees.status(), lentPrograms().length], ['open', 4])
  await ann.call('session.leave')
  await clock.runAsync('1 s')
  deepEqual([dees.borrow()!.code, lentPrograms()], ['left', []])
})

test('the window follows a resize, the sound rests between notes, and a lender can go away', async (t) => {
  const { ann, ben, add, bens, clock, deviceId } = await lendingDuo(t)
  const cy = await add('cy', OWNING)
  await cy.call('session.join', { link: ann.link })
  await cy.call('lend.set', { on: true })
  await clock.runAsync('30 s')
  const { lenders } = ben.view.lend!.plugins[0]!
  deepEqual(
    lenders.map(({ name }) => name),
    ['Ann', 'Cy'],
  )
  await ben.call('lend.open', { deviceId, lenderId: lenders[1]!.id })
  await clock.runAsync('6 s')

  const { client, sync } = sessionOf(ben)
  const { n } = sync.lend.borrower.get(deviceId)!
  client.sendDirect(lenders[1]!.id, encodeBody({ k: 'size', dev: deviceId, n, w: 64, h: 32 }))
  await ben.call('lend.play', { deviceId, on: true })
  await clock.runAsync('35 s')
  deepEqual([bens.borrow()!.W, await bens.slider()], [64, 64])
  const sounds = async () => {
    bens.events.length = 0
    await clock.runAsync('1 s')
    return bens.events.some(({ t: type }) => type === 'audio')
  }
  equal(await sounds(), false)
  await ben.call('lend.notes', { deviceId, events: [['on', 60, 100, 0]] })
  equal(await sounds(), true)

  cy.computer.network.drop()
  await clock.runAsync('20 s')
  deepEqual([bens.borrow()!.code, cy.view.lend!.lending], ['left', []])
})

test('a borrow outlives a broken connection, and ends when nothing is done in it', async (t) => {
  const { ann, ben, bens, clock, deviceId } = await lendingDuo(t)
  // A close that overtakes the decision leaves nobody holding the plug-in.
  const { lend } = sessionOf(ben).sync
  lend.open(deviceId)
  lend.close(deviceId)
  await clock.runAsync('6 s')
  deepEqual(ann.view.lend!.lending, [])

  await bens.open()
  await bens.drag(80)
  ben.computer.network.drop()
  await clock.runAsync('40 s')
  match(soundInLive(ann), /knob1="0.25"/, 'the change just before the break arrives')
  await bens.drag(100)
  equal(await bens.slider(), 100)
  await clock.runAsync('602 s')
  equal(bens.status(), 'idle: nothing was done in it for a while')
})

test('a killed program comes back with the last state; the second time in a minute it has crashed', async (t) => {
  const { ann, bens, clock, lentPrograms } = await lendingDuo(t)
  await bens.open()
  await bens.drag(80)
  await clock.runAsync('5 s')
  lentPrograms()[0]!.kill('SIGKILL')
  await clock.runAsync('5 s')
  deepEqual([bens.status(), await bens.slider()], ['open', 80])
  await bens.drag(120)
  equal(await bens.slider(), 120)
  lentPrograms()[0]!.kill('SIGKILL')
  await clock.runAsync('5 s')
  equal(bens.status(), 'crashed: Nova stopped twice in a minute')

  await bens.open()
  ann.computer.render.blocked = true
  lentPrograms()[0]!.kill('SIGKILL')
  await clock.runAsync('5 s')
  equal(bens.status(), "crashed: Nova stopped and couldn't be opened again")
  deepEqual(sessionOf(ann).sync.lend.lender.devices(), [])
})

test("the lent instance reads the lender's own library, never what a peer's state names, and only runs sandboxed", async (t) => {
  const { ann, ben, add, bens, clock, deviceId, liveId, lentPrograms } = await lendingDuo(t)
  const kick = join(ann.computer.homeDir, 'Kit/kick.wav')
  const diary = join(ann.computer.homeDir, 'Documents/diary.txt')
  install(ann.computer, 'Kit', KIT)
  install(ann.computer, 'Documents', { 'diary.txt': 'private' })
  ann.computer.render.settings.sandbox = 'silent'
  await bens.open()
  deepEqual([bens.status(), lentPrograms()], ["cant: Nova couldn't be opened here", []])
  delete ann.computer.render.settings.sandbox

  await bens.open()
  await ann.do.pickSound({
    id: liveId,
    sound: `drums sample="${kick}" window="No C:\\Users\\ann\\a.wav"`,
  })
  await clock.runAsync('30 s')
  const policy = () => readFileSync(lentPrograms()[0]!.args[2]!, 'utf8')
  ok(policy().includes(`file ${kick}\n`))
  deepEqual([bens.borrow()!.box?.title, bens.borrow()!.note], ['No a.wav', undefined])

  // What Ben makes of it may read the same in Ann's checks, which don't take it for her own.
  await bens.drag(80)
  await clock.runAsync('40 s')
  const check = ann.computer.render.started.findLast(
    ({ args }) => args[0] === 'content' && args[3] !== '-',
  )
  ok(check!.args.includes('sandbox'))
  match(soundInLive(ann), /knob1="0.25"/)

  const cy = await add('cy', { render: true, live: { plugins: ['Nova'] } })
  await cy.call('session.join', { link: ann.link })
  await clock.runAsync('30 s')
  const file = cy.computer.writeFile('state.bin', `spy sample="${diary}"`)
  const ref = await clock.finish(sessionOf(cy).files!.share(file))
  sessionOf(ben).sync.lend.submitState(
    deviceId,
    ref!,
    sessionOf(ben).client.doc.get(deviceId)!.props.pluginId as string,
    'spy',
  )
  await clock.runAsync('30 s')
  deepEqual([bens.borrow()!.note?.code, policy().includes('diary')], ['files', false])
})

test('random and mutated messages harm neither side', async (t) => {
  const { ann, ben, bens, clock, deviceId, logged } = await lendingDuo(t)
  const taps = [tap(ann), tap(ben)]
  await bens.open()
  await ben.call('lend.notes', {
    deviceId,
    events: [
      ['on', 60, 100, 0],
      ['bend', 0, 9],
    ],
  })
  await ben.call('lend.play', { deviceId, on: true })
  await bens.drag(80)
  await clock.runAsync('3 s')
  const samples = [...new Map(taps.flat().map(({ k, body }) => [k, body])).values()]
  const random = seededRandom(36)
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!
  const odd = [null, -1, 0, 1.5, 17, 2 ** 53, '', '__proto__', 'x'.repeat(600), [], [[]], {}, true]
  const kinds = ['size', 'closed', 'refused', 'box', 'note', 'key', 'ask', 'constructor']
  const mutations: ((body: Uint8Array) => Uint8Array)[] = [
    (body) => body.map(() => random() * 256),
    (body) => body.subarray(0, Math.floor(random() * body.length)),
    (body) =>
      body.map((byte) => (random() < 2 / body.length ? byte ^ (1 << (random() * 8)) : byte)),
    (body) => {
      const { head, payload } = decodeBody(body)!
      const changed = random() < 0.2 ? { k: pick(kinds) } : { [pick(Object.keys(head))]: pick(odd) }
      return encodeBody({ ...head, ...changed }, payload)
    },
  ]
  for (let round = 0; round < 30; round++) {
    for (let i = 0; i < 100; i++) {
      const [from, to] = (i % 2 ? [ann, ben] : [ben, ann]).map((app) => sessionOf(app).client)
      const body = pick(mutations)(Uint8Array.from(pick(samples)))
      // A well-formed state from the lender is an editor's edit, whatever it names.
      const isEdit = i % 2 && parseLenderMsg(decodeBody(body)?.head ?? {})?.k === 'state'
      if (!isEdit) from!.sendDirect(to!.clientId!, body)
    }
    await clock.runAsync('300 ms')
  }
  await bens.open()
  await bens.drag(200)
  await clock.runAsync('40 s')
  deepEqual([bens.status(), await bens.slider()], ['open', 200])
  match(soundInLive(ann), /knob1="0.625"/)
  deepEqual(
    logged.filter(({ level }) => level === 'error'),
    [],
  )
})

for (const [build, release] of [
  ['without the switch', undefined],
  ['in a release build', {}],
] as const) {
  test(`nothing is lent ${build}`, async (t) => {
    Object.assign(globalThis, { KESTRIN_RELEASE: release })
    t.after(() => Reflect.deleteProperty(globalThis, 'KESTRIN_RELEASE'))
    const owner = {
      render: true,
      live: { plugins: ['Nova'] },
      service: release ? { lend: true } : {},
    }
    const { ann, ben, settle } = await apps(t, { ann: owner, ben: {} })
    await ann.call('session.host')
    await ben.call('session.join', { link: ann.link })
    await synthTrack(ann)
    await settle()
    const fromAnn = tap(ann)
    sessionOf(ben).client.sendDirect(
      sessionOf(ann).client.clientId!,
      encodeBody({ k: 'ping', t: 1 }),
    )
    await rejects(ann.call('lend.set', { on: true }), {
      message: "Lending plug-ins isn't available in this version of Vantoro.",
    })
    await settle()
    const words = sessionOf(ben).client.peers.flatMap(({ focus }) => focus?.lend ?? [])
    deepEqual([ann.state.features.lend, ann.view.lend, words, fromAnn], [false, undefined, [], []])
  })
}
