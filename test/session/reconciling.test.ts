// What one Live can't take as it stands, seen in whole sessions.
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { pause } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { assertSameSets, assertSameSongs, automationOf, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'

const ONE_TRACK = { live: { tracks: 1 } }
const THREE = { ann: ONE_TRACK, ben: {}, cat: {} }

const tracksOf = ({ live }: Musician): readonly string[] => live.set.tree.order('tracks')
const firstTrack = (musician: Musician): string => tracksOf(musician)[0]!
const onFirstTrack = (musician: Musician, type: 'device' | 'clip' | 'take') =>
  musician.live.set.tree.children(firstTrack(musician), type)
const codes = ({ problems }: Musician): string[] => problems.map(({ code }) => code)

test('a missing plug-in is told once, and stands there within a minute of being installed', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1, plugins: ['Synth'] } }, ben: { live: { plugins: [] } } },
  })
  let id = await ann.do.load({ track: firstTrack(ann), device: 'Synth', plugin: true })
  await settle()
  let waits = 0
  ben.session.on('pauseWait', () => waits++)
  ben.live.inputTracker.hold()
  for (const sound of ['bells', 'gongs']) {
    await ann.do.pickSound({ id, sound })
    await clock.runAsync('100 s')
  }
  ben.live.inputTracker.release()
  assert.equal(waits, 0)
  for (const name of ['Bells', 'Gongs']) {
    id = await ann.do.hotSwap({ id, preset: { name, sound: name }, anew: true })
    await clock.runAsync('40 s')
  }
  assert.deepEqual(codes(ben), ['not_installed'])
  assert.equal(onFirstTrack(ben, 'device').length, 0)

  ben.live.rig.plugins = ['Synth']
  await clock.until(() => onFirstTrack(ben, 'device').length === 1, '61 s')
  await settle()
  assertSameSets(ann, ben)
})

test('devices stand in the order of the session behind a plug-in that is missing here', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1, plugins: ['Smoke'] } }, ben: { live: { plugins: [] } } },
  })
  const track = firstTrack(ann)
  const delay = await ann.do.load({ track, device: 'Delay' })
  await ann.do.load({ track, device: 'Looper' })
  await settle()
  ben.computer.network.cut()
  await ann.do.move({ id: delay, index: 1 })
  const smoke = await ann.do.load({ track, device: 'Smoke', plugin: true })
  await ann.do.move({ id: smoke, index: 0 })
  await clock.runAsync('4 s')
  ben.computer.network.restore()
  await settle()
  const devices = ben.live.set.tree.order(`devices:${firstTrack(ben)}`)
  assert.deepEqual(
    devices.map((id) => ben.live.set.get(id).props.name),
    ['Looper', 'Delay'],
  )
})

test('a clip that is cut on the way, as two beside it change places, plays from where it did', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  const add = (start: number) =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 4 } })
  const [third, one, other] = [await add(0), await add(16), await add(24)]
  await settle()
  ben.computer.network.cut()
  await ann.do.set({ id: one, props: { start: 40, length: 2 } })
  await ann.do.set({ id: other, props: { start: 17 } })
  await ann.do.set({ id: one, props: { start: 25 } })
  await ann.do.set({ id: third, props: { start: 13 } })
  await clock.runAsync('4 s')
  ben.computer.network.restore()
  await settle()
  assertSameSets(ann, ben)
})

test('tracks beyond what the edition holds are named once, and made when others go', async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live: { tracks: 16 } }, ben: { live: { maxTracks: 16 } } },
  })
  const track = await ann.do.addTracks({ name: 'More' })
  await ann.do.load({ track, device: 'Operator' })
  await ann.do.addTracks({ name: 'Most' })
  await settle()
  assert.equal(tracksOf(ben).length, 16)
  for (const _ of ['More', 'Most']) {
    await ben.do.erase({ id: firstTrack(ben) })
    await settle()
  }
  assertSameSets(ann, ben)
  assert.deepEqual(codes(ben), ['track_limit'])
  assert.match(ben.problems[0]!.message, /“More” and “Most” aren't in your Live/)
})

test('what is dragged where a Live has no room leaves it, and comes back with its track', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 8 } }, ben: { live: { maxTracks: 8 } } },
  })
  const track = firstTrack(ann)
  const scene = ann.live.set.tree.order('scenes')[0]!
  const dragged = [
    await ann.do.addClips({ track, props: { view: 'session', scene, name: 'Riff' } }),
    await ann.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 8 } }),
    await ann.do.load({ track, device: 'Operator' }),
  ]
  const more = await ann.do.addTracks({ name: 'More' })
  await settle()
  for (const id of dragged) await ann.do.move({ id, track: more })
  await settle()
  await ann.do.addClips({ track, props: { view: 'session', scene, name: 'Later' } })
  await settle()
  const names = (who: Musician) =>
    (['clip', 'device'] as const).flatMap((type) =>
      onFirstTrack(who, type).map(({ props }) => props.name),
    )
  assert.deepEqual(names(ben), ['Later'])
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  await ben.do.erase({ id: ben.live.set.tree.order('tracks')[3]! })
  await settle()
  assertSameSets(ann, ben)
  for (const id of dragged) assert.equal(ann.live.set.get(id).parent, more)
})

test('a value that one Live clamps ends clamped everywhere, after one correction', async (t) => {
  const { ann, ben, cat, settle } = await band(t, { people: THREE })
  await ben.do.habit({ name: 'clamps', setting: { pan: [-0.5, 0.5] } })
  const before = ann.session.client.seq
  await ann.do.set({ id: firstTrack(ann), props: { pan: 1 } })
  await settle(60)
  assert.equal(ann.live.set.get(firstTrack(ann)).props.pan, 0.5)
  assertSameSets(ann, ben, cat)
  assert.equal(ann.session.client.seq - before, 2)
})

test("a take that isn't warped is as long as its sound in another tempo, at once and in every Live, and once that is taken back", async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const track = await ann.do.addTracks({ kind: 'audio' })
  const props = { view: 'arrangement', start: 0, length: 60, warping: false }
  const path = ann.computer.writeFile('take.wav', 'sound')
  const id = await ann.do.addClips({ track, props, path })
  await settle()
  await ann.do.set({ id: 'song', props: { tempo: 140 } })
  await clock.until(() => ben.live.set.song.props.tempo === 140)
  const heard = () => ben.live.set.get(ben.session.sync.ids.toLive(id)).props.length
  assert.equal(heard(), 70)
  await ben.do.addTracks({})
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assert.deepEqual([ben.live.set.song.props.tempo, heard()], [120, 60])
  assertSameSets(ann, ben)
})

test('of two instruments put on one track at once, the later stays everywhere', async (t) => {
  const { ann, ben, cat, clock, settle } = await band(t, { people: THREE })
  ben.computer.network.latency = [100, 100]
  cat.computer.network.latency = [400, 400]
  await clock.finish(
    Promise.all([
      ben.live.do.load({ track: firstTrack(ben), device: 'Operator' }),
      cat.live.do.load({ track: firstTrack(cat), device: 'Analog' }),
    ]),
  )
  await settle(30)
  assertSameSets(ann, ben, cat)
  assert.deepEqual(
    onFirstTrack(ann, 'device').map(({ props }) => props.name),
    ['Analog'],
  )
  const { doc } = ann.session.client
  assert.equal(doc.all().filter(({ props }) => props.kind === 'instrument').length, 1)
})

test('an instrument is heard whose predecessor somebody else deletes at that moment, or has just deleted', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  for (const ms of [0, 500]) {
    const former = await ann.do.load({ track: firstTrack(ann), device: 'Operator' })
    await settle(3)
    const load = async (): Promise<void> => {
      await pause(clock, ms)
      await ben.live.do.load({ track: firstTrack(ben), device: 'Analog' })
    }
    await clock.finish(Promise.all([ann.live.do.erase({ id: former }), load()]))
    await settle()
    assertSameSets(ann, ben)
    assert.equal(ann.live.set.get(firstTrack(ann)).props.outType, 'main')
  }
})

test('of two locators set at one beat at once, the later stays everywhere, and nothing comes back', async (t) => {
  const { ann, ben, cat, clock, settle } = await band(t, { people: THREE })
  ben.computer.network.latency = [100, 100]
  cat.computer.network.latency = [400, 400]
  const locator = (name: string) => ({ type: 'locator' as const, props: { name, time: 24 } })
  await clock.finish(
    Promise.all([ben.live.do.add(locator('Bridge')), cat.live.do.add(locator('Solo'))]),
  )
  await settle(30)
  const told = [ben, cat].map(({ problems }) => problems.map(({ code }) => code))
  assert.deepEqual(told, [['made_way'], []])
  const [solo] = ann.live.set.tree.children('song', 'locator')
  await ann.do.set({ id: solo!.id, props: { time: 28 } })
  await settle()
  assertSameSets(ann, ben, cat)
  for (const { live } of [ann, ben, cat]) {
    const held = live.set.tree.children('song', 'locator').map(({ props }) => props.name)
    assert.deepEqual(held, ['Solo'])
  }
})

test("an instrument that one Live lost to a collaborator's, already on its way there, comes back", async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  void ben.live.do.hang({ ms: 1000 })
  await clock.finish(ann.live.do.load({ track: firstTrack(ann), device: 'Operator' }))
  await clock.runAsync(700)
  await clock.finish(ben.live.do.load({ track: firstTrack(ben), device: 'Analog' }))
  await settle(30)
  assertSameSets(ann, ben)
  assert.deepEqual(
    onFirstTrack(ben, 'device').map(({ props }) => props.name),
    ['Analog'],
  )
})

for (const [mover, makerLeaves] of [
  ['its maker', false],
  ['the host, when its maker has left', true],
] as const) {
  test(`the earlier of two overlapping takes is moved into a take lane by ${mover}`, async (t) => {
    const { ann, ben, cat, clock, settle } = await band(t, { people: THREE })
    ben.computer.network.latency = [100, 100]
    cat.computer.network.latency = [400, 400]
    const take = (musician: Musician, start: number, pitch: number): Promise<string> =>
      musician.live.do.addClips({
        track: firstTrack(musician),
        props: { view: 'arrangement', start, length: 8 },
        notes: [{ pitch, start: 0, duration: 1 }],
      })
    await clock.finish(Promise.all([take(ben, 0, 60), take(cat, 4, 72)]))
    await clock.runAsync('1 s')
    if (makerLeaves) await clock.finish(ben.leave())
    await settle(30)

    assertSameSets(ann, cat, ...(makerLeaves ? [] : [ben]))
    const { tree } = ann.live.set
    const takes = onFirstTrack(ann, 'clip').map(({ id, props }) => ({
      lane: typeof props.take === 'string' ? tree.get(props.take)?.props.name : 'main',
      span: [props.start, props.length],
      pitches: tree.children(id, 'note').map((note) => note.props.pitch),
    }))
    assert.deepEqual(
      new Set(takes),
      new Set([
        { lane: "ben's take", span: [0, 8], pitches: [60] },
        { lane: 'main', span: [4, 8], pitches: [72] },
      ]),
    )
  })
}

/**
 * Ben's take is on its way into a take lane. What Ann does now reaches the session before that or after it, or she has
 * the lane already and her Live is yet to show it.
 */
async function movingTake(t: TestContext, when: 'before' | 'after' | 'unshown') {
  const group = await band(t, { people: THREE })
  const { ann, ben, cat, clock } = group
  const take = (musician: Musician, start: number): Promise<string> => {
    const props = { view: 'arrangement', start, length: 8, name: musician.name }
    return musician.do.addClips({ track: firstTrack(musician), props, notes: [{}, { pitch: 70 }] })
  }
  const target = 'mixer:volume'
  await ben.do.draw({ id: await take(ben, 0), target, points: [[0, 0.5]] })
  await take(cat, 4)
  await clock.runAsync('1 s')
  if (when === 'unshown') await keepLiveBusy(cat, ann)
  else (when === 'before' ? ben : ann).computer.network.latency = [300, 300]
  const knows = when === 'unshown' ? ann : ben
  const { client, sync } = knows.session
  const track = sync.ids.toDoc(firstTrack(knows))
  await clock.until(() => client.doc.children(track, 'take').length > 0)
  await clock.runAsync('50 ms')
  return group
}

