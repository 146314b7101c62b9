// Two people worked apart. Back in the session their work goes together; where both changed one thing,
// both versions are kept until someone decides.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { keysBetween, laneId } from '@vantoro/core'
import type { Conflict, DocOp, Point } from '@vantoro/core'
import { assertSame, set, world } from '../world/index.ts'
import type { Peer, World } from '../world/index.ts'

/**
 * Runs simulated sessions of peers around a relay, on a clock the tests move by hand, and checks
 * what is left once someone who was cut off has returned. Two helpers set the scene: one gives
 * both sides their edits, waits, rejoins, settles and hands back the conflicts, the other stops
 * while the merge is still under way. An open conflict is also a record in the document, and its
 * id is what the hold calls take. Copies are compared only after settling and after held conflicts
 * are released, because until then they may rightly differ.
 */
type Pair = World & Record<'ann' | 'ben', Peer>

/** Ann works without the session while Ben goes on, then comes back. */
function apart({ ann, ben, clock, settle }: Pair, hers: DocOp[], his: DocOp[]): Conflict[] {
  const conflicts: Conflict[] = []
  // Listening starts before the cut and ends after settling, so the result holds the conflicts of
  // this absence alone, gathered over however many merges it takes.
  const stop = ann.on('merged', (merged) => conflicts.push(...merged.conflicts))
  // Ann has to be cut before either side writes. Otherwise Ben's edits could reach her, or hers
  // the relay, and there would be nothing to merge.
  ann.cut()
  ann.submit(hers)
  ben.submit(his)
  clock.run('2 h')
  ann.join()
  settle()
  stop()
  return conflicts
}

/**
 * Works on a peer or on the relay, since both carry a doc. A decided record has the status 'mine'
 * or 'theirs' and drops out of the list.
 */
const openRecords = ({ doc }: { doc: Peer['doc'] }): string[] =>
  doc
    .children('song', 'conflict')
    .filter(({ props }) => props['status'] === 'open')
    .map(({ id }) => id)

test('edits of different things merge without conflicts', () => {
  const pair = world()
  // Both sides write to t001, but to different keys. The result has Ann's name and Ben's volume,
  // so merging goes by key and not by whole object.
  const conflicts = apart(
    pair,
    [set('t001', { name: 'Lead' }), set('c001', { length: 8 })],
    [set('t001', { volume: 0.4 }), set('s001', { name: 'Verse' })],
  )
  deepEqual(conflicts, [])
  const { ann, ben, relay, close } = pair
  assertSame(ann, ben, relay)
  const { name, volume } = relay.doc.get('t001')!.props
  deepEqual([name, volume], ['Lead', 0.4])
  close()
})

test('two names for one track become one record, and each sees their own until one is chosen', () => {
  for (const choice of ['mine', 'theirs'] as const) {
    const pair = world()
    const { ann, ben, relay, settle, close } = pair
    const [conflict] = apart(pair, [set('t001', { name: 'Lead' })], [set('t001', { name: 'Bass' })])
    ok(conflict)
    deepEqual([conflict.kind, conflict.keys, conflict.other], ['value', ['name'], 'ben'])
    deepEqual([ann, ben].map(openRecords), [[conflict.id], [conflict.id]])
    // The record is shared while the documents still differ in the name. That is why assertSame
    // can come only after the decision.
    deepEqual(
      [ann, ben].map(({ doc }) => doc.get('t001')?.props['name']),
      ['Lead', 'Bass'],
    )
    // The chosen operations and the new status go in one submission, so the record is not closed
    // without its value. For 'theirs' the status alone is enough: the relay already has Ben's
    // name, and releasing the hold lets Ann see it.
    ann.unholdInto(conflict.id, () => {
      const chosen = choice === 'mine' ? conflict.mine : []
      ann.submit([...chosen, set(conflict.id, { status: choice })], { decision: true })
    })
    settle()
    assertSame(ann, ben, relay)
    equal(relay.doc.get('t001')?.props['name'], choice === 'mine' ? 'Lead' : 'Bass')
    close()
  }
})

