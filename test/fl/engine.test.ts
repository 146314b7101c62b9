import { deepEqual, equal, rejects } from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { FlEngine } from '../../app/engine/fl/index.ts'
import type { FlEngineOptions } from '../../app/engine/fl/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import type { AppState, MessageFromEngine } from '../../app/engine/service/index.ts'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { VirtualFl } from '../../stand-ins/fl/index.ts'
import { SHELL_FOLDERS, regExe } from '../world/index.ts'
import { becomes, Studio } from './studio.ts'

const base = {
  rev: 1,
  profile: { name: 'Ann' },
  notices: [],
  hostPreview: { plan: 'resume' },
} as unknown as AppState
const log = { debug() {}, info() {}, warn() {}, error() {} }

async function started(t: TestContext, options: Partial<FlEngineOptions> = {}) {
  const home = options.home ?? temporaryFolder(t)
  const computer = thisComputer({ homeDir: home, env: {}, networkInterfaces: () => ({}) })
  const engine = new FlEngine({
    computer,
    home,
    log,
    scriptPort: 0,
    relayPort: 0,
    listen: '127.0.0.1',
    ...options,
  })
  t.after(() => engine.stop())
  await engine.start()
  const view = (): AppState => engine.view(base)
  const openFl = (): Promise<void> => {
    new VirtualFl('Song').open(engine.scriptPort)
    return becomes(() => view().live.version, '26.1.7 (build 5654)')
  }
  return {
    engine,
    home,
    view,
    openFl,
    call: (name: string, params?: unknown) => engine.call(name, params, base),
  }
}

test('the script is put in place, and the chosen program is remembered', async (t) => {
  const scriptDir = temporaryFolder(t)
  const { call, view, home } = await started(t, { scriptDir })
  deepEqual([view().hostPreview, view().notices[0]?.action?.label], [undefined, 'Add to FL Studio'])
  await rejects(call('fl.setup'), /doesn't have FL Studio's script/)
  for (const file of ['device_Vantoro.py', 'vantoro_native.pyd'])
    writeFileSync(join(scriptDir, file), file)
  await call('fl.setup')
  await becomes(() => view().notices, [])
  await call('fl.daw', { daw: 'live' })
  const { engine } = await started(t, { home })
  deepEqual([engine.handles('session.join'), engine.handles('fl.daw')], [false, true])
})

test('on Windows the script goes to the moved Documents folder, and the notices follow FL', async (t) => {
  const [home, drive, scriptDir] = [temporaryFolder(t), temporaryFolder(t), temporaryFolder(t)]
  const ship = (version: string): void => {
    for (const file of ['device_Vantoro.py', 'vantoro_native.pyd'])
      writeFileSync(join(scriptDir, file), version)
  }
  ship('1')
  let running = true
  const registry = regExe({ [SHELL_FOLDERS]: { Personal: '%OneDrive%' } })
  const clock = new ManualClock()
  const computer = thisComputer({
    clock,
    homeDir: home,
    platform: 'win32',
    env: { OneDrive: drive },
    run: async (program, args) =>
      program.endsWith('reg.exe')
        ? registry(args)
        : {
            code: 0,
            stdout: running ? '"FL64.exe","4242","Console"' : 'INFO: No tasks are running',
          },
  })
  const { call, view, engine } = await started(t, { home, computer, scriptDir })
  const shows = (...expected: string[]): Promise<void> => {
    clock.run(4000)
    return becomes(
      () => view().notices.map(({ id, body, action }) => `${id}: ${action?.label ?? body}`),
      expected,
    )
  }
  await shows(
    'fl-setup: Close FL Studio first, then add it: Vantoro works inside FL Studio through a script of its own.',
  )
  await rejects(call('fl.setup'), /Close FL Studio first/)
  running = false
  await shows('fl-setup: Add to FL Studio')
  deepEqual(await call('fl.setup'), {
    path: join(drive, 'Image-Line', 'FL Studio', 'Settings', 'Hardware', 'Vantoro'),
  })
  ship('2')
  await shows('fl-update: Update it')
  running = true
  await shows(
    'fl-update: FL Studio has an older Vantoro script. Close FL Studio, update it, then open FL Studio again.',
  )
  ship('1')
  await shows(
    "fl-midi: FL Studio runs Vantoro's script for a MIDI port named Vantoro: install loopMIDI (free), add a port named Vantoro in it, then close FL Studio and open it again.",
  )
  const fl = new VirtualFl('Song')
  fl.internalsOff = 'an unknown build'
  fl.open(engine.scriptPort)
  await shows(
    "fl-internals: Vantoro's helper doesn't reach this FL Studio's insides (an unknown build): names, levels and knobs sync, notes, clips and channels don't. It knows FL Studio 2026 (26.1.7, build 5654).",
  )
  await call('notice.dismiss', { id: 'fl-internals' })
  await shows()
})

