// Returns that meet something unusual: a Set of unknown descent, an older point, a helper that reads late.
import { deepEqual, equal, match, notDeepEqual, ok, rejects } from 'node:assert/strict'
import { cpSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import type { ReplaceAsk } from '../../app/engine/session/index.ts'
import { takenPoint } from '../../app/engine/session/store/taken-point.testing.ts'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import {
  change,
  conflictsOf,
  has,
  leaveWithoutPoints,
  named,
  song,
  statuses,
  valueOf,
} from './returning.testing.ts'

/** What the script says of a device beside its values. */
function scriptSays({ live }: Musician, id: string, props: Props): void {
  const { set } = live
  set.build(() => {
    for (const [key, value] of Object.entries(props)) set.tree.set(set.get(id), key, value)
  })
}

test('work in a reopened Set that Live never reported stays in a copy that the person is told of', async (t) => {
  for (const lacks of [[], ['als-resync']]) {
    const { ann, ben, clock, settle, close } = await song(t, { ben: { lacks } })
    await ben.do.hang({ ms: 60_000 })
    await ben.do.addTracks({ name: 'Unreported' })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
    await settle()
    assertSameSets(ann, ben)
    deepEqual([ben.asked, ben.keptCopies.map((xml) => xml.includes('"Unreported"'))], [[], [true]])
    await close()
  }
})

test('a reopened Set of which no copy can be kept is replaced only after a question', async (t) => {
  const { ben, clock, settle } = await song(t)
  await ben.do.hang({ ms: 60_000 })
  await ben.do.addTracks({ name: 'Unreported' })
  await ben.do.save({})
  const full = t.mock.method(ben.session.store!, 'keepReturnCopy', async () => {
    throw new Error('no space left')
  })
  ben.agreesToReplace = false
  await clock.finish(ben.restartLive())
  await settle(60)
  deepEqual([ben.asked.map(({ copy }) => copy), has(ben, 'Unreported')], [[null], true])

  full.mock.restore()
  await ben.do.refuse({ kind: 'device alssave', code: 'busy', times: 2 })
  await clock.finish(ben.restartLive())
  await settle(60)
  deepEqual([ben.asked.length, ben.keptCopies.length, has(ben, 'Unreported')], [1, 1, false])
})

test('a Set that Live brings back after a crash is what it held, and not its last save', async (t) => {
  const { ann, ben, track, away, clock, settle } = await song(t)
  await away(async () => {
    const props = { view: 'arrangement', start: 32, length: 32, name: 'Verse' }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
    await ben.do.addTracks({ name: 'From home' })
  })
  await clock.finish(ben.leave())
  await change(ann, 'Verse', { length: 8 })
  const { live, computer } = ben
  const path = live.set.record.path!
  const [saved, { atime, mtime }] = [readFileSync(path), statSync(path)]
  live.write(path)
  await ben.do.crash()
  await clock.finish(computer.startLive({ setFile: path }))
  writeFileSync(path, saved)
  utimesSync(path, atime, mtime)
  await clock.finish(ben.join())
  await settle(30)
  const all = [...ann.live.set.tree.all()].filter(({ props }) => props.name === 'Verse')
  deepEqual([all.map(({ props }) => props.length), statuses(ben)], [[8], []])
  assertSameSets(ann, ben)
})

test('an edit in what a preview made after the last point goes into its record', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await away(async () => {
    await change(ben, 'Lead', { volume: 0.25 })
    await ann.do.erase({ id: named(ann, 'Lead') })
  })
  conflictsOf(ben).ab(1)
  await settle()
  const points = t.mock.method(ben.session.store!, 'saveLatest', async () => {})
  ben.session.bridge.notePoint = async () => true
  conflictsOf(ben).ab(1)
  await settle()
  await clock.finish(ben.kill())
  points.mock.restore()
  await ben.do.rename({ id: named(ben, 'Riff'), name: 'Hook' })
  await clock.finish(ben.join())
  await settle()
  deepEqual([statuses(ben), has(ben, 'Hook'), has(ann, 'Hook')], [['open'], true, false])
  conflictsOf(ben).keep('mine', 1)
  await settle()
  ok(has(ann, 'Hook'))
  assertSameSets(ann, ben)
})

test('a track that comes back from a record has its lanes whole, and what was routed to it', async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const feed = await ann.do.addTracks({ name: 'Feed' })
  await ann.do.draw({ id: track, target: 'mixer:volume', points: [[8, 0.5]] })
  await settle()
  await away(async () => {
    await ann.do.set({ id: feed, props: { outType: `t:${track}` } })
    await ben.do.erase({ id: named(ben, 'Lead') })
  })
  conflictsOf(ben).keep('theirs', 1)
  await settle()
  assertSameSets(ann, ben)
  await away(async () => {
    await change(ben, 'Lead', { volume: 0.25 })
    await ann.do.erase({ id: track })
  })
  conflictsOf(ben).keep('mine', 1)
  await settle()
  assertSameSets(ann, ben)
})

