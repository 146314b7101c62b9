import { deepEqual, equal, ok } from 'node:assert/strict'
import { once } from 'node:events'
import { test } from 'node:test'
import { WebSocket } from 'ws'
import { ManualClock } from '@vantoro/core/testing'
import { peek, RelayClient, startFlRelay } from '../../app/engine/fl/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { eventually } from './studio.ts'

test('an empty room is kept for ten minutes, then begins anew', async (t) => {
  const clock = new ManualClock()
  const relay = await startFlRelay({ clock, filesDir: temporaryFolder(t) })
  t.after(() => relay.close())
  const computer = thisComputer()
  const room = 'rehearsal'
  const invite = `127.0.0.1:${relay.port}/${room}`
  const client = new RelayClient({ ...relay, room, name: '', color: '#ABCDEF', computer })
  t.after(() => client.close())
  await client.connect()
  client.submit([{ op: 'set', id: 'session', props: { tempo: 90 } }])
  await eventually(() => equal(client.seq, 1))
  clock.run(3_600_000)
  deepEqual(await peek(invite, computer), { peers: [{ name: 'Somebody', color: '#abcdef' }] })

  client.close()
  await eventually(async () => deepEqual(await peek(invite, computer), { peers: [] }))
  clock.run(600_000)
  equal(relay.doc(room)?.prop('session', 'tempo'), 90)
  clock.run(30_000)
  deepEqual(await peek(invite, computer), { error: 'gone' })
  await client.connect()
  deepEqual([client.seq, client.doc.get('session')?.props], [0, {}])
})

test('whoever says no hello, or more than one needs, is cut off', async (t) => {
  const clock = new ManualClock()
  const relay = await startFlRelay({ clock, rooms: ['rehearsal'], filesDir: temporaryFolder(t) })
  t.after(() => relay.close())
  const stranger = async (): Promise<WebSocket> => {
    const socket = new WebSocket(relay.url).on('error', () => {})
    await once(socket, 'open')
    return socket
  }
  const [silent, talkative] = [await stranger(), await stranger()]
  talkative.send(`{"t":"hello","name":"${'x'.repeat(1_000_000)}"}`)
  await once(talkative, 'close')
  equal(silent.readyState, WebSocket.OPEN)
  clock.run(10_000)
  await once(silent, 'close')
})

test("a guest fills no more than a part of the host's memory, and the others go on", async (t) => {
  const filesDir = temporaryFolder(t)
  // The guest may have named the song only just before the friend does.
  const relay = await startFlRelay({ rooms: ['rehearsal'], filesDir, holdMs: 0 })
  t.after(() => relay.close())
  const computer = thisComputer()
  const friend = new RelayClient({ ...relay, room: 'rehearsal', name: '', computer })
  t.after(() => friend.close())
  await friend.connect()
  const guests = await Promise.all(
    Array.from({ length: 10 }, async () => {
      const socket = new WebSocket(relay.url).on('error', () => {})
      await once(socket, 'open')
      socket.send('{"t":"hello","room":"rehearsal"}')
      await once(socket, 'message')
      socket.pause()
      return socket
    }),
  )
  t.after(() => guests.forEach((socket) => socket.terminate()))

  await eventually(() => equal(friend.peers.length, 11))
  for (const key of ['title', 'comments']) {
    const props = { [key]: 'x'.repeat(35 * 2 ** 20) }
    guests[0]!.send(JSON.stringify({ t: 'ops', ops: [{ op: 'set', id: 'session', props }] }))
  }
  // One of those who read nothing makes way.
  await eventually(() => ok(friend.peers.length < 11))
  friend.submit([{ op: 'set', id: 'session', props: { tempo: 90, title: 'Rehearsal' } }])
  await eventually(() => ok(friend.idle))
  deepEqual(relay.doc('rehearsal')?.get('session')?.props, { title: 'Rehearsal', tempo: 90 })
})
