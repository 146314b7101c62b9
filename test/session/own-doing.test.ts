// What Live does by itself stays in that Live; what the person does meanwhile travels.
import { deepEqual, equal, notEqual, ok } from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { textOf } from '@vantoro/core'
import type { DocOp, Json, Props } from '@vantoro/core'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'

const PLUGIN = 'Glass'

async function duo(t: TestContext, habits: NonNullable<LiveOptions['habits']> = {}) {
  const plugins = [PLUGIN]
  const session = await band(t, {
    people: { ann: { live: { plugins } }, ben: { live: { plugins, habits } } },
  })
  const [midi, , audio] = session.ann.live.set.tree.order('tracks') as [string, string, string]
  return { ...session, midi, audio, byBen: sentBy('ben', session.ann) }
}

/** The operations of someone's that reach the listener from now on. */
function sentBy(name: string, listener: Musician): DocOp[] {
  const sent: DocOp[] = []
  listener.session.client.on('batch', ({ ops, actor }) => {
    if (actor.name === name) sent.push(...ops)
  })
  return sent
}

/** Ends once the session stands in their Live, whose build is still being checked. */
async function joinUntilBuilt(who: Musician, options?: Parameters<Musician['join']>[0]) {
  const { clock } = who.computer
  await clock.finish(who.join(options))
  await clock.until(() => who.session.sync.broughtIn)
  ok(who.session.sync['ctx'].building())
}

const idAt = ({ session }: Musician, docId: string): string => session.sync.ids.toLive(docId)
const propsAt = (who: Musician, docId: string): Props => who.live.set.get(idAt(who, docId)).props
const setProps = (ops: DocOp[]): Props[] =>
  ops.map((op) => (op.op === 'set' ? op.props : { op: op.op }))

test("during the first build Live's echoes stay local, and what the person sets is shared", async (t) => {
  const { ann, add, clock, settle } = await band(t, { people: { ann: { live: { demo: true } } } })
  const [first, second] = ann.live.set.tree.order('tracks') as [string, string]
  const gate = await ann.do.load({ track: second, device: 'Gate' })
  await settle()
  const byBen = sentBy('ben', ann)
  const ben = await add('ben', { live: { habits: { echo: 200 }, slowApplyTicks: 5 } })
  await clock.finish(ben.join())
  const stands = (id: string) =>
    ben.live.set.tree.get(idAt(ben, id))?.props.name === propsAt(ann, id).name
  await clock.until(() => stands(first) && stands(second))
  const { set } = ben.live
  set.edit('live', '', () => set.put(set.get(idAt(ben, first)), { pan: -1 }))
  await clock.runAsync(300)
  equal(ben.session.sync.broughtIn, false)
  await ben.do.drag({ id: idAt(ben, second), key: 'pan', values: [0.25] })
  await clock.until(() => ben.live.set.tree.has(idAt(ben, gate)))
  await clock.runAsync(500)
  const sideChain = { 'x:input_routing_type': '2-MIDI' }
  await ben.do.set({ id: idAt(ben, gate), props: sideChain })
  await settle()
  deepEqual(setProps(byBen), [{ pan: 0.25 }, sideChain])
  assertSameSets(ann, ben)
})

test("what the person changes is shared though Live is still making the collaborator's clip, or freezing the track", async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: { live: { slowApplyTicks: 5 } } },
  })
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const props = { view: 'arrangement', start: 8, length: 4, name: 'New' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  const named = ({ live }: Musician, name: string) =>
    [...live.set.tree.all()].find(({ props }) => props.name === name)
  const clipOf = (who: Musician) => named(who, 'New')
  const noteOf = (who: Musician) => who.live.set.tree.children(clipOf(who)!.id, 'note')[0]!
  await clock.until(() => clipOf(ben) && noteOf(ben))
  await ben.do.set({ id: clipOf(ben)!.id, props: { start: 20 } })
  await ben.do.set({ id: noteOf(ben).id, props: { velocity: 37 } })
  await settle()
  assertSameSets(ann, ben)
  deepEqual([clipOf(ann)?.props.start, noteOf(ann).props.velocity], [20, 37])

  const [scene] = ann.live.set.tree.order('scenes') as [string]
  await ann.do.addClips({ track, props: { view: 'session', scene, length: 4, name: 'Slot' } })
  await clock.until(() => named(ben, 'Slot'))
  const other = ben.live.set.tree.order('tracks')[1]!
  await ben.do.move({ id: named(ben, 'Slot')!.id, track: other })
  await settle()
  assertSameSets(ann, ben)
  equal(named(ben, 'Slot')?.parent, other)

  await ann.do.freeze({ id: track })
  const frozen = ben.live.set.get(ben.live.set.tree.order('tracks')[0]!)
  await clock.until(() => frozen.props.frozen === true)
  await ben.do.freeze({ id: frozen.id, on: false })
  await settle()
  assertSameSets(ann, ben)
  equal(frozen.props.frozen, false)
})

