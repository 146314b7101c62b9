import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import {
  appendFileSync,
  cpSync,
  existsSync,
  readFileSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { SHELL_FOLDERS, SYSTEMS, preferencesWith } from '../world/index.ts'
import type { App } from './apps.ts'
import { connected, setUpApp, workstationApp } from './workstation-app.ts'

const PACKAGED = { service: { keepScriptUpdated: true, hostOnLan: false } }

function stepsOf(app: App): string[] {
  const steps: string[] = []
  app.service.on('state', ({ setup: { working } }) => {
    if (working && working !== steps.at(-1)) steps.push(working)
  })
  return steps
}

for (const system of SYSTEMS) {
  test(`${system}: the guide installs the script and the Player, chooses a slot and starts Live again`, async (t) => {
    const { app, station, computer, live } = await workstationApp(t, system, { slots: ['Push'] })
    const [older, eleven] = [station.install('12.0.2'), station.install('11.3')]
    const song = join(computer.homeDir, 'Song.als')
    const saving = { setFile: song, demo: true, liveVersion: live.version }
    const first = await computer.clock.finish(computer.startLive(saving))
    await computer.clock.finish(first.do.quit({}))
    station.shipPlayer('1')
    await station.open(live, song)
    await app.start()
    deepEqual(
      app.state.setup.installs.map(({ script }) => script),
      ['missing', 'missing', 'missing'],
    )
    deepEqual([app.state.setup.player, app.state.setup.surface], ['missing', { state: 'free' }])

    const steps = stepsOf(app)
    const second = rejects(
      Promise.resolve().then(() => app.service.call('setup.live')),
      /Wait a moment/,
    )
    deepEqual(await app.call('setup.live'), { restarted: true })
    await second
    await connected(app)

    ok(steps.includes('Closing Live…'), steps.join())
    deepEqual(live.starts, [song, song])
    deepEqual(
      [live, older, eleven].map(({ preferences }) => preferences),
      [['Push', 'Vantoro'], ['Vantoro'], []].map(preferencesWith),
    )
    const { setup, live: shown, notices, finishUpdate } = app.state
    deepEqual(
      [setup.installs[0]?.script, setup.player, setup.surface?.state],
      ['current', 'current', 'chosen'],
    )
    deepEqual(
      [setup.working, shown.scriptOutdated, finishUpdate, notices],
      [undefined, undefined, undefined, []],
    )

    await computer.clock.finish(live.quit())
    await app.until((state) => state.live.status === 'waiting')
    deepEqual(await app.call('setup.live'), { restarted: false })
  })

  test(`${system}: Live 11 is left alone, and isn't taken for the Live that is set up`, async (t) => {
    const { app, station, live, clock } = await workstationApp(t, system, PACKAGED)
    const eleven = station.install('11.3', { libraryIn: temporaryFolder(t) })
    await station.open(live)
    await clock.finish(live.quit())
    await station.open(eleven)
    await app.start()
    const { restarted } = await app.call('setup.live')
    // On a Mac nothing tells where Live 12 is before the script has run in it.
    if (!restarted) await station.open(live)
    await connected(app)
    deepEqual([eleven.starts.length, station.closeRequests], [1, 0])
    deepEqual(readdirSync(eleven.userLibrary), [])

    await clock.finish(live.quit())
    rmSync(live.prefsDir, { recursive: true })
    await rejects(app.call('setup.live'), { code: 'live_version' })
    equal(station.closeRequests, 0)
  })

  test(`${system}: an older Live's User Library is gone, and today's new Set stays a new one`, async (t) => {
    const { app, station, live, clock, computer } = await workstationApp(t, system, PACKAGED)
    const older = station.install('12.0.2')
    const settings = readFileSync(older.file('Library.cfg'), 'utf8')
    // No folder can be made there, as on a drive that isn't connected.
    writeFileSync(
      older.file('Library.cfg'),
      settings.replace(/(<ProjectPath Value=")[^"]*"/, '$1/proc/Old drive"'),
    )
    await station.open(live, computer.writeFile('Yesterday.als', ''))
    await clock.finish(live.quit())
    await station.open(live)
    await app.start()
    await app.call('setup.live')
    await connected(app)
    equal(live.starts.at(-1), undefined)
  })

  test(`${system}: a Live that runs without the script is started again`, async (t) => {
    const { app, station, live } = await setUpApp(t, system, PACKAGED)
    rmSync(live.remoteScripts, { recursive: true })
    await station.open(live)
    await app.start()
    deepEqual(await app.call('setup.live'), { restarted: true })
    await connected(app)
  })

  test(`${system}: with all slots in use nothing is closed until the person picks one`, async (t) => {
    const slots = ['A', 'B', 'C', 'D', 'E', 'F']
    const { app, station, live } = await workstationApp(t, system, { slots })
    await station.open(live)
    await app.start()
    deepEqual(app.state.setup.surface, { state: 'full', slots })
    await rejects(app.call('setup.live'), { code: 'surfaces_full' })
    await rejects(app.call('setup.live', { replace: 6 }), /no such slot/)
    equal(station.closeRequests, 0)
    await app.call('setup.live', { replace: 2 })
    await connected(app)
    deepEqual(live.preferences, preferencesWith(slots.with(2, 'Vantoro')))
  })

  test(`${system}: the log of a failed start gives its problem, until Live connects`, async (t) => {
    const { app, station, live, clock, sim } = await workstationApp(t, system, { slots: null })
    await station.open(live)
    await app.start()
    live.scriptError = 'ImportError: no module named socket'
    await app.call('setup.live')
    await app.until(({ setup }) => setup.problem)
    const facts = `its settings file has Vantoro in slot 1; Vantoro's files in ${live.userLibrary}: current`
    deepEqual(app.state.setup.problem, {
      code: 'script_failed',
      detail: `Traceback (most recent call last):\n  File "${join(live.remoteScripts, 'Vantoro')}/__init__.py", line 9\n${live.scriptError}; ${facts}`,
    })
    await clock.runAsync('30 s')
    equal(sim.logged.filter(({ message }) => message.includes("didn't start in it")).length, 1)

    live.scriptError = undefined
    live.resetsSlots = true
    await app.call('setup.live', { again: true })
    equal(app.state.setup.problem?.code, undefined)
    await app.until(({ setup }) => setup.problem)
    deepEqual(app.state.setup.problem, {
      code: 'not_chosen',
      detail: `Live 12.1.5 read its Control Surfaces as ${Array(7).fill('None').join(', ')}; ${facts}`,
    })

    await live.quit()
    live.resetsSlots = false
    station.computer.writeFile(live.file('Preferences.cfg'), preferencesWith(['Vantoro']))
    await station.open(live)
    await connected(app)
    equal(app.state.setup.problem, undefined)
  })

  test(`${system}: an updated script holds sessions until Live has been restarted`, async (t) => {
    const { app, station, live } = await setUpApp(t, system, PACKAGED)
    await station.open(live)
    appendFileSync(join(station.shippedScript, '__init__.py'), '#')
    await app.start()
    equal(app.state.setup.installs[0]?.script, 'current')
    deepEqual(app.state.finishUpdate, { live: true, asks: false })
    await rejects(app.call('session.host'), { code: 'live_restart' })

    const [{ title, action } = {}] = app.state.notices
    deepEqual([title, action?.command], ['Restart Live to finish updating', 'setup.live'])
    await app.call('setup.live', action?.params)
    await connected(app)
    deepEqual([app.state.finishUpdate, app.state.notices], [undefined, []])
    await app.call('session.host')
    await rejects(app.call('setup.live'), /Leave the session/)
  })

  test(`${system}: the former name goes once the Live that used it has closed`, async (t) => {
    const { app, station, live, clock } = await setUpApp(t, system, { slots: ['Kestrin'] })
    cpSync(station.shippedScript, join(live.remoteScripts, 'Kestrin'), { recursive: true })
    await station.open(live)
    await app.start()
    await clock.runAsync('1 min')
    ok(existsSync(join(live.remoteScripts, 'Kestrin')))
    await clock.finish(live.quit())
    await clock.runAsync('20 s')
    deepEqual(
      [readdirSync(live.remoteScripts), live.preferences],
      [['Vantoro'], preferencesWith(['Vantoro'])],
    )
  })
}

test('a User Library whose place Windows does not tell is not written into Library.cfg', async (t) => {
  const { app, station, live } = await workstationApp(t, 'win32')
  delete station.registry[SHELL_FOLDERS]
  const before = readFileSync(live.file('Library.cfg'), 'utf8')
  await app.start()
  await app.call('setup.live')
  equal(readFileSync(live.file('Library.cfg'), 'utf8'), before)
})

test('a session and a set-up never start beside each other', async (t) => {
  const { app, station, live } = await setUpApp(t, 'win32')
  await station.open(live)
  await app.start()
  await connected(app)
  const setUp = app.call('setup.live', { again: true })
  await app.until(({ setup }) => setup.working)
  await rejects(app.call('session.host'), /setting Live up/)
  deepEqual(await setUp, { restarted: true })
  await connected(app)

  const hosted = app.call('session.host')
  await rejects(app.call('setup.live', { again: true }), /Leave the session|busy/)
  await hosted
  equal(station.closeRequests, 1)
})

test('on Windows sessions wait for the Player, and then for the Live that ran without it', async (t) => {
  const { app, station, live, computer } = await setUpApp(t, 'win32', PACKAGED)
  computer.writeFile('.kestrin/app.json', '{"setupDone":true}')
  station.shipPlayer('1')
  station.playerSetup = { code: 1223 }
  await app.start()
  equal(station.playerSetupRuns, 1)
  deepEqual(app.state.finishUpdate, { live: false, asks: true })
  deepEqual(
    app.state.notices.map(({ action }) => action?.command),
    ['setup.installPlayer'],
  )

  await station.open(live)
  await connected(app)
  await rejects(app.call('session.host'), { code: 'player_update' })
  deepEqual(await app.call('setup.live', { finish: true }), { restarted: false })
  await rejects(app.call('setup.live'), { code: 'player_declined' })
  deepEqual(await app.call('setup.installPlayer'), { cancelled: true })
  station.playerSetup = { code: 500_005 }
  await rejects(app.call('setup.live'), { code: 'player_failed' })

  station.playerSetup = {}
  const [runs, alongside] = [station.playerSetupRuns, app.service.call('setup.installPlayer')]
  await app.call('setup.installPlayer')
  deepEqual([await alongside, station.playerSetupRuns], [{ cancelled: false }, runs + 1])
  await app.call('live.reconnect')
  await connected(app)
  await rejects(app.call('session.host'), { code: 'live_restart' })

  await app.call('setup.live', { finish: true })
  await connected(app)
  deepEqual([app.state.finishUpdate, app.state.notices], [undefined, []])
  await app.call('session.host')
})

test('on a Mac the Player is updated at the start, and outside packaged runs it holds nothing', async (t) => {
  const packaged = await setUpApp(t, 'darwin', PACKAGED)
  packaged.station.shipPlayer('1')
  await packaged.app.start()
  deepEqual([packaged.app.state.setup.player, packaged.app.state.notices], ['current', []])

  const { app, station, live } = await setUpApp(t, 'darwin')
  station.shipPlayer('1')
  await station.open(live)
  await app.start()
  await app.call('session.host')
  equal(app.state.setup.player, 'missing')
})

test('a Live that a dialog box keeps open is asked again, and its settings wait for it', async (t) => {
  const { app, station, live, clock } = await workstationApp(t, 'win32')
  await station.open(live)
  await app.start()
  const steps = stepsOf(app)
  station.boxOpen = true
  await rejects(app.call('setup.live'), /Live is still open \(it may be asking/)
  deepEqual([steps.at(-1), station.closeRequests], ['Live is still open.', 1])
  deepEqual([live.preferences, app.state.setup.working], [preferencesWith([]), undefined])

  clock.after(10_000, () => (station.boxOpen = false))
  deepEqual(await app.call('setup.live'), { restarted: true })
  equal(station.closeRequests, 3)
})

test('Cancel, as Live asks whether to save the Set, ends the set-up', async (t) => {
  const { app, station, clock, live } = await workstationApp(t, 'win32')
  await station.open(live)
  await app.start()
  let questions = 0
  const askToClose = (): void => {
    questions++
    station.boxOpen = true
    clock.after(3000, () => (station.boxOpen = false))
  }
  Object.assign(station, { askToClose })
  const began = clock.now()
  await rejects(app.call('setup.live'), /Live is still open/)
  ok(questions === 1 && clock.now() - began < 30_000)
})

test('a Live that is installed after the guide is noticed, and a start that never comes is reported', async (t) => {
  const { app, station, live, computer, clock } = await workstationApp(t, 'win32', PACKAGED)
  await station.open(live)
  await live.quit()
  await app.start()
  await app.call('setup.finish')
  station.install('12.2', { libraryIn: computer.homeDir })
  await clock.runAsync('6 s')
  deepEqual([app.state.setup.installs.length, app.state.setup.liveToSetUp], [2, true])

  // The program is known from the log alone.
  t.mock.method(live, 'start', async () => {})
  deepEqual(await app.call('setup.live'), { restarted: true })
  await clock.runAsync('115 s')
  equal(app.state.setup.problem?.code, undefined)
  await clock.runAsync('10 s')
  deepEqual(app.state.setup.problem, { code: 'live_not_started', detail: '' })
  match((await app.call('setup.installScript')).target, /Remote Scripts.Vantoro$/)
})
