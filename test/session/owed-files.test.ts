// The app is killed after it has named a file in the document, and before the relay has the file.
import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { fileHash } from '../../app/engine/context/index.ts'
import type { OwedLedger } from '../../app/engine/session/index.ts'
import { failure, intercept } from '../../app/engine/storage/storage.testing.ts'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { PLUGINS, codes, duo } from './contents.testing.ts'
import { named, statuses } from './returning.testing.ts'
import { lostNotices, verdicts } from './drive.testing.ts'

function owedBy({ computer }: Musician, room: string): OwedLedger {
  const file = join(computer.dataDir, 'sessions', room, 'owed.json')
  return JSON.parse(readFileSync(file, 'utf8')) as OwedLedger
}

const soundOf = ({ live }: Musician): string =>
  Buffer.from(
    [...live.set.tree.all()].find(({ props }) => props.name === 'Glass')!.inside!.sound!,
  ).toString('latin1')

async function killedDuringUpload(t: TestContext, saves?: 'before the device') {
  const group = await duo(t)
  const { ann, ben, settle, clock, track, room } = group
  const save = () => ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  if (saves) await save()
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await ann.do.pickSound({ id, sound: 'saved' })
  await settle()
  if (!saves) await save()
  await ann.do.pickSound({ id, sound: 'shared' })
  await settle()

  const named = () => fileHash(ben.session.client.doc.get(id)?.props.pluginState)
  const owed = () => owedBy(ann, room.room)
  const earlier = named()
  let owedAtSubmit: string[] = []
  ann.session.client.on('change', () => (owedAtSubmit = owed().owed))
  ann.computer.network.bytesPerSecond = 20_000
  await ann.do.pickSound({ id, sound: `bells${ann.computer.randomBytes(200_000).toString('hex')}` })
  await clock.until(() => named() !== earlier)
  const sha256 = named()!
  const copy = owed().at[sha256]!
  await clock.finish(ann.kill())
  ok(owedAtSubmit.includes(sha256))
  deepEqual(await clock.finish(ben.session.files!.missing([sha256])), [sha256])
  ann.computer.network.bytesPerSecond = Infinity
  return {
    ...group,
    id,
    named,
    earlier,
    loseCopy: () => rmSync(copy),
    comeBack: async () => {
      await clock.finish(ann.join())
      await settle(90)
      assertSameSets(ann, ben)
    },
    owing: () => owed().owed,
  }
}

for (const from of ['its copy', 'Live']) {
  test(`an owed file is uploaded from ${from}`, async (t) => {
    const { ann, ben, loseCopy, comeBack, owing } = await killedDuringUpload(t)
    if (from === 'Live') loseCopy()
    else await ann.restartLive()
    await comeBack()
    ok(soundOf(ben).includes('bells'))
    deepEqual([lostNotices(ann), owing()], [[], []])
  })
}

test('whoever joins without a file whose owner is away is in the session all the same', async (t) => {
  const { add, clock } = await killedDuringUpload(t)
  const cat = await add('cat', { live: { plugins: PLUGINS } })
  await clock.finish(cat.join())
  await clock.runAsync('1 min')
  equal(cat.session.sync['ctx'].building(), false)
})

test("a Looper's owed loop is uploaded from its copy, though Live was restarted without it", async (t) => {
  const group = await duo(t)
  const { ann, ben, settle, clock, track } = group
  const id = await ann.do.load({ track, device: 'Looper' })
  await settle()
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  ann.computer.network.bytesPerSecond = 20_000
  const audio = ann.computer.randomBytes(100_000).toString('hex')
  await ann.do.recordLoop({ id, audio })
  await clock.until(() => ben.session.client.doc.get(id)?.props.loop !== undefined)
  await clock.finish(ann.kill())
  ann.computer.network.bytesPerSecond = Infinity
  await clock.finish(ann.restartLive())
  await clock.finish(ann.join())
  await settle()
  for (const { live } of [ann, ben]) {
    const looper = [...live.set.tree.all()].find(({ props }) => props.name === 'Looper')
    ok(Buffer.from(looper!.inside!.loop ?? '').includes(audio))
  }
})

