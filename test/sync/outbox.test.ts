// The person's outgoing operations: coalesced, split to fit a message, and committed in their original
// order even when the relay rate-limits them.
import { deepEqual, equal, ok, throws } from 'node:assert/strict'
import { test } from 'node:test'
import { keyBetween, laneId, recreateOps } from '@vantoro/core'
import type { CreateOp, DocOp, Props, SyncChange } from '@vantoro/core'
import { SMALL_SONG, assertSame, set, world } from '../world/index.ts'

/**
 * Follows submitted operations from a peer to the relay and on to the others, and checks how they
 * are grouped, in what order they take effect and what the sender hears about refusals. Each test
 * picks the latency, batch size or rate limit that brings out one case, then moves the clock by
 * hand. Ben's 'batch' events show the grouping, and ann.told lists the operations that were
 * refused, with a code. Where many orders are possible, the test repeats over a range of seeds or
 * break times.
 */
const track = (id: string, order: string, props: Props = {}): DocOp => ({
  op: 'create',
  id,
  type: 'track',
  parent: 'song',
  order,
  props: { kind: 'midi', ...props },
})

test('quick turns of one knob go as one write, 15 ms after the first', () => {
  // Without latency Ben hears a batch at the moment it is sent, so the times below are those of
  // the sender.
  const { ann, ben, clock, close } = world({ peer: { conditions: { latency: [0, 0] } } })
  const heard: number[] = []
  ben.on('batch', ({ ops }) => heard.push(ops.length))
  for (let i = 0; i <= 10; i++) {
    ann.submit([set('t001', { volume: i / 10 })])
    clock.run(1)
  }
  // The loop has used 11 ms, one after each write. Three more make 14 and nothing has gone out;
  // the next makes 15, and all eleven writes arrive as one operation with the last value, 1.
  clock.run(3)
  deepEqual(heard, [])
  clock.run(1)
  deepEqual(heard, [1])
  equal(ben.doc.get('t001')?.props['volume'], 1)
  close()
})

test('a write between two of another node keeps them apart, and a sync write joins no edit', () => {
  const { ann, ben, clock, close } = world()
  const batches: DocOp[][] = []
  ben.on('batch', ({ ops }) => batches.push(ops))
  // 'A' and 'C' go to the same node, but the write to c001 stands between them, and folding them
  // together would change the order. So three operations remain in the first batch, and the sync
  // write makes a batch of its own.
  ann.submit([set('t001', { name: 'A' }), set('c001', { name: 'B' }), set('t001', { name: 'C' })])
  ann.submit([set('t001', { color: 1 })], { sync: true })
  clock.run('1 s')
  deepEqual(
    batches.map((ops) => ops.length),
    [3, 1],
  )
  close()
})

test('what is done while a return is merged goes as it was done, one gesture after the other', () => {
  // A latency of 300 ms keeps the merge going long enough for both gestures to be made inside it.
  const { ann, ben, clock, settle, close } = world({
    peer: { conditions: { latency: [300, 300] } },
  })
  ann.cut()
  ann.submit([set('t001', { name: 'At home' })])
  clock.run('1 s')
  ann.join()
  while (!ann.isMerging) clock.run(10)
  const heard: string[][] = []
  ben.on('batch', ({ ops }) => heard.push(ops.map(({ id }) => id)))
  for (const [color, id] of ['c001', 's001'].entries()) {
    ann.submit([set(id, { name: 'New' }), set('t001', { color })])
    clock.run(100)
  }
  settle()
  // The work from home goes first, then one batch for each gesture. Both gestures set the color of
  // t001, yet they aren't folded into one write, since that would mix two separate steps.
  deepEqual(heard, [['t001'], ['c001', 't001'], ['s001', 't001']])
  close()
})

test('a viewer’s edit changes neither document', () => {
  const { ann, add, clock, close } = world()
  const eve = add('eve', { role: 'viewer' })
  eve.connect()
  clock.run('1 s')
  // The refusal comes from submit itself, before anything is applied or queued. That is why the
  // documents still match and pendingOps is 0 without waiting.
  throws(() => eve.submit([set('t001', { name: 'Mine' })]), /This session link is read-only/)
  assertSame(eve, ann)
  equal(eve.pendingOps, 0)
  close()
})

