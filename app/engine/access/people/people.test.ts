/*
 * Pins down the session tokens and the wording of removal notices, all through the folder's index.
 * The functions are pure, so each test compares results directly, and changed wording has to be
 * changed here too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BanInfo } from '@vantoro/core'
import { accountToken, banView, peerWord, removedLine, removedNotice } from './index.ts'

test("a person's tokens are the same each time, and unrelated in another session", () => {
  const token = accountToken('room-1', 'ann')
  // A SHA-256 hash is 32 bytes, which base64url writes as 43 characters without padding.
  assert.match(token, /^[\w-]{43}$/)
  assert.equal(accountToken('room-1', 'ann'), token)
  assert.notEqual(accountToken('room-2', 'ann'), token)
  assert.notEqual(
    peerWord('https://a.example', 'room-1', 'secret'),
    peerWord('', 'room-1', 'secret'),
  )
})

test('a relay is identified by its host name; one without a public name counts as local', () => {
  const word = (server: string) => peerWord(server, 'room-1', 'secret')
  // Scheme, port, path and letter case don't count: both become relay.example before hashing.
  assert.equal(word('https://Relay.Example:8787/base'), word('http://relay.example'))
  const local = ['http://192.168.1.5:8787', 'http://[::1]', 'http://studio', 'http://localhost']
  // Each takes another way to the empty name: an IPv4 address, a bracketed IPv6 one, a name
  // without a dot, a local suffix, or text that doesn't parse as a URL.
  for (const server of [...local, 'http://mac.local', 'http://a.localhost', 'nonsense']) {
    assert.equal(word(server), word(''), server)
  }
})

test('the notices for a removed person and for the host', () => {
  const body = (dropped: number) =>
    removedNotice('Mia', 'Night Drive', false, dropped, '/copies').body
  assert.equal(
    body(0),
    'Your Live Set keeps everything it has. Every change you made had reached the session. ' +
      'You can join it again with its invite link: its version then replaces what is in your Set, ' +
      'and a copy of yours is kept in /copies',
  )
  assert.match(body(1), / 1 change you made hadn't reached the session yet and was dropped\. /)
  assert.match(body(2), / 2 changes you made hadn't reached the session yet and were dropped\. /)
  const banned = removedNotice('Mia', 'Night Drive', true, 0, '/copies')
  assert.equal(banned.title, 'Mia removed you from “Night Drive” and banned you')
  assert.match(banned.body, /You can't join this session again\.$/)
  assert.equal(removedLine('Ben', true), 'removed Ben from the session and banned them')

  const ban = {
    id: 'b1',
    name: 'Ben',
    by: 'Mia',
    at: 5,
    holds: ['account', 'face', 'installation'],
  }
  // The extra account field and the unknown hold are left out. Strict comparison also demands that
  // the missing color and picture stay absent, not present as undefined.
  assert.deepEqual(banView({ ...ban, account: 'token' } as unknown as BanInfo), {
    ...ban,
    holds: ['account', 'installation'],
  })
})
