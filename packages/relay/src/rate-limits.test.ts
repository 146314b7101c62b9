import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { TokenBucket } from '@vantoro/core'
import { KeyedLimits, PICTURES } from './rate-limits.ts'

test('a bucket grants its burst at once and then its rate', () => {
  const clock = new ManualClock()
  const bucket = new TokenBucket(400, 4000, clock)
  for (let i = 0; i < 4000; i++) assert.ok(bucket.take())
  clock.run(1)
  assert.equal(bucket.take(), false)
  clock.run(1.5)
  assert.ok(bucket.take())
  clock.run('1 h')
  assert.equal(bucket.take(4001), false)
  assert.ok(bucket.take(4000))
  assert.equal(bucket.take(), false)
})

test('each session takes 64 pictures at once, and one more every two seconds', () => {
  const clock = new ManualClock()
  const limits = new KeyedLimits(PICTURES, clock)
  for (let i = 0; i < 64; i++) assert.ok(limits.take('a'))
  assert.equal(limits.take('a'), false)
  assert.ok(limits.take('b'))
  clock.run('2 s')
  assert.ok(limits.take('a'))
  assert.equal(limits.take('a'), false)

  for (let i = 0; i < 10_000; i++) limits.take(`other-${i}`)
  assert.ok(limits.take('a'), 'too many sessions start all of them anew')
})
