import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { Doc } from '@vantoro/core'
import { parseLink } from '../../app/engine/access/index.ts'
import { KnownSessions, SessionStore } from '../../app/engine/session/index.ts'
import { factorySetPlaces } from '../../app/engine/setup/index.ts'
import { RelayApi } from '../../app/engine/storage/index.ts'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { SYSTEMS, assertSameSets, describeSet, differencesBetween, onMac } from '../world/index.ts'
import { apps, saveAs, together, trackNames } from './apps.ts'
import type { App } from './apps.ts'
import { connected, setUpApp } from './workstation-app.ts'

const pathOf = ({ live }: App): string => live.set.record.path!
const inHome = (app: App): string => relative(app.computer.homeDir, pathOf(app))
const stageIs = (app: App, stage: string) => app.until(({ opening }) => opening?.stage === stage)
const inSync = (app: App) =>
  app.until(({ session }) => session?.sync === 'in-sync' && !session.joining)

/** Ann hosts "Jam". Ben's Live opens what his app asks it to. */
async function hosted(
  t: TestContext,
  open = async (app: App, path: string) => app.live.openFor(path),
) {
  const made = await apps(t, { ann: { live: { demo: true } } })
  const openInLive = (path: string): Promise<void> => open(ben, path)
  const ben: App = await made.add('ben', { service: { openInLive, joinCopy: false } })
  await saveAs(made.ann, 'Jam')
  await made.ann.call('session.host')
  return { ...made, ben, room: made.ann.view.id }
}

async function joined(t: TestContext) {
  const made = await hosted(t)
  await made.ben.call('session.join', { link: made.ann.link })
  await made.settle()
  await made.ben.do.save({})
  return made
}