test('time that is inserted as a take moves into its lane doubles nothing of it, and leaves the later one heard', async (t) => {
  for (const when of ['before', 'after', 'unshown'] as const) {
    const { ann, ben, cat, settle } = await movingTake(t, when)
    await ann.do.insertTime({ at: 6, length: 4 })
    await settle(30)
    assertSameSets(ann, ben, cat)
    const lengths = onFirstTrack(ann, 'clip').flatMap(({ props }) =>
      props.name === 'ben' ? Number(props.length) : [],
    )
    assert.deepEqual(new Set(lengths), new Set([2, 6]))
    const heard = onFirstTrack(ann, 'clip').filter(({ props }) => !props.take)
    assert.deepEqual(
      heard.map(({ props }) => props.name),
      ['cat'],
    )
  }
})

test('a piece of the same loop that somebody puts elsewhere as a take moves into its lane is heard there', async (t) => {
  const { ann, settle } = await movingTake(t, 'before')
  const props = { view: 'arrangement', start: 48, startMarker: 4, length: 4 }
  await ann.do.addClips({ track: firstTrack(ann), props, notes: [{}, { pitch: 70 }] })
  await settle(30)
  const piece = onFirstTrack(ann, 'clip').find(({ props: { start } }) => start === 48)
  assert.equal(piece?.props.take ?? '', '')
})

test('what somebody does in a take as it moves into its lane is done there', async (t) => {
  for (const when of ['before', 'after', 'unshown'] as const) {
    const { ann, ben, cat, settle } = await movingTake(t, when)
    const bens = () => onFirstTrack(ann, 'clip').find(({ props }) => props.name === 'ben')!.id
    const notesIn = (clip: string) => ann.live.set.tree.children(clip, 'note')
    const [first, second] = notesIn(bens())
    await ann.do.notes({
      clip: bens(),
      add: [{ props: { pitch: 99, start: 1, duration: 1 } }],
      modify: [{ id: first!.id, props: { velocity: 5 } }],
      remove: [second!.id],
    })
    await ann.do.draw({ id: bens(), target: 'mixer:volume', points: [[3, 0.9]] })
    await ann.do.set({ id: bens(), props: { muted: true } })
    await settle(30)
    assertSameSets(ann, ben, cat)
    assert.equal(ann.live.set.get(bens()).props.muted, true)
    const notes = notesIn(bens()).map(({ props }) => [props.pitch, props.velocity])
    assert.deepEqual(notes, [
      [60, 5],
      [99, 100],
    ])
    const envelopes = Array.from(automationOf(ann.live).values(), ({ points }) => points)
    assert.deepEqual(envelopes, [[[3, 0.9]]])
    assert.deepEqual(codes(ann), [])
  }
})

for (const [role, outcome] of [
  ['editor', 'lies there for everybody until that is undone'],
  ['viewer', 'goes back into its lane'],
] as const) {
  test(`a take dragged onto another track ${outcome} (${role})`, async (t) => {
    const people = { ann: { live: { tracks: 2 } }, ben: { role } }
    const { ann, ben, clock, settle } = await band(t, { people })
    const track = firstTrack(ann)
    const take = await ann.do.add({ type: 'take', track, props: { name: 'Second try' } })
    const place = { view: 'arrangement', length: 4 }
    await ann.do.addClips({ track, props: { ...place, start: 0 } })
    await ann.do.addClips({ track, props: { ...place, start: 2, take }, notes: [{ pitch: 60 }] })
    await settle()
    const { tree } = ben.live.set
    const { id } = onFirstTrack(ben, 'clip').find(({ props }) => props.take)!
    const note = tree.children(id, 'note')[0]!
    await ben.do.set({ id: note.id, props: { velocity: 33 } })
    await settle()
    await ben.do.move({ id, track: tracksOf(ben)[1]! })
    await settle()
    assertSameSets(ann, ben)
    if (role === 'editor') {
      assert.equal(tree.children(tracksOf(ben)[1]!, 'clip').length, 1)
      for (const _ of ['the move', 'the velocity']) {
        await clock.finish(ben.session.undo.undoStep())
        await settle()
      }
      assertSameSets(ann, ben)
    }
    const [clip, again] = onFirstTrack(ann, 'clip')
    assert.deepEqual(
      [clip, again].map((one) => [one?.props.start, one?.props.length]),
      [
        [0, 4],
        [2, 4],
      ],
    )
    assert.equal(ann.live.set.tree.children(again!.id, 'note')[0]?.props.velocity, 100)
  })
}

test("a clip that a collaborator stretches over its maker's new one leaves both standing", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const draw = (start: number) =>
    ann.do.addClips({ track: firstTrack(ann), props: { view: 'arrangement', start, length: 4 } })
  await draw(0)
  await settle()
  const [first] = onFirstTrack(ben, 'clip')
  ben.computer.network.latency = [400, 400]
  await draw(8)
  await ben.do.set({ id: first!.id, props: { length: 16 } })
  await settle(30)
  assertSameSets(ann, ben)
  assert.equal(onFirstTrack(ann, 'clip').length, 2)
})

test('a track that is deleted and brought back while its removal waits still follows edits', async (t) => {
  const people = { ann: { live: { tracks: 2 } }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  const scene = ann.live.set.tree.order('scenes')[0]!
  await ann.do.addClips({ track: firstTrack(ann), props: { view: 'session', scene, length: 4 } })
  await settle()
  await ben.do.rename({ id: tracksOf(ben)[1]!, name: 'At work' })
  await clock.runAsync('300 ms')
  await ann.do.erase({ id: firstTrack(ann) })
  await clock.runAsync('300 ms')
  await ann.do.undo()
  await settle()
  await ann.do.rename({ id: onFirstTrack(ann, 'clip')[0]!.id, name: 'Back' })
  await settle()
  assertSameSets(ann, ben)
})

test('a track that goes from one group to another, and past that to the master, does so in every Set', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 3 } }, ben: {} },
  })
  const [one, two] = tracksOf(ann) as [string, string]
  const [track, other] = [
    await ann.do.addTracks({ kind: 'audio', name: 'Voice' }),
    await ann.do.addTracks({ kind: 'audio', name: 'Choir' }),
  ]
  const group = await ann.do.group({ tracks: [one, two] })
  const former = await ann.do.group({ tracks: [track, other] })
  await settle()
  ann.computer.network.cut()
  await ann.do.move({ id: track, group, before: two })
  await ann.do.ungroup({ id: former })
  await ann.do.set({ id: track, props: { outType: 'main' } })
  await clock.runAsync('3 s')
  ann.computer.network.restore()
  await settle()
  assertSameSets(ann, ben)
})

test('a track that is deleted while someone records goes when they stop', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = await ben.do.addTracks({ kind: 'audio' })
  await settle()
  const clip = await ben.do.record({ track })
  await ann.do.erase({ id: firstTrack(ann) })
  await clock.runAsync('20 s')
  assert.equal(tracksOf(ben).length, 2)
  await ben.do.finishTake({ clip, seconds: 20 })
  await settle()
  assert.deepEqual(tracksOf(ben), [track])
  assertSameSets(ann, ben)
})

test('two people who record at one place both keep their take, and can undo it', async (t) => {
  const { ann, ben, cat, clock, settle } = await band(t, { people: THREE })
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const clips = await clock.finish(
    Promise.all([ben, cat].map(({ live }) => live.do.record({ track }))),
  )
  await clock.runAsync('4 s')
  await ben.do.finishTake({ clip: clips[0]!, seconds: 4 })
  await clock.runAsync('6 s')
  await cat.do.finishTake({ clip: clips[1]!, seconds: 10 })
  await settle(30)
  assertSameSets(ann, ben, cat)
  const takes = () => ann.live.set.tree.children(track, 'clip').map(({ props }) => props.length)
  assert.deepEqual(new Set(takes()), new Set([8, 20]))
  // His lies in a take lane now.
  const { message } = await clock.finish(ben.session.undo.undoStep())
  assert.match(message, /^Undid/)
  await settle()
  assert.deepEqual(takes(), [20])
})

test('of two takes at one place one gets its take lane although others go on working', async (t) => {
  const { ann, ben, cat, clock, settle } = await band(t, { people: THREE })
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const takes = await clock.finish(
    Promise.all([ann, ben].map(({ live }) => live.do.record({ track }))),
  )
  await clock.runAsync('4 s')
  for (const [at, { live }] of [ann, ben].entries())
    await clock.finish(live.do.finishTake({ clip: takes[at]!, seconds: 4 + at }))
  for (let bar = 0; bar < 6; bar++) {
    const props = { view: 'arrangement', start: 4 * bar, length: 4 }
    await cat.do.addClips({ track: firstTrack(cat), props })
    await clock.runAsync('2 s')
  }
  assert.equal(cat.live.set.tree.children(track, 'take').length, 1)
})

test('of two takes one gets its take lane, though a clip without any sound is there in the session', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const people = [ann, ben]
  const takes = await clock.finish(Promise.all(people.map(({ live }) => live.do.record({ track }))))
  await clock.runAsync('4 s')
  for (const [at, hand] of people.entries())
    await hand.do.finishTake({ clip: takes[at]!, seconds: 4 })
  const props = { kind: 'audio', view: 'arrangement', start: 0, length: 8 }
  const silent = { op: 'create', id: 'silentclip01', type: 'clip', parent: track, props } as const
  ann.session.client.submit([silent])
  await settle(30)
  assertSameSets(ann, ben)
  assert.equal(ann.live.set.tree.children(track, 'clip').length, 2)
})

test('a take keeps its length when what its person did while recording is undone', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const clip = await ann.do.record({ track })
  await clock.runAsync('2 s')
  await ann.do.set({ id: track, props: { volume: 0.3 } })
  await clock.runAsync('2 s')
  await ann.do.finishTake({ clip, seconds: 4 })
  await settle()
  // With this on top, Live's own Undo can't take back hers.
  await ben.do.set({ id: tracksOf(ben).at(-1)!, props: { pan: 0.3 } })
  await settle()
  for (const left of [[8], []]) {
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    const takes = ben.live.set.tree.children(tracksOf(ben).at(-1)!, 'clip')
    assert.deepEqual(
      takes.map(({ props }) => props.length),
      left,
    )
  }
})

test('a clip that others delete while another with its sample is split is no conflict', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  const add = (start: number): Promise<string> =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 }, path })
  const verse = await add(0)
  await add(32)
  await settle()
  const [, chorus] = ben.live.set.tree.children(tracksOf(ben).at(-1)!, 'clip')
  void ann.live.do.split({ clip: verse, at: 4 })
  // The delete arrives while the relay is asked about the new piece's sample.
  await clock.runAsync(10)
  void ben.live.do.erase({ id: chorus!.id })
  await clock.runAsync('10 s')
  assert.deepEqual(ann.session.sync.conflicts.list(), [])
  assertSameSets(ann, ben)
})

test('of two takes recorded into one slot, the second gets a slot of its own once it has ended', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const [scene, slot] = [ann, ben].map(({ live }) => live.set.tree.order('scenes')[0]!)
  const hers = await ann.do.record({ track, scene: scene! })
  await clock.runAsync('2 s')
  const his = await ben.do.record({ track, scene: slot! })
  await clock.runAsync('2 s')
  await ann.do.finishTake({ clip: hers, seconds: 4 })
  await clock.runAsync('8 s')
  assert.equal(ben.live.set.get(his).props.scene, slot)
  await ben.do.finishTake({ clip: his, seconds: 10 })
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ann.live.set.tree.children(track, 'clip').length, 2)
  assert.deepEqual(codes(ben), ['made_way'])
})

