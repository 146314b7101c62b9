/*
 * Compares jsonFits with the real length of JSON.stringify on 3000 random nested values, each at
 * its exact size and at one less.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { seededRandom } from '../testing/index.ts'
import { jsonFits } from './json-size.ts'

test('a value fits exactly when its compact text does', () => {
  const random = seededRandom(41)
  // The long negative fraction takes 25 characters, exactly the most that numberAtMost allows for.
  const numbers = [0, -0, 1e21, -1.5e-7, 0.1, 2 ** 53, -0.0000056279594641171375, 5e-324]
  const texts = ['', 'Kick', '"\\\n', '\u0001\ud800', 'é𝄞', '\u2028']
  const scalar = (): unknown =>
    random.pick([null, true, false, random.pick(numbers), -random(), random.pick(texts)])
  const make = (depth: number): unknown => {
    const count = random.int(4)
    if (depth === 0 || random.chance(0.4)) return scalar()
    if (random.chance(0.5)) return Array.from({ length: count }, () => make(depth - 1))
    // The index keeps the keys of one object distinct when the same text is picked twice.
    return Object.fromEntries(
      Array.from({ length: count }, (_, i) => [random.pick(texts) + i, make(depth - 1)]),
    )
  }
  for (let i = 0; i < 3000; i++) {
    const value = make(3)
    const size = JSON.stringify(value).length
    assert.ok(jsonFits(value, size), JSON.stringify(value))
    // Fails if the quick estimate ever counts too little, since it would then accept a value that
    // is one unit too long.
    assert.ok(!jsonFits(value, size - 1), JSON.stringify(value))
  }
})
