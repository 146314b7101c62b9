import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { existsSync, readFileSync, readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ReplaceAsk } from '../../app/engine/session/index.ts'
import { assertSameSets, band, differences } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { PLUGINS } from './contents.testing.ts'
import { CONTENTS, heard, onDrive } from './drive.testing.ts'
import { conflictsOf, named, statuses } from './returning.testing.ts'

const firstTrack = ({ live }: Musician): string => live.set.tree.order('tracks')[0]!
const trackNames = ({ live }: Musician): unknown[] =>
  live.set.tree.order('tracks').map((id) => live.set.get(id).props.name)
const setFileOf = ({ computer }: Musician): string => join(computer.homeDir, 'Song.als')
const commandCount = ({ live }: Musician): number =>
  live.record.filter(({ what }) => what === 'command').length

test('a point follows an edit within 2 s, none is written while idle, and a save has its own', async (t) => {
  const { ann, clock } = await band(t)
  const store = ann.session.store!
  const latest = () => clock.finish(store.loadLatest())
  const idle = await latest()
  await clock.runAsync('1 min')
  equal((await latest())?.id, idle?.id)

  await ann.do.rename({ id: firstTrack(ann), name: 'Lead' })
  await clock.runAsync('2 s')
  const point = await latest()
  equal(point?.prev, idle?.id)
  ok(point?.live.nodes.some(({ props }) => props.name === 'Lead'))

  const path = setFileOf(ann)
  await ann.do.save({ path })
  await clock.runAsync('2 s')
  equal((await clock.finish(store.loadSaved()))?.file?.path, path)
})

test('while the relay is away the reason follows the probes, and the work arrives afterwards', async (t) => {
  const { ann, ben, relay, clock, settle } = await band(t)
  const reasons: unknown[] = []
  ben.session.on('offline', (info) => reasons.push(info?.reason ?? 'back'))
  relay.network.cut()
  await clock.finish(relay.stop())
  relay.network.restore()
  await ben.do.rename({ id: firstTrack(ben), name: 'Offline' })
  await clock.runAsync('40 s')
  await clock.finish(relay.start())
  await settle(30)
  deepEqual(reasons, ['unknown', 'no-network', 'refused', 'back'])
  equal(trackNames(ann)[0], 'Offline')
})

test('a session that the relay refused for good is left at once, whatever is unsent', async (t) => {
  const { ben, clock } = await band(t)
  const { network } = ben.computer
  network.cut()
  await ben.do.rename({ id: firstTrack(ben), name: 'Unsent' })
  await clock.runAsync('1 s')
  ben.session.useKey('withdrawn')
  network.restore()
  await clock.until(() => ben.session.client.status === 'closed')
  ok(ben.session.client.pendingOps > 0)
  await clock.finish(ben.leave(), '1 s')
})

test('a Live that hangs is busy until it answers; one that shows a dialog never is', async (t) => {
  const { ben, clock } = await band(t)
  const busy: boolean[] = []
  ben.session.on('liveBusy', (since) => busy.push(since !== null))
  void ben.live.do.hang({ ms: 8000 })
  await clock.runAsync('12 s')
  deepEqual(busy, [true, false])
  void ben.live.do.dialog({})
  await clock.runAsync('30 s')
  await ben.do.answer({ answer: 'ok' })
  deepEqual(busy, [true, false])
})

test('a dialog in Live holds nobody in the session', async (t) => {
  const { ann, ben, clock } = await band(t)
  void ben.live.do.dialog({})
  const left = ben.session.stop()
  await clock.runAsync('8 s')
  deepEqual(ann.session.client.peers, [])
  await left
})

test('a Live of the wrong version or edition is refused in words, at the start and later', async (t) => {
  const { ben, add, clock, relay } = await band(t)
  const { server, room, editorKey: key } = relay.createSession('Ahead', 'full', 13)
  const cat = await add('cat')
  await rejects(
    clock.finish(cat.join({ link: { server, room, key } })),
    /This session is for Live 13/,
  )
  const lite = await add('lite', { live: { edition: 'lite' } })
  await rejects(clock.finish(lite.join()), { code: 'edition_refused' })

  await ben.do.edition({ product: 'intro' })
  await clock.until(() => ben.session.refusedFor)
  match(ben.session.refusedFor!, /your Live is Intro/)
  equal(ben.session.sync.isReady, false)
  await clock.runAsync('1 s')
  const drawn = ben.live.record.findLast(({ what }) => what === 'presence')?.said
  deepEqual(drawn, { peers: [], avatars: undefined })
})

