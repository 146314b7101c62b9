// The settings watchdog in whole sessions: whose copy counts, and what a heal must leave alone.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { WATCH_STUCK, pause } from '@vantoro/core'
import { presetXml } from '../../app/engine/sets/index.ts'
import { failure, intercept } from '../../app/engine/storage/storage.testing.ts'
import type { LiveCommand } from '../../app/engine/context/index.ts'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { commands } from './contents.testing.ts'
import { change, has, named } from './returning.testing.ts'
import { docId, drift, hidden, watched } from './watchdog.testing.ts'

const lookAt = (who: Musician, name: string) => who.session.sync.watchdog!.looked(docId(who, name))!

const REVERB = { className: 'Reverb', name: 'Inner' }

for (const guests of [[], ['cat', 'dan']]) {
  test(`a device that drifted in ${guests.length + 1} Lives is sent once, and healed once in each`, async (t) => {
    const { musicians, told } = await watched(t, { guests, live: { habits: { drift: true } } })
    assert.deepEqual(told(), ['ann sent', ...['ben', ...guests].map((name) => `${name} healed`)])
    const signatures = musicians.map((one) => lookAt(one, 'Saturator').live)
    assert.equal(new Set(signatures).size, 1)
  })
}

test('whoever works on without a pause gets what a collaborator changed, and reads once that it waits', async (t) => {
  const { ann, ben, pass } = await watched(t)
  let waits = 0
  ben.session.on('pauseWait', () => waits++)
  ben.live.inputTracker.hold()
  await drift(ann, 'Saturator', 3)
  for (let passes = 0; passes < 4; passes++) await pass()
  assert.deepEqual([hidden('Saturator', ben), waits], [[3], 1])
})

test('looks that found nothing new reach the others a few at a time', async (t) => {
  const { ann, ben, clock } = await watched(t)
  const looks: number[] = []
  ben.session.client.on('peers', () => looks.push(lookAt(ann, 'Riff').at))
  await clock.runAsync('3 min')
  assert.ok(new Set(looks).size > 3)
  assert.ok(looks.length <= 18, `${looks.length} messages`)
})

test('Lives that differ only in what is shown and in ids are left alone', async (t) => {
  const { ann, ben, pass, told } = await watched(t)
  // A device that was read from a file keeps its element.
  await ben.restartLive()
  await pass()
  const { saved } = ben.live.set.get(named(ben, 'Saturator')).inside!
  saved!.put({ IsFolded: true, IsExpanded: false, LastSelectedTimeableIndex: 3, LomId: 77 })
  await pass()
  assert.deepEqual(told(), [])
  const [mine, theirs] = [ann, ben].map((who) => lookAt(who, 'Saturator').live)
  assert.equal(mine, theirs)
})

test('a rack whose chain nobody named is left alone, and its name follows its devices', async (t) => {
  const { ann, ben, track, pass, told } = await watched(t)
  const chains = [{ name: '', devices: [REVERB, { className: 'Delay', name: 'Delay' }] }]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await pass()
  await pass()
  assert.deepEqual(told(), [])
  const rack = named(ann, 'Audio Effect Rack')
  await ann.do.eraseInner({ id: rack, at: '0.0' })
  await pass()
  assert.equal(ben.live.set.get(named(ben, 'Audio Effect Rack')).props['c:0:name'], 'Delay')
  assert.deepEqual(told(), [])
  assertSameSets(ann, ben)
})

