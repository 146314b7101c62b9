import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Role, decodeDirect } from '@vantoro/core'
import { TestSession } from './session.testing.ts'

const WORD = 'w'.repeat(32)

test('a computer that comes back takes the place of its old connection, also in a full room', () => {
  const session = new TestSession({ maxPeers: 2 })
  const { room } = session
  const ann = session.join('ann1')
  const old = session.join('ben1', { peerId: 'bens-computer', name: 'Ben' })
  ann.heard.length = 0
  assert.deepEqual(room.join(session.peer('cleo'), null), { error: 'room_full' })
  session.join('ben2', { peerId: 'bens-computer', name: 'Ben' })
  assert.equal(old.closed?.code, 4001)
  assert.deepEqual(
    ann.heard.map((message) => [message.t, 'peer' in message && message.peer.clientId]),
    [
      ['peer-leave', false],
      ['peer-join', 'ben2'],
    ],
  )
  room.leave('ben1')
  assert.equal(room.peerCount, 2)
})

test('viewers leave places to those who edit, and the host always gets in', () => {
  const session = new TestSession({ maxPeers: 4 })
  const came = (role: Role, host = false): string => {
    const peer = session.peer(`peer${session.room.peerCount}`, { role, ...(host && { host }) })
    const welcome = session.room.join(peer, null)
    return 'error' in welcome ? welcome.error : welcome.t
  }
  const viewers = [1, 2, 3, 4].map(() => came('viewer'))
  assert.deepEqual(viewers, ['welcome', 'welcome', 'welcome', 'room_full'])
  assert.deepEqual([came('editor'), came('editor')], ['welcome', 'room_full'])
  assert.equal(came('editor', true), 'welcome')
})

test('a viewer who joins again and again has to wait, while editors come as they like', () => {
  const session = new TestSession()
  const joins = (role: Role): number => {
    for (let n = 0; ; n++) {
      const welcome = n < 100 && session.room.join(session.peer('peer', { role }), null)
      if (!welcome || 'error' in welcome) return n
      session.room.leave('peer')
    }
  }
  assert.deepEqual([joins('viewer'), joins('editor')], [64, 100])
  session.clock.run('3 s')
  assert.equal(joins('viewer'), 3)
})

test("nobody takes the host's place without the owner key", () => {
  const session = new TestSession()
  const host = session.join('host', { peerId: 'hosts-computer', host: true })
  session.join('copy', { peerId: 'hosts-computer' })
  assert.ok(!host.closed)
  assert.equal(session.metrics.get('kestrin_host_replacements_refused_total'), 1)
  session.join('back', { peerId: 'hosts-computer', host: true })
  assert.deepEqual(host.closed, {
    code: 4001,
    reason: 'replaced by a newer connection from the same computer',
  })
})

test('an installation proves its id with the first secret it sent', () => {
  const session = new TestSession()
  const names = (word?: string, as: Role | 'host' = 'editor'): string | null =>
    session.room.installation('bens-computer', word, as)
  assert.equal(names(), 'bens-computer', 'nobody claimed it yet')
  assert.equal(names('v'.repeat(32), 'viewer'), 'bens-computer', "a viewer's secret isn't kept")
  assert.equal(names(WORD), 'bens-computer')
  assert.equal(names(WORD), 'bens-computer')
  for (const word of [undefined, 'x'.repeat(32), WORD + 'w']) assert.equal(names(word), null)
  // The host's secret replaces it, for the rooms to come as well.
  assert.equal(names('h'.repeat(32), 'host'), 'bens-computer')
  session.clock.run('6 min')
  session.rooms.sweep()
  assert.equal(names(WORD), null)
  assert.equal(names('h'.repeat(32)), 'bens-computer')
})

test('presence goes out at once, then at most every 100 ms with the latest', () => {
  const session = new TestSession()
  const [ann, ben] = [session.join('ann1'), session.join('ben1')]
  const { clock, room } = session
  for (const trackId of ['t001', 't002', 't003']) {
    room.setFocus(ann, { trackId })
    clock.run(20)
  }
  assert.deepEqual(
    ben.take('peer-focus').map((message) => message.focus),
    [{ trackId: 't001' }],
  )
  assert.deepEqual(room.peerList()[0]!.focus, { trackId: 't003' }, 'whoever joins sees the latest')
  clock.run(39)
  assert.deepEqual(ben.take('peer-focus'), [])
  clock.run(1)
  assert.deepEqual(ben.take('peer-focus'), [
    { t: 'peer-focus', clientId: 'ann1', focus: { trackId: 't003' } },
  ])
  assert.deepEqual(ann.take('peer-focus'), [])
  room.setFocus(ann, null)
  room.leave('ann1')
  assert.equal(clock.pending, 0)
})

test("viewers' presence takes little of the others' connections, however long it is", () => {
  const session = new TestSession()
  const ann = session.join('ann1')
  const viewers = Array.from({ length: 10 }, (_, i) => session.join(`vic${i}`, { role: 'viewer' }))
  const render = { need: Array.from({ length: 250 }, (_, i) => `device${i}`.padEnd(60, 'x')) }
  ann.heard.length = 0
  for (let tenth = 0; tenth < 100; tenth++) {
    for (const viewer of viewers) session.room.setFocus(viewer, { cursor: tenth, render })
    session.clock.run(100)
  }
  const bytes = JSON.stringify(ann.heard).length
  assert.ok(bytes > 1e6 && bytes < 2e6, `${bytes} bytes in 10 s`)
  session.clock.run('2 s')
  assert.equal(ann.take('peer-focus').at(-1)!.focus!.cursor, 99)
})

test('a new name, Live or picture is broadcast once to the others, and not with every change', () => {
  const session = new TestSession()
  const [ann, ben] = [session.join('ann1', { name: 'Ann' }), session.join('ben1')]
  const { room } = session
  const picture = 'a'.repeat(64)
  const identity = { t: 'peer-identity', clientId: 'ann1', name: 'Ann', color: '#000000' }
  room.setIdentity(ann, 'Ann')
  room.setIdentity(ann, 'Ann', undefined, { version: '12.1' }, picture)
  room.setIdentity(ann, 'Ann', undefined, { version: '12.1' })
  for (let i = 0; i < 100; i++) room.setIdentity(ann, `${i}`)
  room.setIdentity(ann, 'Ann', undefined, undefined, null)
  session.clock.run('1 s')
  assert.deepEqual(ben.take('peer-identity'), [
    { ...identity, live: { version: '12.1' }, picture },
    { ...identity, live: { version: '12.1' } },
  ])
  assert.deepEqual(ann.take('peer-identity'), [])
  assert.equal('picture' in ann.info, false)
})

test("a direct frame reaches only its addressee, with the sender's id", () => {
  const session = new TestSession()
  const [ann, ben, cleo] = [session.join('ann1'), session.join('ben1'), session.join('cleo')]
  const body = new Uint8Array([1, 2, 3])
  assert.ok(session.room.direct(ann, 'ben1', body))
  for (const to of ['ann1', 'gone']) assert.equal(session.room.direct(ann, to, body), false)
  assert.deepEqual(decodeDirect(ben.frames[0]!), { peer: 'ann1', body })
  assert.deepEqual([ann.frames, cleo.frames], [[], []])
})