test('what the person sets back while Live carries out a long batch is shared, what Live refuses is not', async (t) => {
  const habits = { keepsOwn: { volume: 'now' }, echo: 200 }
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: { live: { slowApplyTicks: 60, habits } } },
  })
  const [drums, bass] = ann.live.set.tree.order('tracks') as [string, string]
  const device = await ann.do.load({ track: drums, device: 'Reverb' })
  const props = { view: 'arrangement', start: 8, length: 4, name: 'Fill', color: 7 }
  await ann.do.addClips({ track: drums, props })
  await settle()
  const clip = ann.live.set.tree.children(drums, 'clip')[0]!.id

  await Promise.all([
    ann.do.set({ id: drums, props: { mute: true, volume: 0.25 } }),
    ann.do.set({ id: device, props: { 'p:0': 0 } }),
    ann.do.set({ id: clip, props: { color: 3 } }),
    ann.do.move({ id: clip, track: bass }),
  ])
  await clock.until(() => propsAt(ben, drums).mute === true)
  await Promise.all([
    ben.do.set({ id: idAt(ben, drums), props: { mute: false } }),
    ben.do.set({ id: idAt(ben, device), props: { 'p:0': 1 } }),
    ben.do.set({ id: idAt(ben, clip), props: { color: 7 } }),
    ben.do.move({ id: idAt(ben, clip), track: idAt(ben, drums) }),
  ])
  await settle()
  const { mute, volume } = propsAt(ann, drums)
  deepEqual({ mute, volume }, { mute: false, volume: 0.25 })
  deepEqual([propsAt(ann, device)['p:0'], propsAt(ann, clip).color], [1, 7])
  equal(ann.live.set.get(clip).parent, drums)
})

test('once the session stands in Live, what the person changes is shared although the build is still checked', async (t) => {
  const { ann, add, settle } = await band(t, { people: { ann: {} } })
  const [track] = ann.live.set.tree.order('tracks') as [string]
  await ann.do.draw({ id: track, target: 'mixer:pan', points: [[0, 0.5]] })
  await settle()
  const ben = await add('ben')
  await joinUntilBuilt(ben)
  await ben.do.set({ id: 'song', props: { rootNote: 5 } })
  await ben.do.set({ id: idAt(ben, track), props: { pan: 0.25 } })
  await settle()
  deepEqual([propsAt(ann, 'song').rootNote, propsAt(ann, track).pan], [5, 0.25])
  assertSameSets(ann, ben)
})

test('data that the person draws in a Max device is shared once the session stands in Live', async (t) => {
  const { ann, add, settle } = await band(t, { people: { ann: {} } })
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const id = await ann.do.load({ track, device: 'LFO', max: LFO })
  await ann.do.drawData({ id, data: '{"shape": [0, 1]}' })
  await settle()
  const ben = await add('ben')
  await joinUntilBuilt(ben)
  await ben.do.drawData({ id: idAt(ben, id), data: '{"shape": [1, 0, 1]}' })
  await settle(40)
  equal(Buffer.from(ann.live.set.get(id).inside!.blob!).toString(), '{"shape": [1, 0, 1]}')
  assertSameSets(ann, ben)
})

test('a sound that the person picks with no plug-in window open is shared once the session stands in Live', async (t) => {
  const live = { plugins: [PLUGIN] }
  const { ann, add, settle } = await band(t, { people: { ann: { live } } })
  const track = ann.live.set.tree.order('tracks')[0]!
  const id = await ann.do.load({ track, device: PLUGIN, plugin: true })
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: PLUGIN }] }]
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'waves' })
  await settle()
  const ben = await add('ben', { live })
  // Within 8 seconds of the session's sound, a new one would be the plug-in's answer to it.
  await joinUntilBuilt(ben, { build: { quietMs: 9000 } })
  await ben.do.pickSound({ id: idAt(ben, id), sound: 'bells' })
  await ben.do.pickSound({ id: idAt(ben, rack), inner: '0.0', sound: 'gongs' })
  await settle()
  ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('bells'))
  assertSameSets(ann, ben)
})