test('what one operation can not carry on the wire goes as several', () => {
  const { ann, ben, clock, relay, settle, close } = world()
  // Makes 5,000 keys numbered on from `from`, so calls with 0, 5000 and 10_000 never share a key.
  const wide = (from: number): Props =>
    Object.fromEntries(Array.from({ length: 5000 }, (_, i) => [`vp:00000000.${from + i}`, 0.5]))
  ann.submit([
    {
      op: 'create',
      id: 'd001',
      type: 'device',
      parent: 't001',
      order: 'a0',
      props: { ...wide(0), className: 'PluginDevice' },
    },
  ])
  ann.submit([set('d001', wide(5000))])
  clock.run('5 s')
  // The third set of keys is written offline, so the splitting is also tried on the way through a
  // merge and not only on a direct send.
  ann.cut()
  ann.submit([set('d001', wide(10_000))])
  clock.run('5 s')
  ann.join()
  settle()
  const id = laneId('t001', 'mixer:volume')
  ann.submit([
    {
      op: 'create',
      id,
      type: 'lane',
      parent: 't001',
      props: { target: 'mixer:volume', kind: 'float', points: [] },
    },
  ])
  // Three points in a row share one time, and the last time is 39,999 and a third, inside the
  // splice's range of 0 to 50,000. The long fractions make each point large when written out.
  const points = Array.from({ length: 120_000 }, (_, i) => {
    const time = Math.floor(i / 3) + 1 / 3
    return [time, 1 / 3, 0.123456789012345, 0.1234567890123, 0.98765432101234, 0.9876543210987]
  })
  ann.submit([{ op: 'splice', id, from: 0, to: 50_000, points }])
  settle()
  equal(ann.told.length, 0)
  // Three sets of 5,000 keys and className make 15,001, so no part of the split operations was
  // lost.
  equal(Object.keys(relay.doc.get('d001')!.props).length, 15_001)
  equal((relay.doc.get(id)!.props['points'] as unknown[]).length, 120_000)
  assertSame(ann, ben, relay)
  close()
})

test('rate-limited batches are committed in their original order', () => {
  for (let seed = 1; seed <= 20; seed++) {
    // The first batch is refused; those after it may be taken, since the budget fills again.
    const slow = { messagesPerSecond: 8, messageBurst: 3 }
    const { ann, ben, clock, relay, random, settle, close } = world({
      seed,
      relay: { limits: slow },
      peer: { merge: false },
    })
    clock.run('5 s')
    const names: string[] = []
    for (let i = 0; i < 12; i++) {
      const id = `n${String(i).padStart(3, '0')}`
      ann.submit([
        track(id, `a${'0123456789AB'[i]}`),
        {
          op: 'create',
          id: `${id}c`,
          type: 'clip',
          parent: id,
          props: { view: 'arrangement', kind: 'midi', start: 0, length: 4 },
        },
      ])
      clock.run(random.int(60))
      names.push(`name ${i}`)
      // Every round writes the name of t001 again. If a refused batch were taken after a later
      // one, an older name would be left at the end instead of 'name 11'.
      ann.submit([
        set('t001', { name: `name ${i}`, volume: i / 20 }),
        set(id, { name: `track ${i}` }),
      ])
      clock.run(random.int(60))
    }
    settle()
    equal(relay.doc.get('t001')?.props['name'], names.at(-1), `seed ${seed}`)
    // The twelve new tracks and t001 make 13, and each must have exactly one clip.
    equal(relay.doc.children('song', 'track').length, 13)
    for (const { id } of relay.doc.children('song', 'track')) {
      equal(relay.doc.children(id, 'clip').length, 1, `seed ${seed}: the clip of ${id}`)
    }
    deepEqual(ann.told, [])
    assertSame(ann, ben, relay)
    close()
  }
})

test("a batch that overtakes a rate-limited one doesn't change the outcome", () => {
  for (let seed = 1; seed <= 40; seed++) {
    const { ann, clock, relay, random, settle, close } = world({
      seed,
      people: ['ann'],
      // Many batches are on their way at once, and every few of them is taken.
      peer: { merge: false, maxOpsPerBatch: 3, conditions: { latency: [200, 400] } },
      relay: { limits: { messagesPerSecond: 15, messageBurst: 3 } },
    })
    ann.submit([track('t002', 'a1'), track('t003', 'a2')])
    clock.run('10 s')
    // This copy gets every operation at once and in the order of submission. It is the result the
    // relay must reach, however its refusals shuffle the batches.
    const wanted = ann.doc.clone()
    const submit = (...ops: DocOp[]): void => {
      ann.submit(ops)
      for (const op of ops) wanted.apply(op)
    }
    for (let i = 0; i < 40; i++) {
      const tracks = wanted.children('song', 'track')
      const clips = wanted.all().filter(({ type }) => type === 'clip')
      const one = random.pick(tracks)
      // When no clips are left this is undefined, and the branches that use it check for that.
      const clip = clips[random.int(clips.length)]
      // Numbers 0 to 4 each have a deed of their own. Number 5, and 2 or 3 when only two tracks or
      // fewer remain, end in renaming a clip, so the song never runs out of tracks.
      const deed = random.int(6)
      if (deed === 0) {
        const order = keyBetween(null, tracks[0]!.order)
        const chords = SMALL_SONG[2] as CreateOp
        submit(track(`new${i}`, order), { ...chords, id: `clip${i}`, parent: `new${i}` })
      } else if (deed === 1 && clip) submit({ op: 'move', id: clip.id, parent: one.id })
      else if (deed === 2 && tracks.length > 2) submit({ op: 'delete', id: one.id })
      else if (deed === 3 && tracks.length > 2) {
        // Deleted, then undone.
        const back = recreateOps(wanted, one.id)
        // The operations for the undo were taken from `wanted` while the track was still in it.
        // After this delete there would be nothing left to build them from.
        submit({ op: 'delete', id: one.id })
        clock.run(random.int(60))
        submit(...back)
      } else if (deed === 4) submit(set(one.id, { name: `name ${i}`, volume: i / 40 }))
      else if (clip) submit(set(clip.id, { name: `name ${i}` }))
      clock.run(random.int(80))
    }
    settle()
    assertSame({ doc: wanted }, relay, ann)
    deepEqual(ann.told, [], `seed ${seed}`)
    close()
  }
})

