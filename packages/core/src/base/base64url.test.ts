/*
 * Checks decoding of padded, mixed and incomplete texts, and one encoding.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fromB64urlBytes, toB64url } from './index.ts'

test('base64url skips what is not in its alphabet', () => {
  const cases: [text: string, bytes: number[]][] = [
    ['-_8', [0xfb, 0xff]],
    ['-_8=', [0xfb, 0xff]],
    ['-+_/8', [0xfb, 0xff]],
    ['A', []],
    ['', []],
  ]
  for (const [text, bytes] of cases) assert.deepEqual([...fromB64urlBytes(text)], bytes)
  // Two bytes are 16 bits, so they take three characters, with no padding added.
  assert.equal(toB64url(new Uint8Array([0xfb, 0xff])), '-_8')
})