for (const ms of [100, 1000])
  test(`what the person picks, draws or configures ${ms} ms after it came, during the build, is shared`, async (t) => {
    const live = { plugins: [PLUGIN] }
    const { ann, add, clock, settle } = await band(t, { people: { ann: { live } } })
    const track = ann.live.set.tree.order('tracks')[0]!
    const load = (device: object) => ann.do.load({ track, device: PLUGIN, plugin: true, ...device })
    const [plugin, configured] = [await load({}), await load({})]
    const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: PLUGIN }] }]
    const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
    const max = await ann.do.load({ track, device: 'LFO', max: LFO })
    await ann.do.drawData({ id: max, data: '{"shape": [0, 1]}' })
    await settle()
    const ben = await add('ben', { live })
    await clock.finish(ben.join())
    const devices = [plugin, configured, rack, max]
    await clock.until(() => devices.every((id) => ben.live.set.tree.has(idAt(ben, id))))
    await clock.runAsync(ms)
    await ben.do.pickSound({ id: idAt(ben, plugin), sound: 'bells' })
    await ben.do.pickSound({ id: idAt(ben, rack), inner: '0.0', sound: 'gongs' })
    await ben.do.drawData({ id: idAt(ben, max), data: '{"shape": [1, 0, 1]}' })
    await ben.do.turnKnob({ id: idAt(ben, configured), knob: 2, value: 0.75, configure: true })
    equal(ben.session.sync.broughtIn, false)
    await settle(40)
    const insideOf = (id: string) => ann.live.set.get(id).inside!
    ok(Buffer.from(insideOf(plugin).sound!).includes('bells'))
    ok(Buffer.from(insideOf(rack).chains![0]!.devices[0]!.sound!).includes('gongs'))
    equal(Buffer.from(insideOf(max).blob!).toString(), '{"shape": [1, 0, 1]}')
    equal(propsAt(ann, configured)['p:1'], 0.75)
    assertSameSets(ann, ben)
  })

test('what the person adds to a rack during the build is shared, however long Live takes to save it', async (t) => {
  const { ann, add, clock, settle } = await band(t, { people: { ann: {} } })
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const chains = [{ name: 'A', devices: [] }]
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  const ben = await add('ben')
  await clock.finish(ben.join({ build: { quietMs: 60_000 } }))
  await clock.runAsync('20 s')
  const device = { className: 'Delay', name: 'Delay' }
  await ben.do.addInner({ id: idAt(ben, rack), at: '0.0', device })
  await clock.runAsync('1 s')
  await ben.do.hang({ ms: 5000 })
  await settle()
  equal(ben.session.sync.broughtIn, false)
  equal(ann.live.set.get(rack).inside!.chains![0]!.devices.length, 1)
  assertSameSets(ann, ben)
})

test('a name is shared that somebody gives as the session enters their Live, though that is busy and tells of it much later', async (t) => {
  const live = { fill: { tracks: 3, clips: 6, notes: 18 } }
  const { ann, add, clock, settle } = await band(t, { people: { ann: { live } } })
  const [track] = ann.live.set.tree.order('tracks')
  const ben = await add('ben', { live: { slowApplyTicks: 150 } })
  await clock.finish(ben.join())
  await clock.runAsync(600)
  await ben.do.rename({ id: idAt(ben, track!), name: 'Lead' })
  equal(ben.session.sync.broughtIn, false)
  await settle(40)
  equal(propsAt(ann, track!).name, 'Lead')
  assertSameSets(ann, ben)
})

test('a marker that the person sets while the session is still being written into Live is shared', async (t) => {
  const { ann, add, clock, settle } = await band(t, { people: { ann: {} } })
  const timing = [0, 4].map((beat) => [beat, beat / 2])
  const props = { view: 'arrangement', start: 0, length: 4, warps: timing }
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const track = ann.live.set.tree.order('tracks')[2]!
  const clip = await ann.do.addClips({ track, props, path })
  await settle()
  const ben = await add('ben')
  await clock.finish(ben.join())
  await clock.until(() => ben.live.set.tree.has(idAt(ben, clip)))
  const warps = timing.toSpliced(1, 0, [1, 0.75])
  await ben.do.set({ id: idAt(ben, clip), props: { warps } })
  equal(ben.session.sync.broughtIn, false)
  await settle()
  deepEqual(propsAt(ann, clip).warps, warps)
  assertSameSets(ann, ben)
})

test("a plug-in that the person adds during the build, and that is slow to say its id, isn't removed", async (t) => {
  const plugins = [PLUGIN]
  const { ann, add, clock, settle } = await band(t, { people: { ann: { live: { plugins } } } })
  const ben = await add('ben', { live: { plugins, habits: { firstRead: 3900 } } })
  await clock.finish(ben.join())
  await clock.runAsync('1 s')
  const id = await ben.do.load({
    track: ben.live.set.tree.order('tracks')[0]!,
    device: PLUGIN,
    plugin: true,
  })
  await settle()
  ok(ben.live.set.tree.has(id))
  assertSameSets(ann, ben)
})

