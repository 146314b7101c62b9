// Each wait is shown to hold a change back, and to end by its own wake-up: the node itself isn't touched.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SONG_ID, envelopeId, laneId } from '@vantoro/core'
import { OPERATOR, REVERB, arrangementClip, note, rig, sessionClip } from '../reconciler.testing.ts'
import type { Rig } from '../reconciler.testing.ts'

/** Longer than a node is ever deferred. */
const GIVEN_UP = '30 s'

const refuse = (r: Rig, kind: string, code: string, times = 1): Promise<void> =>
  r.clock.finish(r.live.do.refuse({ kind, code, times }))

test('a track waits for its kind until the person takes their own clip off it', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  const clip = await r.clock.finish(r.live.do.addClips({ track, props: sessionClip(r.scenes[0]) }))
  r.set(track, { kind: 'audio' })
  await r.run(GIVEN_UP)
  assert.deepEqual(r.codes(), ['retype_wait'])
  assert.ok(r.reconciler.awaits([track]))
  await r.clock.finish(r.live.do.erase({ id: clip }))
  r.reconciler.wakeKinds(true)
  await r.run()
  assert.equal(r.inLive(track)?.props.kind, 'audio')
})

test('a track that stays frozen for now gets its kind once it may be thawed', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  await refuse(r, 'retype', 'frozen', 3)
  r.set(track, { kind: 'audio' })
  await r.run(GIVEN_UP)
  assert.deepEqual([r.codes(), r.inLive(track)?.props.kind], [['retype_wait'], 'midi'])
  await r.run('10 min')
  assert.equal(r.inLive(track)?.props.kind, 'audio')
})

test('a clip that others change while its track stays frozen here gets its notes, too, once that may be thawed', async (t) => {
  const r = await rig(t)
  r.add('clip', 'clip', r.tracks[0], sessionClip(r.scenes[0]))
  await r.run()
  for (const kind of ['set', 'notes']) await refuse(r, kind, 'frozen', 3)
  r.set('clip', { loopEnd: 8 })
  r.add('note', 'note', 'clip', note(4))
  await r.run(GIVEN_UP)
  assert.ok(!r.inLive('note'))
  await r.run('10 min')
  assert.deepEqual([r.inLive('clip')?.props.loopEnd, r.inLive('note')?.props.start], [8, 4])
})

test('a thawed track is frozen again after its notes are written', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  r.add('device', 'synth', track, OPERATOR)
  r.add('clip', 'clip', track, sessionClip(r.scenes[0]))
  r.set(track, { frozen: true })
  await r.run(GIVEN_UP)
  assert.equal(r.inLive(track)?.props.frozen, true)
  r.add('note', 'note', 'clip', note(0))
  await r.run(GIVEN_UP)
  assert.ok(r.inLive('note'))
  assert.equal(r.inLive(track)?.props.frozen, true)
})

test('what others go on writing in a frozen track comes with what they write once it may be thawed again', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  const clips = Array.from({ length: 12 }, (_, i) => `clip${i}`)
  for (const [i, clip] of clips.entries()) r.add('clip', clip, track, arrangementClip(4 * i))
  r.set(track, { frozen: true })
  await r.run(GIVEN_UP)
  for (const clip of clips) {
    r.add('note', `${clip}-note`, clip, note(0))
    await r.run('1 min')
  }
  assert.deepEqual(
    clips.filter((clip) => !r.inLive(`${clip}-note`)),
    [],
  )
})

test('a freeze that waits for the first save goes in after a minute', async (t) => {
  const r = await rig(t)
  const end = r.clock.monotonic() + 60_000
  r.reconciler.saveFirst = () => r.clock.monotonic() < end
  r.set(r.tracks[0], { frozen: true })
  await r.run('55 s')
  assert.equal(r.inLive(r.tracks[0])?.props.frozen, false)
  await r.run('20 s')
  assert.equal(r.inLive(r.tracks[0])?.props.frozen, true)
})

