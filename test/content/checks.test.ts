import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { mkdirSync, readFileSync, renameSync, rmSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { HOUR_MS } from '@vantoro/core'
import { defaultWatch } from '../../app/engine/content/index.ts'
import type { ContentAsk } from '../../app/engine/content/index.ts'
import { innerPlugins } from '../../app/engine/context/index.ts'
import type { PluginRenderOptions } from '../../app/engine/peersound/index.ts'
import { FileSync } from '../../app/engine/storage/index.ts'
import { failure, intercept } from '../../app/engine/storage/storage.testing.ts'
import { firstSound, joinState, pluginId, stateDigest } from '../../stand-ins/live/index.ts'
import {
  addClip,
  jobsOf,
  note,
  pitchesIn,
  scoreOn,
  synthTrack,
} from '../peersound/peer-sound.testing.ts'
import { statuses } from '../session/returning.testing.ts'
import { assertSameSets, band } from '../world/index.ts'
import type { Band, Musician } from '../world/index.ts'
import {
  KIT,
  checking,
  checkingDuo,
  contentOn,
  docId,
  inLive,
  install,
  kitPatch,
  stateChecks,
  toldOfContent,
} from './checks.testing.ts'

const RACK = {
  device: 'Instrument Rack',
  chains: [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Nova' }] }],
}

async function playTwice({ do: hand }: Musician, clock: Band['clock']): Promise<void> {
  for (let times = 0; times < 2; times++) {
    await hand.play({ at: 0 })
    await clock.runAsync('10 s')
    await hand.stop()
    await clock.runAsync('30 s')
  }
}

test("another peer's state is checked in a sandbox, and enters Live only afterwards", async (t) => {
  const { ann, ben, settle, clock } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  const id = docId(ann, device)
  const before = inLive(ben, id)!.props._pstate

  await ann.do.pickSound({ id: device, sound: 'bells' })
  await clock.until(() => stateChecks(ben).some(({ state }) => state.includes('bells')))
  const sha = contentOn(ben).diagnose(id)!.state
  deepEqual([contentOn(ben).allows(id, sha), inLive(ben, id)!.props._pstate], [false, before])
  await settle(30)
  ok(contentOn(ben).allows(id, sha))
  assertSameSets(ann, ben)
  deepEqual(
    stateChecks(ben).map(({ sandboxed }) => sandboxed),
    [true, true],
  )
  deepEqual(
    stateChecks(ann).map(({ sandboxed }) => sandboxed),
    [false, false],
  )

  // Back to a sound whose result is cached: the status never changes, and it loads all the same.
  await ann.do.pickSound({ id: device, sound: 'Nova: the first patch' })
  await settle(30)
  deepEqual([inLive(ben, id)!.props._pstate, stateChecks(ben).length], [before, 2])
  deepEqual([...toldOfContent(ann), ...toldOfContent(ben)], [])
})

test('the first sound that somebody picks in a plug-in that both play is soon in the other Live', async (t) => {
  const { ann, ben, settle, clock } = await checkingDuo(t)
  await synthTrack(ben)
  const { device } = await synthTrack(ann)
  await settle(30)
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await clock.runAsync('7 s')
  assertSameSets(ann, ben)
})

test("whoever joins a large song soon has a friend's next sound, and all others while that friend browses", async (t) => {
  const { ann, add, settle, clock } = await checkingDuo(t)
  const devices: string[] = []
  for (let n = 0; n < 16; n++) {
    const { device } = await synthTrack(ann)
    await ann.do.pickSound({ id: device, sound: `part ${n}` })
    devices.push(device)
  }
  await settle(60)
  const cat = await add('cat', checking())
  await clock.finish(cat.join())
  const last = devices.at(-1)!
  await ann.do.pickSound({ id: last, sound: 'bells' })
  await clock.runAsync('10 s')
  const [his, hers] = [ann, cat].map((one) => inLive(one, docId(ann, last))!.props._pstate)
  deepEqual(hers, his)

  for (let n = 0; n < 40; n++) {
    await ann.do.pickSound({ id: devices[n % 4]!, sound: `patch ${n}` })
    await clock.runAsync('800 ms')
  }
  const others = devices.slice(4).map((id) => contentOn(cat).statusOf(docId(ann, id)))
  deepEqual([...new Set(others)], ['same'])
})

test('a state that could not be kept to a sandbox stays out until it can', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  ben.computer.render.settings.sandbox = 'fails'
  const { device } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await settle(30)
  const id = docId(ann, device)
  const { status, state, why } = contentOn(ben).diagnose(id)!
  deepEqual([status, contentOn(ben).allows(id, state)], ['unknown', false])
  match(why!, /in its sandbox \(the sandbox could not be set up\), so it isn't given to Nova/)
  ok(inLive(ben, id)!.props._pstate !== inLive(ann, id)!.props._pstate)

  delete ben.computer.render.settings.sandbox
  ben.computer.clock.setWall(ben.computer.clock.now() - HOUR_MS)
  await settle(620)
  assertSameSets(ann, ben)
})

test('while a virus scanner blocks the render program, sounds wait; half a minute later they are checked', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  for (const { computer } of [ann, ben]) computer.render.blocked = true
  await ann.do.pickSound({ id: device, sound: 'strings' })
  await settle(60)
  const id = docId(ann, device)
  ok(inLive(ben, id)!.props._pstate !== inLive(ann, id)!.props._pstate)

  for (const { computer } of [ann, ben]) computer.render.blocked = false
  await settle(40)
  assertSameSets(ann, ben)
  deepEqual(
    [ann, ben].map((person) => contentOn(person).diagnose(id)!.status),
    ['same', 'same'],
  )
})

test("another's sound is checked as soon as a virus scanner lets go of its file", async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  let held = true
  const isHeld = (path: string): boolean =>
    held && path.startsWith(ben.computer.homeDir) && path.endsWith('.bin')
  intercept(t, ['open'], (path) => isHeld(path) && failure('EBUSY'))
  const { computer } = ben
  const { spawn } = computer
  computer.spawn = ((program: string, args: string[]) =>
    spawn(program, held ? args.with(3, 'held') : args)) as typeof spawn
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await settle(20)
  held = false
  await settle(30)
  assertSameSets(ann, ben)
})

