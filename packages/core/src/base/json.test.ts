/*
 * Runs tables of inputs through the JSON helpers and compares the exact text or verdict. The cases
 * lean on corners of the language: number-like keys, absent members, negative zero, lone
 * surrogates and an own "__proto__" key. Canonical text is compared character by character, since
 * hashes rest on it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalJson, cloneValue, hasMoreValues, nearlyEqual, valuesEqual } from './index.ts'

test('canonical JSON is the same text for equal values', () => {
  const cases: [value: unknown, text: string][] = [
    [{ b: 1, a: [true, null, 'x'] }, '{"a":[true,null,"x"],"b":1}'],
    [{ b: 1, ab: 2, a: 3, B: 4 }, '{"B":4,"a":3,"ab":2,"b":1}'],
    // Numbers as keys keep an order of their own in an object.
    [{ 10: 1, 9: 2, '-1': 3 }, '{"-1":3,"10":1,"9":2}'],
    [{ a: undefined, b: { c: undefined } }, '{"b":{}}'],
    [[undefined, {}, []], '[null,{},[]]'],
    [undefined, 'null'],
    [[1, -0, 0.1, 1e21, 1e20], '[1,0,0.1,1e+21,100000000000000000000]'],
    [[1e-7, 0.000001, 2 ** 53, -1.5e-7, Infinity], '[1e-7,0.000001,9007199254740992,-1.5e-7,null]'],
    ['\n\t\b\f\r"\\\u0001\u001f', '"\\n\\t\\b\\f\\r\\"\\\\\\u0001\\u001f"'],
    ['é/\u007f\u2028🥁', '"é/\u007f\u2028🥁"'],
    ['\ud800x', '"\\ud800x"'],
    [JSON.parse('{"b":0,"__proto__":{"z":1,"y":2}}'), '{"__proto__":{"y":2,"z":1},"b":0}'],
  ]
  for (const [value, text] of cases) assert.equal(canonicalJson(value), text)
})

test('values are equal whatever the order of their keys', () => {
  const equal: [unknown, unknown][] = [
    [
      { a: 1, b: [1, 2] },
      { b: [1, 2], a: 1 },
    ],
    [0, -0],
    [undefined, undefined],
  ]
  const different: [unknown, unknown][] = [
    [[1, 2], { 0: 1, 1: 2 }],
    [null, undefined],
    [{ a: null }, {}],
    [{ a: undefined }, { b: undefined }],
    [{ toString: 1 }, { a: 1 }],
    ['1', 1],
    [[1], [1, 2]],
  ]
  // Both directions are asked because the two arguments take different paths: a list on the left
  // and a map on the right are told apart by another check than the reverse.
  for (const [a, b] of equal) assert.ok(valuesEqual(a, b) && valuesEqual(b, a))
  for (const [a, b] of different) assert.ok(!valuesEqual(a, b) && !valuesEqual(b, a))
})

test('a clone shares nothing with its value', () => {
  // JSON.parse makes "__proto__" an own key, which an object literal would take as the prototype
  // instead.
  const value = JSON.parse('{"list":[{"a":[1]}],"__proto__":{"polluted":[1]}}')
  const clone = cloneValue(value)
  assert.deepEqual(clone, value)
  clone.list[0].a.push(2)
  clone['__proto__'].polluted.push(2)
  assert.equal(JSON.stringify(value), '{"list":[{"a":[1]}],"__proto__":{"polluted":[1]}}')
  assert.equal(Object.getPrototypeOf(clone), Object.prototype)
})

test('numbers are nearly equal absolutely or relatively', () => {
  // The pairs pass for different reasons: 500 is far above 1e-6, but below 1e-6 × 1e9 = 1000,
  // while 0 and 1e-7 pass on absolute distance.
  assert.ok(nearlyEqual(1, 1.0000005) && nearlyEqual(1e9, 1e9 + 500) && nearlyEqual(0, 1e-7))
  assert.ok(nearlyEqual(Infinity, Infinity) && !nearlyEqual(1, 1.00001))
})

test('the values of a text are counted outside of its strings', () => {
  // Outside of strings stand the outer map and list, then 50 maps with 50 commas: 2 + 100 = 102.
  // The escaped quote in the key must not end its string, or the signs after it would count.
  const text = `{"a,\\"[":[${'{},'.repeat(50)}"${'[,'.repeat(200)}"]}`
  assert.ok(hasMoreValues(text, 100) && !hasMoreValues(text, 102))
})