test('automation drawn on both sides merges by time', () => {
  const lane = laneId('t001', 'mixer:volume')
  // Seventeen points at times 0 to 16, all at 0.5, so a drawn value of 1 or 0 can't be mistaken
  // for an old point.
  const points: Point[] = Array.from({ length: 17 }, (_, i) => [i, 0.5])
  // Replaces the stretch from `from` to `from + 2` by one point in its middle: draw(8, 0) clears 8
  // to 10 and puts a 0 at time 9.
  const draw = (from: number, value: number): DocOp => {
    return { op: 'splice', id: lane, from, to: from + 2, points: [[from + 1, value]] }
  }
  // Starts 0 and 8 give the stretches 0 to 2 and 8 to 10, which are apart, so no conflict. Starts
  // 4 and 5 give 4 to 6 and 5 to 7, which overlap between 5 and 6, so one conflict.
  for (const [hers, his, expected] of [
    [0, 8, 0],
    [4, 5, 1],
  ] as const) {
    const pair = world()
    pair.ann.submit([
      {
        op: 'create',
        id: lane,
        type: 'lane',
        parent: 't001',
        props: { target: 'mixer:volume', kind: 'float', points },
      },
    ])
    // The lane must have reached both before they part, or the two drawings would have no common
    // starting point.
    pair.settle()
    const conflicts = apart(pair, [draw(hers, 1)], [draw(his, 0)])
    equal(conflicts.length, expected, `${hers} and ${his}`)
    const values = pair.relay.doc.get(lane)!.props['points'] as Point[]
    // Ben's point is at the relay in either case. Ann's is there only without an overlap: for 4
    // and 5 the relay has his 0 at time 6, and her 1 at time 5 waits for a decision.
    ok(values.some(([time, value]) => time === his + 1 && value === 0))
    equal(
      values.some(([time, value]) => time === hers + 1 && value === 1),
      expected === 0,
    )
    pair.close()
  }
})

test('a long clip goes on playing between thirty short ones that were put there offline', () => {
  const pair = world()
  const clip = (id: string, start: number, length: number): DocOp[] => [
    {
      op: 'create',
      id,
      type: 'clip',
      parent: 't001',
      props: { view: 'arrangement', kind: 'midi', start, length },
    },
    {
      op: 'create',
      id: `${id}-note`,
      type: 'note',
      parent: id,
      props: { pitch: 60, start: 0, duration: 1 },
    },
  ]
  // The short clips start at 100, 104 and so on up to 216 and last 2 beats each, which leaves a
  // gap of 2 beats after each one. Ben's long clip covers 100 to 220, the whole of that range.
  const short = Array.from({ length: 30 }, (_, i) => clip(`short${i}`, 100 + 4 * i, 2))
  apart(pair, short.flat(), clip('long', 100, 120))
  const { ann, ben, relay, close } = pair
  assertSame(ann, ben, relay)
  const there = relay.doc.children('t001', 'clip').map(({ props }) => [props.start, props.length])
  // Each of the 60 places from 100 to 218 must hold a clip of exactly 2 beats: 30 are the short
  // ones, and the 30 gaps are pieces of the long one. A long clip left whole, or cut off at the
  // first short one, would fail here.
  for (let beat = 100; beat < 220; beat += 2)
    ok(there.some((place) => isDeepStrictEqual(place, [beat, 2])))
  close()
})

