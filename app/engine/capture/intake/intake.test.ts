import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LIMITS, envelopeId } from '@vantoro/core'
import { captureRig, fileRef, knobs } from '../capture.testing.ts'
import type { CaptureRig } from '../capture.testing.ts'
import { Samples } from '../samples/samples.ts'

const PLUGIN = { className: 'PluginDevice', name: 'Synth', params: knobs('Device On', 'Cutoff') }
const CLIP = { view: 'session', kind: 'midi', length: 4 }

const ops = ({ submitted }: CaptureRig): string[] =>
  submitted.splice(0).map(({ op }) => `${op.op} ${op.id}`)

function withScenes(rig: CaptureRig, count: number): void {
  for (let at = 0; at < count; at++) rig.both(`scene${at}`, 'scene', 'song', {})
}

test('before the pairing, and for a viewer, nothing is submitted', (t) => {
  const rig = captureRig(t)
  rig.ctx.status.ready = false
  rig.report('midi', { _armed: true })
  assert.equal(rig.ctx.status.changedAt, 0)
  rig.report('midi', { volume: 0.1 })
  assert.deepEqual([rig.ctx.status.changedAt, rig.dirty], [rig.clock.now(), []])

  rig.ctx.status.ready = true
  rig.client.role = 'viewer'
  rig.batch({ upserts: [rig.upsert('midi', { volume: 0.2 })], deletes: ['audio'] })
  assert.deepEqual(new Set(rig.dirty.map(({ id }) => id)), new Set(['midi', 'audio']))
  assert.deepEqual([rig.runs, ops(rig)], [[50], []])
})

test('a delete names the node by its document id, and spares one that has a new object', (t) => {
  const rig = captureRig(t)
  rig.inSession('theirs', 'track', 'song', { kind: 'midi' })
  rig.shadow.upsert({ id: 'mine', type: 'track', parent: 'song', props: {} })
  rig.ids.bind('mine', 'theirs')
  rig.ids.bind('reloaded', 'midi')
  rig.batch({ deletes: ['mine', 'midi', 'never-seen'] })
  assert.deepEqual(ops(rig), ['delete theirs'])
  assert.deepEqual(rig.ids.pairs(), [['reloaded', 'midi']])
})

test('a failure at one object loses nothing else of the batch', (t) => {
  const rig = captureRig(t)
  rig.both('rack', 'device', 'midi', { className: 'AudioEffectGroupDevice' })
  t.mock.method(rig.presets.records, 'loadMarkOf', () => assert.fail('broken'))
  rig.batch({
    upserts: [rig.upsert('rack', { 'c:0:mute': true }), rig.upsert('midi', { volume: 0.1 })],
    orders: { tracks: ['audio', 'midi'] },
    focus: { trackId: 'midi' },
  })
  assert.deepEqual(
    rig.submitted.map(({ op }) => op.op),
    ['set', 'move'],
  )
  assert.deepEqual([rig.dirty[0]?.id, rig.client.focus?.trackId], ['rack', 'midi'])
  assert.equal(rig.capture.priorValue('midi', 'volume'), 0.5)
})

test('a new kind, envelope points and base values travel as operations of their own', (t) => {
  const rig = captureRig(t)
  const envelope = envelopeId('clip', 'mixer:pan')
  rig.both('clip', 'clip', 'midi', { view: 'arrangement', kind: 'midi', start: 0, length: 4 })
  rig.both(envelope, 'envelope', 'clip', {
    target: 'mixer:pan',
    points: [
      [0, 0],
      [1, 0],
      [2, 0],
    ],
  })
  rig.both('rack', 'device', 'midi', { className: 'AudioEffectGroupDevice' })
  rig.batch({
    upserts: [
      rig.upsert(envelope, {
        points: [
          [0, 0],
          [1, 1],
          [2, 0],
        ],
      }),
      rig.upsert('rack', { 'c:abc123:0.0.0:volume': 1, _nbase: { 'c:abc123:0.0.0:volume': 0.5 } }),
      rig.upsert('audio', { kind: 'midi', pan: 1 }),
    ],
  })
  assert.deepEqual(
    rig.submitted.map(({ op, kind }) => [kind, 'props' in op ? op.props : op]),
    [
      ['edit', { kind: 'midi' }],
      ['edit', { pan: 1 }],
      ['sync', { 'c:abc123:0.0.0:volume': 0.5 }],
      ['edit', { 'c:abc123:0.0.0:volume': 1 }],
      ['edit', { op: 'splice', id: envelope, from: 1, to: 1, points: [[1, 1]] }],
    ],
  )
  // A build that holds back the value holds back its base, too.
  assert.equal(
    rig.submitted.some(({ theirs }) => theirs),
    false,
  )
})

