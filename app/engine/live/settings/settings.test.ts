import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { rmdirSync, writeFileSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import type { RunCommand } from '../files/index.ts'
import { sanitize } from './app-config.ts'
import { loadAppConfig, saveAppConfig, updateAppConfig } from './app-config-file.ts'
import { hostingOf } from './hosting.ts'
import { machineId } from './machine-id.ts'
import type { Machine } from './machine-id.ts'
import { ensurePeerSecret } from './peer-secret.ts'

test('an invalid setting is dropped without affecting the others', () => {
  const lives = Array.from({ length: 12 }, (_, at) => ({ program: `/Live ${at >> 1}`, version: 3 }))
  const place = {
    path: '/a',
    id: 'short',
    switched: { from: '/b', merged: true, merges: ['', '/c'] },
  }
  const read = sanitize({
    name: 'Mia',
    color: 7,
    peer: 'no spaces',
    theme: 'pink',
    hosting: { mode: 'local', port: 0 },
    renderWarmInstances: 40,
    renderWarmMemoryMb: -1,
    pluginFolders: [' ', 3, '/vst'],
    setsFolder: ' /Sets ',
    updates: { channel: 'beta' },
    knownLives: [{}, ...lives],
    picture: null,
    storage: { cap: 0.5, keepDays: 5000, kept: [place, {}], extra: 1 },
    unknown: 1,
  })
  assert.deepEqual(read, {
    name: 'Mia',
    renderWarmInstances: 16,
    pluginFolders: ['/vst'],
    setsFolder: '/Sets',
    knownLives: Array.from({ length: 6 }, (_, at) => ({ program: `/Live ${at}` })),
    picture: null,
    storage: { keepDays: 3650, kept: [{ path: '/a', switched: { from: '/b', merges: ['/c'] } }] },
  })
  assert.deepEqual(sanitize([1]), {})
})

test('where a relay is given, no stored address is used', () => {
  const given = { KESTRIN_RELAY_URL: ' https://relay.example// ' }
  const stored = { mode: 'server', url: 'http://old' } as const
  assert.deepEqual(hostingOf(stored, given), { mode: 'server', url: 'https://relay.example' })
  assert.deepEqual(hostingOf(stored, {}), stored)
  assert.deepEqual(hostingOf(undefined, { KESTRIN_RELAY_URL: 'https:///x' }), {
    mode: 'local',
    port: 8787,
  })
})

test('settings that cannot be read now are never written over', async (t) => {
  const folder = temporaryFolder(t)
  const [file, older] = [join(folder, 'app.json'), join(folder, 'agent.json')]
  await writeFile(older, '{"name":"Mia"}')
  await writeFile(file, 'not JSON')
  assert.deepEqual(await loadAppConfig(folder), { name: 'Mia' })
  const peer = 'P0ebV4xTqLm2'
  await updateAppConfig({ peer }, folder)
  await Promise.all([
    updateAppConfig({ theme: 'light', setupDone: true }, folder),
    updateAppConfig({ name: undefined }, folder),
  ])
  assert.deepEqual(await loadAppConfig(folder), { peer, theme: 'light', setupDone: true })

  // A folder in its place: there, but unreadable.
  await rm(file)
  await mkdir(file)
  const clock: Clock = { ...systemClock, after: (_, run) => systemClock.after(0, run) }
  assert.deepEqual(await loadAppConfig(folder, { clock }), { name: 'Mia' }, 'the engine starts')
  await assert.rejects(updateAppConfig({ theme: 'dark' }, folder, { clock }), { code: 'EISDIR' })
  await assert.rejects(saveAppConfig({}, folder, { clock }), { code: 'EISDIR' })
})

test('settings that can be read only a moment later are not taken for absent', async (t) => {
  const folder = temporaryFolder(t)
  const file = join(folder, 'app.json')
  await mkdir(file)
  const after: Clock['after'] = (_, run) => {
    rmdirSync(file)
    writeFileSync(file, '{"name":"Mia"}')
    return systemClock.after(0, run)
  }
  const clock = { ...systemClock, after }
  assert.deepEqual(await loadAppConfig(folder, { clock }), { name: 'Mia' })
})

test('engines that start at once end with one peer secret', async (t) => {
  const folder = temporaryFolder(t)
  const door = JSON.stringify(new URL('./peer-secret.ts', import.meta.url).href)
  const program = join(folder, 'engine.mjs')
  await writeFile(
    program,
    `import { ensurePeerSecret } from ${door}
     process.once('message', async () => process.send(await ensurePeerSecret(${JSON.stringify(folder)})))
     process.send('up')`,
  )
  const engines = Array.from({ length: 4 }, () => fork(program))
  await Promise.all(engines.map((engine) => once(engine, 'message')))
  const secrets = engines.map((engine) => once(engine, 'message'))
  for (const engine of engines) engine.send('go')
  const told = new Set((await Promise.all(secrets)).map(([secret]) => secret as string))
  assert.equal(told.size, 1)
  const [secret] = told
  assert.match(secret!, /^[\w-]{43}$/)
  assert.equal(await readFile(join(folder, 'installation.key'), 'utf8'), `${secret}\n`)

  await writeFile(join(folder, 'installation.key'), 'damaged')
  assert.notEqual(await ensurePeerSecret(folder), 'damaged')
})

test('the machine id is read on every system', async (t) => {
  const folder = temporaryFolder(t)
  const guid = 'ABCDEF00-1111-2222-3333-444444444444'
  const says =
    (stdout: string, code = 0): RunCommand =>
    () =>
      Promise.resolve({ code, stdout })
  const none = () => Promise.reject(new Error('none'))
  const ids = [
    { platform: 'win32', run: says(`  MachineGuid    REG_SZ    ${guid}\r\n`) },
    { platform: 'darwin', run: says('  "IOPlatformUUID" = "U-1"\n') },
    {
      platform: 'linux',
      readSystemFile: (path) => (path.startsWith('/var') ? Promise.resolve('m1\n') : none()),
    },
  ] satisfies Machine[]
  const told = await Promise.all(ids.map((machine) => machineId(machine, folder)))
  assert.deepEqual(told, [guid.toLowerCase(), 'U-1', 'm1'])

  const silent: Machine = { platform: 'win32', run: says('', 1) }
  const made = await machineId(silent, folder)
  assert.match(made, /^[0-9a-f-]{36}$/)
  assert.equal(await machineId(silent, folder), made)
})
