/*
 * Feeds the clock fixed times and checks which sample decides its offset.
 */
import { equal } from 'node:assert/strict'
import { test } from 'node:test'
import { RelayClock } from './relay-clock.ts'

test("the shortest round trip counts, unless this computer's clock was set since", () => {
  const clock = new RelayClock()
  clock.sample(1000, 5010, 1020)
  clock.sample(2000, 6400, 2600)
  equal(clock.offset, 4000)
  // Discards both earlier samples; otherwise the 20 ms round trip would still beat this 200 ms
  // one.
  clock.sample(3_602_000, 7100, 3_602_200)
  equal(clock.offset, -3_595_000)
})