for (const [lacks, settings] of [
  ['no sandbox', { caps: ['job', 'scan', 'content'] }],
  ['no checks and no sandbox', { caps: ['job', 'scan'] }],
  ['a sandbox that fails', { sandbox: 'fails' }],
] as const) {
  test(`a render program with ${lacks} leaves another's sound to the others'`, async (t) => {
    const people = { ann: checking(), ben: {}, cy: checking() }
    const { ann, ben, cy, clock, settle } = await band(t, { onDisk: true, people })
    const idOf = ({ session }: Musician): string => session.client.clientId!
    const [first, second] = idOf(ann) < idOf(cy) ? [ann, cy] : [cy, ann]
    Object.assign(first.computer.render.settings, settings)
    first.computer.capsKept.clear()
    const { track, clip } = await synthTrack(second)
    await settle(30)
    for (const pitch of [72, 76]) {
      await ben.do.notes({
        clip: ben.session.sync.ids.toLive(clip),
        add: [{ props: note(pitch) }],
      })
      await clock.runAsync('20 s')
      equal(scoreOn(ben, track)[0]?.state, 'current')
    }
    // Their own sounds need no sandbox.
    const own = await synthTrack(first)
    await addClip(first, own.track, 4, 76)
    await settle(30)
    deepEqual(
      scoreOn(ben, own.track).map(({ state }) => state),
      ['current', 'current'],
    )
    deepEqual(jobsOf(first, second), [1, 3])
  })
}

test("another's sound is checked soon after a full disk took no policy for its check", async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  let isFull = true
  intercept(t, ['writeFile'], (path) => isFull && /policy.txt$/.test(path) && failure('ENOSPC'))
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await settle(20)
  isFull = false
  await settle(40)
  assertSameSets(ann, ben)
})

test('a state that could not be fetched at first still waits for its check', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  const id = docId(ann, device)
  const before = inLive(ben, id)!.props._pstate
  const files = ben.session.files!
  const fetch = t.mock.method(files, 'fetch', () => Promise.reject(new Error('no')))
  const keep = t.mock.method(files, 'keep', () => Promise.reject(new Error('no')))
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await settle(20)
  ok(fetch.mock.callCount() > 0)
  const { state } = contentOn(ben).diagnose(id)!
  deepEqual([contentOn(ben).allows(id, state), inLive(ben, id)!.props._pstate], [false, before])
  fetch.mock.restore()
  keep.mock.restore()
  await settle(60)
  ok(stateChecks(ben).some(({ state, sandboxed }) => sandboxed && state.includes('bells')))
  assertSameSets(ann, ben)
})

test('a state that never arrives holds up no later one', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  const fetch = t.mock.method(ben.session.files!, 'fetch', () => new Promise<string>(() => {}))
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await settle(20)
  ok(fetch.mock.callCount() > 0)
  fetch.mock.restore()
  await ann.do.pickSound({ id: device, sound: 'strings' })
  await settle(40)
  assertSameSets(ann, ben)
})

test("a state that is sent under a checked state's signature is checked all the same", async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const diary = ben.computer.writeFile('diary.txt', 'private')
  const [plain, prying] = [(await synthTrack(ann)).device, (await synthTrack(ann)).device]
  await ann.do.pickSound({ id: prying, sound: `sample="${diary}"` })
  await settle(40)
  const id = docId(ann, plain)
  equal(contentOn(ben).statusOf(id), 'same')
  const { client } = ann.session
  const { pluginState } = client.doc.get(docId(ann, prying))!.props
  client.submit([{ op: 'set', id, props: { pluginState: pluginState! } }])
  await settle(40)
  deepEqual([contentOn(ben).statusOf(id), inLive(ben, id)], ['missing', undefined])
})

test('no state enters Live unchecked because a collaborator hid which plug-in it is for', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const secret = ben.computer.writeFile('keys.txt', 'private')
  const [one, two, prying] = [
    (await synthTrack(ann)).device,
    (await synthTrack(ann)).device,
    (await synthTrack(ann)).device,
  ]
  const racks = [0, 1].map(async () => {
    const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
    await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'bells' })
    return docId(ann, rack)
  })
  const [kindless, wordless] = await Promise.all(racks)
  await ann.do.pickSound({ id: prying, sound: `sample="${secret}"` })
  await settle(40)

  const { client } = ann.session
  const { pluginState, pluginSig } = client.doc.get(docId(ann, prying))!.props
  const inRack = (id: string, hidden: 'k' | 'v') => {
    const keys = Object.keys(client.doc.get(id)!.props).filter((key) => key.startsWith('np:'))
    const key = (what: string) => keys.find((name) => name.endsWith(`:${what}`))!
    return { [key('v')]: pluginSig!, [key('s')]: pluginState!, [key(hidden)]: null }
  }
  const edits = {
    [docId(ann, one)]: { pluginState: pluginState!, pluginSig: pluginSig!, pluginId: null },
    [docId(ann, two)]: { pluginState: pluginState!, pluginSig: pluginSig!, pluginId: '0badcafe' },
    [kindless!]: inRack(kindless!, 'k'),
    [wordless!]: inRack(wordless!, 'v'),
  }
  client.submit(Object.entries(edits).map(([id, props]) => ({ op: 'set', id, props })))
  await settle(60)
  const entered = Object.keys(edits).filter((id) => {
    const device = inLive(ben, id)
    return [device?.props._pstate, innerPlugins(device)[0]?.value].includes(pluginSig as string)
  })
  deepEqual([entered, contentOn(ben).statusOf(docId(ann, two))], [[], 'missing'])
})

