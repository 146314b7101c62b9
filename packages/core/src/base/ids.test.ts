/*
 * Checks the hashes, the ids derived from them and the random ids and secrets. Known values pin
 * the results, and a plain BigInt version of the hash serves as the reference for longer texts.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  deriveId,
  envelopeId,
  fnv1a64,
  fnv1a64Bytes,
  isValidId,
  newId,
  newSecret,
} from './index.ts'

test('hashes are FNV-1a over UTF-8', () => {
  assert.equal(fnv1a64(''), 0xcbf29ce484222325n)
  assert.equal(fnv1a64('a'), 0xaf63dc4c8601ec8cn)
  assert.equal(fnv1a64('abc'), 0xe71fa2190541574bn)
  // A lone surrogate has no UTF-8 form, so the encoder puts U+FFFD in its place.
  assert.equal(fnv1a64('\ud800'), fnv1a64('\ufffd'))
  const plain = (bytes: Uint8Array): bigint => {
    let hash = 0xcbf29ce484222325n
    for (const byte of bytes) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n)
    return hash
  }
  // Longer than what is encoded at once, with a pair of surrogates on the border.
  for (const text of ['é€🥁', 'x'.repeat(32_767) + '🥁'.repeat(20_000)]) {
    // The 32,767 letters leave one byte of the 32,768 in the scratch buffer, too few for the four
    // of a drum, which must move whole to the next part.
    const bytes = new TextEncoder().encode(text)
    assert.equal(fnv1a64(text), plain(bytes))
    assert.equal(fnv1a64Bytes(bytes), plain(bytes))
  }
})

test('derived ids depend on their parts alone', () => {
  assert.equal(deriveId('abc'), 'dJqGRuIyUwcV')
  // Parts count as if joined by U+001F, and a null part counts as an empty one.
  assert.equal(deriveId('x', 'y'), deriveId('x\u001fy'))
  assert.notEqual(deriveId('x', 'y'), deriveId('y', 'x'))
  assert.equal(deriveId('x', null), deriveId('x', ''))
  assert.equal(envelopeId('c001', 'midi:1'), deriveId('c001', 'env', 'midi:1'))
  for (let i = 0; i < 500; i++) assert.match(deriveId(String(i)), /^d[0-9A-Za-z]{11}$/)
})

test('ids are 4 to 64 characters that are safe in a URL', () => {
  // `__proto__` is a valid id, which matters wherever ids become keys of a plain object.
  for (const id of ['song', 'a_b-', '__proto__', 'x'.repeat(64), newId()])
    assert.ok(isValidId(id), id)
  for (const id of ['abc', 'x'.repeat(65), 'a.bc', 'a bc', 'abcd\n', null, 1234]) {
    assert.ok(!isValidId(id), String(id))
  }
  assert.equal(newId().length, 16)
  assert.equal(new Set(Array.from({ length: 100 }, () => newId())).size, 100)
  assert.match(newSecret(), /^[\w-]{32}$/)
  // The argument counts bytes, not characters: 32 bytes take 43 characters.
  assert.match(newSecret(32), /^[\w-]{43}$/)
})