test('a take cuts a collaborator’s clip, unless that was put there during the recording', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const path = ben.computer.writeFile('kick.wav', 'kick')
  const addClip = (start: number): Promise<unknown> => {
    const props = { view: 'arrangement', start, length: 4 }
    return ben.do.addClips({ track: tracksOf(ben).at(-1)!, props, path })
  }
  await addClip(18)
  await settle()
  const clip = await ann.do.record({ track })
  await clock.runAsync('2 s')
  await addClip(8)
  await clock.runAsync('8 s')
  await ann.do.finishTake({ clip, seconds: 10 })
  await settle(30)
  assertSameSets(ann, ben)
  const clips = ann.live.set.tree.children(track, 'clip')
  assert.deepEqual(new Set(clips.map(({ props }) => props.length)), new Set([20, 4, 2]))
})

test('time that is inserted across a collaborator’s edit is refused whole, also where it splits sound', async (t) => {
  const { ann, ben, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  const add = (start: number): Promise<string> =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 }, path })
  await add(100)
  const clip = await add(108)
  await settle()
  await ann.do.set({ id: clip, props: { start: 200 } })
  await ben.do.insertTime({ at: 104, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  const places = ann.live.set.tree.children(track, 'clip').map(({ props }) => props.start)
  assert.deepEqual(places, [100, 200])
  assert.match(JSON.stringify(ben.live.record), /your change was undone/)
})

test('a device put on a track whose delete is on its way is shared with the take that keeps the track', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const clip = await ann.do.record({ track })
  await settle()
  ann.computer.network.latency = [100, 100]
  await clock.finish(
    Promise.all([
      ben.live.do.erase({ id: tracksOf(ben).at(-1)! }),
      ann.live.do.load({ track, device: 'Delay' }),
    ]),
  )
  await clock.runAsync('5 s')
  await ann.do.finishTake({ clip, seconds: 8 })
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ben.live.set.tree.children(tracksOf(ben).at(-1)!, 'device').length, 1)
  assert.deepEqual(codes(ann), [])
})

for (const [start, ending] of [
  [8, 'keeps both'],
  [0, 'ends the take, and its person is told at once'],
] as const) {
  test(`a clip that was on its way to beat ${start} as a take began there at 0 ${ending}`, async (t) => {
    const { ann, ben, clock, settle } = await band(t)
    const track = await ann.do.addTracks({ kind: 'audio', name: 'Voice' })
    const path = ann.computer.writeFile('vocals.wav', 'vocals')
    const props = { view: 'arrangement', start: 40, length: 4 }
    const clip = await ann.do.addClips({ track, props, path })
    await settle()
    await ben.do.set({ id: clip, props: { start } })
    await clock.until(() => ann.session.client.doc.get(clip)?.props.start === start)
    const recording = ann.live.do.record({ track })
    await clock.runAsync('1 s')
    assert.deepEqual(codes(ann), start === 0 ? ['take_ended'] : [])
    await clock.runAsync('9 s')
    if (start > 0) await ann.do.finishTake({ clip: await recording, seconds: 10 })
    else await ann.do.stop()
    await settle(30)
    assertSameSets(ann, ben)
    const lengths = ann.live.set.tree.children(track, 'clip').map(({ props }) => props.length)
    assert.deepEqual(new Set(lengths), new Set(start === 0 ? [4] : [20, 4]))
    assert.equal(ben.session.client.doc.children(track, 'clip').length, lengths.length)
  })
}

test('what somebody deletes or trims elsewhere on a track while they record there stays so', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  const add = (start: number) =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 4 }, path })
  const [first, second] = [await add(100), await add(104)]
  await settle()
  await ben.do.set({ id: first, props: { start: 200 } })
  await ben.do.set({ id: second, props: { start: 204 } })
  await clock.until(() => ann.session.client.doc.get(second)?.props.start === 204)
  const take = await ann.do.record({ track })
  await clock.runAsync('5 s')
  await ann.do.erase({ id: first })
  await ann.do.set({ id: second, props: { length: 2 } })
  await clock.runAsync('5 s')
  await ann.do.finishTake({ clip: take, seconds: 10 })
  await settle(30)
  assertSameSets(ann, ben)
  const places = ann.live.set.tree
    .children(track, 'clip')
    .map(({ props }) => JSON.stringify([props.start, props.length]))
  assert.deepEqual(places.sort(), ['[0,20]', '[204,2]'])
})

test('clips that are moved under a running take, or away from it, wait for its end and stay whole', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  for (const start of [8, 18, 40])
    await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 4 }, path })
  await settle()
  const take = await ann.do.record({ track })
  await clock.runAsync('2 s')
  const clips = ben.live.set.tree.children(tracksOf(ben).at(-1)!, 'clip')
  for (const [from, to] of [
    [40, 12],
    [18, 64],
    [8, 56],
  ] as const) {
    const { id } = clips.find(({ props }) => props.start === from)!
    await ben.do.set({ id, props: { start: to } })
  }
  await clock.runAsync('8 s')
  await ann.do.finishTake({ clip: take, seconds: 10 })
  await settle(30)
  assertSameSets(ann, ben)
  const places = ann.live.set.tree
    .children(track, 'clip')
    .map(({ props }) => JSON.stringify([props.start, props.length]))
  assert.deepEqual(places.sort(), ['[0,20]', '[12,4]', '[56,4]', '[64,4]'])
})

for (const [when, ms] of [
  ['while it runs', 2000],
  ['just as it ends', 3900],
] as const)
  test(`what is left of a clip behind a take is heard, also if others insert time before both ${when}`, async (t) => {
    const { ann, ben, clock, settle } = await band(t)
    const track = await ann.do.addTracks({ kind: 'audio' })
    const path = ann.computer.writeFile('vocals.wav', 'vocals')
    await ann.do.addClips({ track, props: { view: 'arrangement', length: 32 }, path })
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
    const clip = await ann.do.record({ track })
    await clock.finish(
      Promise.all([
        pause(clock, ms).then(() => ben.live.do.insertTime({ at: 0, length: 4 })),
        pause(clock, 4000).then(() => ann.live.do.finishTake({ clip, seconds: 4 })),
      ]),
    )
    await settle(30)
    assertSameSets(ann, ben)
    const clips = ann.live.set.tree.children(track, 'clip')
    const places = clips.map(({ props }) =>
      JSON.stringify([props.start, props.length, !props.take]),
    )
    assert.deepEqual(places.sort(), ['[12,24,true]', '[4,8,true]'])
  })

for (const [what, act, places] of [
  ['splits', (hand, clip) => hand.split({ clip, at: 4 }), '[0,4] [4,2] [6,4] [10,6]'],
  ['inserts time in', (hand) => hand.insertTime({ at: 4, length: 4 }), '[0,4] [8,2] [10,4] [14,6]'],
  ['trims', (hand, clip) => hand.crop({ clip, at: 1, length: 4 }), '[1,4] [6,4] [10,6]'],
] satisfies [string, (hand: Musician['do'], clip: string) => unknown, string][])
  test(`a clip that is drawn over others cuts them where they are, also as somebody else ${what} one`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const track = firstTrack(ann)
    const part = (start: number, length: number, pitch: number) => {
      const props = { view: 'arrangement', start, length }
      return { track, props, notes: [{ pitch, start: 0 }] }
    }
    const clip = await ann.do.addClips(part(0, 8, 60))
    await ann.do.addClips(part(8, 8, 61))
    await settle()
    ann.computer.network.latency = [250, 250]
    const drawn = pause(clock, 50).then(() => ann.live.do.addClips(part(6, 4, 62)))
    await clock.finish(Promise.all([act(ben.live.do, clip), drawn]))
    await settle()
    assertSameSets(ann, ben)
    const clips = onFirstTrack(ann, 'clip').filter(({ props }) => !props.take)
    clips.sort((a, b) => Number(a.props.start) - Number(b.props.start))
    const spans = clips.map(({ props }) => JSON.stringify([props.start, props.length]))
    assert.equal(spans.join(' '), places)
    assert.deepEqual(codes(ann), [])
  })

for (const [what, act, places] of [
  ['inserts time', (hand) => hand.insertTime({ at: 0, length: 4 }), '[4,8] [12,8]'],
  ['splits that', (hand, clip) => hand.split({ clip, at: 9 }), '[0,8] [8,1] [9,7]'],
  ['splits it there', (hand, clip) => hand.split({ clip, at: 11 }), '[0,8] [8,3] [11,5]'],
] satisfies [string, (hand: Musician['do'], clip: string) => unknown, string][])
  test(`Undo of a clip that was drawn on another one as somebody ${what} leaves no hole there`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const add = (start: number, length: number, pitch: number) => {
      const props = { view: 'arrangement', start, length }
      return ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch }] })
    }
    await add(0, 8, 60)
    const clip = await add(8, 8, 61)
    await settle()
    await clock.finish(Promise.all([act(ben.live.do, clip), add(10, 4, 62)]))
    await settle()
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assertSameSets(ann, ben)
    const clips = onFirstTrack(ben, 'clip').sort(
      (a, b) => Number(a.props.start) - Number(b.props.start),
    )
    const spans = clips.map(({ props }) => JSON.stringify([props.start, props.length]))
    assert.equal(spans.join(' '), places)
  })

test('a clip that is duplicated in inserted time which the session refuses goes back with that, and loses no other', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  const clips: string[] = []
  for (const start of [0, 8, 16, 24]) {
    const props = { view: 'arrangement', start, length: 8 }
    clips.push(await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] }))
  }
  await settle()
  ben.computer.network.latency = [250, 250]
  const duplicate = async (): Promise<void> => {
    await ben.do.insertTime({ at: 12, length: 4 })
    await pause(clock, 150)
    const piece = onFirstTrack(ben, 'clip').find(({ props }) => props.start === 16)!
    await ben.do.duplicate({ id: piece.id })
  }
  const erased = pause(clock, 90).then(() => ann.do.erase({ id: clips[1]! }))
  await clock.finish(Promise.all([duplicate(), erased]))
  await settle()
  assertSameSets(ann, ben)
  const spans = onFirstTrack(ann, 'clip').map(
    ({ props }) => `${Number(props.start)}+${Number(props.length)}${props.take ? ' aside' : ''}`,
  )
  // What lay under the copy is whole in a take lane.
  assert.deepEqual(new Set(spans), new Set(['0+8', '16+4', '20+4', '24+8', '16+8 aside']))
})

test('a clip with automation that is joined with the next one comes back in the colour that somebody gave it meanwhile', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  const add = (start: number) =>
    ann.do.addClips({
      track,
      props: { view: 'arrangement', start, length: 4 },
      notes: [{ pitch: 50 + start }],
    })
  const id = await add(0)
  await add(4)
  await ann.do.draw({ id, target: 'mixer:pan', points: [[1, 0.5]] })
  await settle()
  const clip = ann.session.sync.ids.toDoc(id)
  void ann.live.do.hang({ ms: 1000 })
  await ben.do.set({ id: ben.session.sync.ids.toLive(clip), props: { color: 0x123456 } })
  await clock.runAsync(500)
  await clock.finish(ann.live.do.consolidate({ track, at: 0, length: 8 }))
  await clock.runAsync(1000)
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ann.session.client.doc.get(clip)?.props.color, 0x123456)
})