test("what an older Live has in place of a newer one's rack replaces nobody else's once it is started again", async (t) => {
  const guests = { guests: ['cat'], live: { liveVersion: '12.0.5' } }
  const { ann, ben, clock, track, pass, save } = await watched(t, guests)
  const chains = [{ name: 'A', devices: [REVERB] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await pass()
  const delay = { name: 'B', devices: [{ className: 'Delay', name: 'Delay' }] }
  await ben.do.addChain({ id: named(ben, 'Audio Effect Rack'), chain: delay })
  await save(ben)
  await clock.finish(ben.restartLive())
  for (let passes = 0; passes < 3; passes++) await pass()
  const inside = ann.live.set.get(id).inside!.chains!.flatMap(({ devices }) => devices)
  assert.deepEqual(
    inside.map(({ name }) => name),
    ['Inner'],
  )
})

for (const name of ['Saturator', 'Riff']) {
  test(`the last person who changed ${name} wins, also with a value that they sent before`, async (t) => {
    const { ann, ben, pass, told } = await watched(t)
    const turns = [
      [ben, ann, 1],
      [ann, ben, 2],
      [ben, ann, 1],
    ] as const
    for (const [who, other, value] of turns) {
      await drift(who, name, value)
      await pass()
      assert.deepEqual(hidden(name, ann, ben), [value, value])
      assert.deepEqual(told(), [`${who.name} sent`, `${other.name} healed`].sort())
    }
    assertSameSets(ann, ben)
  })
}

test('an object that nobody touched for more than half an hour is still compared', async (t) => {
  const { ann, ben, clock, pass } = await watched(t, { watchdog: { passMs: 360_000 } })
  await clock.runAsync('35 min')
  await drift(ben, 'Saturator', 1)
  await clock.runAsync('6 min')
  await pass()
  assert.deepEqual(hidden('Saturator', ann, ben), [1, 1])
})

test('a file that never comes holds up only the comparison of what waits for it', async (t) => {
  const { ann, ben, clock, pass } = await watched(t)
  const track = ann.live.set.tree.order('tracks')[2]!
  const props = { view: 'session', scene: ann.live.set.tree.order('scenes')[0]!, name: 'Take' }
  await ann.do.addClips({ track, props, path: ann.computer.writeFile('take.wav', 'a take') })
  await pass()
  const file = { sha256: 'a'.repeat(64), name: 'lost.wav', size: 4 }
  ann.session.client.submit([{ op: 'set', id: docId(ann, 'Take'), props: { file } }])
  const { at } = lookAt(ben, 'Take')
  await drift(ben, 'Saturator', 1)
  await pass()
  await pass()
  assert.deepEqual([hidden('Saturator', ann, ben), lookAt(ben, 'Take').at], [[1, 1], at])

  // In a reopened Set the same file keeps the build from ending.
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await pass()
  await drift(ben, 'Saturator', 2)
  await pass()
  await pass()
  assert.deepEqual(hidden('Saturator', ann, ben), [2, 2])
})

test('a device that Live fails to export holds up no other object', async (t) => {
  const { ann, ben, pass } = await watched(t)
  await ben.do.refuse({ kind: 'device export', code: 'failed', times: 1000 })
  await change(ben, 'Saturator', { 'p:1': 0 })
  await drift(ben, 'Riff', 1)
  await pass()
  assert.deepEqual(hidden('Riff', ann), [1])
})

test("a clip's copy waits for the stop, and costs no note or envelope, old or new", async (t) => {
  const { ann, ben, clock, pass, told } = await watched(t)
  const id = named(ann, 'Riff')
  await ann.do.draw({
    id,
    target: 'mixer:volume',
    points: [
      [0, 0.25],
      [2, 0.5],
    ],
  })
  await ann.do.draw({
    id,
    target: 'midi:1',
    points: [
      [0, 5],
      [2, 90],
    ],
  })
  await pass()
  await ben.do.play({})
  await drift(ann, 'Riff', 1)
  await clock.runAsync('4 min')
  const remove = ann.live.set.tree.children(id, 'note').map((note) => note.id)
  await ann.do.notes({ clip: id, remove })
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
  await ben.do.set({ id: named(ben, 'Riff'), props: { color: 0xff0000 } })
  await clock.runAsync('1 s')
  assert.deepEqual([commands(ben, 'clipcopy'), told()], [[], ['ann sent']])

  const checksum = ann.session.client.doc.checksum()
  await ben.do.stop()
  await pass()
  assert.deepEqual([hidden('Riff', ben), told()], [[1], ['ben healed']])
  assert.equal(ann.session.client.doc.checksum(), checksum)
  assertSameSets(ann, ben)
})

test('a song that played before the app came holds a heal back as well', async (t) => {
  const { ann, ben, away, pass } = await watched(t)
  await away(() => ben.do.play({}))
  await drift(ann, 'Riff', 1)
  await ann.do.notes({ clip: named(ann, 'Riff'), add: [{ props: { pitch: 72 } }] })
  await pass()
  assert.deepEqual(hidden('Riff', ben), [undefined])
  await ben.do.stop()
  await pass()
  assert.deepEqual(hidden('Riff', ben), [1])
})

test('a change made while a heal waits is sent instead', async (t) => {
  const { ann, ben, clock, pass, told } = await watched(t)
  await ben.do.play({})
  await drift(ann, 'Riff', 1)
  await pass()
  await drift(ben, 'Riff', 2)
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
  await pass()
  await ben.do.stop()
  await clock.runAsync('4 min')
  assert.deepEqual(hidden('Riff', ann, ben), [2, 2])
  assert.deepEqual(told(), ['ann healed', 'ann sent', 'ben sent'])
})

test('a clip copy that Live refuses leaves the clip as it is, until a newer one comes', async (t) => {
  const { ann, ben, pass, told } = await watched(t)
  await ben.do.refuse({ kind: 'clipcopy', code: 'unreadable', times: 1 })
  await drift(ann, 'Riff', 1)
  await pass()
  assert.deepEqual(told(), ['ann sent', 'ben refused'])
  assert.deepEqual(ben.session.sync.watchdog!.status().stuck, [docId(ben, 'Riff')])
  await ann.do.notes({ clip: named(ann, 'Riff'), add: [{ props: { pitch: 72 } }] })
  await pass()
  assert.equal(ben.live.set.tree.children(named(ben, 'Riff'), 'note').length, 2)
  await drift(ann, 'Riff', 2)
  await pass()
  assert.deepEqual(hidden('Riff', ann, ben), [2, 2])
})

test("a clip's copy that Live can't take for minutes is loaded afterwards", async (t) => {
  const { ann, ben, clock, told } = await watched(t)
  await ben.do.refuse({ kind: 'clipcopy', code: 'busy', times: 150 })
  await drift(ann, 'Riff', 1)
  await clock.runAsync('5 min')
  assert.deepEqual(hidden('Riff', ben), [1])
  assert.deepEqual(told(), ['ann sent', 'ben healed'])
})

test("a clip's copy for which the disk has no room is loaded once it has some", async (t) => {
  const { ann, ben, clock, pass, told } = await watched(t)
  let isFull = true
  intercept(
    t,
    ['writeFile'],
    (path) => isFull && basename(path).startsWith('copy-') && failure('ENOSPC'),
  )
  await drift(ann, 'Riff', 1)
  await pass()
  assert.deepEqual(hidden('Riff', ben), [undefined])
  isFull = false
  await clock.runAsync('2 min')
  assert.deepEqual(hidden('Riff', ben), [1])
  assert.deepEqual(told(), ['ann sent', 'ben healed'])
})

test('a copy that the full disk of the relay refused is sent once that has room', async (t) => {
  const { ann, ben, clock, relay } = await watched(t)
  let isFull = true
  intercept(t, ['open'], (path) => isFull && path.startsWith(relay.filesDir) && failure('ENOSPC'))
  const names = ['Saturator', 'Riff']
  for (const name of names) await drift(ann, name, 1)
  const atBen = (): unknown[] => names.flatMap((name) => hidden(name, ben))
  await clock.runAsync('5 min')
  assert.deepEqual(atBen(), [undefined, undefined])
  isFull = false
  await clock.runAsync('4 min')
  assert.deepEqual(atBen(), [1, 1])
})

test('a change made while a heal waits and a conflict is open is kept', async (t) => {
  const { ann, ben, pass } = await watched(t, { guests: ['cat'] })
  ben.computer.network.cut()
  await change(ben, 'Riff', { color: 0xff0000 })
  await change(ann, 'Riff', { color: 0x00ff00 })
  await pass()
  ben.computer.network.restore()
  await pass()
  assert.equal(ben.session.sync.conflicts.list().length, 1)
  await ben.do.play({})
  await drift(ann, 'Riff', 1)
  await pass()
  await drift(ben, 'Riff', 2)
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
  await pass()
  await ben.do.stop()
  await pass()
  assert.deepEqual(hidden('Riff', ben), [2])
  ben.session.sync.conflicts.keep('mine', 'all')
  await pass()
  await pass()
  assert.deepEqual(hidden('Riff', ann, ben), [2, 2])
})

test('a copy that is chosen while Live takes another one is loaded after that', async (t) => {
  const { ann, ben, clock, pass } = await watched(t)
  const { client } = ben.session
  const id = docId(ann, 'Riff')
  await drift(ann, 'Riff', 1)
  await pass()
  const { copy = null, copySig = null } = client.doc.get(id)!.props
  await drift(ann, 'Riff', 2)
  const loads = commands(ben, 'clipcopy').length
  await clock.until(() => commands(ben, 'clipcopy').length > loads)
  client.submit([{ op: 'set', id, props: { copy, copySig } }])
  await pass()
  await pass()
  assert.deepEqual(hidden('Riff', ann, ben), [1, 1])
})

test("a clip's copy that arrives while its track is frozen is loaded once the track is thawed", async (t) => {
  const { ann, musicians, track, clock, pass } = await watched(t, { guests: ['cat'] })
  const cat = musicians[2]!
  cat.computer.network.cut()
  await drift(ann, 'Riff', 1)
  await pass()
  await ann.do.freeze({ id: track, on: true })
  await clock.runAsync('5 s')
  cat.computer.network.restore()
  await pass()
  await ann.do.freeze({ id: track, on: false })
  await pass()
  assert.deepEqual(hidden('Riff', ...musicians), [1, 1, 1])
})

test("a clip's copy whose track is frozen while it waits for the drive is loaded after the thaw", async (t) => {
  const { ann, ben, track, pass, told } = await watched(t, { drive: true })
  ben.drive!.setPlugged(false)
  await drift(ann, 'Riff', 1)
  await pass()
  await ann.do.freeze({ id: track, on: true })
  await pass()
  ben.drive!.setPlugged(true)
  await pass()
  assert.deepEqual([hidden('Riff', ben), told()], [[undefined], ['ann sent']])
  await ann.do.freeze({ id: track, on: false })
  await pass()
  assert.deepEqual([hidden('Riff', ben), told()], [[1], ['ben healed']])
})

test("a clip's copy waits until the clip that a conflict keeps in its place makes room", async (t) => {
  const { ann, ben, musicians, track, pass } = await watched(t, { guests: ['cat'] })
  const draw = (name: string, start: number) =>
    ann.do.addClips({ track, props: { view: 'arrangement', name, start, length: 4 } })
  await draw('Verse', 0)
  await pass()
  ben.computer.network.cut()
  await change(ben, 'Verse', { start: 8 })
  await change(ann, 'Verse', { start: 16 })
  await draw('Chorus', 8)
  await pass()
  ben.computer.network.restore()
  await pass()
  await drift(ann, 'Chorus', 1)
  await pass()
  await pass()
  assert.equal(has(ben, 'Chorus'), false)
  ben.session.sync.conflicts.keep('theirs', 'all')
  await pass()
  assert.deepEqual(hidden('Chorus', ...musicians), [1, 1, 1])
})

test('whoever joins later gets the clip that was claimed before', async (t) => {
  const { ann, add, pass, comeIn } = await watched(t)
  await drift(ann, 'Riff', 1)
  await pass()
  const cat = await add('cat')
  await comeIn(cat)
  assert.deepEqual(hidden('Riff', cat), [1])
})

test('a fourth claim within an hour is skipped, a fourth heal waits for the next', async (t) => {
  const { ann, ben, musicians, clock, told } = await watched(t, { guests: ['cat'] })
  const cat = musicians[2]!
  for (const [value, who] of [ann, ann, ann, ann].entries()) {
    await drift(who, 'Saturator', value)
    await clock.runAsync('4 min')
  }
  assert.deepEqual(hidden('Saturator', ann, ben, cat), [3, 2, 2])
  told()
  await drift(cat, 'Saturator', 9)
  await clock.runAsync('2 min')
  assert.deepEqual(hidden('Saturator', ann, ben, cat), [9, 2, 9])
  assert.deepEqual(told(), ['ann healed', 'cat sent'])
  await clock.runAsync('1 h')
  assert.deepEqual(hidden('Saturator', ann, ben, cat), [9, 9, 9])
  assert.deepEqual(told(), ['ben healed'])
})

for (const name of ['Saturator', 'Riff']) {
  test(`after a restart of Live, ${name} is sent if it was changed before the last save, else given`, async (t) => {
    const { ann, ben, pass, save, clock } = await watched(t)
    await save(ann)
    await drift(ann, name, 1)
    await pass()
    await clock.finish(ann.restartLive())
    assert.deepEqual(hidden(name, ann, ben), [undefined, 1])
    await pass()
    assert.deepEqual(hidden(name, ann, ben), [1, 1])

    for (const [value, isSeen] of [
      [2, false],
      [3, true],
    ] as const) {
      await drift(ann, name, value)
      await save(ann)
      const { watchdog } = ann.session.sync
      const savedAt = clock.monotonic()
      if (isSeen) await clock.until(() => watchdog!.looked(docId(ann, name))!.at > savedAt)
      await clock.finish(ann.restartLive())
      await pass()
      assert.deepEqual(hidden(name, ann, ben), [value, value])
    }
  })
}

test('a copy that lacks a sample which this Live plays is refused, and the sender sees that', async (t) => {
  const { ann, ben, track, pass, told } = await watched(t)
  const path = ann.computer.writeFile('Samples/Kick.wav', 'kick')
  const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path }]
  await ann.do.load({ track, device: 'Drum Rack', chains: [{ name: 'Kick', devices }] })
  await pass()
  // Both computers are one disk here: the copy is made to name a file that only Ann's would have.
  const files = ben.session.files!
  const fetch = files.fetch.bind(files)
  t.mock.method(files, 'fetch', async (...args: Parameters<typeof fetch>) => {
    const xml = presetXml(readFileSync(await fetch(...args)))
    return ben.computer.writeFile('Copy.adg', xml.replace(/(?<=<Path Value=")[^"]+/g, '/Kick.wav'))
  })
  await drift(ann, 'Drum Rack', 1)
  await pass()
  assert.deepEqual(told(), ['ann sent', 'ben refused missing'])
  assert.deepEqual(hidden('Drum Rack', ben), [undefined])
  const { focus } = ann.session.client.peers.find(({ name }) => name === 'ben')!
  assert.equal(focus!.watch!.d.find(([id]) => id === docId(ann, 'Drum Rack'))![5], WATCH_STUCK)
})