test('a marked Set without a point is asked about: no leaves it alone, yes keeps a copy', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const path = setFileOf(ben)
  await ben.do.save({ path })
  await clock.finish(ben.leave({ discard: true }))
  await ben.do.addTracks({ name: 'Only here' })
  const [file, commands] = [readFileSync(path), commandCount(ben)]

  ben.agreesToReplace = false
  await rejects(clock.finish(ben.join()), { name: 'ReplaceDeclined' })
  deepEqual([readFileSync(path), commandCount(ben)], [file, commands])

  ben.agreesToReplace = true
  let copy = ''
  await clock.finish(ben.join({ replacing: (ask) => (copy = ask.copy!) }))
  await settle()
  assertSameSets(ann, ben)

  // Not even being removed from the session takes that copy away.
  const { dir } = ben.session.store!
  await clock.finish(ben.leave({ discard: true }))
  deepEqual(readdirSync(dir), ['returns'])
  ok(existsSync(copy))
  await ben.do.open({ path: copy, save: false })
  ok(trackNames(ben).includes('Only here'))
})

test("Live restarted with the session's Set is paired again; another Set is left alone", async (t) => {
  const people = { ann: { live: { demo: true } }, ben: { platform: 'win32' } } as const
  const { ann, ben, clock, settle } = await band(t, { people })
  await ben.do.save({ path: setFileOf(ben) })
  await settle()
  await ben.do.quit({ save: false })
  await ann.do.addTracks({ name: 'Meanwhile' })
  // Windows opens a file under any case of its name.
  const setFile = join(ben.computer.homeDir, 'SONG.als')
  if (!existsSync(setFile)) symlinkSync(setFileOf(ben), setFile)
  await ben.computer.startLive({ setFile })
  await settle()
  assertSameSets(ann, ben)
  deepEqual(ben.asked, [])

  const changes: unknown[] = []
  ben.session.on('setChanged', ({ previous }) => changes.push(previous))
  await ben.do.open({ save: false })
  const commands = commandCount(ben)
  await ann.do.addTracks({ name: 'Later' })
  await clock.runAsync('2 min')
  deepEqual([changes, commandCount(ben)], [[setFile], commands])
})

test('a stop at any moment of the start ends it at once, and leaves no timer or socket', async (t) => {
  const { ann, add, clock } = await band(t, { people: { ann: { live: { demo: true } } } })
  await clock.finish(ann.leave())
  const ben = await add('ben')
  ben.computer.loopback.latency = [10, 10]
  await clock.runAsync('1 min')
  const timers = clock.pending
  for (let ms = 0; ms <= 700; ms += 20) {
    const session = ben.newSession()
    const start = session.start().catch(() => {})
    await clock.runAsync(ms)
    await clock.finish(Promise.all([ben.leave({ discard: true }), start]), '4 s')
    deepEqual([session.client.status, session.bridge.connected], ['closed', false], `${ms} ms`)
    // A request's time limit runs out by itself, and holds no process.
    await clock.runAsync('31 s')
    equal(
      ben.computer.loopback.connections.size + ben.computer.network.connections.size,
      0,
      `${ms} ms`,
    )
    ok(clock.pending <= timers, `${ms} ms: ${clock.pending - timers} timers are left`)
  }
})

test('solo and starts travel only while their switch is on', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const heard = () => [ben.live.set.get(firstTrack(ben)).props.solo, ben.live.set.ui.playing]
  await ann.do.set({ id: firstTrack(ann), props: { solo: true } })
  await ann.do.play({})
  await clock.runAsync('3 s')
  deepEqual(heard(), [false, false])
  await ann.do.stop()

  for (const name of ['solo', 'play'] as const) ann.session.setSwitch(name, true)
  await settle()
  await ann.do.play({})
  await clock.runAsync('3 s')
  deepEqual(heard(), [true, true])

  await ann.do.stop()
  await clock.runAsync('3 s')
  // Only she records, but Record starts the song too.
  ann.live.set.ui.record(true, true)
  await clock.runAsync('3 s')
  deepEqual([...heard(), ben.live.set.ui.recording], [true, true, false])

  ann.session.setSwitch('metronome', true)
  ben.session.setSwitch('metronome', true)
  ben.session.setSwitch('solo', false)
  await settle()
  deepEqual(ann.session.sync.switches.view(), ben.session.sync.switches.view())
})