test('what the session got around the last point is recognised in the reopened Set, not doubled', async (t) => {
  for (const pointFollows of [true, false]) {
    const { ann, ben, clock, settle, close } = await song(t)
    const arrange = (who: Musician, name: string, start: number) =>
      who.do.addClips({
        track: named(who, 'Lead'),
        props: { view: 'arrangement', start, length: 4, name },
        notes: [{ pitch: 50 }],
      })
    await arrange(ann, 'Hers', 8)
    await ann.do.addTracks({ name: 'Her track' })
    await arrange(ben, 'His', 0)
    await ben.do.move({ id: named(ben, 'Riff'), scene: ben.live.set.tree.order('scenes')[1]! })
    if (pointFollows) await clock.finish(ben.session.sync.flush())
    await clock.until(() => has(ben, 'Her track') && ben.session.client.pendingOps === 0)
    await clock.finish(ben.kill())
    await ben.do.save({})
    await clock.finish(ben.restartLive())
    const { size } = ann.session.client.doc
    await clock.finish(ben.join())
    await settle(30)
    deepEqual([ann.session.client.doc.size, statuses(ann), ben.asked], [size, [], []])
    assertSameSets(ann, ben)
    await close()
  }
})

test('a sample that was dropped in just before the app was killed, and that Live has warped since, is not doubled', async (t) => {
  const { ann, ben, clock, settle } = await song(t, { ben: { habits: { autoWarp: true } } })
  const track = await ben.do.addTracks({ name: 'Takes', kind: 'audio' })
  await settle()
  const path = ben.computer.writeFile('take.wav', 'a take')
  await ben.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 4 }, path })
  const takes = () => ann.session.client.doc.children(named(ann, 'Takes'), 'clip')
  await clock.until(() => takes().length > 0)
  await clock.finish(ben.kill())
  await clock.runAsync('5 s')
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle(30)
  equal(takes().length, 1)
  assertSameSets(ann, ben)
})

test("an envelope's own loop, set or cleared while away, reaches the session", async (t) => {
  const { ann, ben, away } = await song(t)
  const target = 'mixer:volume'
  await ben.do.draw({ id: named(ben, 'Riff'), target, points: [[0, 0.5]] })
  await away()
  for (const loop of [[0, 2, 0, 0, 1, 2, 0, 2], null]) {
    await away(() => ben.do.loopEnvelope({ id: named(ben, 'Riff'), target, loop }))
    const [envelope] = ann.live.set.tree.children(named(ann, 'Riff'), 'envelope')
    deepEqual([envelope?.inside?.envelopeLoop ?? null, statuses(ben)], [loop, []])
    assertSameSets(ann, ben)
  }
})

test('the host parts clips that were laid over each other while it was away', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const arrange = (who: Musician, start: number) =>
    who.do.addClips({
      track: named(who, 'Lead'),
      props: { view: 'arrangement', start, length: 4 },
    })
  await clock.finish(ben.leave())
  await arrange(ann, 0)
  await settle()
  await clock.finish(ann.leave())
  await arrange(ben, 2)
  await clock.finish(ben.join())
  await settle()
  // The second time nothing in the document is news to the host.
  await clock.finish(ann.join())
  await clock.finish(ann.leave())
  await clock.finish(ann.join())
  await settle(30)
  assertSameSets(ann, ben)
})

test("a new return's send switches reach the session although the other return's maker has left", async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const first = await ben.do.add({ type: 'return' })
  await clock.runAsync('2 s')
  const second = await ann.do.add({ type: 'return' })
  await clock.runAsync('2 s')
  await clock.finish(ben.kill())
  await settle()
  equal(ann.session.client.doc.get(second)!.props[`sendOn:${first}`], false)
})

test('a clip that was refused for want of its track is shared when a restore brings that back', async (t) => {
  const { ann, ben, away, clock, settle, track } = await song(t)
  await away(async () => {
    await change(ben, 'Lead', { volume: 0.25 })
    await ann.do.erase({ id: track })
  })
  conflictsOf(ben).keep('mine', 1)
  await settle()
  // The track stays in Ben's Live through its delete, as it does under his hand.
  const release = ben.session.sync.hold()
  conflictsOf(ann).restore(1)
  await ben.do.addClips({
    track: named(ben, 'Lead'),
    props: { view: 'arrangement', start: 0, length: 4, name: 'Late' },
    notes: [{ pitch: 50 }],
  })
  await clock.runAsync('3 s')
  conflictsOf(ann).restore(1)
  await clock.runAsync('1 s')
  release()
  await settle()
  ok(has(ann, 'Late'))
  assertSameSets(ann, ben)
})

test('a clip that found no free slot at the return is shared with its notes once there is one', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const fill = async (who: Musician, slots: number, name: string): Promise<void> => {
    for (const scene of who.live.set.tree.order('scenes').slice(-slots)) {
      const props = { view: 'session', scene, name }
      await who.do.addClips({ track: named(who, 'Lead'), props, notes: [{ pitch: 50 }] })
    }
  }
  await away(async () => {
    await fill(ann, 7, 'Verse')
    await fill(ben, 1, 'Chorus')
  })
  deepEqual([statuses(ben), has(ann, 'Chorus')], [['open'], false])
  await ann.do.erase({ id: named(ann, 'Riff') })
  await settle()
  deepEqual([statuses(ben), has(ann, 'Chorus')], [['mine'], true])
  assertSameSets(ann, ben)
})

