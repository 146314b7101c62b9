import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:net'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../computer.ts'
import { borrow, liveTakeReader, runHelper, takesHelper } from './index.ts'

/** A fake helper program. */
const node = (script: string, clock?: ManualClock): Promise<string> =>
  runHelper(process.execPath, ['-e', script], 5000, thisComputer(clock && { clock }))

test('a helper answers with its first line, and is killed when it lingers', async () => {
  const clock = new ManualClock()
  // The line breaks when the program ends.
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const connected = once(server, 'connection')
  const script = `require('net').connect(${port}, '127.0.0.1', () => console.log('one\\ntwo'))`
  assert.equal(await node(script, clock), 'one')
  const [line] = await connected
  assert.equal(clock.pending, 1)
  const ended = once(line.resume(), 'close')
  clock.run('2 s')
  await ended
  server.close()
})

test('a helper without an answer fails with its reason', async () => {
  await assert.rejects(node('process.stdout.write("half a line")'), { code: 'no_answer' })
  await assert.rejects(runHelper('/no/such/program', [], 5000), { code: 'spawn' })
  await assert.rejects(runHelper(process.execPath, ['\0'], 5000), { code: 'spawn' })
  const clock = new ManualClock()
  const silent = node('setInterval(() => {}, 1000)', clock)
  clock.run('5 s')
  await assert.rejects(silent, { code: 'timeout', message: "the take reader didn't answer in 5 s" })
  clock.run('2 s')
})

test('a take is copied through the handle that Live has on it', async () => {
  const asked: unknown[] = []
  const answering = (line: string) =>
    borrow({
      pid: 42,
      path: 'C:\\take.wav',
      dest: 'D:\\copy.part',
      exe: process.execPath,
      run: async (_program, args, limitMs) => {
        asked.push(...args, limitMs)
        return line
      },
    })
  assert.deepEqual(await answering('{"ok":true,"size":7,"more":1}'), { size: 7 })
  assert.deepEqual(asked, ['copy', '42', 'Ableton Live', 'C:\\take.wav', 'D:\\copy.part', 120_000])
  await assert.rejects(answering('{"ok":false,"code":"busy","win32":32}'), {
    code: 'busy',
    message: 'the take reader failed',
    win32: 32,
  })
  await assert.rejects(answering('[]'), { code: 'failed' })
  const bad = { code: 'bad_answer', message: `the take reader said: ${'x'.repeat(200)}` }
  await assert.rejects(answering('x'.repeat(300)), bad)
  const missing = { pid: 42, path: '', dest: '', exe: '/no/such/program' }
  await assert.rejects(borrow(missing), { code: 'no_helper' })
})

test('only Windows needs the take reader', async () => {
  assert.deepEqual(
    [
      takesHelper('darwin'),
      liveTakeReader(() => 42, undefined, thisComputer({ platform: 'linux' })),
    ],
    [null, undefined],
  )
  const notChecked = resolve('not checked.exe')
  const place = { env: { KESTRIN_TAKES_EXE: notChecked } }
  assert.equal(takesHelper('win32', place), notChecked)
  assert.equal(takesHelper('win32', { env: {} }), null)
  const reader = liveTakeReader(() => null, undefined, thisComputer({ platform: 'win32' }))!
  await assert.rejects(reader('take', 'copy'), { code: 'no_live' })
})
