// What devices do to their contents, as an app sees it over a real socket.
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test, type TestContext } from 'node:test'
import { gunzipSync } from 'node:zlib'
import type { LiveOptions } from '../index.ts'
import { asText } from '../set/objects.ts'
import { TestApp } from '../testing/app.ts'
import { liveInFolder } from '../testing/live-in-folder.ts'

async function begin(t: TestContext, habits: LiveOptions['habits'] = {}) {
  const { live, folder } = await liveInFolder(t, { habits: { firstRead: false, ...habits } })
  const app = await TestApp.join(live)
  t.after(() => app.close())
  const exported = async (id: string, op = 'export') => app.request({ t: 'device', op, id })
  return { live, folder, app, exported, track: app.orders.tracks![0]! }
}

test('a device that moves inside a rack keeps its knobs, its lane and its id under new keys', async (t) => {
  const { live, app, track } = await begin(t)
  const devices = [
    { className: 'Reverb', name: 'Reverb' },
    { className: 'PluginDevice', name: 'Glass' },
  ]
  const id = await live.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices }],
  })
  const { props } = live.set.get(id)
  const first = { ...props }
  const knobAt = (path: string, of = props): string => `n:${asText(of._nsig)}:${path}:Reverb:0`
  await live.do.set({ id, props: { [knobAt('0.0')]: 0, 'c:0:pan': 0.5 } })
  await live.do.draw({ id: track, target: `${id}:${knobAt('0.0')}`, points: [[0, 1]] })
  assert.equal(props._digest, first._digest)

  await live.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await live.do.moveInner({ id, from: '0.0', to: '1.0' })
  assert.deepEqual(
    [props[knobAt('1.0')], props[knobAt('0.0', first)], props['c:0:pan']],
    [0, null, 0.5],
  )
  assert.ok(live.set.tree.lane(track, `${id}:${knobAt('1.0')}`))
  assert.deepEqual(Object.entries(props._np!), [['0.0', Object.values(first._np!)[0]]])
  assert.ok(props._digest !== first._digest && asText(props._nwas).endsWith(asText(first._nsig)))
  const [result] = await app.apply({ c: 'set', id, props: { [knobAt('0.0', first)]: 1 } })
  assert.deepEqual(
    [result!.translated, props[knobAt('1.0')]],
    [{ [knobAt('0.0', first)]: knobAt('1.0') }, 1],
  )
})

test('a macro alone moves what is mapped to it, also once the rack was loaded from its preset', async (t) => {
  const { live, app, track, exported } = await begin(t)
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  const id = await live.do.load({ track, device: 'Audio Effect Rack', chains })
  await live.do.mapMacro({ id, inner: '0.0', knob: 4, macro: 2, min: 1, max: 9 })
  assert.equal(live.set.get(id).props[`n:${asText(live.set.get(id).props._nsig)}:0.0:Reverb:4`], 1)
  const { path: preset } = await exported(id)
  await app.apply({ c: 'create', type: 'device', id: 'made', parent: track, preset, props: {} })
  const { props } = live.set.get('made')
  const knob = `n:${asText(props._nsig)}:0.0:Reverb:4`
  await live.do.set({ id: 'made', props: { 'p:3': 127 } })
  assert.equal(props[knob], 9)
  await live.do.set({ id: 'made', props: { [knob]: 3 } })
  assert.equal(props[knob], 9)
})

test('what automates a chain and what listens to a track follow them', async (t) => {
  const { live, app, track } = await begin(t)
  const chains = ['A', 'B'].map((name) => ({ name, devices: [] }))
  const id = await live.do.load({ track, device: 'Audio Effect Rack', chains })
  const volume = (chain: number): string =>
    `${id}:c:${asText(live.set.get(id).props._nsig)}:${chain}:volume`
  await live.do.draw({
    id: track,
    target: volume(1),
    points: [
      [0, 0.2],
      [4, 0.9],
    ],
  })
  assert.deepEqual(live.set.get(id).props._automated, ['c:1:volume'])
  await live.do.eraseChain({ id, chain: '0' })
  assert.ok(live.set.tree.lane(track, volume(0)))

  const compressor = await live.do.load({ track, device: 'Compressor' })
  const source = app.orders.tracks![1]!
  await live.do.rename({ id: source, name: 'Kick' })
  await live.do.set({ id: compressor, props: { 'x:input_routing_type': 'Kick' } })
  await live.do.rename({ id: source, name: 'Thump' })
  assert.equal(live.set.get(compressor).props['x:input_routing_type'], 'Thump')
})

