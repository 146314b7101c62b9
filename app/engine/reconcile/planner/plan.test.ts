import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import { signature } from '../../context/index.ts'
import { linkSignature } from './links.ts'
import type { PlanDeps } from './plan-deps.ts'
import { Sketch, fileRef } from './sketch.testing.ts'

const MIDI = { kind: 'midi' }
const effect = (name: string): Props => ({
  className: name,
  kind: 'audio_effect',
  insertName: name,
})
const synth = (name: string): Props => ({ ...effect(name), kind: 'instrument' })
const take = (start: number, length = 4): Props => ({ ...MIDI, view: 'arrangement', start, length })
const note = (start: number, duration = 1): Props => ({ pitch: 60, start, duration })

const twoTracks = (): Sketch =>
  new Sketch()
    .both('scene', 'part')
    .both('track', 'bass', 'song', MIDI)
    .both('track', 'keys', 'song', MIDI)

test('deletes come first, then placements, parents before children, updates, and notes last', () => {
  const sketch = twoTracks()
    .both('clip', 'gone', 'bass', take(0))
    .both('clip', 'slid', 'bass', take(4))
  sketch.set('bass', { volume: 0.1 }).add('track', 'lead', 'song', MIDI)
  sketch.add('clip', 'late', 'lead', take(8)).add('note', 'tone', 'late', note(0))
  sketch.add('clip', 'soon', 'lead', take(0)).set('slid', { start: 0 }).delete('keys', 'gone')
  assert.deepEqual(sketch.steps(), [
    'delete gone',
    'delete keys',
    'set slid',
    'create lead',
    'create soon',
    'create late',
    'set bass',
    'notes late',
  ])
})

test('Arrangement clips that change places cut each other nowhere', () => {
  const sketch = twoTracks()
    .both('clip', 'verse', 'bass', take(0))
    .both('clip', 'chorus', 'bass', take(8))
    .both('clip', 'outro', 'bass', take(20))
  sketch.set('verse', { start: 9, length: 1 }).set('chorus', { start: 0 })
  assert.deepEqual(sketch.commands(), [
    { c: 'set', id: 'verse', props: { start: 25 } },
    { c: 'set', id: 'chorus', props: { start: 0 } },
    { c: 'set', id: 'verse', props: { start: 9, length: 1 } },
  ])
})

test('a failed node stays out until it changes; what is local or inside a deleted track is left', () => {
  const sketch = twoTracks().set('bass', { volume: 0.1 })
  const failed = new Map([['bass', signature(sketch.doc.get('bass')!)]])
  assert.deepEqual(sketch.steps({ failed }), [])
  assert.deepEqual(sketch.set('bass', { volume: 0.2 }).steps({ failed }), ['set bass'])

  const deleted = twoTracks()
    .both('clip', 'clip', 'bass', take(0))
    .both('note', 'tone', 'clip', note(0))
  assert.deepEqual(deleted.delete('bass').steps(), ['delete bass'])
  const local = twoTracks().delete('bass')
  assert.deepEqual(local.steps({ localOnly: new Set(['bass']) }), [])
})

test('while the person works, devices and tracks wait; scenes and values don’t', () => {
  const sketch = twoTracks().both('scene', 'outro').both('device', 'echo', 'bass', effect('Echo'))
  sketch.delete('echo', 'keys', 'outro').set('bass', { volume: 0.1 })
  sketch.add('track', 'lead', 'song', MIDI).add('clip', 'clip', 'lead', take(0))
  assert.deepEqual(sketch.steps({ pause: true }), ['hold echo', 'delete outro', 'set bass'])
  const { pauseWaits, commands } = sketch.plan({ pause: true, silenced: new Set(['echo']) })
  assert.deepEqual([[...pauseWaits].sort(), commands.length], [['clip', 'echo', 'keys', 'lead'], 2])
  assert.deepEqual([...sketch.plan({ pauseRemovals: true }).pauseWaits], ['keys'])

  const inGroup = twoTracks().both('device', 'echo', 'bass', effect('Echo'))
  inGroup.add('track', 'band', 'song', { kind: 'group' }).move('band', 'echo')
  inGroup.both('track', 'drum', 'song', { ...MIDI, group: 'band' })
  // A Live without the helper makes no group, in no pause.
  const failed = new Map([['band', signature(inGroup.doc.get('band')!)]])
  assert.deepEqual([...inGroup.plan({ pause: true, failed }).pauseWaits], [])

  const back = twoTracks().both('device', 'echo', 'bass', effect('Echo'), { _deleting: true })
  assert.deepEqual(back.touch('echo').commands(), [
    { c: 'hold', id: 'echo', on: false, why: 'delete' },
  ])
})