test("a viewer's fader, new track and delete go back by themselves, and they are told why", async (t) => {
  const { ann, vic, settle } = await band(t, {
    people: { ann: { live: { demo: true } }, vic: { role: 'viewer' } },
  })
  const { seq } = ann.session.client
  const [first, second] = vic.live.set.tree.order('tracks') as [string, string]
  await vic.do.drag({ id: first, key: 'pan', values: [0.5, 0.25] })
  await vic.do.addTracks({})
  await vic.do.erase({ id: second })
  await settle()
  await vic.do.refuse({ kind: 'delete', code: 'busy' })
  await vic.do.load({ track: first, device: 'Delay' })
  await settle()
  equal(ann.session.client.seq, seq)
  assertSameSets(ann, vic)
  ok(vic.live.record.some(({ said }) => JSON.stringify(said)?.includes('you view this session')))
})

test("a viewer's envelope goes back in a Set that was opened again, under other ids", async (t) => {
  const { ann, vic, clock, settle } = await band(t, {
    people: { ann: {}, vic: { role: 'viewer' } },
  })
  const { tree } = ann.live.set
  const props = { view: 'session', scene: tree.order('scenes')[0]! }
  await ann.do.addClips({ track: tree.order('tracks')[0]!, props })
  await settle()
  await vic.do.save({ path: vic.computer.writeFile('Song.als', '') })
  await clock.finish(vic.restartLive())
  await settle()
  const { id } = [...vic.live.set.tree.all()].find(({ type }) => type === 'clip')!
  await vic.do.draw({ id, target: 'mixer:volume', points: [[0, 0.5]] })
  await settle()
  assertSameSets(ann, vic)
})

test("a viewer's rack that is laid out otherwise isn't written to without end", async (t) => {
  const vic = { role: 'viewer', live: { habits: { echo: 60 } } } as const
  const group = await band(t, { people: { ann: { live: { demo: true } }, vic } })
  const rack = group.vic.live.set.tree.order('devices:master')[0]!
  await group.vic.do.addChain({ id: rack, chain: { name: 'Mine', devices: [] } })
  await group.clock.runAsync('10 s')
  const { length } = group.vic.live.record
  await group.clock.runAsync('5 s')
  equal(group.vic.live.record.length, length)
})

test("a collaborator's rack isn't sent back by the newer Live of somebody who is at work", async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live: { liveVersion: '12.2.1' } }, ben: { live: { liveVersion: '12.4.1' } } },
  })
  const byBen = sentBy('ben', ann)
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await ben.do.drag({ id: idAt(ben, track), key: 'pan', values: Array<number>(100).fill(1) })
  await settle()
  deepEqual(setProps(byBen), [{ pan: 1 }])
  deepEqual(ann.problems, [])
})

test('a sample on a drive that is out stays where its owner has it, though somebody is at work as it comes', async (t) => {
  const { ann, ben, settle, midi: track } = await duo(t)
  const path = join(ann.computer.homeDir, 'Drive', 'kick.wav')
  const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path }]
  const id = await ann.do.load({ track, device: 'Drum Rack', chains: [{ name: 'Kick', devices }] })
  await ben.do.drag({ id: idAt(ben, track), key: 'pan', values: Array<number>(100).fill(1) })
  await settle()
  equal(ann.live.set.get(id).inside?.chains?.[0]?.devices[0]?.path, path)
})

test("what somebody changes in a collaborator's rack that has just come is shared by a newer Live, too", async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { liveVersion: '12.2.1' } }, ben: { live: { liveVersion: '12.4.1' } } },
  })
  const byBen = sentBy('ben', ann)
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await clock.until(() => ben.live.set.tree.has(idAt(ben, id)))
  await ben.do.set({ id: idAt(ben, track), props: { pan: 1 } })
  await clock.runAsync('1 s')
  await ben.do.mapMacro({ id: idAt(ben, id), inner: '0.0', knob: 3, macro: 0, min: 0, max: 1 })
  await settle()
  ok(setProps(byBen).some((props) => 'preset' in props))
})