test('a clip that is consolidated as somebody duplicates its time stays in front of its copy', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  for (const start of [0, 8, 16])
    await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 }, notes: [{}] })
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
  const stretch = { at: 0, length: 8 }
  const duplicated = pause(clock, 50).then(() => ben.live.do.duplicateTime(stretch))
  await clock.finish(Promise.all([ann.live.do.consolidate({ track, ...stretch }), duplicated]))
  await settle()
  assertSameSets(ann, ben)
  const places = onFirstTrack(ann, 'clip').map(({ props }) => (props.take ? 'lane' : props.start))
  assert.deepEqual(new Set(places), new Set([0, 8, 16, 24]))
})

for (const [what, add] of [
  ['clip', ({ do: hand }, track) => hand.addClips({ track, props: { view: 'arrangement' } })],
  [
    'Session clip',
    ({ do: hand, live }, track) =>
      hand.addClips({
        track,
        props: { view: 'session', scene: live.set.tree.order('scenes')[0]! },
      }),
  ],
  ['locator', ({ do: hand }) => hand.add({ type: 'locator', props: { time: 8 } })],
  ['scene', ({ do: hand }) => hand.add({ type: 'scene' })],
  ['track', ({ do: hand }) => hand.addTracks({})],
] satisfies [string, (who: Musician, track: string) => Promise<string>][])
  test(`a ${what} that somebody removes while their busy Live gets it stays removed`, async (t) => {
    const people = { ann: ONE_TRACK, ben: { live: { slowApplyTicks: 20 } } }
    const { ann, ben, clock, settle } = await band(t, { people })
    const id = await add(ann, firstTrack(ann))
    await clock.until(() => ben.live.set.tree.has(id))
    const erased = ben.live.do.erase({ id })
    // What else is told of it.
    await ann.do.rename({ id, name: 'New' })
    await clock.finish(erased)
    await settle()
    assertSameSets(ann, ben)
    assert.equal(ann.live.set.tree.has(id), false)
  })

test('whoever undoes a take at once doubles no clip that others moved away from under it', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  const props = { view: 'arrangement', start: 2, length: 4 }
  const clip = await ann.do.addClips({ track, props, path })
  await settle()
  const take = await ben.do.record({ track: tracksOf(ben).at(-1)! })
  await clock.runAsync('300 ms')
  await ann.do.set({ id: clip, props: { start: 100 } })
  await clock.runAsync('8 s')
  await ben.do.finishTake({ clip: take, seconds: 8 })
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  const places = ann.live.set.tree.children(track, 'clip').map((one) => one.props.start)
  assert.deepEqual(places, [100])
})

test('an undone take doubles no end of a clip that others trimmed as the take covered it', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  await ann.do.addClips({ track, props: { view: 'arrangement', length: 16 }, path })
  await settle()
  await ben.do.play({ at: 4 })
  const take = await ben.do.record({ track: tracksOf(ben).at(-1)! })
  await clock.runAsync('8 s')
  const clips = ann.live.set.tree.children(track, 'clip')
  const end = clips.find(({ props }) => Number(props.startMarker) > 4)!
  const trimmed = Number(end.props.startMarker) + 2
  await ann.do.set({ id: end.id, props: { length: 2 } })
  await ben.do.finishTake({ clip: take, seconds: 8 })
  await clock.runAsync('300 ms')
  await clock.finish(ben.session.undo.undoStep())
  await settle(30)
  assertSameSets(ann, ben)
  const lengths = ann.live.set.tree.children(track, 'clip').map(({ props }) => props.length)
  assert.deepEqual(lengths, [trimmed])
})

test('a track that was frozen a moment ago stays frozen when a collaborator works in it', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  await ann.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 4 } })
  await settle()
  await ann.do.freeze({ id: track })
  await clock.runAsync('1 s')
  await ben.do.set({ id: firstTrack(ben), props: { volume: 0.3 } })
  const add = [{ props: { pitch: 62, start: 1, duration: 1 } }]
  await ben.do.notes({ clip: onFirstTrack(ben, 'clip')[0]!.id, add })
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ben.live.set.get(firstTrack(ben)).props.frozen, true)
  assert.equal(ann.live.set.tree.children(onFirstTrack(ann, 'clip')[0]!.id, 'note').length, 1)
})

for (const ms of [0, 60]) {
  test(`a track that is flattened as a collaborator puts a clip there keeps all of its clips (${ms} ms)`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const track = firstTrack(ann)
    const clip = { props: { view: 'arrangement', start: 0 }, notes: [{ pitch: 60 }] }
    await ann.do.load({ track, device: 'Operator' })
    await ann.do.addClips({ track, ...clip })
    await settle()
    await ann.do.freeze({ id: track })
    await clock.runAsync('1 s')
    const later = { ...clip.props, start: 40 }
    await ben.do.addClips({ track: firstTrack(ben), ...clip, props: later })
    await clock.runAsync(ms)
    await ann.do.flatten({ id: track })
    await settle()
    assert.ok(codes(ann).includes('retype_wait'))
    const [flat] = onFirstTrack(ann, 'clip')
    await ann.do.move({ id: flat!.id, track: await ann.do.addTracks({ kind: 'audio' }) })
    await settle()
    assertSameSets(ann, ben)
    assert.equal(onFirstTrack(ann, 'clip').length, 2)
    assert.equal(onFirstTrack(ann, 'device').length, 1)
  })
}

test('a track that a friend flattens is heard on a Mac, also with take lanes, and until that is undone', async (t) => {
  const people = { ann: { live: { tracks: 2 } }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people, macs: [1] })
  const track = firstTrack(ann)
  const props = { view: 'arrangement', start: 0 }
  await ann.do.load({ track, device: 'Operator' })
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  await ann.do.add({ type: 'take', track })
  await ann.do.set({ id: track, props: { volume: 0.5, color: 0x1aff2f } })
  await settle()
  await ann.do.freeze({ id: track })
  await ann.do.flatten({ id: track })
  await settle()
  assertSameSongs(ann, ben)
  assert.equal(onFirstTrack(ben, 'clip')[0]?.props.kind, 'audio')
  assert.ok(!codes(ben).includes('unavailable'))
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSongs(ann, ben)
})

test('an instrument loaded as its track is flattened elsewhere stays with its person, until that is undone', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  const props = { view: 'arrangement', start: 0 }
  await ann.do.load({ track, device: 'Operator' })
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  await settle()
  await ann.do.freeze({ id: track })
  await settle()
  await ann.do.flatten({ id: track })
  await ben.do.load({ track: firstTrack(ben), device: 'Drift' })
  await settle()
  assert.deepEqual(codes(ann), [])
  assert.ok(codes(ben).includes('kind_mismatch'))
  for (const { id } of onFirstTrack(ben, 'device')) await ben.do.erase({ id })
  await settle()
  assertSameSets(ann, ben)
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(
    onFirstTrack(ben, 'device').map((device) => device.props.name),
    ['Operator'],
  )
})

test('what others edit is in the same clips when somebody returns who has rearranged the song', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  for (const [place, name] of ['Verse', 'Chorus', 'Solo', 'Outro', 'End'].entries())
    await ann.do.addClips({
      track: firstTrack(ann),
      props: { view: 'arrangement', start: 8 * place, length: 8, name },
      notes: [{ pitch: 60 + place, start: 1, duration: 1 }],
    })
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.runAsync('5 s')
  await clock.finish(ben.leave())
  const solo = onFirstTrack(ann, 'clip').find(({ props }) => props.name === 'Solo')!
  await ann.do.notes({ clip: solo.id, add: [{ props: { pitch: 99, start: 3, duration: 1 } }] })
  await ben.do.insertTime({ at: 8, length: 8 })
  await ben.do.deleteTime({ at: 0, length: 4 })
  const end = onFirstTrack(ben, 'clip').find(({ props }) => props.name === 'End')!
  await ben.do.crop({ clip: end.id, at: 36, length: 4 })
  await ben.do.consolidate({ track: firstTrack(ben), at: 28, length: 8 })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle(30)
  assertSameSets(ann, ben)
  const clips = onFirstTrack(ben, 'clip').map(({ id, props }) => {
    const pitches = ben.live.set.tree.children(id, 'note').map((note) => note.props.pitch)
    return JSON.stringify([props.start, props.length, pitches])
  })
  assert.deepEqual(clips.sort(), [
    '[0,4,[60]]',
    '[12,8,[61]]',
    '[20,8,[62,99]]',
    '[28,8,[63]]',
    '[36,4,[64]]',
  ])
})

test('clips that are consolidated before another Live shows it stay so, whatever is arranged there and undone', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  for (const start of [0, 8, 16])
    await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 } })
  await settle()
  await ann.do.consolidate({ track, at: 8, length: 16 })
  const { client, sync } = ben.session
  const shared = sync.ids.toDoc(firstTrack(ben))
  await clock.until(() => client.doc.children(shared, 'clip').length === 2)
  assert.equal(onFirstTrack(ben, 'clip').length, 3)
  await ben.do.consolidate({ track: firstTrack(ben), at: 0, length: 16 })
  await settle()
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  const places = onFirstTrack(ben, 'clip').map(({ props }) =>
    JSON.stringify([props.start, props.length]),
  )
  assert.deepEqual(places.sort(), ['[0,8]', '[8,16]'])
})

test('whoever drags or edits a clip before their Live shows that it was consolidated is told', async (t) => {
  const target = 'mixer:volume'
  const ways = ['drag', 'mute', 'mute at once', 'draw', 'draw at once', 'clear', 'loop']
  for (const way of [...ways, 'write', 'change', 'remove']) {
    const people = { ann: { live: { tracks: 2 } }, ben: {} }
    const { ann, ben, clock, settle } = await band(t, { people })
    const track = firstTrack(ann)
    const note = { pitch: 60, start: 1, duration: 1 }
    for (const start of [0, 8]) {
      const props = { view: 'arrangement', start, length: 8 }
      await ann.do.addClips({ track, props, notes: [note] })
    }
    for (const { id } of onFirstTrack(ann, 'clip'))
      await ann.do.draw({ id, target, points: [[1, 0.5]] })
    await settle()
    await ann.do.consolidate({ track, at: 0, length: 16 })
    const { client, sync } = ben.session
    const shared = sync.ids.toDoc(firstTrack(ben))
    if (!way.endsWith('at once'))
      await clock.until(() => client.doc.children(shared, 'clip').length === 1)
    const { id } = onFirstTrack(ben, 'clip')[0]!
    const present = ben.live.set.tree.children(id, 'note')[0]!.id
    if (way === 'drag') await ben.do.move({ id, track: tracksOf(ben)[1]! })
    else if (way.startsWith('mute')) await ben.do.set({ id, props: { muted: true } })
    else if (way.startsWith('draw'))
      await ben.do.draw({ id, target: 'mixer:pan', points: [[1, 0.5]] })
    else if (way === 'clear') await ben.do.draw({ id, target, points: null })
    else if (way === 'loop')
      await ben.do.loopEnvelope({ id, target, loop: [0, 2, 0, 0, 1, 2, 0, 2] })
    else if (way === 'write') await ben.do.notes({ clip: id, add: [{ props: note }] })
    else if (way === 'remove') await ben.do.notes({ clip: id, remove: [present] })
    else await ben.do.notes({ clip: id, modify: [{ id: present, props: { velocity: 20 } }] })
    await settle()
    assertSameSets(ann, ben)
    const notices = ben.live.record.filter(({ what }) => what === 'notify')
    const told = way === 'drag' ? /^Vantoro: ann is editing this/ : /^Vantoro: Somebody replaced/
    assert.ok(
      notices.some(({ said }) => told.test(String(said))),
      way,
    )
  }
})