test('a track with 6,000 notes, deleted here and changed there, can be decided either way', () => {
  // Pitch and start together are different for each note: note 127 is pitch 127 at 0, note 128 is
  // pitch 0 at 1. No two notes share a place.
  const notes = Array.from({ length: 6000 }, (_, i): DocOp => {
    const props = { pitch: i % 128, start: Math.floor(i / 128), duration: 0.5, velocity: 100 }
    return { op: 'create', id: `note${i}`, type: 'note', parent: 'c001', props }
  })
  for (const choice of ['mine', 'theirs'] as const) {
    const pair = world()
    const { ann, ben, relay, settle, close } = pair
    // With t002 the song still has a track after t001 is deleted.
    ann.submit([
      {
        op: 'create',
        id: 't002',
        type: 'track',
        parent: 'song',
        order: 'a1',
        props: { kind: 'midi' },
      },
    ])
    ann.submit(notes)
    settle()
    // Ann deletes the track while Ben renames a clip inside it. The whole branch must give one
    // conflict, not one for each of its thousands of notes, hence the check that `others` is
    // empty.
    const [conflict, ...others] = apart(
      pair,
      [{ op: 'delete', id: 't001' }],
      [set('c001', { name: 'Better chords' })],
    )
    ok(conflict)
    deepEqual([conflict.kind, conflict.local, others.length], ['delete', true, 0])
    // Until the decision Ann sees her deletion, while the relay keeps the track with all its
    // notes.
    equal(ann.doc.has('t001'), false)
    equal(relay.doc.childCount('c001'), 6000)
    ann.unholdInto(conflict.id, () => {
      const chosen = choice === 'mine' ? conflict.mine : []
      ann.submit([...chosen, set(conflict.id, { status: choice })], { decision: true })
    })
    settle()
    assertSame(ann, ben, relay)
    equal(relay.doc.has('t001'), choice === 'theirs')
    // Whoever chose their own side can still bring the session's back.
    if (choice === 'mine') {
      // conflict.theirs holds the whole branch and not just Ben's rename, so an ordinary submit
      // after the deletion brings back the clip, its new name and all 6,000 notes.
      ann.submit(conflict.theirs)
      settle()
      equal(relay.doc.get('c001')?.props['name'], 'Better chords')
      equal(relay.doc.childCount('c001'), 6000)
    }
    assertSame(ann, ben, relay)
    close()
  }
})

test('someone who edits without a pause can’t stop a merge', () => {
  const { ann, ben, clock, relay, settle, close } = world()
  let merged = 0
  ann.on('merged', () => merged++)
  ann.cut()
  for (let i = 0; i < 40; i++)
    ann.submit([set('c001', { length: i + 1 }), set('t001', { pan: i / 40 })])
  clock.run('1 h')
  // Ben writes every 20 ms for as long as the merge lasts. His volume touches neither the length
  // nor the pan that Ann wrote, so the merge has no conflict to ask about.
  const scribble = clock.every(20, () => ben.submit([set('t001', { volume: Math.random() })]))
  ann.join()
  clock.run('20 s')
  // Counted before scribble() stops Ben, so the merge must have finished while he was still
  // writing, and exactly once.
  equal(merged, 1)
  scribble()
  settle()
  equal(relay.doc.get('t001')?.props['pan'], 39 / 40)
  assertSame(ann, ben, relay)
  close()
})

test('a connection that breaks in the middle of a merge, at any point, loses and doubles nothing', () => {
  const orders = keysBetween('a1', null, 30)
  // Breaks the connection at 0, 13, 26 and so on up to 390 ms after the return, each time in a new
  // world. Batches of at most 7 can't carry all 31 offline operations at once, so a break can
  // leave one part delivered and the other not.
  for (let after = 0; after < 400; after += 13) {
    const { ann, ben, clock, relay, settle, close } = world({
      seed: after + 1,
      peer: { maxOpsPerBatch: 7 },
    })
    ann.cut()
    orders.forEach((order, i) => {
      const id = `new${i}`
      ann.submit([
        {
          op: 'create',
          id,
          type: 'track',
          parent: 'song',
          order,
          props: { kind: 'audio', name: id },
        },
      ])
    })
    ann.submit([set('t001', { name: 'Hers' })])
    ben.submit([set('t001', { name: 'His' })])
    clock.run('1 h')
    ann.join()
    clock.run(after)
    ann.dropConnection()
    clock.run(20)
    // The track this writes to may or may not have reached the relay by now. The write has to
    // survive in both cases.
    ann.submit([set('new0', { volume: 0.2 })])
    settle()
    // The 30 new tracks and t001 make 31. Fewer would mean lost work, more would mean that a
    // resend had created something twice.
    equal(relay.doc.children('song', 'track').length, 31, `broken after ${after} ms`)
    equal(relay.doc.get('new0')?.props['volume'], 0.2)
    equal(openRecords(relay).length, 1)
    // Ann still sees her own name for t001 because of the open conflict. Releasing the hold
    // changes her copy at once, which assertSame needs.
    const [record] = ann.holds()
    ann.unhold(record!)
    assertSame(ann, ben, relay)
    close()
  }
})

