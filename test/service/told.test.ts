// What people read of each other and of their own computer has happened, and goes once it no longer holds.
import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { kitPatch } from '../content/checks.testing.ts'
import { addClip, note, synthTrack } from '../peersound/peer-sound.testing.ts'
import { assertSameSets, describeSet, differencesBetween, onMac } from '../world/index.ts'
import { apps, saveAs, trackNames } from './apps.ts'
import type { App, AppOptions } from './apps.ts'

const bodies = ({ state }: App): string[] => state.notices.map(({ body }) => body)

async function joined(t: TestContext, people: { ann?: AppOptions; ben?: AppOptions } = {}) {
  const made = await apps(t, { ann: {}, ben: {}, ...people })
  const { ann, ben, clock } = made
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await clock.runAsync('1 min')
  return { ...made, track: ann.live.set.tree.order('tracks')[0]! }
}

test('what Live does by itself is nobody’s edit', async (t) => {
  const { ann, ben, clock, track } = await joined(t)
  const told = async (edit: () => Promise<unknown>): Promise<string[]> => {
    const since = clock.now()
    await edit()
    await clock.runAsync('20 s')
    const news = ben.view.activity.filter(({ at }) => at >= since)
    return news.flatMap(({ text, more = [] }) => [text, ...more])
  }
  deepEqual(await told(() => ann.do.load({ track, device: 'Operator' })), [
    'added “Operator” to track “1-MIDI”',
  ])
  const chains = [{ name: 'A', devices: [{ className: 'Echo', name: 'Echo' }] }]
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await clock.runAsync('20 s')
  const device = { className: 'Reverb', name: 'Reverb' }
  deepEqual(await told(() => ann.do.addInner({ id: rack, at: '0.1', device })), [
    'changed what is inside “Audio Effect Rack” on track “1-Operator”',
  ])
  const gate = await ann.do.load({ track, device: 'Gate' })
  await clock.runAsync('20 s')
  const listen = { 'x:input_routing_type': '2-MIDI' }
  deepEqual(await told(() => ann.do.set({ id: gate, props: listen })), [
    'changed input routing type on “Gate” (track “1-Operator”)',
  ])
  deepEqual(await told(() => ann.do.addTracks({ name: 'First', index: 0 })), [
    'added MIDI track “First”',
  ])
})

test('a plug-in that two tracks lack is missed once, and no more once it is installed', async (t) => {
  const plugins = ['Glass']
  const { ann, ben, clock } = await joined(t, { ann: { live: { plugins } } })
  for (const name of ['Pad', 'Keys']) {
    const track = await ann.do.addTracks({ name })
    await ann.do.load({ track, device: 'Glass', plugin: true, kind: 'instrument' })
  }
  await clock.runAsync('2 min')
  equal(bodies(ben).length, 1, bodies(ben).join('\n'))
  await ben.do.installPlugin({ name: 'Glass' })
  await ben.do.rescan()
  await clock.runAsync('5 min')
  deepEqual(bodies(ben), [])
})

test("whoever installs a plug-in that their Live couldn't load reads only what to do now", async (t) => {
  const owner = { render: true, live: { plugins: ['Nova'] } }
  const dead = { render: true, live: { deadPlugins: ['Nova'] } }
  const { ann, ben, clock } = await joined(t, { ann: dead, ben: owner })
  await synthTrack(ben)
  await clock.runAsync('1 min')
  equal(bodies(ann).length, 1, bodies(ann).join('\n'))
  ann.computer.render.install({ name: 'Nova' })
  await clock.runAsync('11 min')
  equal(bodies(ann).length, 1, bodies(ann).join('\n'))
  match(bodies(ann)[0]!, /Nova is installed here now: open the Set again/)
})

test('a guide sound is told each time that one plays, and no more once the plug-in is rendered again', async (t) => {
  const owner = { render: true, live: { plugins: ['Nova'] } }
  const { ann, ben, clock } = await joined(t, { ann: { render: true }, ben: owner })
  const { link } = ann
  await synthTrack(ben)
  await clock.runAsync('1 min')
  const guide = () => bodies(ann).filter((body) => body.includes('a plain guide sound'))
  const clip = [...ann.live.set.tree.all()].find(({ type }) => type === 'clip')!.id
  for (const pitch of [72, 76]) {
    await ben.call('session.leave')
    await ann.do.notes({ clip, add: [{ props: note(pitch) }] })
    await clock.runAsync('2 min')
    equal(guide().length, 1)
    await ben.call('session.join', { link })
    await clock.runAsync('5 min')
    deepEqual(guide(), [])
  }
})

