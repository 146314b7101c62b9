// Live's surprising behaviours, as an app sees them over a real socket.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test, type TestContext } from 'node:test'
import { startLive, type Live, type LiveOptions } from '../index.ts'
import { TestApp, type Message } from '../testing/app.ts'

interface Scene {
  live: Live
  app: TestApp
  /** The Set's first MIDI and audio tracks. */
  midi: string
  audio: string
  scenes: string[]
}

async function begin(t: TestContext, options: LiveOptions = {}): Promise<Scene> {
  const live = await startLive({ tickMs: 2, freezeMs: 5, ...options })
  const app = await TestApp.join(live)
  t.after(async () => {
    app.close()
    await live.stop()
  })
  const { tracks, scenes } = app.orders
  return { live, app, midi: tracks![0]!, audio: tracks![2]!, scenes: scenes! }
}

const create = (type: string, id: string, more: Message = {}): Message => ({
  c: 'create',
  type,
  id,
  props: {},
  ...more,
})
const arranged = (start: number, length: number): Message => ({
  props: { view: 'arrangement', kind: 'midi', start, length },
})

test('a slot holds one clip: the script is refused, a person’s clip takes the place', async (t) => {
  const { live, app, midi, scenes } = await begin(t)
  const props = { view: 'session', kind: 'midi', scene: scenes[0]!, length: 4 }
  const [first, second] = await app.apply(
    create('clip', 'clipOne', { parent: midi, props }),
    create('clip', 'clipTwo', { parent: midi, props }),
  )
  assert.equal(first!.ok, true)
  assert.equal(second!.code, 'slot_occupied')
  const id = await live.do.addClips({ track: midi, props })
  assert.deepEqual((await app.listen()).deletes, ['clipOne'])
  assert.deepEqual(
    app.of(midi, 'clip').map((clip) => clip.id),
    [id],
  )
})

test('an Arrangement clip cuts what it covers, and only what was named', async (t) => {
  const { app, midi } = await begin(t)
  const put = (id: string, start: number, length: number, more = {}): Message =>
    create('clip', id, { parent: midi, ...arranged(start, length), ...more })
  await app.apply(put('longClip', 0, 16), put('tiny', 20, 1), put('late', 24, 8))
  const [untold] = await app.apply(put('newClip', 4, 4, { over: [] }))
  assert.equal(untold!.code, 'untold')
  assert.ok(!app.nodes.has('newClip'))

  await app.apply(put('newClip', 4, 4, { over: ['longClip'] }), put('wide', 18, 10))
  const spans = app
    .of(midi, 'clip')
    .map(({ props }) => [props.start, props.length, props.startMarker])
    .toSorted(([a], [b]) => Number(a) - Number(b))
  // The long one lies on both sides of the new one, and each part plays what it played there.
  assert.deepEqual(spans, [
    [0, 4, 0],
    [4, 4, 0],
    [8, 8, 8],
    [18, 10, 0],
    [28, 4, 4],
  ])
})

test('one key sounds once: notes end where the next begins, and the newer of two stays', async (t) => {
  const { app, midi, scenes } = await begin(t)
  const props = { view: 'session', kind: 'midi', scene: scenes[0]!, length: 4 }
  const note = (id: string, start: number, duration: number): Message => ({
    id,
    props: { pitch: 60, start, duration },
  })
  await app.apply(
    create('clip', 'clipOne', { parent: midi, props }),
    { c: 'notes', clip: 'clipOne', add: [note('long', 0, 2), note('older', 3, 1)] },
    { c: 'notes', clip: 'clipOne', add: [note('next', 1, 1), note('newer', 3, 0.5)] },
  )
  const durations = app.of('clipOne', 'note').map(({ id, props: { duration } }) => [id, duration])
  assert.deepEqual(Object.fromEntries(durations), { long: 1, next: 1, newer: 0.5 })
})