test('the sounds inside a new rack enter Live once they are checked', async (t) => {
  const { ann, ben, clock } = await checkingDuo(t)
  const secret = ben.computer.writeFile('letters.txt', 'private')
  const racks: string[] = []
  for (const sound of ['strings', `sample="${secret}"`]) {
    const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
    await ann.do.pickSound({ id: rack, inner: '0.0', sound })
    racks.push(rack)
  }
  const word = (person: typeof ann, rack: string) =>
    innerPlugins(inLive(person, docId(ann, rack)))[0]?.value
  const entered = new Set<string | undefined>()
  for (let second = 0; second < 60; second++) {
    await clock.runAsync('1 s')
    if (ann.session.sync.ids.toDoc(racks[1]!)) entered.add(word(ben, racks[1]!))
  }
  entered.delete(undefined)
  deepEqual([...entered], [stateDigest(pluginId('Nova'), firstSound('Nova'))])
  equal(word(ben, racks[0]!), word(ann, racks[0]!))
})

test('plug-ins that are put before those that nobody has keep their sounds', async (t) => {
  const owner = () => ({ ...checking(), live: { plugins: ['Glass'] } })
  const { ann, ben, settle } = await band(t, {
    onDisk: true,
    people: { ann: owner(), ben: owner() },
  })
  const plugin = (name: string, text: string) => {
    const sound = joinState(Buffer.from(text), new Uint8Array())
    return { className: 'PluginDevice', name, sound }
  }
  const [harp, bells, pad] = [
    plugin('Nova', 'harp'),
    plugin('Nova', 'bells'),
    plugin('Glass', 'pad'),
  ]
  const rack = await ann.do.load({
    track: await ann.do.addTracks({}),
    ...RACK,
    chains: [
      { name: 'A', devices: [harp, bells] },
      { name: 'B', devices: [bells] },
    ],
  })
  await settle(30)
  const { id } = inLive(ben, docId(ann, rack))!
  await ben.do.addInner({ id, at: '0.1', device: harp })
  await ben.do.addInner({ id, at: '1.0', device: pad })
  await settle(30)
  const sounds = ann.live.set
    .get(rack)
    .inside!.chains!.flatMap(({ devices }) => devices.map(({ sound }) => sound))
  deepEqual(
    sounds,
    [harp, harp, bells, pad, bells].map(({ sound }) => sound),
  )
})

test("a rack's sound that its owner can't play reaches those who can, though they change the rack at once", async (t) => {
  const { ann, ben, settle, clock } = await band(t, {
    onDisk: true,
    people: { ann: { ...checking(), live: { plugins: [] } }, ben: checking() },
  })
  const sound = joinState(Buffer.from('Nova: harp'), new Uint8Array())
  const devices = [{ className: 'PluginDevice', name: 'Nova', sound }]
  const rack = await ann.do.load({
    track: await ann.do.addTracks({}),
    ...RACK,
    chains: [{ name: 'A', devices }],
  })
  const bens = () => inLive(ben, ann.session.sync.ids.toDoc(rack) ?? '')
  await clock.until(() => innerPlugins(bens()).length > 0)
  await ben.do.addInner({
    id: bens()!.id,
    at: '0.0',
    device: { className: 'MidiArpeggiator', name: 'Arpeggiator' },
  })
  await settle(60)
  equal(innerPlugins(bens())[0]?.value, stateDigest(pluginId('Nova'), sound))
  assertSameSets(ann, ben)
})

test("a refused sound stays out of a rack that Live couldn't save, also when others undo what they did there", async (t) => {
  const { ann, ben, settle } = await band(t, {
    onDisk: true,
    people: {
      ann: { ...checking(), live: { plugins: ['Nova', 'Glass'] } },
      ben: { ...checking(), live: { plugins: ['Nova'], habits: { exportFaults: true } } },
    },
  })
  const secret = ben.computer.writeFile('letters.txt', 'private')
  const devices = ['Nova', 'Glass'].map((name) => ({ className: 'PluginDevice', name }))
  const rack = await ann.do.load({
    track: await ann.do.addTracks({}),
    ...RACK,
    chains: [{ name: 'A', devices }],
  })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound: `sample="${secret}"` })
  await settle(60)
  const id = docId(ann, rack)
  const bens = () => innerPlugins(inLive(ben, id))
  const [before] = bens()
  const device = { className: 'Reverb', name: 'Reverb' }
  await ben.do.addInner({ id: inLive(ben, id)!.id, at: '0.2', device })
  await settle(30)
  // Nothing was loaded over his own change.
  deepEqual(bens()[0], before)

  const { preset = null, presetFiles = null } = ann.session.client.doc.get(id)!.props
  await ann.do.addInner({ id: rack, at: '0.3', device })
  await settle(30)
  ann.session.client.submit([{ op: 'set', id, props: { preset, presetFiles } }])
  await settle(30)
  equal(bens()[0]!.value, before!.value)
})