test('a synth in a rack is told in one way, which holds', async (t) => {
  const owner = { render: true, live: { plugins: ['Nova'] } }
  const { ann, ben, clock } = await joined(t, { ann: { render: true }, ben: owner })
  const { link } = ann
  const track = await ben.do.addTracks({ name: 'Lead' })
  const nova = { className: 'PluginDevice', name: 'Nova', kind: 'instrument' }
  const chains = [{ name: 'A', devices: [nova] }]
  await ben.do.load({ track, device: 'Instrument Rack', chains })
  await addClip(ben, track, 0, 69)
  await clock.runAsync('5 min')
  const told = () => bodies(ann).filter((body) => /plays it|for you now/.test(body))
  deepEqual([told().length, bodies(ben)], [1, []])
  match(told()[0]!, /Nobody has to play anything/)
  await ben.call('session.leave')
  await clock.runAsync('1 min')
  equal(told().length, 1)
  match(told()[0]!, /nobody in the session can play Nova for you now/)
  await ben.call('session.join', { link })
  await clock.runAsync('5 min')
  equal(told().length, 1)
  match(told()[0]!, /Nobody has to play anything/)
  await ann.do.installPlugin({ name: 'Nova' })
  await ann.do.rescan()
  const path = `${ann.computer.homeDir}/Song.als`
  await ann.do.save({ path })
  await ann.do.open({ path })
  await clock.runAsync('5 min')
  deepEqual(bodies(ann), [])
})

test('what is told of a lacking plug-in goes once that is installed or deleted', async (t) => {
  const owner = { render: true, live: { plugins: ['Nova', 'Hall'] } }
  const { ann, ben, clock } = await joined(t, { ann: { render: true }, ben: owner })
  await synthTrack(ben)
  const audio = await ben.do.addTracks({ kind: 'audio', name: 'Voice' })
  await ben.do.load({ track: audio, device: 'Hall', plugin: true })
  await clock.runAsync('1 min')
  const told = (part: string) => bodies(ann).filter((body) => body.includes(part)).length
  for (const on of [true, false]) {
    await ann.do.arm({ track: audio, on })
    await clock.runAsync('10 s')
    equal(told('this track is armed'), Number(on))
  }
  const clip = [...ann.live.set.tree.all()].find(({ type }) => type === 'clip')!.id
  await ben.call('session.leave')
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.runAsync('2 min')
  deepEqual([told('a plain guide sound'), told('Hall') > 0], [1, true])
  await ann.do.installPlugin({ name: 'Nova' })
  await ann.do.rescan()
  await ann.do.erase({ id: audio })
  await clock.runAsync('5 min')
  deepEqual(bodies(ann), [])
})

test('a sound is uploaded by whoever picked it, and downloaded by the others alone', async (t) => {
  const rig = { live: { plugins: ['Glass'] }, render: true }
  const { ann, ben, clock, track } = await joined(t, { ann: rig, ben: rig })
  await ann.do.load({ track, device: 'Glass', plugin: true, kind: 'instrument' })
  await clock.runAsync('1 min')
  const moved = ({ view }: App) => view.transfers.map(({ name, direction }) => [name, direction])
  deepEqual([moved(ann), moved(ben)], [[['Glass sound.bin', 'up']], [['Glass sound.bin', 'down']]])
})