test('what others do in a track that was deleted at home never lands in the one that was made in its place', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  await ben.do.erase({ id: named(ben, 'Lead') })
  const strings = await ben.do.addTracks({ name: 'Strings' })
  await ben.do.load({ track: strings, device: 'Wavetable' })
  const { path } = ben.live.set.record
  await ben.do.save({ path: path! })
  await ann.do.addClips({
    track,
    props: { view: 'arrangement', start: 0, length: 4, name: 'Solo' },
  })
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), ['open'])
  equal(ann.live.set.get(named(ann, 'Solo')).parent, named(ann, 'Lead'))
  ok(has(ann, 'Strings'))
})

test('work in a track that a collaborator deleted, and that is yet to leave Live, becomes a conflict', async (t) => {
  const works: [did: string, work: (ben: Musician) => unknown][] = [
    ['nothing', () => {}],
    [
      'a note',
      (ben) => ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] }),
    ],
    ['a pan', (ben) => change(ben, 'Lead', { pan: 0.25 })],
  ]
  for (const [did, work] of works) {
    const { ann, ben, away, clock, settle, track, close } = await song(t)
    // As while the person's hand is in Live.
    ben.session.sync.hold()
    await ann.do.erase({ id: track })
    await clock.until(() => !ben.session.client.doc.has(track))
    await work(ben)
    await clock.runAsync('1 s')
    await away()
    deepEqual([did, statuses(ben)], [did, did === 'nothing' ? [] : ['open']])
    conflictsOf(ben).keep('mine', 'all')
    await settle()
    assertSameSets(ann, ben)
    equal(has(ann, 'Riff'), did !== 'nothing')
    await close()
  }
})

test('a clip drawn in a scene that only a preview has decides for that version', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const sceneOf = ({ live }: Musician): string => live.set.tree.order('scenes')[1]!
  await away(async () => {
    await ben.do.rename({ id: sceneOf(ben), name: 'Chorus' })
    await ann.do.erase({ id: sceneOf(ann) })
  })
  const props = { view: 'session', scene: sceneOf(ben), name: 'Hook' }
  await ben.do.addClips({ track: named(ben, 'Lead'), props })
  await settle()
  deepEqual([statuses(ann), has(ann, 'Hook')], [['mine'], true])
  assertSameSets(ann, ben)
})

test("an envelope drawn for a return that only a conflict keeps is shared with the person's version", async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const sendTo = ann.live.set.tree.order('returns')[0]!
  await away(async () => {
    await ben.do.set({ id: ben.live.set.tree.order('returns')[0]!, props: { volume: 0.25 } })
    await ann.do.erase({ id: sendTo })
  })
  const target = `mixer:send:${ben.live.set.tree.order('returns')[0]}`
  await ben.do.draw({ id: named(ben, 'Riff'), target, points: [[0, 0.5]] })
  await settle()
  conflictsOf(ben).keep('mine', 1)
  await settle()
  assertSameSets(ann, ben)
  equal(ann.live.set.tree.children(named(ann, 'Riff'), 'envelope').length, 1)
})

