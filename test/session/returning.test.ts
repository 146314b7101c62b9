import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import type { Point } from '@vantoro/core'
import { failure, intercept } from '../../app/engine/storage/storage.testing.ts'
import { assertSameSets, automationOf, describeSet, differencesBetween } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { codes } from './contents.testing.ts'
import { change, conflictsOf, has, named, song, statuses, valueOf } from './returning.testing.ts'

async function work(ben: Musician): Promise<void> {
  const track = await ben.do.addTracks({ name: 'Night' })
  await ben.do.addClips({
    track,
    props: { view: 'arrangement', start: 8, length: 4, name: 'Idea' },
    notes: [{ pitch: 50 }],
  })
  await ben.do.load({ track, device: 'Glass', plugin: true })
  await ben.do.pickSound({ id: named(ben, 'Glass'), sound: 'bells' })
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72, start: 1 } }] })
  await ben.do.draw({
    id: named(ben, 'Lead'),
    target: `mixer:send:${ben.live.set.tree.order('returns')[0]}`,
    points: [[4, 0.5]],
  })
  await change(ben, 'Lead', { volume: 0.25 })
}

function assertMerged(ann: Musician, ben: Musician): void {
  assertSameSets(ann, ben)
  ok(has(ann, 'Idea'))
  ok(Buffer.from(ann.live.set.get(named(ann, 'Glass')).inside!.sound!).includes('bells'))
  equal(ann.session.client.doc.noteCount(named(ann, 'Riff')), 2)
  ok(
    ann.session.client.doc
      .all()
      .some(({ type, props }) => type === 'lane' && JSON.stringify(props.target).includes('send')),
  )
  deepEqual([valueOf(ann, 'Lead', 'volume'), valueOf(ben, 'Lead', 'mute')], [0.25, true])
  deepEqual([statuses(ben), ben.asked], [[], []])
}

const WAYS: Record<string, (ben: Musician) => Promise<void>> = {
  'in the same Live': work,
  'in a Live that was started again with the saved Set': async (ben) => {
    await ben.do.save({})
    await ben.computer.clock.finish(ben.restartLive())
    await work(ben)
  },
  'that was saved before Live was started again': async (ben) => {
    await work(ben)
    await ben.do.save({})
    await ben.computer.clock.finish(ben.restartLive())
  },
  'after a crash of Live, on a save from before the app was closed': async (ben) => {
    await ben.computer.clock.finish(ben.restartLive())
    await work(ben)
  },
}

for (const [way, offline] of Object.entries(WAYS)) {
  test(`work ${way} is merged, and only once`, async (t) => {
    const { ann, ben, away, settle } = await song(t)
    await change(ann, 'Lead', { color: 7 })
    await settle()
    await away(async () => {
      await offline(ben)
      await change(ann, 'Lead', { mute: true })
    })
    assertMerged(ann, ben)
    equal(valueOf(ben, 'Lead', 'color'), 7)
    const { seq } = ann.session.client
    await away()
    equal(ann.session.client.seq, seq)
  })
}

const ROWS: Record<string, (who: Musician, name: string) => Promise<unknown>> = {
  tracks: (who, name) => who.do.addTracks({ name, index: 1 }),
  scenes: async (who, name) =>
    who.do.rename({ id: await who.do.add({ type: 'scene', index: 1 }), name }),
}

for (const [row, add] of Object.entries(ROWS)) {
  test(`${row} that both add stand together, and nobody is asked when one is deleted later`, async (t) => {
    const { ann, ben, away, settle } = await song(t)
    await Promise.all([add(ann, 'Verse'), add(ben, 'Chorus')])
    await settle()
    await away(async () => {
      for (const at of ['3', '2', '1']) {
        await add(ann, `A${at}`)
        await add(ben, `B${at}`)
      }
    })
    const names = () =>
      ann.live.set.tree.order(row).map((id) => ann.live.set.get(id).props.name as string)
    match(names().join(' '), /A1 A2 A3 B1 B2 B3|B1 B2 B3 A1 A2 A3/)
    await ben.do.save({})
    await settle()
    for (const name of ['Verse', 'Chorus', 'A1', 'B2']) {
      await away(() => ben.do.erase({ id: named(ben, name) }))
      deepEqual([names().includes(name), statuses(ben)], [false, []])
    }
  })
}

test("whoever replaced a clip that a collaborator has worked on isn't asked: both clips are kept", async (t) => {
  const { ann, ben, track, away, settle } = await song(t)
  const props = { view: 'arrangement', start: 32, length: 8 }
  await ann.do.addClips({ track, props: { ...props, name: 'Verse' }, notes: [{ pitch: 60 }] })
  await settle()
  await away(async () => {
    await ann.do.notes({ clip: named(ann, 'Verse'), add: [{ props: { pitch: 72, start: 4 } }] })
    await ben.do.erase({ id: named(ben, 'Verse') })
    const lead = named(ben, 'Lead')
    await ben.do.addClips({
      track: lead,
      props: { ...props, name: 'Better' },
      notes: [{ pitch: 50 }],
    })
  })
  deepEqual(statuses(ben), [])
  const isInLane = (name: string): boolean => typeof valueOf(ann, name, 'take') === 'string'
  deepEqual(['Verse', 'Better'].map(isInLane), [true, false])
  assertSameSets(ann, ben)
})

test('whoever put a clip into a slot that a collaborator has filled at the same time is told where it is', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const fill = async (who: Musician, slot: number, name: string): Promise<void> => {
    const props = { view: 'session', scene: who.live.set.tree.order('scenes')[slot]!, name }
    await who.do.addClips({ track: named(who, 'Lead'), props })
  }
  const both = (slot: number) => Promise.all([fill(ann, slot, 'A'), fill(ben, slot, 'B')])
  await away(() => both(1))
  await both(4)
  await settle()
  const told = [ann, ben].flatMap(({ problems }) => problems.map(({ message }) => message))
  equal(told.length, 2)
  for (const message of told) match(message, /“Lead” › “[AB]” is in scene [36] now/)
})

test('the same saved file, opened a second time, brings its work no second time', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await away(() => WAYS['that was saved before Live was started again']!(ben))
  await ann.do.erase({ id: named(ann, 'Idea') })
  await settle()
  await away(() => clock.finish(ben.restartLive()))
  assertSameSets(ann, ben)
  ok(!has(ann, 'Idea'))
  equal(
    ann.live.set.tree.order('tracks').filter((id) => ann.live.set.get(id).props.name === 'Night')
      .length,
    1,
  )
})

test('a saved file whose merge a full disk kept from being noted brings its work no second time', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  let isFull = true
  await away(async () => {
    await ben.do.addTracks({ name: 'Night' })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
    await change(ben, 'Lead', { mute: true })
    intercept(
      t,
      ['rename'],
      (path) => isFull && basename(path).startsWith('saved.') && failure('ENOSPC'),
    )
  })
  isFull = false
  await settle()
  await ann.do.erase({ id: named(ann, 'Night') })
  await settle()
  await away(() => clock.finish(ben.restartLive()))
  deepEqual([has(ann, 'Night'), statuses(ben)], [false, []])
})