test('whoever changes a clip is told if somebody replaces or deletes it whose Live has yet to show that', async (t) => {
  type Edit = (who: Musician, id: string) => Promise<unknown>
  const mute: Edit = (ann, id) => ann.do.set({ id, props: { muted: true } })
  const draw: Edit = (ann, id) => ann.do.draw({ id, target: 'mixer:volume', points: [[1, 0.5]] })
  const write: Edit = (ann, clip) => ann.do.notes({ clip, add: [{ props: { pitch: 72 } }] })
  const join: Edit = (ben) => ben.do.consolidate({ track: firstTrack(ben), at: 0, length: 8 })
  const erase: Edit = (ben, id) => ben.do.erase({ id })
  const cases: [edit: Edit, gesture: Edit, busyTicks?: number][] = [
    [mute, join],
    [draw, join],
    [mute, join, 150],
    [draw, join, 150],
    [write, erase, 150],
  ]
  for (const [edit, gesture, busyTicks] of cases) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const props = { view: 'arrangement', start: 0, length: 8 }
    const id = await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
    await settle()
    await keepLiveBusy(ann, ben, busyTicks)
    await edit(ann, id)
    await clock.runAsync('100 ms')
    await gesture(ben, onFirstTrack(ben, 'clip')[0]!.id)
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(codes(ann), ['change_undone'])
  }
})

test('Undo in Live brings a deleted clip back with its envelope, although others had changed that unseen', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 0, length: 8 }
  const id = await ann.do.addClips({ track: firstTrack(ann), props })
  const target = 'mixer:volume'
  await ann.do.draw({ id, target, points: [[1, 0.5]] })
  await settle()
  await keepLiveBusy(ann, ben)
  await ann.do.draw({ id, target, points: [[1, 0.7]] })
  await clock.runAsync('50 ms')
  await ben.do.erase({ id: onFirstTrack(ben, 'clip')[0]!.id })
  await settle()
  await ben.do.undo()
  await settle()
  assertSameSets(ann, ben)
  assert.equal(automationOf(ann.live).size, 1)
})

test('whoever changes a clip just before they go away is told if somebody replaced it who had yet to see that', async (t) => {
  const absences: [isKilled: boolean, shownMs: number, told: string[]][] = [
    [false, 200, ['change_undone']],
    [true, 200, ['change_undone']],
    [false, 3000, []],
  ]
  for (const [isKilled, shownMs, told] of absences) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const props = { view: 'arrangement', start: 0, length: 8 }
    const id = await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
    await settle()
    await keepLiveBusy(ann, ben)
    await ann.do.set({ id, props: { muted: true } })
    await clock.runAsync('300 ms')
    if (isKilled) await clock.finish(ann.kill())
    else ann.computer.network.cut()
    await clock.runAsync(`${shownMs} ms`)
    await ben.do.consolidate({ track: firstTrack(ben), at: 0, length: 8 })
    await clock.runAsync('20 s')
    if (isKilled) await clock.finish(ann.join())
    else ann.computer.network.restore()
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(codes(ann), told)
  }
})

test('what others do to a clip is in the new one that a busy Live has just made of it, cut off or joined with more', async (t) => {
  type Gesture = (ben: Musician, clip: string) => Promise<unknown>
  const gestures: [Gesture, expected: unknown[]][] = [
    [({ do: hand }, clip) => hand.split({ clip, at: 12 }), [12, 'Solo', [60, 61, 72]]],
    [
      (ben) => ben.do.consolidate({ track: firstTrack(ben), at: 0, length: 16 }),
      [0, 'Solo', [60, 60, 61, 62, 72]],
    ],
  ]
  for (const [gesture, expected] of gestures) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const notes = [60, 62].map((pitch, start) => ({ pitch, start, duration: 1 }))
    for (const start of [0, 8]) {
      const props = { view: 'arrangement', start, length: 8, name: 'Part' }
      await ann.do.addClips({ track: firstTrack(ann), props, notes })
    }
    await settle()
    await keepLiveBusy(ann, ben)
    const { id } = onFirstTrack(ann, 'clip').at(-1)!
    await ann.do.set({ id, props: { name: 'Solo' } })
    const { id: second } = ann.live.set.tree.children(id, 'note').at(-1)!
    const add = [{ props: { pitch: 72, start: 6, duration: 1 } }]
    await ann.do.notes({ clip: id, add, modify: [{ id: second, props: { pitch: 61 } }] })
    await clock.runAsync('500 ms')
    await gesture(ben, onFirstTrack(ben, 'clip').at(-1)!.id)
    await settle()
    assertSameSets(ann, ben)
    const made = onFirstTrack(ann, 'clip').at(-1)!
    const pitches = ann.live.set.tree
      .children(made.id, 'note')
      .map(({ props }) => Number(props.pitch))
      .sort((a, b) => a - b)
    assert.deepEqual([made.props.start, made.props.name, pitches], expected)
    assert.deepEqual(codes(ann), [])
  }
})

test('a clip that a busy Live has just made of another goes to where others have dragged that', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 8, length: 8 }
  const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
  await settle()
  await keepLiveBusy(ann, ben)
  await ann.do.set({ id: clip, props: { start: 20 } })
  await clock.runAsync('500 ms')
  await ben.do.consolidate({ track: firstTrack(ben), at: 8, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  const starts = onFirstTrack(ann, 'clip').map((one) => one.props.start)
  assert.deepEqual(starts, [20])
})

test('whoever colours a clip that their busy Live has just got is told if others have deleted it by then', async (t) => {
  const people = { ann: ONE_TRACK, ben: { live: { slowApplyTicks: 20 } } }
  const { ann, ben, clock, settle } = await band(t, { people })
  const id = await ann.do.addClips({ track: firstTrack(ann), props: { view: 'arrangement' } })
  await clock.until(() => ben.live.set.tree.has(id))
  const coloured = ben.live.do.set({ id, props: { color: 5 } })
  await ann.do.erase({ id })
  await clock.finish(coloured)
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(codes(ben), ['change_undone'])
})

test('whoever names a piece of a clip as somebody else undoes the cut is told', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 0, length: 8 }
  await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
  await settle()
  await ben.do.split({ clip: onFirstTrack(ben, 'clip')[0]!.id, at: 4 })
  await settle()
  const piece = onFirstTrack(ann, 'clip').find(({ props: { start } }) => start === 4)!
  ben.computer.network.latency = [200, 200]
  await ann.do.set({ id: piece.id, props: { name: 'Solo' } })
  // The session has it, and he doesn't yet.
  await clock.runAsync('150 ms')
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual([onFirstTrack(ann, 'clip').length, codes(ann)], [1, ['change_undone']])
})

test('nobody is told of the colour that they gave a clip just before somebody else deletes it', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 0, length: 8 }
  const id = await ann.do.addClips({ track: firstTrack(ann), props })
  await settle()
  await ann.do.set({ id, props: { color: 0x1111 } })
  await clock.runAsync('1 s')
  await ben.do.erase({ id: onFirstTrack(ben, 'clip')[0]!.id })
  await settle()
  assert.deepEqual([onFirstTrack(ann, 'clip'), codes(ann)], [[], []])
})

test("an undone delete brings a clip back where it was, although another track's last clips were dragged since", async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const [lead, voice] = [await ann.do.addTracks({}), await ann.do.addTracks({})]
  const add = (track: string, start: number, name: string): Promise<string> =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8, name }, notes: [{}] })
  await add(voice, 0, 'Intro')
  await add(lead, 32, 'Chorus')
  await add(lead, 40, 'Chorus')
  const clip = await add(voice, 44, 'Line')
  await settle()
  await ann.do.erase({ id: clip })
  await settle()
  for (const { id, props } of ben.live.set.tree.all())
    if (props.name === 'Chorus') void ben.do.set({ id, props: { start: Number(props.start) + 32 } })
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  const starts = ann.live.set.tree.children(voice, 'clip').map(({ props }) => props.start)
  assert.deepEqual(new Set(starts), new Set([0, 44]))
})

test('a clip that is added while somebody inserts time stands where it was meant', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const add = (who: Musician, start: number): Promise<string> => {
    const props = { view: 'arrangement', start, length: 8 }
    return who.do.addClips({ track: firstTrack(who), props, notes: [{ pitch: 60, start: 1 }] })
  }
  for (const start of [0, 8, 16]) await add(ann, start)
  await settle()
  const { client, sync } = ben.session
  const shared = sync.ids.toDoc(onFirstTrack(ben, 'clip')[2]!.id)
  for (const [place, [annsWay, bensWay]] of [
    [20, 200],
    [200, 20],
    [20, 20],
  ].entries()) {
    ann.computer.network.latency = [annsWay!, annsWay!]
    ben.computer.network.latency = [bensWay!, bensWay!]
    await ann.do.insertTime({ at: 8, length: 4 })
    // At first he has just coloured one that it moves.
    if (place === 0) await ben.do.set({ id: onFirstTrack(ben, 'clip')[2]!.id, props: { color: 7 } })
    // At last he has it already, but his Live is yet to show it.
    if (place === 2) await clock.until(() => client.doc.get(shared)?.props.start === 28)
    await add(ben, 100 - 20 * place)
    await settle()
    assertSameSets(ann, ben)
  }
  const track = ann.session.sync.ids.toDoc(firstTrack(ann))
  await add(ben, 140)
  // Her Live is yet to show it.
  await clock.until(() => ann.session.client.doc.children(track, 'clip').length === 7)
  await ann.do.insertTime({ at: 8, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  const starts = onFirstTrack(ben, 'clip').map(({ props }) => Number(props.start))
  assert.deepEqual(
    starts.sort((a, b) => a - b),
    [0, 24, 32, 68, 92, 116, 144],
  )
})

/** Ben's Live shows what Ann does next a second later. */
async function keepLiveBusy(ann: Musician, ben: Musician, ticks = 40): Promise<void> {
  ben.live.options.slowApplyTicks = ticks
  await ann.do.set({ id: firstTrack(ann), props: { volume: 0.5 } })
  await ben.computer.clock.runAsync('300 ms')
}

test('both halves of a clip that somebody has just cut in two stay whole and move with time that another inserts', async (t) => {
  for (const [cut, at, expected] of [
    [18, 8, [0, 12, 20, 22]],
    [10, 12, [0, 8, 10, 20]],
  ] as const) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    for (const start of [0, 8, 16]) {
      const props = { view: 'arrangement', start, length: 8 }
      await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
    }
    await settle()
    await keepLiveBusy(ann, ben)
    await ann.do.split({ clip: onFirstTrack(ann, 'clip')[Math.floor(cut / 8)]!.id, at: cut })
    // His Live is yet to show it.
    await clock.runAsync('500 ms')
    await ben.do.insertTime({ at, length: 4 })
    await settle()
    assertSameSets(ann, ben)
    const starts = onFirstTrack(ben, 'clip').map(({ props }) => Number(props.start))
    assert.deepEqual(
      starts.sort((a, b) => a - b),
      expected,
    )
  }
})