test('an upload that ends after its session was left hides nothing that is owed by then', async (t) => {
  const { ann, ben, settle, clock, track, room } = await duo(t)
  const [first, second] = [
    await ann.do.load({ track, device: 'Glass', plugin: true }),
    await ann.do.load({ track, device: 'Smoke', plugin: true }),
  ]
  await settle()
  const pickLong = async (id: string, kilobytes: number): Promise<string> => {
    const named = () => fileHash(ben.session.client.doc.get(id)!.props.pluginState)!
    const before = named()
    const sound = ann.computer.randomBytes(kilobytes * 500).toString('hex')
    await ann.do.pickSound({ id, sound })
    await clock.until(() => named() !== before)
    return named()
  }
  ann.computer.network.bytesPerSecond = 20_000
  const early = await pickLong(first, 200)
  await clock.finish(ann.leave())
  await clock.finish(ann.join())
  const late = await pickLong(second, 2000)
  for (let owed = [early]; owed.includes(early); await clock.runAsync(100)) {
    ;({ owed } = owedBy(ann, room.room))
    ok(owed.includes(late))
  }
})

test('an upload that gave up while the relay was away is made up for once it is back', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Looper' })
  await settle()
  ann.session.files!.once('transfer', () => ann.computer.network.cut())
  await ann.do.recordLoop({ id, audio: 'bells' })
  await clock.runAsync('15 min')
  ann.computer.network.restore()
  await settle(60)
  ok(Buffer.from(ben.live.set.get(id).inside!.loop ?? '').includes('bells'))
})

test('what a relay with a full disk refuses is uploaded once it has room, and its notices go', async (t) => {
  const { ann, ben, settle, clock, relay, track } = await duo(t)
  const synth = await ann.do.load({ track, device: 'Glass', plugin: true })
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack' })
  await settle()
  const over = new Set<string>()
  ann.session.on('solved', ({ message }) => over.add(message))
  let isFull = true
  intercept(t, ['open'], (path) => isFull && path.startsWith(relay.filesDir) && failure('ENOSPC'))
  await ann.do.pickSound({ id: synth, sound: 'bells' })
  await ann.do.addChain({ id: rack, chain: { name: 'B', devices: [] } })
  const path = ann.computer.writeFile('Samples/take.wav', 'a take')
  const audio = await ann.do.addTracks({ kind: 'audio' })
  await ann.do.addClips({ track: audio, path, props: { view: 'arrangement', start: 0, length: 4 } })
  await clock.runAsync('5 min')
  const told = new Set(ann.problems.map(({ message }) => message))
  deepEqual([told.size, over.size], [3, 0])
  isFull = false
  await clock.runAsync('3 min')
  assertSameSets(ann, ben)
  deepEqual(over, told)
})