/** Ann is in the middle of a long merge. */
function merging({ conflict = false } = {}): Pair {
  // Sixty locators at 3 operations a batch take at least 20 batches, so the merge is still going
  // 200 ms after the return.
  const pair = world({ peer: { maxOpsPerBatch: 3 } })
  const { ann, ben, clock } = pair
  ann.cut()
  if (conflict) {
    ann.submit([set('t001', { name: 'Lead' })])
    ben.submit([set('t001', { name: 'Bass' })])
  }
  for (let i = 0; i < 60; i++) {
    const props = { time: i, name: `Part ${i}` }
    ann.submit([{ op: 'create', id: `part${i}`, type: 'locator', parent: 'song', props }])
  }
  clock.run('1 h')
  ann.join()
  clock.run('200 ms')
  // Callers rely on standing in the middle of a merge. If timing changes, the failure shows here
  // and not as a test that passes without testing anything.
  ok(ann.isMerging)
  return pair
}

test('edits of what others made during a merge outlive a connection that breaks in it', () => {
  const { ann, ben, clock, relay, settle, close } = merging()
  const props = { kind: 'midi', name: 'Ben’s' }
  ben.submit([{ op: 'create', id: 't002', type: 'track', parent: 'song', order: 'a5', props }])
  clock.run('100 ms')
  // Both halves matter: Ann has already received Ben's track, and her merge isn't finished. Her
  // rename therefore builds on something that wasn't in the document she left with.
  ok(ann.isMerging && ann.doc.has('t002'))
  ann.submit([set('t002', { name: 'Ann’s' })])
  ann.dropConnection()
  settle()
  equal(relay.doc.get('t002')?.props['name'], 'Ann’s')
  equal(relay.doc.children('song', 'locator').length, 60)
  deepEqual(ann.told, [])
  assertSame(ann, ben, relay)
  close()
})

test('a conflict decided during a merge stays decided when the merge starts again', () => {
  for (const breaks of [true, false]) {
    const { ann, ben, relay, settle, close } = merging({ conflict: true })
    const [id] = ann.holds()
    // Only the status is written and conflict.mine is left out, so Ben's 'Bass' stays and Ann's
    // 'Lead' must not return with the restarted merge.
    ann.unholdInto(id!, () => ann.submit([set(id!, { status: 'theirs' })], { decision: true }))
    // A broken connection and a write by Ben during the merge are the two disturbances tried. The
    // decision must hold through both.
    if (breaks) ann.dropConnection()
    else ben.submit([set('song', { tempo: 99 })])
    settle()
    equal(relay.doc.get(id!)?.props['status'], 'theirs')
    deepEqual(ann.holds(), [])
    equal(ann.doc.get('t001')?.props['name'], 'Bass')
    assertSame(ann, ben, relay)
    close()
  }
})

test('work that is brought in during a merge joins it', () => {
  const { ann, ben, relay, settle, close } = merging()
  let merged = 0
  ann.on('merged', () => merged++)
  // `base` is the common starting point and `mine` the same document with one more edit, so the
  // difference between them is the work to bring in. That edit is never submitted by itself.
  const base = ann.confirmedDoc.clone()
  const mine = base.clone()
  mine.apply(set('t001', { name: 'From Live' }))
  ann.mergeOffline(base, mine)
  // Ann sees the new name right away, before anything has settled. The single 'merged' event
  // further down shows that this work joined the running merge and started no second one.
  equal(ann.doc.get('t001')?.props['name'], 'From Live')
  settle()
  equal(merged, 1)
  equal(relay.doc.get('t001')?.props['name'], 'From Live')
  equal(relay.doc.children('song', 'locator').length, 60)
  assertSame(ann, ben, relay)
  close()
})

