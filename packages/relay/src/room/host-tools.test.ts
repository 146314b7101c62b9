import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TestSession } from './session.testing.ts'

const host = {
  name: 'Hana',
  host: true,
  account: 'hanas-account',
  word: 'hanas-computer',
} as const

test('the host removes a person with every connection of their computer', () => {
  const session = new TestSession()
  const hana = session.join('host', host)
  const ben = session.join('ben1', {
    name: 'Ben',
    word: 'bens-computer',
    account: 'bens-account',
  })
  const laptop = session.join('ben2', { word: 'bens-laptop', account: 'bens-account' })
  session.room.restorePeer(session.peer('ben3', { word: 'bens-computer' }))
  hana.heard.length = 0

  const { reply } = session.room.remove(hana, 'r001', 'ben1', false)
  assert.deepEqual(reply, { t: 'reply', rid: 'r001', ok: true, removed: 2, banned: false })
  assert.deepEqual(ben.closed, { code: 4410, reason: 'removed by the host' })
  assert.equal(laptop.closed, null)
  assert.deepEqual(
    hana.heard.map((message) => message.t),
    ['peer-removed', 'peer-leave', 'peer-removed', 'peer-leave'],
  )
  session.room.leave('ben1')
  assert.equal(hana.heard.length, 4)
  session.join('ben4', { word: 'bens-computer' })
})

test('a ban holds a computer until it is lifted, and no friend whose account or id was borrowed', () => {
  const session = new TestSession()
  const { room } = session
  const hana = session.join('host', host)
  const cat = { word: 'cats-computer', peerId: 'cat1', account: 'cats-account' }
  const there = session.join('cat1', cat)
  const ben = session.join('ben1', { ...cat, word: 'bens-computer', name: 'Ben' })
  const { reply } = room.remove(hana, 'r001', 'ben1', true)
  assert.deepEqual([reply.removed, reply.banned, reply.account], [1, true, 'cats-account'])
  assert.deepEqual(ben.take('error'), [
    {
      t: 'error',
      code: 'removed',
      message: "Hana removed you from this session and banned you: you can't join it again.",
      fatal: true,
      removed: { by: 'Hana', ban: true },
    },
  ])
  assert.deepEqual(room.join(session.peer('ben2', { word: 'bens-computer' }), null), {
    error: 'banned',
  })
  assert.equal(there.closed, null)
  session.join('cat2', cat)
  const [ban] = room.listBans(hana, 'r002').bans!
  assert.deepEqual(ban, {
    id: ban!.id,
    name: 'Ben',
    color: '#000000',
    by: 'Hana',
    at: session.clock.now(),
    holds: ['installation'],
  })
  assert.deepEqual(room.unban(hana, 'r003', ban!.id).bans, [])
  assert.equal(room.unban(hana, 'r004', ban!.id).message, 'That ban was lifted already.')
  session.join('ben4', { word: 'bens-computer' })
})

test("the host's own computer is never banned", () => {
  const session = new TestSession()
  const hana = session.join('host', host)
  session.join('ben1', { word: 'hanas-computer', account: 'hanas-account' })
  const { reply } = session.room.remove(hana, 'r001', 'ben1', true)
  assert.deepEqual([reply.removed, reply.banned], [1, false])
  assert.equal(hana.closed, null)
})

test('host requests are refused with a reason', (t) => {
  const session = new TestSession()
  const { room } = session
  const hana = session.join('host', host)
  const ben = session.join('ben1', { word: 'bens-computer' })
  const refusals = [
    [room.remove(ben, 'r001', 'host', false).reply, 'not_host'],
    [room.listBans(ben, 'r001'), 'not_host'],
    [room.unban(ben, 'r001', 'ban1'), 'not_host'],
    [room.remove(hana, 'r001', 'gone', false).reply, 'not_found'],
    [room.remove(hana, 'r001', 'host', true).reply, 'host'],
  ] as const
  for (const [reply, code] of refusals) assert.deepEqual([reply.ok, reply.code], [false, code])

  t.mock.method(session.store, 'saveBans', () => {
    throw new Error('disk full')
  })
  assert.equal(room.remove(hana, 'r001', 'ben1', true).reply.code, 'internal')
  assert.equal(ben.closed, null)
  t.mock.restoreAll()

  const bans = Array.from({ length: 500 }, (_, i) => ({
    id: `ban${i}`,
    name: 'x',
    by: 'Hana',
    at: 0,
    peer: `computer-${i}`,
  }))
  session.store.saveBans(session.id, bans)
  room.closeAll(1000, '')
  session.rooms.forget(session.id)
  session.room.restorePeer(hana)
  session.room.restorePeer(ben)
  const { reply } = session.room.remove(hana, 'r001', 'ben1', true)
  assert.equal(reply.message, 'This session has banned 500 people already: lift a ban first.')
  assert.equal(session.room.peerCount, 2)
})
