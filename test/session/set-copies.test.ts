// Resyncing from a collaborator's Set, and joining from a copy of it.
import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { copyFileSync, readFileSync, readdirSync } from 'node:fs'
import { dirname, join, normalize } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { readAls } from '../../app/engine/live/index.ts'
import type { JoinCopyEvent, JoinCopyOptions } from '../../app/engine/session/index.ts'
import { resyncLine, scanFileRefs } from '../../app/engine/sets/index.ts'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { commands, duo } from './contents.testing.ts'

const POINTS: [number, number][] = [
  [0, 0.25],
  [8, 0.75],
]
const CLIP = { view: 'arrangement', start: 0, length: 4 }

const resync = async ({ computer, session }: Musician, from = ''): Promise<string> =>
  resyncLine(await computer.clock.finish(session.sync.resync.request(from)))

const tracksOf = ({ live }: Musician): string[] => [...live.set.tree.order('tracks')]

async function saveInProject(who: Musician): Promise<string> {
  const project = dirname(who.computer.writeFile('Song Project/Ableton Project Info', ''))
  await who.do.save({ path: join(project, 'Song.als') })
  return project
}

async function addSample(who: Musician): Promise<string> {
  const track = await who.do.addTracks({ kind: 'audio', name: 'Drums' })
  await who.do.addClips({ track, props: CLIP, path: who.computer.writeFile('kick.wav', 'kick') })
  return track
}

function samplesPlayed(who: Musician): string[] {
  const paths = tracksOf(who)
    .flatMap((track) => who.live.set.tree.children(track, 'clip'))
    .map(({ props }) => props._path)
  return paths.filter((path) => typeof path === 'string').map(normalize)
}

test('a resync loads only the track that differs, with its sample, and the session goes on', async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live: { demo: true } }, ben: { live: { habits: { drift: true } } } },
  })
  const project = await saveInProject(ben)
  // The devices that Ben's Live made for the session all drifted.
  match(await resync(ben), /4 tracks replaced \(4 Undo steps\); your Set is now the same as theirs/)
  const track = await addSample(ann)
  const reverb = await ann.do.load({ track, device: 'Reverb' })
  await ann.do.draw({ id: track, target: `${reverb}:1`, points: POINTS })
  await settle()
  const devices = () => tracksOf(ben).flatMap((id) => ben.live.set.tree.order(`devices:${id}`))
  const before = devices()
  const seq = ann.session.client.seq

  equal(
    await resync(ben),
    'Resynced from ann: 1 track replaced (one Undo takes it back); your Set is now the same as theirs.',
  )
  await settle()
  equal(devices().filter((id) => !before.includes(id)).length, 1)
  ok(samplesPlayed(ben).some((path) => path.startsWith(project)))
  equal(ann.session.client.seq, seq, 'what Live loaded was not shared as an edit')
  deepEqual(readdirSync(join(ben.computer.dataDir, 'cache', 'resync')), [])
  equal(ben.session.client.peers.filter(({ focus }) => focus?.resync).length, 0)

  await ben.do.rename({ id: tracksOf(ben).at(-1)!, name: 'Beat' })
  await settle()
  equal(ann.live.set.get(track).props.name, 'Beat')
  assertSameSets(ann, ben)
})

test('a track that is set right has what its plug-ins hold from the session, not from the copy', async (t) => {
  const who = { render: true, live: { plugins: ['Glass'] }, session: { content: {} } }
  const { ann, ben, settle } = await band(t, { onDisk: true, people: { ann: who, ben: who } })
  const track = await ann.do.addTracks({ name: 'Bells' })
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass' }] }]
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  const reverb = await ann.do.load({ track, device: 'Reverb' })
  const unshared = await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.pickSound({ id, sound: 'bells' })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'bowls' })
  await ann.do.pickSound({ id: unshared, sound: 'choir' })
  await settle(30)
  const nothing = { pluginState: null, pluginSig: null }
  ann.session.client.submit([{ op: 'set', id: unshared, props: nothing }])
  await settle()
  await ben.do.drift({ id: ben.session.sync.ids.toLive(reverb), value: 5 })

  const { bridge } = ben.session
  const load = bridge.resyncTracks.bind(bridge)
  let loaded = ''
  bridge.resyncTracks = (path, steps) => {
    loaded ||= readAls(readFileSync(path))
    return load(path, steps)
  }
  match(await resync(ben), /your Set is now the same as theirs/)
  ok(loaded.includes('"Bells"'))
  for (const sound of ['bells', 'bowls', 'choir'])
    ok(!loaded.includes(Buffer.from(sound).toString('hex').toUpperCase()))
  await settle(60)
  const soundOf = ({ live }: Musician, device: string): string =>
    Buffer.from(live.set.get(device).inside!.sound!).toString()
  match(soundOf(ben, ben.session.sync.ids.toLive(id)), /bells/)
  deepEqual(
    [soundOf(ann, id), soundOf(ann, unshared)].map((one) => one.slice(-5)),
    ['bells', 'choir'],
  )
  const innerOf = ({ live }: Musician, device: string) =>
    Buffer.from(live.set.get(device).inside!.chains![0]!.devices[0]!.sound!).toString().slice(-5)
  deepEqual(
    [innerOf(ann, rack), innerOf(ben, ben.session.sync.ids.toLive(rack))],
    ['bowls', 'bowls'],
  )
})

