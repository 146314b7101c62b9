import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { mkdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ServiceError } from '../../app/engine/service/index.ts'
import type { SettingsPatch } from '../../app/engine/service/index.ts'
import { apps, together } from './apps.ts'

const NO_LIVE = { ann: { live: false } } as const

test('settings survive a restart, calls at the same time and calls during the start', async (t) => {
  const { ann, clock } = await apps(t, NO_LIVE)
  const { color } = ann.state.profile
  const hosting = { mode: 'local', port: 9000 } as const
  await clock.finish(
    Promise.all([
      ann.service.call('settings.update', { hosting, telemetry: true }),
      ann.service.call('profile.update', { name: ' Annie ', color: '#123456' }),
      ann.service.call('settings.update', { undoKeys: false, storage: { cap: 250.6 } }),
      ann.service.call('setup.finish'),
    ]),
  )
  const before = ann.stored('app.json')
  match(String(before.telemetryId), /^[\w-]{24}$/)

  await clock.finish(ann.service.stop())
  ann.service = ann.newService()
  const early = [
    ann.service.call('settings.update', { theme: 'light' }),
    ann.service.call('profile.update', { color: '#ffd43b' }),
  ]
  await ann.start()
  await Promise.all(early)
  deepEqual(ann.stored('app.json'), { ...before, theme: 'light', color: '#ffd43b' })
  const { settings, profile, setup } = ann.state
  deepEqual(
    [before.color, profile, setup.done, settings.hosting, settings.undoKeys, settings.storage.cap],
    [color, { name: 'Annie', color: '#ffd43b' }, true, hosting, false, 251],
  )
  await ann.call('settings.update', { telemetry: false })
  ok(!('telemetryId' in ann.stored('app.json')))
})

test('a settings file that is damaged or out of reach for a moment loses nothing', async (t) => {
  const { ann } = await apps(t, NO_LIVE)
  await ann.call('settings.update', { undoKeys: false, telemetry: true })
  const file = join(ann.computer.dataDir, 'app.json')
  const before = ann.stored('app.json')
  ann.computer.writeFile(file, '{"pee')
  await ann.call('settings.update', { theme: 'light' })
  deepEqual(ann.stored('app.json'), { ...before, theme: 'light' })

  await ann.restart(() => {
    renameSync(file, `${file}.away`)
    mkdirSync(file)
  })
  rmdirSync(file)
  renameSync(`${file}.away`, file)
  await ann.call('settings.update', { theme: 'system' })
  deepEqual(ann.stored('app.json'), { ...before, theme: 'system' })
})

test('settings are kept within their limits, and a refused call changes none', async (t) => {
  const { ann } = await apps(t, {
    ann: { live: false, env: { KESTRIN_RELAY_URL: 'http://given.test/' } },
  })
  const many = Array.from({ length: 40 }, (_, n) => `/f${n}`)
  const cases: [given: object, kept: SettingsPatch][] = [
    [{ renderWarmMemoryMb: 5_000_000 }, { renderWarmMemoryMb: 1_048_576 }],
    [
      { renderWarmMemoryMb: 2.5, undoMine: 0 },
      { renderWarmMemoryMb: 1_048_576, undoMine: true },
    ],
    [{ pluginFolders: [' ', 3, ...many] }, { pluginFolders: many.slice(0, 32) }],
    [
      { storage: { keepDays: 9000, cap: 0 } },
      { storage: { cap: 'auto', keepDays: 3650, auto: true } },
    ],
    [
      { hosting: { mode: 'server', url: 'http://other.test' } },
      { hosting: { mode: 'server', url: 'http://given.test' } },
    ],
  ]
  for (const [given, kept] of cases) {
    await ann.call('settings.update', given)
    deepEqual(ann.state.settings, { ...ann.state.settings, ...kept })
  }
  const before = [ann.state.settings, readFileSync(join(ann.computer.dataDir, 'app.json'), 'utf8')]
  for (const wrong of [
    { updates: { channel: 'nightly' } },
    { theme: 'pink' },
    { hosting: { mode: 'local', port: 0 } },
  ]) {
    await rejects(ann.call('settings.update', { undoMine: false, ...(wrong as object) }), /Unknown/)
  }
  await ann.call('link.open', { url: 'kestrin://join#i=abc' })
  deepEqual(
    [ann.state.settings, readFileSync(join(ann.computer.dataDir, 'app.json'), 'utf8')],
    before,
  )
})