test('nobody who is at work as a collaborator goes on building a new rack reads that their own change was undone', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const device = { className: 'Reverb', name: 'Reverb' }
  const chains = [{ name: 'A', devices: [device] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await clock.until(() => ben.live.set.tree.has(idAt(ben, id)))
  await ben.do.set({ id: idAt(ben, track), props: { pan: 1 } })
  const knob = `n:${textOf(propsAt(ann, id)._nsig)}:0.0:Reverb:5`
  await ann.do.set({ id, props: { [knob]: 0.25 } })
  await ann.do.addInner({ id, at: '0.1', device })
  for (const pan of [0.1, 0.2, 0.3, 0.4]) {
    await clock.runAsync(500)
    await ben.do.set({ id: idAt(ben, track), props: { pan } })
  }
  await settle()
  deepEqual(
    ben.computer.texts.all.filter(({ text }) => text.includes('undone')),
    [],
  )
  assertSameSets(ann, ben)
})

test('a sound that somebody picks at once in the rack that they have just loaded lasts', async (t) => {
  const live = { plugins: [PLUGIN] }
  const { ann, ben, clock, settle } = await band(t, { people: { ann: { live }, ben: { live } } })
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: PLUGIN }] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await clock.runAsync('1 s')
  await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  const sound = () => ann.live.set.get(id).inside!.chains![0]!.devices[0]!.sound
  const picked = sound()
  await settle()
  deepEqual(sound(), picked)
  assertSameSets(ann, ben)
})

test("racks whose sounds were picked since aren't sent back by somebody who is at work as they join", async (t) => {
  const live = { plugins: [PLUGIN] }
  const { ann, add, clock, settle } = await band(t, { people: { ann: { live } } })
  const [track] = ann.live.set.tree.order('tracks') as [string]
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: PLUGIN }] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await settle()
  const byBen = sentBy('ben', ann)
  const ben = await add('ben', { live })
  await clock.finish(ben.join())
  await ben.do.drag({ id: idAt(ben, track), key: 'pan', values: Array<number>(100).fill(1) })
  await settle()
  deepEqual(setProps(byBen), [{ pan: 1 }])
})

test('auto-warp of a clip made from the session is undone; a marker set by hand is shared', async (t) => {
  const { ann, ben, audio, byBen, settle } = await duo(t, { autoWarp: 2000 })
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const props = {
    view: 'arrangement',
    start: 0,
    length: 4,
    warps: [
      [0, 0],
      [4, 2],
    ],
  }
  const clip = await ann.do.addClips({ track: audio, props, path })
  // Ben is at work all the while: only the analysis file says whose markers they are.
  await ben.do.drag({ id: idAt(ben, audio), key: 'pan', values: Array<number>(100).fill(1) })
  await settle()
  ok(ben.live.record.some(({ said }) => JSON.stringify(said).match(/"c":"set".*"warps"/)))
  assertSameSets(ann, ben)

  const warps = [
    [0, 0],
    [1, 0.75],
    [4, 2],
  ]
  await ben.do.set({ id: idAt(ben, clip), props: { warps } })
  await settle()
  deepEqual(setProps(byBen), [{ pan: 1 }, { warps }])
  assertSameSets(ann, ben)
})

const LFO = {
  className: 'MxDeviceAudioEffect',
  params: ['Device On', 'Rate', 'Depth'].map((n) => ({ n, min: 0, max: 1 })),
  'p:1': 0.25,
}

test('what somebody quick sets on objects that have just arrived, or are yet to be analysed, is shared', async (t) => {
  const { ann, ben, midi, audio, clock, settle } = await duo(t, { autoWarp: 2000, selects: true })
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const timing = [
    [0, 0],
    [4, 2],
  ]
  const place = { view: 'arrangement', start: 0, length: 4, warps: timing }
  const clip = (await ann.do.addClips({ track: audio, props: place, path })) as string
  const warps = timing.toSpliced(1, 0, [1, 0.75])
  const lfo = await ann.do.load({ track: midi, device: 'LFO', max: LFO })
  const chains = [{ name: 'A', devices: [] }]
  const rack = await ann.do.load({ track: midi, device: 'Audio Effect Rack', chains })
  const gate = await ann.do.load({ track: midi, device: 'Gate' })
  const steps = await ann.do.loadMax({ track: midi, name: 'Steps' })
  const inner = { className: 'PluginDevice', name: PLUGIN }
  const synths = await ann.do.load({
    track: midi,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices: [inner] }],
  })
  const edits: [id: string, key: string, value: Json][] = [
    [clip, 'warps', warps],
    [clip, 'fa.chance', 40],
    [rack, 'x:visible_macro_count', 4],
    [lfo, 'mx:1', '4|song:tempo'],
    [rack, 'c:0:z.audio_to', 'None'],
    [gate, 'x:input_routing_type', '2-MIDI'],
  ]
  await clock.until(() => edits.every(([id]) => ben.live.set.tree.has(idAt(ben, id))))
  await clock.until(() => ben.live.set.tree.has(idAt(ben, synths)))
  await clock.runAsync('500 ms')
  await ben.do.pickSound({ id: idAt(ben, synths), inner: '0.0', sound: 'gongs' })
  for (const [id, key, value] of edits) {
    await clock.runAsync('300 ms')
    await ben.do.set({ id: idAt(ben, id), props: { [key]: value } })
  }
  await clock.runAsync('800 ms')
  await ben.do.drawData({ id: idAt(ben, steps), data: '[4, 2]' })
  await settle(40)
  const { chains: shared } = ann.live.set.get(synths).inside!
  ok(Buffer.from(shared![0]!.devices[0]!.sound!).includes('gongs'))
  equal(Buffer.from(ann.live.set.get(steps).inside!.blob!).toString(), '[4, 2]')
  for (const [id, key, value] of edits) deepEqual(propsAt(ann, id)[key], value)
  assertSameSets(ann, ben)
})