test('a rack of which nobody has one sample is sent all the same', async (t) => {
  const { ann, ben, track, pass, told } = await watched(t)
  const kick = ann.computer.writeFile('Samples/Kick.wav', 'kick')
  const simpler = { className: 'OriginalSimpler', name: 'Simpler' }
  const devices = [kick, join(ann.computer.homeDir, 'Gone.wav')].map((path) => ({
    ...simpler,
    path,
  }))
  await ann.do.load({ track, device: 'Drum Rack', chains: [{ name: 'Kick', devices }] })
  await pass()
  await drift(ann, 'Drum Rack', 1)
  await pass()
  assert.deepEqual(told(), ['ann sent', 'ben healed'])
  assert.deepEqual(hidden('Drum Rack', ben), [1])
})

test('a rack that was loaded without its Max device is never sent over the whole one', async (t) => {
  const { ann, ben, track, pass, told } = await watched(t, { live: { lacks: ['max-racks'] } })
  const path = ann.computer.writeFile('Patches/Shaper.amxd', 'patch')
  const devices = [REVERB, { className: 'MxDeviceAudioEffect', name: 'Shaper', path }]
  const id = await ann.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices }],
  })
  await pass()
  await pass()
  told()
  await drift(ben, 'Audio Effect Rack', 1)
  await pass()
  assert.deepEqual(told(), [])
  assert.equal(ann.live.set.get(id).inside!.chains![0]!.devices.length, 2)
})