test('a sound from home is shared although the disk is full as its return begins', async (t) => {
  const { ann, ben, away, clock, track } = await song(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await away()
  let isFull = true
  intercept(t, ['copyFile'], (path) => isFull && /ben.+Exports/.test(path) && failure('ENOSPC'))
  clock.after(120_000, () => (isFull = false))
  await away(() => ben.do.pickSound({ id, sound: 'bells' }))
  assertSameSets(ann, ben)
  deepEqual([isFull, codes(ben)], [false, []])
})

test('what is changed just as a return merges is no conflict with the saved file when that is opened again', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const { network } = ben.computer
  network.cut()
  await change(ben, 'Lead', { color: 7 })
  await ben.do.save({})
  await clock.finish(ben.leave())
  network.restore()
  await change(ben, 'Lead', { mute: true })
  await change(ann, 'Lead', { pan: 0.5 })
  await settle()
  network.latency = [500, 500]
  const joined = ben.join()
  await clock.until(() => ben.session.client.isMerging)
  await change(ben, 'Lead', { pan: -0.5 })
  await clock.finish(joined)
  await settle()
  await away(() => clock.finish(ben.restartLive()))
  deepEqual([statuses(ben), valueOf(ann, 'Lead', 'pan')], [[], -0.5])
})

test('a clip that is added as somebody else inserts time before it, one of them away, stands where it was meant', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  const add = (who: Musician, start: number) => {
    const props = { view: 'arrangement', start, length: 8 }
    return who.do.addClips({ track: named(who, 'Parts'), props, notes: [{ pitch: 60 }] })
  }
  for (const start of [100, 108, 116]) await add(ann, start)
  await settle()
  for (const [inserts, adds, start] of [
    [ann, ben, 124],
    [ben, ann, 136],
  ] as const) {
    await away(async () => {
      await inserts.do.insertTime({ at: 104, length: 4 })
      await add(adds, start)
    })
    assertSameSets(ann, ben)
  }
  const starts = ann.live.set.tree.children(track, 'clip').map(({ props }) => Number(props.start))
  deepEqual(
    starts.sort((a, b) => a - b),
    [100, 112, 116, 124, 132, 140],
  )
})

test('a clip that is added as somebody else drags two others around it stays where it was put', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Voice' })
  await ann.do.addTracks({ name: 'Drums' })
  const add = (who: Musician, to: string, start: number, name: string) => {
    const props = { view: 'arrangement', start, length: 4, name }
    return who.do.addClips({ track: named(who, to), props, notes: [{ pitch: 60 }] })
  }
  for (const start of [100, 108]) await add(ann, 'Voice', start, 'Line')
  await add(ann, 'Drums', 112, 'Fill')
  await settle()
  await away(async () => {
    for (const { id, props } of ann.live.set.tree.children(track, 'clip').reverse())
      await ann.do.set({ id, props: { start: Number(props.start) + 100 } })
    await add(ben, 'Drums', 104, 'Groove')
  })
  assertSameSets(ann, ben)
  equal(valueOf(ann, 'Groove', 'start'), 104)
})

test('a clip that both sides cut at one beat, of whom one inserts time there, is cut once', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  const inserts = (who: Musician, at: number) => who.do.insertTime({ at, length: 4 })
  const splits = async (who: Musician, at: number) => {
    await who.do.split({ clip: named(who, 'Verse'), at })
    const clips = who.live.set.tree.children(named(who, 'Parts'), 'clip')
    const end = clips.find(({ props }) => props.start === at)!
    await who.do.set({ id: end.id, props: { muted: true } })
  }
  for (const [anns, bens, start] of [
    [splits, inserts, 108],
    [inserts, splits, 108],
    [splits, splits, 104],
  ] as const) {
    for (const [at, name] of [[100, 'Verse'] as const, [108, 'Chorus'] as const]) {
      const props = { view: 'arrangement', start: at, length: 8, name }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60, start: 1 / 3 }] })
    }
    await settle()
    await away(async () => {
      await anns(ann, 104)
      await bens(ben, 104)
    })
    assertSameSets(ann, ben)
    const clips = ann.live.set.tree.children(track, 'clip')
    const muted = Object.fromEntries(clips.map(({ props: one }) => [Number(one.start), one.muted]))
    deepEqual(muted, { 100: false, [start]: true, [start + 4]: false })
    equal(clips.length, 3)
    for (const { id } of clips) await ann.do.erase({ id })
  }
})

test('what one side cuts off a clip goes along where the other drags that, one of them away', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const tracks = [
    await ann.do.addTracks({ name: 'Keys' }),
    await ann.do.addTracks({ name: 'Bass' }),
  ]
  for (const [cuts, drags] of [
    [ann, ben],
    [ben, ann],
  ] as const)
    for (const [to, start, length] of [
      ['Keys', 102, 8],
      ['Keys', 200, 5],
      ['Bass', 100, 8],
      ['Bass', 200, 8],
    ] as const) {
      const props = { view: 'arrangement', start: 100, length: 8, name: 'Verse' }
      await ann.do.addClips({ track: tracks[0]!, props, notes: [{ pitch: 60, start: 5 }] })
      await settle()
      await away(async () => {
        await cuts.do.split({ clip: named(cuts, 'Verse'), at: 104 })
        const id = named(drags, 'Verse')
        await drags.do.move({ id, track: named(drags, to), start })
        await drags.do.crop({ clip: id, at: start, length })
      })
      assertSameSets(ann, ben)
      const clips = tracks.flatMap((track) => ann.live.set.tree.children(track, 'clip'))
      deepEqual(
        clips.map(({ parent, props: one }) => [named(ann, to) === parent, one.start, one.take]),
        [
          [true, start, undefined],
          [true, start + 4, undefined],
        ],
      )
      for (const { id } of clips) await ann.do.erase({ id })
    }
})