test('a marker set by hand the moment after Live has warped a new clip its own way is shared', async (t) => {
  const { ann, ben, audio, clock, settle } = await duo(t, { autoWarp: 2000 })
  const timing = [0, 4].map((beat) => [beat, beat / 2])
  const props = { view: 'arrangement', start: 0, length: 4, warps: timing }
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const clip = (await ann.do.addClips({ track: audio, props, path })) as string
  await clock.until(() => ben.live.set.tree.has(idAt(ben, clip)))
  await clock.until(() => existsSync(`${textOf(propsAt(ben, clip)._path)}.asd`))
  await clock.runAsync(100)
  const warps = timing.toSpliced(1, 0, [1, 0.75])
  await ben.do.set({ id: idAt(ben, clip), props: { warps } })
  await settle()
  deepEqual(propsAt(ann, clip).warps, warps)
  assertSameSets(ann, ben)
})

test('a sample that somebody stretches just as others cut it is stretched in both parts', async (t) => {
  const { ann, ben, audio, clock, settle } = await duo(t)
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const timing = [0, 8].map((beat) => [beat, beat / 2])
  const props = { view: 'arrangement', start: 0, length: 8, warps: timing }
  const clip = await ann.do.addClips({ track: audio, props, path })
  await settle()
  ben.live.options.slowApplyTicks = 40
  await ann.do.split({ clip: clip as string, at: 4 })
  await clock.runAsync('200 ms')
  const warps = timing.map(([beat, second]) => [beat! * 2, second!])
  await ben.do.set({ id: idAt(ben, clip), props: { warps } })
  await settle()
  const parts = ann.live.set.tree.children(audio, 'clip')
  deepEqual(
    parts.map((part) => part.props.warps),
    [warps, warps],
  )
  assertSameSets(ann, ben)
})

test("a marker set by hand while a busy Live carries out a collaborator's edit is shared, whatever they do to the clip next", async (t) => {
  const { ann, ben, audio, clock, settle } = await duo(t)
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const props = { view: 'arrangement', start: 0, length: 4 }
  const clip = await ann.do.addClips({ track: audio, props, path })
  await settle()
  ben.live.options.slowApplyTicks = 40
  await ann.do.rename({ id: clip, name: 'Verse' })
  await clock.until(() => propsAt(ben, clip).name === 'Verse')
  const warps = [0, 4].map((beat) => [beat, beat])
  await ben.do.set({ id: idAt(ben, clip), props: { warps } })
  await clock.runAsync('500 ms')
  await ann.do.rename({ id: clip, name: 'Chorus' })
  await settle()
  deepEqual(propsAt(ann, clip).warps, warps)
  assertSameSets(ann, ben)
})

test("a marker in a collaborator's new clip that the person has the app undo is undone for everybody", async (t) => {
  const { ann, ben, audio, clock, settle } = await duo(t)
  const warps = [0, 4].map((beat) => [beat, beat / 2])
  const props = { view: 'arrangement', start: 0, length: 4, warps }
  const path = ann.computer.writeFile('Samples/loop.wav', 'a loop')
  const clip = (await ann.do.addClips({ track: audio, props, path })) as string
  await settle()
  const marked = warps.toSpliced(1, 0, [1, 0.75])
  await ben.do.set({ id: idAt(ben, clip), props: { warps: marked } })
  await settle()
  deepEqual(propsAt(ann, clip).warps, marked)
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  deepEqual(propsAt(ann, clip).warps, warps)
  assertSameSets(ann, ben)
})