test('the first loop of a Looper that was never read is no conflict', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const id = await ben.do.load({ track: named(ben, 'Lead'), device: 'Looper' })
  await ben.computer.clock.until(() => has(ann, 'Looper'))
  await away(() => ben.do.recordLoop({ id, audio: 'the first loop..' }))
  await settle()
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test("a collaborator's first loop is no conflict for a Live that was restarted without one", async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const id = await ann.do.load({ track, device: 'Looper' })
  await settle()
  await ben.do.save({})
  await settle(3)
  await away(async () => {
    await ann.do.recordLoop({ id, audio: 'the first loop..' })
    await ben.restartLive()
  })
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test("a sound picked right after a collaborator's arrived, just before the app closes, is shared", async (t) => {
  const { ann, ben, away, clock, settle, track } = await song(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle(70)
  const soundOf = ({ live }: Musician): string =>
    Buffer.from(live.set.get(id).inside!.sound!).toString()
  await ann.do.pickSound({ id, sound: 'bells' })
  await clock.until(() => soundOf(ben).includes('bells'))
  await clock.runAsync(500)
  await ben.do.openWindow({ id })
  await ben.do.pickSound({ id, sound: 'gongs' })
  await clock.runAsync(500)
  await away()
  match(soundOf(ann), /gongs/)
})

test('while automation plays the knobs of a plug-in, the return waits for the song to stop', async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle(30)
  await clock.finish(ben.leave())
  const id = named(ben, 'Glass')
  await ben.do.pickSound({ id, sound: 'bells' })
  scriptSays(ben, id, { _hwait: 'ps!' })
  const told: unknown[] = []
  const confirmWait = async ({ why, name }: ReplaceAsk): Promise<boolean> =>
    told.push([why, name]) > 0
  const joined = ben.join({ confirmWait })
  await clock.runAsync('5 min')
  deepEqual([told, ben.session.sync.isReady], [[['stop', 'Glass']], false])
  ben.live.set.later(0, () => ben.live.set.tree.set(ben.live.set.get(id), '_hwait', ''))
  await clock.finish(joined)
  await settle()
  match(Buffer.from(ann.live.set.get(named(ann, 'Glass')).inside!.sound!).toString(), /bells/)
})

test("a setting that the point lacks is judged by the helper's first read of it", async (t) => {
  const key = 'x:record_length_index'
  const cases: [first: Props, live: number, outcome: [ann: number, ben: number, open: number]][] = [
    [{ [key]: 3 }, 3, [1, 1, 0]],
    [{ [key]: 1 }, 3, [3, 3, 0]],
    [{ [key]: 3, _hands: { [key]: true } }, 3, [1, 3, 1]],
  ]
  for (const [first, value, outcome] of cases) {
    const { ann, ben, clock, settle, track, close } = await song(t)
    await ann.do.load({ track, device: 'Looper' })
    await settle()
    await change(ann, 'Looper', { [key]: 1 })
    await settle()
    const store = ben.session.store!
    await clock.finish(ben.leave())
    const point = (await clock.finish(store.loadLatest()))!
    for (const { props } of point.live.nodes) delete props[key]
    await clock.finish(store.saveLatest(takenPoint(point)))
    scriptSays(ben, named(ben, 'Looper'), { [key]: value, _hfirst: first })
    await clock.finish(ben.join())
    await settle()
    const values = [ann, ben].map((one) => valueOf(one, 'Looper', key))
    deepEqual([...values, statuses(ben).length], outcome, JSON.stringify(first))
    await close()
  }
})

test('a setting that the person changes before its first read is a conflict with the session', async (t) => {
  const key = 'x:record_length_index'
  const { ann, ben, clock, settle, track } = await song(t, { ben: { habits: { firstRead: 9000 } } })
  await ann.do.load({ track, device: 'Looper' })
  await clock.runAsync('2 s')
  await change(ann, 'Looper', { [key]: 1 })
  await clock.runAsync('2 s')
  await change(ben, 'Looper', { [key]: 3 })
  await settle(30)
  deepEqual(
    [statuses(ben), ...[ann, ben].map((one) => valueOf(one, 'Looper', key))],
    [['open'], 1, 3],
  )
})

test('a point of an earlier version, with its previews among the pending work, keeps the conflict open', async (t) => {
  for (const version of [1, 2] as const) {
    const { ann, ben, away, clock, settle, close } = await song(t)
    await away(async () => {
      await change(ann, 'Lead', { volume: 0.5 })
      await change(ben, 'Lead', { volume: 0.25 })
    })
    const store = ben.session.store!
    await clock.finish(ben.leave())
    const { previews, ...point } = (await clock.finish(store.loadLatest()))!
    const pending = Object.values(previews!).flat()
    await clock.finish(store.saveLatest(takenPoint({ ...point, version, pending })))
    await change(ben, 'Lead', { mute: true })
    await clock.finish(ben.join())
    await settle()
    deepEqual(
      [statuses(ben), valueOf(ann, 'Lead', 'volume'), valueOf(ann, 'Lead', 'mute')],
      [['open'], 0.5, true],
    )
    await close()
  }
})

test('a newer file that names no point is merged when it is like the last save, else asked about', async (t) => {
  const { ann, ben, clock, settle } = await song(t, { ben: { lacks: ['set-point'] } })
  const reopenWith = async (work: () => Promise<unknown>): Promise<void> => {
    await ben.do.save({})
    await settle(3)
    await clock.finish(ben.leave())
    await work()
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  }
  await reopenWith(() => change(ben, 'Lead', { volume: 0.25 }))
  await clock.finish(ben.join())
  await settle()
  deepEqual([ben.asked, valueOf(ann, 'Lead', 'volume')], [[], 0.25])

  await reopenWith(async () => {
    const { tree } = ben.live.set
    for (const list of ['tracks', 'scenes', 'returns'])
      for (const id of tree.order(list).slice(1)) await ben.do.erase({ id })
  })
  ben.agreesToReplace = false
  await rejects(clock.finish(ben.join()), /Your Set was left as it is/)
  ben.agreesToReplace = true
  await clock.finish(ben.join())
  await settle()
  equal(ben.asked.map(({ why }) => why).join(), 'poor,poor')
  ok(has(ben, 'Lead'))
  assertSameSets(ann, ben)
})

test('whoever let the session replace a Set is asked about the same file only once', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await away(async () => {
    await ben.do.save({})
    await ben.restartLive()
    await change(ben, 'Lead', { volume: 0.25 })
  })
  for (const leave of [leaveWithoutPoints, () => clock.finish(ben.leave())]) {
    await leave(ben)
    await ben.restartLive()
    await clock.finish(ben.join())
    await settle()
    deepEqual([ben.asked.length, valueOf(ann, 'Lead', 'volume')], [1, 0.25])
    assertSameSets(ann, ben)
  }
})

test("Live's Undo brings nothing back of the Set whose place the session took", async (t) => {
  const people = { ann: { live: { fill: { tracks: 2, clips: 4, notes: 8 } } }, ben: {} }
  const { ann, ben, settle } = await band(t, { people })
  await ben.do.undo()
  await settle()
  assertSameSets(ann, ben)
  equal(ann.live.set.tree.order('tracks').length, 2)
})

test('a track that froze just before the app closed is frozen for everyone after the return', async (t) => {
  const { ann, ben, away, clock } = await song(t)
  await change(ben, 'Lead', { frozen: true })
  await clock.runAsync('1 s')
  await away()
  equal(valueOf(ann, 'Lead', 'frozen'), true)
  assertSameSets(ann, ben)
})

test('the first sound of a plug-in that reached Live after the last point is merged', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  await ben.do.hang({ ms: 3500 })
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await clock.until(() => ann.session.client.doc.has(id) && ann.session.client.pendingOps === 0)
  await clock.finish(ann.leave())
  await clock.until(() => ben.live.set.tree.has(id))
  await clock.finish(ben.kill())
  await clock.runAsync('5 s')
  await ben.do.pickSound({ id, sound: 'bells' })
  await clock.finish(ben.join())
  await settle()
  equal(ben.session.client.doc.get(id)!.props.pluginSig, ben.live.set.get(id).props._pstate)
})