for (const isPlayed of [false, true])
  test(`a file that its owner lacks is missed in every Live until it is back${isPlayed ? ', also while they play on' : ''}`, async (t) => {
    const { ann, ben, clock } = await apps(t)
    const track = await ann.do.addTracks({ kind: 'audio', name: 'Guitar' })
    const write = () => ann.computer.writeFile('Samples/take.wav', Buffer.alloc(100_000, 'a'))
    const path = write()
    const scene = ann.live.set.tree.order('scenes')[0]!
    const place = isPlayed ? { view: 'session', scene } : { view: 'arrangement', start: 0 }
    await ann.do.addClips({ track, path, props: { ...place, length: 4 } })
    rmSync(path)
    await ann.call('session.host')
    await ben.call('session.join', { link: ann.link })
    for (let songs = isPlayed ? 8 : 1; songs > 0; songs--) {
      if (isPlayed) await ann.do.play({})
      await clock.runAsync('3 min')
      if (isPlayed) await ann.do.stop()
      await clock.runAsync('25 s')
    }
    match(bodies(ann).join(), /^take.wav couldn't be shared yet/)
    match(bodies(ben).join(), /^“Guitar” isn't whole in your Live yet/)
    write()
    await clock.runAsync('5 min')
    deepEqual([bodies(ann), bodies(ben)], [[], []])
  })

test('nobody misses the file of a take before it has ended', async (t) => {
  const { ann, ben, clock } = await joined(t)
  const scene = ann.live.set.tree.order('scenes')[0]!
  for (const place of [{}, { scene }]) {
    const track = await ann.do.addTracks({ kind: 'audio' })
    const clip = await ann.do.record({ track, ...place })
    await clock.runAsync('200 s')
    deepEqual(bodies(ben), [])
    await ann.do.finishTake({ clip, seconds: 200 })
    await ann.do.stop()
  }
  await clock.runAsync('2 min')
  deepEqual(bodies(ben), [])
})

test('whoever can’t have a clip’s settings reads so when somebody changes one, not with each clip', async (t) => {
  const { ann, ben, clock } = await joined(t, { ben: { live: { services: { fades: 'lost' } } } })
  const { link } = ann
  const told = () => bodies(ben).filter((body) => body.includes('Sample-box')).length
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('riff.wav', 'riff')
  const id = await ann.do.addClips({ track, path, props: { view: 'arrangement', start: 0 } })
  await clock.runAsync('1 min')
  equal(told(), 0)
  await ben.call('session.leave')
  await ann.do.set({ id, props: { 'ws:preserve': 3 } })
  for (const times of [1, 0]) {
    await ben.call('session.join', { link })
    await clock.runAsync('1 min')
    equal(told(), times)
    await ben.call('session.leave')
  }
})

/** Ben, without the helper, has moved a fader before Ann chose a sound in a new plug-in. */
async function synthAfterFader(t: TestContext, lacks: string[] = []) {
  const live = { plugins: ['Glass'] }
  const made = await joined(t, {
    ann: { live },
    ben: { platform: 'darwin', live: { ...live, lacks, services: { undo: 'unsupported' } } },
  })
  const { ann, ben, clock, track } = made
  await ben.do.set({ id: ben.live.set.tree.order('tracks')[0]!, props: { volume: 0.5 } })
  await clock.runAsync('5 s')
  const id = await ann.do.load({ track, device: 'Glass', plugin: true, kind: 'instrument' })
  await clock.runAsync('20 s')
  await ann.do.openWindow({ id })
  await ann.do.pickSound({ id, sound: 'Bells' })
  await clock.runAsync('20 s')
  const song = describeSet(ann.live)
  /** What Ann's song has no longer. */
  const changed = async (): Promise<(string | undefined)[]> => {
    await clock.runAsync('20 s')
    assertSameSets(ann, ben)
    return differencesBetween(song, describeSet(ann.live)).map((line) => line.split(':')[0])
  }
  return { ...made, changed }
}

test('on a Mac Undo in Live takes back what its person did last, and nothing of others’ work', async (t) => {
  const { ben, changed } = await synthAfterFader(t)
  for (const _press of [1, 2]) {
    await ben.do.undo()
    deepEqual(await changed(), ['track 0 volume'])
  }
  deepEqual(bodies(ben), [])
})

test('on a Mac each further Undo in Live takes back one more step of its person, also behind a change of others', async (t) => {
  const { ann, ben, clock } = await joined(t, { ben: onMac({}) })
  const tracksOf = ({ live }: App) => live.set.tree.order('tracks')
  const mutes = () => tracksOf(ann).map((id) => ann.live.set.get(id).props.mute)
  for (const id of tracksOf(ben).slice(0, 3)) {
    await ben.do.set({ id, props: { mute: true } })
    await clock.runAsync('5 s')
  }
  await ann.do.set({ id: tracksOf(ann)[3]!, props: { mute: true } })
  await clock.runAsync('5 s')
  for (const left of [2, 1, 0]) {
    await ben.do.undo()
    await clock.runAsync('5 s')
    deepEqual(mutes(), [left > 0, left > 1, false, true])
  }
})

test('where Live doesn’t tell of its steps, Undo in the window brings back what Live’s own took from others', async (t) => {
  const { ben, changed } = await synthAfterFader(t, ['undo-live'])
  match(bodies(ben).join('\n'), /brings back what Cmd\+Z has taken from the others/)
  for (const _press of [1, 2]) await ben.do.undo()
  ok((await changed()).includes('track 0/device 0 exists'))
  await ben.call('session.undo')
  deepEqual(await changed(), [])
})

test('on a Mac people read once what Live’s own Undo takes back, and what is off there', async (t) => {
  const live = {
    services: { undo: 'unsupported' },
    nativeHelper: 'unsupported-os',
    lacks: ['undo-live'],
  } as const
  const { ann, clock } = await apps(t, { ann: { platform: 'darwin', live } })
  const path = await saveAs(ann, 'Song')
  await ann.call('session.host')
  await clock.runAsync('10 s')
  match(bodies(ann).join('\n'), /^Cmd\+Z in Live takes back what was changed last, whoever did it/m)
  for (const { id } of ann.state.notices) await ann.call('notice.dismiss', { id })
  await ann.do.open({ path })
  await clock.runAsync('1 min')
  deepEqual(bodies(ann), [])
})

test('without the helper people are asked to save while there is automation to merge', async (t) => {
  const live = { services: { automation: 'unsupported' } } as const
  const { ann, ben, clock, track } = await joined(t, { ann: { live }, ben: { live } })
  const asked = () =>
    ben.live.record.filter(({ said }) => String(said).includes('to merge it')).length
  const draw = async (app: App, id: string, points: [number, number][] | null) => {
    await app.do.draw({ id, target: 'mixer:pan', points })
    await app.do.save({})
    await clock.runAsync('20 s')
  }
  for (const app of [ann, ben]) await saveAs(app, 'Song')
  for (const times of [1, 2]) {
    await draw(ann, track, [[4, 0.5]])
    deepEqual([ben.view.automation.state, asked()], ['needs-save', times])
    await draw(ann, track, null)
    await draw(ben, ben.live.set.tree.order('tracks')[1]!, [[times, 0.5]])
    equal(ben.view.automation.state, 'watching')
  }
  await ann.do.erase({ id: ann.live.set.tree.order('tracks')[1]! })
  await clock.runAsync('20 s')
  deepEqual([ben.view.automation.state, asked()], ['watching', 2])
})

test('who only watches is promised nothing while offline', async (t) => {
  const { ann, ben, clock } = await apps(t)
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.view.invite.view! })
  await clock.runAsync('10 s')
  ben.computer.network.cut()
  await ben.until(({ session }) => session?.sync === 'offline')
  match(ben.view.syncDetail!, /isn't kept\.$/)
  await ben.do.addTracks({ name: 'Idea' })
  await clock.runAsync('30 s')
  ok(!trackNames(ben).includes('Idea'))
})

test("whoever has a rack's plug-in, but not its samples, reads only of those", async (t) => {
  const rig = { render: true, live: { plugins: ['Nova'] } }
  const { ann, ben, clock } = await apps(t, { ann: rig, ben: rig }, { onDisk: true })
  const { sound } = kitPatch(ann.computer, ben.computer)
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  const track = await ann.do.addTracks({})
  const nova = { className: 'PluginDevice', name: 'Nova', kind: 'instrument' }
  const chains = [{ name: 'A', devices: [nova] }]
  const id = await ann.do.load({ track, device: 'Instrument Rack', chains })
  await addClip(ann, track, 0, 69)
  await clock.runAsync('1 min')
  await ann.do.pickSound({ id, inner: '0.0', sound })
  await clock.runAsync('5 min')
  equal(bodies(ben).length, 1, bodies(ben).join('\n'))
  match(bodies(ben)[0]!, /Kit/)
  await ann.call('session.leave')
  await clock.runAsync('3 min')
  deepEqual(
    bodies(ben)
      .filter((body) => !body.includes('Kit'))
      .map((body) => /“Nova”: .* can play/.exec(body)?.[0]),
    ['“Nova”: nobody in the session can play'],
  )
})