test('a clip that both sides cut at different beats, one of them away, is cut at both, with what both write there', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  const cut = async (who: Musician, at: number): Promise<string> => {
    await who.do.split({ clip: named(who, 'Verse'), at })
    const clips = who.live.set.tree.children(named(who, 'Parts'), 'clip')
    return clips.find(({ props }) => props.start === at)!.id
  }
  for (const [anns, bens] of [
    [103, 105],
    [105, 103],
  ] as const) {
    const props = { view: 'arrangement', start: 100, length: 8, name: 'Verse' }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60, start: 4 }] })
    await settle()
    await away(async () => {
      for (const [who, at] of [[ann, anns] as const, [ben, bens] as const]) {
        const clip = await cut(who, at)
        if (at === 103) await who.do.set({ id: clip, props: { muted: true } })
        await who.do.notes({ clip, add: [{ props: { pitch: at, start: 6 } }] })
      }
    })
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
    const clips = ann.live.set.tree.children(track, 'clip')
    const end = clips.find(({ props: one }) => one.start === 105)!
    const notes = ann.live.set.tree.children(end.id, 'note').map((note) => note.props.pitch)
    deepEqual(new Set(notes), new Set([60, 103, 105]))
    const parts = clips.map(({ props: one }) => [one.start, one.length, one.startMarker, one.muted])
    deepEqual(
      parts.sort(([a], [b]) => Number(a) - Number(b)),
      [
        [100, 3, 0, false],
        [103, 2, 3, true],
        [105, 3, 5, true],
      ],
    )
    for (const { id } of clips) await ann.do.erase({ id })
  }
})

test('the end of a clip that one side cuts off, and that lies in time that the other deletes, is gone', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  for (const [beat, isAnnCutting, parts] of [
    [104, false, [100, 104, 112]],
    [104, true, [100, 104, 112]],
    [106, false, [100, 104, 112]],
    [102, true, [100, 102, 104, 112]],
  ] as const) {
    for (const [start, name] of [
      [100, 'Verse'],
      [108, 'Chorus'],
      [116, 'Coda'],
    ] as const) {
      const props = { view: 'arrangement', start, length: 8, name }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
    }
    await settle()
    await away(async () => {
      const [cuts, deletes] = isAnnCutting ? [ann, ben] : [ben, ann]
      await cuts.do.split({ clip: named(cuts, 'Verse'), at: beat })
      await deletes.do.deleteTime({ at: 104, length: 4 })
    })
    assertSameSets(ann, ben)
    const clips = ann.live.set.tree.children(track, 'clip')
    deepEqual(new Set(clips.map(({ props }) => props.start)), new Set(parts))
    equal(clips.length, parts.length)
    deepEqual(statuses(ben), [])
    for (const { id } of clips) await ann.do.erase({ id })
  }
})

test('the end that one side cuts off a clip goes where the other trims it away, unless it got settings of its own', async (t) => {
  for (const isAnnCutting of [true, false])
    for (const mutes of [false, true]) {
      const { ann, ben, away, settle } = await song(t)
      const track = await ann.do.addTracks({ name: 'Parts' })
      const props = { view: 'arrangement', start: 0, length: 8, name: 'Verse' }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
      await settle()
      await away(async () => {
        const [cuts, trims] = isAnnCutting ? [ann, ben] : [ben, ann]
        const end = await cuts.do.split({ clip: named(cuts, 'Verse'), at: 4 })
        if (mutes) await cuts.do.set({ id: end, props: { muted: true } })
        await trims.do.set({ id: named(trims, 'Verse'), props: { length: 2 } })
      })
      const cuts = isAnnCutting ? ann : ben
      for (const who of [ann, ben]) {
        const clips = who.live.set.tree.children(named(who, 'Parts'), 'clip')
        // Each has their own version until that is decided.
        equal(clips.length, mutes && who === cuts ? 2 : 1)
      }
      deepEqual(statuses(ben), mutes ? ['open'] : [])
      deepEqual(codes(ben), [])
    }
})

test('a clip that is trimmed at home stays, though it lies over one that is yet to go into a take lane', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  const add = (start: number, name: string) => {
    const props = { view: 'arrangement', start, length: 8, name }
    return ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  }
  await add(100, 'Verse')
  await settle()
  void change(ben, 'Verse', { start: 116 })
  await clock.runAsync('30 ms')
  void add(116, 'Chorus')
  await clock.runAsync('500 ms')
  await clock.finish(ben.leave())
  await ben.do.crop({ clip: named(ben, 'Verse'), at: 116, length: 4 })
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)
  deepEqual([valueOf(ann, 'Verse', 'length'), valueOf(ann, 'Chorus', 'length')], [4, 8])
})

test('whoever changes a clip at home is told if somebody replaces it who has yet to see that', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  const props = { view: 'arrangement', length: 8, name: 'Verse' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  await settle()
  await clock.finish(ben.leave())
  await change(ben, 'Verse', { muted: true })
  ann.computer.network.latency = [500, 500]
  await clock.finish(ben.join())
  await clock.until(() => !ben.session.client.isMerging)
  await ann.do.consolidate({ track, at: 0, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  deepEqual(codes(ben), ['change_undone'])
})

test('copies that both sides make of one part of a clip, one of them away, both stay', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  const props = { view: 'arrangement', start: 100, length: 8, name: 'Verse' }
  await ann.do.split({ clip: await ann.do.addClips({ track, props, notes: [{}] }), at: 104 })
  await settle()
  const copyTo = async (who: Musician, start: number) => {
    const clips = who.live.set.tree.children(named(who, 'Parts'), 'clip')
    const end = clips.find((one) => one.props.start === 104)!
    await who.do.set({ id: await who.do.duplicate({ id: end.id }), props: { start } })
  }
  await away(async () => {
    await copyTo(ann, 200)
    await copyTo(ben, 300)
  })
  assertSameSets(ann, ben)
  const clips = ann.live.set.tree.children(track, 'clip')
  deepEqual(new Set(clips.map((one) => one.props.start)), new Set([100, 104, 200, 300]))
})

test("what was done after a save, offline and without another, takes nothing back of a collaborator's", async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const { network } = ben.computer
  await change(ben, 'Lead', { color: 7 })
  await ben.do.save({})
  await change(ann, 'Lead', { pan: 0.5 })
  await clock.runAsync('1 s')
  network.cut()
  await change(ben, 'Lead', { pan: -0.5 })
  await clock.runAsync('10 s')
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  network.restore()
  await clock.finish(ben.join())
  await settle()
  deepEqual([valueOf(ann, 'Lead', 'pan'), valueOf(ben, 'Lead', 'pan')], [0.5, 0.5])
})

test('a clip that one side edits and the other cuts in two, one of them away, has the edit in both parts', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  for (const [place, [cuts, edits]] of [[ann, ben] as const, [ben, ann] as const].entries()) {
    const name = `Verse ${place}`
    const start = 100 + 8 * place
    const props = { view: 'arrangement', start, length: 8, name }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
    await settle()
    await away(async () => {
      await cuts.do.split({ clip: named(cuts, name), at: start + 4 })
      const clip = named(edits, name)
      await edits.do.set({ id: clip, props: { muted: true } })
      await edits.do.draw({ id: clip, target: 'mixer:volume', points: [[6, 0.5]] })
      await edits.do.notes({ clip, add: [{ props: { pitch: 72, start: 6 } }] })
    })
    assertSameSets(ann, ben)
    const { tree } = ann.live.set
    const parts = tree
      .children(track, 'clip')
      .filter((clip) => Number(clip.props.start) >= start)
      .map(({ id, props: { muted } }) => [
        muted,
        tree.lane(id, 'mixer:volume')?.points.at(-1),
        tree.children(id, 'note').length,
      ])
    const edited = [true, [6, 0.5], 2]
    deepEqual(parts, [edited, edited])
  }
})

