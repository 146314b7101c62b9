import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { factorySetPlaces } from '../../app/engine/setup/index.ts'
import { assertSameSets } from '../world/index.ts'
import { apps } from './apps.ts'
import type { App, AppOptions } from './apps.ts'
import { connected, setUpApp } from './workstation-app.ts'

const pathOf = ({ live }: App): string => live.set.record.path!
const inHome = (app: App): string => relative(app.computer.homeDir, pathOf(app))
const stageIs = (app: App, stage: string) => app.until(({ opening }) => opening?.stage === stage)
const inSync = (app: App) =>
  app.until(({ session }) => session?.sync === 'in-sync' && !session.joining)

async function saveAs(app: App, name: string, project = name): Promise<string> {
  const path = join(app.computer.homeDir, `${project} Project`, `${name}.als`)
  mkdirSync(join(dirname(path), 'Ableton Project Info'), { recursive: true })
  await app.do.save({ path })
  await app.computer.clock.runAsync('1 s')
  return path
}

/** Ann hosts "Jam". Ben's Live opens what his app asks it to. */
async function hosted(t: TestContext, options: AppOptions = {}) {
  const made = await apps(t, { ann: { live: { demo: true } } })
  const openInLive = async (path: string): Promise<void> => ben.live.openFor(path)
  const ben: App = await made.add('ben', { ...options, service: { openInLive, joinCopy: false } })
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
  ben.live.dialog.close('cancel')
  await clock.finish(confirmed)
  await clock.runAsync('1 s')
  deepEqual(
    [ben.state.session, ben.state.pending, ben.live.set.record.name],
    [null, null, 'Sketch 2'],
  )
  equal(ben.state.notices[0]?.title, "Live didn't open the new Set for “Jam”")
  match(ben.state.notices[0].body, /Jam-1 Project\.$/)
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

test('a guest waits for a host who is away, and joins on their return', async (t) => {
  const { ann, ben, room, clock } = await joined(t)
  await ben.call('session.leave')
  await ann.call('session.leave')
  await ben.call('recent.open', { id: room })
  await clock.runAsync('1 min')
  deepEqual([ben.state.opening?.stage, ben.state.session], ['waiting', null])
  await ann.call('recent.open', { id: room })
  await clock.runAsync('3500 ms')
  deepEqual([ben.state.opening, ben.view.id], [undefined, room])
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

for (const system of ['win32', 'darwin'] as const) {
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