test('what a relay refused is uploaded although it left the next question about that unanswered', async (t) => {
  const { ann, ben, settle, clock, relay, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Audio Effect Rack' })
  await settle()
  let isFull = true
  intercept(t, ['open'], (path) => isFull && path.startsWith(relay.filesDir) && failure('ENOSPC'))
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await clock.runAsync('30 s')
  isFull = false
  const unanswered = () => Promise.reject(new Error('no answer'))
  t.mock.method(ann.session.files!, 'missing', unanswered, { times: 1 })
  await clock.runAsync('5 min')
  assertSameSets(ann, ben)
})

test('what neither disk has room for is uploaded after a return, once the relay takes it', async (t) => {
  const { ann, ben, settle, clock, relay } = await duo(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('Samples/take.wav', 'a take')
  await settle()
  let full = [relay.filesDir, ann.computer.dataDir]
  intercept(t, ['open'], (at) => full.some((dir) => at.startsWith(dir)) && failure('ENOSPC'))
  await ann.do.addClips({ track, path, props: { view: 'arrangement', start: 0, length: 4 } })
  await clock.runAsync('5 s')
  await clock.finish(ann.leave())
  await clock.finish(ann.join())
  await clock.runAsync('10 s')
  full = []
  await clock.runAsync('3 min')
  assertSameSets(ann, ben)
})

test('whoever changed a sample at home is back in the session before the relay has room for it', async (t) => {
  const { ann, ben, settle, clock, relay } = await duo(t)
  const sample = (name: string) => ann.computer.writeFile(`Samples/${name}.wav`, name)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const props = { view: 'arrangement', start: 0, length: 4 }
  const id = await ann.do.addClips({ track, path: sample('take'), props })
  await settle()
  await clock.finish(ann.leave())
  await ann.do.sample({ id, path: sample('reversed take') })
  let isFull = true
  intercept(t, ['open'], (path) => isFull && path.startsWith(relay.filesDir) && failure('ENOSPC'))
  await clock.finish(ann.join())
  await clock.runAsync('5 s')
  deepEqual(codes(ann), ['file'])
  isFull = false
  await clock.runAsync('3 min')
  assertSameSets(ann, ben)
})

test("a Max device's data that was changed after the kill is shared in place of the owed one", async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.loadMax({ track, name: 'Shaper' })
  await settle(60)
  const dataOf = ({ live }: Musician): string =>
    [...live.set.tree.all()]
      .map(({ inside }) => Buffer.from(inside?.blob ?? []).toString('latin1'))
      .join('')
  const shared = () => fileHash(ben.session.client.doc.get(id)?.props.blob)
  await clock.finish(ann.kill())
  await ann.do.drawData({ id, data: '["one"]' })
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  const before = shared()
  const joined = ann.join().catch(() => {})
  await clock.until(() => shared() !== before)
  await clock.finish(Promise.all([ann.kill(), joined]))
  await clock.finish(ann.restartLive())
  await ann.do.drawData({ id: named(ann, 'Shaper'), data: '["two"]' })
  await clock.finish(ann.join())
  await settle(60)
  deepEqual([dataOf(ann), dataOf(ben)], ['["two"]', '["two"]'])
})

const LATER_WORK = {
  "another plug-in's sound": {
    owed: (ann, id, sound) => ann.do.pickSound({ id, inner: '0.0', sound }),
    later: (ann, id) => ann.do.pickSound({ id, inner: '0.1', sound: 'gongs' }),
  },
  'a new chain': {
    owed: (ann, id, name) => ann.do.addChain({ id, chain: { name, devices: [] } }),
    later: (ann, id) => ann.do.addChain({ id, chain: { name: 'gongs', devices: [] } }),
  },
} satisfies Record<string, Record<string, (ann: Musician, ...texts: [string, string]) => unknown>>

for (const [what, { owed, later }] of Object.entries(LATER_WORK)) {
  test(`${what} in a rack of which a file is owed is shared after a restart of Live`, async (t) => {
    const group = await duo(t)
    const { ann, ben, settle, clock, track } = group
    const devices = ['Glass', 'Smoke'].map((name) => ({ className: 'PluginDevice', name }))
    const chains = [{ name: 'A', devices }]
    const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
    await settle(70)
    ann.computer.network.bytesPerSecond = 20_000
    await owed(ann, id, ann.computer.randomBytes(100_000).toString('hex'))
    await clock.runAsync('6 s')
    await clock.finish(ann.kill())
    ann.computer.network.bytesPerSecond = Infinity
    await later(ann, id)
    await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
    await ann.restartLive()
    await clock.finish(ann.join())
    await settle(70)
    assertSameSets(ann, ben)
    const [chain, , newest] = ben.live.set.get(id).inside!.chains!
    const sound = Buffer.from(chain!.devices[1]!.sound ?? '').toString('latin1')
    match(`${newest?.name} ${sound}`, /gongs/)
  })
}

test('a chain added at home to a rack that was brand-new when the app was killed is shared', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  await settle()
  const chains = [{ name: 'A', devices: [] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await clock.until(() => ben.session.client.doc.has(id))
  await clock.finish(ann.kill())
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  await ann.restartLive()
  await clock.finish(ann.join())
  await settle(70)
  ann.session.sync.conflicts.keep('mine', 'all')
  await settle(70)
  assertSameSets(ann, ben)
  equal(ben.live.set.get(id).inside!.chains!.length, 2)
})

test('an owed file that exists nowhere is withdrawn, and the person is told', async (t) => {
  const { ann, named, earlier, loseCopy, comeBack, owing } = await killedDuringUpload(t)
  loseCopy()
  await ann.restartLive()
  await comeBack()
  deepEqual([named(), owing()], [earlier, []])
  match(soundOf(ann), /shared/)
  match(lostNotices(ann).join(), /the session's earlier version is back, in your Live too/)
})

test("an owed file that a collaborator's sound has replaced is given up", async (t) => {
  const group = await killedDuringUpload(t)
  const { ann, ben, id, clock, named, loseCopy } = group
  loseCopy()
  // Without the plug-in, Live can't tell which sound it has.
  await ann.restartLive({ plugins: [] })
  await clock.finish(ann.join())
  await clock.runAsync('20 s')
  await ben.do.pickSound({ id, sound: 'gongs' })
  await clock.runAsync('90 s')
  deepEqual(verdicts(group), ['waiting', 'theirs'])
  match(soundOf(ben), /gongs/)
  deepEqual(await clock.finish(ben.session.files!.missing([named()!])), [])
})

test('without an earlier file to go back to, what Live holds is shared instead', async (t) => {
  const { ann, ben, relay, earlier, loseCopy, comeBack } = await killedDuringUpload(t)
  loseCopy()
  const { store } = relay.running
  const has = store.roomHasBlob.bind(store)
  store.roomHasBlob = (room, sha256) => (sha256 === earlier ? null : has(room, sha256))
  await ann.restartLive()
  await comeBack()
  match(soundOf(ben), /saved/)
  match(lostNotices(ann).join(), /what your Live holds now is shared in its place/)
})

for (const hasCopy of [true, false]) {
  test(`the owed file of a device that Live has lost is ${hasCopy ? 'uploaded from its copy' : 'withdrawn'}`, async (t) => {
    const { ann, ben, loseCopy, comeBack } = await killedDuringUpload(t, 'before the device')
    if (!hasCopy) loseCopy()
    await ann.restartLive()
    await comeBack()
    match(soundOf(ben), hasCopy ? /bells/ : /shared/)
    deepEqual(lostNotices(ann).length, hasCopy ? 0 : 1)
  })
}

test('an owed file that only a version of a conflict names is uploaded too', async (t) => {
  const group = await duo(t)
  const { ann, ben, settle, clock, track } = group
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await clock.finish(ann.leave())
  await ann.do.pickSound({ id, sound: `bells${ann.computer.randomBytes(200_000).toString('hex')}` })
  await ben.do.pickSound({ id, sound: 'gongs' })
  await settle()
  ann.computer.network.bytesPerSecond = 20_000
  await clock.finish(ann.join())
  await clock.runAsync('2 s')
  ann.session.sync.conflicts.keep('theirs', 'all')
  await clock.runAsync('1 s')
  await clock.finish(ann.kill())

  ann.computer.network.bytesPerSecond = Infinity
  await clock.finish(ann.join())
  await settle(90)
  await clock.finish(ann.leave())
  ben.session.sync.conflicts.restore(1)
  await settle()
  match(soundOf(ben), /bells/)
})

test("an owed file is uploaded although its owner's Live plays their version of a conflict over it", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await clock.finish(ann.leave())
  await ann.do.pickSound({ id, sound: 'gongs' })
  await ben.do.pickSound({ id, sound: 'drums' })
  await settle()
  await clock.finish(ann.join())
  await settle()
  ann.session.sync.conflicts.ab(1)
  await settle()
  const file = () => fileHash(ben.session.client.doc.get(id)?.props.pluginState)
  const before = file()
  ann.computer.network.bytesPerSecond = 20_000
  await ann.do.pickSound({ id, sound: `bells${ann.computer.randomBytes(200_000).toString('hex')}` })
  await clock.until(() => file() !== before)
  ann.session.sync.conflicts.ab(1)
  await clock.runAsync('3 s')
  await clock.finish(ann.kill())

  ann.computer.network.bytesPerSecond = Infinity
  await clock.finish(ann.join())
  await settle(90)
  deepEqual(statuses(ann), ['open'])
  match(soundOf(ann), /gongs/)
  match(soundOf(ben), /bells/)
})

test('a new rack whose preset exists nowhere any more is made empty, and the person is told', async (t) => {
  const { ann, ben, settle, clock, track, room } = await duo(t)
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  await settle()
  ann.computer.network.bytesPerSecond = 2000
  const name = ann.computer.randomBytes(20_000).toString('hex')
  const chains = [{ name, devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await clock.until(() => ben.session.client.doc.has(id))
  await clock.finish(ann.kill())
  for (const copy of Object.values(owedBy(ann, room.room).at)) rmSync(copy)
  ann.computer.network.bytesPerSecond = Infinity
  await ann.restartLive()
  await clock.finish(ann.join())
  await settle(90)
  ok(ben.live.set.tree.has(id))
  assertSameSets(ann, ben)
  deepEqual(lostNotices(ann).length, 1)
})