test('a setting that Live never takes is not written again and again while the freeze waits', async (t) => {
  const r = await rig(t)
  r.add('track', 'voice', SONG_ID, { kind: 'audio' })
  r.add('device', 'reverb', 'voice', REVERB)
  // Its file never comes. Live names the track after the clip that it has there: none.
  r.add('clip', 'take', 'voice', { ...sessionClip(r.scenes[0]), kind: 'audio', name: '' })
  await r.run()
  r.set('voice', { frozen: true, name: '3-', nameOwn: '' })
  await r.run('1 min')
  assert.equal(r.inLive('voice')?.props.frozen, false)
  assert.ok(r.sent('set').length < 10, `${r.sent('set').length} times`)
})

test('a clip comes with its file, however long that took, also into a frozen track', async (t) => {
  const file = { sha256: 'a'.repeat(64), name: 'take.wav', size: 1 }
  for (const isNamed of [true, false]) {
    const r = await rig(t)
    r.add('track', 'voice', SONG_ID, { kind: 'audio', frozen: true })
    await r.run(GIVEN_UP)
    const props = { ...sessionClip(r.scenes[0]), kind: 'audio' }
    r.add('clip', 'take', 'voice', { ...props, ...(isNamed && { file }) })
    await r.run(GIVEN_UP)
    t.mock.method(r.samples, 'localPath', () => import.meta.filename)
    if (isNamed) r.reconciler.markDirty('take')
    else r.set('take', { file })
    r.reconciler.soon()
    await r.run('5 s')
    assert.ok(r.inLive('take'), `named before: ${isNamed}`)
  }
})

test('an instrument and a clip that lose their place come once the winner is deleted', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  for (const rank of [1, 2]) {
    r.add('device', `synth${rank}`, track, OPERATOR)
    r.add('clip', `take${rank}`, track, arrangementClip(rank))
  }
  r.add('note', 'note', 'take1', note(0))
  await r.run(GIVEN_UP)
  const made = () => ['synth1', 'synth2', 'take1', 'take2', 'note'].filter(r.inLive)
  assert.deepEqual(made(), ['synth2', 'take2'])
  r.remove('synth2')
  r.set('take2', { start: 16 })
  await r.run()
  assert.deepEqual(made(), ['synth1', 'take1', 'take2', 'note'])
})

test('an instrument moves once the one on its new track is deleted, however often that was refused', async (t) => {
  const r = await rig(t)
  const [from, to] = r.tracks
  r.add('device', 'synth1', from, OPERATOR)
  r.add('device', 'synth2', to, OPERATOR)
  await r.run()
  r.move('synth1', to)
  for (let tries = 0; tries < 6; tries++) {
    await r.run()
    r.reconciler.wakeKinds(false)
  }
  await r.run(GIVEN_UP)
  assert.equal(r.inLive('synth1')?.parent, from)
  r.remove('synth2')
  await r.run()
  assert.equal(r.inLive('synth1')?.parent, to)
})

test('a clip that is cut in two where it waits to leave comes whole, and its end is no new one', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  r.add('clip', 'long', track, { ...arrangementClip(0), length: 16 })
  // Of two empty clips the one with the greater id stays.
  r.add('clip', 'first', track, arrangementClip(20))
  r.add('clip', 'short', track, arrangementClip(40))
  await r.run()
  r.set('long', { start: 18 })
  r.set('short', { start: 6 })
  await r.run()
  assert.deepEqual(r.events.madeMeanwhile.mock.calls, [])
  r.remove('first')
  await r.run()
  const places = r.live.set.tree.children(track, 'clip').map(({ id, props }) => [id, props.length])
  assert.deepEqual(Object.fromEntries(places), { long: 16, short: 4 })
})

test('a clip waits for its slot, and then comes with its notes', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  const props = sessionClip(r.scenes[0])
  const own = await r.clock.finish(r.live.do.addClips({ track, props }))
  r.add('clip', 'clip', track, props)
  r.add('note', 'note', 'clip', note(0))
  await r.run(GIVEN_UP)
  assert.deepEqual([r.codes(), !!r.inLive(own)], [['slot_occupied'], true])
  await r.clock.finish(r.live.do.erase({ id: own }))
  r.reconciler.wakeKinds(true)
  await r.run()
  assert.ok(r.inLive('clip') && r.inLive('note'))
})