test('launches and recordings follow their switch, and two close launches end alike', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const scenes = ({ live }: Musician) => live.set.tree.order('scenes')
  const spies = [ann, ben].map(({ live }) => t.mock.method(live.set.ui, 'launch'))
  const lastFired = () =>
    [ann, ben].map((who, i) => scenes(who).indexOf(spies[i]!.mock.calls.at(-1)?.arguments[1] ?? ''))
  const launch = (who: Musician, scene: number) =>
    who.do.launch({ what: 'scene', id: scenes(who)[scene]! })
  const recordingIsFollowed = async (): Promise<boolean> => {
    const clip = await ann.do.record({ track: await ann.do.addTracks({ kind: 'audio' }) })
    await clock.runAsync('2 s')
    const { recording } = ben.live.set.ui
    await ann.do.finishTake({ clip, seconds: 2 })
    await ann.do.stop()
    await settle()
    return recording
  }

  await launch(ann, 0)
  equal(await recordingIsFollowed(), false)
  deepEqual(lastFired(), [0, -1])

  for (const name of ['launch', 'record'] as const) ann.session.setSwitch(name, true)
  await settle()
  equal(await recordingIsFollowed(), true)
  equal(ben.live.set.ui.recording, false)

  for (const gapMs of [0, 5, 30, 120]) {
    await launch(ben, 1)
    await clock.runAsync(gapMs)
    await launch(ann, 0)
    await clock.runAsync('6 s')
    const [hers, his] = lastFired()
    equal(hers, his, `${gapMs} ms apart`)
  }
})

test('a jam that everyone records together stands in the Arrangement once', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const scenes = ({ live }: Musician) => live.set.tree.order('scenes')
  for (const [place, name] of ['Verse', 'Chorus'].entries()) {
    const id = await ann.do.addClips({
      track: firstTrack(ann),
      props: { view: 'session', scene: scenes(ann)[place]!, name },
      notes: [{ pitch: 60 + place }],
    })
    await ann.do.draw({ id, target: 'mixer:volume', points: [[0, 0.5]] })
  }
  for (const name of ['play', 'launch', 'record'] as const) ann.session.setSwitch(name, true)
  await settle()
  ann.live.set.ui.record(true, true)
  await clock.runAsync('1 s')
  for (const [place, who] of [ben, ann].entries()) {
    await who.do.launch({ what: 'scene', id: scenes(who)[place]! })
    await clock.runAsync('6 s')
  }
  await ann.do.stop()
  await settle()
  assertSameSets(ann, ben)
  const recorded = ben.live.set.tree
    .children(firstTrack(ben), 'clip')
    .filter(({ props }) => props.view === 'arrangement')
  deepEqual(
    recorded.map(({ props }) => [props.name, props.start]),
    [
      ['Verse', 4],
      ['Chorus', 16],
    ],
  )
  // She pressed the wrong key.
  ann.live.set.ui.record(true, true)
  await clock.runAsync('1 s')
  await ann.do.stop()
  await settle()
  equal(ben.live.set.ui.playing, false)
})

test('once whoever pressed Record has left, the jam still stands in the Arrangement once', async (t) => {
  const people = { ann: { live: { tracks: 1 } }, ben: {}, cleo: {}, dan: {} }
  const { ann, ben, clock, settle, musicians } = await band(t, { people })
  const track = firstTrack(ann)
  const scenes = ann.live.set.tree.order('scenes')
  for (const scene of scenes.slice(0, 2))
    await ann.do.addClips({ track, props: { view: 'session', scene }, notes: [{ pitch: 60 }] })
  for (const name of ['play', 'launch', 'record'] as const) ann.session.setSwitch(name, true)
  await settle()
  ben.live.set.ui.record(true, true)
  await clock.runAsync('1 s')
  await ann.do.launch({ what: 'scene', id: scenes[0]! })
  await clock.runAsync('6 s')
  await clock.finish(ben.leave())
  await ann.do.launch({ what: 'scene', id: scenes[1]! })
  await clock.runAsync('6 s')
  await ann.do.stop()
  await settle()
  for (const { live } of musicians.filter(({ inSession }) => inSession)) {
    const clips = live.set.tree.children(live.set.tree.order('tracks')[0]!, 'clip')
    equal(clips.filter(({ props }) => props.view === 'arrangement').length, 2)
  }
})

