import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { StandInDesktop } from '../../../stand-ins/desktop/index.ts'
import { temporaryFolder } from '../../engine/temporary-folder.testing.ts'
import { mayBeInvite } from './app-links.ts'
import { frontCommand } from './bring-to-front.ts'
import { settled, startShell } from './shell.testing.ts'
import type { Setting } from './shell.testing.ts'
import { LINK } from './states.testing.ts'

const PROFILE = {
  home: '~/.kestrin-staging',
  site: 'https://site.example//',
  cloud: 'https://cloud.example',
  relay: ' https://relay.example/ ',
}

function withProfile(t: TestContext, text: string, setting: Setting = {}) {
  const profiles = temporaryFolder(t)
  writeFileSync(join(profiles, 'staging.json'), text)
  const argv = ['.', '--profile=Nope', '--profile=staging']
  return startShell(t, { argv, files: { profiles }, ...setting })
}

test('a run profile reaches the engine, the title and the URL scheme', async (t) => {
  const { engine, window, homeDir, desktop } = await withProfile(t, JSON.stringify(PROFILE), {
    computer: { env: { ELECTRON_RUN_AS_NODE: '1' } },
  })
  const { KESTRIN_SCRIPT_DIR: _, KESTRIN_HEADLESS, ...env } = engine.options.env
  assert.deepEqual(env, {
    KESTRIN_PROFILE: 'staging',
    KESTRIN_HOME: `${homeDir}/.kestrin-staging`,
    KESTRIN_SITE_URL: 'https://site.example',
    KESTRIN_CLOUD_URL: 'https://cloud.example',
    KESTRIN_RELAY_URL: 'https://relay.example',
  })
  assert.equal(
    KESTRIN_HEADLESS,
    resolve(import.meta.dirname, '../../../stand-ins/live/remote-script/headless.py'),
  )
  assert.partialDeepStrictEqual(window.options, { title: 'Vantoro (staging)', keepsTitle: true })
  assert.partialDeepStrictEqual(desktop.app.registered.urlScheme, {
    args: [resolve('.'), '--profile=Nope', '--profile=staging'],
  })
})

test('a broken run profile ends the start in its own words', async (t) => {
  const but = (fields: object): string => JSON.stringify({ ...PROFILE, ...fields })
  const cases: [string, string, Setting?][] = [
    ['{', "profiles/staging.json isn't valid JSON ("],
    ['[]', 'profiles/staging.json must be a JSON object'],
    [but({ home: ' ' }), 'profiles/staging.json: "home" is missing'],
    [but({ site: 'https://<site>' }), '"site" is still a placeholder: https://<site>'],
    [but({ cloud: 'cloud' }), '"cloud" isn\'t an address: cloud'],
    [but({ relay: 'http://r/' }), '"relay" must be an https:// address: http://r'],
    [but({ updates: { url: 'ftp://u' } }), '"updates.url" must be an https:// address'],
    [but({ updates: { keys: 'short' } }), '"updates.keys" must be public keys'],
    [but({}), 'ENOENT', { files: { profiles: '/nowhere' } }],
    [but({}), 'profiles are for runs from the repository (', { resourcesDir: '/opt/app' }],
  ]
  for (const [text, reason, setting] of cases) {
    const { desktop, printed, engines } = await withProfile(t, text, setting)
    const message = desktop.dialogs.shown[0]!.message as string
    assert.ok(message.startsWith('The "staging" profile can\'t be used: '), message)
    assert.ok(message.includes(reason), message)
    assert.deepEqual([printed, desktop.app.status, engines], [[`Vantoro: ${message}`], 1, []])
  }
})

test('an installed FL flavour on Windows has its own folders and no URL scheme', async (t) => {
  const { engine, desktop, homeDir, window } = await startShell(t, {
    resourcesDir: '/opt/app',
    computer: {
      platform: 'win32',
      env: { KESTRIN_FLAVOR: 'fl-test', KESTRIN_DEV_URL: 'http://x' },
    },
  })
  assert.partialDeepStrictEqual(engine.options.env, {
    KESTRIN_HOME: join(homeDir, '.kestrin-fltest'),
    KESTRIN_FL_SCRIPT_DIR: join('/opt/app/fl-script/Vantoro'),
    KESTRIN_RENDER_EXE: join('/opt/app/native/kestrin-render.exe'),
    KESTRIN_KEEP_SCRIPT_UPDATED: '1',
  })
  assert.equal(desktop.app.folder('userData'), join(homeDir, '.config', 'Vantoro FL Test'))
  assert.deepEqual(Object.keys(desktop.app.registered), ['userModelId', 'menu'])
  assert.deepEqual([window.url, window.options.devTools], ['app://ui/index.html', false])
})