test('a decision that has to be sent again undoes no later edit', () => {
  const { ann, ben, clock, relay, settle, close } = world()
  ben.submit([set('t001', { volume: 0.3 })])
  // Just past the 15 ms for which a write is held back, so Ben's batch is on its way but Ann
  // hasn't necessarily seen it when she decides.
  clock.run('16 ms')
  ann.submit([set('t001', { name: 'Decided', pan: 0.2 })], { decision: true })
  ann.submit([set('t001', { name: 'Later' })])
  settle()
  const { name, pan, volume } = relay.doc.get('t001')!.props
  // Sending the decision again must not put 'Decided' back over 'Later'. Its pan, which nobody
  // wrote since, still has to arrive, and Ben's volume stays.
  deepEqual([name, pan, volume], ['Later', 0.2, 0.3])
  deepEqual(ann.told, [])
  assertSame(ann, ben, relay)
  close()
})

test('dropped operations are reported even when the ack was lost', () => {
  const { ann, ben, clock, settle, close } = world({ peer: { merge: false } })
  const dropped: unknown[] = []
  ann.on('dropped', (drop) => dropped.push(drop.dropped.map(({ code, keys }) => [code, keys])))
  ben.submit([set('t001', { volume: 0.9 })])
  clock.run('60 ms')
  // One operation with two fates: the volume meets Ben's recent write and is refused as busy,
  // while the pan is taken. The report therefore names only the key that was lost.
  ann.submit([set('t001', { volume: 0.1, pan: 0.3 })])
  clock.run('50 ms')
  ann.cut()
  clock.run('3 s')
  ann.join()
  settle()
  // Exactly one report, although the cut came before Ann could hear the answer. She learns of the
  // refusal after her return.
  deepEqual(dropped, [[['busy', ['volume']]]])
  const { volume, pan } = ann.doc.get('t001')!.props
  deepEqual([volume, pan], [0.9, 0.3])
  close()
})

test('an edit of what was just deleted is reported as lost, whenever the connection breaks', () => {
  // Cuts the connection 0 to 115 ms after the edit. With a fixed 20 ms each way, this covers an
  // edit not yet sent, one on its way, and one already answered.
  for (let after = 0; after < 120; after += 5) {
    const { ann, ben, clock, settle, close } = world({
      peer: { merge: false, conditions: { latency: [20, 20] } },
    })
    ben.submit([{ op: 'delete', id: 'c001' }])
    clock.run('16 ms')
    ann.submit([set('c001', { name: 'Lost' })])
    clock.run(after)
    ann.cut()
    clock.run('3 s')
    ann.join()
    settle()
    deepEqual(
      ann.told.map(({ op, code }) => [op.id, code]),
      [['c001', 'missing']],
      `broken after ${after} ms`,
    )
    close()
  }
})

test('a rejected edit is rolled back and reported', () => {
  const { ann, ben, clock, close } = world()
  const changes: SyncChange[] = []
  ben.on('change', (change) => changes.push(change))
  ann.submit([set('t001', { volume: 0.1 })])
  clock.run('100 ms')
  // Ann's volume is only 100 ms old, so Ben's is refused and his document goes back to 0.1.
  ben.submit([set('t001', { volume: 0.9, name: 'Ben' })])
  clock.run('1 s')
  equal(ben.doc.get('t001')?.props['volume'], 0.1)
  ok(ben.told.some(({ code }) => code === 'busy'))
  // The rollback reaches listeners as a change with the origin 'resync', so a view that follows
  // changes also takes back the refused value.
  equal(changes.at(-1)?.origin, 'resync')
  close()
})