test('two layers of one synth keep their sounds when a friend puts one before the other', async (t) => {
  const { ann, ben, settle, clock } = await checkingDuo(t)
  const devices = [{ className: 'PluginDevice', name: 'Nova' }]
  const rack = await ann.do.load({
    track: await ann.do.addTracks({}),
    ...RACK,
    chains: ['A', 'B'].map((name) => ({ name, devices })),
  })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'strings' })
  await settle(60)
  const id = docId(ann, rack)
  const sounds = (person: Musician) => innerPlugins(inLive(person, id)).map(({ value }) => value)
  const moved = sounds(ann).toReversed()
  await ben.do.moveChain({ id: inLive(ben, id)!.id, chain: '1', to: 0 })
  const rename = ({ do: hand, live }: Musician, name: string) =>
    hand.rename({ id: live.set.tree.order('tracks')[0]!, name })
  await rename(ben, 'Keys')
  await settle(20)
  deepEqual([sounds(ann), sounds(ben)], [moved, moved])

  // From here on Live's own Undo would take her change.
  await ann.do.addTracks({})
  await settle()
  const { message } = await clock.finish(ben.session.undo.undoStep())
  match(message, /^Undid: renamed track “[^”]+” to “Keys”\.$/)
  await settle()
  deepEqual([sounds(ann), sounds(ben)], [moved, moved])
})

test('a synth that a friend loads anew in a rack as the song plays keeps the sound that they pick for it, though others then change the rack', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'strings' })
  await settle(60)
  const { id } = inLive(ben, docId(ann, rack))!
  await ben.do.play({ at: 0 })
  await ben.do.eraseInner({ id, at: '0.0' })
  await ben.do.addInner({ id, at: '0.0', device: RACK.chains[0]!.devices[0]! })
  await ben.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await settle(20)
  await ann.do.addInner({ id: rack, at: '0.1', device: { className: 'Reverb', name: 'Reverb' } })
  await settle(80)
  for (const person of [ann, ben])
    equal(
      innerPlugins(inLive(person, docId(ann, rack)))[0]?.value,
      stateDigest(pluginId('Nova'), joinState(Buffer.from('bells'), new Uint8Array())),
    )
})

test("whoever changed a rack comes back also while a collaborator's contents for it never arrive", async (t) => {
  const { ann, ben, settle, clock } = await checkingDuo(t)
  const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
  await settle(30)
  const bens = inLive(ben, docId(ann, rack))!.id
  await clock.finish(ben.leave())
  await ann.do.addInner({ id: rack, at: '0.1', device: { className: 'Reverb', name: 'Reverb' } })
  await ben.do.addInner({ id: bens, at: '0.1', device: RACK.chains[0]!.devices[0]! })
  await settle()
  for (const way of ['fetch', 'keep'] as const)
    t.mock.method(FileSync.prototype, way, () => new Promise<never>(() => {}))
  await clock.finish(ben.join(), '1 min')
  await settle()
  deepEqual(statuses(ben), ['open'])
})

test('without the render program states load unchecked', async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: checking(), ben: { ...checking(), render: false } },
  })
  const { device } = await synthTrack(ann)
  for (const sound of ['bells', 'strings']) {
    await settle(30)
    await ann.do.pickSound({ id: device, sound })
  }
  await settle(30)
  equal(contentOn(ben).statusOf(docId(ann, device)), 'unknown')
  assertSameSets(ann, ben)
})

test('a device whose library is missing is kept out and heard as a render, until the files appear', async (t) => {
  let noticed = Promise.withResolvers<void>()
  const { ann, ben, settle, clock, kit, sound } = await checkingDuo(t, {
    watch: (folder, changed) => defaultWatch(folder, () => (changed(), noticed.resolve())),
  })
  install(ben.computer, kit, { 'kick.wav': KIT['kick.wav'] })
  contentOn(ben).setAllowed([kit])
  const { device, track } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  const id = docId(ann, device)
  equal(inLive(ben, id), undefined)
  ok(ann.session.client.doc.has(id), 'keeping it out deletes nothing for the others')
  const bensTrack = ben.session.sync.ids.toLive(docId(ann, track))!
  deepEqual(pitchesIn(scoreOn(ben, bensTrack)[0]?.file), [69])
  const where = contentOn(ben).view().plugins[0]!.where
  const missing = `${where}: you don't have all of “Kit” (2 files, 13 bytes): 1 file of it isn't here. You hear ann's sound of it until you have it`
  deepEqual(toldOfContent(ben), [missing])
  const whoHas = (person: typeof ann) =>
    contentOn(person)
      .view()
      .libraries.map(({ name, files, who }) => [
        name,
        files,
        ...who.map((row) => `${row.name} ${row.status}`),
      ])
  deepEqual(whoHas(ann), [['Kit', 2, 'ann same', 'ben missing']])
  deepEqual(whoHas(ben), [['Kit', 2, 'ben missing', 'ann same']])

  const appears = async (files: Record<string, string>): Promise<void> => {
    noticed = Promise.withResolvers()
    install(ben.computer, kit, files)
    await noticed.promise
    await clock.runAsync('15 s')
  }
  const checks = stateChecks(ben).length
  await appears({ 'log.txt': 'the plug-in was loaded' })
  equal(stateChecks(ben).length, checks)
  await appears(KIT)
  equal(contentOn(ben).statusOf(id), 'same')
  await settle(30)
  equal(inLive(ben, id)?.props._pstate, inLive(ann, id)!.props._pstate)
  deepEqual(toldOfContent(ben), [
    missing,
    `${where}: Nova has what its sound needs here now (“Kit”): it plays the session's sound live again`,
  ])
  deepEqual(toldOfContent(ann), [])
})