for (const command of ['create', 'set'] as const) {
  test(`a rack that Live failed to load on a "${command}" is loaded again, and never sent`, async (t) => {
    const { ben, ann, clock, musicians, track, pass, told } = await watched(t, { guests: ['cat'] })
    const { bridge } = ben.session
    const apply = bridge.apply.bind(bridge)
    let failures = 0
    t.mock.method(bridge, 'apply', (commands: LiveCommand[]) => {
      const failing = commands.find((one) => one.c === command && 'preset' in one)
      if (!failing || failures++ > 0) return apply(commands)
      const broken = { ...failing, preset: '/none.adg' } as LiveCommand
      return apply(commands.with(commands.indexOf(failing), broken))
    })
    const id = await ann.do.load({
      track,
      device: 'Audio Effect Rack',
      chains: [{ name: 'A', devices: command === 'create' ? [REVERB] : [] }],
    })
    if (command === 'set') {
      await pass()
      await ann.do.addInner({ id, at: '0.0', device: REVERB })
    }
    // Of those who stay, Ben was there first: his copy would be the one that counts.
    await clock.runAsync('2 s')
    await clock.finish(ann.leave())
    await pass()
    const inside = musicians.map(
      (who) => who.live.set.get(named(who, 'Audio Effect Rack')).inside!.chains![0]!.devices,
    )
    assert.deepEqual([inside.map(({ length }) => length), told()], [[1, 1, 1], []])
    assert.ok(failures > 0)
  })
}