test('what was played before it was shared, or before its player joined, is followed by nobody', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const playAlone = async (): Promise<void> => {
    await ben.do.launch({ what: 'scene', id: ben.live.set.tree.order('scenes')[0]! })
    await ben.do.stop()
    await clock.runAsync('5 s')
  }
  await playAlone()
  await ann.do.play({ at: 100 })
  const launches = t.mock.method(ann.live.set.ui, 'launch')
  for (const on of [true, false, true]) {
    for (const name of ['play', 'launch'] as const) ann.session.setSwitch(name, on)
    await settle()
    await clock.finish(ben.leave())
    await playAlone()
    await clock.finish(ben.join())
    if (on) await ben.do.select({ trackId: firstTrack(ben) })
    await settle()
  }
  deepEqual([ann.live.set.ui.playing, launches.mock.callCount()], [true, 0])
})

test('launches, jumps and stops at the same time leave the song alike for everybody', async (t) => {
  const group = await band(t, { people: { ann: { live: { tracks: 1 } }, ben: {}, cleo: {} } })
  const { ann, ben, cleo, clock, settle, musicians } = group
  for (const name of ['play', 'launch', 'transport'] as const) ann.session.setSwitch(name, true)
  await settle()
  for (const [at, ms] of [200, 100, 10].entries())
    musicians[at]!.computer.network.latency = [ms, ms]
  const launch = (who: Musician) =>
    who.do.launch({ what: 'scene', id: who.live.set.tree.order('scenes')[0]! })
  const positions = async (): Promise<number[]> => {
    await clock.runAsync('5 s')
    return musicians.map(({ live: { set } }) => (set.ui.playing ? set.ui.position : 0))
  }
  await launch(ann)
  await clock.runAsync('5 s')
  await ann.do.stop()
  await clock.until(() => !ben.live.set.ui.playing)
  await launch(ann)
  await clock.runAsync(20)
  // The others never hear that his song rested.
  await launch(ben)
  const playTogether = async (): Promise<void> => {
    const beats = await positions()
    ok(Math.max(...beats) - Math.min(...beats) < 0.2, beats.join())
  }
  await playTogether()

  await ann.do.jump({ at: 32 })
  await clock.runAsync(20)
  await ben.do.jump({ at: 64 })
  await clock.runAsync(20)
  await cleo.do.play({ at: 8 })
  await playTogether()

  // Ben's jump arrives as she presses Play, and then she launches a scene.
  await ben.do.jump({ at: 64 })
  await clock.runAsync(380)
  await ann.do.play({ at: 24 })
  await clock.runAsync(35)
  await launch(ann)
  await playTogether()

  // Ben hears of it only after Cleo's stop, and her clip starts once more behind it.
  await ann.do.launch({ what: 'stopAll' })
  await clock.runAsync(140)
  await launch(cleo)
  await clock.runAsync(40)
  await cleo.do.stop()
  deepEqual(await positions(), [0, 0, 0])

  // Ben's stop of the clips arrives as she launches: her scene starts once more, behind her own stop.
  await launch(ann)
  await clock.runAsync('5 s')
  await ben.do.launch({ what: 'stopAll' })
  await clock.runAsync(380)
  await launch(ann)
  await clock.runAsync(5)
  await ann.do.stop()
  deepEqual(await positions(), [0, 0, 0])
})

test('undo takes back own steps only, and brings back a track of 6,000 notes', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ name: 'Big' })
  const notes = Array.from({ length: 6000 }, (_, i) => ({
    pitch: i % 100,
    start: Math.floor(i / 100),
    duration: 1,
  }))
  await ann.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 64 }, notes })
  await settle()
  await ann.do.erase({ id: track })
  await settle()
  await ben.do.rename({ id: firstTrack(ben), name: 'Later' })
  await settle()
  const undone = await clock.finish(ann.session.undo.undoStep())
  deepEqual([undone.done, undone.live], [true, undefined])
  await settle()
  deepEqual(differences(ann.live, ben.live), [])
  ok(trackNames(ben).includes('Big') && trackNames(ben).includes('Later'))
  ok([...ben.live.set.tree.all()].filter(({ type }) => type === 'note').length >= 6000)

  await ann.do.rename({ id: firstTrack(ann), name: 'Mine' })
  await settle()
  equal((await clock.finish(ann.session.undo.undoStep())).live, true)
  await settle()
  equal(trackNames(ben)[0], 'Later')
})