test("a clip that is cut while its Live carries out others' changes is refused in one with the rest of that gesture", async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  for (const start of [0, 8, 16, 24]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  }
  await settle()
  ben.live.options.slowApplyTicks = 10
  await ann.do.set({ id: track, props: { volume: 0.5 } })
  await clock.runAsync('300 ms')
  await ann.do.set({ id: onFirstTrack(ann, 'clip').at(-1)!.id, props: { start: 40 } })
  await ben.do.insertTime({ at: 4, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  const places = onFirstTrack(ben, 'clip').map(({ props }) => [props.start, props.take])
  assert.deepEqual(
    places,
    [0, 8, 16, 40].map((start) => [start, undefined]),
  )
})

test('notes that are edited where somebody cuts their clip in two, or consolidates its end, are heard in the new clip', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  for (const [way, isSeen] of [
    ['split', false],
    ['split', true],
    ['consolidate', false],
    ['consolidate', true],
  ] as const) {
    const notes = [61, 62].map((pitch, place) => ({ pitch, start: 5 + place, duration: 1 }))
    const track = firstTrack(ann)
    const add = (start: number) =>
      ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 }, notes })
    const clip = await add(0)
    await add(8)
    await settle()
    if (way === 'split') await ann.do.split({ clip, at: 4 })
    else await ann.do.consolidate({ track, at: 4, length: 8 })
    const { client, sync } = ben.session
    // He has it then, but his Live is yet to show it.
    if (isSeen) await clock.until(() => client.doc.get(sync.ids.toDoc(clip))?.props.length === 4)
    const [whole] = onFirstTrack(ben, 'clip')
    const [low, high] = ben.live.set.tree.children(whole!.id, 'note')
    await ben.do.notes({
      clip: whole!.id,
      add: [{ props: { pitch: 63, start: 7, duration: 1 } }],
      modify: [{ id: high!.id, props: { pitch: 64 } }],
      remove: [low!.id],
    })
    await settle()
    assertSameSets(ann, ben)
    const { tree } = ann.live.set
    const pitches = onFirstTrack(ann, 'clip')
      .filter(({ props }) => Number(props.start) >= 4)
      .sort((a, b) => Number(a.props.start) - Number(b.props.start))
      .map(({ id }) => tree.children(id, 'note').map((one) => Number(one.props.pitch)))
      .map((inClip) => inClip.sort((a, b) => a - b).join())
    // The other loop stays as it was.
    assert.deepEqual(pitches, ['63,64', '61,62'], way)
    for (const { id } of onFirstTrack(ann, 'clip')) await ann.do.erase({ id })
  }
})

test('a clip that somebody mutes and automates while somebody else cuts it in two changes as a whole', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  for (const [place, [ways, isCutLast]] of [
    [[20, 200], false] as const,
    [[200, 20], false] as const,
    // She has it then, but her Live is yet to show it.
    [[20, 20], true] as const,
  ].entries()) {
    const props = { view: 'arrangement', start: 8 * place, length: 8 }
    const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
    await settle()
    for (const [i, { computer }] of [ann, ben].entries())
      computer.network.latency = [ways[i]!, ways[i]!]
    const split = () => ann.do.split({ clip, at: 8 * place + 4 })
    if (!isCutLast) await split()
    const { id } = onFirstTrack(ben, 'clip').at(-1)!
    await ben.do.set({ id, props: { muted: true } })
    await ben.do.draw({ id, target: 'mixer:volume', points: [[6, 0.5]] })
    const { client, sync } = ann.session
    if (isCutLast) {
      await clock.until(() => client.doc.get(sync.ids.toDoc(clip))?.props.muted === true)
      await split()
    }
    await settle()
    assertSameSets(ann, ben)
    const { tree } = ann.live.set
    const pieces = onFirstTrack(ann, 'clip').filter((one) => Number(one.props.start) >= 8 * place)
    const changes = pieces.map(({ id: piece, props: { muted } }) => [
      muted,
      tree.lane(piece, 'mixer:volume')?.points.at(-1),
    ])
    const changed = [true, [6, 0.5]]
    assert.deepEqual(changes, [changed, changed])
  }
})

test('what somebody does to an audio clip that others cut or consolidate is heard in all of it and in no other loop, or they are told', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = await ben.do.addTracks({ kind: 'audio' })
  const path = ben.computer.writeFile('loop.wav', 'a loop')
  for (const start of [0, 8])
    await ben.do.addClips({ track, props: { view: 'arrangement', start, length: 8 }, path })
  await settle()
  const clipsOf = ({ live: { set } }: Musician) =>
    set.tree
      .children(set.tree.order('tracks').at(-1)!, 'clip')
      .sort((a, b) => Number(a.props.start) - Number(b.props.start))
  const heard = () => clipsOf(ann).map(({ props }) => [props.start, props.pitchCoarse, props.warps])
  const before = heard()[1]![2]!
  const consolidate = (at: number) =>
    ann.do.consolidate({ track: clipsOf(ann)[0]!.parent!, at, length: 8 })

  await keepLiveBusy(ann, ben)
  await ann.do.split({ clip: clipsOf(ann)[0]!.id, at: 4 })
  await clock.runAsync('200 ms')
  const warps = [
    [0, 0],
    [2, 1.5],
    [8, 4],
  ]
  await ben.do.set({ id: clipsOf(ben)[0]!.id, props: { pitchCoarse: 5, warps } })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(heard(), [
    [0, 5, warps],
    [4, 5, warps],
    [8, 0, before],
  ])

  await ben.do.set({ id: clipsOf(ben)[1]!.id, props: { pitchCoarse: 7 } })
  await consolidate(6)
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(
    heard().map(([start, pitch]) => [start, pitch]),
    [
      [0, 5],
      [4, 7],
      [6, 0],
      [14, 0],
    ],
  )

  await ben.do.draw({ id: clipsOf(ben)[2]!.id, target: 'mixer:volume', points: [[1, 0.5]] })
  await consolidate(6)
  await settle()
  assertSameSets(ann, ben)
  assert.ok(codes(ben).includes('change_undone'))
})

test('whoever edits a clip that their Live still shows cut leaves the rest of it', async (t) => {
  type Edit = (hand: Musician['do'], id: string) => Promise<unknown>
  const edits: [Edit, string[]][] = [
    [(hand, id) => hand.set({ id, props: { length: 3 } }), ['0,3', '4,4']],
    [(hand, clip) => hand.split({ clip, at: 3 }), ['0,3', '3,1', '4,4']],
    [(hand, id) => hand.erase({ id }), ['4,4']],
  ]
  for (const [edit, expected] of edits) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const props = { view: 'arrangement', length: 8 }
    const notes = [{ pitch: 60 }]
    const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes })
    await ann.do.split({ clip, at: 4 })
    await settle()
    await keepLiveBusy(ann, ben)
    await clock.finish(ann.session.undo.undoStep())
    const { id } = onFirstTrack(ben, 'clip')[0]!
    await clock.runAsync('500 ms')
    await edit(ben.do, id)
    await settle()
    const places = (): [start: number, length: number][] =>
      onFirstTrack(ann, 'clip').map(({ props }) => [Number(props.start), Number(props.length)])
    assertSameSets(ann, ben)
    assert.deepEqual(places().map(String).sort(), expected)
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    assertSameSets(ann, ben)
    // All is heard again, in one or in the two that his Live had.
    const beats = places().map(([, length]) => length)
    assert.equal(
      beats.reduce((sum, length) => sum + length),
      8,
    )
  }
})

test('whoever cuts a clip in two where others have just trimmed and dragged it keeps all of it', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 16, length: 8 }
  const notes = [{ pitch: 60, start: 3 }]
  const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes })
  await settle()
  await keepLiveBusy(ann, ben)
  await ann.do.crop({ clip, at: 18, length: 6 })
  await ann.do.set({ id: clip, props: { start: 8 } })
  await clock.runAsync('500 ms')
  await ben.do.split({ clip: onFirstTrack(ben, 'clip')[0]!.id, at: 20 })
  await settle()
  assertSameSets(ann, ben)
  const places = onFirstTrack(ann, 'clip').map((one) => [one.props.start, one.props.length])
  assert.deepEqual(
    new Set(places),
    new Set([
      [8, 2],
      [10, 4],
    ]),
  )
})

test('whoever cuts in two what others have just cut off keeps all of it, however slow their Live is', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 0, length: 8 }
  const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes: [{ pitch: 60 }] })
  await settle()
  ben.live.options.slowApplyTicks = 14
  await ann.do.split({ clip, at: 4 })
  await clock.runAsync('500 ms')
  const cutOff = onFirstTrack(ben, 'clip').find(({ props: { start } }) => start === 4)!
  await ben.do.split({ clip: cutOff.id, at: 6 })
  await settle()
  const starts = onFirstTrack(ann, 'clip').map((one) => one.props.start)
  assert.deepEqual(new Set(starts), new Set([0, 4, 6]))
})

test('what somebody puts into a track or a clip that their busy Live has just got from others stays there', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  ben.live.options.slowApplyTicks = 14
  const addClip = (who: Musician, track: string) =>
    who.do.addClips({ track, props: { view: 'arrangement', length: 8 } })
  await ann.do.addTracks({ index: 0 })
  await clock.runAsync('500 ms')
  await addClip(ben, firstTrack(ben))
  await settle()
  await addClip(ann, tracksOf(ann)[1]!)
  await clock.runAsync('500 ms')
  const [clip] = ben.live.set.tree.children(tracksOf(ben)[1]!, 'clip')
  await ben.do.notes({ clip: clip!.id, add: [{ props: { pitch: 60 } }] })
  await settle()
  assertSameSets(ann, ben)
  const { tree } = ann.live.set
  assert.equal(onFirstTrack(ann, 'clip').length, 1)
  const [there] = tree.children(tracksOf(ann)[1]!, 'clip')
  assert.equal(tree.children(there!.id, 'note').length, 1)
})

test('whoever cuts a clip in two that their Live is yet to show as others left it cuts what is there, or is told', async (t) => {
  type Edit = (hand: Musician['do'], id: string) => Promise<unknown>
  const split: Edit = (hand, clip) => hand.split({ clip, at: 4 })
  const edits: [Edit, left: string, cut: string, cuts?: Edit][] = [
    [(hand, id) => hand.set({ id, props: { start: 10 } }), '10,8', '10,4 14,4'],
    // Live puts the new clip into what it cuts.
    [
      (hand, clip) => hand.split({ clip, at: 6 }),
      '0,6 6,2',
      '4,2 6,2',
      (hand, clip) => hand.crop({ clip, at: 4, length: 4 }),
    ],
    [(hand, clip) => hand.crop({ clip, at: 2, length: 4 }), '2,4', '2,2 4,2'],
    [(hand, clip) => hand.crop({ clip, at: 6, length: 2 }), '6,2', '6,2'],
    [(hand, id) => hand.set({ id, props: { start: 2, length: 3 } }), '2,3', '2,3'],
    [(hand, id) => hand.erase({ id }), '', ''],
  ]
  for (const [edit, left, cut, cuts = split] of edits) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const props = { view: 'arrangement', length: 8 }
    const notes = [{ pitch: 60 }]
    const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes })
    await settle()
    await keepLiveBusy(ann, ben)
    await edit(ann.do, clip)
    await clock.runAsync('500 ms')
    await cuts(ben.do, onFirstTrack(ben, 'clip')[0]!.id)
    await settle()
    const places = (): string =>
      onFirstTrack(ann, 'clip')
        .map(({ props }) =>
          props.take ? 'in a lane' : `${Number(props.start)},${Number(props.length)}`,
        )
        .join(' ')
    assertSameSets(ann, ben)
    assert.equal(places(), cut)
    assert.deepEqual(codes(ben), cut === left ? ['change_undone'] : [])
    if (cut === left) continue
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    assertSameSets(ann, ben)
    assert.equal(places(), left)
  }
})

test('what somebody makes while their busy Live does something else for the app reaches the others', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', length: 8 }
  await ann.do.addClips({ track: firstTrack(ann), props })
  ann.session.setSwitch('play', true)
  await settle()
  ben.live.options.slowApplyTicks = 40
  for (const [place, ask] of [
    () => ben.session.undo.undoStep(),
    () => ann.do.play({ at: 0 }),
  ].entries()) {
    const asked: Promise<unknown> = ask()
    await clock.runAsync('300 ms')
    await ben.do.split({ clip: onFirstTrack(ben, 'clip')[0]!.id, at: 4 / (1 + place) })
    await clock.finish(asked)
    await settle()
    assertSameSets(ann, ben)
    assert.equal(onFirstTrack(ann, 'clip').length, 2 + place)
  }
})

