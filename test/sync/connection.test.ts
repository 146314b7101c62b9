// What the sync client does when its connection breaks, falls silent or is slow.
import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import { test } from 'node:test'
import type { DocOp, StatusInfo, SyncStatus } from '@vantoro/core'
import { assertSame, set, world } from '../world/index.ts'
import type { Peer } from '../world/index.ts'

function statusesOf(peer: Peer): [SyncStatus, StatusInfo][] {
  const seen: [SyncStatus, StatusInfo][] = []
  peer.on('status', (status, info) => seen.push([status, info]))
  return seen
}

/** About 4 KB each. */
const grooves = (count: number): DocOp[] =>
  Array.from({ length: count }, (_, i) => ({
    op: 'create',
    id: `g${String(i).padStart(4, '0')}`,
    type: 'groove',
    parent: 'song',
    props: { name: `Groove ${i}`, info: 'x'.repeat(4000) },
  }))

test('a relay that falls silent after a change was sent is found by a probe', () => {
  const { ann, clock, close } = world()
  const seen = statusesOf(ann)
  ann.freeze()
  ann.submit([set('t001', { name: 'Lead' })])
  clock.run('17 s')
  equal(seen.length, 0)
  clock.run('2 s')
  equal(seen[0]?.[0], 'offline')
  equal(seen[0]?.[1].error, 'no answer from the relay (a change waits for its answer)')
  close()
})

test('a hello that a stalled connection delivered too late costs the connection, not the session', () => {
  const { ann, clock, close } = world()
  ann.hear(
    JSON.stringify({ t: 'error', code: 'bad_request', message: 'expected hello', fatal: true }),
  )
  clock.run('5 s')
  equal(ann.status, 'synced')
  close()
})

test('a slow upload is not taken for a dead connection', () => {
  const { ann, ben, clock, relay, close } = world({ people: ['ann', 'ben'] })
  ann.conditions.bytesPerSecond = 20_000
  ann.join()
  const seen = statusesOf(ann)
  ann.submit(grooves(500))
  clock.run('90 s')
  ok(ann.pendingOps > 0, 'still on its way')
  // The batch comes back to its sender over the same connection.
  clock.run('3 min')
  deepEqual(seen, [])
  equal(ann.pendingOps, 0)
  assertSame(ann, ben, relay)
  close()
})

test('a large session arrives over a slow connection, however long it takes', async () => {
  const { ann, add, clock, relay, close } = world({ people: ['ann'] })
  ann.submit(grooves(1000))
  clock.run('5 s')
  const late = add('late', { conditions: { bytesPerSecond: 30_000 } })
  const seen = statusesOf(late)
  late.connect()
  const joined = late.whenSynced()
  clock.run('1 min')
  ok(late.arriving > 1_500_000, `${late.arriving} bytes`)
  clock.run('3 min')
  await joined
  deepEqual(
    seen.map(([status]) => status),
    ['connecting', 'synced'],
  )
  assertSame(late, relay)
  close()
})

test('joining ends once nothing has arrived for half a minute', async () => {
  const { ann, add, clock, close } = world({ people: ['ann'] })
  ann.submit(grooves(300))
  clock.run('5 s')
  const late = add('late', { conditions: { bytesPerSecond: 20_000 } })
  late.connect()
  let failed = false
  const joined = late.whenSynced().catch((error: unknown) => {
    failed = true
    throw error
  })
  const refused = rejects(joined, /could not join the session within 30000 ms/)
  clock.run('40 s')
  late.freeze()
  clock.run('25 s')
  await Promise.resolve()
  equal(failed, false)
  clock.run('10 s')
  await refused
  close()
})

test('a relay killed with a batch in flight commits it once', () => {
  for (let after = 0; after < 60; after += 4) {
    const { ann, ben, clock, relay, settle, close } = world({ seed: after + 1 })
    ann.submit([set('t001', { name: 'Lead' })])
    clock.run(after)
    relay.kill()
    ben.submit([
      {
        op: 'create',
        id: 't002',
        type: 'track',
        parent: 'song',
        order: 'a1',
        props: { kind: 'audio' },
      },
    ])
    clock.run('3 s')
    relay.start()
    settle()
    assertSame(ann, ben, relay)
    equal(relay.doc.get('t001')?.props['name'], 'Lead', `killed after ${after} ms`)
    const writes = relay.room.catchupAfter(0)!.flatMap(({ ops }) => ops)
    equal(writes.filter((op) => op.op === 'set' && op.props['name'] === 'Lead').length, 1)
    close()
  }
})