test('one track and one scene stay, and a group goes with its last track', async (t) => {
  const { live, app } = await begin(t, { tracks: 3 })
  const [first, second, third] = app.orders.tracks as [string, string, string]
  const erase = (id: string): Message => ({ c: 'delete', id })
  const refused = (await app.apply(...app.orders.scenes!.map(erase))).filter(({ ok }) => !ok)
  assert.deepEqual(
    refused.map(({ code }) => code),
    ['last'],
  )

  await app.apply(create('track', 'group', { members: [first, second], props: { kind: 'group' } }))
  assert.deepEqual(app.orders.tracks, ['group', first, second, third])
  assert.equal(app.props(first).group, 'group')
  const results = await app.apply(
    { c: 'reorder', id: third, before: second, group: null },
    erase(first),
    erase(second),
  )
  assert.equal(results[0]!.code, 'stale')
  assert.deepEqual(app.orders.tracks, [third])
  assert.match((await app.apply(erase(third)))[0]!.error, /Couldn't delete track/)

  // What an earlier command took along counts as done.
  await app.apply(
    create('track', 'other', { index: 0 }),
    create('track', 'around', { members: ['other'] }),
  )
  assert.deepEqual(await app.apply(erase('around'), erase('other')), [{ ok: true }, { ok: true }])
  assert.equal(live.set.tree.order('tracks').length, 1)
})

test('values are kept as Live holds them: rounded, clamped or not taken', async (t) => {
  const { live, app, midi } = await begin(t)
  await live.do.habit({ name: 'clamps', setting: { pan: [0, 0.5] } })
  await live.do.habit({ name: 'keepsOwn', setting: { xfade: 'now' } })
  const props = { volume: 0.7, pan: 0.8, xfade: 0, nonsense: 1 }
  const [result] = await app.apply(
    { c: 'set', id: midi, props },
    { c: 'set', id: 'song', props: { tempo: 1200 } },
  )
  assert.deepEqual(result, { ok: true, skipped: ['nonsense'] })
  const { volume, pan, xfade } = app.props(midi)
  assert.deepEqual([volume, pan, xfade], [0.699999988079071, 0.5, 1])
  assert.equal(app.props('song').tempo, 999)
  // Whatever was written is reported, so that the app sees what became of it.
  const { state } = app.heard.findLast((message) => message.state)!
  const told = (state.upserts as Message[]).find((node) => node.id === midi)
  assert.deepEqual(told!.props, { volume, pan, xfade })
})

test('tracks show names of Live’s making until one is typed', async (t) => {
  const { live, app, midi } = await begin(t, { habits: { names: 400 } })
  const shown = (): unknown => app.props(midi).name
  assert.equal(shown(), '1-MIDI')
  await live.do.load({ track: midi, device: 'Operator' })
  await live.do.addTracks({ index: 0 })
  await app.listen()
  // It comes a moment later, and by itself.
  assert.equal(shown(), '1-MIDI')
  await app.hears(midi, 'name')
  assert.equal(shown(), '2-Operator')
  await live.do.rename({ id: midi, name: '## Bass ' })
  await app.listen()
  assert.deepEqual([shown(), app.props(midi).nameOwn], ['02 Bass', '## Bass'])
})

test('a track has one instrument, which gives it its sound', async (t) => {
  const { app, midi } = await begin(t)
  const device = (id: string, insertName: string, index = 0): Message =>
    create('device', id, { parent: midi, index, props: { insertName } })
  assert.deepEqual([app.props(midi)._audioOut, app.props(midi).outType], [false, 'none'])
  await app.apply(
    device('verb', 'Reverb'),
    device('synth', 'Operator'),
    device('chord', 'Chord', 9),
  )
  // Notes come first, then sound, whatever was asked for.
  assert.deepEqual(app.orders[`devices:${midi}`], ['chord', 'synth', 'verb'])
  assert.deepEqual([app.props(midi)._audioOut, app.props(midi).outType], [true, 'main'])

  const other = app.orders.tracks![1]!
  await app.apply(
    create('device', 'drift', { parent: other, index: 0, props: { insertName: 'Drift' } }),
  )
  const [refused] = await app.apply({ c: 'move', id: 'drift', parent: midi })
  assert.match(refused!.error, /Couldn't move device/)
  await app.apply(device('analog', 'Analog'))
  assert.deepEqual(app.orders[`devices:${midi}`], ['chord', 'analog', 'verb'])
})

test('a frozen track refuses work on its clips', async (t) => {
  const { live, app, midi } = await begin(t)
  await app.apply(create('clip', 'clipOne', { parent: midi, ...arranged(0, 4) }))
  const began = performance.now()
  await app.apply({ c: 'set', id: midi, props: { frozen: true } })
  assert.ok(performance.now() - began >= 4, 'Live renders the track first')
  const results = await app.apply(
    { c: 'notes', clip: 'clipOne', add: [] },
    { c: 'set', id: 'clipOne', props: { muted: true } },
    { c: 'set', id: 'clipOne', props: { name: 'Verse', start: 8 } },
    { c: 'set', id: midi, props: { volume: 0.5 } },
  )
  assert.deepEqual(
    results.map(({ code }) => code ?? 'ok'),
    ['frozen', 'frozen', 'ok', 'ok'],
  )
  await live.do.flatten({ id: midi })
  await app.listen()
  assert.deepEqual([app.props(midi).kind, app.props(midi).frozen], ['audio', false])
})

test('a device is read in steps, and its settings written only then', async (t) => {
  const { app, midi } = await begin(t, { habits: { firstRead: 300 } })
  const props = { insertName: 'Simpler', 'p:2': 0.5, 'x:voices': 9 }
  await app.apply(create('device', 'simpler', { parent: midi, index: 0, props }))
  const told = app.props('simpler')
  assert.deepEqual([told['p:2'], told['x:voices'], told._xread], [0.5, undefined, false])
  const parameters = (): number => (app.props('simpler').params as unknown[]).length
  const before = parameters()
  await app.hears('simpler', '_xread')
  assert.deepEqual([app.props('simpler')['x:voices'], app.props('simpler')._xread], [5, true])
  assert.ok(parameters() > before, 'some knobs are listed only once it has loaded')
  await app.apply({ c: 'set', id: 'simpler', props: { 'x:voices': 9 } })
  assert.equal(app.props('simpler')['x:voices'], 9)
})

test('another version lists the same knobs elsewhere and under other names', async (t) => {
  const { app, midi } = await begin(t, { liveVersion: '12.1.5' })
  const params = [{ n: 'Device On' }, { n: 'LFO Freq' }, { n: 'Dry/Wet' }]
  const props = {
    insertName: 'Delay',
    params,
    'p:1': 7,
    'p:2': 0.25,
    _renames: [['LFO Freq', 'Mod Freq']],
  }
  await app.apply(create('device', 'delay', { parent: midi, index: 0, props }))
  const told = app.props('delay')
  const value = (name: string): unknown =>
    told[`p:${(told.params as { n: string }[]).findIndex(({ n }) => n === name)}`]
  assert.deepEqual([value('Mod Freq'), value('Dry/Wet'), value('LFO Freq')], [7, 0.25, undefined])
})

test('the structure is locked while Live records, and the take is whole at the stop', async (t) => {
  const { live, app, audio, scenes } = await begin(t)
  const clip = await live.do.record({ track: audio, scene: scenes[0]! })
  await app.listen()
  // Record belongs to the Arrangement.
  assert.deepEqual([live.set.ui.playing, live.set.ui.recording], [true, false])
  assert.equal(app.props(clip)._recording, true)
  const [track, fader] = await app.apply(create('track', 'later', { index: 0 }), {
    c: 'set',
    id: audio,
    props: { volume: 0.5 },
  })
  assert.deepEqual([track!.code, fader!.ok], ['recording', true])
  await live.do.finishTake({ clip, seconds: 2 })
  await app.listen()
  assert.deepEqual([app.props(clip)._recording, app.props(clip).length], [false, 4])
  assert.equal((await app.apply(create('track', 'later', { index: 0 })))[0]!.ok, true)
})

test('Live warps a new file its own way once it has looked at it', async (t) => {
  const { live, app, audio, scenes } = await begin(t, { habits: { autoWarp: 300 } })
  const path = join(live.install.exports, 'loop.wav')
  writeFileSync(path, 'sound')
  const warps = [
    [0, 0],
    [4, 2],
  ]
  const props = { view: 'session', kind: 'audio', scene: scenes[0]!, length: 4, warps }
  await app.apply(create('clip', 'clipOne', { parent: audio, path, props }))
  assert.deepEqual(app.props('clipOne').warps, warps)
  await app.hears('clipOne', 'warps')
  assert.notDeepEqual(app.props('clipOne').warps, warps)
})

test('Live asks about a clip’s timing where the script can’t answer, and interrupts a knob drag', async (t) => {
  const { live, app, audio, midi } = await begin(t, {
    services: { fades: 'lost' },
    habits: { selects: true },
  })
  const path = join(live.install.exports, 'loop.wav')
  writeFileSync(path, 'sound')
  const props = { ...arranged(0, 4).props, kind: 'audio', warping: false }
  await app.apply(create('clip', 'clipOne', { parent: audio, path, props }))
  const asked = app.next((message) => message.t === 'modal')
  const warped = app.apply({ c: 'set', id: 'clipOne', props: { warping: true } })
  assert.match((await asked).modal.line, /timing/)
  await live.do.answer({ answer: 'yes' })
  assert.equal((await warped)[0]!.ok, true)

  const values = Array.from({ length: 500 }, (_, step) => step / 500)
  const dragged = live.do.drag({ id: midi, key: 'pan', values })
  await app.apply(create('track', 'newTrack', { index: 0 }))
  await dragged
  await app.listen()
  assert.ok((app.props(midi).pan as number) < values.at(-1)!)
})

test("what isn't available yet gives a warning, and what doesn't exist is refused", async (t) => {
  const { live, app, midi, scenes } = await begin(t, { edition: 'intro' })
  const clip = { view: 'session', kind: 'midi', scene: scenes[0]!, length: 4 }
  const results = await app.apply(
    { c: 'set', id: midi, props: { inType: 't:nowhere' } },
    create('clip', 'clipOne', { parent: midi, props: clip }),
    { c: 'set', id: 'clipOne', props: { groove: 'Swing 16' } },
    create('device', 'plug', {
      parent: midi,
      plugin: { name: 'Absent' },
      props: { className: 'PluginDevice' },
    }),
    create('return', 'third'),
    { c: 'link', ids: [midi], token: 'pair' },
    create('scene', midi),
  )
  assert.match(results[0]!.warnings[0], /^inType: .*\(yet\)$/)
  assert.match(results[2]!.error, /Groove Pool/)
  assert.deepEqual(
    results.map(({ code }) => code ?? 'ok'),
    ['ok', 'ok', 'missing', 'not_installed', 'return_limit', 'link_limited', 'exists'],
  )
  await live.do.refuse({ kind: 'set', code: 'busy', times: 2 })
  const set = { c: 'set', id: 'song', props: { tempo: 90 } }
  assert.deepEqual(
    (await app.apply(set, set, set)).map(({ code }) => code),
    ['busy', 'busy', undefined],
  )
})

test('a lane’s key is listed as automated, and a value on it stands until it is re-enabled', async (t) => {
  const { live, app, midi } = await begin(t)
  const heard = async () =>
    (await app.listen()).upserts.find(({ id }: Message) => id === midi)?.props
  const lane = { id: midi, target: 'mixer:volume' }
  await live.do.draw({ ...lane, points: [[0, 0.2]] })
  assert.deepEqual(await heard(), { _automated: ['volume'] })
  await live.do.set({ id: midi, props: { volume: 0.5, pan: 0.5 } })
  assert.deepEqual(await heard(), { 'ov:volume': true, volume: 0.5, pan: 0.5 })
  await live.do.reenable()
  assert.deepEqual(await heard(), { 'ov:volume': false })
  await live.do.draw({ ...lane, points: null })
  assert.deepEqual(await heard(), { _automated: [] })
})

test('a plug-in lists its configured knobs with their values, and one place of Live’s own', async (t) => {
  const { live, midi } = await begin(t, { plugins: ['Synth'] })
  const id = await live.do.load({ track: midi, device: 'Synth', plugin: true })
  const { props } = live.set.get(id)
  const listed = () => (props.params as { n: string }[]).map(({ n }, i) => [n, props[`p:${i}`]])
  for (const knob of [7, 3]) {
    await live.do.turnKnob({ id, knob, value: knob / 8, configure: true })
    await live.pass(5)
  }
  await live.do.set({ id, props: { 'x:configure': '3' } })
  assert.deepEqual(listed(), [
    ['Device On', 1],
    ['Knob 3', 0.375],
    ['Parameter', 0],
  ])
  assert.equal(props['p:3'], undefined)
})

test('a lane keeps its first point and two points at a time; the tempo’s is only cleared', async (t) => {
  const { live, app, midi } = await begin(t)
  const seen = async (id: string, key: string): Promise<unknown[]> => {
    await app.listen()
    const { props } = live.set.get(id)
    return [props._automated, props[`ov:${key}`]]
  }
  const bend = [
    [0, 0],
    [4, 0.1],
    [4, 0.2],
    [4, 0.3],
  ]
  await live.do.draw({ id: midi, target: 'mixer:pan', points: bend })
  assert.deepEqual(live.set.tree.lane(midi, 'mixer:pan')?.points, [
    [-63_072_000, 0],
    ...bend.toSpliced(2, 1),
  ])

  await live.do.draw({ id: 'master', target: 'mixer:Tempo', points: [[8, 90]] })
  await app.apply({ c: 'set', id: 'song', props: { tempo: 100 } })
  assert.deepEqual(await seen('song', 'tempo'), [['tempo'], true])
  await live.do.draw({ id: 'master', target: 'mixer:Tempo', points: null })
  assert.deepEqual(await seen('song', 'tempo'), [[], false])
  assert.equal(live.set.tree.lane('master', 'mixer:Tempo')?.points.length, 1)
})