test('what Live was still being given when the app closed is no work of its person', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const first = ann.live.set.tree.order('tracks')[0]!
  await ben.do.late({ ms: 20_000 })
  const { do: hand } = ann.live
  const [track] = await clock.finish(
    Promise.all([hand.addTracks({ name: 'New' }), hand.set({ id: first, props: { volume: 0.3 } })]),
  )
  await clock.runAsync('1 s')
  await ann.do.rename({ id: track, name: 'Bass' })
  await ann.do.load({ track, device: 'Operator' })
  await ann.do.set({ id: first, props: { volume: 0.5 } })
  await clock.runAsync('1 s')
  await clock.finish(ben.leave())
  await ben.do.late({ ms: 0 })
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('what Live was given in the last moments before the app was killed is no work of its person', async (t) => {
  type Song = Awaited<ReturnType<typeof song>>
  const volume = (value: number) => (s: Song) => change(s.ann, 'Lead', { volume: value })
  const mute = (on: boolean) => (s: Song) => change(s.ann, 'Lead', { mute: on })
  const draw = (value: number) => (s: Song) =>
    s.ann.do.draw({ id: s.track, target: 'mixer:pan', points: [[8, value]] })
  const toTrack = (place: number) => (s: Song) => {
    const { tree } = s.ann.live.set
    const [track, scene] = [tree.order('tracks').at(place)!, tree.order('scenes')[0]!]
    return s.ann.do.move({ id: named(s.ann, 'Riff'), track, scene })
  }
  const eraseLastReturn = (s: Song) =>
    s.ann.do.erase({ id: s.ann.live.set.tree.order('returns').at(-1)! })
  const cases: [just: (s: Song) => unknown, later: (s: Song) => unknown][] = [
    [volume(0.3), volume(0.5)],
    [mute(true), mute(false)],
    [toTrack(0), toTrack(-1)],
    [draw(0.5), draw(0.25)],
    [(s) => s.ann.do.add({ type: 'return' }), eraseLastReturn],
    [(s) => s.ann.do.erase({ id: s.track }), (s) => s.ann.session.undo.undoStep()],
  ]
  for (const [i, [just, later]] of cases.entries()) {
    const s = await song(t)
    const { ann, ben, clock, settle, close } = s
    await settle(10)
    await just(s)
    await clock.runAsync(500)
    await clock.finish(ben.kill())
    await clock.finish(Promise.resolve(later(s)))
    await settle()
    const shared = ann.session.client.doc.checksum()
    await clock.finish(ben.join())
    await settle()
    deepEqual([i, statuses(ben), ann.session.client.doc.checksum()], [i, [], shared])
    assertSameSets(ann, ben)
    await close()
  }
})

test('what the person did just before the app was killed, and took back since, stays taken back', async (t) => {
  type Song = Awaited<ReturnType<typeof song>>
  const volume = (value: number) => (s: Song) => change(s.ben, 'Lead', { volume: value })
  const before = (place: number) => (s: Song) =>
    s.ben.do.move({ id: s.track, before: s.ben.live.set.tree.order('tracks')[place] ?? null })
  const toScene = (place: number) => (s: Song) =>
    s.ben.do.move({
      id: named(s.ben, 'Riff'),
      scene: s.ben.live.set.tree.order('scenes')[place]!,
    })
  const cases: [just: (s: Song) => unknown, later: (s: Song) => unknown][] = [
    [volume(0.3), volume(0.5)],
    [before(0), before(Infinity)],
    [toScene(1), toScene(0)],
    [(s) => s.ben.do.erase({ id: named(s.ben, 'Riff') }), (s) => s.ben.do.undo()],
    [
      (s) => s.ben.do.addTracks({ name: 'New' }),
      (s) => s.ben.do.erase({ id: named(s.ben, 'New') }),
    ],
    [
      (s) => s.ann.do.addTracks({ name: 'New' }),
      (s) => s.ben.do.erase({ id: named(s.ben, 'New') }),
    ],
  ]
  // In every second one the line breaks as they return.
  for (const [i, [just, later]] of cases.flatMap((one) => [one, one]).entries()) {
    const s = await song(t)
    const { ann, ben, clock, settle, close } = s
    const seen = (who: Musician) => {
      const { tree } = who.live.set
      const scene =
        has(who, 'Riff') && tree.order('scenes').indexOf(valueOf(who, 'Riff', 'scene') as string)
      return [
        valueOf(who, 'Lead', 'volume'),
        tree.order('tracks').indexOf(named(who, 'Lead')),
        scene,
        has(who, 'New'),
      ]
    }
    await volume(0.5)(s)
    await settle(10)
    const wanted = seen(ben)
    await just(s)
    await clock.runAsync(500)
    await clock.finish(ben.kill())
    notDeepEqual(seen(ann), wanted)
    await later(s)
    const joined = ben.join()
    if (i % 2 === 1) {
      await clock.until(() => ben.session.sync.resumer.returnUnmerged)
      ben.computer.network.drop()
    }
    await clock.finish(joined)
    await settle()
    deepEqual([i, statuses(ben), seen(ann)], [i, [], wanted])
    assertSameSets(ann, ben)
    await close()
  }
})

test('clips stay in a scene without a name that was moved just before the app was killed', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const [first, second, third] = ben.live.set.tree.order('scenes')
  const props = { view: 'session', scene: second!, name: 'Hook' }
  await ben.do.addClips({ track: named(ben, 'Lead'), props })
  await settle()
  await ben.do.move({ id: first!, before: third! })
  const places = (who: Musician): number[] =>
    ['Hook', 'Riff'].map((name) =>
      who.live.set.tree.order('scenes').indexOf(valueOf(who, name, 'scene') as string),
    )
  await clock.until(() => places(ann)[0] === 0)
  await clock.finish(ben.kill())
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual(
    [places(ann), places(ben)],
    [
      [0, 1],
      [0, 1],
    ],
  )
})

