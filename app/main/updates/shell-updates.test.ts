import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import type { TestContext } from 'node:test'
import { LoopbackSite } from '../../../stand-ins/desktop/index.ts'
import type { UpdateState } from '../../engine/service/index.ts'
import { temporaryFolder } from '../../engine/temporary-folder.testing.ts'
import { settled, startShell } from '../shell/shell.testing.ts'
import type { Setting } from '../shell/shell.testing.ts'
import { inSession } from '../shell/states.testing.ts'
import { readPending, writePending } from './across-restarts.ts'
import { installer, maker } from './releases.testing.ts'
import { ShellUpdates } from './shell-updates.ts'
import type { UpdateOs } from './signatures.ts'

const ours = maker()

/** An installed copy, and a feed on loopback that offers it 2.0.0. */
async function installedCopy(t: TestContext, os: UpdateOs) {
  const homeDir = temporaryFolder(t)
  const resourcesDir = join(homeDir, 'resources')
  mkdirSync(resourcesDir)
  writeFileSync(join(resourcesDir, 'app-update.yml'), '')
  const feed = {
    manifest: ours.release('2.0.0', os, { releaseNotes: '<p>Faster.</p>' }),
    file: installer('2.0.0') as string | Promise<string>,
  }
  const site = new LoopbackSite({
    request: async (path) =>
      path.endsWith('.yml') ? Response.json(feed.manifest) : new Response(await feed.file),
    socket: () => {},
  })
  await site.listen()
  t.after(() => site.close())
  const env = { KESTRIN_UPDATE_URL: site.url, KESTRIN_UPDATE_KEYS: ours.key }

  let starts = 0
  async function start(version = '1.0.0', setting: Setting = {}) {
    const { clock = new ManualClock(Date.UTC(2026, 0, 1, 0, starts++)) } = setting
    const states: UpdateState[] = []
    let changed = (): void => {}
    const app = await startShell(t, {
      ...setting,
      clock,
      homeDir,
      resourcesDir,
      version,
      os,
      computer: { platform: os, env, diskSpace: async () => ({ free: 1e12, total: 1e12 }) },
      updates(host, desktop, computer) {
        const pass = host.setUpdateState.bind(host)
        host.setUpdateState = (update) => {
          pass(update)
          states.push(update)
          changed()
        }
        return new ShellUpdates(host, desktop, computer)
      },
    })
    async function reaches(wanted: (update: UpdateState) => unknown): Promise<UpdateState> {
      while (!states.some(wanted)) await new Promise<void>((resolve) => (changed = resolve))
      await settled()
      return states.find(wanted)!
    }
    return {
      ...app,
      states,
      reaches,
      async firstCheck() {
        app.clock.run('20 s')
        return reaches(
          (u) => u.error ?? (u.status === 'ready' || (u.status === 'idle' && u.checkedAt)),
        )
      },
      /** Plays the engine's part in a quit or a restart that has begun. */
      async ends() {
        await settled()
        app.engines.at(-1)?.send({ t: 'stopped' })
        app.clock.run(50)
        await app.desktop.ended
      },
    }
  }
  const trace = join(resourcesDir, 'installed')
  return {
    feed,
    start,
    homeDir,
    userData: join(homeDir, '.config', 'Kestrin'),
    installed: () => (existsSync(trace) ? readFileSync(trace, 'utf8') : null),
  }
}