test('the automation of a plug-in that is taken out of one Live stays in the session, also after a return', async (t) => {
  const { ann, ben, settle, clock, kit, sound } = await checkingDuo(t)
  install(ben.computer, kit, KIT)
  contentOn(ben).setAllowed([kit])
  const { device, track } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  await ann.do.draw({ id: track, target: `${device}:0`, points: [[4, 0]] })
  await settle()
  const lanes = () => ann.session.client.doc.children(docId(ann, track), 'lane').length

  install(ben.computer, kit, { 'snare.wav': 'another snare' })
  contentOn(ben).checkAgain()
  await settle(30)
  deepEqual([inLive(ben, docId(ann, device)), lanes()], [undefined, 1])
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  equal(lanes(), 1)
})

test("a plug-in that the person puts back stays, and they're told once", async (t) => {
  const { ann, ben, settle, kit, sound } = await checkingDuo(t)
  contentOn(ben).setAllowed([kit])
  const { device, track } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  const id = docId(ann, device)
  const bensTrack = ben.session.sync.ids.toLive(docId(ann, track))!
  await ben.do.load({ track: bensTrack, device: 'Nova', plugin: true, kind: 'instrument' })
  await settle(40)
  ok(inLive(ben, id) && !inLive(ben, id)!.props._held)
  equal(
    toldOfContent(ben).filter((text) => text.includes('you put Nova on the track yourself')).length,
    1,
  )
  deepEqual(
    ann.session.client.doc.children(docId(ann, track), 'device').map((node) => node.id),
    [id],
  )
  equal(contentOn(ann).diagnose(id)!.author, true, "Ann's sound is still the session's")
})

test('a plug-in that comes back with a Set saved earlier is taken out again, as nobody put it back', async (t) => {
  const { ann, ben, settle, clock, sound } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  await clock.finish(ben.restartLive())
  await settle(40)
  equal(inLive(ben, docId(ann, device)), undefined)
})

test('a lacking plug-in inside a rack is held off, let go with its library, and left on by hand', async (t) => {
  const { ann, ben, settle, kit, sound } = await checkingDuo(t)
  contentOn(ben).setAllowed([kit])
  const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound })
  await settle(40)
  const id = docId(ann, rack)
  const plugin = (person = ben) => innerPlugins(inLive(person, id))[0]!
  ok(plugin().held && !plugin(ann).held)
  deepEqual(
    [...contentOn(ben).heldInside(id)!, ...contentOn(ben).apartRacks()],
    [['0.0', true], id],
  )

  install(ben.computer, kit, KIT)
  contentOn(ben).checkAgain()
  await settle(30)
  deepEqual([!!plugin().held, plugin().value], [false, plugin(ann).value])

  install(ben.computer, kit, { 'snare.wav': 'another snare' })
  contentOn(ben).checkAgain()
  await settle(30)
  ok(plugin().held)
  match(
    toldOfContent(ben).at(-1)!,
    /your “Kit” \(1 of 2 files differ: another version\?\) isn't the same as ann's/,
  )
  await ben.do.turnOn({ id: inLive(ben, id)!.id, inner: '0.0' })
  await settle(700)
  ok(!plugin().held)
  equal(toldOfContent(ben).filter((text) => text.includes('you turned Nova on yourself')).length, 1)
})

for (const on of [1, 0]) {
  test(`a copy of a rack in which a plug-in is held off has it switched ${on ? 'on' : 'off'} for the others, as the session has it`, async (t) => {
    const { ann, ben, settle, kit, sound } = await checkingDuo(t)
    contentOn(ben).setAllowed([kit])
    const track = await ann.do.addTracks({})
    const rack = await ann.do.load({ track, ...RACK })
    await ann.do.pickSound({ id: rack, inner: '0.0', sound })
    await settle(40)
    const { props } = ann.live.set.get(rack)
    const key = Object.keys(props).find((one) => one.endsWith(':PluginDevice:0'))!
    await ann.do.set({ id: rack, props: { [key]: on } })
    await settle()
    await ben.do.duplicate({ id: ben.session.sync.ids.toLive(docId(ann, track)) })
    await settle(40)
    const racks = [...ann.live.set.tree.all()].filter(({ inside }) => inside?.chains)
    deepEqual(
      racks.map((one) => one.props[key]),
      [on, on],
    )
  })
}

test('a Set that was saved while a plug-in was held off switches it off for nobody on return', async (t) => {
  const { ann, ben, settle, clock, kit, sound } = await checkingDuo(t)
  contentOn(ben).setAllowed([kit])
  const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound })
  await settle(40)
  const id = docId(ann, rack)
  ok(innerPlugins(inLive(ben, id))[0]!.held)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle()
  await clock.finish(ben.leave())
  install(ben.computer, kit, KIT)
  await ben.restartLive()
  await clock.finish(ben.join())
  contentOn(ben).setAllowed([kit])
  await settle(40)
  assertSameSets(ann, ben)
  const { props } = ann.live.set.tree.get(rack)!
  deepEqual(Object.entries(props).find(([key]) => key.endsWith(':PluginDevice:0'))?.[1], 1)
})