test('a return that this Live lacks goes in alone, and then the tracks that still differ', async (t) => {
  const { ann, ben, settle } = await band(t)
  // Ben's Live falls behind the session.
  const release = ben.session.sync.hold()
  await ann.do.add({ type: 'return' })
  await addSample(ann)
  await settle()
  const rounds: string[] = []
  const { bridge } = ben.session
  const load = bridge.resyncTracks.bind(bridge)
  bridge.resyncTracks = (path, steps) => {
    rounds.push((steps as { ret?: true }[]).map(({ ret }) => (ret ? 'return' : 'track')).join())
    return load(path, steps)
  }
  const line = await resync(ben)
  deepEqual(rounds, ['return', 'track'])
  equal(
    line,
    'Resynced from ann: 2 tracks added (2 Undo steps); your Set is now the same as theirs.',
  )
  release()
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    samplesPlayed(ben).map((path) => readFileSync(path, 'utf8')),
    ['kick'],
  )
})

test("a return and the Main track's devices are replaced without loss of automation", async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: {}, ben: { live: { habits: { drift: true } } } },
  })
  const [track, ret] = [tracksOf(ann)[0]!, ann.live.set.tree.order('returns')[0]!]
  await ann.do.load({ track: ret, device: 'Saturator' })
  await ann.do.load({ track: 'master', device: 'Limiter' })
  await ann.do.draw({ id: track, target: `mixer:send:${ret}`, points: POINTS })
  await settle()
  const seq = ann.session.client.seq
  match(
    await resync(ben),
    /1 track replaced, the Main track's devices replaced \(2 Undo steps\); your Set is now the same/,
  )
  await settle()
  equal(ann.session.client.seq, seq)
  assertSameSets(ann, ben)
  match(await resync(ben), /nothing to replace; your Set is now the same/)
})

test('a collaborator who leaves, stays silent or has no copy to give ends the request in words', async (t) => {
  const { ann, ben, clock, add } = await band(t)
  const cy = await add('cy', { session: { files: false } })
  await clock.finish(cy.join())
  await clock.runAsync('1 s')
  match(
    await resync(ben, 'cy'),
    /^Couldn't resync from cy: cy's Live can't write a copy of its Set/,
  )

  cy.session.sync.resync.stop()
  const silent = resync(ben, 'cy')
  const second = await ben.session.sync.resync.request('ann')
  equal(second.reason, 'a resync is already under way.')
  match(await silent, /cy's app didn't answer/)

  const asked = ben.session.sync.resync.request('cy')
  await clock.until(() => cy.session.client.peers.some(({ focus }) => focus?.resync?.ask))
  await clock.finish(cy.leave())
  const outcome = await clock.finish(asked)
  equal(resyncLine(outcome), "Couldn't resync from cy: cy left the session.")
  ok(outcome.ms < 2000)
  match(await resync(ben), /nothing to replace; your Set is now the same as theirs/)
  assertSameSets(ann, ben)
})

