import assert from 'node:assert/strict'
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { test } from 'node:test'
import { readArguments } from './arguments.ts'
import { Live } from './live.ts'
import { liveInFolder } from './testing/live-in-folder.ts'

type Line = Record<string, any>

test('runs as its own process, is found through its discovery file and controlled over stdin', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'vantoro-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const discovery = join(home, '.kestrin', 'bridge.json')
  const script = join(import.meta.dirname, 'remote-script', 'headless.py')
  const begin = async (
    ...more: string[]
  ): Promise<{ live: ChildProcess; next: () => Promise<Line> }> => {
    const env = { ...process.env, HOME: home, USERPROFILE: home, TMPDIR: home }
    const live = spawn('python3', [script, '--port', '0', '--tick-ms', '5', '--quiet', ...more], {
      env,
    })
    t.after(() => live.kill())
    const lines = createInterface({ input: live.stdout! })[Symbol.asyncIterator]()
    return { live, next: async () => JSON.parse((await lines.next()).value as string) as Line }
  }

  const { live, next } = await begin('--returns', '0', '--live-version', '12.2.1')
  const ready = await next()
  assert.equal(ready.event, 'ready')
  const { port, token, pid, live: version } = JSON.parse(readFileSync(discovery, 'utf8')) as Line
  assert.deepEqual([port, token, pid, version], [ready.port, ready.token, live.pid, '12.2.1'])
  live.stdin!.write('{"do":"addTracks","name":"Lead"}\n')
  assert.equal((await next()).event, 'done')
  live.stdin!.write('{"do":"rename","id":"nothing","name":""}\n')
  assert.deepEqual((await next()).error, 'No such object')
  live.stdin!.end()
  await once(live, 'exit')
  assert.equal(existsSync(discovery), false)

  const second = await begin()
  await second.next()
  second.live.kill('SIGKILL')
  await once(second.live, 'exit')
  assert.ok(existsSync(discovery), 'a crash tidies nothing up')
})

test('a switch, a setting or a lever that would have no effect is refused', async (t) => {
  for (const [line, why] of [
    ['--stopped-time-lag 5', /isn't simulated/],
    ['--tracks many', /takes a number/],
    ['--demo --returns 0', /its own tracks/],
    ['--edition Suite', /only lite, intro/],
    ['--lacks fade', /a feature can't be "fade"/],
    ['--packs /folder', /takes JSON/],
  ] as const) {
    assert.throws(() => new Live(readArguments(line.split(' ')).options), why)
  }
  const { live } = await liveInFolder(t)
  await assert.rejects(live.do.habit({ name: 'clamps' }), /has no setting true/)
  await assert.rejects(live.do.habit({ name: 'drift', setting: 5 }), /has no setting 5/)
  await assert.rejects(live.do.refuse({ kind: 'export' }), /device export/)
  await assert.rejects(live.do.deletePlayer({ link: 1 }), /No such Player/)
})