test('Live keeps a track, and no empty group', () => {
  const none = twoTracks().delete('bass', 'keys')
  assert.deepEqual([none.steps(), [...none.plan().lastWaits]], [['delete bass'], ['keys']])

  const grouped = (): Sketch =>
    twoTracks()
      .both('track', 'band', 'song', { kind: 'group' })
      .both('track', 'drum', 'song', { ...MIDI, group: 'band' })
  const emptied = grouped().delete('drum')
  // Live can't make a group without tracks.
  const withEmptyGroup = grouped().add('track', 'horns', 'song', { kind: 'group', group: 'band' })
  for (const sketch of [emptied, withEmptyGroup.delete('drum')]) {
    assert.deepEqual(
      [sketch.steps(), [...sketch.plan().emptied]],
      [['delete band', 'delete drum'], ['band']],
    )
  }
  const { commands, unsupported } = twoTracks()
    .add('track', 'band', 'song', { kind: 'group' })
    .plan({ structure: true })
  assert.deepEqual([commands, unsupported], [[], []])
  const refilled = grouped().delete('drum').set('keys', { group: 'band' })
  assert.deepEqual(refilled.steps({ structure: true }), ['reorder keys', 'delete drum'])
  assert.deepEqual(grouped().delete('band').steps({ structure: true }), ['ungroup band'])

  // The device would go with the group, were that deleted first.
  const left = grouped().both('device', 'echo', 'drum', effect('Echo')).move('bass', 'echo')
  assert.deepEqual(left.delete('drum', 'band').steps({ structure: true }), [
    'move echo',
    'delete band',
    'delete drum',
  ])
})

test('clips and locators move in an order in which none lands on another', () => {
  const sketch = twoTracks()
    .both('clip', 'one_', 'bass', take(0))
    .both('clip', 'two_', 'bass', take(4))
  sketch.both('locator', 'from', 'song', { time: 0 }).both('locator', 'next', 'song', { time: 8 })
  sketch.set('from', { time: 8 }).set('next', { time: 16 })
  sketch.set('one_', { start: 4 }).set('two_', { start: 8 })
  assert.deepEqual(sketch.steps(), ['set two_', 'set one_', 'set next', 'set from'])
})

test('one device out of place costs one move, and a new one counts in the indexes', () => {
  const sketch = twoTracks()
  for (const id of ['aaaa', 'bbbb', 'cccc'])
    sketch.both('device', id, 'bass', effect('Echo')).touch(id)
  sketch.add('device', 'made', 'bass', effect('Echo')).move('bass', 'aaaa')
  assert.deepEqual(sketch.commands().slice(1), [
    { c: 'move', id: 'aaaa', parent: 'bass', index: 3 },
  ])
})

test('the losers of a clash aren’t made, and no winner is put over one', () => {
  const later = (id: string): number => (id === 'mine' ? 1 : 2)
  const clips = twoTracks()
    .both('clip', 'mine', 'bass', take(0))
    .add('clip', 'hers', 'bass', take(2))
  const synths = twoTracks()
    .both('device', 'mine', 'bass', synth('Drift'))
    .add('device', 'hers', 'bass', synth('Meld'))
  for (const [order, deferred] of [
    [later, ['hers']],
    [(id: string) => -later(id), []],
  ] as const) {
    const lane = clips.plan({ clipOrder: order })
    assert.deepEqual(
      [lane.commands, [...lane.laneWaits], [...lane.deferred]],
      [[], ['hers'], deferred],
    )
    const chain = synths.plan({ singleOrder: order })
    assert.deepEqual(
      [chain.commands, [...chain.instrumentWaits], [...chain.deferred]],
      [[], ['hers'], deferred],
    )
  }
  assert.deepEqual(synths.delete('mine').steps(), ['delete mine', 'create hers'])
})

test('moved time leaves back only what would cut the losers of a clash, or what waits for that', () => {
  const sketch = twoTracks()
  for (const [id, start] of Object.entries({ verse: 0, bridge: 4, under: 8, over: 13, outro: 20 }))
    sketch.both('clip', id, 'bass', take(start)).set(id, { start: start + 4 })
  sketch.set('over', { start: 14 })
  const { commands, laneWaits } = sketch.plan({ clipOrder: (id) => (id === 'under' ? 1 : 2) })
  assert.deepEqual(
    commands.map(({ docId }) => docId),
    ['over', 'outro'],
  )
  assert.deepEqual([...laneWaits].sort(), ['bridge', 'under', 'verse'])
})