test('a scene that came just before the app was killed, and is renamed and saved at home, comes once', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await settle(10)
  await ann.do.add({ type: 'scene', props: { name: 'Bridge' } })
  await clock.runAsync(300)
  await clock.finish(ben.kill())
  await ben.do.rename({ id: named(ben, 'Bridge'), name: 'Coda' })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Bridge'), has(ann, 'Coda'), statuses(ben)], [false, true, []])
  assertSameSets(ann, ben)
})

test('a deleted track that somebody brings back stays, though the app is killed before their Live has it', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await away(async () => {
    await change(ben, 'Lead', { volume: 0.25 })
    await ann.do.erase({ id: named(ann, 'Lead') })
  })
  conflictsOf(ben).keep('theirs', 1)
  await settle(10)
  const hanging = ben.do.hang({ ms: 3000 })
  conflictsOf(ben).restore(1)
  await clock.runAsync(400)
  deepEqual([has(ann, 'Lead'), has(ben, 'Lead')], [true, false])
  await clock.finish(ben.kill())
  await hanging
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Lead'), has(ann, 'Riff')], [true, true])
  assertSameSets(ann, ben)
})

test('a lane that is redrawn just after a save, and devices that are deleted, stay so after a return from it', async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  const draw = (points: number[][]) =>
    ben.do.draw({ id: named(ben, 'Lead'), target: 'mixer:pan', points })
  const lanes = () =>
    ann.session.client.doc.children(track, 'lane').map(({ props }) => props.points)
  const glass = await ben.do.load({ track: named(ben, 'Lead'), device: 'Glass', plugin: true })
  await draw([[4, 0.5]])
  await clock.runAsync('2200 ms')
  // Live hasn't told of its contents when it saves it.
  const rack = await ben.do.load({
    track: named(ben, 'Lead'),
    device: 'Drum Rack',
    chains: [{ name: 'Kick', devices: [{ className: 'PluginDevice', name: 'Glass' }] }],
  })
  await clock.runAsync(300)
  await ben.do.save({})
  await clock.runAsync(200)
  await draw([[8, 0.25]])
  await ben.do.erase({ id: rack })
  await clock.runAsync(400)
  await ben.do.erase({ id: glass })
  await settle(4)
  const before = lanes()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual([lanes(), has(ann, 'Glass'), statuses(ben)], [before, false, []])
  assertSameSets(ann, ben)
})

test('a clip that had just arrived as the app was killed keeps what was cut off and written in it at home', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const place = { view: 'arrangement', start: 20, length: 4, name: 'Hook' }
  await ann.do.addClips({ track: named(ann, 'Lead'), props: place, notes: [{ pitch: 60 }] })
  await clock.until(() => ben.session.client.doc.all().some(({ props }) => props.name === 'Hook'))
  // Live has been sent it, and is yet to tell of it.
  await clock.runAsync('15 ms')
  await clock.finish(ben.kill())
  await clock.runAsync('1 s')
  const clip = named(ben, 'Hook')
  await ben.do.crop({ clip, at: 23, length: 1 })
  await ben.do.notes({ clip, add: [{ props: { pitch: 70, start: 3.5, duration: 0.25 } }] })
  await clock.finish(ben.join())
  await settle()
  const hook = ann.live.set.get(named(ann, 'Hook'))
  deepEqual([hook.props.start, hook.props.length], [23, 1])
  deepEqual(
    ann.live.set.tree.children(hook.id, 'note').map(({ props }) => props.pitch),
    [60, 70],
  )
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('a sound that is picked just before a save, and undone just after it, stays undone after a return from it', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const id = await ben.do.load({ track: named(ben, 'Lead'), device: 'Glass', plugin: true })
  await settle(30)
  const before = valueOf(ann, 'Glass', '_pstate')
  await ben.do.pickSound({ id, sound: 'bells' })
  await clock.runAsync(900)
  await ben.do.save({})
  await clock.runAsync(300)
  await ben.do.undo()
  await clock.runAsync('4 s')
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle(60)
  deepEqual(
    [ann, ben].map((one) => valueOf(one, 'Glass', '_pstate')),
    [before, before],
  )
})