test('a sound that the session lacks is shared after the copy of its rack', async (t) => {
  const { ann, ben, pass, told } = await watched(t, { live: { plugins: ['Glass'] } })
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass' }] }]
  await ben.do.load({ track: named(ben, 'Lead'), device: 'Audio Effect Rack', chains })
  await pass()
  const id = docId(ben, 'Audio Effect Rack')
  const sounds = () =>
    Object.entries(ann.session.client.doc.get(id)!.props).filter(
      ([key, value]) => /^np:.*:[sv]$/.test(key) && value !== null,
    )
  const lost = sounds()
  assert.equal(lost.length, 2)
  const props = Object.fromEntries(lost.map(([key]) => [key, null]))
  ben.session.client.submit([{ op: 'set', id, props }])
  await pass()
  assert.deepEqual(sounds(), [])
  await drift(ben, 'Audio Effect Rack', 1)
  await pass()
  assert.deepEqual([told(), sounds()], [['ann healed', 'ben sent'], lost])
})

test('a change that waits for the drive is not given the older copy of the others', async (t) => {
  const { ann, ben, track, pass, told } = await watched(t, { drive: true })
  const rack = { device: 'Audio Effect Rack', chains: [{ name: 'A', devices: [] }] }
  const id = await ann.do.load({ track, ...rack })
  await pass()
  ben.drive!.setPlugged(false)
  await pass()
  await ben.do.addInner({ id: named(ben, rack.device), at: '0.0', device: REVERB })
  await pass()
  await ann.do.rename({ id, name: 'Wide' })
  await pass()
  assert.deepEqual(told(), [])
})