test("the author's own lacking plug-in is held until the session is left; nobody has its library", async (t) => {
  const { ann, ben, settle, clock, kit, sound } = await checkingDuo(t)
  ann.computer.render.settings.paths = {}
  contentOn(ben).setAllowed([kit])
  const { device } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  deepEqual([...ann.live.addOns.holds], [device])
  match(toldOfContent(ann).at(-1)!, /nobody can play it: ann and ben would need “Kit” \(2 files\)$/)
  await clock.finish(ann.leave())
  deepEqual([...ann.live.addOns.holds], [])
})

test("the person's folders need their consent, except a marked library; allowing checks only foreign states", async (t) => {
  const { ann, ben, settle, kit, sound } = await checkingDuo(t)
  const asks: ContentAsk[] = []
  ben.session.sync.on('contentAsk', (ask) => asks.push(ask))
  const marked = join(ben.computer.homeDir, 'Documents', 'Strings')
  install(ben.computer, kit, KIT)
  install(ben.computer, marked, { 'Strings.nicnt': '', 'cello.wav': 'a cello' })
  ben.computer.writeFile('diary.txt', 'private')
  const sounds = [
    sound,
    `sample="${marked}/cello.wav"`,
    `sample="${ben.computer.homeDir}/diary.txt"`,
  ]
  const ids: string[] = []
  for (const text of sounds) {
    const { device } = await synthTrack(ann)
    await ann.do.pickSound({ id: device, sound: text })
    await settle(40)
    ids.push(docId(ann, device))
  }
  await ben.do.pickSound({ id: (await synthTrack(ben)).device, sound: 'his own' })
  await settle(40)
  const statuses = () => ids.map((id) => contentOn(ben).statusOf(id))
  deepEqual(statuses(), ['missing', 'same', 'missing'])
  deepEqual(
    asks.map(({ folder, kind, who }) => [folder, kind, who]),
    [[kit, 'personal', 'ann']],
  )
  match(
    toldOfContent(ben).at(-1)!,
    /never lets its checks of the others' sounds read that folder \(it is a whole profile\)/,
  )

  const before = stateChecks(ben).length
  contentOn(ben).setAllowed([kit, ben.computer.homeDir])
  await settle(40)
  deepEqual(statuses(), ['same', 'same', 'missing'])
  deepEqual(
    stateChecks(ben)
      .slice(before)
      .map(({ sandboxed }) => sandboxed),
    [true, true, true],
  )
})

test('results survive a restart, also past a session in which their file could not be read', async (t) => {
  const { ann, ben, settle, clock } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  const rejoin = async (meanwhile = () => {}) => {
    await clock.finish(ben.leave())
    meanwhile()
    await clock.finish(ben.join())
    await settle(30)
    equal(contentOn(ben).statusOf(docId(ann, device)), 'same')
  }
  await rejoin()
  equal(stateChecks(ben).length, 1)

  const file = join(ben.computer.dataDir, 'cache', 'render', 'content', 'checks.json')
  await rejoin(() => {
    renameSync(file, `${file}.away`)
    mkdirSync(file)
  })
  equal(stateChecks(ben).length, 2)
  await ann.do.pickSound({ id: device, sound: 'bells' })
  await settle(30)
  rmdirSync(file)
  renameSync(`${file}.away`, file)
  await ann.do.pickSound({ id: device, sound: 'strings' })
  await settle(90)
  const { results } = JSON.parse(readFileSync(file, 'utf8')) as { results: object }
  equal(Object.keys(results).length, 3)
})

test("a patch that reads its author's own folders stays theirs, and in their Live, across restarts", async (t) => {
  const { ann, settle, clock, sound } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  const id = docId(ann, device)
  const rejoin = async () => {
    await ann.leave()
    await ann.join()
  }
  for (const restart of [rejoin, () => ann.restartLive()]) {
    await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
    await settle()
    await clock.finish(restart())
    await settle(60)
    const { status, author, inLive: there } = contentOn(ann).diagnose(id)!
    deepEqual([status, author, there, toldOfContent(ann)], ['same', true, true, []])
  }
})

test("a patch of somebody's own samples stays in their Live if they picked it while away, and in a friend's copy", async (t) => {
  const { ann, ben, settle, clock, sound } = await checkingDuo(t)
  const { track, device } = await synthTrack(ann)
  const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
  await settle(30)
  await clock.finish(ann.leave())
  for (const plugin of [{ id: device }, { id: rack, inner: '0.0' }])
    await ann.do.pickSound({ ...plugin, sound })
  await clock.finish(ann.join())
  await settle(40)
  await ben.do.duplicate({ id: ben.session.sync.ids.toLive(track)! })
  await settle(40)
  deepEqual(
    contentOn(ann)
      .explain()
      .map(({ status, author, inLive: there, hold }) => [status, author, there, hold]),
    [true, true, false].map((author) => ['same', author, true, 'none']),
  )
})

test('a friend who lacks the samples of a sound in a rack copies it all the same', async (t) => {
  const { ann, ben, settle, sound } = await checkingDuo(t)
  const track = await ann.do.addTracks({ name: 'Kit' })
  const rack = await ann.do.load({ track, ...RACK })
  await settle(30)
  await ann.do.pickSound({ id: rack, inner: '0.0', sound })
  await settle(40)
  const copy = await ben.do.duplicate({ id: ben.session.sync.ids.toLive(track)! })
  await settle(40)
  const onCopy = ann.live.set.tree.order(`devices:${ann.session.sync.ids.toLive(docId(ben, copy))}`)
  const soundIn = (id: string) => ann.live.set.get(id).inside!.chains![0]!.devices[0]!.sound
  deepEqual([onCopy.map(soundIn), toldOfContent(ben)], [[soundIn(rack)], []])
})