test('audio that is only in the saved file, as its Set was made like the session since, stays erased', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const track = await ben.do.addTracks({ kind: 'audio' })
  const path = ben.computer.writeFile('Samples/Voice.wav', 'a voice')
  const props = { view: 'arrangement', start: 0, length: 4, name: 'Voice' }
  const id = await ben.do.addClips({ track, props, path })
  await settle()
  await ben.do.save({})
  await ben.do.erase({ id })
  await settle()
  await clock.finish(ben.restartLive())
  await settle()
  await away(() => clock.finish(ben.restartLive()))
  deepEqual([has(ann, 'Voice'), has(ben, 'Voice'), statuses(ben)], [false, false, []])
})

test("automation of an older save, in place of which Live was given the session's, comes back for nobody", async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const draw = async (target: string, points: Point[] | null): Promise<void> => {
    await ann.do.draw({ id: named(ann, 'Lead'), target, points })
    await settle()
  }
  await draw('mixer:volume', [[0, 0.25]])
  await draw('mixer:pan', [[0, 0.5]])
  await ben.do.save({})
  await draw('mixer:volume', [[4, 0.75]])
  await draw('mixer:pan', null)
  const lanes = [...automationOf(ann.live).values()]
  await clock.finish(ben.restartLive())
  await settle()
  deepEqual([...automationOf(ann.live).values()], lanes)
  await away(() => clock.finish(ben.restartLive()))
  deepEqual([...automationOf(ann.live).values()], lanes)
  assertSameSets(ann, ben)
})

test('audio that two open conflicts are about reaches everyone when its person moves it', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('Samples/Voice.wav', 'a voice')
  const props = { view: 'arrangement', start: 0, length: 4, name: 'Voice' }
  await ann.do.addClips({ track, props, path })
  await settle()
  await away(async () => {
    await change(ben, 'Voice', { gain: 0.7 })
    await change(ann, 'Voice', { gain: 0.3 })
  })
  await ann.do.erase({ id: named(ann, 'Voice') })
  await settle()
  await away(() => change(ben, 'Voice', { pitchCoarse: 2 }))
  deepEqual(statuses(ben), ['open', 'open'])
  await change(ben, 'Voice', { start: 8 })
  await settle()
  ok(has(ann, 'Voice'))
  assertSameSets(ann, ben)
})

test("what Live's Undo brought back while the app was closed is what it was", async (t) => {
  const { ann, ben, away } = await song(t)
  const { doc } = ann.session.client
  const ids = () => doc.all().map(({ id }) => id)
  const before = ids().sort()
  const erased = [named(ben, 'Riff'), named(ben, 'Lead'), ben.live.set.tree.order('scenes')[0]!]
  for (const [color, id] of erased.entries()) {
    await away(async () => {
      await change(ann, 'Riff', { color })
      await ben.do.erase({ id })
      await ben.do.undo()
    })
    deepEqual([statuses(ben), valueOf(ben, 'Riff', 'color')], [[], color])
    deepEqual(ids().sort(), before)
    assertSameSets(ann, ben)
  }
})

test("names that Live derives are nobody's work: tracks added and deleted on both sides clash nowhere", async (t) => {
  const { ann, ben, away } = await song(t)
  const trackAt = ({ live }: Musician, place: number): string =>
    live.set.tree.order('tracks')[place]!
  await away(async () => {
    await ben.do.erase({ id: trackAt(ben, 1) })
    await ann.do.erase({ id: trackAt(ann, 2) })
    await ann.do.rename({ id: trackAt(ann, 0), name: 'Drums' })
    await ben.do.rename({ id: trackAt(ben, 2), name: 'Voice' })
    for (const one of [ann, ben, ben, ben, ann, ann, ann]) await one.do.addTracks({ index: 0 })
  })
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
  ok(has(ben, 'Drums') && has(ann, 'Voice'))
})

test('what one side deletes as the other drags something past it goes without a question', async (t) => {
  for (const isDraggedAtHome of [false, true]) {
    const { ann, ben, track, away, settle, close } = await song(t)
    for (const name of ['Bass', 'Kick', 'Snare', 'Hat', 'Vox']) await ann.do.addTracks({ name })
    const drums = ['Kick', 'Snare', 'Hat'].map((name) => named(ann, name))
    await ann.do.rename({ id: await ann.do.group({ tracks: drums }), name: 'Drums' })
    for (const device of ['Delay', 'Saturator']) await ann.do.load({ track, device })
    for (const name of ['Verse', 'Chorus'])
      await ann.do.rename({ id: await ann.do.add({ type: 'scene' }), name })
    await settle()

    const [dragging, deleting] = isDraggedAtHome ? [ben, ann] : [ann, ben]
    const passed = ['Vox', 'Bass', 'Saturator', 'Chorus']
    await away(async () => {
      await dragging.do.move({ id: named(dragging, 'Drums') })
      await dragging.do.move({ id: named(dragging, 'Drums'), before: named(dragging, 'Bass') })
      await dragging.do.move({ id: named(dragging, 'Delay'), index: 2 })
      await dragging.do.move({ id: named(dragging, 'Verse') })
      for (const name of passed) await deleting.do.erase({ id: named(deleting, name) })
    })
    assertSameSets(ann, ben)
    deepEqual([statuses(ben), passed.filter((name) => has(ann, name))], [[], []])
    await close()
  }
})

test('a track that somebody changed and dragged at home stays there as they are asked about its delete', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  for (const name of ['Bass', 'Vox']) await ann.do.addTracks({ name })
  await settle()
  const tracks = () => ben.live.set.tree.order('tracks')
  let atHome: readonly string[] = []
  await away(async () => {
    await ann.do.erase({ id: named(ann, 'Bass') })
    await change(ben, 'Bass', { volume: 0.3 })
    await ben.do.move({ id: named(ben, 'Bass'), before: named(ben, 'Lead') })
    atHome = [...tracks()]
  })
  deepEqual([tracks(), statuses(ben)], [atHome, ['open']])
})

test('a deleted track goes with its sounds and lanes, which the mirror never had', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  await ben.do.load({ track: named(ben, 'Lead'), device: 'Glass', plugin: true })
  await work(ann)
  await settle()
  await away(() => ben.do.erase({ id: named(ben, 'Lead') }))
  deepEqual([statuses(ben), has(ann, 'Lead')], [[], false])
})

test('what is deleted just as somebody leaves, and then brought back, is not deleted by their return', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await ann.do.erase({ id: named(ann, 'Lead') })
  // Ben's Live hasn't told his app yet that it is gone.
  await clock.runAsync('70 ms')
  await away(async () => {
    await clock.runAsync('300 ms')
    await ann.do.undo()
  })
  deepEqual(
    [ann, ben].map((one) => has(one, 'Lead')),
    [true, true],
  )
})

