/*
 * Checks how a storage report is parsed and how refusals are told apart by their wording. The
 * cases start from one valid report and change a little of it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isAccountFull, isAccountRefusalAtCreate, parseAccountStorage } from './index.ts'

const room = { id: 'r', name: 'Song', bytes: 1, files: 1, createdAt: 2, activeAt: 3 }
const report = {
  plan: 'free',
  bytes: 10,
  maxBytes: null,
  sessions: 1,
  maxSessions: 3,
  sessionBytes: null,
  rooms: [room],
}

test('a report keeps its known fields; one invalid field rejects it', () => {
  const kept = { ...report, keptUntil: 9 }
  // The unknown `x` is dropped both from the report and from the room inside it.
  assert.deepEqual(parseAccountStorage({ ...kept, rooms: [{ ...room, x: 1 }], x: 1 }), kept)
  assert.deepEqual(parseAccountStorage(report), report)
  // Each entry spoils one field of a valid report. A ceiling may be null but not missing;
  // `keptUntil` may be missing but not null.
  const wrong = [
    { plan: 'gold' },
    { bytes: -1 },
    { maxBytes: 1.5 },
    { maxSessions: undefined },
    { rooms: undefined },
    { rooms: [{ ...room, files: '1' }] },
    { keptUntil: null },
  ]
  for (const fields of wrong) assert.equal(parseAccountStorage({ ...report, ...fields }), null)
  assert.equal(parseAccountStorage([]), null)
})

test('refusals for lack of storage are distinguished from a full session', () => {
  const full = 'The host has used up the storage their plan gives all of their sessions.'
  assert.deepEqual([full, 'This session is full.'].map(isAccountFull), [true, false])
  // The second text is a refusal too, but for a file, so it must not count as one at creation.
  const create = "See how much is left in Vantoro's Settings, under Online storage."
  assert.deepEqual([create, full].map(isAccountRefusalAtCreate), [true, false])
})