test('a clip that moves into a scene of the same plan gets there', async (t) => {
  const r = await rig(t)
  r.add('clip', 'clip', r.tracks[0], sessionClip(r.scenes[0]))
  await r.run()
  for (const [scene, refusals] of [
    ['outro', 0],
    ['coda', 1],
  ] as const) {
    if (refusals > 0) await refuse(r, 'create', 'busy', refusals)
    r.add('scene', scene)
    r.set('clip', { scene })
    await r.run('5 s')
    assert.deepEqual([r.inLive('clip')?.props.scene, r.codes()], [scene, []])
  }
})

test('a clip that Live keeps in a frozen track, and out of a full slot, is tried a few times only', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  r.add('track', 'other', SONG_ID, { kind: 'midi' })
  r.add('clip', 'clip', track, sessionClip(r.scenes[0]))
  await r.run()
  await refuse(r, 'set', 'busy')
  await refuse(r, 'set', 'frozen', 99)
  await refuse(r, 'move', 'slot_occupied', 99)
  r.set('clip', { scene: r.scenes[1] })
  r.move('clip', 'other')
  await r.run('1 min')
  assert.ok(r.sent('move').length < 10, `${r.sent('move').length} times`)
})

test("Live's last track goes once another one is there, whoever makes it", async (t) => {
  for (const maker of ['session', 'person']) {
    const r = await rig(t)
    await refuse(r, 'create', 'failed')
    r.add('track', 'lead', SONG_ID, { kind: 'midi' })
    await r.run()
    for (const id of r.tracks) r.remove(id)
    await r.run(GIVEN_UP)
    assert.equal(r.tracks.filter(r.inLive).length, 1)
    if (maker === 'session') r.add('track', 'bass', SONG_ID, { kind: 'midi' })
    else await r.clock.finish(r.live.do.addTracks({})).then(() => r.reconciler.wakeLast())
    await r.run()
    assert.deepEqual(r.tracks.filter(r.inLive), [], maker)
  }
})

test('a 17th track is told once, and made with all in it when another is deleted', async (t) => {
  const r = await rig(t, { live: { edition: 'intro', tracks: 16 } })
  r.add('track', 'more', SONG_ID, { kind: 'midi' })
  r.add('device', 'synth', 'more', OPERATOR)
  r.add('clip', 'clip', 'more', sessionClip(r.scenes[0]))
  r.add('note', 'note', 'clip', note(0))
  await r.run()
  r.set('more', { pan: 0.5 })
  r.reconciler.markAll()
  await r.run(GIVEN_UP)
  assert.deepEqual(r.codes(), ['track_limit'])
  r.remove(r.tracks[0])
  await r.run()
  assert.ok(['more', 'synth', 'clip', 'note'].every(r.inLive))
  assert.deepEqual(r.codes(), ['track_limit'])
})

test('what the edition refused is made when the edition changes', async (t) => {
  const r = await rig(t, { live: { edition: 'intro', tracks: 16 } })
  await refuse(r, 'create', 'edition_limited')
  r.add('device', 'reverb', r.tracks[0], REVERB)
  await r.run()
  r.add('track', 'more', SONG_ID, { kind: 'midi' })
  await r.run(GIVEN_UP)
  assert.deepEqual(r.codes(), ['edition_limited', 'track_limit'])
  await r.clock.finish(r.live.do.edition({ product: 'suite' }))
  r.reconciler.retryLimited()
  await r.run()
  assert.ok(r.inLive('reverb') && r.inLive('more'))
})

test('a group that was given up is made when its first track is', async (t) => {
  const r = await rig(t)
  r.add('track', 'group', SONG_ID, { kind: 'group' })
  await r.run(GIVEN_UP)
  assert.ok(r.reconciler.idle && !r.inLive('group'))
  r.add('track', 'lead', SONG_ID, { kind: 'midi', group: 'group' })
  await r.run()
  assert.equal(r.inLive('lead')?.props.group, 'group')
})

