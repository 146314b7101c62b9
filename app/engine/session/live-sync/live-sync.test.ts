import { deepEqual, equal } from 'node:assert/strict'
import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { Notices } from './notices.ts'
import { LiveOutputLatency, liveLogPath } from './output-latency.ts'

test('a problem is passed on once, a lost change whenever it happens, and Live shows the first and the last text of a burst', () => {
  const clock = new ManualClock()
  const [shown, passed, over]: [string[], string[], string[]] = [[], [], []]
  const notices = new Notices({
    bridge: { notify: (text) => void shown.push(text) },
    inLive: true,
    onProblem: ({ code }) => passed.push(code),
    onSolved: ({ code }) => over.push(code),
    clock,
    log: noopLogger,
  })
  const codes = [
    'first',
    'first',
    'folder_change_lost',
    'folder_change_lost',
    'last',
    'pack_samples',
  ]
  for (const code of codes) notices.problem({ code, message: code })
  notices.notify('ann moved clip “Bass”', true)
  clock.run('3 s')
  deepEqual([passed, shown], [codes.slice(1), ['Vantoro: first', 'Vantoro: last']])
  equal(clock.pending, 0)
  const first = { code: 'first', message: 'first' }
  notices.solved(first)
  notices.solved(first)
  notices.problem(first)
  deepEqual([passed.at(-1), over], ['first', ['first']])
  const lost = { code: 'change_undone', message: 'lost' }
  for (const wait of ['1 s', '11 s', '1 s']) {
    notices.problem(lost)
    clock.run(wait)
  }
  deepEqual(passed.slice(-3), ['first', lost.code, lost.code])
  notices.stop()
})

test("the output latency is the last plausible one in Live's log, looked up every 2 s", (t) => {
  const homeDir = temporaryFolder(t)
  const computer = { platform: 'darwin' as const, env: {}, homeDir, clock: new ManualClock() }
  const log = liveLogPath('12.1', computer)!
  equal(log, join(homeDir, 'Library/Preferences/Ableton/Live 12.1/Log.txt'))
  mkdirSync(dirname(log), { recursive: true })
  const latency = new LiveOutputLatency(
    () => '12.1',
    computer,
    () => {},
  )
  for (const [line, ms] of [
    [': 12.5', 12.5],
    [' (with buffering): 30', 30],
    [': 14', 30],
    [' (with buffering): 6000', 14],
  ] as const) {
    const before = latency.get()
    appendFileSync(log, `Audio In Out: Output Latency${line} ms\n`)
    equal(latency.get(), before)
    computer.clock.run('2 s')
    equal(latency.get(), ms)
  }
})