test('clips that move down a column each leave their slot before the next one enters it', (t) => {
  const rig = captureRig(t)
  withScenes(rig, 5)
  const clips = ['clip0', 'clip1', 'clip2']
  for (const [at, id] of clips.entries())
    rig.both(id, 'clip', 'midi', { ...CLIP, scene: `scene${at}` })
  rig.batch({ upserts: clips.map((id, at) => rig.upsert(id, { scene: `scene${at + 1}` })) })
  assert.deepEqual(
    clips.map((id) => rig.doc.get(id)?.props.scene),
    ['scene1', 'scene2', 'scene3'],
  )
})

test('what Live reads of a new clip comes after the gesture that it was reported with', (t) => {
  const rig = captureRig(t)
  const clips = ['first', 'fresh', 'last']
  for (const [place, id] of clips.entries())
    rig.both(id, 'clip', 'midi', { view: 'arrangement', kind: 'midi', start: 8 * place, length: 8 })
  const changes = [{ length: 4 }, { 'fa.on': false }, { length: 4 }]
  rig.batch({ upserts: clips.map((id, place) => rig.upsert(id, changes[place]!)) })
  assert.deepEqual(ops(rig), ['set first', 'set last', 'set fresh'])
})

test("a loop is shared with both its ends, as Live has them when a collaborator's are on the way", (t) => {
  const rig = captureRig(t)
  withScenes(rig, 1)
  rig.both('riff', 'clip', 'midi', { ...CLIP, scene: 'scene0', loopStart: 0, loopEnd: 4 })
  rig.edit('riff', { loopStart: 3 })
  rig.report('riff', { loopEnd: 2 })
  assert.deepEqual(rig.sets(), [{ loopStart: 0, loopEnd: 2 }])
})

test('a sample that Live only repeats is no choice: a preset brought it, and the session has another', (t) => {
  const rig = captureRig(t)
  const share = t.mock.method(Samples.prototype, 'share', () => {})
  const props = { className: 'OriginalSimpler', file: fileRef(1) }
  rig.both('simpler', 'device', 'midi', props, { _path: '/a.wav' })
  for (const path of ['/a.wav', '/c.wav']) rig.report('simpler', { _path: path })
  assert.deepEqual(
    share.mock.calls.map(({ arguments: [, path] }) => path),
    ['/c.wav'],
  )
  assert.deepEqual(
    rig.dirty.map(({ id }) => id),
    ['simpler'],
  )
})

test('a take is whole for the others once Live no longer says that it records', (t) => {
  const rig = captureRig(t)
  const take = { view: 'arrangement', kind: 'audio', start: 0, length: 0.25, _recording: true }
  rig.add('take', 'clip', 'audio', take)
  rig.report('take', { length: 8 })
  rig.report('take', { _recording: null })
  assert.equal(rig.doc.get('take')?.props.length, 8)
})

test('the fewest siblings move, and a device moves to its place on another track', (t) => {
  const rig = captureRig(t)
  withScenes(rig, 4)
  const scenes = ['scene1', 'scene2', 'scene3', 'scene0']
  rig.batch({ orders: { scenes } })
  assert.deepEqual(ops(rig), ['move scene0'])
  assert.deepEqual(
    rig.doc.children('song', 'scene').map(({ id }) => id),
    scenes,
  )

  rig.both('stays', 'device', 'audio', { className: 'Echo' })
  rig.both('moves', 'device', 'midi', { className: 'Echo' })
  const upserts = [{ ...rig.upsert('moves', {}), parent: 'audio' }]
  rig.batch({ upserts, orders: { 'devices:audio': ['moves', 'stays'] } })
  assert.deepEqual(ops(rig), ['move moves'])
  assert.deepEqual(
    rig.doc.children('audio').map(({ id }) => id),
    ['moves', 'stays'],
  )
})

test('a key that automation lets go of has no value in the mirror', (t) => {
  const rig = captureRig(t)
  rig.report('midi', { _automated: ['volume', 'pan'] })
  rig.report('midi', { _automated: [], pan: 0 })
  assert.deepEqual(
    [rig.shadow.prop('midi', 'volume'), rig.shadow.prop('midi', 'pan')],
    [undefined, 0],
  )
})

test('a new plug-in waits for its id, its envelopes for the plug-in, and neither for ever', (t) => {
  const rig = captureRig(t)
  rig.both('clip', 'clip', 'midi', { view: 'arrangement', kind: 'midi', start: 0, length: 4 })
  const envelope = envelopeId('clip', 'named:1')
  rig.add('named', 'device', 'midi', PLUGIN)
  rig.add('silent', 'device', 'midi', PLUGIN)
  rig.add(envelope, 'envelope', 'clip', { target: 'named:1', points: [[0, 0]] })
  rig.clock.run('1 s')
  assert.deepEqual(ops(rig), [])
  rig.report('named', { _pstate: 'aufx:dely:appl:00000001:9' })
  assert.deepEqual(ops(rig), ['create named', `create ${envelope}`])
  assert.equal(rig.doc.get('named')?.props.pluginId, 'aufx:dely:appl')
  rig.clock.run('3 s')
  assert.deepEqual(ops(rig), ['create silent'])
})