test('an envelope is written when the device that it moves arrives', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  const target = 'reverb:1'
  await refuse(r, 'create', 'busy', 2)
  r.add('device', 'reverb', track, REVERB)
  await r.run(500)
  r.add('clip', 'clip', track, sessionClip(r.scenes[0]))
  r.add('envelope', envelopeId('clip', target), 'clip', { target, points: [[0, 0.5]] })
  await r.run()
  assert.equal(r.live.set.tree.children('clip', 'envelope').length, 1)
})

test('commands that Live takes only later are all repeated: creates, notes and deletes', async (t) => {
  for (const code of ['busy', 'recording', 'untold']) {
    const r = await rig(t)
    const [track, other] = r.tracks
    r.add('clip', 'old1', track, sessionClip(r.scenes[0]))
    r.add('note', 'held', 'old1', note(0))
    await r.run()
    await refuse(r, 'create', code, 4)
    for (const kind of ['notes', 'delete']) await refuse(r, kind, code, 2)
    r.add('clip', 'new1', track, arrangementClip(0))
    r.add('note', 'note1', 'new1', note(0))
    r.add('note', 'note2', 'old1', note(2))
    r.remove('held')
    r.remove(other)
    await r.run(GIVEN_UP)
    assert.deepEqual(
      ['new1', 'note1', 'note2', 'held', other].filter(r.inLive),
      ['new1', 'note1', 'note2'],
      code,
    )
    assert.deepEqual(r.codes(), [], code)
    const made = r.requests.findLast(({ commands }) => commands.some(({ c }) => c === 'create'))
    assert.equal(r.ctx.clipsFromSession.get('new1'), made?.at)
  }
})

test('a Live that stays busy is reported once, and asked more rarely until it takes the change', async (t) => {
  const r = await rig(t)
  await refuse(r, 'set', 'busy', 410)
  r.set(r.tracks[0], { pan: 0.5 })
  await r.run('11 min')
  assert.ok(r.sent('set').length < 410)
  await r.run('3 min')
  assert.equal(r.inLive(r.tracks[0])?.props.pan, 0.5)
  assert.deepEqual(r.codes(), ['busy'])
})

test('changes of a node that Live is too busy for add no tries of their own', async (t) => {
  const r = await rig(t)
  await refuse(r, 'set', 'busy', 1000)
  for (let n = 1; n <= 5; n++) {
    r.set(r.tracks[0], { pan: n / 10 })
    await r.run(400)
  }
  await r.run('1 min')
  assert.ok(r.sent('set').length < 60, `${r.sent('set').length} tries`)
})

test('a clip is made over one that Live never reports', async (t) => {
  const r = await rig(t)

  await refuse(r, 'create', 'untold', 12)
  r.add('clip', 'clip', r.tracks[0], arrangementClip(0))
  await r.run(GIVEN_UP)
  assert.equal(
    r.sent('create').findIndex((command) => !('over' in command)),
    12,
  )
})

test('a stale drag is planned again five times before it is told', async (t) => {
  const r = await rig(t)
  await refuse(r, 'reorder', 'stale', 100)
  r.move(r.tracks[0], SONG_ID)
  await r.run(GIVEN_UP)
  assert.deepEqual(r.codes(), ['stale'])
  assert.equal(r.sent('reorder').length, 6)
})

test('a track whose routing waits for one that Live never got goes to the default when that is deleted', async (t) => {
  const r = await rig(t)
  r.add('device', 'operator', r.tracks[0], OPERATOR)
  r.set(r.tracks[0], { outType: `t:${r.tracks[1]}` })
  await r.run()
  r.add('track', 'empty', undefined, { kind: 'group' })
  r.set(r.tracks[0], { outType: 't:empty' })
  await r.run(GIVEN_UP)
  assert.equal(r.inLive(r.tracks[0])?.props.outType, `t:${r.tracks[1]}`)
  r.remove('empty')
  await r.run()
  assert.equal(r.inLive(r.tracks[0])?.props.outType, 'main')
})

test("a routing that isn't there yet is told only when a later pass fails too", async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  r.script.result = (_, result) => ({ ...result, warnings: ['outType: no such track (yet)'] })
  await r.clock.finish(r.live.do.habit({ name: 'keepsOwn', setting: { pan: 'now' } }))
  r.set(track, { pan: 0.5 })
  await r.run('19 s')
  assert.deepEqual(r.codes(), [])
  await r.run('2 s')
  assert.match(r.problems[0]!.message, /isn't routed here as in the session: no such track/)
})

