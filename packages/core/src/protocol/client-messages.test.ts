/*
 * Sends messages through `parseClientMessage` as JSON text and compares the rebuilt record or the
 * error string. Valid messages show what is cleaned, kept or dropped; faulty ones show the order
 * of the checks. The cases vary one minimal `hello`, so a difference in the result comes from the
 * fields a case changes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LIMITS } from '../schema/index.ts'
import { parseClientMessage } from './index.ts'

/**
 * The trip through JSON drops undefined fields but keeps null, so a case can tell an absent field
 * from a null one.
 */
const parse = (message: unknown) => parseClientMessage(JSON.stringify(message))
const identity = { name: 'Ann', kind: 'live' }
/**
 * The key has 8 characters, the fewest that are accepted.
 */
const hello = { t: 'hello', v: 72, room: 'blue-fox', key: 'k'.repeat(8), identity }
/**
 * 32 characters is the shortest secret that passes.
 */
const WORD = 'w'.repeat(32)

test('a hello keeps what it says, cleaned, and nothing else', () => {
  // Several values sit on their upper limit, such as the 128 characters of `owner` and the
  // `format` of 99,999,999. `more` stands at three depths, since each record has to drop unknown
  // fields by itself.
  const full = {
    ...hello,
    lastSeq: 0,
    identity: {
      name: ' Ann\u0007\u202e ',
      color: '#FF00aa',
      kind: 'live',
      app: '\u0001',
      live: { version: '12.1.5', edition: 'suite', helper: 'ready', format: 99_999_999, more: 1 },
      picture: 'a'.repeat(64),
      more: 1,
    },
    peer: 'peer1',
    peerWord: WORD,
    appVersion: '1.2.0-rc.1+b',
    os: 'win32',
    owner: 'o'.repeat(128),
    account: 'account1',
    more: 1,
  }
  // This takes away the outer `more` only; the expected identity is written out below because its
  // text changes too. The name loses a control character, a direction override and its spaces,
  // while `app` may end up empty and is still kept.
  const { more: _, ...expected } = full
  assert.deepEqual(parse(full), {
    ...expected,
    identity: {
      name: 'Ann',
      color: '#FF00aa',
      kind: 'live',
      app: '',
      live: { version: '12.1.5', edition: 'suite', helper: 'ready', format: 99_999_999 },
      picture: 'a'.repeat(64),
    },
  })
})

test('an absent and a null lastSeq are distinct, and a secret without its installation is dropped', () => {
  assert.deepEqual(parse(hello), hello)
  assert.deepEqual(parse({ ...hello, lastSeq: null }), { ...hello, lastSeq: null })
  // Strict equality tells a missing key from an undefined one, so `peerWord` has to be gone, not
  // merely unset.
  assert.deepEqual(parse({ ...hello, peerWord: WORD }), hello)
})

test('each kind of message is rebuilt from its known fields', () => {
  const remove = { t: 'remove', rid: 'r001', clientId: 'c001' }
  const ops = [{ op: 'delete', id: 't001' }]
  // False flags vanish while true ones stay, so `sync: false` and `ban: false` equal leaving them
  // out. A `merge` of 0 and a `picture` of null carry meaning and survive. An absent focus becomes
  // null, which differs from an empty one.
  const cases: [sent: object, kept: object][] = [
    [
      { t: 'ops', b: 'b001', ops, sync: false, merge: 0, x: 1 },
      { t: 'ops', b: 'b001', ops, merge: 0 },
    ],
    [
      { t: 'ops', b: 'b001', ops, sync: true },
      { t: 'ops', b: 'b001', ops, sync: true },
    ],
    [{ t: 'presence' }, { t: 'presence', focus: null }],
    [
      { t: 'presence', focus: {} },
      { t: 'presence', focus: {} },
    ],
    [
      { t: 'ping', ts: 1.5, x: 1 },
      { t: 'ping', ts: 1.5 },
    ],
    [
      { t: 'identity', name: 'Ben ', picture: null },
      { t: 'identity', name: 'Ben', picture: null },
    ],
    [{ ...remove, ban: false }, remove],
    [
      { ...remove, ban: true },
      { ...remove, ban: true },
    ],
    [
      { t: 'unban', rid: 'r001', id: 'ban1', x: 1 },
      { t: 'unban', rid: 'r001', id: 'ban1' },
    ],
    [
      { t: 'bans', rid: 'r001', id: 'ban1' },
      { t: 'bans', rid: 'r001' },
    ],
    [
      { t: 'rekey', rid: 'r001' },
      { t: 'rekey', rid: 'r001' },
    ],
  ]
  for (const [sent, kept] of cases) assert.deepEqual(parse(sent), kept)
})