test('what is added at home is not taken for what others had deleted as somebody left', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const [track, scene] = [await ann.do.addTracks({ name: '' }), await ann.do.add({ type: 'scene' })]
  await settle()
  await ann.do.erase({ id: track })
  await ann.do.erase({ id: scene })
  await clock.runAsync('70 ms')
  await away(async () => {
    await ben.do.addTracks({ name: 'Bass' })
    await ben.do.rename({ id: await ben.do.add({ type: 'scene' }), name: 'Chorus' })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  deepEqual([has(ann, 'Bass'), has(ann, 'Chorus'), statuses(ben)], [true, true, []])
  assertSameSets(ann, ben)
})

test('a saved file that is only saved once more takes back nothing of what was done beyond it', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await away(async () => {
    await ben.do.addTracks({ name: 'Night' })
    await ben.do.save({})
    await ben.do.rename({ id: named(ben, 'Night'), name: 'Day' })
  })
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.save({})
  })
  deepEqual([has(ann, 'Day'), has(ann, 'Night'), statuses(ben), ben.asked], [true, false, [], []])
  assertSameSets(ann, ben)
})

test('work at home in a copy that Live saved many saves ago is merged, and takes nothing back', async (t) => {
  const { ann, ben, settle, away, clock } = await song(t)
  const setFile = join(ben.computer.homeDir, 'Song before the chorus.als')
  for (const color of [1, 2, 3, 4, 5, 6]) {
    await change(ben, 'Riff', { color })
    await settle(5)
    if (color === 1) ben.live.write(setFile)
    else await ben.do.save({})
  }
  await away(async () => {
    await clock.finish(ben.restartLive({ setFile }))
    await ben.do.addTracks({ name: 'Sketch' })
    await ben.do.save({})
  })
  deepEqual([has(ann, 'Sketch'), valueOf(ann, 'Riff', 'color'), ben.asked], [true, 6, []])
  assertSameSets(ann, ben)
})

test('a Set from some saves ago, of which no resume point is left, takes nothing back', async (t) => {
  const { ann, ben, settle, away } = await song(t)
  const path = ben.live.set.record.path!
  const old = readFileSync(path)
  const { dir } = ben.session.store!
  for (const color of [1, 2, 3, 4]) {
    await change(ben, 'Riff', { color })
    await settle(5)
    await ben.do.save({})
    await settle(5)
    const left = color === 1 ? readdirSync(dir).filter((name) => name.startsWith('left-')) : []
    for (const name of left) rmSync(join(dir, name))
  }
  await away(async () => {
    writeFileSync(path, old)
    await ben.restartLive()
  })
  deepEqual(
    [ann, ben].map((one) => valueOf(one, 'Riff', 'color')),
    [4, 4],
  )
})

test('an older save, opened after a crash, takes nothing away that came after it', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await ben.do.save({})
  await ann.do.addTracks({ name: 'Later' })
  await clock.runAsync('1 s')
  await away(async () => {
    await clock.finish(ben.restartLive())
    await change(ben, 'Lead', { volume: 0.25 })
  })
  deepEqual([has(ann, 'Later'), valueOf(ann, 'Lead', 'volume'), ben.asked], [true, 0.25, []])
  assertSameSets(ann, ben)
})

test('work at home is merged also if Live was started again in a quiet session before the app was killed', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await clock.runAsync('60 s')
  await clock.finish(ben.restartLive())
  await settle()
  await clock.finish(ben.kill())
  await change(ben, 'Lead', { volume: 0.25 })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual([valueOf(ann, 'Lead', 'volume'), ben.asked], [0.25, []])
})

test('a track that is added at home to the Set as last saved is none that others have added since', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await ben.do.save({})
  await clock.runAsync('3 s')
  await ann.do.addTracks({ name: 'Later' })
  await settle()
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.addTracks({ name: 'Sketch' })
  })
  deepEqual([has(ann, 'Later'), has(ann, 'Sketch'), statuses(ben), ben.asked], [true, true, [], []])
  assertSameSets(ann, ben)
})

test('what is added at home to the last save or an older one is merged each time, without a question', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const path = ben.live.set.record.path!
  const saves = [readFileSync(path)]
  const expected: string[] = []
  await away(() => clock.finish(ben.restartLive()))
  for (const back of [0, 0, 0, 1, 3]) {
    const [hers, ...his] = ['Hers', 'Bass', 'Keys', 'Pad'].map((name) => `${name} ${saves.length}`)
    await ann.do.addTracks({ name: hers! })
    await settle()
    await away(async () => {
      const setFile = back > 0 ? join(dirname(path), `Backup ${back}.als`) : path
      writeFileSync(setFile, saves.at(-1 - back)!)
      await clock.finish(ben.restartLive({ setFile }))
      for (const name of his) await ben.do.addTracks({ name })
      await ben.do.save({ path: setFile })
      saves.push(readFileSync(setFile))
    })
    expected.push(hers!, ...his)
    const names = ann.live.set.tree.order('tracks').map((id) => ann.live.set.get(id).props.name)
    deepEqual(new Set(names.slice(-expected.length)), new Set(expected))
    deepEqual([statuses(ben), ben.asked], [[], []])
    assertSameSets(ann, ben)
  }
})

test('an older file that was saved just after a change brings that no second time', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  const path = ben.live.set.record.path!
  await clock.runAsync('10 s')
  await change(ben, 'Lead', { volume: 0.25 })
  await ben.do.save({})
  const work = (setFile: string, name: string) =>
    away(async () => {
      await clock.finish(ben.restartLive({ setFile: path }))
      await ben.do.addTracks({ name })
      await ben.do.save({ path: setFile })
    })
  await work(join(dirname(path), 'Idea.als'), 'Idea')
  await change(ann, 'Lead', { volume: 0.75 })
  await ben.do.save({})
  await work(path, 'Sketch')
  deepEqual(
    [has(ann, 'Idea'), has(ann, 'Sketch'), valueOf(ann, 'Lead', 'volume')],
    [true, true, 0.75],
  )
  deepEqual([statuses(ben), ben.asked], [[], []])
  assertSameSets(ann, ben)
})

