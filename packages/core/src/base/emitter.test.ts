/*
 * Checks the order of listeners, their failures and removal, and the bounds of the retry delay.
 * Listeners write what they hear into a list, so that one comparison covers both who was called
 * and when.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Emitter, backoffDelay } from './index.ts'

test("listeners are called in order, and one that throws doesn't stop the others", (t) => {
  // Keeps the expected failure out of the output and records how it was reported.
  const printed = t.mock.method(console, 'error', () => {})
  const emitter = new Emitter<{ change: [n: number] }>()
  const heard: string[] = []
  const off = emitter.on('change', (n) => heard.push(`first ${n}`))
  const error = new Error('no')
  emitter.on('change', () => {
    throw error
  })
  emitter.on('change', (n) => heard.push(`third ${n}`))
  emitter.emit('change', 1)
  off()
  // Removing a listener a second time does nothing.
  off()
  emitter.emit('change', 2)
  assert.deepEqual(heard, ['first 1', 'third 1', 'third 2'])
  assert.deepEqual(printed.mock.calls[0]!.arguments, [
    '[kestrin] a "change" listener failed:',
    error,
  ])
})

test('a listener runs once, and one that is added meanwhile waits for the next event', () => {
  const emitter = new Emitter<{ go: [] }>()
  const heard: string[] = []
  emitter.once('go', () => {
    heard.push('once')
    emitter.on('go', () => heard.push('new'))
    // The one-time listener is already removed here, so this inner event doesn't call it again. It
    // reaches "always" and "new"; then the outer event goes on with its own copy of the listeners,
    // which has "always" but not "new".
    emitter.emit('go')
  })
  emitter.on('go', () => heard.push('always'))
  emitter.emit('go')
  assert.deepEqual(heard, ['once', 'always', 'new', 'always'])
  emitter.removeAllListeners()
  emitter.emit('go')
  assert.equal(heard.length, 4)
})

test('retries wait longer each time, up to a bound', () => {
  // A random value of 0 gives half the ceiling and 1 gives all of it. For attempt 10, 500 * 1024
  // is cut to 15,000; for attempt 40, doubling stops at 2 ** 16 = 65,536.
  const cases: [attempt: number, initialMs: number, maxMs: number, from: number, to: number][] = [
    [0, 500, 15_000, 250, 500],
    [10, 500, 15_000, 7500, 15_000],
    [40, 1, 1_000_000, 32_768, 65_536],
  ]
  for (const [attempt, initialMs, maxMs, from, to] of cases) {
    assert.equal(
      backoffDelay(attempt, initialMs, maxMs, () => 0),
      from,
    )
    assert.equal(
      backoffDelay(attempt, initialMs, maxMs, () => 1),
      to,
    )
  }
})