test('what somebody undoes of a clip that waited for their take leaves it as others had trimmed it', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('vocals.wav', 'vocals')
  const props = { view: 'arrangement', start: 100, length: 8 }
  const clip = await ann.do.addClips({ track, props, path })
  await settle()
  const there = tracksOf(ben).at(-1)!
  const { id } = ben.live.set.tree.children(there, 'clip')[0]!
  const take = await ben.do.record({ track: there })
  await clock.runAsync('1 s')
  await ann.do.set({ id: clip, props: { length: 3 } })
  await clock.runAsync('2 s')
  await ben.do.drag({ id, key: 'length', values: [9, 10] })
  await clock.runAsync('5 s')
  await ben.do.finishTake({ clip: take, seconds: 8 })
  await settle()
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ann.live.set.get(clip).props.length, 3)
})

test('a clip that two people split at one beat is split once', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', length: 8 }
  const notes = [{ pitch: 60, start: 0, duration: 8 }]
  const clip = await ann.do.addClips({ track: firstTrack(ann), props, notes })
  await settle()
  await ann.do.split({ clip, at: 4 })
  const { client, sync } = ben.session
  await clock.until(() => client.doc.get(sync.ids.toDoc(clip))?.props.length === 4)
  await ben.do.split({ clip: onFirstTrack(ben, 'clip')[0]!.id, at: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(
    onFirstTrack(ben, 'clip').map((one) => one.props.length),
    [4, 4],
  )
})

test('a take, its track and its scene outlast a delete that comes during the recording', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio', name: 'Voice' })
  const [scene] = ann.live.set.tree.order('scenes')
  await ann.do.load({ track, device: 'Reverb' })
  await settle()
  const clip = await ann.do.record({ track, scene: scene! })
  await clock.runAsync('4 s')
  await ben.do.erase({ id: tracksOf(ben).at(-1)! })
  await ben.do.erase({ id: ben.live.set.tree.order('scenes')[0]! })
  await clock.runAsync('4 s')
  await ann.do.finishTake({ clip, seconds: 8 })
  await settle()
  assertSameSets(ann, ben)
  const inside = ben.live.set.tree.children(tracksOf(ben).at(-1)!)
  assert.deepEqual(
    inside.map(({ type, props }) => [type, props.length ?? props.name]),
    [
      ['device', 'Reverb'],
      ['clip', 16],
    ],
  )
})

test('a take under way outlasts its track, deleted by others while the app was away', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const clip = await ann.do.record({ track })
  await clock.runAsync('4 s')
  await clock.finish(ann.kill())
  await ben.do.erase({ id: tracksOf(ben).at(-1)! })
  await clock.runAsync('4 s')
  await clock.finish(ann.join())
  await clock.runAsync('4 s')
  await ann.do.finishTake({ clip, seconds: 12 })
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ben.live.set.tree.children(tracksOf(ben).at(-1)!, 'clip').length, 1)
})

test('a take that is still on its way outlasts its track, which looks empty to others', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'audio', name: 'Voice' })
  await settle()
  ann.computer.network.bytesPerSecond = 20_000
  await ann.do.finishTake({ clip: await ann.do.record({ track }), seconds: 30 })
  await clock.runAsync('20 s')
  await ben.do.erase({ id: tracksOf(ben).at(-1)! })
  await settle()
  ann.computer.network.bytesPerSecond = Infinity
  ann.session.sync.conflicts.keep('mine', 1)
  await settle()
  const hasTake = () => ben.live.set.tree.children(tracksOf(ben).at(-1)!, 'clip').length === 1
  await clock.until(hasTake, '2 min')
  await settle()
  assertSameSets(ann, ben)
})

test('a clip drawn over one that a collaborator is moving stands beside it in every Set', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const draw = (start: number) =>
    ann.do.addClips({ track: firstTrack(ann), props: { view: 'arrangement', start, length: 4 } })
  await draw(0)
  await settle()
  await ben.do.set({ id: onFirstTrack(ben, 'clip')[0]!.id, props: { start: 9 } })
  await clock.until(() => onFirstTrack(ann, 'clip')[0]!.props.start === 9)
  // Her Live cuts the first clip, and his lease keeps its start.
  await draw(8)
  await settle(30)
  assertSameSets(ann, ben)
  assert.equal(onFirstTrack(ann, 'clip').length, 2)
})

for (const restarts of [false, true]) {
  test(`two returns made at once have the same send switches in every Set${restarts ? ', also when both Lives restart then' : ''}`, async (t) => {
    const { ann, ben, clock, settle, musicians } = await band(t, {
      people: { ann: ONE_TRACK, ben: {} },
    })
    ben.computer.network.latency = [400, 400]
    await clock.finish(Promise.all(musicians.map(({ live }) => live.do.add({ type: 'return' }))))
    await clock.runAsync('3 s')
    for (const one of restarts ? musicians : []) {
      await one.do.save({ path: join(one.computer.homeDir, 'Song.als') })
      await clock.finish(one.restartLive())
    }
    await settle(restarts ? 30 : undefined)
    assertSameSets(ann, ben)
  })
}

test('a clip that a collaborator moved out of a track outlives that track, deleted a moment later', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const scene = ann.live.set.tree.order('scenes')[0]!
  const clip = await ann.do.addClips({ track: firstTrack(ann), props: { view: 'session', scene } })
  await settle()
  const arrived = new Promise((resolve) => ben.session.client.on('change', resolve))
  await ann.do.move({ id: clip, track: tracksOf(ann)[1]!, scene })
  await clock.finish(arrived.then(() => ben.live.do.erase({ id: firstTrack(ben) })))
  await settle()
  assertSameSets(ann, ben)
  assert.equal(onFirstTrack(ben, 'clip').length, 1)
})

for (const isKnown of [false, true]) {
  const when = isKnown ? 'while its removal waits for their pause' : 'before they hear of that'
  test(`what a person drags out of a track that somebody deletes stays for everyone, ${when}`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
    const [track, other] = tracksOf(ann) as [string, string]
    const scene = ann.live.set.tree.order('scenes')[0]!
    const inSlot = { track, props: { view: 'session', scene }, notes: [{ pitch: 60 }] }
    const inTime = { track, props: { view: 'arrangement', start: 4, length: 4 } }
    const ids = [
      await ann.do.addClips(inSlot),
      await ann.do.addClips(inTime),
      await ann.do.load({ track, device: 'Operator' }),
    ]
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [300, 300]
    if (isKnown) ben.live.inputTracker.hold()
    await clock.finish(ann.live.do.erase({ id: track }))
    await clock.runAsync(isKnown ? 900 : 300)
    const idAt = (id: string): string => ben.session.sync.ids.toLive(id)
    for (const id of ids) {
      await clock.finish(ben.live.do.move({ id: idAt(id), track: idAt(other) }))
    }
    ben.live.inputTracker.release()
    await settle()
    assertSameSets(ann, ben)
    const { tree } = ann.live.set
    assert.deepEqual(
      ids.map((id) => tree.get(id)?.parent),
      [other, other, other],
    )
    assert.equal(tree.children(ids[0]!, 'note').length, 1)
  })
}

test('what a person made in a track that was gone, and dragged out before they heard of that, is shared where it is', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const [track, other] = tracksOf(ben) as [string, string]
  ben.computer.network.freeze()
  const props = { view: 'arrangement', start: 4, length: 4 }
  const made = [
    await ben.do.load({ track, device: 'Operator' }),
    await ben.do.addClips({ track, props, notes: [{ pitch: 60 }] }),
  ]
  await clock.runAsync('2 s')
  for (const id of made) await ben.do.move({ id, track: other })
  await ann.do.erase({ id: firstTrack(ann) })
  await clock.runAsync('2 s')
  ben.computer.network.restore()
  await settle()
  assertSameSets(ann, ben)
  assert.equal(onFirstTrack(ann, 'device').length, 1)
  const [clip] = onFirstTrack(ann, 'clip')
  assert.equal(ann.live.set.tree.children(clip!.id, 'note').length, 1)
  assert.deepEqual(codes(ben), [])
})

test("a device's move that is undone brings its envelope back for everyone", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: { live: { tracks: 2 } }, ben: {} } })
  const track = firstTrack(ann)
  const device = await ann.do.load({ track, device: 'Reverb' })
  const scene = ann.live.set.tree.order('scenes')[0]!
  const clip = await ann.do.addClips({ track, props: { view: 'session', scene } })
  await ann.do.draw({ id: clip, target: `${device}:1`, points: [[0, 0.5]] })
  await settle()
  await ann.do.move({ id: device, track: tracksOf(ann)[1]! })
  await settle()
  await ann.do.undo()
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(codes(ann), [])
})

test('an envelope that a collaborator removed can be drawn again', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const scene = ann.live.set.tree.order('scenes')[0]!
  await ann.do.addClips({ track: firstTrack(ann), props: { view: 'session', scene } })
  const draw = async (musician: Musician, points: number[][] | null): Promise<void> => {
    await settle()
    const id = onFirstTrack(musician, 'clip')[0]!.id
    await musician.do.draw({ id, target: 'mixer:volume', points })
  }
  await draw(ann, [[0, 0.5]])
  await draw(ann, null)
  await draw(ben, [[1, 0.25]])
  await settle()
  assertSameSets(ann, ben)
})

test('a clip moves to a new track and into a scene that is taken on its old one', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const [first, second] = ann.live.set.tree.order('scenes') as [string, string]
  const draw = (scene: string) =>
    ann.do.addClips({ track: firstTrack(ann), props: { view: 'session', scene } })
  const id = await draw(first)
  await draw(second)
  await settle()
  ben.computer.network.cut()
  await ann.do.move({ id, track: await ann.do.addTracks({ kind: 'midi' }), scene: second })
  await settle()
  ben.computer.network.restore()
  await settle(40)
  assertSameSets(ann, ben)
  assert.deepEqual(codes(ben), [])
})

test('a clip crosses to the only free slot of another track, past clips in both its ways', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: { live: { tracks: 2 } }, ben: {} } })
  const [from, to] = tracksOf(ann) as [string, string]
  const scenes = ann.live.set.tree.order('scenes')
  const draw = (track: string, scene: string) =>
    ann.do.addClips({ track, props: { view: 'session', scene } })
  const id = await draw(from, scenes[0]!)
  await draw(from, scenes[1]!)
  for (const scene of scenes) if (scene !== scenes[1]) await draw(to, scene)
  await settle()
  await ann.do.move({ id, track: to, scene: scenes[1]! })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(codes(ben), [])
})

test('clips that changed places in a full Session view do so here, whatever stands in their ways', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: { live: { tracks: 6 } }, ben: {} } })
  const random = seededRandom(1)
  const clips = () => [...ann.live.set.tree.all()].filter(({ type }) => type === 'clip')
  const slotOf = (track: unknown, scene: unknown): string => JSON.stringify([track, scene])
  const slots = tracksOf(ann).flatMap((track) =>
    ann.live.set.tree.order('scenes').map((scene) => ({ track, scene })),
  )
  for (const { track, scene } of slots.slice(3))
    await ann.do.addClips({ track, props: { view: 'session', scene } })
  await settle()
  ben.computer.network.cut()
  for (let moves = 0; moves < 30; moves++) {
    const taken = new Set(clips().map(({ parent, props }) => slotOf(parent, props.scene)))
    const free = slots.filter(({ track, scene }) => !taken.has(slotOf(track, scene)))
    await ann.do.move({ id: random.pick(clips()).id, ...random.pick(free) })
  }
  await settle()
  ben.computer.network.restore()
  await settle(40)
  assertSameSets(ann, ben)
  assert.deepEqual(codes(ben), [])
})