for (const [answer, { hers, his }] of [
  [false, { hers: ['Kept'], his: ['New'] }],
  [true, { hers: ['Kept'], his: ['Kept'] }],
  ['merge', { hers: ['Kept', 'New'], his: ['Kept', 'New'] }],
] as const) {
  test(`who may have taken back work at home, or put back an older file, is asked; answer: ${answer}`, async (t) => {
    const { ann, ben, away, clock } = await song(t)
    const atHome = (work: () => unknown) =>
      away(async () => {
        await clock.finish(ben.restartLive())
        await work()
        await ben.do.save({})
      })
    await atHome(() => ben.do.addTracks({ name: 'Idea' }))
    await atHome(async () => {
      await ben.do.addTracks({ name: 'Kept' })
      await ben.do.rename({ id: named(ben, 'Riff'), name: 'Chorus' })
    })
    deepEqual(ben.asked, [])
    ben.agreesToReplace = answer
    const back = atHome(async () => {
      await ben.do.erase({ id: named(ben, 'Kept') })
      await ben.do.rename({ id: named(ben, 'Chorus'), name: 'Riff' })
      await ben.do.addTracks({ name: 'New' })
      await change(ann, 'Kept', { volume: 0.25 })
    })
    await (answer ? back : rejects(back, { name: 'ReplaceDeclined' }))
    const tracksOf = (musician: Musician) => ['Kept', 'New'].filter((name) => has(musician, name))
    deepEqual([ben.asked.length, tracksOf(ann), tracksOf(ben)], [1, hers, his])
    deepEqual([has(ann, 'Chorus'), valueOf(ann, 'Kept', 'volume')], [true, 0.25])
    if (!answer) return
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
  })
}

test('work at home on the last save is merged however often its person had returned since', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await ben.do.save({})
  for (let returns = 0; returns < 6; returns++) {
    await change(ann, 'Lead', { color: returns })
    await away()
    await settle()
  }
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.addTracks({ name: 'Sketch' })
    await ben.do.save({})
  })
  deepEqual([has(ann, 'Sketch'), valueOf(ann, 'Lead', 'color'), ben.asked], [true, 5, []])
})

test('work at home on a save undoes nothing that was done after that save and merged', async (t) => {
  const { ann, ben, away, clock, settle, track } = await song(t)
  await ann.do.addTracks({ name: 'Old' })
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle(30)
  await away(async () => {
    await ben.do.addTracks({ name: 'Saved' })
    await ben.do.save({})
    await ben.do.addTracks({ name: 'Unsaved' })
    await ben.do.erase({ id: named(ben, 'Old') })
    await ben.do.erase({ id: named(ben, 'Riff') })
    await change(ben, 'Lead', { volume: 0.25 })
    await ben.do.draw({ id: named(ben, 'Lead'), target: 'mixer:pan', points: [[4, 0.5]] })
    await ben.do.pickSound({ id: named(ben, 'Glass'), sound: 'bells' })
  })
  const asMerged = describeSet(ann.live)
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.addTracks({ name: 'New' })
    await ben.do.save({})
  })
  deepEqual([has(ann, 'New'), statuses(ben), ben.asked], [true, [], []])
  assertSameSets(ann, ben)
  await ann.do.erase({ id: named(ann, 'New') })
  deepEqual(differencesBetween(asMerged, describeSet(ann.live)), [])
})

test('work at home on a clip that is in that save, and was deleted since, is a conflict', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await ben.do.save({})
  await away(async () => {
    await ben.do.addTracks({ name: 'Saved' })
    await ben.do.save({})
    await ben.do.erase({ id: named(ben, 'Riff') })
  })
  equal(has(ann, 'Riff'), false)
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.rename({ id: named(ben, 'Riff'), name: 'Chorus' })
    await ben.do.save({})
  })
  deepEqual([statuses(ben), ben.asked], [['open'], []])
})

test('a save from between two changes of one thing takes back neither, and doubles nothing', async (t) => {
  const { ann, ben, away, clock, settle, track } = await song(t)
  const props = { view: 'arrangement', start: 4, length: 4, name: 'Part' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle(30)
  await ben.do.save({})
  await settle()
  const values = async (n: number) => {
    await change(ben, 'Lead', { volume: n / 8 })
    await ben.do.draw({ id: named(ben, 'Lead'), target: 'mixer:pan', points: [[4, n / 8]] })
    await ben.do.pickSound({ id: named(ben, 'Glass'), sound: `sound ${n}` })
  }
  const clip = async (n: number) => {
    const part = named(ben, 'Part')
    await ben.do.set({ id: part, props: { start: 8 * n } })
    await ben.do.set({ id: ben.live.set.tree.children(part, 'note')[0]!.id, props: { start: n } })
  }
  for (const [work, conflicts, asked] of [
    [values, 3, 0],
    [clip, 0, 1],
  ] as const) {
    await away(async () => {
      await clock.finish(ben.restartLive())
      await work(1)
      await ben.do.save({})
      await work(2)
    })
    const asMerged = describeSet(ann.live)
    await away(async () => {
      await clock.finish(ben.restartLive())
      await change(ben, 'Lead', { mute: true })
      await ben.do.save({})
    })
    const open = statuses(ben).filter((status) => status === 'open')
    deepEqual([open.length, ben.asked.length], [conflicts, asked])
    conflictsOf(ben).keep('theirs', 'all')
    await settle(30)
    await change(ann, 'Lead', { mute: false })
    await settle()
    deepEqual(differencesBetween(asMerged, describeSet(ann.live)), [])
    assertSameSets(ann, ben)
    await ben.do.save({})
    await settle()
  }
})

test('a Set from before a merge, opened after a crash and saved again, deletes nothing that was merged', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await ben.do.save({})
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.addTracks({ name: 'Sketch' })
  })
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  ok(has(ann, 'Sketch'))
  assertSameSets(ann, ben)
})

test("offline work that was never saved isn't merged, and can be had", async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  ben.computer.network.cut()
  await ben.do.addTracks({ name: 'Sketch' })
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72, start: 1 } }] })
  await change(ben, 'Lead', { volume: 0.25 })
  await change(ann, 'Lead', { volume: 0.5 })
  await clock.runAsync('1 h')
  await clock.finish(ben.kill())
  ben.computer.network.restore()
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Sketch'), valueOf(ben, 'Lead', 'volume')], [false, 0.5])
  deepEqual([codes(ben), statuses(ben)], [['unsaved'], ['theirs']])
  conflictsOf(ben).restore(1)
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    [
      has(ann, 'Sketch'),
      valueOf(ann, 'Lead', 'volume'),
      ann.session.client.doc.noteCount(named(ann, 'Riff')),
    ],
    [true, 0.25, 2],
  )
})

test('offline work that was saved, and changed since, is never told as unsaved', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  ben.computer.network.cut()
  const track = await ben.do.addTracks({ name: 'Sketch', kind: 'audio' })
  const path = ben.computer.writeFile('take.wav', 'a take')
  const props = { view: 'arrangement', start: 4, length: 4, name: 'Take' }
  await ben.do.addClips({ track, path, props })
  const points: [number, number][] = [
    [0, 0.2],
    [8, 0.7],
  ]
  await ben.do.draw({ id: track, target: 'mixer:volume', points })
  await clock.runAsync('1 min')
  await ben.do.save({})
  await clock.runAsync('1 min')
  await clock.finish(ben.leave())
  ben.computer.network.restore()
  await clock.finish(ben.restartLive())
  await change(ben, 'Take', { start: 64 })
  await clock.finish(ben.join())
  await settle()
  deepEqual([codes(ben), statuses(ben), valueOf(ann, 'Take', 'start')], [[], [], 64])
  assertSameSets(ann, ben)
})