test('a preset finds its pack wherever that lies, and loads without one that is gone', async (t) => {
  const { live, app, track, exported } = await begin(t)
  const samples = { 'Hat.aif': 'hat' }
  const path = join(await live.do.installPack({ id: 'drums', name: 'Drums', samples }), 'Hat.aif')
  const id = await live.do.load({ track, device: 'Simpler' })
  await live.do.dropSample({ id, path })
  const { path: preset } = await exported(id)
  const warnings = async () => (await app.apply({ c: 'set', id, preset, props: {} }))[0]!.warnings
  await live.do.removePack({ id: 'drums' })
  assert.deepEqual(await warnings(), ['preset: the pack “Drums” isn’t installed'])
  await live.do.installPack({ id: 'drums', name: 'Drums 2', samples: {} })
  assert.deepEqual(await warnings(), ['sample: Hat.aif can’t be found'])
  const root = await live.do.installPack({ id: 'drums', name: 'Drums 2', samples })
  assert.deepEqual(
    [await warnings(), live.set.get(id).props._path],
    [undefined, join(root, 'Hat.aif')],
  )
})

test('a plug-in says when it is back at a sound, and a noisy one never exports the same', async (t) => {
  const { live, app, track, exported } = await begin(t)
  const id = await live.do.load({ track, device: 'Glass', plugin: true })
  const back = async (sound: string) => {
    await live.do.pickSound({ id, sound })
    return '_pback' in (await app.listen()).upserts[0]!.props
  }
  assert.deepEqual([await back('a'), await back('b'), await back('a')], [false, false, true])
  await live.do.habit({ name: 'soundNoise' })
  const [one, other] = [await exported(id, 'pstate'), await exported(id, 'pstate')]
  assert.ok(one.pstate !== other.pstate && one.size === other.size)
})

test('a patch writes its data back in its own form, and keeps it when emptied', async (t) => {
  const { live, app, track, folder } = await begin(t, { patchData: true })
  const id = await live.do.loadMax({ track, name: 'Shaper' })
  const give = async (data: string) => {
    writeFileSync(join(folder, 'blob'), data)
    return (await app.apply({ c: 'blobset', id, path: join(folder, 'blob') }))[0]!
  }
  await give('{"a":1}')
  await app.hears(id, '_blobsig')
  assert.equal(Buffer.from(live.set.get(id).inside!.blob!).toString(), '{\n "a": 1\n}\0')
  assert.equal((await give('')).kept, true)
})

test('a drifted device differs in its export until a preset is loaded', async (t) => {
  const { live, app, track, exported } = await begin(t, { drift: true })
  const text = async (id: string) => gunzipSync(readFileSync((await exported(id)).path)).toString()
  const own = await live.do.load({ track, device: 'Reverb' })
  await app.apply({
    c: 'create',
    type: 'device',
    id: 'made',
    parent: track,
    props: { className: 'Reverb' },
  })
  assert.notEqual(await text('made'), await text(own))
  await app.apply({ c: 'set', id: 'made', preset: (await exported(own)).path, props: {} })
  assert.equal(await text('made'), await text(own))
})

test('a slow helper lists what it has not read of an opened Set', async (t) => {
  const { live, track, folder } = await begin(t, { helperSlow: 'never' })
  await live.do.loadMax({ track, name: 'Shaper' })
  const path = join(folder, 'Song.als')
  await live.do.save({ path })
  await live.do.open({ path })
  const stuck = (await TestApp.join(live)).of(track, 'device')[0]!.props
  assert.deepEqual([stuck._hwait, stuck._blobsig], ['blob,x', undefined])
  await live.do.habit({ name: 'helperSlow', setting: 5 })
  await live.do.open({ path })
  const app = await TestApp.join(live)
  const { id } = app.of(track, 'device')[0]!
  await app.knows(id, '_blobsig')
  assert.equal(app.props(id)._hwait, '')
})