test('a hint that the network changed brings an offline client back at once', () => {
  const { ann, clock, close } = world()
  ann.cut()
  clock.run('10 min')
  equal(ann.status === 'synced', false)
  ann.join()
  clock.run('1 s')
  equal(ann.status, 'synced')
  close()
})

test('a relay whose disk stays full is tried less and less often, and nobody leaves', () => {
  const { ann, ben, clock, relay, close } = world()
  const seen = statusesOf(ann)
  const said: string[] = []
  ann.on('error', ({ message }) => said.push(message))
  const tries = relay.failSaves(20)
  ann.submit([set('t001', { name: 'Lead' })])
  clock.run('5 min')
  ann.submit([set('t001', { volume: 0.4 })])
  ok(tries() > 10 && tries() < 20, `${tries()} tries`)
  clock.run('10 min')
  deepEqual([seen, said.length], [[], 1])
  equal(ben.doc.get('t001')?.props.name, 'Lead')
  assertSame(ann, ben, relay)
  close()
})

test('an older relay is retried every 30 s, a newer one ends the client', () => {
  const { ann, clock, close } = world()
  const errors: [string, boolean][] = []
  ann.on('error', ({ message, fatal }) => errors.push([message, fatal]))
  const seen = statusesOf(ann)
  const say = (relayVersion: number): void => {
    const error = { t: 'error', code: 'version_mismatch', message: '', fatal: false, relayVersion }
    ann.hear(JSON.stringify(error))
  }
  say(71)
  ann.dropConnection()
  equal(seen[0]?.[1].retryInMs, 30_000)
  clock.run('31 s')
  equal(ann.status, 'synced')
  say(73)
  equal(ann.status, 'closed')
  deepEqual(
    errors.map(([, fatal]) => fatal),
    [false, true],
  )
  close()
})

test('three messages that can not be handled end the client, two load the session again', () => {
  const { ann, clock, close } = world()
  const errors: string[] = []
  ann.on('error', ({ code }) => errors.push(code))
  const unreadable = JSON.stringify({ t: 'batch', seq: 2, ops: [{ op: 'rename', id: 't001' }] })
  for (let i = 0; i < 3; i++) {
    deepEqual(errors, [])
    ann.hear(unreadable)
    clock.run('2 s')
  }
  deepEqual(errors, ['incompatible'])
  equal(ann.status, 'closed')
  close()
})

test("a copy that drifted from the relay's is loaded again, and undoes no one's edit", () => {
  const { ann, ben, relay, settle, close } = world()
  const rename = set('t001', { name: 'Bass' })
  ann.submit([set('t001', { pan: 0.5 })])
  ben.submit([rename])
  ann.hear(JSON.stringify({ t: 'batch', seq: ann.seq + 1, b: 'b1', ops: [rename], sum: 'other' }))
  equal(ann.status, 'offline')
  settle()
  assertSame(ann, ben, relay)
  const { name, pan } = relay.doc.get('t001')!.props
  deepEqual([name, pan], ['Bass', 0.5])
  close()
})

test('someone who joins again on the same computer ends the first client there', () => {
  const { ann, add, clock, close } = world()
  const errors: string[] = []
  ann.on('error', ({ code }) => errors.push(code))
  add('ann again', { peer: 'installation-ann' }).connect()
  clock.run('1 s')
  deepEqual(errors, ['replaced'])
  equal(ann.status, 'closed')
  close()
})

test('a client that is closed while it comes back stays closed, and leaves no timer', () => {
  for (const moment of ['change', 'status', 'peers', 'synced'] as const) {
    const { ann, ben, clock, close } = world()
    ann.cut()
    ben.submit([set('t001', { name: 'Lead' })])
    clock.run('10 s')
    const others = clock.pending - 1
    ann.on(moment, () => {
      if (ann.status !== 'closed') ann.close()
    })
    ann.join()
    clock.run('1 min')
    equal(ann.status, 'closed', moment)
    equal(clock.pending, others, moment)
    close()
  }
})

test('a relay that lets an incompatible client in is left, and retried in 30 s', () => {
  const { ann, clock, close } = world()
  const seen = statusesOf(ann)
  ann.hear(JSON.stringify({ t: 'welcome', v: 71, clientId: 'ann1', seq: 0 }))
  deepEqual(
    seen.map(([status, { retryInMs }]) => [status, retryInMs]),
    [['offline', 30_000]],
  )
  clock.run('31 s')
  equal(ann.status, 'synced')
  close()
})