test('audio from home that others delete once it was merged stays deleted, though its Set is saved again', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await away(async () => {
    const track = await ben.do.addTracks({ name: 'Guitar', kind: 'audio' })
    const path = ben.computer.writeFile('take.wav', 'a take')
    await ben.do.addClips({ track, path, props: { view: 'arrangement', start: 4, length: 4 } })
    await ben.do.save({})
  })
  await ann.do.erase({ id: named(ann, 'Guitar') })
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  ok(has(ben, 'Guitar'))
  await ben.do.save({})
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Guitar'), statuses(ben)], [false, []])
  assertSameSets(ann, ben)
})

test('audio that is deleted at home stays deleted, though its person works on in the save from before', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const track = await ben.do.addTracks({ name: 'Guitar', kind: 'audio' })
  const path = ben.computer.writeFile('take.wav', 'a take')
  await ben.do.addClips({ track, path, props: { view: 'arrangement', start: 4, length: 4 } })
  await settle(40)
  await away(async () => {
    await ben.do.save({})
    await ben.do.erase({ id: named(ben, 'Guitar') })
  })
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  ok(has(ben, 'Guitar'))
  await ben.do.addTracks({ name: 'Piano' })
  await ben.do.save({})
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Guitar'), has(ann, 'Piano'), statuses(ben)], [false, true, []])
  assertSameSets(ann, ben)
})

test('audio from home that is deleted there again goes for everyone, though its Set was saved only then', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await away(async () => {
    await ben.do.addTracks({ name: 'Piano' })
    const track = await ben.do.addTracks({ name: 'Guitar', kind: 'audio' })
    const path = ben.computer.writeFile('take.wav', 'a take')
    await ben.do.addClips({ track, path, props: { view: 'arrangement', start: 4, length: 4 } })
    await ben.do.save({})
  })
  ok(has(ann, 'Guitar'))
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.erase({ id: named(ben, 'Guitar') })
    await ben.do.save({})
  })
  deepEqual([has(ann, 'Guitar'), has(ann, 'Piano'), statuses(ben)], [false, true, []])
})

test('open conflicts outlast a Live that ends without a save, and each return from the older Set', async (t) => {
  const { ann, ben, away, clock, settle, track } = await song(t)
  const sample = (who: Musician, text: string) => who.computer.writeFile(`${text}.wav`, text)
  const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path: sample(ann, 'a kick') }]
  await ann.do.load({ track, device: 'Drum Rack', chains: [{ name: 'A', devices }] })
  const bass = await ann.do.addTracks({ name: 'Bass' })
  await ann.do.load({ track: bass, device: 'Glass', plugin: true })
  await ann.do.load({ track: bass, device: 'Looper' })
  await settle(40)
  await ben.do.save({})
  await away(async () => {
    for (const [one, side] of [
      [ann, 1],
      [ben, 2],
    ] as const) {
      const [id, glass, looper] = ['Bass', 'Glass', 'Looper'].map((name) => named(one, name))
      await one.do.set({ id: id!, props: { pan: side / 4 } })
      await one.do.draw({ id: id!, target: 'mixer:volume', points: [[4, side / 4]] })
      await one.do.pickSound({ id: glass!, sound: `sound ${side}` })
      await one.do.recordLoop({ id: looper!, audio: `this is loop ${side}..` })
    }
    await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72, start: 1 } }] })
    const path = sample(ben, 'a snare')
    await ben.do.dropSample({ id: named(ben, 'Drum Rack'), inner: '0.0', path })
    await ann.do.erase({ id: named(ann, 'Lead') })
  })
  const { seq } = ann.session.client
  for (const _ of ['once', 'a second time']) {
    await clock.finish(ben.leave())
    await clock.finish(ben.restartLive())
    await clock.finish(ben.join())
    await settle(40)
  }
  equal(ann.session.client.seq, seq)
  deepEqual(statuses(ben), ['open', 'open', 'open', 'open', 'open'])
  conflictsOf(ben).keep('mine', 'all')
  await settle(40)
  assertSameSets(ann, ben)
  deepEqual([valueOf(ann, 'Bass', 'pan'), has(ann, 'Riff')], [0.5, true])
  const inside = (name: string) => ann.live.set.get(named(ann, name)).inside!
  ok(Buffer.from(inside('Glass').sound!).includes('sound 2'))
  ok(Buffer.from(inside('Looper').loop!).includes('loop 2'))
  equal(readFileSync(inside('Drum Rack').chains![0]!.devices[0]!.path!, 'latin1'), 'a snare')
})

test('what an editor did offline stays in a copy when they come back by the view-only link', async (t) => {
  const { ann, ben, room, clock, settle } = await song(t)
  const asViewer = { link: { server: room.server, room: room.room, key: room.viewerKey } }
  const comeBack = async () => {
    await clock.finish(ben.join(asViewer))
    await settle()
    assertSameSets(ann, ben)
    return ben.keptCopies.splice(0).map((xml) => xml.includes('"Sketch"'))
  }
  await clock.finish(ben.leave())
  await ben.do.addTracks({ name: 'Sketch' })
  deepEqual([await comeBack(), has(ann, 'Sketch'), ben.asked], [[true], false, []])
  // Whoever only watches isn't told each time.
  await clock.finish(ben.leave())
  deepEqual(await comeBack(), [])
  await ben.do.save({})
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  deepEqual(await comeBack(), [])
  await clock.finish(ben.leave())
  await ben.do.addTracks({ name: 'Sketch' })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  deepEqual(await comeBack(), [true])
})

for (const pause of [0, 30, 300]) {
  test(`what was done ${pause} ms before a save isn't done again by who returns from that file`, async (t) => {
    const { ann, ben, clock, settle, track } = await song(t)
    const [, verse] = ben.live.set.tree.order('scenes') as [string, string]
    await ben.do.addTracks({ name: 'Sketch' })
    await ben.do.move({ id: named(ben, 'Riff'), scene: verse })
    await change(ben, 'Lead', { mute: true })
    await clock.runAsync(pause)
    await ben.do.save({})
    await change(ben, 'Lead', { pan: 0.5 })
    await settle()
    await ann.do.erase({ id: named(ann, 'Sketch') })
    await ann.do.set({ id: track, props: { mute: false } })
    await settle()
    const { seq } = ann.session.client
    await clock.finish(ben.leave())
    await clock.finish(ben.restartLive())
    await clock.finish(ben.join())
    await settle()
    deepEqual([ann.session.client.seq, ben.asked, ben.keptCopies], [seq, [], []])
    assertSameSets(ann, ben)
  })
}