for (const [adopts, parent] of [
  ['ann', 'tracks'],
  ['ben', 'tracks'],
  ['ben', 'returns'],
] as const) {
  test(`a rack on one of the ${parent} of ${adopts}'s old save takes the session's contents`, async (t) => {
    const { ann, ben, pass, save } = await watched(t)
    const [old, other] = adopts === 'ann' ? [ann, ben] : [ben, ann]
    const track = ann.live.set.tree.order(parent).at(-1)!
    await ann.do.load({ track, device: 'Audio Effect Rack', chains: [{ name: 'A', devices: [] }] })
    await pass()
    await save(old)
    const id = named(other, 'Audio Effect Rack')
    await other.do.addInner({ id, at: '0.0', device: REVERB })
    await pass()
    await old.restartLive()
    await pass()
    await pass()
    assert.equal(other.live.set.get(id).inside!.chains![0]!.devices.length, 1)
    assertSameSets(ann, ben)
  })
}

for (const author of ['ann', 'ben']) {
  test(`a change of ${author}'s that waits for ben's drive for minutes is in both Lives once it is back`, async (t) => {
    const { ann, ben, pass } = await watched(t, { drive: true })
    ben.drive!.setPlugged(false)
    await drift(author === 'ann' ? ann : ben, 'Saturator', 1)
    for (let minute = 0; minute < 5; minute++) await pass()
    ben.drive!.setPlugged(true)
    for (let minute = 0; minute < 3; minute++) await pass()
    assert.deepEqual(hidden('Saturator', ann, ben), [1, 1])
  })
}