test('one Undo takes back the notes that somebody has played, and what they cover, though a knob and others moved meanwhile', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ name: 'Keys' })
  const scene = ann.live.set.tree.order('scenes')[0]!
  const props = { view: 'session', scene, length: 8, looping: true }
  const loop = await ann.do.addClips({ track, props })
  await ann.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 64 } })
  await settle()
  const state = (): unknown[] => {
    const { tree } = ben.live.set
    const clips = tree.children(track, 'clip').map((clip) => {
      const beats = Math.round(Number(clip.props.length))
      return `${tree.children(clip.id, 'note').length} notes in ${beats} beats`
    })
    return [tree.get(track)!.props.pan, ...clips]
  }
  const values = Array.from({ length: 100 }, (_, step) => step / 100)
  for (const into of [{ track }, { clip: loop, stepPerTurn: false }]) {
    const before = state()
    const clip = await ann.do.recordNotes(into)
    await clock.runAsync('2 s')
    const mixed = ben.do.drag({ id: firstTrack(ben), key: 'volume', values })
    for (let pitch = 60; pitch < 80; pitch++) {
      await clock.runAsync('200 ms')
      if (pitch === 65) await ann.do.set({ id: track, props: { pan: 0.5 } })
      await ann.do.playNote({ clip, pitch })
    }
    await clock.finish(mixed)
    await ann.do.finishNotes({ clip })
    await ann.do.stop()
    await settle()
    const played = state()
    for (const expected of [[0, ...played.slice(1)], before]) {
      await clock.finish(ann.session.undo.undoStep())
      await settle()
      deepEqual(state(), expected)
    }
    assertSameSets(ann, ben)
  }
})

test("what Live's own Undo brings back is what it was, and the steps before can be undone", async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const { tree } = ann.live.set
  const [scene] = tree.order('scenes')
  const track = await ann.do.addTracks({ name: 'Lead' })
  for (const _ of ['first', 'second']) await ann.do.load({ track, device: 'Echo' })
  const clip = await ann.do.addClips({
    track,
    props: { view: 'session', scene: scene! },
    notes: [60, 72].map((pitch) => ({ pitch, start: 1 / 3 })),
  })
  for (const target of ['mixer:volume', `${tree.order(`devices:${track}`)[1]}:1`])
    await ann.do.draw({ id: track, target, points: [[0, 0.5]] })
  await settle()
  const { client } = ann.session
  const nodes = () => client.doc.all().map(({ id, parent }) => `${parent} ${id}`)
  const before = nodes().sort()
  const undo = async (): Promise<void> => {
    equal((await clock.finish(ann.session.undo.undoStep())).live, true)
    await settle()
  }
  await ann.do.rename({ id: clip, name: 'Riff' })
  await settle()
  for (const docId of [track, tree.order(`devices:${track}`)[1]!, scene!, clip]) {
    await ann.do.erase({ id: ann.session.sync.ids.toLive(docId) })
    await settle()
    await undo()
    deepEqual(nodes().sort(), before)
    assertSameSets(ann, ben)
  }
  equal(client.doc.get(clip)?.props.name, 'Riff')
  await undo()
  equal(client.doc.get(clip)?.props.name, '')
})

test("what others reorder just before something beside it is deleted stays so when Live's own Undo brings that back", async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ name: 'Lead' })
  const [first, second] = [
    await ann.do.load({ track, device: 'Echo' }),
    await ann.do.load({ track, device: 'Reverb' }),
  ]
  await settle()
  const { tree } = ben.live.set
  await ben.do.move({ id: ben.session.sync.ids.toLive(second), index: 0 })
  await ann.do.erase({ id: first })
  await settle()
  equal((await clock.finish(ann.session.undo.undoStep())).live, true)
  await settle()
  const names = tree.order(`devices:${track}`).map((id) => tree.get(id)!.props.name)
  deepEqual(names, ['Reverb', 'Echo'])
  assertSameSets(ann, ben)
})