test('what was done around a save is no new work of who reopens that and saves again without the app', async (t) => {
  for (const name of ['Song', 'Song 2']) {
    const { ann, ben, clock, settle, close } = await song(t)
    const addScene = async (called: string): Promise<void> =>
      ben.do.rename({ id: await ben.do.add({ type: 'scene' }), name: called })
    await change(ben, 'Lead', { mute: true })
    await settle()
    await change(ben, 'Lead', { volume: 0.3 })
    await clock.runAsync(500)
    await ben.do.save({})
    await addScene('Bridge')
    await settle()
    await clock.finish(ben.leave())
    await clock.finish(ben.restartLive())
    await change(ann, 'Lead', { volume: 0.5 })
    await addScene('Coda')
    await ben.do.save({ path: join(ben.computer.homeDir, `${name}.als`) })
    await clock.finish(ben.restartLive())
    await clock.finish(ben.join())
    await settle()
    deepEqual([name, statuses(ben), valueOf(ann, 'Lead', 'volume')], [name, [], 0.5])
    ok(named(ann, 'Bridge') && named(ann, 'Coda'))
    assertSameSets(ann, ben)
    await close()
  }
})

test('a copy that arrives just as the Set is saved comes once when that is saved again without the app', async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  const props = { view: 'arrangement', start: 8, length: 4, name: 'Verse' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  await settle()
  await ben.do.save({})
  const id = await ann.do.duplicate({ id: named(ann, 'Verse') })
  await ann.do.rename({ id, name: 'Chorus' })
  await ann.do.set({ id, props: { start: 24 } })
  await clock.runAsync(0)
  await ben.do.save({})
  await clock.runAsync(500)
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await ben.do.save({})
  await clock.finish(ben.join())
  await settle()
  equal(ann.session.client.doc.children(track, 'clip').length, 3)
  assertSameSets(ann, ben)
})

test('a clip that is moved at home, and changed as well, takes what others do to it along, also when Live is started again', async (t) => {
  const { ann, ben, clock, settle, away, track } = await song(t)
  await ann.do.addTracks({ name: 'Bass' })
  const place = { view: 'arrangement', length: 4 }
  const notes = [{ pitch: 60 }, { pitch: 62 }, { pitch: 64 }]
  for (const [i, name] of ['Verse', 'Chorus', 'Solo'].entries())
    await ann.do.addClips({ track, props: { ...place, start: 8 * i, name }, notes: notes.slice(i) })
  await settle()
  await away(async () => {
    const [verse, chorus, solo] = ['Verse', 'Chorus', 'Solo'].map((name) => named(ben, name))
    await ben.do.move({ id: named(ben, 'Riff'), track: named(ben, 'Bass') })
    await ben.do.move({ id: verse!, start: 40 })
    await change(ben, 'Verse', { name: 'Intro' })
    await ben.do.move({ id: chorus!, start: 48 })
    await ben.do.notes({ clip: chorus!, add: [{ props: { pitch: 65 } }] })
    // Nothing but its name is left of the former one.
    await ben.do.erase({ id: solo! })
    const other = { ...place, start: 56, name: 'Solo' }
    await ben.do.addClips({ track: named(ben, 'Lead'), props: other, notes: [{ pitch: 70 }] })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
    for (const name of ['Riff', 'Verse', 'Chorus', 'Solo'])
      await ann.do.notes({ clip: named(ann, name), add: [{ props: { pitch: 72 } }] })
  })
  const { tree } = ann.live.set
  const clips = [...tree.all()].filter(({ type }) => type === 'clip')
  deepEqual(
    clips.map(({ id, parent, props: { name, start } }) => [
      name,
      parent === track ? start : 'on Bass',
      tree.children(id, 'note').length,
    ]),
    [
      ['Riff', 'on Bass', 2],
      ['Intro', 40, 4],
      ['Chorus', 48, 4],
      ['Solo', 16, 2],
      ['Solo', 56, 1],
    ],
  )
  deepEqual(statuses(ben), ['open'])
})

test("a clip that comes into Live just as the Set is saved, and is renamed and moved by others then, doesn't come twice", async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  const props = { view: 'arrangement', start: 8, length: 4, name: 'Verse' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  // Live has it, and is yet to tell the app.
  while (!has(ben, 'Verse')) await clock.runAsync(1)
  await ben.do.save({})
  await ann.do.move({ id: named(ann, 'Verse'), start: 32 })
  await change(ann, 'Verse', { name: 'Intro' })
  await settle(10)
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Verse'), valueOf(ann, 'Intro', 'start'), statuses(ben)], [false, 32, []])
  assertSameSets(ann, ben)
})

