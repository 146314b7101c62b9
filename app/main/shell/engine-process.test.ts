import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { settled, startShell } from './shell.testing.ts'
import type { PlayedEngine } from './shell.testing.ts'
import { LINK } from './states.testing.ts'

const STOPPED = { ok: false, message: "Vantoro's engine stopped. It starts again by itself." }
const STARTING = { ok: false, message: "Vantoro's engine is starting. Try again in a moment." }

test('an engine that exits fails its calls and starts again, ever later', async (t) => {
  const { engines, clock, call } = await startShell(t)
  const inFlight = [call('session.host'), call('session.undo')]
  for (const [exits, delay] of [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000].entries()) {
    engines.at(-1)!.exit(1)
    assert.deepEqual(await call('session.leave'), STARTING)
    clock.run(delay - 1)
    assert.equal(engines.length, exits + 1)
    clock.run(1)
    assert.equal(engines[exits + 1]!.received[0]!.t, 'update')
    clock.run('10 min')
  }
  assert.deepEqual(await Promise.all(inFlight), [STOPPED, STOPPED])
})

test("nothing that a replaced engine says counts as its successor's", async (t) => {
  const { engine: old, engines, clock, call, desktop, shell } = await startShell(t)
  void call('session.host')
  old.exit(1)
  desktop.app.events.emit('open-url', 'kestrin://join#l=abc')
  clock.run(1000)
  const current = engines[1]!
  const pending = call('session.undo')

  old.answer('late')
  old.publish()
  old.send({ t: 'secret', id: 1, op: 'get', name: 'key' })
  old.send({ t: 'stopped' })
  old.exit(1)
  clock.run('1 min')
  assert.equal(engines.length, 2)
  assert.equal(shell!.engine.ready, false)
  assert.deepEqual(
    current.received.map((message) => message.t),
    ['update', 'call'],
  )

  current.answer('Undone.')
  assert.deepEqual(await pending, { ok: true, result: 'Undone.' })
  current.publish()
  assert.equal(current.calls.at(-1)!.name, 'link.open')
})

for (const [how, end, exitsAfter] of [
  ['answers', (engine: PlayedEngine) => engine.send({ t: 'stopped' }), 50],
  ['exits', (engine: PlayedEngine) => engine.exit(0), 50],
  ['hangs', () => {}, 8050],
] as const) {
  test(`quitting waits for an engine that ${how}`, async (t) => {
    const { engine, engines, clock, desktop, system, window } = await startShell(t)
    system.tray!.choose('Quit Vantoro')
    desktop.app.quit()
    assert.equal(engine.received.filter((message) => message.t === 'stop').length, 1)
    end(engine)
    await clock.runAsync(exitsAfter - 1)
    assert.deepEqual([desktop.app.status, engine.killed], [undefined, false])
    await clock.runAsync(1)
    await settled()
    assert.deepEqual([desktop.app.status, engine.killed], [0, how !== 'exits'])
    assert.ok(window.close(), 'the window really closes')
    clock.run('1 min')
    assert.equal(engines.length, 1)
  })
}

test('quitting between two engines ends at once and starts none', async (t) => {
  const { engine, engines, clock, desktop } = await startShell(t)
  engine.exit(1)
  desktop.app.quit()
  assert.equal(desktop.app.status, 0)
  clock.run('1 min')
  assert.equal(engines.length, 1)
})

test('the log goes through the engine, and into its file without keys while none runs', async (t) => {
  const { engine, desktop, homeDir } = await startShell(t)
  desktop.app.events.emit('page-gone', { reason: 'clean-exit', exitCode: 0 })
  desktop.app.events.emit('page-gone', { reason: 'oom', exitCode: 5 })
  assert.deepEqual(
    engine.received.filter((message) => message.t === 'log'),
    [
      {
        t: 'log',
        level: 'error',
        msg: "the window's process ended",
        fields: { error: 'oom (exit code 5)' },
      },
    ],
  )
  engine.exit(1)
  desktop.app.events.emit('rejection', LINK)
  const logs = join(homeDir, '.kestrin', 'logs')
  const line = readFileSync(join(logs, readdirSync(logs)[0]!), 'utf8')
  assert.match(line, /"main: unhandled rejection in the main process".*417#k=…"/)
})

function secret(engine: PlayedEngine, op: 'get' | 'set' | 'delete', name: string, value?: string) {
  engine.send({ t: 'secret', id: 7, op, name, ...(value !== undefined && { value }) })
  const answer = engine.received.at(-1)!
  assert.ok(answer.t === 'secret-result' && answer.id === 7)
  return answer.ok ? answer.value : `refused: ${answer.message}`
}

test('a secret survives a restart of the app and stands in no file in the clear', async (t) => {
  const { engine, desktop, homeDir } = await startShell(t)
  assert.equal(secret(engine, 'set', 'device-key', 'hunter2-ünï'), undefined)
  desktop.app.exit(0)
  for (const file of readdirSync(homeDir, { recursive: true, withFileTypes: true })) {
    if (file.isFile())
      assert.ok(!readFileSync(join(file.parentPath, file.name)).includes('hunter2'))
  }
  if (process.platform !== 'win32') {
    assert.equal(statSync(join(homeDir, '.kestrin/secrets/device-key.bin')).mode & 0o777, 0o600)
  }

  const { engine: next } = await startShell(t, { homeDir })
  assert.equal(secret(next, 'get', 'device-key'), 'hunter2-ünï')
  secret(next, 'delete', 'device-key')
  assert.equal(secret(next, 'get', 'device-key'), null)
  assert.equal(secret(next, 'set', 'device-key'), 'refused: unknown secret operation')
  for (const name of ['../app', 'Key', 'a.b', '', 'x'.repeat(65)]) {
    assert.equal(secret(next, 'set', name, 'v'), 'refused: invalid secret name')
  }
})

test('without real encryption nothing is stored; old plain keys are read, old plain tokens deleted', async (t) => {
  const { engine, desktop, homeDir } = await startShell(t)
  const folder = join(homeDir, '.kestrin', 'secrets')
  for (const keyStore of [{ name: 'basic_text' }, { name: 'kwallet', available: false }]) {
    Object.assign(desktop.encryption, keyStore)
    for (const name of ['invite-key', 'account-refresh']) {
      assert.match(secret(engine, 'set', name, 'v')!, /^refused: this system offers no encryption/)
    }
  }
  assert.ok(!existsSync(folder))

  mkdirSync(folder, { recursive: true })
  for (const name of ['invite-key', 'account-refresh'])
    writeFileSync(join(folder, `${name}.bin`), 'v1:old')
  assert.equal(secret(engine, 'get', 'invite-key'), 'old')
  assert.equal(secret(engine, 'get', 'account-refresh'), null)
  assert.deepEqual(readdirSync(folder), ['invite-key.bin'])
})