test('edits that never reached the relay outlast the app', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  ben.computer.network.cut()
  await work(ben)
  await change(ann, 'Lead', { mute: true })
  await clock.runAsync('20 s')
  await clock.finish(ben.kill())
  ben.computer.network.restore()
  await clock.finish(ben.join())
  await settle(30)
  assertMerged(ann, ben)
})

for (const how of ['kill', 'leave', 'cut'] as const) {
  test(`edits that are held back for a while outlast a ${how}`, async (t) => {
    const { ann, ben, clock, settle, track } = await song(t)
    const glass = await ann.do.load({ track, device: 'Glass', plugin: true })
    const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
    const warps = (beat: number) => [
      [0, 0],
      [4, beat],
    ]
    const props = { view: 'arrangement', start: 16, length: 4, warps: warps(2), name: 'Loop' }
    const audio = ann.live.set.tree.order('tracks')[2]!
    const clip = await ann.do.addClips({ track: audio, props, path })
    await settle()
    await ann.do.turnKnob({ id: glass, knob: 5, value: 0.25, configure: true })
    await settle(70)
    const values = Array.from({ length: 250 }, (_, step) => (step + 1) / 512)
    await clock.finish(ben.do.drag({ id: named(ben, 'Glass'), key: 'p:1', values }))
    await ben.do.set({ id: named(ben, 'Loop'), props: { warps: warps(3) } })
    await clock.runAsync(700)
    if (how === 'cut') await ben.do.cut()
    else {
      await clock.finish(ben[how]())
      await clock.finish(ben.join())
    }
    await settle(20)
    const { tree } = ann.live.set
    deepEqual([tree.get(clip)!.props.warps, tree.get(glass)!.props['p:1']], [warps(3), 250 / 512])
    assertSameSets(ann, ben)
  })
}

test("a track that is deleted while away is no conflict with what a collaborator's app completed of it", async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await ben.do.addTracks({ name: 'Oops' })
  while (!has(ann, 'Oops')) await clock.runAsync(5)
  ben.computer.network.cut()
  await clock.runAsync('1 min')
  await ben.do.erase({ id: named(ben, 'Oops') })
  ben.computer.network.restore()
  await settle()
  deepEqual([statuses(ben), has(ann, 'Oops')], [[], false])
})

test('a device whose create still waited when the app closed is not taken for deleted', async (t) => {
  const { ann, ben, away } = await song(t)
  await ben.do.load({
    track: named(ben, 'Lead'),
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices: [] }],
  })
  await away()
  ok(has(ann, 'Audio Effect Rack'))
  assertSameSets(ann, ben)
})

test('work on a Set that a dialog of Live kept open while the app was closed is merged, and nobody is asked', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  for (let color = 1; color < 9; color++) {
    if (color === 3) await ben.do.dialog({})
    await change(ann, 'Lead', { color })
    await clock.runAsync('1 s')
  }
  await clock.finish(ben.leave())
  await clock.runAsync('1 s')
  await ben.do.answer({ answer: 'save' })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await work(ben)
  await change(ann, 'Lead', { mute: true })
  await clock.finish(ben.join())
  await settle()
  assertMerged(ann, ben)
})

test('without the automation helper the person is asked to save, and that file brings nothing twice', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  await work(ben)
  await ben.do.add({ type: 'scene' })
  await change(ann, 'Lead', { mute: true })
  const confirmSave = async (): Promise<boolean> => {
    clock.after(5000, () => void ben.live.do.save({}))
    return true
  }
  const way = { automation: { live: false }, confirmSave }
  await clock.finish(ben.join(way))
  await settle()
  assertMerged(ann, ben)
  // Closed without another save.
  const scenes = ann.live.set.tree.order('scenes')
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join(way))
  await settle()
  assertMerged(ann, ben)
  deepEqual(ann.live.set.tree.order('scenes'), scenes)
})

test("a return that can't read Live's lanes at all ends, and the next one merges them", async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const draw = (who: Musician, ...points: Point[]) =>
    who.do.draw({ id: named(who, 'Lead'), target: 'mixer:pan', points })
  await draw(ann, [4, 0.5])
  await settle()
  await away(async () => {
    await draw(ben, [4, 0.5], [8, 0.25])
    const session = ben.newSession()
    session.sync.resumer.lanes!.read = async () => Promise.reject(new Error('unexpected'))
    await clock.finish(rejects(session.start(), /unexpected/))
    await clock.finish(ben.leave())
  })
  assertSameSets(ann, ben)
  deepEqual(ann.live.set.tree.lane(named(ann, 'Lead'), 'mixer:pan')?.points.at(-1), [8, 0.25])
})

test('the app is killed just as a return has taken the resume point out of the Set', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  await work(ben)
  await change(ann, 'Lead', { mute: true })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  const { bridge } = ben.newSession()
  const cleared = new Promise<void>((resolve) => {
    const note = bridge.notePoint.bind(bridge)
    bridge.notePoint = async (id) => {
      const done = await note(id)
      if (id === null) resolve()
      return done
    }
  })
  const joined = ben.session.start().catch(() => {})
  await clock.finish(cleared)
  await clock.finish(Promise.all([ben.kill(), joined]))
  await clock.finish(ben.join())
  await settle()
  assertMerged(ann, ben)
})

test('the app is killed at any moment of a return, and the next one loses nothing and doubles nothing', async (t) => {
  for (const restarts of [false, true]) {
    const { ann, ben, clock, settle, close } = await song(t)
    await clock.finish(ben.leave())
    await work(ben)
    await change(ann, 'Lead', { mute: true })
    await change(ann, 'Riff', { color: 1 })
    await change(ben, 'Riff', { color: 2 })
    await ben.do.save({})
    if (restarts) await clock.finish(ben.restartLive())
    for (let ms = 1; ms < 5000; ms = Math.ceil(ms * 1.25)) {
      const joined = ben.join().catch(() => {})
      await clock.runAsync(ms)
      await clock.finish(Promise.all([ben.kill(), joined]))
    }
    await clock.finish(ben.join())
    await settle(30)
    deepEqual(statuses(ben), ['open'])
    deepEqual([valueOf(ann, 'Riff', 'color'), valueOf(ben, 'Riff', 'color')], [1, 2])
    conflictsOf(ben).keep('mine', 1)
    conflictsOf(ben).dismiss(1)
    await settle()
    assertMerged(ann, ben)
    deepEqual(codes(ben), [])
    await close()
  }
})

test('notes for a clip that a collaborator has flattened are a conflict, of which nothing else is told', async (t) => {
  const { ann, ben, away, track } = await song(t)
  await away(async () => {
    const note = { pitch: 72, start: 1, duration: 1 }
    await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: note }] })
    await ann.do.freeze({ id: track })
    await ann.do.flatten({ id: track })
  })
  deepEqual([statuses(ben), ben.problems.map(({ message }) => message)], [['open'], []])
})
