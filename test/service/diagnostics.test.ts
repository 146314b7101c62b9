import { deepEqual, doesNotMatch, equal, match, ok, rejects } from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { appendFileSync, readdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { promisify } from 'node:util'
import { installPlayer, playerState } from '../../app/engine/peersound/index.ts'
import { removeFromLive } from '../../app/engine/service/index.ts'
import { SYSTEMS } from '../world/index.ts'
import type { App } from './apps.ts'
import { ENGINE_MAIN } from './forked-engine.ts'
import { connected, setUpApp, workstationApp } from './workstation-app.ts'

const linesOf = async (app: App): Promise<string[]> =>
  (await app.call('diagnostics.run')).checks.map(({ status, label }) => `${status} ${label}`)

/** One word of each line, from the script's state to the last feature. */
const IN_ORDER =
  `installed answers Outlines edition joins automation lane Racks groups VST3 info waveforms
  zones matrices targets stored own variations Grooves take take Linked hidden transients MPE expression
  tuning scene return Sample-box delays Transformation Shift switches Warp chooser default inserts creates
  longer Ctrl+Z`.split(/\s+/)

for (const system of SYSTEMS) {
  test(`${system}: with a Live that has everything, all check lines come in order`, async (t) => {
    const { app, station, live } = await setUpApp(t, system, { render: true })
    live.liveOptions = { player: true }
    await station.open(live)
    await app.start()

    const { checks, text, logFile } = await app.call('diagnostics.run')
    const takes = system === 'win32' ? ['Recordings'] : []
    const words = [system, '12.1.5', ...IN_ORDER, ...takes, 'audio', 'Rendering', 'Player', 'port']
    deepEqual(
      checks.map(({ id, status, label }, at) => [id, status, label.includes(words[at]!) || label]),
      words.map((word, at) => [`c${at + 1}`, word === 'port' ? 'info' : 'ok', true]),
    )
    ok(
      text.endsWith(
        `${system === 'win32' ? 'private networks.' : '(port 8787)'}\nLog file: ${logFile}`,
      ),
    )
    equal(app.state.live.status, 'connected')
  })

  test(`${system}: the report of a broken set-up names the cause and holds no session link`, async (t) => {
    const { app, station, live, computer } = await workstationApp(t, system, {
      slots: [['Push', 'In', 'None']],
    })
    await station.open(live)
    await app.start()
    live.scriptError = 'ImportError: DLL load failed'
    await app.call('setup.live')
    await app.until(({ setup }) => setup.problem)
    const key = 'Ab3-'.repeat(10) + '_Zz'
    computer.writeFile(
      (await app.call('diagnostics.run')).logFile,
      `{"msg":"connected","link":"https://relay.example/r/room-1#k=short"}\n{"msg":"bridge token ${key}"}\n{"msg":"else"}`,
    )

    const { text, fileName } = await app.call('setup.report')
    match(fileName, /^Vantoro report \d{4}-\d\d-\d\d \d\d\.\d\d\.txt$/)
    const expected = [
      'Connected to Live: no\nProblem: script_failed: Traceback',
      `\n  User Library: ${live.userLibrary} (as Library.cfg says), there\n`,
      "\n  Vantoro's script there: current (2 files)\n",
      '\n    as it was before Vantoro named its User Library: <?xml',
      `pid ${live.pid}; Vantoro's script started\n    read its slots as: 1 Push (In / None); 2 Vantoro; 3 None;`,
      '\n      ImportError: DLL load failed\n',
      '\n    slots as Live read them: found at 120..374\n',
      '\n    "Vantoro" in it at: 156\n    "Kestrin" in it at: nowhere\n  Preferences.cfg.vantoro: ',
      '\n    slots as Live read them: not in this file\n',
      system === 'win32'
        ? `\n  pid ${live.pid} ${live.program}\n  tasklist: ${live.pid}\n`
        : 'list)\n  none\n\n',
      'about Live\n  {"msg":"connected","link":"<url>"}\n  {"msg":"bridge token …"}\n',
    ]
    deepEqual(
      expected.filter((piece) => !text.includes(piece)),
      [],
      text,
    )
    doesNotMatch(text, /relay\.example|Ab3-|"else"/)
  })

  test(`${system}: the uninstaller takes out what is ours and nothing else`, async (t) => {
    const { station, live, computer, clock } = await setUpApp(t, system)
    station.install('12.0', { libraryIn: join(live.userLibrary, '..') })
    station.shipPlayer('1')
    await clock.finish(installPlayer('install', computer))
    const others = ['Push', 'Vantoro.bak', 'Vantoro2']
    const ours = ['Kestrin', 'Vantoro', 'Vantoro.new-0badf00d']
    for (const name of [...others, ...ours])
      computer.writeFile(join(live.remoteScripts, name, '__init__.py'), '')

    if (system === 'win32') {
      station.playerSetup = { code: 1223 }
      const { removed, ...rest } = await clock.finish(removeFromLive(computer))
      deepEqual(
        removed.map((path) => basename(path)),
        ours,
      )
      deepEqual(rest, { left: [], player: 'declined', reason: "Windows' permission was not given" })
      station.playerSetup = {}
      equal((await clock.finish(removeFromLive(computer))).player, 'removed')
    } else {
      const asMac =
        "data:text/javascript,Object.defineProperty(process,'platform',{value:'darwin'})"
      const env = { ...computer.env, USERPROFILE: computer.homeDir }
      await promisify(execFile)(
        process.execPath,
        ['--import', asMac, ENGINE_MAIN, '--remove-from-live'],
        { env },
      )
    }
    deepEqual([readdirSync(live.remoteScripts), await playerState(computer)], [others, 'missing'])
    deepEqual(await clock.finish(removeFromLive(computer)), {
      removed: [],
      left: [],
      player: 'none',
    })
  })
}

test('the checks of Live end at the first thing that is missing', async (t) => {
  const { app, station, live, computer, clock } = await setUpApp(t, 'win32')
  await app.start()
  const lastOfLive = async () => (await linesOf(app)).at(-2)

  appendFileSync(join(live.remoteScripts, 'Vantoro', 'release.py'), '#')
  deepEqual((await app.call('diagnostics.run')).checks.slice(2, -1), [
    {
      id: 'c3',
      status: 'fail',
      label: 'Live has an older version of Vantoro.',
      hint: 'Install it in Settings › Ableton Live, then restart Live.',
    },
    {
      id: 'c4',
      status: 'fail',
      label: "Live isn't connected: open Ableton Live.",
      hint: 'Open Ableton Live. When it is running, the Vantoro app finds Live.',
    },
  ])
  computer.processes.add(42)
  computer.writeFile(
    '.kestrin/app.lock',
    JSON.stringify({ pid: 42, command: 'desktop', startedAt: clock.now() }),
  )
  equal(await lastOfLive(), 'warn Vantoro is running (`desktop`) but not connected to Live yet')
  rmSync(live.remoteScripts, { recursive: true })
  equal(await lastOfLive(), "fail Vantoro isn't installed in Live.")
  equal((await app.call('system.open', { what: 'script' })).path, live.remoteScripts)
  rmSync(live.prefsDir, { recursive: true })
  equal(
    await lastOfLive(),
    'warn No Ableton Live found on this computer (no Live preferences folder).',
  )
  await rejects(app.call('system.open', { what: 'script' }), /wasn't found on this computer/)
  await rejects(app.call('setup.live'), /Install it and open it once first/)
  station.install('11.3')
  equal(
    await lastOfLive(),
    'fail Ableton Live 11.3 is the newest Live on this computer, and Vantoro needs Live 12.',
  )
})

test('the relay is checked as the settings or the session name it', async (t) => {
  const { app, station, live, sim, clock } = await setUpApp(t, 'darwin')
  const { url } = sim.relay
  await station.open(live)
  await app.start()
  await connected(app)
  const last = async () => (await linesOf(app)).at(-1)!

  await app.call('settings.update', { hosting: { mode: 'server', url } })
  ok((await last()).startsWith(`ok The session server at ${url} answers (Vantoro `))
  await app.call('session.host')
  equal(await last(), `ok Connected to the session at ${new URL(url).host}`)
  await clock.finish(sim.relay.stop())
  await clock.runAsync('5 s')
  equal(await last(), `warn The session server at ${new URL(url).host} isn't connected right now`)
  await app.call('session.leave')
  equal(await last(), `fail The session server at ${url} doesn't answer`)
})

test('only web links and known folders are handed to the system', async (t) => {
  const { app, computer } = await workstationApp(t, 'darwin')
  await app.start()
  deepEqual(await app.call('system.openUrl', { url: 'HTTPS://a.example' }), {
    url: 'HTTPS://a.example',
  })
  for (const url of ['mailto:a@b.example', 'file:///etc/passwd', 'x-https://a']) {
    await rejects(app.call('system.openUrl', { url }), /Only web links can be opened/)
  }
  deepEqual(await app.call('system.open', { what: 'logs' }), {
    path: join(computer.dataDir, 'logs'),
  })
  deepEqual(await app.service.serve('system.open', { what: '/etc' }), { path: null })
})
