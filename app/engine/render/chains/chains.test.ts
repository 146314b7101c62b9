import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SONG_ID } from '@vantoro/core'
import type { PeerInfo, Props } from '@vantoro/core'
import { IdMap, Shadow } from '../../live/index.ts'
import { RenderModel } from '../model/render-model.ts'
import { Song, file } from '../song.testing.ts'
import { innerSoundsOf, liveChainOf, pluginRenderable } from './live-chain.ts'
import { chainOf, formatOf, soonBy, standInOf } from './render-chain.ts'
import type { OkLiveChain } from './types.ts'
import { isAtOrAfter, unitKey } from './unit-keys.ts'
import {
  innerHere,
  innerNameHere,
  innerOf,
  noticeNode,
  playerPlace,
  unitPath,
  unitPluginOf,
  unitTrackOf,
} from './units.ts'

const inner = (path: string, kind: string, sig = '0a0a0a'): Props => ({
  [`np:${sig}:${path}:v`]: '0123abcd:1:2',
  [`np:${sig}:${path}:s`]: file('c'),
  [`np:${sig}:${path}:k`]: kind,
})

function withRack(): { song: Song; track: string; rack: string } {
  const song = new Song()
  const track = song.track('midi', { name: 'Lead' })
  song.effect(track, 'MidiPitcher')
  const sounds = {
    ...inner('0.0', 'midi_effect'),
    ...inner('0.1', 'instrument'),
    ...inner('0.3', 'audio_effect'),
  }
  const props = { className: 'InstrumentGroupDevice', kind: 'instrument', name: 'Rack', ...sounds }
  const rack = song.add('device', track, props, 'rack')
  song.plugin(track)
  return { song, track, rack }
}

test("a track's render chain is the row of plug-ins from its instrument on", () => {
  const song = new Song()
  const track = song.track()
  const arp = song.effect(track, 'MidiArpeggiator')
  const plugins = [song.plugin(track), song.plugin(track), song.plugin(track)]
  const eq = song.add('device', track, { className: 'Eq8', kind: 'audio_effect' })
  const last = song.plugin(track)
  const said = (): unknown => {
    const chain = chainOf(song.doc, track)
    if (chain.kind === 'ok')
      return [chain.plugins.map((p) => p.deviceId), chain.rest.map((d) => d.id)]
    return chain.kind === 'none' ? 'none' : `${chain.kind}: ${chain.reason}`
  }
  const ways = (...ids: string[]): unknown[] => ids.map((id) => standInOf(song.doc, id))
  assert.deepEqual(said(), [plugins, [eq, last]])
  const onReturn = song.plugin(song.add('return', SONG_ID, {}))
  assert.deepEqual(ways(arp, plugins[2]!, last, onReturn), [
    undefined,
    'render',
    'capture',
    'capture',
  ])
  assert.deepEqual(
    [3, 4].map((m) => pluginRenderable(liveChainOf(song.doc, track), m, song.doc)),
    [true, false],
  )

  song.doc.apply({ op: 'delete', id: eq })
  for (let n = 0; n < 5; n++) song.plugin(track)
  assert.equal(
    said(),
    'unsupported: it plays through more than 8 plug-ins in a row, more than a render takes',
  )
  song.set(last, { pluginState: null })
  assert.equal(said(), "pending: the sound of Synth isn't shared yet")
  song.set(arp, { 'p:0': 0 })
  song.envelope(song.clip(track), `${arp}:3`, [[0, 1]])
  assert.equal(
    said(),
    "unsupported: it has a MIDI effect before the plug-in that changes the notes it plays (a knob of the MIDI effect before it (MidiArpeggiator) is drawn, which isn't followed here)",
  )
  assert.deepEqual(ways(plugins[0]!), ['capture'])
  assert.deepEqual(['1a2b3c4d', '1A2B3C4D', '1a2b3c4', '1a2b3c4d5'].map(formatOf), [
    'vst3',
    'vst2',
    'vst2',
    'vst2',
  ])
})

test('the units inside a rack stand before it, and a key changes with what comes before its unit', () => {
  const { song, track, rack } = withRack()
  const chain = (): OkLiveChain => liveChainOf(song.doc, track) as OkLiveChain
  assert.deepEqual(
    chain().units.map(({ name }) => name),
    [
      'MidiPitcher',
      'a plug-in inside Rack',
      'what arrives at a plug-in inside Rack',
      'a plug-in inside Rack',
      'Rack',
      'Synth',
    ],
  )
  assert.equal(chain().first, 1)
  assert.match(
    chain().units[1]!.key,
    /^plugin:vst3:0123abcd:c{64}:live:InstrumentGroupDevice:[0-9a-f]{32}:w2$/,
  )
  const cases: [Props, string[]][] = [
    [{ name: 'Other', 'x:view_mode': 1, 'x:macro_name.0': 'Tone', 'c:0:name': 'Low' }, []],
    [{ 'p:1': 3 }, ['rack-i0-1', 'rack-b0-3', 'rack']],
    [{ 'n:0a0a0a:0.2:Eq8:4': 1 }, ['rack-b0-3', 'rack']],
    [{ 'n:0a0a0a:0.3:PluginDevice:0': 0 }, ['rack-i0-3', 'rack']],
  ]
  for (const [props, expected] of cases) {
    const before = chain().units
    song.set(rack, props)
    const changed = chain().units.filter(({ key }, index) => key !== before[index]!.key)
    assert.deepEqual(
      changed.map(({ deviceId }) => deviceId),
      expected,
    )
  }
  assert.deepEqual(
    ['1.3', '1.2.0.1', '1.1', '2.0'].map((path) => isAtOrAfter(path, '1.2')),
    [true, true, false, false],
  )
  const bare = song.add('device', track, { className: 'PluginDevice', 'p:0': 0 })
  assert.equal(unitKey(song.node(bare)), 'plugin:?::none:off')
  assert.equal(liveChainOf(song.doc, song.track('audio')).kind, 'none')
})