test('what others wrote since the welcome over own work from an earlier run is asked about', () => {
  const { ann, ben, clock, relay, settle, close } = world({ seed: 3 })
  const base = ann.confirmedDoc.clone()
  const mine = base.clone()
  mine.apply(set('t001', { name: 'From Live', volume: 0.1 }))
  ann.submit([set('t001', { name: 'Earlier', volume: 0.2 })])
  // Moves in steps of 1 ms so that the cut comes as soon as Ben has her write, with as little time
  // as possible for anything else to reach Ann.
  while (ben.doc.get('t001')!.props['name'] !== 'Earlier') clock.run(1)
  ann.cut()
  ann.join()
  settle()
  ben.submit([set('t001', { name: 'Lead', volume: 0.3 })])
  settle()
  ann.submit([set('t001', { volume: 0.4 })])
  settle()
  ann.mergeOffline(base, mine)
  settle()
  const { name, volume } = relay.doc.get('t001')!.props
  // Both keys changed after `base`, but by different people last. The name is Ben's 'Lead', so
  // 'From Live' becomes a question and 'Lead' stays for now. The volume 0.4 is Ann's own, so her
  // 0.1 replaces it unasked.
  deepEqual([name, volume], ['Lead', 0.1])
  deepEqual(
    openRecords(ann).map((id) => relay.doc.get(id)!.props['other']),
    ['ben'],
  )
  close()
})

test('a merge that throws loses no offline work: the next connection merges it again', () => {
  const { ann, ben, relay, settle, close } = merging()
  const base = ann.confirmedDoc.clone()
  const mine = base.clone()
  mine.apply(set('t001', { name: 'From Live' }))
  let isBroken = false
  // Compares normally until isBroken is set, then throws once and resets itself, so that the next
  // attempt can succeed.
  const same = (a: unknown, b: unknown): boolean => {
    if (!isBroken) return isDeepStrictEqual(a, b)
    isBroken = false
    throw new Error('broken')
  }
  ann.mergeOffline(base, mine, { same })
  ann.cut()
  ann.submit([set('c001', { name: 'Offline' })])
  // Set just before the return, so the merge on this connection is the one that throws. The later
  // check that it is false again proves that the throw took place.
  isBroken = true
  ann.join()
  settle()
  equal(isBroken, false)
  const names = ['t001', 'c001'].map((id) => relay.doc.get(id)?.props['name'])
  deepEqual(names, ['From Live', 'Offline'])
  equal(relay.doc.children('song', 'locator').length, 60)
  assertSame(ann, ben, relay)
  close()
})

// With this seed her own word of the track arrives after his.
test('own work that others deleted stays deleted, even when its ack was lost', () => {
  const { ann, ben, clock, relay, settle, close } = world({ seed: 3 })
  const props = { kind: 'midi' }
  ann.submit([{ op: 'create', id: 't002', type: 'track', parent: 'song', order: 'a5', props }])
  while (!ben.doc.has('t002')) clock.run(1)
  ann.cut()
  // Ben has the track, but Ann doesn't know that it was accepted and still holds the create as
  // unsent work. Sending it again after Ben's delete must not revive the track.
  ok(ann.pendingOps > 0)
  ben.submit([{ op: 'delete', id: 't002' }])
  clock.run('3 s')
  ann.join()
  settle()
  equal(relay.doc.has('t002'), false)
  assertSame(ann, ben, relay)
  close()
})

test('a new clip whose ack was lost stands where its maker has moved it since', () => {
  const { ann, ben, clock, relay, settle, close } = world({ seed: 3 })
  const props = { view: 'arrangement', kind: 'midi', start: 0, length: 0.25 }
  ann.submit([{ op: 'create', id: 'c002', type: 'clip', parent: 't001', props }])
  while (!ben.doc.has('c002')) clock.run(1)
  ann.cut()
  ok(ann.pendingOps > 0)
  // The relay already has the clip at 0 with length 0.25, and this edit lies on top of a create
  // without an ack. A repeated create must not put the old place back over 16 and 8.
  ann.submit([set('c002', { start: 16, length: 8 })])
  ann.join()
  settle()
  const { start, length } = relay.doc.get('c002')!.props
  deepEqual([start, length], [16, 8])
  assertSame(ann, ben, relay)
  close()
})