test('a moved Set is found by its mark, and Live asks about unsaved work for as long as it takes', async (t) => {
  const { ann, ben, room, clock, settle } = await joined(t)
  await ben.call('session.leave')
  const moved = join(dirname(pathOf(ben)), 'Renamed.als')
  renameSync(pathOf(ben), moved)
  await ben.do.open({ save: false })
  await saveAs(ben, 'Sketch')
  await ben.do.addTracks({ name: 'Unsaved idea' })

  await ben.call('recent.open', { id: room })
  const { id, stage, closes, set } = ben.state.opening!
  deepEqual([stage, closes, set?.path, ben.state.recent[0]?.set], ['ask', 'Sketch', moved, moved])
  await rejects(ben.call('opening.confirm', { id: id + 1 }), /isn't asked any more/)
  const confirmed = ben.service.call('opening.confirm', { id })
  await clock.runAsync('3 min')
  ok(ben.live.dialog.open)
  deepEqual([ben.state.opening?.stage, ben.live.set.record.name], ['opening', 'Sketch'])
  ben.live.dialog.close('save')
  await clock.finish(confirmed)
  await settle()
  deepEqual([ben.view.id, ben.state.opening, ben.state.pending], [room, undefined, null])
  assertSameSets(ann, ben)

  const [project, name] = [dirname(await saveAs(ben, 'Jam', 'Music/Jam')), basename(pathOf(ben))]
  await ben.call('session.leave')
  await ben.do.open({ save: false })
  renameSync(project, `${project} (old)`)
  const movedAgain = join(`${project} (old)`, name)
  // As Live saves it once more while the app is closed.
  utimesSync(movedAgain, clock.now() / 1000, clock.now() / 1000 + 60)
  await ben.call('recent.open', { id: room })
  await settle()
  equal(pathOf(ben), movedAgain)
})

test("a song made from the session's Set is merged only if its person says so", async (t) => {
  const { ann, ben, room, settle } = await joined(t)
  const { link } = ann
  const own = pathOf(ben)
  await ben.call('session.leave')
  await saveAs(ben, 'Waltz')
  await ben.do.erase({ id: ben.live.set.tree.order('tracks')[0]! })
  await ben.do.addTracks({ name: 'Accordion' })
  await ben.do.save({})

  await ben.call('recent.open', { id: room })
  const asked = ben.state.opening!
  deepEqual([asked.stage, asked.merges, asked.set?.path], ['ask', 'Waltz', own])
  await ben.call('opening.confirm', { id: asked.id, merge: false })
  await settle()
  deepEqual([pathOf(ben), trackNames(ann).includes('Accordion')], [own, false])
  assertSameSets(ann, ben)

  const waltz = join(ben.computer.homeDir, 'Waltz Project', 'Waltz.als')
  await ben.call('session.leave')
  await ben.do.open({ path: waltz, save: true })
  await settle()
  await ben.call('session.join', { link })
  // As a page says that doesn't know of merging: any page shows a notice.
  await ben.call('opening.confirm', { id: ben.state.opening!.id })
  await settle()
  deepEqual([pathOf(ben), trackNames(ann).includes('Accordion')], [own, false])
  const { title, action } = ben.state.notices[0]!
  equal(title, "“Waltz” wasn't merged")
  await ben.call(action!.command as 'opening.confirm', action!.params as { id: number })
  await settle()
  deepEqual(ben.state.notices, [])
  deepEqual([trackNames(ann).includes('Accordion'), trackNames(ann).length], [true, 4])
  assertSameSets(ann, ben)

  // As well into another session that the song goes on in.
  for (const app of [ben, ann]) await app.call('session.leave')
  await saveAs(ben, 'Polka')
  await ben.do.addTracks({ name: 'Tuba' })
  await ben.do.save({})
  await ann.call('session.host', { fresh: true })
  await ben.call('session.join', { link: ann.link })
  const { id, merges } = ben.state.opening!
  await ben.call('opening.confirm', { id, merge: true })
  await settle()
  deepEqual([merges, trackNames(ann).includes('Tuba'), trackNames(ann).length], ['Polka', true, 5])
  assertSameSets(ann, ben)
})

for (const merge of [true, false]) {
  test(`a song is hosted under a new name: ${merge ? 'it' : 'another one'}, as its other person says once`, async (t) => {
    const { ann, ben, room, clock, settle } = await joined(t)
    const song = pathOf(ann)
    const names = (app: App) => trackNames(app).map((name) => (name as string).replace(/^\d+-/, ''))
    const leave = async () => {
      for (const app of [ben, ann]) {
        await app.do.save({})
        await app.call('session.leave')
      }
    }
    await leave()
    await ben.do.addTracks({ name: 'From home' })
    await ben.do.save({})
    await saveAs(ann, 'Jam v2', 'Jam')
    await ann.do.erase({ id: ann.live.set.tree.order('tracks')[0]! })
    await ann.call('session.host', { fresh: true })
    await ben.call('session.join', { link: ann.link })
    const { id, merges, set } = ben.state.opening!
    deepEqual([merges, set], ['Jam', { name: 'Jam v2', fresh: true }])
    await ben.call('opening.confirm', { id, merge })
    await ben.do.addTracks({ name: 'Tuesday' })
    await settle()
    assertSameSets(ann, ben)
    deepEqual([names(ann).includes('From home'), names(ann).length], [merge, merge ? 5 : 4])

    await leave()
    await ann.do.open({ path: song })
    await clock.runAsync('5 s')
    await ann.call('recent.open', { id: room })
    await ben.call('session.join', { link: ann.link })
    await settle()
    assertSameSets(ann, ben)
    ok(names(ann).includes('From home'))
    deepEqual([names(ann).includes('Tuesday'), names(ann).length], [merge, 5])
  })
}

for (const merge of [true, false]) {
  test(`each of two made a version of the song: ${merge ? 'they are merged' : 'both stay'}, as is asked once, whoever hosts how often`, async (t) => {
    const { ann, ben, clock, settle } = await joined(t)
    for (const app of [ben, ann]) await app.call('session.leave')
    for (const [app, name] of [
      [ben, 'Jam v2'],
      [ann, 'Jam v3'],
    ] as const) {
      await app.do.save({ path: join(dirname(pathOf(app)), `${name}.als`) })
      await app.do.addTracks({ name })
      await app.do.save({})
      await clock.runAsync('5 s')
      await app.call('session.host', { fresh: true })
      await settle()
      if (app === ben) await ben.call('session.leave')
    }
    await ben.call('session.join', { link: ann.link })
    const { id, merges } = ben.state.opening!
    equal(merges, 'Jam v2')
    await ben.call('opening.confirm', { id, merge })
    await settle()
    deepEqual(ann.view.conflicts, [])

    for (const app of [ben, ann]) {
      await app.do.save({})
      await app.call('session.leave')
    }
    await ben.do.open({ save: false })
    await clock.runAsync('5 s')
    await ann.call('session.host', { fresh: true })
    await ben.call('session.join', { link: ann.link })
    await settle()
    equal(ben.state.opening, undefined)
    assertSameSets(ann, ben)
    const names = trackNames(ann).map((name) => (name as string).replace(/^\d+-/, ''))
    deepEqual([names.includes('Jam v2'), names.includes('Jam v3')], [merge, true])
  })
}

for (const isSaved of [true, false]) {
  test(`whoever closed Live without saving hosts next: work from home, ${isSaved ? 'saved' : 'not saved'}, is there as the band left it`, async (t) => {
    const { ann, ben, clock, settle } = await joined(t)
    const evening = async (host: App, guest: App, name: string): Promise<void> => {
      await host.call('session.host', { fresh: true })
      await guest.call('session.join', { link: host.link })
      await settle()
      await host.do.addTracks({ name })
      if (isSaved && host === ann) await ben.do.erase({ id: home })
      await settle()
      assertSameSets(ann, ben)
      for (const app of [guest, host]) await app.call('session.leave')
    }
    const reopen = async (): Promise<void> => {
      const setFile = pathOf(ben)
      await ben.do.quit({ save: false })
      await clock.finish(ben.computer.startLive({ setFile }))
      await clock.runAsync('5 s')
    }
    for (const app of [ben, ann]) {
      await app.do.save({})
      await app.call('session.leave')
    }
    await reopen()
    const home = await ben.do.addTracks({ name: 'From home' })
    if (isSaved) await ben.do.save({})
    await evening(ann, ben, 'Tuesday')
    await reopen()
    await evening(ben, ann, 'Wednesday')
    const names = trackNames(ann).map((name) => (name as string).replace(/^\d+-/, ''))
    const wanted = ['From home', 'Tuesday', 'Wednesday']
    deepEqual(names.filter((name) => wanted.includes(name)).sort(), wanted.slice(isSaved ? 1 : 0))
  })
}

test('whoever only opened their Set on a Mac, closed Live without saving and hosts next takes nobody back', async (t) => {
  const mac = onMac({ live: {} })
  const { ann, add, clock, settle } = await apps(t, { ann: { live: { demo: true } } })
  const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
  const ben: App = await add('ben', { ...mac, service: { openInLive, joinCopy: { openInLive } } })
  const reopen = async (): Promise<void> => {
    const setFile = pathOf(ben)
    await ben.do.quit({ save: false })
    await clock.finish(ben.computer.startLive({ ...mac.live, setFile }))
    await clock.runAsync('5 s')
  }
  const evening = async (host: App, guest: App, name: string): Promise<void> => {
    await host.call('session.host', { fresh: true })
    await guest.call('session.join', { link: host.link })
    await settle()
    await host.do.addTracks({ name })
    await settle()
    for (const app of [host, guest]) await app.call('session.leave')
    await ann.do.save({})
  }
  await saveAs(ann, 'Jam')
  await evening(ann, ben, 'Monday')
  await ben.do.save({})
  await ben.do.addTracks({ name: 'From home' })
  await ben.do.save({})
  await reopen()
  await evening(ann, ben, 'Tuesday')
  await reopen()
  await evening(ben, ann, 'Wednesday')
  const names = trackNames(ann).map((name) => (name as string).replace(/^\d+-/, ''))
  const wanted = ['From home', 'Monday', 'Tuesday', 'Wednesday']
  deepEqual(names.filter((name) => wanted.includes(name)).sort(), wanted)
})

test('a backup that Live made is opened to look at, and no session goes on in it', async (t) => {
  const { ann, ben, room, settle } = await joined(t)
  const song = pathOf(ann)
  const backup = join(dirname(song), 'Backup', 'Jam [2026-05-01 101500].als')
  await ann.do.save({})
  cpSync(song, backup, { preserveTimestamps: true })
  const before = readFileSync(backup)
  await ann.do.addTracks({ name: 'Later' })
  await settle()
  await ann.do.save({})

  await ann.do.open({ path: backup })
  await settle()
  equal(ann.view.sync, 'paused')
  await ann.call('session.leave')
  await rejects(ann.call('session.host', { fresh: true }), /is a backup that Live made/)
  await ann.call('session.host')
  const { set, merges } = ann.state.opening!
  deepEqual([set?.path, merges], [song, undefined])
  await ann.do.open({ path: song })
  await settle()
  await ann.call('session.host')
  await settle()
  deepEqual([ann.view.id, ann.view.setName?.name, readFileSync(backup)], [room, 'Jam', before])
  assertSameSets(ann, ben)
})

test('a Set that is gone shows as missing; a Live that never opens the new one ends in a notice', async (t) => {
  const { ben, room, clock } = await joined(t)
  await ben.call('session.leave')
  const recorded = pathOf(ben)
  rmSync(dirname(recorded), { recursive: true })
  await ben.do.open({ save: false })
  await saveAs(ben, 'Sketch')
  await ben.call('recent.open', { id: room })
  deepEqual([ben.state.opening?.stage, ben.state.opening?.missing], ['missing', recorded])

  await ben.call('recent.open', { id: room, fresh: true })
  await saveAs(ben, 'Sketch 2')
  equal(ben.state.opening, undefined, 'another Set withdraws the question')

  await ben.do.addTracks({})
  await ben.call('recent.open', { id: room, fresh: true })
  const confirmed = ben.service.call('opening.confirm', { id: ben.state.opening!.id })
  await clock.until(() => ben.live.dialog.open)
  await clock.runAsync('3 s')
  ben.live.dialog.close('cancel')
  const cancelled = clock.now()
  await clock.finish(confirmed)
  ok(clock.now() - cancelled < 10_000)
  await clock.runAsync('1 s')
  deepEqual(
    [ben.state.session, ben.state.pending, ben.live.set.record.name],
    [null, null, 'Sketch 2'],
  )
  equal(ben.state.notices[0]?.title, "Live didn't open the new Set for “Jam”")
  match(ben.state.notices[0].body, /Jam-1 Project\.$/)
})

test('whoever goes back to an older Live gets into the session, in a Set that it can open', async (t) => {
  const { ann, ben, room, clock, settle } = await joined(t)
  await ben.call('session.leave')
  const old = pathOf(ben)
  await clock.finish(ben.computer.startLive({ liveVersion: '12.1.5' }))
  await settle()
  await ben.call('recent.open', { id: room })
  await settle()
  deepEqual([ben.view.id, existsSync(old), pathOf(ben) === old], [room, true, false])
  ok(ben.state.notices.some(({ body }) => body.endsWith(old)))
  deepEqual(trackNames(ben), trackNames(ann))
})

test('joining with another song open makes a new Set, and leaves that song alone', async (t) => {
  const { ann, ben, settle } = await hosted(t)
  const song = await saveAs(ben, 'Mine')
  const before = readFileSync(song)
  deepEqual((await ben.call('session.check', { link: ann.link })).opens, {
    kind: 'new',
    closes: 'Mine',
  })
  await ben.call('session.join', { link: ann.link })
  await settle()
  assertSameSets(ann, ben)
  equal(inHome(ben), join('Documents/Vantoro/Jam Project/Jam.als'))
  ok(
    existsSync(join(dirname(pathOf(ben)), 'Ableton Project Info')),
    'Live has saved it as a project',
  )
  deepEqual(readFileSync(song), before)
})

test('a Live without the helper opens a Set for the session, with its racks and samples, or takes the session if it opens none', async (t) => {
  const { ann, add, settle } = await apps(t, { ann: {} })
  await saveAs(ann, 'Jam')
  const path = ann.computer.writeFile('Samples/kick.wav', 'a kick')
  const chains = [{ name: 'Kick', devices: [{ className: 'OriginalSimpler', name: '', path }] }]
  const track = await ann.do.addTracks({ name: 'Drums' })
  await ann.do.load({ track, device: 'Drum Rack', chains })
  await ann.call('session.host')
  const live = { nativeHelper: 'unsupported-os', services: { devices: 'unsupported' } } as const
  const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
  const ben: App = await add('ben', { live, service: { openInLive, joinCopy: { openInLive } } })
  const refusing = async (): Promise<void> => Promise.reject(new Error('no such program'))
  const cem = await add('cem', { live, service: { openInLive: refusing } })
  for (const guest of [ben, cem]) await guest.call('session.join', { link: ann.link })
  await settle()
  // Live's own Undo takes nothing back of what came with the Set's file.
  await ben.do.undo()
  await settle()
  assertSameSets(ann, ben)
  ok(existsSync(join(dirname(pathOf(ben)), 'Samples/Imported/Vantoro/kick.wav')))
  deepEqual([pathOf(cem), trackNames(cem)], [undefined, trackNames(ann)])
})

const withHall = { render: true, live: { plugins: ['Hall'], demo: true } }
for (const [guest, options] of [
  ['a Mac', onMac({ live: { plugins: ['Hall'] } })],
  ['Windows', { render: true, live: { plugins: ['Hall'] } }],
] as const) {
  test(`whoever joins a host on a Mac with ${guest} gets the song whole as it was saved last, and what was done since`, async (t) => {
    const { ann, add, settle } = await apps(t, { ann: onMac(withHall) })
    const path = ann.computer.writeFile('Samples/kick.wav', 'a kick')
    const chains = [{ name: 'Kick', devices: [{ className: 'OriginalSimpler', name: '', path }] }]
    const drums = await ann.do.addTracks({ name: 'Drums' })
    await ann.do.load({ track: drums, device: 'Drum Rack', chains })
    await ann.do.group({ tracks: [drums] })
    const scene = ann.live.set.tree.order('scenes')[0]!
    const clips = [
      [{ view: 'arrangement', start: 0, length: 8 }, 'midi:66', null],
      [{ view: 'session', scene, length: 8 }, 'mixer:volume', [0, 3, 0, 0, 1, 3, 0, 3]],
    ] as const
    // A sustain pedal, and a volume that goes round by itself.
    for (const [props, target, loop] of clips) {
      const id = await ann.do.addClips({ track: drums, props, notes: [{ pitch: 36 }] })
      await ann.do.draw({ id, target, points: [0, 1].map((beat) => [beat, beat]) })
      await ann.do.loopEnvelope({ id, target, loop: loop && [...loop] })
    }
    for (const track of [drums, 'master', ann.live.set.tree.order('returns')[0]!]) {
      const id = await ann.do.load({ track, device: 'Hall', plugin: true })
      await ann.do.pickSound({ id, sound: `of ${track}` })
      ann.live.addOns.putPlayer({ id: track, kind: 'effect', link: 1 }, false)
    }
    await saveAs(ann, 'Jam')
    await ann.call('session.host')
    const [first, second] = ann.live.set.tree.order('tracks') as [string, string]
    await ann.do.erase({ id: first })
    await ann.do.set({ id: second, props: { volume: 0.3, name: 'Renamed' } })
    await ann.do.load({ track: second, device: 'Reverb' })
    await settle()

    const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
    const service = { openInLive, joinCopy: { openInLive } }
    const ben: App = await add('ben', { ...options, service })
    await ben.call('session.join', { link: ann.link })
    await settle()
    assertSameSets(ann, ben)
    deepEqual(
      ben.state.notices.filter(({ title }) => /without its contents/.test(title)),
      [],
    )
    // The sustain pedal goes with it unsaid.
    await ann.do.erase({ id: ann.live.set.tree.children(drums, 'clip')[0]!.id })
    await settle()
    equal(ben.activity[0], 'Ann deleted clip on track “Drums”')
  })
}

test('racks that came empty on a Mac are whole in the next version of the song', async (t) => {
  const { ann, add, settle } = await apps(t, { ann: { live: { demo: true } } })
  await saveAs(ann, 'Jam')
  await ann.call('session.host')
  const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
  const service = { openInLive, joinCopy: { openInLive } }
  const ben: App = await add('ben', { ...onMac({}), service })
  await ben.call('session.join', { link: ann.link })
  const { tree } = ann.live.set
  await ann.do.rackUp({ devices: tree.order(`devices:${tree.order('tracks')[0]}`) })
  await settle()
  match(ben.state.notices[0]!.body, /hosts a new version of the song$/)

  for (const app of [ben, ann]) {
    await app.do.save({})
    await app.call('session.leave')
  }
  await saveAs(ann, 'Jam 2', 'Jam')
  await ann.call('session.host', { fresh: true })
  await ben.call('session.join', { link: ann.link })
  await ben.call('opening.confirm', { id: ben.state.opening!.id, merge: false })
  await settle()
  assertSameSets(ann, ben)
})

test('a band with a Mac hosts in turn: nobody decides about racks, or saves a Set that was just opened', async (t) => {
  const { ann, add, clock, settle } = await apps(t, { ann: onMac({ live: { demo: true } }) })
  await saveAs(ann, 'Jam')
  await ann.call('session.host')
  const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
  const ben: App = await add('ben', { service: { openInLive, joinCopy: { openInLive } } })
  await ben.call('session.join', { link: ann.link })
  await settle()
  for (const app of [ben, ann]) {
    await app.do.save({})
    await app.call('session.leave')
    await app.do.addTracks({ name: `From ${app.name}` })
    await app.do.save({})
  }
  const setFile = pathOf(ann)
  await ann.do.quit({ save: false })
  await clock.finish(ann.computer.startLive({ ...onMac({ live: {} }).live, setFile }))
  await ben.call('session.host', { fresh: true })
  await ann.call('session.join', { link: ben.link })
  await settle()
  deepEqual(ben.view.conflicts, [])
  assertSameSets(ann, ben)
})

for (const trouble of ['is slow', 'breaks', "lacks a file that can't be read"]) {
  test(`who joins on a Mac while the host's upload ${trouble} waits for it, and has the groups`, async (t) => {
    const { relay, add, clock } = await apps(t, {})
    const env = { KESTRIN_RELAY_URL: relay.url }
    const ann = await add('ann', { env })
    const { network } = ann.computer
    const track = await ann.do.addTracks({ kind: 'audio', name: 'Song' })
    const paths = ['one', 'two'].map((name) =>
      ann.computer.writeFile(`Samples/${name}.wav`, name.repeat(150_000)),
    )
    for (const [at, path] of paths.entries()) {
      const props = { view: 'arrangement', start: at * 16, length: 16 } as const
      await ann.do.addClips({ track, props, path })
    }
    await ann.do.group({ tracks: [track] })
    await saveAs(ann, 'Jam')
    const isUnreadable = trouble.startsWith('lacks')
    if (isUnreadable) {
      rmSync(paths[1]!)
      mkdirSync(paths[1]!)
    }
    network.bytesPerSecond = 5000
    await ann.call('session.host')
    const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
    const service = { openInLive, joinCopy: { openInLive } }
    const ben: App = await add('ben', { ...onMac({ env }), service })
    const joining = ben.service.call('session.join', { link: ann.link })
    await clock.runAsync('10 s')
    if (trouble === 'breaks') network.cut()
    await clock.runAsync('20 s')
    network.restore()
    await clock.runAsync('5 min')
    await clock.finish(joining)
    if (isUnreadable) deepEqual(new Set(trackNames(ben)), new Set(trackNames(ann)))
    else assertSameSets(ann, ben)
  })
}

for (const isWorkedIn of [true, false]) {
  test(`whoever has joined on a Mac and closed Live without saving ${isWorkedIn ? 'is asked for no more than a save, and brings along what they did at home' : 'is asked nothing'}`, async (t) => {
    const { ann, add, clock, settle } = await apps(t, { ann: { live: { demo: true } } })
    await saveAs(ann, 'Jam')
    await ann.call('session.host')
    const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
    const service = { openInLive, joinCopy: { openInLive } }
    const mac = onMac({ live: {} })
    const ben: App = await add('ben', { ...mac, service })
    await ben.call('session.join', { link: ann.link })
    const [first, second] = ann.live.set.tree.order('tracks') as [string, string]
    await ann.do.erase({ id: first })
    await ann.do.set({ id: second, props: { volume: 0.3 } })
    await ben.do.addTracks({ name: 'In the session' })
    await settle()
    await ben.call('session.leave')
    const setFile = pathOf(ben)
    await ben.do.quit({ save: false })
    await clock.finish(ben.computer.startLive({ ...mac.live, setFile }))
    if (isWorkedIn) {
      await ben.do.addTracks({ name: 'From home' })
      await ben.do.save({})
    }
    await settle()
    const before = trackNames(ann)

    const joining = ben.service.call('session.join', { link: ann.link })
    if (isWorkedIn) {
      await ben.until(({ session }) => session?.joining?.save ?? session?.joining?.replace)
      ok(ben.view.joining?.save)
      await ben.do.save({})
    }
    await clock.finish(joining)
    await settle()
    deepEqual(trackNames(ann), isWorkedIn ? [...before, 'From home'] : before)
    assertSameSets(ann, ben)
  })
}

test('a session that only says that it is of the open song neither gets nor replaces it', async (t) => {
  const { ben, room, add, relay, clock } = await joined(t)
  const song = trackNames(ben)
  await ben.call('session.leave')
  const stranger = await add('stranger', { env: { KESTRIN_RELAY_URL: relay.url } })
  await stranger.call('session.host', { name: 'Other' })
  const { computer } = stranger
  const link = parseLink(stranger.link)!
  const known = new KnownSessions(SessionStore.forRoom(link.room, computer))
  const doc = Doc.empty().toSnapshot()
  const api = new RelayApi(link.server, { computer })
  const claim = async (seq: number, isMade?: true) => {
    await clock.finish(known.note({ room, seq, at: clock.now(), doc, ...(isMade && { isMade }) }))
    await clock.finish(known.exchange({ api, key: link.key, author: 'stranger' }))
  }
  await claim(999_998, true)
  await ben.call('session.join', { link: stranger.link })
  const { id, merges } = ben.state.opening!
  equal(merges, 'Jam')
  await ben.call('opening.cancel', { id })

  await claim(999_999)
  const joining = ben.call('session.join', { link: stranger.link })
  await ben.until(({ session }) => session?.joining?.stage === 'replace')
  await ben.call('session.replace', { id: ben.view.joining!.replace!.id, use: false })
  await joining.catch(() => {})
  deepEqual(trackNames(ben), song)
  ok(!trackNames(stranger).some((name) => song.includes(name)))
})

test("whoever opens a former session of the host's Set reads that the song goes on, and gets no link", async (t) => {
  const { ann, ben, add, room, settle } = await joined(t)
  const cat = await add('cat')
  await cat.call('session.join', { link: ann.link })
  for (const app of [cat, ben, ann]) await app.call('session.leave')
  await ann.call('session.host', { fresh: true })
  await ben.call('recent.open', { id: room })
  const isTold = ({ notices }: App['state']) =>
    notices.some(({ title }) => /newer session/.test(title))
  await ben.until(isTold)
  const [told] = ben.state.notices
  deepEqual(
    [ben.view.id, told!.action, told!.body.includes(ann.state.profile.name)],
    [room, undefined, true],
  )

  await cat.call('recent.open', { id: room })
  await cat.until(isTold)
  await settle()
  deepEqual(ben.state.notices, [told])

  // Anyone else could send them anywhere.
  const before = ben.state.notices.length
  const { client } = cat.service.activeSession!
  for (const { clientId } of client.peers)
    client.sendDirect(clientId, Buffer.from(JSON.stringify({ goesOn: true })))
  await settle()
  equal(ben.state.notices.length, before)
})

test("another friend hosts, then the first one again: the song has everybody's work, also from home", async (t) => {
  const { ann, ben, room, settle } = await joined(t)
  /** Without the numbers that Live gives them. */
  const names = () => trackNames(ann).map((name) => (name as string).replace(/^\d-/, ''))
  const evening = async (...all: string[]) => {
    await settle()
    assertSameSets(ann, ben)
    deepEqual(new Set(names()), new Set(all))
    equal(names().length, all.length)
    deepEqual(
      [ann, ben].flatMap(({ view }) => view.conflicts),
      [],
    )
  }
  const [, ...kept] = names()
  const { origin } = URL.parse(ann.link)!
  await ben.call('session.leave')
  await ann.do.addTracks({ name: 'After hours' })
  await settle()
  await ann.call('session.leave')
  await ann.do.save()
  await ben.do.erase({ id: ben.live.set.tree.order('tracks')[0]! })
  await ben.do.load({ track: await ben.do.addTracks({ name: 'From home' }), device: 'Operator' })
  await ben.do.save()
  await ben.call('session.host', { fresh: true })
  const { former, resume } = await ann.call('session.check', { link: ben.link })
  deepEqual([former, resume], [origin, true])
  await ann.call('session.join', { link: ben.link })
  await evening('After hours', 'From home', ...kept)

  await ben.do.addTracks({ name: 'Tuesday' })
  await settle()
  for (const app of [ann, ben]) {
    await app.call('session.leave')
    await app.do.save()
  }
  await ann.call('recent.open', { id: room })
  await ben.call('recent.open', { id: room })
  await evening('After hours', 'From home', 'Tuesday', ...kept)
  equal(ann.view.id, room)
})

test('a host who saved nothing in the session, and went on at home in the old Set, may have that merged', async (t) => {
  const live = { plugins: ['Smoke'] }
  const { ann, ben, clock, settle } = await apps(t, { ann: { live }, ben: { live } })
  const deviceOf = (app: App, name: string) =>
    [...app.live.set.tree.all()].find(({ props }) => props.name === name)!
  const drop = (app: App, name: string) => {
    const path = app.computer.writeFile(`${name}.wav`, name)
    return app.do.dropSample({ id: deviceOf(app, 'Drum Rack').id, inner: '0.0', path })
  }
  const [old] = ann.live.set.tree.order('tracks')
  const track = await ann.do.addTracks({ name: 'Drums' })
  const simpler = { className: 'OriginalSimpler', name: 'Simpler' }
  const smoke = { className: 'PluginDevice', name: 'Smoke' }
  for (const [device, inner] of [
    ['Drum Rack', simpler],
    ['Audio Effect Rack', smoke],
  ] as const)
    await ann.do.load({ track, device, chains: [{ name: 'A', devices: [inner] }] })
  await drop(ann, 'snare')
  const setFile = await saveAs(ann, 'Jam')
  await ann.call('session.host')
  const { id: room } = ann.view
  await ben.call('session.join', { link: ann.link })
  await clock.runAsync('70 s')
  await drop(ben, 'clap')
  await ben.do.pickSound({ id: deviceOf(ben, 'Audio Effect Rack').id, inner: '0.0', sound: 'b' })
  await clock.runAsync('70 s')

  await ann.call('session.leave')
  await ann.do.quit({ save: false })
  await clock.finish(ann.computer.startLive({ ...live, setFile }))
  await ann.do.erase({ id: old! })
  await ann.do.addTracks({ name: 'Home' })
  await ann.do.save()
  const opening = ann.call('recent.open', { id: room })
  await ann.until(({ session }) => session?.joining?.replace?.merge)
  await ann.call('session.replace', { id: ann.view.joining!.replace!.id, use: false, merge: true })
  await opening
  await clock.runAsync('70 s')
  await settle()
  deepEqual(ann.view.conflicts, [])
  deepEqual(trackNames(ben), ['1-MIDI', '2-Audio', '3-Audio', 'Drums', 'Home'])
  assertSameSets(ann, ben)
})

test('on a Mac, too, a host who saved nothing in the session may have merged what they did at home in the old Set', async (t) => {
  const { ann, ben, clock, settle } = await apps(t, {
    ann: onMac({ live: { demo: true } }),
    ben: {},
  })
  const setFile = await saveAs(ann, 'Jam')
  const reopen = async (): Promise<void> => {
    await ann.do.quit({ save: false })
    await clock.finish(ann.computer.startLive({ ...onMac({ live: {} }).live, setFile }))
    await clock.runAsync('5 s')
  }
  await reopen()
  await ann.call('session.host')
  const { id: room } = ann.view
  await ben.call('session.join', { link: ann.link })
  await ben.do.addTracks({ name: 'Friday' })
  await settle()
  await ann.call('session.leave')
  await reopen()
  await ann.do.erase({ id: ann.live.set.tree.order('tracks')[0]! })
  await ann.do.addTracks({ name: 'Home' })
  await ann.do.save()
  const opening = ann.call('recent.open', { id: room })
  await ann.until(({ session }) => session?.joining?.replace?.merge)
  await ann.call('session.replace', { id: ann.view.joining!.replace!.id, use: false, merge: true })
  await ann.until(({ session }) => session?.joining?.save)
  await ann.do.save()
  await opening
  await settle()
  deepEqual(ann.view.conflicts, [])
  const names = ['1-Wavetable', '2-Drift', '3-Analog', 'Friday', 'Home']
  deepEqual([trackNames(ann), trackNames(ben)], [names, names])
})

test('work at home in one copy of the Set after the other is merged each time, also when nothing else was saved', async (t) => {
  const { ann, ben, clock, settle } = await joined(t)
  const { name } = ann.live.set.get(ann.live.set.tree.order('tracks')[0]!).props
  const trackOf = ({ live: { set } }: App) =>
    set.get(set.tree.order('tracks').find((id) => set.get(id).props.name === name)!)
  for (const volume of [0.625, 0.375]) {
    await ben.call('session.leave')
    const setFile = pathOf(ben)
    await ben.do.quit({ save: false })
    await clock.finish(ben.computer.startLive({ setFile }))
    await settle()
    await ben.do.save({ path: join(dirname(setFile), `Idea ${volume}.als`) })
    await ben.do.set({ id: trackOf(ben).id, props: { volume } })
    await ben.do.save()
    const joining = ben.call('session.join', { link: ann.link })
    await stageIs(ben, 'ask')
    await ben.call('opening.confirm', { id: ben.state.opening!.id, merge: true })
    await joining
    await settle()
    deepEqual([trackOf(ann).props.volume, ben.view.conflicts], [volume, []])
    assertSameSets(ann, ben)
  }
})

test('a jam keeps the name that it got after its next host had left', async (t) => {
  const { ann, ben, settle } = await together(t)
  await ben.do.save({})
  await ben.call('session.leave')
  await saveAs(ann, 'Jam')
  await ann.call('session.leave')
  await ben.call('session.host', { fresh: true })
  await ann.call('session.join', { link: ben.link })
  await settle()
  deepEqual(
    [ann, ben].map((app) => [basename(pathOf(app)), app.view.conflicts]),
    [
      ['Jam.als', []],
      ['Jam.als', []],
    ],
  )
})

test('somebody goes on with the same files on another computer, and no work stays behind', async (t) => {
  const { ann, ben: desk, room, settle, add, clock } = await joined(t)
  const { link } = ann
  const laptop = await add('laptop')
  const carry = async (from: App, to: App) => {
    const [old, home] = [from, to].map(({ computer }) => join(computer.homeDir, 'Music'))
    await to.do.open({ save: false })
    rmSync(home!, { recursive: true, force: true })
    cpSync(old!, home!, { recursive: true, preserveTimestamps: true })
    await to.do.open({ save: false, path: pathOf(from).replace(old!, home!) })
    await clock.runAsync('2 s')
  }
  await saveAs(desk, 'Jam', 'Music/Jam')
  await settle()
  await desk.call('session.leave')
  await desk.do.load({
    track: await desk.do.addTracks({ name: 'At the desk' }),
    device: 'Operator',
  })
  await desk.do.save()
  await carry(desk, laptop)
  await laptop.call('session.join', { link })
  await settle()
  ok(trackNames(ann).includes('At the desk'))
  assertSameSets(ann, laptop)
  await laptop.call('session.leave')
  await laptop.do.addTracks({ name: 'On the train' })
  await laptop.do.save()

  await carry(laptop, desk)
  await desk.call('recent.open', { id: room })
  await settle()
  equal(
    trackNames(ann).filter((name) => name === 'At the desk' || name === 'On the train').length,
    2,
  )
  assertSameSets(ann, desk)
  for (const app of [desk, ann]) await app.call('session.leave')
  await desk.do.save()

  // A session that this computer has never hosted: the others have to get the link of the new one.
  const other = await add('other')
  await carry(desk, other)
  await other.call('session.host')
  match(other.state.notices[0]!.body, /^“Jam” already has a session/)
  await ann.call('session.join', { link: other.link })
  await settle()
  assertSameSets(ann, other)
})

test("whoever hosts the song next passes on what their own Live can't hold", async (t) => {
  const whole = { plugins: ['Glass', 'Smoke'] }
  const people = { ann: { live: whole }, ben: { live: { plugins: ['Smoke'], maxTracks: 5 } } }
  const { ann, ben, add, settle, clock } = await apps(t, people)
  await ann.call('session.host')
  const track = await ann.do.addTracks({ name: 'Lead' })
  const glass = await ann.do.load({ track, device: 'Glass', plugin: true, kind: 'instrument' })
  await ann.do.pickSound({ id: glass, sound: "Ann's" })
  await ann.do.addTracks({ name: 'No room' })
  await ben.call('session.join', { link: ann.link })
  await settle()
  const lead = ben.live.set.tree.order('tracks')[4]!
  const smoke = await ben.do.load({ track: lead, device: 'Smoke', plugin: true })
  await ben.do.pickSound({ id: smoke, sound: "Ben's" })
  await clock.runAsync('1 min')
  const song = describeSet(ann.live)
  for (const app of [ann, ben]) await app.call('session.leave')

  await ben.call('session.host', { fresh: true })
  const cat = await add('cat', { live: whole })
  await cat.call('session.join', { link: ben.link })
  await settle()
  deepEqual(differencesBetween(song, describeSet(cat.live)), [])
})

test('a guest waits for a host who is away, and joins on their return', async (t) => {
  const { ann, ben, room, clock } = await joined(t)
  await ben.call('session.leave')
  await ann.call('session.leave')
  await ben.call('recent.open', { id: room })
  await clock.runAsync('1 min')
  deepEqual([ben.state.opening?.stage, ben.state.session, ben.state.notices], ['waiting', null, []])
  await clock.runAsync('2 min')
  equal(ben.state.notices[0]?.title, 'Still waiting for the host')
  await ann.call('recent.open', { id: room })
  await clock.runAsync('3500 ms')
  deepEqual([ben.state.opening, ben.view.id, ben.state.notices], [undefined, room, []])
})

test('a link to another address than the session had is joined only if its person agrees', async (t) => {
  const { ann, ben, room, clock, settle } = await joined(t)
  await ben.call('session.leave')
  const known = URL.parse(ann.link)!.origin
  ann.computer.moveTo('192.168.7.99')
  await clock.runAsync('2 min')
  await ben.call('session.join', { link: ann.link })
  await settle()
  const { id, stage, addresses } = ben.state.opening!
  deepEqual(
    [stage, addresses, ann.view.peers.length],
    ['elsewhere', { known, opened: 'http://192.168.7.99:8787' }, 1],
  )
  await ben.call('opening.confirm', { id })
  await settle()
  deepEqual([ben.view.id, ben.state.opening], [room, undefined])
  await ben.call('session.leave')
  await ben.call('session.join', { link: ann.link })
  equal(ben.view.id, room)
})

test('a session resumes after an update or a crash, unless that was long ago or Live stays closed', async (t) => {
  const { ben, room, clock } = await joined(t)
  const restart = (minutesAgo: Record<string, number>, meanwhile?: () => unknown) =>
    ben.restart(() => {
      const marks = Object.entries(minutesAgo).map(([key, ago]) => [
        key,
        { room, at: clock.now() - ago * 60_000 },
      ])
      const config = { ...ben.stored('app.json'), ...Object.fromEntries(marks) }
      writeFileSync(join(ben.computer.dataDir, 'app.json'), JSON.stringify(config))
      return meanwhile?.()
    })
  const crashTold = () =>
    ben.activity.some((line) => line.startsWith('Vantoro stopped unexpectedly'))
  for (const [ago, crashed] of [
    [5, false],
    [11, true],
  ] as const) {
    await restart({ resumeAfterRestart: ago, sessionRunning: 2 })
    await inSync(ben)
    await clock.runAsync('1 s')
    equal(crashTold(), crashed)
  }
  await restart({ sessionRunning: 31 })
  await clock.runAsync('10 s')
  deepEqual([ben.state.session, ben.stored('app.json').sessionRunning], [null, undefined])
  await restart({ sessionRunning: 1 }, () => ben.computer.stopLive())
  await clock.runAsync('3 min')
  equal(ben.state.notices[0]?.title, 'Resume your session when Live is open')
})

test('Save As on one computer has every Live save under that name, made legal there', async (t) => {
  if (process.platform === 'win32') return t.skip("Windows takes no Mac's file names")
  const { ann, ben, win, mac, settle } = await apps(t, {
    ann: { live: { demo: true } },
    ben: {},
    win: { platform: 'win32' },
    mac: { platform: 'darwin' },
  })
  await saveAs(ann, 'Jam')
  await ann.call('session.host')
  for (const guest of [ben, win, mac]) await guest.call('session.join', { link: ann.link })
  await settle()
  await saveAs(ann, '..Mix: final?', 'Jam')
  await settle()
  deepEqual(
    [ben, win, mac].map(inHome),
    ['..Mix_ final?', '..Mix_ final_', '_.Mix_ final?'].map((name) =>
      join('Documents/Vantoro/Jam Project', `${name}.als`),
    ),
  )
  const { name, state, adapted } = win.view.setName!
  deepEqual([name, state, adapted], ['..Mix: final?', 'same', true])
  ok(win.activity.some((line) => line.endsWith('“Jam.als” is still there as it was.')))

  ben.computer.disk.free = 0
  await saveAs(mac, 'Take 3')
  await settle()
  deepEqual(
    [ann, win, ben].map(({ live }) => live.set.record.name),
    ['Take 3', 'Take 3', '..Mix_ final?'],
  )
  const failure = () => ben.state.notices.find(({ action }) => action?.command === 'setname.retry')
  match(failure()!.body, /the disk hasn't room for it/)
  ben.computer.disk.free = 2 ** 40
  await ben.call('setname.retry')
  await settle()
  deepEqual([ben.live.set.record.name, failure()], ['Take 3', undefined])
})

for (const system of SYSTEMS) {
  test(`on ${system} a Live that can't hold the session is closed, and one that can is started`, async (t) => {
    const { app, station, live: suite, clock } = await setUpApp(t, system)
    const lite = station.install('12.2.1', {
      slots: ['Vantoro'],
      libraryIn: dirname(suite.userLibrary),
    })
    lite.liveOptions = { edition: 'lite' }
    await station.open(suite)
    cpSync(app.live.install.newSet, factorySetPlaces(suite.program)[0]!)
    await app.start()
    await connected(app)
    const path = await saveAs(app, 'Jam')
    await app.call('session.host')
    const { id: room } = app.view
    await app.call('session.leave')
    await app.do.save({})
    await clock.finish(suite.quit())
    await station.open(lite)
    await app.until(({ live }) => live.version === '12.2.1')

    await app.call('recent.open', { id: room })
    const { id, switchTo } = app.state.opening!
    equal(switchTo, 'Live Suite')
    station.boxOpen = true
    await app.call('opening.confirm', { id })
    await stageIs(app, 'stillOpen')
    station.boxOpen = false
    await app.call('opening.confirm', { id })
    deepEqual([app.view.id, lite.pid, suite.starts.at(-1)], [room, undefined, path])
  })
}

for (const made of ['a new Set', 'an untitled Set']) {
  test(`work done in ${made} while the host is waited for is never replaced without a question`, async (t) => {
    const { ann, ben, room, settle } = await hosted(t)
    const { link } = ann
    await ann.call('session.leave')
    const record = { link, room, server: parseLink(link)!.server, name: 'Jam', usedAt: 1 }
    ben.computer.writeFile('.kestrin/joined.json', JSON.stringify({ sessions: [record] }))
    if (made === 'a new Set') await saveAs(ben, 'Sketch')
    await ben.call('recent.open', { id: room })
    if (made === 'a new Set') await ben.call('opening.confirm', { id: ben.state.opening!.id })
    equal(ben.state.opening?.stage, 'waiting')
    await ben.do.load({ track: await ben.do.addTracks({ name: 'Idea' }), device: 'Operator' })

    await ann.call('recent.open', { id: room })
    await settle()
    ok(trackNames(ben).includes('Idea'))
    await ben.call('session.replace', { id: ben.view.joining!.replace!.id, use: false })
    await settle()
    deepEqual([ben.state.session, trackNames(ben).includes('Idea')], [null, true])
    if (made === 'an untitled Set') return

    const again = ben.service.call('recent.open', { id: room })
    await ben.until(({ session }) => session?.joining?.replace)
    await ben.call('session.replace', { id: ben.view.joining!.replace!.id, use: true })
    await ben.computer.clock.finish(again)
    await settle()
    assertSameSets(ann, ben)
    deepEqual(
      ben.stored<{ sessions: { fresh?: true }[] }>('joined.json').sessions[0]?.fresh,
      undefined,
    )
  })
}

test('work done in a new Set counts after a leave, though the automation in Live was still being read', async (t) => {
  const { ann, ben, room, clock, settle } = await hosted(t)
  await saveAs(ben, 'Mine')
  const joining = ben.service.call('session.join', { link: ann.link })
  await ben.until(({ session }) => session)
  const { bridge } = ben.service.activeSession!
  const request = bridge.request.bind(bridge)
  bridge.request = (message, ...rest) =>
    message.t === 'automation' ? new Promise(() => {}) : request(message, ...rest)
  await inSync(ben)
  ok(ben.state.pending)
  await ben.call('session.leave')
  await clock.finish(joining)
  await settle()

  await ben.do.addTracks({ name: 'Idea' })
  await ben.call('recent.open', { id: room })
  await settle()
  ok(trackNames(ann).includes('Idea'))
})

test('a host takes their session into a new Set, also after a cancel, unless they worked in it', async (t) => {
  const { ann, ben, clock, settle } = await hosted(t)
  await ann.call('session.leave')
  await ben.do.addTracks({ name: 'Shared' })
  await saveAs(ben, 'Song')
  await ben.call('session.host')
  const { id: room } = ben.view
  const leave = async () => {
    await ben.call('session.leave')
    await ben.do.save({})
  }
  const makeAndCancel = async () => {
    await leave()
    await ben.do.addTracks({})
    await ben.call('recent.open', { id: room, fresh: true })
    const { id } = ben.state.opening!
    const confirmed = ben.service.call('opening.confirm', { id })
    await clock.until(() => ben.live.dialog.open)
    await ben.call('opening.cancel', { id })
    await clock.finish(confirmed)
    deepEqual([ben.state.opening, ben.state.pending], [undefined, null])
    ben.live.dialog.close('save')
    await settle()
    ok(!trackNames(ben).includes('Shared'))
  }

  await makeAndCancel()
  await ben.call('session.host')
  await settle()
  deepEqual([ben.view.id, trackNames(ben).includes('Shared')], [room, true])

  await makeAndCancel()
  await ben.do.load({ track: await ben.do.addTracks({ name: 'Idea' }), device: 'Operator' })
  void ben.service.call('session.host')
  await settle()
  ok(ben.view.joining?.replace && trackNames(ben).includes('Idea'))
})

test('a resume is tried ten times, 30 s apart, and then left to the person', async (t) => {
  const { ann, ben, room, clock, logged } = await joined(t)
  const crash = async () => {
    const config = ben.stored('app.json')
    await ben.restart(() => {
      ben.computer.writeFile('.kestrin/app.json', JSON.stringify(config))
    })
  }
  const tries = () =>
    logged.filter(({ message }) => message.startsWith('resuming the session')).length
  const newService = ben.newService.bind(ben)
  ben.newService = () => {
    const service = newService()
    service.setUpdate({ status: 'downloading', required: true })
    return service
  }
  await crash()
  await clock.runAsync('70 s')
  deepEqual([tries(), ben.state.session], [3, null])
  ben.service.setUpdate({ status: 'idle' })
  await clock.runAsync('30 s')
  deepEqual([ben.view.id, ann.view.peers.length], [room, 2])

  await crash()
  await clock.runAsync('10 min')
  deepEqual([tries(), ben.state.notices[0]?.title], [14, "The session didn't resume"])
})

test('without its storage folder no session starts, and one that is to resume waits for it', async (t) => {
  const { ann, ben, room, clock, settle } = await hosted(t)
  const folder = join(ben.computer.homeDir, 'Drive')
  await ben.call('storage.move', { folder })
  await ben.call('session.join', { link: ann.link })
  await settle()
  const config = ben.stored('app.json')
  await ben.restart(() => {
    ben.computer.writeFile('.kestrin/app.json', JSON.stringify(config))
    renameSync(folder, `${folder} away`)
  })
  const missing = { code: 'storage_missing' }
  await rejects(ben.call('session.host'), missing)
  await rejects(ben.call('session.join', { link: ann.link }), missing)
  await rejects(ben.call('recent.open', { id: room }), missing)
  equal((await ben.call('session.check', { link: ann.link })).blocked, 'storage')
  await clock.runAsync('1 min')
  equal(ben.state.session, null)
  renameSync(`${folder} away`, folder)
  await settle()
  equal(ben.view.sync, 'in-sync')
})

test('a link is joined while Live is closed: Live starts with a new Set, and later with the same', async (t) => {
  const install = { installed: true, installDir: temporaryFolder(t) }
  const { ann, ben, room, settle } = await hosted(t, async (app, setFile) => {
    await app.computer.startLive({ ...install, setFile })
  })
  await ben.computer.startLive(install)
  await settle()
  const { link } = ann
  for (const opens of [{ kind: 'new' }, { kind: 'copy', set: 'Jam' }]) {
    await ben.computer.stopLive()
    await ben.until(({ live }) => live.canStart)
    deepEqual((await ben.call('session.check', { link })).opens, { ...opens, starts: true })
    await ben.call('session.join', { link })
    await settle()
    deepEqual([ben.view.id, inHome(ben)], [room, join('Documents/Vantoro/Jam Project/Jam.als')])
    assertSameSets(ann, ben)
    await ben.call('session.leave')
    await ben.do.save({})
  }
})