test("a copy brings its Max patches and packs' samples, unless the pack is installed", async (t) => {
  const drums = { id: 'drums', name: 'Drums', samples: { 'Hat.aif': 'a hat' } }
  const { ann, ben, add, clock, settle, track } = await duo(t)
  const cat = await add('cat', { platform: 'win32' })
  const catsHat = join(await cat.do.installPack(drums), 'Hat.aif')
  await clock.finish(cat.join())
  await settle()
  const releases = [ben, cat].map(({ session }) => session.sync.hold())
  const hat = join(await ann.do.installPack(drums), 'Hat.aif')
  const patch = ann.computer.writeFile('Wobble.amxd', 'patch')
  const devices = [
    { className: 'OriginalSimpler', name: 'Simpler', path: hat },
    { className: 'MxDeviceAudioEffect', name: 'Wobble', path: patch },
  ]
  await ann.do.load({ track, device: 'Drum Rack', chains: [{ name: 'Hat', devices }] })
  await settle()

  for (const who of [ben, cat]) {
    match(await resync(who, 'ann'), /1 track replaced.*now the same as theirs/)
    const saved = readAls(readFileSync(join(await saveInProject(who), 'Song.als')))
    const paths = scanFileRefs(saved).flatMap(({ path, isOrigin }) =>
      isOrigin ? [] : normalize(path),
    )
    ok(
      paths.every((path) => path.startsWith(who.computer.homeDir)),
      paths.join(),
    )
    deepEqual(
      paths.map((path) => readFileSync(path, 'utf8')),
      ['a hat', 'patch'],
    )
    equal(paths[0] === catsHat, who === cat)
  }
  for (const release of releases) release()
  await settle()
  assertSameSets(ann, ben, cat)
})

test('the Set of a newer Live, or of another edition, is not loaded', async (t) => {
  const { ann, ben } = await band(t, {
    people: { ann: {}, ben: { live: { liveVersion: '12.3.2' } } },
  })
  equal(
    await resync(ben),
    "Couldn't resync from ann: Update Live to 12.4.16 to resync from ann: their Set was saved by Live 12.4.16, this computer has Live 12.3.2.",
  )
  match(await resync(ann), /^Resynced from ben: nothing to replace; your Set is now the same/)
  // Unannounced: a Live that says so ends its session.
  ben.session.bridge.welcome!.edition!.product = 'intro'
  match(await resync(ann), /ben's Live is of another edition/)
})

test('a busy Live is asked for its copy five times, and one without its helper not at all', async (t) => {
  const { ann, ben, clock } = await band(t)
  for (const [code, times, seconds, line] of [
    ['busy', 4, 30, /now the same as theirs/],
    ['busy', 5, 30, /ann's app couldn't send a copy of its Set\.$/],
    ['fault', 1, 0, /ann's app couldn't send a copy of its Set\.$/],
  ] as const) {
    await ann.do.refuse({ kind: 'device alssave', code, times })
    const began = clock.monotonic()
    match(await resync(ben), line)
    equal(Math.floor((clock.monotonic() - began) / 10_000) * 10, seconds)
  }
  await ann.do.service({ name: 'devices', state: 'lost' })
  await rejects(clock.finish(ann.session.bridge.saveSetCopy()), { code: 'lost' })
  match(await resync(ben), /ann's Live can't write a copy of its Set/)
})

async function guestWithNewSet(t: TestContext, options: (ben: Musician) => JoinCopyOptions) {
  const session = await band(t, { people: { ann: { live: { demo: true } } } })
  await addSample(session.ann)
  await session.settle()
  const ben = await session.add('ben')
  const project = await saveInProject(ben)
  const events: JoinCopyEvent[] = []
  ben.newSession({ take: true, joinCopy: options(ben) }).on('joinCopy', (one) => events.push(one))
  return { ...session, ben, project, events }
}

test("a guest starts from the host's copy: nothing is left to build, and edits travel", async (t) => {
  const { ann, ben, clock, settle, project, events } = await guestWithNewSet(t, ({ live }) => ({
    openInLive: async (path) => live.open(path),
  }))
  const seq = ann.session.client.seq
  await clock.finish(ben.session.start())
  await settle()
  deepEqual(
    [...new Set(events.map(({ stage }) => stage))],
    ['asking', 'files', 'opening', 'opened'],
  )
  deepEqual(commands(ben, 'create'), [])
  equal(ann.session.client.seq, seq)
  ok(samplesPlayed(ben).some((path) => path.startsWith(project)))
  assertSameSets(ann, ben)

  await ben.do.rename({ id: tracksOf(ben)[0]!, name: 'From Ben' })
  await settle()
  assertSameSets(ann, ben)
})

test("a guest's Live gets what the host's plug-ins hold only once it is checked", async (t) => {
  const who = { render: true, live: { plugins: ['Glass'] }, session: { content: {} } }
  const { ann, add, clock, settle } = await band(t, {
    onDisk: true,
    people: { ann: { ...who, live: { ...who.live, demo: true } } },
  })
  const track = await ann.do.addTracks({ name: 'Bells' })
  const glass = { className: 'PluginDevice', name: 'Glass' }
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  const rack = await ann.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices: [glass] }],
  })
  await ann.do.pickSound({ id, sound: 'bells' })
  await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'bowls' })
  const unshared = await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.pickSound({ id: unshared, sound: 'choir' })
  await settle()
  const nothing = { pluginState: null, pluginSig: null }
  ann.session.client.submit([{ op: 'set', id: unshared, props: nothing }])
  await settle()
  const ben = await add('ben', who)
  await saveInProject(ben)
  let opened = ''
  const openInLive = async (path: string): Promise<void> => {
    opened = readAls(readFileSync(path))
    ben.live.open(path)
  }
  const session = ben.newSession({ take: true, joinCopy: { openInLive } })
  await clock.finish(session.start())
  ok(opened.includes('"Bells"'))
  for (const sound of ['bells', 'bowls', 'choir'])
    ok(!opened.includes(Buffer.from(sound).toString('hex').toUpperCase()))
  await settle(30)
  const soundOf = ({ live }: Musician, name: string): string =>
    Buffer.from(live.set.get(name).inside!.sound!).toString()
  match(soundOf(ben, session.sync.ids.toLive(id)), /bells/)
  match(soundOf(ann, unshared), /choir/, "what Ben's Live put there instead is nobody's edit")
})

