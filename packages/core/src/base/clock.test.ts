/*
 * Runs two background repeats on the real clock and reads from the order of their calls that they
 * share one timer.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { systemClock } from './index.ts'

test('what repeats in the background wakes the process up once for all, until it is cancelled', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  const runs: string[] = []
  const first = systemClock.every(
    500,
    () => {
      runs.push('first')
      first()
      // Node runs this between two timers.
      queueMicrotask(() => runs.push('over'))
    },
    true,
  )
  const second = systemClock.every(
    500,
    () => {
      // `push` returns the new length: 2 on the first beat, 4 on the second.
      if (runs.push('second') < 4) return
      second()
      resolve()
    },
    true,
  )
  // Background timers don't keep the process alive, so this one does.
  const holdsProcess = setInterval(() => {}, 1000)
  await promise
  await sleep(800)
  clearInterval(holdsProcess)
  assert.deepEqual(runs, ['first', 'second', 'over', 'second'])
})