test("a plug-in that comes back by Live's undo shares its sound, though the session once made it", (t) => {
  const rig = captureRig(t)
  rig.both('synth', 'device', 'midi', PLUGIN)
  rig.fromSession('synth')
  rig.batch({ deletes: ['synth'] })
  rig.add('synth', 'device', 'midi', { ...PLUGIN, _pstate: 'id:00000001:9' })
  rig.clock.run('2 s')
  assert.equal(rig.exports.length, 1)
})

test("a plug-in or groove that couldn't be made here is paired with the one that the person adds", (t) => {
  const rig = captureRig(t)
  rig.inSession('theirs', 'device', 'midi', PLUGIN)
  rig.ctx.failed.set('theirs', 'signature')
  rig.add('mine', 'device', 'midi', PLUGIN)
  assert.deepEqual([rig.ids.toDoc('mine'), rig.ctx.failed.size], ['theirs', 0])
  assert.deepEqual([rig.problems[0]?.code, ops(rig)], ['paired', []])

  rig.welcome.devices.grooveFiles = false
  rig.inSession('swing', 'groove', 'song', { name: 'Swing' })
  rig.edit('song', { defaultGroove: 'Swing', defaultGrooveId: 'here' })
  rig.add('here', 'groove', 'song', { name: 'Swing' })
  assert.deepEqual(rig.sets(), [{ defaultGrooveId: 'swing' }])
})

test('the upload brings the Set whatever the order of the snapshot, and keeps what is refused', async (t) => {
  const rig = captureRig(t)
  for (const id of ['midi', 'audio']) rig.doc.apply({ op: 'delete', id })
  const put = (id: string, type: string, parent: string, props: object): void =>
    rig.shadow.upsert({ id, type, parent, props: { ...props } })
  put('midi', 'track', 'song', { 'send:wet1': 0.3, solo: true })
  put('clip', 'clip', 'midi', { ...CLIP, scene: 'scene' })
  const envelope = envelopeId('clip', 'rack:1')
  put(envelope, 'envelope', 'clip', { target: 'rack:1', points: [[0, 0]] })
  for (let at = 0; at < LIMITS.maxNotesPerClip + 2; at++) {
    put(`note${at}`, 'note', 'clip', { pitch: 60, start: at, duration: 1 })
  }
  put('rack', 'device', 'midi', {
    className: 'AudioEffectGroupDevice',
    params: knobs('On', 'Macro'),
  })
  put('wet1', 'return', 'song', {})
  put('scene', 'scene', 'song', {})
  rig.shadow.orders.set('tracks', ['audio', 'midi'])
  await rig.clock.finish(rig.capture.uploadAll())
  await rig.exports[0]?.end({ preset: fileRef(1), files: [], left: [], key: 'key' })

  assert.deepEqual(
    rig.doc.children('song', 'track').map(({ id }) => id),
    ['audio', 'midi'],
  )
  const { 'send:wet1': send, solo } = rig.doc.get('midi')!.props
  assert.deepEqual([send, solo, rig.doc.has(envelope)], [0.3, undefined, true])
  assert.deepEqual([...rig.ctx.localOnly], ['note25000', 'note25001'])
  assert.deepEqual(
    rig.problems.map(({ message }) => message),
    ['Not shared with the session: clip already has 25000 notes (2 objects in all)'],
  )
})

test('what Live has outside of a deleted track leaves it in the document first, with its notes', (t) => {
  for (const movedBy of ['the same batch', 'a collaborator', 'a collaborator, at the next pause']) {
    const rig = captureRig(t)
    withScenes(rig, 1)
    rig.both('doomed', 'track', 'song', { kind: 'midi' })
    const byBatch = movedBy === 'the same batch'
    rig.both('clip', 'clip', byBatch ? 'doomed' : 'midi', { ...CLIP, scene: 'scene0' })
    rig.both('note', 'note', 'clip', { pitch: 60, start: 0, duration: 1, velocity: 100 })
    if (!byBatch) rig.ctx.client.doc.apply({ op: 'move', id: 'clip', parent: 'doomed' })
    if (movedBy.endsWith('pause')) rig.ctx.pauseWaits.add('clip')
    const upserts = byBatch ? [{ ...rig.upsert('clip', {}), parent: 'midi' }] : []
    rig.batch({ upserts, deletes: ['doomed'] })
    assert.deepEqual(ops(rig), ['move clip', 'delete doomed'], movedBy)
    assert.ok(rig.ctx.client.doc.has('note'))
  }
})
