/*
 * Checks the rules that callers of private sessions lean on: which addresses count as private,
 * what a door token depends on, and how deep a failure may lie in a cause chain. No network is
 * used.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  PrivateStreamError,
  doorHeader,
  doorToken,
  keyHash,
  parsePassageAddress,
  privateFailureOf,
} from './index.ts'

/**
 * 43 characters, with each kind that an id may hold.
 */
const ID = 'A1_-'.repeat(10) + 'xyz'

test('the address of a private session names its relay and its passage', () => {
  const address = `https://relay.example/base/p/${ID}/`
  assert.deepEqual(parsePassageAddress(address), { relay: 'https://relay.example/base', id: ID })
  // A query, a fragment, an id of 44 characters and a scheme other than http or https.
  const others = [
    `${address}?a=1`,
    `${address}#k=1`,
    `https://a.example/p/${ID}x`,
    `ws://a/p/${ID}`,
  ]
  for (const other of [...others, 'https://relay.example', '']) {
    assert.equal(parsePassageAddress(other), null, other)
  }
})

test('a door token belongs to one key and one passage', () => {
  const token = doorToken(keyHash('key'), ID)
  assert.match(doorHeader(token), /^Vantoro-Door [\w-]{43}$/)
  assert.equal(doorToken(keyHash('key'), ID), token)
  assert.notEqual(doorToken(keyHash('other'), ID), token)
  assert.notEqual(doorToken(keyHash('key'), ID.replace('A', 'B')), token)
})

test("a private stream's failure is found in the cause chain of other errors", () => {
  const failure = new PrivateStreamError('busy', 'busy')
  const behind = (depth: number): Error =>
    depth === 0 ? failure : new Error('failed', { cause: behind(depth - 1) })
  // Five wrappers make the failure the sixth error, the last that is looked at. A sixth wrapper
  // hides it.
  assert.equal(privateFailureOf(behind(5)), failure)
  assert.equal(privateFailureOf(behind(6)), null)
  assert.equal(privateFailureOf(undefined), null)
  // Only 'refused' counts as sealed, whatever the message.
  assert.deepEqual([failure.sealed, new PrivateStreamError('', 'refused').sealed], [false, true])
})