test("a second start hands its link over and exits; the latest opens after the engine's first state", async (t) => {
  const { engine, homeDir, window } = await startShell(t, { argv: ['.', 'kestrin://join#l=first'] })
  window.close()
  const second = await startShell(t, { homeDir, argv: ['.', 'KESTRIN://join#l=second'] })
  assert.deepEqual([second.desktop.app.status, second.engines, second.window], [0, [], undefined])
  assert.ok(window.visible)
  assert.equal(engine.calls.length, 0)

  engine.publish()
  engine.publish()
  assert.deepEqual(
    engine.calls.map(({ name, params }) => [name, params]),
    [['link.open', { url: 'KESTRIN://join#l=second' }]],
  )
})

test('the uninstall mode runs beside the app, shows nothing, and ends even when it hangs', async (t) => {
  const { homeDir } = await startShell(t)
  const { engine, desktop, clock, system, window } = await startShell(t, {
    homeDir,
    argv: ['.', '--remove-from-live'],
  })
  assert.deepEqual(
    [engine.args, system.tray, window],
    [['--remove-from-live'], undefined, undefined],
  )
  clock.run(599_999)
  assert.equal(desktop.app.status, undefined)
  clock.run(1)
  assert.deepEqual([desktop.app.status, engine.killed], [0, true])
})

test('a Mac offers to move the app to Applications until that is declined', async (t) => {
  const homeDir = temporaryFolder(t)
  const start = async (...answers: string[]) => {
    const prepare = ({ app, dialogs }: StandInDesktop): void => {
      app.inApplicationsFolder = false
      dialogs.answers.push(...answers)
    }
    const { desktop, engines } = await startShell(t, {
      homeDir,
      resourcesDir: '/opt/app',
      computer: { platform: 'darwin' },
      prepare,
    })
    desktop.app.exit(0)
    return { asked: desktop.dialogs.shown.length, started: engines.length }
  }
  assert.deepEqual(await start('Move to Applications'), { asked: 1, started: 0 })
  assert.deepEqual(await start(), { asked: 1, started: 1 })
  assert.deepEqual(await start(), { asked: 0, started: 1 })
})

test('only what looks like an invite leaves the clipboard, and never on a Mac', async (t) => {
  for (const text of [LINK, 'kestrin:x', 'HTTP://h/a/r/abc/?x&k=1', 'https://h/join#i=1']) {
    assert.ok(mayBeInvite(` ${text}\n`), text)
  }
  const others = ['', 'hunter2', `${LINK} x`, 'https://h/r/abc#key=1', 'https://h/join?x=1']
  for (const text of [...others, LINK + 'x'.repeat(4096)]) assert.ok(!mayBeInvite(text), text)

  for (const [platform, expected] of [
    ['linux', [{ text: LINK }, { text: '' }]],
    ['darwin', []],
  ] as const) {
    const { engine, system, window } = await startShell(t, { computer: { platform } })
    const focusWith = (text: string): Promise<void> => {
      system.clipboard = text
      window.blur()
      window.focus()
      return settled()
    }
    await focusWith(LINK)
    engine.publish()
    await focusWith('hunter2')
    engine.publish({ offer: { room: 'r', link: LINK, name: 'Night Drive' } })
    await focusWith('hunter2')
    assert.deepEqual(
      engine.calls.map(({ params }) => params),
      expected,
    )
  }
})

test("Live's window is fetched only on Windows, and only for a process id", () => {
  const { program, args } = frontCommand(4711, 'win32', { SystemRoot: 'D:\\Windows' })!
  const script = Buffer.from(args.at(-1)!, 'base64').toString('utf16le')
  // Another program of that name may lie in the folder from which the app was started.
  assert.equal(program, 'D:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe')
  assert.match(script, /Get-Process -Id 4711\n/)
  for (const pid of [0, -1, 1.5, NaN]) assert.equal(frontCommand(pid, 'win32', {}), null)
  assert.equal(frontCommand(4711, 'darwin', {}), null)
})