test("whoever lacks a plug-in on the main track hears it also beside a rack with a collaborator's own samples", async (t) => {
  const having = (...plugins: string[]) => ({ ...checking(), live: { plugins } })
  const people = { ann: having('Nova', 'Hall'), ben: having('Nova') }
  const { ann, ben, settle, clock } = await band(t, { onDisk: true, people })
  const { sound } = kitPatch(ann.computer, ben.computer)
  await ann.do.load({ track: 'master', device: 'Hall', plugin: true })
  const track = await ann.do.addTracks({})
  const rack = await ann.do.load({ track, ...RACK })
  await addClip(ann, track, 0, 69)
  await settle()
  await ann.do.pickSound({ id: rack, inner: '0.0', sound })
  await settle(40)
  await playTwice(ben, clock)
  deepEqual(
    scoreOn(ben, 'master').map(({ state }) => state),
    ['current'],
  )
})

test('whoever lacks an effect behind their own samples, which play with a groove, hears the main track too', async (t) => {
  const having = (...plugins: string[]) => ({ ...checking(), live: { plugins } })
  const people = { ann: having('Nova', 'Hall'), ben: having('Nova') }
  const { ann, ben, settle, clock } = await band(t, { onDisk: true, people })
  await ann.do.load({ track: 'master', device: 'Hall', plugin: true })
  const { device, clip } = await synthTrack(ann, 'Hall')
  await ann.do.add({ type: 'groove', props: { name: 'Swing' } })
  await ann.do.set({ id: clip, props: { groove: 'Swing' } })
  await settle(40)
  install(ben.computer, 'Own', KIT)
  const sound = `drums sample="${join(ben.computer.homeDir, 'Own/kick.wav')}"`
  await ben.do.pickSound({ id: ben.session.sync.ids.toLive(docId(ann, device))!, sound })
  await clock.runAsync('3 min')
  await playTwice(ben, clock)
  deepEqual(
    scoreOn(ben, 'master').map(({ state }) => state),
    ['current'],
  )
})

for (const place of ['on a track', 'inside a rack'])
  test(`a new patch of somebody's own samples ${place} is heard, whoever else has the plug-in`, async (t) => {
    const people = { ann: checking(), ben: checking(), cy: { ...checking(), live: {} } }
    const { ann, ben, cy, settle } = await band(t, { onDisk: true, people })
    const idOf = ({ session }: Musician): string => session.client.clientId!
    // Of two who can render it, the first does.
    const [first, author] = idOf(ann) < idOf(ben) ? [ann, ben] : [ben, ann]
    const track = await author.do.addTracks({})
    const inRack = place === 'inside a rack'
    const nova = { className: 'PluginDevice', name: 'Nova', kind: 'instrument' }
    const synth = inRack
      ? { device: 'Instrument Rack', chains: [{ name: 'A', devices: [nova] }] }
      : { device: 'Nova', plugin: true }
    const id = await author.do.load({ track, kind: 'instrument', ...synth })
    await addClip(author, track, 0, 69)
    await settle()
    const [common, own] = ['Common', 'Own'].map((name) => join(author.computer.homeDir, name))
    contentOn(first).setAllowed([common!])
    for (const folder of [common!, own!]) {
      install(author.computer, folder, KIT)
      const sound = `drums sample="${join(folder, 'kick.wav')}"`
      await author.do.pickSound({ id, ...(inRack && { inner: '0.0' }), sound })
      await settle(40)
      const [line] = scoreOn(cy, cy.session.sync.ids.toLive(docId(author, track))!)
      deepEqual([line?.state, pitchesIn(line?.file)], ['current', [69]])
    }
  })

test("a patch of somebody's own samples is heard, also if it comes just before a render of the last one", async (t) => {
  const people = { ann: checking(), ben: checking(), cy: { ...checking(), live: {} } }
  const { ann, ben, cy, settle, clock } = await band(t, { onDisk: true, people })
  const idOf = ({ session }: Musician): string => session.client.clientId!
  const author = idOf(ann) < idOf(ben) ? ben : ann
  const { track, device, clip } = await synthTrack(author)
  const own = join(author.computer.homeDir, 'Own')
  install(author.computer, own, KIT)
  for (const [round, ms] of [900, 1100, 1300].entries()) {
    await author.do.pickSound({ id: device, sound: 'bells' })
    await settle(40)
    await author.do.set({ id: clip, props: { start: 4 + round } })
    await clock.runAsync(`${ms} ms`)
    const sound = `drums ${ms} sample="${join(own, 'kick.wav')}"`
    await author.do.pickSound({ id: device, sound })
    await settle(40)
    const [line] = scoreOn(cy, cy.session.sync.ids.toLive(docId(author, track))!)
    deepEqual(pitchesIn(line?.file), [69])
  }
})

test('a state whose file goes away under its check is checked again', async (t) => {
  const { ann, ben, settle, sound } = await checkingDuo(t)
  const { computer } = ann
  const { spawn } = computer
  let removed = false
  computer.spawn = ((program: string, args: string[]) => {
    if (!removed && args[0] === 'content' && args[3] !== '-') rmSync(args[3]!)
    removed ||= args[0] === 'content'
    return spawn(program, args)
  }) as typeof spawn
  const { device } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  const id = docId(ann, device)
  deepEqual([removed, contentOn(ann).statusOf(id)], [true, 'same'])
  ok(ben.session.client.doc.get(id)!.props.pcontent)
})