test('hosting, checking, joining and leaving; busy ports are named', async (t) => {
  const ann = await started(t)
  await rejects(ann.call('session.host'), /Open FL Studio first/)
  await ann.openFl()
  await ann.call('session.host')
  await rejects(ann.call('fl.daw', { daw: 'live' }), /Leave the FL Studio session first/)
  const link = ann.view().session!.invite.edit!
  const late = await started(t, { scriptPort: ann.engine.scriptPort! })
  equal(
    late.view().live.detail,
    "Another program is using Vantoro's FL Studio port (47380): close it, then reconnect.",
  )

  const ben = await started(t, { relayPort: Number(new URL(`http://${link}`).port) })
  await ben.openFl()
  await rejects(ben.call('session.host'), /Another program uses port/)
  for (const name of ['session.check', 'session.join'])
    await rejects(ben.call(name, { link: `${link}x` }), /isn't running/)
  await ben.call('link.open', { url: link })
  // Joining would replace the open project, so the person is shown the link first.
  deepEqual([ben.view().session, ben.view().opened?.id], [null, 1])
  await ben.call('session.join', { link })
  deepEqual([ben.view().session?.sync, ben.view().recent[0]?.name], ['in-sync', "Ann's session"])
  await ann.call('session.leave')
  await becomes(() => ben.view().session?.relay.offline?.reason, 'host-left')
})

test('the forked engine of the FL flavour joins a session', async (t) => {
  const studio = new Studio()
  const { session } = await studio.enter('Ann', (fl) => fl.addChannel('Kick'))
  const env = {
    HOME: studio.folder,
    KESTRIN_HOME: join(studio.folder, 'data'),
    KESTRIN_FLAVOR: 'fl-test',
  }
  const child = fork(join(import.meta.dirname, '../../app/engine/service/main.ts'), { env })
  const exited = once(child, 'exit')
  t.after(async () => {
    child.kill('SIGKILL')
    await exited
    await studio.close()
  })
  let state: AppState | undefined
  const listening = Promise.withResolvers<void>()
  child.on('message', (message: MessageFromEngine) => {
    if (message.t === 'secret') child.send({ t: 'secret-result', id: message.id, ok: true })
    if (message.t === 'state') state = message.state
    if (message.t === 'result') listening.resolve()
  })
  // Before its first state, the engine doesn't tell that FL's port is in use.
  await becomes(() => state !== undefined, true)
  child.send({ t: 'call', id: 1, name: 'live.reconnect' })
  await listening.promise
  if (state?.live.detail?.startsWith('Another program'))
    return t.skip("FL's port is in use on this computer")
  const fl = new VirtualFl('Ben')
  fl.open()
  await becomes(() => state?.live.status, 'connected')
  child.send({
    t: 'call',
    id: 2,
    name: 'session.join',
    params: { link: `${session.address}/${session.room}` },
  })
  await becomes(
    () => [state?.daw?.id, state?.session?.sync, fl.channels()],
    ['fl', 'in-sync', ['Kick']],
  )
})