test('a clip isn’t put over one that waits to leave', () => {
  const sketch = twoTracks()
    .both('clip', 'first', 'bass', take(0))
    .both('clip', 'waits', 'bass', take(8), { start: 4 })
  sketch.set('first', { start: 4 })
  assert.deepEqual(sketch.steps(), [])
  assert.deepEqual(sketch.touch('waits').steps(), ['set waits', 'set first'])
})

test('a recording that has no file yet keeps no other clip out of Live', () => {
  const sketch = new Sketch().both('track', 'vox_', 'song', { kind: 'audio' })
  const audio = (start: number): Props => ({ ...take(start), kind: 'audio' })
  sketch.add('clip', 'done', 'vox_', { ...audio(0), file: fileRef('a') })
  sketch.add('clip', 'late', 'vox_', audio(2))
  const deps = { clipOrder: (id: string) => (id === 'late' ? 2 : 1), filePath: () => '/file' }
  assert.deepEqual(sketch.steps(deps), ['create done'])
  assert.deepEqual(sketch.set('late', { file: fileRef('b') }).steps(deps), ['create late'])
})

test('notes go as Live will hold them', () => {
  const sketch = twoTracks()
    .both('clip', 'clip', 'bass', take(0))
    .both('note', 'long', 'clip', note(0, 2))
  sketch.add('note', 'next', 'clip', note(1)).add('note', 'twin', 'clip', note(1)).touch('long')
  const [notes] = sketch.plan().commands
  const changes = {
    add: [{ id: 'next', props: note(1) }],
    modify: [{ id: 'long', props: { duration: 1 } }],
  }
  assert.deepEqual([notes!.cmd, notes!.weight], [{ c: 'notes', clip: 'clip', ...changes }, 2])
})

test('what a lost clip held follows it when it is made again', () => {
  const sketch = twoTracks()
    .both('clip', 'clip', 'bass', take(0))
    .both('note', 'tone', 'clip', note(0))
  sketch.shadow.remove('clip', new Set())
  assert.deepEqual([...sketch.touch('clip').plan().deferred], ['tone'])
})

test('an audio clip waits for its file, and is made anew when it plays another', () => {
  const props = { ...take(0), kind: 'audio', file: fileRef('a') }
  const audio = (): Sketch => new Sketch().both('track', 'vox_', 'song', { kind: 'audio' })
  const { commands, needFiles, deferred } = audio().add('clip', 'clip', 'vox_', props).plan()
  assert.deepEqual(
    [commands, needFiles, [...deferred]],
    [[], [{ docId: 'clip', ref: props.file }], ['clip']],
  )

  const other = audio().both('clip', 'clip', 'vox_', props, { _path: '/old' }).touch('clip')
  const copyOf = (): string => 'b'.repeat(64)
  assert.deepEqual(other.steps({ copyOf }), [])
  const anew = ['delete clip', 'create clip']
  assert.deepEqual(other.steps({ copyOf, filePath: () => '/new' }), anew)
  const offline = audio().both('clip', 'clip', 'vox_', props, { _path: '' }).touch('clip')
  assert.deepEqual(offline.steps({ copyOf, filePath: () => '/new' }), anew)
})

test('how a device is made, and why it isn’t', () => {
  const preset = fileRef('a')
  const max = { className: 'MxDeviceAudioEffect', insertName: 'LFO', preset }
  const unloadable = () => ({ kind: 'error', code: 'max_unloadable', message: 'No.' }) as const
  const edition = { devicesOff: new Set(['Echo']), editionLabel: 'Live Intro' }
  const cases: [Props, Partial<PlanDeps>, made: object | null, told?: string[]][] = [
    [
      { className: 'PluginDevice', pluginId: '0123abcd' },
      { pluginLoad: true },
      { plugin: { name: 'Echo', format: 'vst3' } },
    ],
    [{ preset }, { presets: () => ({ kind: 'path', path: '/p' }) }, { preset: '/p' }],
    [{ preset }, { presets: () => ({ kind: 'need', refs: [] }) }, null],
    [{ file: preset }, { deviceSamples: true, filePath: () => '/f' }, { path: '/f' }],
    [max, { presets: unloadable, maxLoad: true }, { max: { name: 'LFO' } }],
    [max, { presets: unloadable }, null, ['max_unloadable']],
    [
      { preset, insertName: null },
      { presets: () => ({ kind: 'error', message: 'No.' }) },
      null,
      ['preset', 'unsupported'],
    ],
    [{ className: 'AutoFilter2' }, { liveVersion: '12.1.11' }, null, ['live_version']],
    [{}, edition, {}, ['edition_device']],
    [{}, { ...edition, editionTold: new Set(['class:Echo']) }, {}],
  ]
  for (const [own, deps, made, told = []] of cases) {
    const { className, kind, insertName } = { ...effect('Echo'), ...own } as Props
    const result = twoTracks()
      .add('device', 'made', 'bass', { ...effect('Echo'), ...own })
      .plan(deps)
    const plain = {
      c: 'create',
      type: 'device',
      id: 'made',
      parent: 'bass',
      index: 0,
      props: { className, kind, insertName },
    }
    assert.deepEqual(
      result.commands.map(({ cmd }) => cmd),
      made ? [{ ...plain, ...made }] : [],
    )
    assert.deepEqual(
      [...result.notices, ...result.unsupported].map(({ code }) => code),
      told,
    )
  }
})