test("a device that keeps changing by itself stops counting as the person's work", async (t) => {
  const { ann, ben, pass } = await watched(t, { watchdog: { claimsPerHour: 9, healsPerHour: 9 } })
  for (const value of [1, 2, 3, 4]) {
    await drift(ben, 'Saturator', value)
    await pass()
  }
  await drift(ann, 'Saturator', 5)
  await pass()
  await drift(ben, 'Saturator', 6)
  await pass()
  assert.deepEqual(hidden('Saturator', ann), [5])
})

test('a change right after a heal wins over it, however soon after the last one', async (t) => {
  const { ann, ben, clock, pass, told } = await watched(t)
  for (const value of [1, 3]) {
    await drift(ann, 'Saturator', value)
    await clock.until(() => hidden('Saturator', ben)[0] === value)
    await clock.runAsync('1 s')
    await drift(ben, 'Saturator', value + 1)
    await pass()
    assert.deepEqual(hidden('Saturator', ann, ben), [value + 1, value + 1])
    assert.deepEqual(told(), ['ann healed', 'ann sent', 'ben healed', 'ben sent'])
  }
})

for (const ms of [1000, 1495]) {
  test(`what was changed ${ms} ms after a copy was announced, which loads at 1500 ms, is newer`, async (t) => {
    const { ann, ben, track, clock, pass } = await watched(t)
    const rack = 'Audio Effect Rack'
    await ann.do.load({ track, device: rack, chains: [{ name: 'A', devices: [] }] })
    await pass()
    const files = ben.session.files!
    const fetch = files.fetch.bind(files)
    t.mock.method(files, 'fetch', async (...args: Parameters<typeof fetch>) => {
      await pause(clock, 1500)
      return fetch(...args)
    })
    const claims = (name: string) => {
      const { presetSig, copySig } = ben.session.client.doc.get(docId(ann, name))!.props
      return presetSig ?? copySig
    }
    const work: Record<string, () => Promise<unknown>> = {
      Saturator: () => drift(ben, 'Saturator', 2),
      Riff: () => drift(ben, 'Riff', 2),
      [rack]: () => ben.do.addInner({ id: named(ben, rack), at: '0.0', device: REVERB }),
    }
    for (const [name, change] of Object.entries(work)) {
      const before = claims(name)
      await drift(ann, name, 1)
      await clock.until(() => claims(name) !== before)
      await clock.runAsync(ms)
      await change()
      await pass()
      await pass()
    }
    assertSameSets(ann, ben)
    assert.deepEqual([hidden('Saturator', ann), hidden('Riff', ann)], [[2], [2]])
    assert.equal(ann.live.set.get(named(ann, rack)).inside!.chains![0]!.devices.length, 1)
  })
}

test('a clip that drifted on a track that only a conflict keeps is sent once the track is kept', async (t) => {
  const { ann, ben, track, pass } = await watched(t)
  ann.computer.network.cut()
  await ann.do.rename({ id: track, name: 'Solo' })
  await ben.do.erase({ id: named(ben, 'Lead') })
  await pass()
  ann.computer.network.restore()
  await pass()
  await drift(ann, 'Riff', 1)
  await pass()
  ann.session.sync.conflicts.keep('mine', 'all')
  await pass()
  assert.deepEqual(hidden('Riff', ann, ben), [1, 1])
})