test('what Live tells of at once but the session gets later can be undone at once, also with an edit of others on top', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ name: 'Lead' })
  const chains = ['Low', 'High'].map((name) => ({ name, devices: [] }))
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  const { tree } = ann.live.set
  const state = (): unknown => {
    const { inside } = tree.get(tree.order(`devices:${track}`)[0]!)!
    return [tree.get(track)!.props.frozen, inside?.chains?.map(({ name }) => name)]
  }
  const before = state()
  const edits = [
    () => ann.do.eraseChain({ id: rack, chain: '0' }),
    () => ann.do.freeze({ id: track }),
  ]
  for (const [place, edit] of edits.entries()) {
    await clock.finish(edit())
    await ben.do.set({ id: 'song', props: { tempo: 90 + place } })
    await clock.runAsync('500 ms')
    const { done, live } = await clock.finish(ann.session.undo.undoStep())
    deepEqual([done, live], [true, undefined])
    await settle()
    deepEqual(state(), before)
    assertSameSets(ann, ben)
  }
})

test('of two copies made in quick succession, the first keeps its automation when the second is undone', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const { tree } = ann.live.set
  const scene = tree.order('scenes')[0]!
  const [lead, bass] = [await ann.do.addTracks({ name: 'Lead' }), await ann.do.addTracks({})]
  const clip = await ann.do.addClips({ track: lead, props: { view: 'session', scene } })
  const automated = (): number =>
    [...tree.all()].filter(({ type }) => type === 'envelope').length + tree.allLanes().length
  for (const id of [clip, bass]) {
    await ann.do.draw({ id, target: 'mixer:pan', points: [[8, 0.5]] })
    await settle()
    const before = automated()
    await ann.do.duplicate({ id: await ann.do.duplicate({ id }) })
    await clock.runAsync('1 s')
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    equal(automated(), before + 1)
    assertSameSets(ann, ben)
  }
})

test('what somebody makes while an Undo waits for their busy Live stays, and is the next thing to undo', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ name: 'Lead' })
  await ann.do.rename({ id: track, name: 'Bass' })
  // So that Live's own Undo can't take it back.
  await ben.do.set({ id: 'song', props: { tempo: 99 } })
  await settle()
  ann.live.options.slowApplyTicks = 20
  const undone = ann.session.undo.undoStep()
  await clock.runAsync('100 ms')
  void ann.do.load({ track, device: 'Echo' })
  const state = (): unknown => {
    const { tree } = ben.live.set
    return [tree.get(track)!.props.name, tree.order(`devices:${track}`).length]
  }
  await clock.finish(undone)
  await settle()
  deepEqual(state(), ['Lead', 1])
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  deepEqual(state(), ['Lead', 0])
  assertSameSets(ann, ben)
})

test("a track that Live's own Redo froze stays frozen when the next step is taken back", async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const id = firstTrack(ann)
  const { undo } = ann.session
  await ann.do.set({ id, props: { frozen: true } })
  await settle()
  await ann.do.rename({ id, name: 'Lead' })
  await settle()
  for (const step of ['undoStep', 'undoStep', 'redoStep', 'redoStep'] as const)
    equal((await clock.finish(undo[step]())).live, true)
  await settle()
  // With Ben's edit on top, Live's own Undo can't take back the next step.
  await ben.do.set({ id: 'song', props: { tempo: 99 } })
  await settle()
  equal((await clock.finish(undo.undoStep())).live, undefined)
  await settle()
  equal(ann.live.set.tree.get(id)?.props.frozen, true)
  assertSameSets(ann, ben)
})

test("the devices and automation that the host's Set already held are nothing to undo", async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  await settle()
  const before = ann.live.set.tree.size
  equal((await clock.finish(ann.session.undo.undoStep())).done, false)
  await settle()
  equal(ann.live.set.tree.size, before)
  assertSameSets(ann, ben)
})

test('a save under a new name while the session stops does not start automation again', async (t) => {
  const { ann, clock } = await band(t)
  const { session } = ann
  t.mock.method(session.sync, 'release', () => ann.live.do.save({ path: setFileOf(ann) }))
  await clock.finish(ann.leave())
  equal(session.automation?.lanes.current?.mode, undefined)
})