test('the first fault decides the answer', () => {
  const asHello = (fields: object) => ({ ...hello, ...fields })
  // Swaps single identity fields and leaves the rest valid, so that the named field is at fault.
  const as = (fields: object) => asHello({ identity: { ...identity, ...fields } })
  // Entries with two faults pin the order: with `v` and `room` both wrong, `v` is reported, and an
  // empty `ops` comes before a bad `sync`. The name of 64 letters and a space is refused although
  // cleaning would leave 64, because the length is taken before trimming. A null picture is a
  // fault in a `hello` but not in an `identity` message.
  const cases: [message: unknown, error: string][] = [
    [[], 'message must be an object'],
    [{}, 'unknown message type'],
    [{ t: '__proto__' }, 'unknown message type'],
    [asHello({ v: '72', room: 1 }), 'hello.v invalid'],
    [asHello({ room: 'Blue' }), 'hello.room invalid'],
    [asHello({ key: 'k'.repeat(129) }), 'hello.key invalid'],
    [asHello({ lastSeq: -1 }), 'hello.lastSeq invalid'],
    [asHello({ lastSeq: 1.5 }), 'hello.lastSeq invalid'],
    [asHello({ identity: null, peer: 1 }), 'hello.identity invalid'],
    [as({ name: ' \u0000 ' }), 'identity.name invalid'],
    [as({ name: 'n'.repeat(64) + ' ' }), 'identity.name invalid'],
    [as({ color: '#12345g', kind: 1 }), 'identity.color invalid'],
    [as({ kind: 'dead' }), 'identity.kind invalid'],
    [as({ app: 'a'.repeat(129) }), 'identity.app invalid'],
    [as({ live: [] }), 'identity.live must be an object'],
    [as({ live: { version: '12.1.5.3.1' } }), 'identity.live.version invalid'],
    [as({ picture: null }), 'identity.picture invalid'],
    [asHello({ peer: 'ab', peerWord: 1 }), 'hello.peer invalid'],
    [asHello({ peerWord: 'short' }), 'hello.peerWord invalid'],
    [asHello({ appVersion: '' }), 'hello.appVersion invalid'],
    [asHello({ os: 'Win' }), 'hello.os invalid'],
    [asHello({ owner: 'short' }), 'hello.owner invalid'],
    [asHello({ account: null }), 'hello.account invalid'],
    [{ t: 'ops', b: 'b' }, 'ops.b invalid'],
    [{ t: 'ops', b: 'b001', ops: [], sync: 1 }, 'ops is empty'],
    [{ t: 'ops', b: 'b001', ops: [{ op: 'delete', id: 't001' }], sync: 1 }, 'ops.sync invalid'],
    [{ t: 'ops', b: 'b001', ops: [{ op: 'delete', id: 't001' }], merge: -1 }, 'ops.merge invalid'],
    [{ t: 'presence', focus: 1 }, 'focus must be an object'],
    [{ t: 'ping', ts: null }, 'ping.ts invalid'],
    [{ t: 'identity', name: '' }, 'identity.name invalid'],
    [{ t: 'identity', name: 'Ben', color: 1 }, 'identity.color invalid'],
    [{ t: 'identity', name: 'Ben', live: { version: 12 } }, 'identity.live.version invalid'],
    [{ t: 'identity', name: 'Ben', picture: 'A'.repeat(64) }, 'identity.picture invalid'],
    [{ t: 'rekey', rid: 7 }, 'rekey.rid invalid'],
    [{ t: 'remove', rid: 'r001' }, 'remove.clientId invalid'],
    [{ t: 'remove', rid: 'r001', clientId: 'c001', ban: 1 }, 'remove.ban invalid'],
    [{ t: 'unban', rid: 'r001' }, 'unban.id invalid'],
  ]
  for (const [message, error] of cases) assert.equal(parse(message), error)
  // These two skip `parse`, which could only produce well-formed JSON. The spaces are no JSON
  // either, so their answer shows that the size is checked before the text is parsed.
  assert.equal(parseClientMessage('{"t":'), 'invalid JSON')
  assert.equal(parseClientMessage(' '.repeat(LIMITS.maxMessageBytes + 1)), 'message too large')
})