for (const name of ['Looper', 'Simpler']) {
  test(`a ${name} that is loaded from an older preset gets the session's sound again`, async (t) => {
    const { ann, ben, track, clock, pass } = await watched(t, { watchdog: { healsPerHour: 9 } })
    const id = await ann.do.load({ track, device: name })
    const record = (take: string) =>
      name === 'Looper'
        ? ann.do.recordLoop({ id, audio: take })
        : ann.do.dropSample({ id, path: ann.computer.writeFile(`${take}.wav`, take) })
    const sound = (): unknown => {
      const { inside, props } = ben.live.set.get(named(ben, name))
      return name === 'Looper' ? inside!.loop : readFileSync(props._path as string, 'utf8')
    }
    await record('the first take')
    await pass()
    await drift(ann, name, 1)
    await pass()
    const { preset, presetFiles, presetSig } = ann.session.client.doc.get(docId(ann, name))!.props
    await drift(ann, name, 2)
    await pass()
    await record('the second take')
    await pass()
    const second = sound()
    const props = { preset: preset!, presetFiles: presetFiles!, presetSig: presetSig! }
    ann.session.client.submit([{ op: 'set', id: docId(ann, name), props }])
    await clock.until(() => hidden(name, ben)[0] === 1)
    await clock.runAsync('3 s')
    assert.deepEqual(sound(), second)
  })
}

for (let seed = 1; seed <= Number(process.env.SEEDS ?? 1); seed++) {
  test(`notes, knobs and contents outlive the heals of their clip and rack, seed ${seed}`, async (t) => {
    const watchdog = { claimsPerHour: 99, healsPerHour: 99 }
    const { ann, ben, track, clock, random, pass, save } = await watched(t, { watchdog, seed })
    const name = 'Audio Effect Rack'
    await ann.do.load({ track, device: name, chains: [{ name: 'A', devices: [] }] })
    await pass()
    const rack = (who: Musician) => who.live.set.get(named(who, name))
    const knobs = { 'p:1': 0, 'p:2': 0 }
    const rounds = [1, 2, 3]
    const work = async (who: Musician, key: keyof typeof knobs): Promise<void> => {
      for (const round of rounds) {
        const steps = [
          () => drift(who, 'Riff', random.int(1000)),
          () => drift(who, name, random.int(1000)),
          () =>
            who.do.notes({
              clip: named(who, 'Riff'),
              add: [{ props: { pitch: round, start: Number(key === 'p:1') } }],
            }),
          () =>
            who.do.set({ id: named(who, name), props: { [key]: (knobs[key] = random.int(127)) } }),
          () => (random.chance(0.5) ? who.do.play({}) : who.do.stop()),
          () =>
            who === ben &&
            who.do.addInner({
              id: named(who, name),
              at: '0.0',
              device: { ...REVERB, name: `${round}` },
            }),
        ]
        while (steps.length > 0) {
          await pause(clock, random.int(random.chance(0.5) ? 2000 : 20_000))
          await steps.splice(random.int(steps.length), 1)[0]!()
        }
      }
    }
    await clock.finish(Promise.all([work(ann, 'p:1'), work(ben, 'p:2')]), '1 h')
    for (const who of [ann, ben]) await who.do.stop()
    await pass()
    await pass()
    assertSameSets(ann, ben)
    const { props, inside } = rack(ann)
    assert.deepEqual([props['p:1'], props['p:2']], Object.values(knobs))
    assert.deepEqual(
      inside!.chains![0]!.devices.map((device) => device.name).sort(),
      rounds.map(String),
    )
    assert.equal(ann.live.set.tree.children(named(ann, 'Riff'), 'note').length, 7)

    for (const who of [ann, ben]) {
      // More changes within a shorter time would count as the object's own.
      await clock.runAsync('10 min')
      const [what, value] = [random.pick([name, 'Riff']), 1000 + random.int(1000)]
      await drift(who, what, value)
      await clock.runAsync(random.int(90_000))
      await save(who)
      await clock.runAsync(random.int(20_000))
      await clock.finish(who.restartLive())
      await pass()
      await pass()
      assert.deepEqual(hidden(what, ann, ben), [value, value], `after ${who.name} left Live`)
    }
  })
}