test('of two entries for one path only the greater signature counts, even when it is incomplete', () => {
  const { song, rack } = withRack()
  song.set(rack, { 'np:0b0000:0.1:k': 'instrument', 'np:0a0a0a:0.0:v': 'x:y' })
  assert.deepEqual(
    innerSoundsOf(song.node(rack)).map(({ path, pluginId }) => [path, pluginId]),
    [['0.3', '0123abcd']],
  )
  const state = 'c'.repeat(64)
  const summary = { v: 1, state, by: 'ben', libs: [], dllsMissing: [], silent: false }
  // The author's check of a sound ends after somebody has rearranged the rack.
  song.set(rack, { 'np:0b0000:0.3:c': summary })
  assert.equal(innerSoundsOf(song.node(rack)).length, 1)
})

test('a unit inside a rack is named and placed by the document and by Live', () => {
  const { song, track, rack } = withRack()
  const { doc } = song
  const ids = new IdMap()
  const ctx = (plugin: Props): Parameters<typeof innerHere>[0] => {
    const node = {
      id: rack,
      type: 'device' as const,
      parent: track,
      props: { _np: { '0.3': plugin } },
    }
    return { client: { doc }, ids, shadow: Shadow.from({ nodes: [node], orders: {} }) }
  }
  const names = (): unknown[] =>
    [
      { name: 'Echo', m: false },
      { name: 'Echo' },
      { name: 'Echo', m: true },
      { name: 'Unknown plug-in' },
    ].map((plugin) => innerNameHere(ctx(plugin), rack, '0.3'))
  assert.deepEqual(names(), ['Echo', 'Echo', undefined, undefined])
  song.set(rack, { 'np:0a0a0a:0.3:n': 'Delay' })
  assert.deepEqual(names(), ['Echo', 'Delay', 'Delay', 'Delay'])
  assert.equal(innerHere(ctx({ m: true }), 'rack-b0-3')?.plugin?.missing, true)
  assert.deepEqual(playerPlace(ctx({}), 'rack-i0-3'), {
    after: rack,
    inner: '0.3',
    key: 'rack-i0-3',
  })
  assert.match(unitPath(doc, 'rack-b0-3', 'Delay'), /Lead.* › .*Rack.* › what arrives at “Delay”$/)
  assert.deepEqual(
    ['rack-i0-3', 'rack-b0-3'].map((id) => [
      unitPluginOf(doc, id)?.name,
      unitTrackOf(doc, id),
      noticeNode(doc, id),
    ]),
    [
      ['Delay', track, rack],
      [undefined, undefined, rack],
    ],
  )
  doc.apply({ op: 'delete', id: rack })
  assert.deepEqual(
    [innerOf(doc, 'rack-i0-3'), unitPath(doc, 'rack-i0-3'), noticeNode(doc, 'rack-i0-3')],
    [undefined, 'the song', 'rack-i0-3'],
  )
})

test("an LFO on a rack's knob makes the plug-ins inside it inexact", () => {
  const { song, track, rack } = withRack()
  const model = new RenderModel('darwin')
  const reasons = () =>
    model.pluginsInexact(song.doc, track, [unitPluginOf(song.doc, 'rack-i0-3', () => 'Echo')!])
  assert.deepEqual(reasons(), [])
  song.add('device', track, { className: 'MxDeviceAudioEffect', 'mx:Map': `1|${rack}:1` })
  assert.deepEqual(reasons(), [
    { index: 0, why: 'a Max device or an LFO moves a knob of the rack Echo is inside of' },
  ])
})

test("only another editor's announcement of a render counts", () => {
  const announces = (clientId: string, role: string, device: string): boolean => {
    const peer = { clientId, role, focus: { render: { soon: [device] } } } as PeerInfo
    return soonBy({ clientId: 'ann', peers: [peer] }, ['synth'])
  }
  assert.deepEqual(
    [
      announces('ben', 'editor', 'synth'),
      announces('ben', 'editor', 'echo'),
      announces('ben', 'viewer', 'synth'),
      announces('ann', 'editor', 'synth'),
    ],
    [true, false, false, false],
  )
})