test('devices wait 3 s for a busy person and 10 s for a held control, a track for as long as it is held', async (t) => {
  const r = await rig(t)
  const [track, other] = r.tracks
  const { inputTracker: hand } = r.live
  const secondsUntil = async (id: string): Promise<number> => {
    const start = r.clock.monotonic()
    r.add('device', id, track, REVERB)
    await r.clock.until(() => r.inLive(id))
    return Math.floor((r.clock.monotonic() - start) / 1000)
  }
  const stopClicking = r.clock.every(500, () => {
    hand.hold()
    hand.release()
  })
  await r.run('1 s')
  assert.equal(await secondsUntil('first'), 3)
  stopClicking()
  hand.hold()
  await r.run('1 s')
  r.remove(other)
  r.set(track, { pan: 0.5 })
  await r.run(300)
  assert.equal(r.inLive(track)?.props.pan, 0.5, 'values do not wait')
  assert.equal(await secondsUntil('second'), 9)
  await r.run('5 min')
  assert.ok(r.inLive(other) && !r.reconciler.idle)
  hand.release()
  await r.run('1 s')
  assert.ok(!r.inLive(other) && r.reconciler.idle)
  assert.equal(r.events.pauseWait.mock.callCount(), 1)
})

test('a device whose new track the person deletes before it got there leaves Live, though that is busy', async (t) => {
  const r = await rig(t)
  const [track, other] = r.tracks
  r.add('device', 'reverb', track, REVERB)
  await r.run()
  r.live.inputTracker.hold()
  r.move('reverb', other)
  await r.run('1 s')
  r.client.submit([{ op: 'delete', id: other }])
  await refuse(r, 'delete', 'busy')
  r.live.inputTracker.release()
  await r.run()
  assert.equal(r.inLive('reverb'), undefined)
})

test("the person's own undo, and the setting, don't wait for their pause", async (t) => {
  const r = await rig(t)
  r.add('device', 'first', r.tracks[0], REVERB)
  await r.run()
  r.live.inputTracker.hold()
  r.remove('first')
  await r.run('1 s')
  assert.deepEqual(r.sent('hold'), [{ c: 'hold', id: 'first', on: true, why: 'delete' }])
  r.reconciler.markDirty('first')
  r.reconciler.markOwn('first')
  r.reconciler.soon()
  await r.run('1 s')
  assert.ok(!r.inLive('first'))

  r.add('device', 'second', r.tracks[0], REVERB)
  await r.run('1 s')
  assert.ok(!r.inLive('second'))
  r.reconciler.setPauseOn(false)
  await r.run('1 s')
  assert.ok(r.inLive('second'))
})

test('a device that the person drags out of a track whose removal waits stays, and is shared anew', async (t) => {
  for (const isDeletedToo of [false, true]) {
    const r = await rig(t)
    const [track, other] = r.tracks
    r.add('device', 'reverb', track, REVERB)
    await r.run()
    r.live.inputTracker.hold()
    if (isDeletedToo) r.remove('reverb')
    r.remove(track)
    await r.run('1 s')
    await r.clock.finish(r.live.do.move({ id: 'reverb', track: other }))
    r.live.inputTracker.release()
    await r.run()
    assert.deepEqual([track, 'reverb'].filter(r.inLive), isDeletedToo ? [] : ['reverb'])
    assert.equal(r.events.shareNew.mock.callCount(), isDeletedToo ? 0 : 1)
  }
})

test('the value that a lane drove is written into Live once the person deletes the lane', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  Object.assign(r.ctx, { lanesLive: () => true })
  const lane = laneId(track, 'mixer:pan')
  r.add('lane', lane, track, { target: 'mixer:pan', kind: 'float', points: [[0, 0]] })
  r.set(track, { pan: 0.5 })
  await r.run()
  assert.equal(r.inLive(track)?.props.pan, 0)
  r.client.submit([{ op: 'delete', id: lane }])
  await r.run()
  assert.equal(r.inLive(track)?.props.pan, 0.5)
})
