import assert from 'node:assert/strict'
import { test } from 'node:test'
import { generateRoomId, randomBelow } from './room-ids.ts'

test('a session is named with two words and a number', () => {
  for (let i = 0; i < 50; i++) assert.match(generateRoomId(), /^[a-z]+-[a-z]+-[1-9]\d\d$/)
  const drawn = new Set(Array.from({ length: 200 }, () => randomBelow(3, 1)))
  assert.deepEqual(drawn, new Set([1, 2]))
  for (const max of [5, 4, 2 ** 32 + 6]) assert.throws(() => randomBelow(max, 5), /bad range/)
})