test('own work whose ack was lost is no collaborator’s when the whole session comes in place of a catch-up', () => {
  const { ann, ben, clock, relay, settle, close } = world({
    relay: { rooms: { maxCatchupOps: 20 } },
  })
  const conflicts: Conflict[] = []
  ann.on('merged', (merged) => conflicts.push(...merged.conflicts))
  const props = { kind: 'midi', name: 'Wrong take' }
  ann.submit([
    set('t001', { name: 'Lead' }),
    { op: 'create', id: 't002', type: 'track', parent: 'song', order: 'a5', props },
  ])
  while (!ben.doc.has('t002')) clock.run(1)
  ann.cut()
  ann.submit([set('t001', { name: 'Lead 2' }), { op: 'delete', id: 't002' }])
  // Gives 32 writes, since 1/32 adds up without rounding. That is more than the catch-up limit of
  // 20, so the whole session is sent and lastCatchup is null.
  for (let volume = 0; volume < 1; volume += 1 / 32) {
    ben.submit([set('master', { volume })])
    clock.run(100)
  }
  ann.join()
  settle()
  equal(ann.lastCatchup, null)
  // 'Lead' and t002 are in the session Ann receives, but she wrote them herself. Taken for someone
  // else's changes, they would raise conflicts with her 'Lead 2' and her delete.
  deepEqual([conflicts, relay.doc.has('t002')], [[], false])
  equal(relay.doc.get('t001')!.props['name'], 'Lead 2')
  assertSame(ann, ben, relay)
  close()
})

test('what a relay lost comes back from those who were there, and nothing that was done since goes', () => {
  const { ann, ben, clock, relay, settle, close } = world()
  const add = (id: string): DocOp => {
    const props = { kind: 'midi', name: id }
    return { op: 'create', id, type: 'track', parent: 'song', order: 'a5', props }
  }
  ann.submit([add('old1'), add('old2')])
  clock.run('1 s')
  // The relay will fall back to this point: old1 and old2 are in, while new1, the name 'Lead' and
  // the delete of old2 come later and are lost.
  const backup = relay.room.currentSeq
  ann.submit([add('new1'), set('old1', { name: 'Lead' })])
  ben.submit([{ op: 'delete', id: 'old2' }])
  clock.run('1 s')
  const sum = relay.doc.checksum()
  // Ben is away during the loss, so the checksum below can match only through what Ann brings
  // back.
  ben.cut()
  relay.kill()
  relay.loseBatchesAfter(backup)
  relay.start()
  settle()
  equal(relay.doc.checksum(), sum)

  ann.submit([add('new2'), set('old1', { name: 'Bass' })])
  // Ben returns knowing the state before the loss. His 'Lead' must not replace the newer 'Bass',
  // and old2 must stay deleted.
  ben.join()
  settle()
  deepEqual(
    ['old1', 'old2', 'new1', 'new2'].map((id) => relay.doc.get(id)?.props['name']),
    ['Bass', undefined, 'new1', 'new2'],
  )
  deepEqual(openRecords(ann), [])
  assertSame(ann, ben, relay)
  close()
})

test('who brings back what a relay lost comes in, however much somebody new does meanwhile', () => {
  const { ann, ben, clock, relay, add, settle, close } = world()
  const rename = (name: string): DocOp[] => [set('t001', { name })]
  const backup = relay.room.currentSeq
  ann.submit(rename('Lead'))
  clock.run('1 s')
  // With Ben cut and Ann closed, nobody but Ben is left to bring 'Lead' back. Cem joins a relay
  // that has never heard of it.
  ben.cut()
  ann.close()
  relay.kill()
  relay.loseBatchesAfter(backup)
  relay.start()
  const cem = add('cem')
  cem.connect()
  clock.run('1 s')
  ben.join()
  // Ben hears that the relay is behind him, and asks again.
  ben.once('status', () => ben.once('status', () => cem.submit(rename('Bass'))))
  settle()
  // Which of the two names wins is left open here. What counts is that Ben gets in and all copies
  // agree.
  assertSame(ben, cem, relay)
  close()
})

test('what a relay lost comes back also after others have worked past it', () => {
  const { ann, ben, clock, relay, add, settle, close } = world()
  const track = (id: string): DocOp => {
    const props = { kind: 'midi', name: id }
    return { op: 'create', id, type: 'track', parent: 'song', order: 'a5', props }
  }
  const backup = relay.room.currentSeq
  ann.submit([track('lost')])
  clock.run('1 s')
  ben.cut()
  ann.close()
  relay.kill()
  relay.loseBatchesAfter(backup)
  relay.start()
  const cem = add('cem')
  cem.connect()
  clock.run('1 s')
  // Cem's three edits go one by one, so the relay's count moves past the single batch it lost.
  // Ben's position then no longer looks ahead of the relay, and 'lost' must be noticed all the
  // same.
  for (const op of [track('new1'), track('new2'), set('t001', { name: 'Bass' })]) {
    cem.submit([op])
    clock.run('1 s')
  }
  ben.join()
  settle()
  deepEqual(
    ['lost', 'new1', 'new2', 't001'].map((id) => relay.doc.get(id)?.props['name']),
    ['lost', 'new1', 'new2', 'Bass'],
  )
  assertSame(ben, cem, relay)
  close()
})