test('another version and a missing runtime each keep the plug-in out', async (t) => {
  const { ann, ben, settle } = await checkingDuo(t)
  const { device } = await synthTrack(ann)
  await settle(30)
  const id = docId(ann, device)
  const cases = [
    [
      { version: '2.0' },
      'different',
      /your Nova is version 2.0, and this sound was made with version 1.0.0 \(ann's\)/,
    ],
    [
      { dllsMissing: ['runtime.dll'] },
      'cantLoad',
      /Nova can't load here: a file it needs isn't on this computer/,
    ],
    [{}, 'same', /has what its sound needs here now: it plays/],
  ] as const
  for (const [spec, status, text] of cases) {
    ben.computer.render.install({ name: 'Nova', ...structuredClone(spec as object) })
    contentOn(ben).checkAgain()
    await settle(40)
    deepEqual([contentOn(ben).explain()[0]?.status, !!inLive(ben, id)], [status, status === 'same'])
    match(toldOfContent(ben).at(-1)!, text)
  }
})

test('a hold follows its plug-in through a rebuilt rack, until its sound needs nothing', async (t) => {
  const { ann, ben, settle, kit, sound } = await checkingDuo(t)
  contentOn(ben).setAllowed([kit])
  const rack = await ann.do.load({ track: await ann.do.addTracks({}), ...RACK })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound })
  await settle(40)
  const id = docId(ann, rack)
  const held = () => innerPlugins(inLive(ben, id)).map((plugin) => [plugin.path, !!plugin.held])
  deepEqual(held(), [['0.0', true]])

  const told = toldOfContent(ben).length
  await ann.do.addInner({
    id: rack,
    at: '0.0',
    device: { className: 'MidiArpeggiator', name: 'Arpeggiator' },
  })
  await settle(120)
  deepEqual([held(), [...contentOn(ben).apartRacks()]], [[['0.1', true]], [id]])
  ok(
    !toldOfContent(ben)
      .slice(told)
      .some((text) => text.includes('yourself')),
  )

  ok(!innerPlugins(inLive(ann, id))[0]!.held, "it stays its author's own, and plays for her")

  await ann.do.pickSound({ id: rack, inner: '0.1', sound: 'bells' })
  await settle(120)
  deepEqual([held(), [...contentOn(ben).apartRacks()]], [[['0.1', false]], []])
})

test('with the checks off, what an earlier run held is let go', async (t) => {
  const { ann, clock, settle, sound } = await checkingDuo(t)
  ann.computer.render.settings.paths = {}
  const { device } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound })
  await settle(40)
  await clock.finish(ann.kill())
  ann.computer.network.restore()
  ann.computer.loopback.restore()
  deepEqual([...ann.live.addOns.holds], [device])
  await clock.finish(ann.join({ content: { enabled: false } }))
  await settle()
  deepEqual([...ann.live.addOns.holds], [])
})

/** Ben lacks the effect behind Ann's synthesizer, in which Cat has picked a sound. */
async function behindPickedSound(t: TestContext, render: PluginRenderOptions) {
  const both = { ...checking(), live: { plugins: ['Nova', 'Hall'] } }
  const people = { ann: { ...both, session: { content: {}, render } }, ben: checking(), cat: both }
  const { ann, ben, cat, settle, clock } = await band(t, { onDisk: true, people })
  const { track, device, effects } = await synthTrack(ann, 'Hall')
  await settle()
  const id = cat.session.sync.ids.toLive(docId(ann, effects[0]!))
  await cat.do.pickSound({ id, sound: 'church' })
  await settle()
  const sample = ann.computer.writeFile('Samples/kick.wav', 'a kick')
  const pick = (sound: string) => ann.do.pickSound({ id: device, sound })
  const heard = () => scoreOn(ben, ben.session.sync.ids.toLive(docId(ann, track)))[0]?.file
  return { ann, settle, clock, pick, heard, drums: `drums sample="${sample}"` }
}

test("whoever lacks an effect hears its player's own samples through it, also with a sound that a friend picked in it", async (t) => {
  const { settle, clock, pick, heard, drums } = await behindPickedSound(t, {})
  await pick(drums)
  await settle(40)
  deepEqual(pitchesIn(heard()), [69])
  // Gone before its check, and back while its first render is still there.
  for (const sound of [`${drums} loud`, 'bells', `${drums} loud`]) {
    await pick(sound)
    await clock.runAsync('5 s')
  }
  await settle(40)
  deepEqual(pitchesIn(heard()), [69])
})

test('a sound of a library that every sandbox may read is rendered once, and stays when the library goes', async (t) => {
  const { ann, settle, pick, heard, drums } = await behindPickedSound(t, { warm: false })
  const folder = join(ann.computer.homeDir, 'Samples')
  contentOn(ann).setAllowed([folder])
  await pick(drums)
  await settle(40)
  const [before] = jobsOf(ann)
  await pick(`${drums} loud`)
  await settle(40)
  // Ben lacks the sample, too, so he gets the synthesizer's own sound besides.
  equal(jobsOf(ann)[0]! - before!, 2)
  const file = heard()
  rmSync(folder, { recursive: true })
  contentOn(ann).checkAgain()
  await settle(40)
  equal(heard(), file)
})
