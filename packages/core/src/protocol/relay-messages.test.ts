/*
 * These tests feed raw JSON text to `parseServerMessage` and compare either the message it returns
 * or its error string. Good messages must survive with their extra fields, and bad ones must fail
 * at the right stage: parsing, shape, type, fields, then operations.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseServerMessage } from './index.ts'

test('a good message comes back whole, unknown fields included', () => {
  const identity = { t: 'peer-identity', clientId: 'c001', name: 'Ann', color: '#00ff00' }
  const messages = [
    { t: 'welcome', clientId: 'c001', seq: 4, later: true },
    { t: 'batch', seq: 5, ops: [{ op: 'delete', id: 't001' }], sum: 'x' },
    { t: 'ack', b: 'b001', seq: 2, duplicate: true },
    identity,
    { ...identity, picture: 'b'.repeat(64) },
    { t: 'key', key: 'k'.repeat(128) },
  ]
  for (const message of messages) {
    assert.deepEqual(parseServerMessage(JSON.stringify(message)), message)
  }
})

test('a message that a client cannot use says why', () => {
  // The type 'constructor' must be unknown, although a plain object used as a lookup table would
  // find an inherited member under that name. The key of seven characters fails on its format, not
  // on its type.
  const cases: [text: string, error: string][] = [
    ['{', 'invalid JSON'],
    ['[]', 'malformed message'],
    ['{"t":7}', 'malformed message'],
    ['{"t":"constructor"}', 'unknown message type'],
    ['{"t":"welcome","clientId":"c001","seq":"4"}', 'malformed welcome'],
    ['{"t":"batch","seq":4}', 'malformed batch'],
    ['{"t":"batch","seq":4,"ops":[]}', 'unsupported batch from the relay: ops is empty'],
    [
      '{"t":"peer-identity","clientId":"c","name":"A","color":"#00000g"}',
      'malformed peer-identity',
    ],
    ['{"t":"peer-removed","clientId":"c","name":"A","by":"B"}', 'malformed peer-removed'],
    ['{"t":"reply","rid":"r001"}', 'malformed reply'],
    ['{"t":"key","key":"7777777"}', 'malformed key'],
  ]
  for (const [text, error] of cases) assert.equal(parseServerMessage(text), error)
})