test('any params to any call get a result or an error message', async (t) => {
  const { ann, ben, clock, logged } = await together(t)
  await ben.call('session.leave')
  const source = readFileSync(
    new URL('../../app/engine/service/types/calls.ts', import.meta.url),
    'utf8',
  )
  const names = [...source.matchAll(/^ {2}'([\w.]+)': Call/gm)].map(([, name]) => name!)
  const fields =
    'name color id link url on use theme hosting updates storage telemetry contentFolders private'.split(
      ' ',
    )
  const odd = [null, 7, '', 'x', [], [null], { toString: null }, true]
  const allParams = [
    undefined,
    ...odd,
    ...odd.map((value) => Object.fromEntries(fields.map((field) => [field, value]))),
  ]
  ok(names.length > 70)
  for (const app of [ann, ben]) {
    // These would end or begin a session.
    for (const name of names.filter(
      (known) => !['session.leave', 'session.host', 'setup.live'].includes(known),
    )) {
      for (const params of allParams) {
        const failure: unknown = await clock.finish(
          app.service.serve(name, params).then(
            () => null,
            (error: unknown) => error,
          ),
        )
        const isSentence =
          failure instanceof ServiceError ||
          (failure instanceof Error && failure.constructor === Error)
        ok(
          failure === null || isSentence,
          `${name} with ${JSON.stringify(params)}: ${String(failure)}`,
        )
      }
    }
  }
  deepEqual([ann.view.sync, logged.filter(({ level }) => level === 'error')], ['in-sync', []])
})

test('the state follows Live as it starts, opens another Set and quits', async (t) => {
  const { ann, clock } = await apps(t, NO_LIVE)
  deepEqual(ann.state.live, { status: 'waiting', detail: 'Open Ableton Live 12.' })
  const { rev } = ann.state
  await clock.runAsync('1 min')
  equal(ann.state.rev, rev)

  await ann.computer.startLive({
    liveProgram: ann.computer.writeFile('Ableton Live 12 Suite.exe', ''),
  })
  await ann.until(({ hostPreview }) => hostPreview)
  const path = join(ann.computer.homeDir, 'Song.als')
  await ann.do.save({ path })
  await ann.until(({ hostPreview }) => hostPreview?.set === 'Song')
  deepEqual(ann.state.live.set, { name: 'Song', path })
  await ann.do.open({ save: false })
  await ann.until(({ live }) => live.status === 'connected' && !live.set?.path)
  await ann.do.quit({ save: false })
  await ann.until(({ live }) => live.status === 'waiting')
  deepEqual([ann.state.live.canStart, ann.state.hostPreview], [true, undefined])
})

test('an app that cannot take its lock as it starts finds Live once it can', async (t) => {
  const { ann, clock } = await apps(t, { ann: { service: { lock: true } } })
  const lock = join(ann.computer.dataDir, 'app.lock')
  await rejects(
    ann.restart(() => mkdirSync(lock)),
    /Could not take the Vantoro lock/,
  )
  rmdirSync(lock)
  await clock.runAsync('10 s')
  equal(ann.state.live.status, 'connected')
})

test('an app connects to Live as soon as another one lets go of it, however late', async (t) => {
  const { ann, clock } = await apps(t, { ann: {} })
  const other = ann.service
  ann.service = ann.newService()
  await ann.start()
  await clock.runAsync('1 min')
  equal(ann.state.live.status, 'taken')
  await clock.finish(other.stop())
  await ann.until(({ live }) => live.status === 'connected')
})

test("an old script holds sessions until Live is restarted, and a restart that doesn't help is told", async (t) => {
  const live = { lacks: ['script-files'], nativeHelper: 'load-failed' }
  const { ann } = await apps(t, { ann: { live } })
  const titles = () => ann.state.notices.map(({ title }) => title)
  await ann.call('live.reconnect')
  await rejects(ann.call('session.host'), { code: 'live_restart' })
  equal(
    titles().filter((title) => title === 'Outlines, name tags and clip fades are off').length,
    1,
  )
  await ann.computer.startLive(live)
  await ann.until(() => titles().includes("Live didn't load the updated Vantoro"))
  await ann.call('session.host')
})

test('opened links and the notice of a required update come and go', async (t) => {
  const { ann } = await apps(t, NO_LIVE)
  await rejects(
    ann.call('link.open', { url: 'https://example.test' }),
    /isn't a Vantoro invite link/,
  )
  await ann.call('link.open', { url: 'kestrin://join#i=abc&n=Jam' })
  const { id, title } = ann.state.notices[0]!
  equal(title, "Couldn't open the invite")
  await ann.call('notice.dismiss', { id })
  await ann.call('link.open', { url: 'http://relay.test/r/room-1/?k=key' })
  await ann.call('link.dismiss', { id: 1 })
  deepEqual(ann.state.opened, {
    id: 2,
    kind: 'session',
    link: 'http://relay.test/r/room-1#k=key',
    room: 'room-1',
  })

  await rejects(ann.call('update.check'), /doesn't update itself/)
  ann.service.setUpdate({ status: 'downloading', required: true })
  await rejects(ann.call('update.install'), /isn't downloaded yet/)
  ann.service.setUpdate({ status: 'ready', version: '2.0', required: true })
  await rejects(ann.call('update.download'), /downloaded already/)
  deepEqual(
    ann.state.notices.map(({ body }) => body),
    ['2.0 fixes a problem in this version. Restart to update.'],
  )
  await ann.call('notice.dismiss', { id: ann.state.notices[0]!.id })
  deepEqual(ann.state.notices, [])
})