test('what a track that was unfrozen too often refused goes in once it is unfrozen', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  const draw = (start: number) =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 4 } })
  const offline = async (work: () => Promise<unknown>): Promise<void> => {
    ben.computer.network.cut()
    await ann.do.set({ id: track, props: { frozen: false } })
    await work()
    await ann.do.set({ id: track, props: { frozen: true } })
    await settle(5)
    ben.computer.network.restore()
    await settle(40)
  }
  for (const start of [0, 4, 8, 12, 16]) await offline(() => draw(start))
  const told = ben.problems.filter(({ code }) => code === 'frozen')
  assert.deepEqual(
    told.map(({ message }) => /^“.*” is frozen in your Live/.test(message)),
    [true],
  )
  await ann.do.set({ id: track, props: { frozen: false } })
  await settle()
  assertSameSets(ann, ben)
})

test("what Live still reports of a clip that the app's undo deleted doesn't bring it back", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const props = { view: 'arrangement', start: 0, length: 4 }
  const id = await ann.do.addClips({ track: firstTrack(ann), props })
  await settle()
  // As an Undo does that can't go through Live.
  ann.session.sync['workers'].gate.applyEdits([{ op: 'delete', id }])
  await ann.do.set({ id, props: { muted: true } })
  await settle()
  assert.deepEqual(onFirstTrack(ben, 'clip'), [])
  assertSameSets(ann, ben)
})

test('a clip that another one cuts on its way keeps its length when it is moved in the same run', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const track = firstTrack(ann)
  const clipAt = (start: number) =>
    ann.do.addClips({ track, props: { view: 'arrangement', start, length: 4 } })
  const [first, second] = [await clipAt(12), await clipAt(8)]
  await settle()
  ann.session.sync['workers'].gate.applyEdits([
    { op: 'set', id: first, props: { start: 6 } },
    { op: 'set', id: second, props: { start: 10, startMarker: 2 } },
  ])
  await settle()
  assert.deepEqual(
    onFirstTrack(ben, 'clip').map(({ props }) => [props.start, props.length]),
    [
      [6, 4],
      [10, 4],
    ],
  )
  assertSameSets(ann, ben)
})

test('of two groups that are dragged into each other at once one holds the other', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const groups: string[] = []
  for (const id of tracksOf(ann)) groups.push(await ann.do.group({ tracks: [id] }))
  await settle()
  const [first, second] = groups as [string, string]
  const ids = (musician: Musician, id: string): string =>
    musician.session.sync.ids.toLive(ann.session.sync.ids.toDoc(id))
  await clock.finish(
    Promise.all([
      ann.live.do.move({ id: first, group: second }),
      ben.live.do.move({ id: ids(ben, second), group: ids(ben, first) }),
    ]),
  )
  await settle(30)
  assertSameSets(ann, ben)
})

test('a group that Live refused, as the person had just put one of its tracks into another, is made after all', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 3 } }, ben: {} },
  })
  const [one, two, three] = tracksOf(ann) as [string, string, string]
  const shared = ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(two))
  const last = ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(three))
  void ann.live.do.hang({ ms: 1000 })
  void ben.live.do.hang({ ms: 3000 })
  await clock.finish(ann.live.do.group({ tracks: [one, two] }))
  await clock.runAsync('2 s')
  await clock.finish(ben.live.do.group({ tracks: [shared, last] }))
  await settle(30)
  assertSameSets(ann, ben)
  assert.equal(tracksOf(ben).length, 5)
})

test('a new group goes from the session if somebody whose Live lacks it takes its only track out', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const track = firstTrack(ann)
  const group = await ann.do.group({ tracks: [track] })
  await settle()
  const shared = ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(group))
  void ben.live.do.hang({ ms: 3000 })
  await clock.finish(ann.live.do.group({ tracks: [track] }))
  await clock.runAsync('2 s')
  await clock.finish(ben.live.do.ungroup({ id: shared }))
  await settle(30)
  assertSameSets(ann, ben)
  assert.equal(ann.session.client.doc.children('song', 'track').length, tracksOf(ann).length)
  assert.deepEqual(codes(ann), [])
})

test('a clip stays if the one that is dropped on it was just dragged elsewhere', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
  const scenesOf = ({ live }: Musician): readonly string[] => live.set.tree.order('scenes')
  for (const [place, name] of ['Verse', 'Chorus'].entries()) {
    const props = { view: 'session', scene: scenesOf(ann)[place]!, name }
    await ann.do.addClips({ track: firstTrack(ann), props })
  }
  await settle()
  const drag = async (who: Musician, place: number): Promise<void> => {
    const { id } = onFirstTrack(who, 'clip').find(({ props }) => props.name === 'Verse')!
    await who.do.move({ id, scene: scenesOf(who)[place]! })
  }
  await drag(ann, 2)
  await clock.runAsync(200)
  await drag(ben, 1)
  await settle()
  assertSameSets(ann, ben)
  const names = onFirstTrack(ann, 'clip').map(({ props }) => props.name)
  assert.deepEqual(new Set(names), new Set(['Chorus', 'Verse']))
})

test('a track is routed to another one everywhere, whose delete is undone that crossed the routing', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const target = await ann.do.addTracks({ kind: 'audio' })
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  const docId = ann.session.sync.ids.toDoc(target)
  const deleted = ben.session.sync.ids.toLive(docId)
  const props = { outType: `t:${target}` }
  await clock.finish(
    Promise.all([ben.live.do.erase({ id: deleted }), ann.live.do.set({ id: track, props })]),
  )
  await settle(3)
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  const { outType } = ann.live.set.get(track).props
  assert.equal(outType, `t:${ann.session.sync.ids.toLive(docId)}`)
})

test('a clip stays that is dragged to another slot as somebody puts one into its former slot', async (t) => {
  for (const [delay, isNew] of [[-200], [-100], [100], [-100, true], [200, true], [270, true]] as [
    number,
    boolean?,
  ][]) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const scenesOf = ({ live }: Musician): readonly string[] => live.set.tree.order('scenes')
    while (scenesOf(ann).length < 3) await ann.do.add({ type: 'scene' })
    const add = async (name: string, place: number, wait = 0): Promise<void> => {
      await pause(clock, Math.max(0, wait))
      const props = { view: 'session', scene: scenesOf(ann)[place]!, name }
      await ann.do.addClips({ track: firstTrack(ann), props, notes: [{}] })
    }
    await clock.finish(add('Verse', 0))
    if (!isNew) await clock.finish(add('Chorus', 1))
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
    const drag = async (who: Musician, name: string, place: number, wait: number) => {
      await pause(clock, Math.max(0, wait))
      const { id } = onFirstTrack(who, 'clip').find(({ props }) => props.name === name)!
      await who.do.move({ id, track: firstTrack(who), scene: scenesOf(who)[place]! })
    }
    const fill = isNew ? add('Chorus', 0, -delay) : drag(ann, 'Chorus', 0, -delay)
    await clock.finish(Promise.all([drag(ben, 'Verse', 2, delay), fill]))
    await settle()
    assertSameSets(ann, ben)
    const places = onFirstTrack(ann, 'clip').map(({ id, props }) => {
      const notes = ann.live.set.tree.children(id, 'note').length
      return `${props.name as string} ${scenesOf(ann).indexOf(props.scene as string)} ${notes}`
    })
    assert.deepEqual(places.toSorted(), ['Chorus 0 1', 'Verse 2 1'], `${delay} ms`)
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    assert.equal(onFirstTrack(ann, 'clip').length, 2, `${delay} ms, undone`)
  }
})

for (const isDragged of [true, false])
  test(`as somebody deletes a group, ${isDragged ? 'a track stays that is dragged into it' : 'a clip that is drawn in it is told'}`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 4 } }, ben: {} },
    })
    const [one, two, lead, last] = tracksOf(ann) as [string, string, string, string]
    // Unnamed tracks would be looked at anyway, as their numbers change.
    for (const id of [lead, last]) await ann.do.rename({ id, name: 'Lead' })
    await ann.do.addClips({ track: lead, props: { view: 'arrangement' }, notes: [{ pitch: 60 }] })
    await ann.do.group({ tracks: [one, two] })
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [10, 10]
    const [group, track, , dragged] = tracksOf(ben) as [string, string, string, string]
    const late = async (): Promise<unknown> => {
      // Just before Ben's Live gets the delete.
      await pause(clock, 80)
      return isDragged
        ? ben.do.move({ id: dragged, before: track, group })
        : ben.do.addClips({ track, props: { view: 'arrangement' } })
    }
    await clock.finish(Promise.all([ann.do.erase({ id: tracksOf(ann)[0]! }), late()]))
    await settle()
    assertSameSets(ann, ben)
    assert.equal(tracksOf(ben).length, 2)
    assert.deepEqual(codes(ben), isDragged ? [] : ['change_undone'])
  })

test('Session clips that two people drag or copy at once all stay, wherever they cross', async (t) => {
  for (const isCopied of [false, true]) {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 2 } }, ben: {} },
    })
    const slotOf = ({ live: { set } }: Musician, track: number, scene: number) => ({
      track: set.tree.order('tracks')[track]!,
      scene: set.tree.order('scenes')[scene]!,
    })
    const clipsOf = ({ live: { set } }: Musician) =>
      [...set.tree.all()].filter(({ type }) => type === 'clip')
    const idOf = (who: Musician, name: string): string =>
      clipsOf(who).find(({ props }) => props.name === name)!.id
    while (ann.live.set.tree.order('scenes').length < 3) await ann.do.add({ type: 'scene' })
    for (const [name, at] of [
      ['Verse', slotOf(ann, 0, 0)],
      ['Chorus', slotOf(ann, 0, 2)],
      ['Other', slotOf(ann, 1, 0)],
    ] as const) {
      const props = { view: 'session', scene: at.scene, name }
      await ann.do.addClips({ track: at.track, props })
    }
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [10, 10]
    const acts = isCopied
      ? [
          // To another track, past the slot that the copy fills.
          ann.do.move({ id: idOf(ann, 'Verse'), ...slotOf(ann, 1, 1) }),
          pause(clock, 70).then(() => ben.do.duplicate({ id: idOf(ben, 'Verse') })),
        ]
      : [
          ann.do.move({ id: idOf(ann, 'Verse'), ...slotOf(ann, 0, 2) }),
          ben.do.move({ id: idOf(ben, 'Chorus'), ...slotOf(ben, 0, 0) }),
        ]
    await clock.finish(Promise.all(acts))
    await settle()
    assertSameSets(ann, ben)
    const names = clipsOf(ben).map(({ props }) => props.name as string)
    const copies = isCopied ? ['Verse'] : []
    assert.deepEqual(names.toSorted(), ['Chorus', 'Other', 'Verse', ...copies])
  }
})

test('the end of a clip that Live is yet to show cut in two is cut where that plays now, and told to whoever trims it', async (t) => {
  for (const isTrimmed of [false, true]) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: ONE_TRACK, ben: {} } })
    const add = (who: Musician, name: string, start: number) =>
      who.do.addClips({
        track: firstTrack(who),
        props: { view: 'arrangement', start, length: 8, name },
        notes: [{}],
      })
    await add(ann, 'Verse', 0)
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
    const split = ben.do.split({ clip: onFirstTrack(ben, 'clip')[0]!.id, at: 3 })
    const edit = async (): Promise<void> => {
      await pause(clock, 250)
      if (!isTrimmed) await add(ann, 'Chorus', 6)
      else await ann.do.set({ id: onFirstTrack(ann, 'clip')[0]!.id, props: { length: 6 } })
    }
    await clock.finish(Promise.all([split, edit()]))
    await settle()
    assertSameSets(ann, ben)
    const spans = onFirstTrack(ann, 'clip').map(
      ({ props }) =>
        `${props.take ? 'taken' : 'song'} ${Number(props.start)} ${Number(props.length)}`,
    )
    const rest = isTrimmed ? ['song 3 5'] : ['song 3 3', 'song 6 8']
    assert.deepEqual(spans.toSorted(), ['song 0 3', ...rest])
    assert.deepEqual(codes(ann), isTrimmed ? ['change_undone'] : [])
  }
})