test('what comes into Live just as the Set is saved, and is deleted by others then, stays away', async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  for (const [start, name] of ['Verse', 'Chorus'].entries()) {
    const props = { view: 'arrangement', start: 8 * start, length: 4, name }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 }, { pitch: 62, start: 1 }] })
  }
  while (!has(ben, 'Chorus')) await clock.runAsync(1)
  await ben.do.save({})
  await ann.do.erase({ id: named(ann, 'Verse') })
  const notesOf = (who: Musician) => who.live.set.tree.children(named(who, 'Chorus'), 'note')
  await ann.do.erase({ id: notesOf(ann)[0]!.id })
  await settle(10)
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual([has(ann, 'Verse'), notesOf(ann).length, statuses(ben)], [false, 1, []])
  assertSameSets(ann, ben)
})

test('a plug-in that is deleted, and brought back just before the app closes, keeps its sound', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const id = await ben.do.load({ track: named(ben, 'Lead'), device: 'Glass', plugin: true })
  await ben.do.pickSound({ id, sound: 'bells' })
  await settle(30)
  const before = valueOf(ann, 'Glass', '_pstate')
  await ben.do.erase({ id: named(ben, 'Lead') })
  await clock.runAsync('1 s')
  await ben.do.undo()
  await clock.runAsync('1 s')
  await clock.finish(ben.leave())
  await settle(30)
  deepEqual([has(ann, 'Lead'), valueOf(ann, 'Glass', '_pstate')], [true, before])
})

test('of a row of equal loops into which both sides insert time, none comes twice when Live was started again', async (t) => {
  const { ann, ben, clock, settle, track, away } = await song(t)
  for (let start = 0; start < 24; start += 4) {
    const props = { view: 'arrangement', start, length: 4, name: 'Loop' }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  }
  await settle(10)
  await away(async () => {
    await ben.do.insertTime({ at: 8, length: 4 })
    await ann.do.insertTime({ at: 4, length: 4 })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  const loops = [...ann.live.set.tree.all()].filter(({ props }) => props.name === 'Loop')
  deepEqual([loops.length, statuses(ben)], [6, []])
  assertSameSets(ann, ben)
})

test("a fader that a collaborator moves as the app closes, or as Live's connection breaks, is no work of its person", async (t) => {
  for (const how of ['closes', 'breaks']) {
    const { ann, ben, clock, settle, close } = await song(t)
    const id = named(ann, 'Lead')
    await ben.do.late({ ms: how === 'closes' ? 1500 : 0 })
    for (let i = 0; i < 60; i++) {
      clock.after(i * 50, () => void ann.live.do.set({ id, props: { volume: 0.3 + i / 300 } }))
    }
    await clock.runAsync('1 s')
    if (how === 'closes') await clock.finish(ben.leave())
    else ben.computer.loopback.drop()
    await clock.runAsync('5 s')
    await change(ann, 'Lead', { volume: 0.75 })
    await ben.do.late({ ms: 0 })
    if (how === 'closes') await clock.finish(ben.join())
    await settle()
    deepEqual([how, statuses(ben), valueOf(ann, 'Lead', 'volume')], [how, [], 0.75])
    await close()
  }
})

test('what somebody does on a laptop that was set up from their computer stays when they are back at that', async (t) => {
  for (const restarts of [false, true]) {
    const { ann, ben, add, away, clock, settle, close } = await song(t)
    const draw = (who: Musician, value: number) =>
      who.do.draw({ id: named(who, 'Lead'), target: 'mixer:pan', points: [[8, value]] })
    await draw(ann, 0.5)
    await settle()
    const laptop = await add('laptop')
    await away(async () => {
      if (restarts) await clock.finish(ben.restartLive())
      await clock.finish(laptop.join({ peer: 'installation-ben' }))
      await settle()
      await draw(laptop, 0.25)
      await change(laptop, 'Lead', { volume: 0.25 })
      await laptop.do.erase({ id: named(laptop, 'Operator') })
      await settle()
      await clock.finish(laptop.leave())
    })
    const { tree } = ann.live.set
    const drawn = tree.lane(named(ann, 'Lead'), 'mixer:pan')?.points.at(-1)
    deepEqual([drawn, valueOf(ann, 'Lead', 'volume')], [[8, 0.25], 0.25])
    equal(has(ann, 'Operator'), false)
    assertSameSets(ann, ben)
    await close()
  }
})

test('what another computer saves into a synced folder is no save of the Live that has the Set open', async (t) => {
  const { ann, ben, add, clock, settle } = await band(t)
  const laptop = await add('laptop')
  const [song, copy] = [ben, laptop].map(({ computer }) => join(computer.homeDir, 'Duo.als'))
  const id = await ann.do.addTracks({ name: 'Bass' })
  await settle()
  await ben.do.save({ path: song! })
  await settle()
  cpSync(song!, copy!, { preserveTimestamps: true })
  await ann.do.addTracks({ name: 'Choir' })
  await ann.do.set({ id, props: { volume: 0.25 } })
  await settle()

  await laptop.do.open({ path: copy! })
  await laptop.do.save({})
  cpSync(copy!, song!, { preserveTimestamps: true })
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle(30)
  deepEqual([named(ann, 'Choir') !== undefined, valueOf(ann, 'Bass', 'volume')], [true, 0.25])
  assertSameSets(ann, ben)
})