test('a side chain that the person switches off just after a reload stays off, one that the reload cut comes back', async (t) => {
  const { ann, ben, midi, clock, settle } = await duo(t)
  const key = 'x:input_routing_type'
  const id = await ann.do.load({ track: midi, device: 'Gate' })
  const rack = await ann.do.load({
    track: midi,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices: [] }],
  })
  await settle()
  await ann.do.set({ id, props: { [key]: '2-MIDI' } })
  await settle(70)
  const chainsOf = (who: Musician) => who.live.set.get(idAt(who, rack)).inside!.chains!.length
  for (const isByHand of [false, true]) {
    const before = chainsOf(ben)
    await ann.do.addChain({ id: rack, chain: { name: 'Wet', devices: [] } })
    await clock.until(() => chainsOf(ben) > before)
    await clock.runAsync('1 s')
    const { set } = ben.live
    if (isByHand) await ben.do.set({ id: idAt(ben, id), props: { [key]: 'No Input' } })
    else set.edit('live', '', () => set.put(set.get(idAt(ben, id)), { [key]: 'No Input' }))
    await settle(30)
    equal(propsAt(ann, id)[key], isByHand ? 'No Input' : '2-MIDI')
    assertSameSets(ann, ben)
  }
})

test("a loading Max patch's moves never reach the relay, and the session's values come back", async (t) => {
  const { ann, ben, midi, byBen, clock, settle } = await duo(t, { patchLoads: true })
  const lfo = await ann.do.load({ track: midi, device: 'LFO', max: LFO })
  await clock.until(() => ben.live.set.tree.get(lfo)?.props['p:1'] === 0.5)
  const movedAt = clock.monotonic()
  const backAfter: number[] = []
  for (let time = 0; time < 4; time++) {
    await clock.until(() => propsAt(ben, lfo)['p:1'] === 0.25)
    backAfter.push(Math.floor((clock.monotonic() - movedAt) / 500) / 2)
    const { set } = ben.live
    if (time < 3) set.edit('live', '', () => set.put(set.get(lfo), { 'p:1': 0.5 }))
  }
  await settle()
  deepEqual(byBen, [])
  assertSameSets(ann, ben)
  // The routing that the patch set last takes the knob back along at once.
  deepEqual(backAfter, [0, 1.5, 5.5, 15.5])
})

test("a loading patch's routing, second reference and empty data are given back", async (t) => {
  const { ann, ben, midi, byBen, clock, settle } = await duo(t, { patchLoads: 5000 })
  const maps = { 'mx:1': `4|${midi}/mixer:pan`, 'mx:2': `4|${midi}/mixer:volume` }
  const max = { ...LFO, ...maps, 'x:audio_inputs.0.routing_type': 'No Input' }
  const id = await ann.do.load({ track: midi, device: 'LFO', max })
  await clock.runAsync('1 s')
  await ann.do.set({ id, props: { 'mx:2': '4|' } })
  await ann.do.drawData({ id, data: '{"shape": [0, 1]}' })
  await clock.until(() => propsAt(ben, id)['x:audio_inputs.0.routing_type'] === 'Main')
  await settle(40)
  deepEqual(byBen, [])
  assertSameSets(ann, ben)
})

test('a mapping that the reload of its rack empties is given back', async (t) => {
  const { ann, ben, midi, byBen, settle } = await duo(t, { mapCleared: true })
  const rack = await ann.do.load({ track: midi, device: 'Audio Effect Rack' })
  await settle()
  const lfo = await ann.do.load({
    track: midi,
    device: 'LFO',
    max: { ...LFO, 'mx:1': `4|${rack}:1` },
  })
  await settle(70)
  const commands = ben.live.record.length
  await ann.do.addChain({ id: rack, chain: { name: 'Wet', devices: [] } })
  await settle()
  ok(ben.live.record.slice(commands).some(({ said }) => JSON.stringify(said).includes('"mx:1"')))
  deepEqual([byBen, propsAt(ben, lfo)['mx:1']], [[], `4|${rack}:1`])
})

test("configured knobs are the same on both sides; one that a plug-in refuses isn't sent back", async (t) => {
  const { ann, ben, midi, byBen, settle } = await duo(t)
  const id = await ann.do.load({ track: midi, device: PLUGIN, plugin: true })
  await settle()
  for (const knob of [7, 9]) {
    await ann.do.turnKnob({ id, knob, value: 0.25, configure: true })
    await settle()
    assertSameSets(ann, ben)
  }
  await ann.do.turnKnob({ id, knob: 7, value: 0.5 })
  await ann.do.turnKnob({ id, knob: 8, value: 0.75 })
  await settle()
  assertSameSets(ann, ben)

  await ben.do.habit({ name: 'knobRefuses' })
  await ann.do.turnKnob({ id, knob: 7, value: 1 })
  await settle()
  deepEqual([propsAt(ann, id)['p:1'], propsAt(ben, id)['p:1']], [1, 0.5])
  deepEqual([byBen, ben.problems.filter(({ code }) => code === 'param_mismatch')], [[], []])
})

