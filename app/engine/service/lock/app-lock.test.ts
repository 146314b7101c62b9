import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import { existsSync, utimesSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { systemClock } from '@vantoro/core'
import { eventually } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { AppBusyError, AppLock } from './app-lock.ts'
import { lockFile, readLock, runningStatus, statusFile } from './lock-holder.ts'

/** Two processes of one user, on a clock whose pauses are short although they count in full. */
function processes(t: TestContext) {
  const dataDir = temporaryFolder(t)
  let paused = 0
  const now = (): number => Date.now() + paused
  const after: typeof systemClock.after = (ms, run, idle) => {
    if (ms >= 1000) return systemClock.after(60_000, run, idle)
    paused += ms
    return systemClock.after(5, run, idle)
  }
  const of = (pid: number) =>
    thisComputer({
      dataDir,
      pid,
      clock: { ...systemClock, now, after },
      processExists: (id) => id < 100,
    })
  const [one, other] = [of(1), of(2)]
  const stops: string[] = []
  const acquire = (computer = one) =>
    AppLock.acquire('desktop', {
      computer,
      takeover: false,
      onStop: (reason) => stops.push(reason),
    })
  return { one, other, acquire, stops }
}

test('the control server obeys only its token, and others read what the holder reports', async (t) => {
  const { one, other, acquire, stops } = processes(t)
  const lock = await acquire()
  const { port, token } = lock.info.control!
  const cases = [
    ['POST', '/stop', '', 401],
    ['POST', '/stop', `Bearer ${'0'.repeat(32)}`, 401],
    ['GET', '/stop', `Bearer ${token}`, 404],
    ['GET', '/ping?x', `Bearer ${token}`, 404],
  ] as const
  for (const [method, path, authorization, status] of cases) {
    equal(
      (await fetch(`http://127.0.0.1:${port}${path}`, { method, headers: { authorization } }))
        .status,
      status,
    )
  }
  deepEqual(stops, [])
  await rejects(acquire(other), AppBusyError)

  deepEqual(await runningStatus(other), { app: lock.info, status: null })
  lock.report({ live: { connected: true } })
  await eventually(t, () => existsSync(statusFile(one)))
  deepEqual((await runningStatus(other))?.status?.live, { connected: true })

  writeFileSync(lockFile(one), JSON.stringify({ pid: 2, command: 'desktop' }))
  await lock.release()
  deepEqual([(await readLock(one))?.pid, existsSync(statusFile(one))], [2, false])
})

test('a lock that nobody answers for is taken, one that is being made is not', async (t) => {
  const { one, acquire } = processes(t)
  const record = (fields: object) =>
    JSON.stringify({ command: 'desktop', startedAt: Date.now(), ...fields })
  const cases: [content: string, ageS: number, refusal?: RegExp][] = [
    [record({ pid: 500 }), 0],
    [record({ pid: 1 }), 0],
    [record({ pid: 2, startedAt: Date.now() - 11_000 }), 0],
    [record({ pid: 2, control: { port: 1, token: 'x' } }), 0],
    ['not JSON', 0],
    ['', 6],
    ['', 0],
    ['', -60, /Could not take the Vantoro lock/],
    [record({ pid: 2, startedAt: Date.now() + 60_000 }), 0, /already running on this computer/],
  ]
  for (const [content, ageS, refusal] of cases) {
    writeFileSync(lockFile(one), content)
    utimesSync(lockFile(one), 0, Date.now() / 1000 - ageS)
    if (refusal) await rejects(acquire(), refusal)
    else await (await acquire()).release()
    ok(existsSync(lockFile(one)) === Boolean(refusal), content)
  }
})