test("another Set that Live opens in the copy's place is not replaced without a question", async (t) => {
  const { ben, clock } = await guestWithNewSet(t, ({ live, computer }) => ({
    openInLive: async () => {
      const path = join(computer.homeDir, 'Own song.als')
      copyFileSync(live.set.record.path!, path)
      live.open(path)
    },
  }))
  ben.agreesToReplace = false
  await rejects(clock.finish(ben.session.start()))
  equal(ben.asked.length, 1)
  equal(ben.commandCount, 0)
})

test('work done in the new Set before the copy opens is asked about and kept', async (t) => {
  for (const stage of ['asking', 'opening']) {
    const { ben, clock, events } = await guestWithNewSet(t, ({ live }) => ({
      openInLive: async (path) => {
        // Live asks whether to save the open Set first, and the person says yes.
        if (stage === 'opening') await work()
        live.open(path)
      },
    }))
    const work = async (): Promise<void> => {
      await ben.do.addTracks({ name: 'Idea' })
      await ben.do.save({})
    }
    const starting = ben.session.start()
    await clock.until(() => events.length > 0)
    if (stage === 'asking') await work()
    await clock.finish(starting)
    deepEqual([ben.asked.length, ben.keptCopies.map((xml) => xml.includes('"Idea"'))], [1, [true]])
  }
})

test("a guest gets the copy however late they answer Live's question whether to save the new Set", async (t) => {
  const { ann, ben, clock, settle, events } = await guestWithNewSet(t, ({ live }) => ({
    openInLive: async (path) => live.openFor(path),
  }))
  await ben.do.set({ id: 'song', props: { tempo: 101 } })
  const starting = ben.session.start()
  await clock.until(() => ben.live.dialog.open)
  await clock.runAsync('2 min')
  await ben.do.answer({ answer: "Don't Save" })
  await clock.finish(starting)
  await settle()
  equal(events.at(-1)?.stage, 'opened')
  assertSameSets(ann, ben)
})

test('when the copy fails, the session is built piece by piece', async (t) => {
  const cases: [JoinCopyOptions, RegExp | undefined][] = [
    [{ openInLive: async () => {} }, /^Live didn't close the new Set to open the copy$/],
    [{}, /^Live couldn't be asked to open it \(/],
    [{ minNodes: 100_000 }, undefined],
  ]
  for (const [options, why] of cases) {
    const { ann, ben, clock, settle, events } = await guestWithNewSet(t, () => options)
    await clock.finish(ben.session.start())
    await settle()
    const last = events.at(-1)
    if (why) match(last?.stage === 'skipped' ? last.why : '', why)
    else equal(last, undefined)
    assertSameSets(ann, ben)
  }
})

test('leaving at any stage of the copy ends the start at once', async (t) => {
  for (const stage of ['asking', 'files', 'opening']) {
    const { ben, clock, events } = await guestWithNewSet(t, () => ({ openInLive: async () => {} }))
    const starting = rejects(ben.session.start(), /You left the session/)
    await clock.until(() => events.some((event) => event.stage === stage))
    const began = clock.monotonic()
    await clock.finish(Promise.all([ben.leave(), starting]))
    ok(clock.monotonic() - began < 1000, stage)
  }
})