test('a knob that a plug-in moves by itself travels for eight seconds, and then where it stops', async (t) => {
  const { ann, ben, midi, byBen, settle } = await duo(t, { knobMoves: 60_000 })
  await ben.do.load({ track: idAt(ben, midi), device: PLUGIN, plugin: true })
  await settle(70)
  const moves = setProps(byBen).filter((props) =>
    Object.entries(props).some(([key, value]) => key.startsWith('vp:') && value !== null),
  )
  ok(moves.length > 8 && moves.length <= 18, `${moves.length} of 120 moves were shared`)
  assertSameSets(ann, ben)
})

test('renumbered track names travel as "sync"', async (t) => {
  const { ann, ben, midi, settle } = await duo(t)
  const { name } = propsAt(ann, midi)
  const kinds = new Set<string>()
  ben.session.client.on('change', (change) => {
    const renames = change.changes.some((one) => one.kind === 'set' && one.key === 'name')
    if (change.origin === 'local' && renames) kinds.add(change.kind)
  })
  await ben.do.addTracks({ index: 0 })
  await settle()
  notEqual(propsAt(ann, midi).name, name)
  deepEqual([...kinds], ['sync'])
  assertSameSets(ann, ben)
})

test("a setting that the person moves before a device's first read becomes a conflict, not an overwrite", async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: {}, ben: { live: { habits: { firstRead: 3000 } } } },
  })
  const id = await ann.do.load({ track: ann.live.set.tree.order('tracks')[0]!, device: 'Simpler' })
  const onBen = () => ben.session.sync.ids.toLive(id)
  await clock.until(() => ben.live.set.tree.has(onBen()))
  // The session has no text for the device, which is a value too.
  await ben.do.set({ id: onBen(), props: { 'x:voices': 9, info: 'Soft' } })
  await settle()
  const shown = [ann.live.set.get(id), ben.live.set.get(onBen())].map(({ props }) => [
    props['x:voices'],
    props.info,
  ])
  const { conflicts } = ben.session.sync
  deepEqual(shown, [
    [5, null],
    [9, 'Soft'],
  ])
  equal(conflicts.list().length, 1)
  conflicts.keep('mine', 'all')
  await settle()
  assertSameSets(ann, ben)
})

test("Live's echo of a track that is yet to get its group doesn't take it out of that group", async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: { live: { habits: { echo: 60 } } } },
  })
  ben.computer.network.cut()
  await ann.do.group({ tracks: [await ann.do.addTracks({ name: 'Lead' })] })
  await settle()
  ben.computer.network.restore()
  await settle(40)
  assertSameSets(ann, ben)
  equal(ann.live.set.tree.order('tracks').length, 3)
})

test('the copy of a frozen track stays frozen', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: { live: { tracks: 1 } }, ben: {} } })
  const id = ann.live.set.tree.order('tracks')[0]!
  await ann.do.set({ id, props: { frozen: true } })
  await settle()
  await ann.do.duplicate({ id })
  await settle()
  assertSameSets(ann, ben)
  const { tree } = ben.live.set
  deepEqual(
    tree.order('tracks').map((track) => tree.get(track)!.props.frozen),
    [true, true],
  )
})

test('a track stays frozen though Live crashes just after', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  const id = ann.live.set.tree.order('tracks')[0]!
  await ann.do.freeze({ id })
  await clock.runAsync('200 ms')
  await clock.finish(ann.restartLive())
  await settle(30)
  equal(ben.live.set.get(ben.live.set.tree.order('tracks')[0]!).props.frozen, true)
  assertSameSets(ann, ben)
})

test('a track whose maker crashed before Live said whether it is frozen ends alike everywhere', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const id = ben.live.set.tree.order('tracks')[0]!
  await ben.do.set({ id, props: { frozen: true } })
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle()
  // The reopened Set's frozen track is paired with the new one, which has its name and place.
  await ben.do.rename({ id, name: 'Bass' })
  await ben.do.addTracks({ index: 0 })
  await clock.runAsync('100 ms')
  await clock.finish(ben.restartLive())
  await settle(30)
  assertSameSets(ann, ben)
})