test('a frozen track is thawed only for what it refuses, and not without end', () => {
  const frozen = (): Sketch =>
    new Sketch()
      .both('track', 'bass', 'song', { ...MIDI, frozen: true })
      .both('clip', 'clip', 'bass', take(0))
  assert.deepEqual(frozen().set('clip', { name: 'Verse', start: 4 }).steps(), ['set clip'])
  const sketch = frozen().add('note', 'tone', 'clip', note(0))
  assert.deepEqual([...sketch.plan().thawed, ...sketch.plan().freezeWaits], ['bass', 'bass'])
  assert.deepEqual(sketch.steps({ thawLimit: () => true }), ['notes clip'])
  assert.deepEqual(
    [sketch.steps({ pause: true }), [...sketch.plan({ pause: true }).pauseWaits]],
    [[], ['clip', 'tone']],
  )
})

test('a freeze goes last, and waits while its track is being filled', () => {
  const sketch = twoTracks().set('bass', { frozen: true, volume: 0.1 }).set('keys', { volume: 0.1 })
  assert.deepEqual(sketch.steps(), ['set bass', 'set keys', 'set bass'])
  assert.deepEqual([...sketch.plan({ saveFirst: () => true }).freezeWaits], ['bass'])
  sketch.add('clip', 'clip', 'bass', take(0))
  assert.deepEqual(sketch.steps(), ['create clip', 'set bass', 'set keys'])
})

test('a track keeps its kind while it holds a clip that only this Live has', () => {
  const sketch = twoTracks()
    .inLive('clip', 'mine', 'bass', take(0))
    .set('bass', { kind: 'audio', name: 'Bass' })
  const { commands, notices, kindWaits } = sketch.plan({ retype: true })
  assert.deepEqual([commands, [...kindWaits]], [[], ['bass']])
  assert.equal(
    notices[0]!.message,
    "“Bass” is an audio track in the session, and stays a MIDI track here while it holds a clip the session hasn't got: move or delete it to have it follow",
  )
  assert.equal(sketch.plan().notices[0]!.code, 'retype_native')
})

test('scenes move with the fewest drags, or the person is told', () => {
  const sketch = new Sketch()
    .both('scene', 'cccc')
    .both('scene', 'aaaa')
    .both('scene', 'bbbb')
    .move('song', 'cccc')
  assert.deepEqual(sketch.commands({ sceneMoves: true }), [
    { c: 'reorder', id: 'cccc', before: null, group: null },
  ])
  assert.deepEqual(
    [sketch.steps(), sketch.plan().notices.map(({ code }) => code)],
    [[], ['order_native']],
  )
})

test('tracks are linked and unlinked, but not asked again after a refusal', () => {
  const linked = (inDoc: (string | null)[], inLive: (string | null)[]): Sketch => {
    const sketch = new Sketch()
    for (const [i, id] of ['bass', 'keys', 'lead'].entries()) {
      sketch.both('track', id, 'song', { ...MIDI, link: inDoc[i]! }, { link: inLive[i]! }).touch(id)
    }
    return sketch
  }
  const links = true
  const link = { c: 'link', ids: ['bass', 'keys'], token: 'x' }
  const unlinked = linked(['x', 'x', null], [null, null, null])
  assert.deepEqual(unlinked.commands({ links }), [link])
  assert.deepEqual(unlinked.commands({ links, linkRefused: new Set([linkSignature(link)]) }), [])
  assert.deepEqual(linked(['x', 'x', null], ['x', 'x', null]).commands({ links }), [])
  assert.deepEqual(linked(['x', 'x', null], ['x', 'x', 'x']).commands({ links }), [
    { c: 'link', ids: ['lead'], token: null },
  ])
})
