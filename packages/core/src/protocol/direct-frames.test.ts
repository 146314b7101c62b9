/*
 * Encodes direct frames and decodes them again, pins the exact byte layout and tries both sides
 * with invalid input.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MAX_DIRECT_BODY, decodeDirect, encodeDirect } from './index.ts'

test('a frame carries a peer and any body up to the limit', () => {
  for (const [peer, size] of [
    ['p001', 0],
    ['p'.repeat(64), MAX_DIRECT_BODY],
  ] as const) {
    const body = new Uint8Array(size).fill(7)
    assert.deepEqual(decodeDirect(encodeDirect(peer, body)), { peer, body })
  }
  // Two letters and the version, the peer's length 4, the characters of `p001`, then the body.
  assert.deepEqual(
    [...encodeDirect('p001', new Uint8Array([9]))],
    [75, 68, 1, 4, 112, 48, 48, 49, 9],
  )
})

test("invalid bytes decode to null, and invalid frames can't be encoded", () => {
  const frame = encodeDirect('p001', new Uint8Array(1))
  const large = new Uint8Array(frame.length + MAX_DIRECT_BODY)
  large.set(frame)
  // In turn: a cut head, a cut peer id, a wrong letter, another version, an id of three
  // characters, a space inside the id, and a body one byte over the limit.
  const cases = [
    frame.subarray(0, 3),
    frame.subarray(0, 7),
    frame.with(1, 75),
    frame.with(2, 2),
    frame.with(3, 3),
    frame.with(5, 32),
    large,
  ]
  for (const bytes of cases) assert.equal(decodeDirect(bytes), null)
  assert.throws(() => encodeDirect('abc', new Uint8Array()), /names a peer by a valid client ID/)
  assert.throws(
    () => encodeDirect('p001', new Uint8Array(MAX_DIRECT_BODY + 1)),
    /body is at most 1048576 bytes/,
  )
})