test('a failed pairing is tried again after 5, 10 and 20 s', async (t) => {
  const { ben, clock } = await band(t)
  const tries: number[] = []
  const fail = async (): Promise<void> => {
    tries.push(clock.monotonic())
    throw new Error('no snapshot')
  }
  t.mock.method(ben.session.sync, 'resyncWithLive', fail, { times: 4 })
  ben.computer.loopback.drop()
  await clock.until(() => tries.length === 4 && ben.session.sync.isReady)
  deepEqual(
    tries.slice(1).map((at, i) => at - tries[i]!),
    [5000, 10_000, 20_000],
  )
})

test('an older script is told with what does not sync, and a join that hangs with why', async (t) => {
  const { add, clock, relay } = await band(t)
  const old = await add('old', { live: { lacks: ['fades', 'warps'] } })
  await clock.finish(old.join())
  match(
    old.problems[0]!.message,
    /until then, audio clips' warp .*; audio clips' fades don't sync\)$/,
  )

  const late = await add('late')
  await clock.finish(relay.stop())
  await rejects(clock.finish(late.join()), /^Error: Couldn't join the session: .* join again\.$/)
})

test('a yes whose copy of the Set fails is asked for again, and a Live that goes ends the question', async (t) => {
  const { ben, clock } = await band(t)
  await ben.do.save({ path: setFileOf(ben) })
  await clock.finish(ben.leave({ discard: true }))
  const asks: ReplaceAsk[] = []
  const session = ben.newSession({
    async confirmReplace(ask) {
      if (asks.push(ask) === 2) return new Promise(() => ben.computer.loopback.drop())
      t.mock.method(session.bridge, 'saveSetCopy', () => Promise.reject(new Error('no room')))
      return true
    },
  })
  await rejects(clock.finish(session.start()), /The pairing with Live was given up/)
  ok(asks[0]?.copy)
  deepEqual(asks[1], { ...asks[0], again: true })
})

test('a Set that is to be replaced is kept as a copy also by a Live that is busy at first', async (t) => {
  const { ben, clock } = await band(t)
  await ben.do.save({ path: setFileOf(ben) })
  await clock.finish(ben.leave({ discard: true }))
  await ben.do.refuse({ kind: 'device alssave', code: 'busy', times: 2 })
  await clock.finish(ben.join())
  equal(ben.keptCopies.length, 1)
})

const LAST_MOMENT = {
  'is saved with the Set': { saves: true, heard: 'bens' },
  'is saved with the Set, and meets a later one of a collaborator': {
    saves: true,
    annEdits: true,
    heard: 'bens',
  },
  'is saved with the Set, which its person keeps for a while': {
    saves: true,
    keepsSet: true,
    heard: 'bens',
  },
  'is lost with Live': { saves: false, heard: 'saved' },
}
for (const [what, { saves, heard: wanted, ...more }] of Object.entries(LAST_MOMENT)) {
  test(`a change made just before Live ends ${what}`, async (t) => {
    const contents = [CONTENTS.sound, CONTENTS['sound in a rack'], CONTENTS.preset]
    const { ann, ben, clock, wait, put } = await onDrive(t, contents)
    const setFile = ben.live.set.record.path!
    for (const { name, put: change } of contents) await change(ben, named(ben, name), 'bens')
    await clock.runAsync('600 ms')
    if (saves) await ben.do.save({})
    await ben.do.crash()
    if ('annEdits' in more) await put(ann, 'anns')
    const noRoom = 'keepsSet' in more && (() => Promise.reject(new Error('no room')))
    const copies = noRoom && t.mock.method(ben.session.bridge, 'saveSetCopy', noRoom)
    ben.agreesToReplace = !copies
    await clock.finish(ben.computer.startLive({ plugins: PLUGINS, setFile }))
    await wait()
    if (copies) {
      copies.mock.restore()
      ok(ben.session.pairAgain())
      await wait()
    }
    equal(statuses(ben).length, 'annEdits' in more ? contents.length : 0)
    conflictsOf(ben).keep('mine', 'all')
    await wait()
    assertSameSets(ann, ben)
    for (const content of contents) ok(heard(ann, content).includes(wanted), content.name)
  })
}
