/*
 * Pins down exact keys for single and repeated placement, the errors for bad bounds, and the order
 * of siblings. Bounds at the edges of the integer range stand beside everyday ones, so carries,
 * borrows and the fall back to a fraction are all met. A long run of insertions then checks that
 * neighbours stay in order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { seededRandom } from '../testing/index.ts'
import { compareOrdered, isValidOrderKey, keyBetween, keysBetween } from './index.ts'
import { SMALLEST_INTEGER } from './order-keys.ts'

/**
 * Head 'z' calls for 27 characters in all, so this integer part cannot be raised and a key above
 * it needs a fraction.
 */
const LARGEST_INTEGER = 'z'.repeat(27)

test('a key lies between its bounds', () => {
  const cases: [a: string | null, b: string | null, between: string][] = [
    [null, null, 'a0'],
    ['a0', null, 'a1'],
    [null, 'a0', 'Zz'],
    ['a0', 'a1', 'a0V'],
    ['a0V', 'a1', 'a0l'],
    ['a0', 'a0V', 'a0G'],
    ['az', null, 'b00'],
    ['Zz', null, 'a0'],
    [null, 'Zz', 'Zy'],
    [null, 'Z0', 'Yzz'],
    [null, 'b00', 'az'],
    [null, 'a0V', 'a0'],
    ['a0', 'a01', 'a00V'],
    [LARGEST_INTEGER, null, `${LARGEST_INTEGER}V`],
    [null, `${SMALLEST_INTEGER}1`, `${SMALLEST_INTEGER}0V`],
    [null, `${SMALLEST_INTEGER.slice(0, -1)}1`, `${SMALLEST_INTEGER}V`],
  ]
  // For 'a0' and 'a01' the digits 0 and 1 leave no room, so the 0 is kept and V, digit 31 of 62,
  // follows: 'a00V'.
  for (const [a, b, between] of cases) assert.equal(keyBetween(a, b), between)
})

test('several keys rise between their bounds', () => {
  assert.deepEqual(keysBetween(null, null, 3), ['a0', 'a1', 'a2'])
  assert.deepEqual(keysBetween('a0', 'a1', 3), ['a0G', 'a0V', 'a0l'])
  assert.deepEqual(keysBetween(null, 'a0', 3), ['Zx', 'Zy', 'Zz'])
  assert.deepEqual(keysBetween('a0', 'a1', 0), [])
})

test('invalid or reversed bounds are refused', () => {
  const cases: [a: string | null, b: string | null, message: string][] = [
    ['a1', 'a1', 'a1 >= a1'],
    ['a2', 'a1', 'a2 >= a1'],
    ['', null, "invalid key head ''"],
    ['0a', null, "invalid key head '0'"],
    ['b0', null, "invalid key 'b0'"],
    [null, 'a10', "invalid key 'a10'"],
    [SMALLEST_INTEGER, null, `invalid key '${SMALLEST_INTEGER}'`],
  ]
  for (const [a, b, message] of cases) {
    // The whole message is compared, so rewording an error in the code breaks this test.
    assert.throws(() => keyBetween(a, b), { message: `fractional: ${message}` })
  }
})

test('only well-formed keys are valid', () => {
  for (const key of ['a0', 'Zz', 'a0V', 'b00', `${SMALLEST_INTEGER}1`, `a0${'V'.repeat(254)}`]) {
    assert.ok(isValidOrderKey(key), key)
  }
  // The long key has 257 characters, one above the limit. A check returns false for such values,
  // where making a key from them may throw.
  for (const key of [
    '',
    'a10',
    'a',
    '0a',
    'a!',
    SMALLEST_INTEGER,
    `a0${'V'.repeat(255)}`,
    null,
    7,
  ]) {
    assert.ok(!isValidOrderKey(key), String(key))
  }
})

test('siblings placed anywhere keep their order with valid keys', () => {
  const random = seededRandom(7)
  const keys: string[] = []
  for (let i = 0; i < 2000; i++) {
    // About half of the insertions crowd in at index 3, which makes fractions there grow; the
    // others spread over the list.
    const at = random.chance(0.5) ? random.int(keys.length + 1) : Math.min(keys.length, 3)
    keys.splice(at, 0, keyBetween(keys[at - 1] ?? null, keys[at] ?? null))
  }
  assert.ok(keys.every((key, i) => i === 0 || keys[i - 1]! < key))
  // Longer keys are left out because keyBetween sets no limit on length, while isValidOrderKey
  // does.
  assert.ok(keys.filter((key) => key.length <= 256).every(isValidOrderKey))
})

test('siblings without a key come first, and equal keys sort by id', () => {
  const nodes = [
    { id: 'yyyy', order: 'a0' },
    { id: 'xxxx', order: 'a0' },
    { id: 'zzzz', order: null },
    { id: 'wwww', order: 'Zz' },
  ]
  // A null order counts as '', below any key, and 'Zz' precedes 'a0' because capitals have lower
  // code units.
  const sorted = nodes.toSorted(compareOrdered).map((node) => node.id)
  assert.deepEqual(sorted, ['zzzz', 'wwww', 'xxxx', 'yyyy'])
})
