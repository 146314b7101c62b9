// Presence, identities, the relay's clock, the host's requests and direct frames.
import { deepEqual, equal, rejects } from 'node:assert/strict'
import { test } from 'node:test'
import { world } from '../world/index.ts'

// Checks what peers learn of each other beside the document: presence, identity, clock offset, the
// host's requests and direct frames. Each test changes something on one peer, moves the clock and
// then reads the result on another. Time passes only through the clock, so a reply can't arrive
// until it has been moved.
test('a burst of presence is one message with the latest state, and is resent after a reconnect', () => {
  const { ann, ben, clock, close } = world()
  let told = 0
  ben.on('peers', () => told++)
  for (let i = 0; i < 20; i++) {
    ann.setFocus({ trackId: 't001', cursor: i })
    clock.run(2)
  }
  clock.run('1 s')
  equal(told, 1)
  deepEqual(ben.peers[0]?.focus, { trackId: 't001', cursor: 19 })
  // The cut takes Ann off Ben's list. After her return he has cursor 19 again without a new
  // setFocus, so her side must have kept the state and sent it.
  ann.cut()
  clock.run('1 s')
  equal(ben.peers.length, 0)
  ann.join()
  clock.run('2 s')
  equal(ben.peers[0]?.focus?.cursor, 19)
  close()
})

test('a new name keeps the picture, null removes it', () => {
  const { ann, ben, clock, close } = world()
  const picture = 'a'.repeat(64)
  const seen = (): unknown[] => [ben.peers[0]?.name, ben.peers[0]?.picture]
  ann.setIdentity('Ann', '#112233', picture)
  clock.run('1 s')
  deepEqual(seen(), ['Ann', picture])
  // A picture left out means no change, and so does undefined. Only null takes it away.
  ann.setIdentity('Anna')
  clock.run('1 s')
  deepEqual(seen(), ['Anna', picture])
  ann.setIdentity('Anna', undefined, null)
  clock.run('1 s')
  deepEqual(seen(), ['Anna', undefined])
  close()
})

test("the relay’s clock is known to within the connection's jitter", () => {
  const { ann, clock, close } = world({ peer: { conditions: { latency: [10, 30] } } })
  // The worst case is 10 ms one way and 30 ms back: half the round trip is 20, which is 10 off
  // from either. Hence the bound of 10.
  clock.run('5 min')
  const error = Math.abs(ann.clockOffset!)
  equal(error <= 10, true, `${error} ms off`)
  close()
})

test('the host removes someone, who loses what was unsent and learns by whom', async () => {
  const { clock, add, close } = world({ people: [] })
  const host = add('host', { role: 'host' })
  const eve = add('eve', { peerWord: 'e'.repeat(43) })
  host.connect()
  eve.connect()
  clock.run('1 s')
  const errors: unknown[] = []
  eve.on('error', ({ code, removed }) => errors.push([code, removed]))
  const refused = eve.request({ t: 'bans' })
  // The clock must run before the await, or the reply would never come and the test would hang.
  clock.run('1 s')
  equal((await refused).code, 'not_host')
  const reply = host.request({ t: 'remove', clientId: eve.clientId!, ban: true })
  clock.run('1 s')
  equal((await reply).ok, true)
  deepEqual(errors, [['removed', { by: 'host', ban: true, dropped: 0 }]])
  equal(eve.status, 'closed')
  // This request is still waiting when the host is cut. It has to fail then, and not stay open for
  // good.
  const lost = host.request({ t: 'bans' })
  host.cut()
  await rejects(lost, /The connection to the session was lost/)
  close()
})

test('direct frames reach the one they name', () => {
  const { ann, ben, clock, close } = world({ people: ['ann', 'ben', 'cem'] })
  const heard: unknown[] = []
  ben.on('direct', (from, body) => heard.push([from === ann.clientId, ...body]))
  equal(ann.sendDirect(ben.clientId!, new Uint8Array([1, 2, 3])), true)
  // One byte over 1 MiB is refused at once with false, and Ben hears only the first frame.
  equal(ann.sendDirect(ben.clientId!, new Uint8Array(1024 * 1024 + 1)), false)
  clock.run('1 s')
  deepEqual(heard, [[true, 1, 2, 3]])
  close()
})