for (const os of ['win32', 'darwin'] as const) {
  test(`${os}: a signed installer is downloaded, verified and run, and the next start says so`, async (t) => {
    const copy = await installedCopy(t, os)
    const app = await copy.start()
    await app.firstCheck()
    app.system.tray!.choose('Restart to update to 2.0.0')
    app.engine.answer()
    await app.ends()
    assert.equal(copy.installed(), '2.0.0 --relaunch')
    const next = await copy.start('2.0.0')
    const update = { status: 'idle', installed: { from: '1.0.0', notes: 'Faster.' } }
    assert.deepEqual(
      next.engine.received.findLast((m) => m.t === 'update'),
      { t: 'update', update },
    )
    assert.equal(readPending(copy.userData), null)
  })

  test(`${os}: a quit installs a genuine update and nothing else`, async (t) => {
    const other = os === 'win32' ? 'darwin' : 'win32'
    const cases: [object, RegExp, string | null][] = [
      [{}, /^ready/, '2.0.0'],
      [{ file: installer('6.6.6') }, /doesn't match|isn't signed/, null],
      [{ manifest: maker().release('2.0.0', os) }, /couldn't be verified/, null],
      [{ manifest: ours.release('2.0.0', other) }, /couldn't be verified/, null],
      [{ manifest: ours.release('0.9.0', os), file: installer('0.9.0') }, /^idle/, null],
    ]
    for (const [served, shown, installed] of cases) {
      const copy = await installedCopy(t, os)
      Object.assign(copy.feed, served)
      const app = await copy.start()
      const { status, error } = await app.firstCheck()
      assert.match(error ?? status, shown)
      app.desktop.app.quit()
      await app.ends()
      assert.equal(copy.installed(), installed)
    }
  })
}

test('a quit between the download and its check runs nothing', async (t) => {
  const copy = await installedCopy(t, 'darwin')
  copy.feed.file = installer('6.6.6')
  const app = await copy.start()
  app.desktop.updateClient!.afterDownload = () => {
    app.desktop.app.quit()
    return app.ends()
  }
  app.clock.run('20 s')
  await app.desktop.ended
  assert.equal(copy.installed(), null)
})

test('a quiet restart needs no session, a hidden window and 15 minutes without input', async (t) => {
  const copy = await installedCopy(t, 'win32')
  const app = await copy.start()
  await app.firstCheck()
  const restartsWith = (state: object, visible: boolean, idle: number): boolean => {
    app.engine.publish(state)
    app.window.visible = visible
    app.system.idle = idle
    app.clock.run('5 min')
    return app.shell!.quitting
  }
  assert.equal(restartsWith({}, false, 900), false, 'too soon after the start')
  assert.equal(restartsWith(inSession(), false, 900), false)
  assert.equal(restartsWith({ pending: {} }, false, 900), false)
  assert.equal(restartsWith({}, true, 900), false)
  assert.equal(restartsWith({}, false, 899), false)
  assert.equal(restartsWith({}, false, 900), true)
  await app.ends()
  assert.equal(copy.installed(), '2.0.0 --relaunch')
  const { window } = await copy.start('2.0.0', { clock: new ManualClock(app.clock.now()) })
  window.events.emit('ready-to-show')
  assert.equal(window.visible, false)
})

test("the tray's restart waits for the engine's consent", async (t) => {
  const app = await (await installedCopy(t, 'win32')).start()
  await app.firstCheck()
  app.system.tray!.choose('Restart to update to 2.0.0')
  app.engine.send({ t: 'result', id: app.engine.calls.at(-1)!.id, ok: false, message: 'Joining.' })
  await settled()
  const { title, body } = app.system.notifications.at(-1)!
  assert.deepEqual(
    [title, body, app.shell!.quitting],
    ["Vantoro can't restart yet", 'Joining.', false],
  )
})

test("a withdrawn update isn't installed, and what the feed asks outlives the run", async (t) => {
  const copy = await installedCopy(t, 'win32')
  const app = await copy.start()
  await app.firstCheck()
  copy.feed.manifest = ours.release('1.0.0', 'win32', { kestrin: { requirePlayer: true } })
  app.clock.setWall(app.clock.now() + 3_600_000)
  app.desktop.app.events.emit('resume')
  await app.reaches(({ status, requirePlayer }) => status === 'idle' && requirePlayer)
  app.desktop.app.quit()
  await app.ends()
  assert.deepEqual([copy.installed(), readPending(copy.userData)], [null, null])
  assert.equal((await copy.start()).states[0]?.requirePlayer, true)
})

test('a start by a link installs nothing at open, also where the link comes as an event', async (t) => {
  const link = 'kestrin://join#l=abc'
  const byEvent: Setting['prepare'] = ({ app }) => {
    app.whenReady = async () => app.events.emit('open-url', link)
  }
  for (const setting of [{ argv: ['vantoro', link] }, { prepare: byEvent }]) {
    const copy = await installedCopy(t, 'darwin')
    writePending(copy.userData, '2.0.0', 0)
    const { engine } = await copy.start('1.0.0', setting)
    engine.publish()
    assert.deepEqual(
      [engine.calls[0]?.params, readPending(copy.userData)],
      [{ url: link }, '2.0.0'],
    )
  }
})

test('a pending update installs at open, a required one also with automatic updates off', async (t) => {
  const copy = await installedCopy(t, 'darwin')
  writePending(copy.userData, '2.0.0', 0)
  mkdirSync(join(copy.homeDir, '.kestrin'), { recursive: true })
  const updates = { channel: 'stable', automatic: false }
  writeFileSync(join(copy.homeDir, '.kestrin', 'app.json'), JSON.stringify({ updates }))
  const chooses = await copy.start()
  chooses.clock.run(0)
  await chooses.reaches(({ status }) => status === 'available')
  assert.equal(chooses.engines.length, 1)
  chooses.desktop.app.exit(0)

  copy.feed.manifest = ours.release('2.0.0', 'darwin', { minimumVersion: '2.0.0' })
  const app = await copy.start()
  assert.match(app.window.url, /#updating=2\.0\.0$/)
  app.clock.run(0)
  await app.desktop.ended
  assert.deepEqual([copy.installed(), app.engines.length], ['2.0.0 --relaunch', 0])
  assert.equal(app.system.notifications[0]?.title, 'Update Vantoro')
  const stillOld = await copy.start()
  assert.equal(stillOld.engines.length, 1, 'an install that failed is not tried at open again')
})

test('a slow download holds the app closed for 20 s, and no longer', async (t) => {
  const copy = await installedCopy(t, 'win32')
  const file = Promise.withResolvers<string>()
  copy.feed.file = file.promise
  writePending(copy.userData, '2.0.0', 0)
  const app = await copy.start()
  app.clock.run(19_999)
  await app.reaches(({ status }) => status === 'downloading')
  assert.equal(app.engines.length, 0)
  app.clock.run(1)
  assert.equal(app.engines.length, 1)
  file.resolve(installer('2.0.0'))
  await app.reaches(({ status }) => status === 'ready')
  assert.equal(app.shell!.quitting, false)
})

test('a link that is opened while an update is to install at open comes first', async (t) => {
  const copy = await installedCopy(t, 'win32')
  const file = Promise.withResolvers<string>()
  copy.feed.file = file.promise
  writePending(copy.userData, '2.0.0', 0)
  const app = await copy.start()
  app.clock.run(0)
  await app.reaches(({ status }) => status === 'downloading')
  const link = 'kestrin://join#l=abc'
  app.desktop.app.events.emit('second-instance', ['vantoro', link])
  file.resolve(installer('2.0.0'))
  await app.reaches(({ status }) => status === 'ready')
  app.engines[0]?.publish()
  assert.deepEqual([app.engines[0]?.calls[0]?.params, copy.installed()], [{ url: link }, null])
})

test("the engine starts again when the installer doesn't", async (t) => {
  const app = await (await installedCopy(t, 'win32')).start()
  await app.firstCheck()
  app.desktop.updateClient!.installFailure = 'blocked'
  app.system.tray!.choose('Restart to update to 2.0.0')
  app.engine.answer()
  await settled()
  const unanswered = app.call('session.host')
  app.engine.send({ t: 'stopped' })
  app.clock.run(50)
  await app.reaches(({ error }) => error === 'blocked')
  assert.deepEqual([app.engines.length, app.shell!.quitting], [2, false])
  assert.equal((await Promise.race([unanswered, settled()]))?.ok, false)
})