for (const evenings of [
  ['alone', 'away', 'all'],
  ['away', 'alone', 'away', 'all'],
] as const) {
  test(`what was done on one of two computers stays when a friend was on the other: ${evenings.join()}`, () => {
    const { ann, ben, clock, relay, settle, close } = world()
    const work = (peer: Peer, name: string): void => {
      const props = { kind: 'midi', name }
      peer.submit([{ op: 'create', id: name, type: 'track', parent: 'song', order: 'a5', props }])
      clock.run('10 min')
    }
    const copied = relay.room.currentSeq
    let onOther = (): void => {}
    // Swaps two histories that share everything up to `copied`. loseBatchesAfter returns a
    // function that puts back what it removed, so one computer's batches are set aside while the
    // other's return. The removal has to come first, or both histories would end up in one relay.
    // On the first swap nothing is set aside yet.
    const changeComputer = (): void => {
      relay.kill()
      const here = relay.loseBatchesAfter(copied)
      onOther()
      onOther = here
      relay.start()
    }
    for (const [day, who] of evenings.entries()) {
      for (const peer of [ann, ben]) peer.cut()
      clock.run('20 h')
      if (who === 'away') changeComputer()
      if (who !== 'away') ann.join()
      if (who !== 'alone') ben.join()
      clock.run('1 min')
      if (who === 'alone') work(ann, `alone${day}`)
      if (who !== 'away') continue
      for (let n = 0; n < 4; n++) work(ben, `away${day}-${n}`)
      // The fifth track is made just after the connection broke, and then the relay changes back
      // to the other computer. Ben's own copy may be the only one that still has it there.
      ben.dropConnection()
      work(ben, `away${day}-4`)
      changeComputer()
    }
    settle()
    // For alone, away, all this gives alone0, away1-0 and away1-4: the first and the last track of
    // the evening away stand for all five.
    const made = evenings.flatMap((who, day) =>
      who === 'alone' ? `alone${day}` : who === 'away' ? [`away${day}-0`, `away${day}-4`] : [],
    )
    deepEqual(
      made.filter((id) => !relay.doc.has(id)),
      [],
    )
    assertSame(ann, ben, relay)
    close()
  })
}

test('a session without room for new objects takes the rest, and says what it could not take', () => {
  const pair = world({
    relay: {
      // Refuses a batch if it creates anything but a scene. Ann's two tracks are turned away,
      // while the tempo before them and the scene name after them must still get through.
      hasNoRoomFor: (ops) => ops.some((op) => op.op === 'create' && op.type !== 'scene'),
    },
    song: [{ op: 'create', id: 's001', type: 'scene', parent: 'song', order: 'a0', props: {} }],
  })
  const { ann, ben, relay, close } = pair
  apart(
    pair,
    [
      set('song', { tempo: 99 }),
      {
        op: 'create',
        id: 't101',
        type: 'track',
        parent: 'song',
        order: 'a0',
        props: { kind: 'midi' },
      },
      {
        op: 'create',
        id: 't102',
        type: 'track',
        parent: 'song',
        order: 'a1',
        props: { kind: 'midi' },
      },
      set('s001', { name: 'Verse' }),
    ],
    [],
  )
  assertSame(ann, ben, relay)
  equal(relay.doc.get('song')?.props['tempo'], 99)
  equal(relay.doc.get('s001')?.props['name'], 'Verse')
  // Each refused create is reported once, in the order it was made. The comparison above also
  // shows that both tracks are gone from Ann's own copy.
  deepEqual(
    ann.told.map(({ op, code }) => [op.id, code]),
    [
      ['t101', 'too_large'],
      ['t102', 'too_large'],
    ],
  )
  close()
})
