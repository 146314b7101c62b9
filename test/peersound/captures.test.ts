import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { gunzipSync, gzipSync } from 'node:zlib'
import { readSound } from '../../app/engine/peersound/index.ts'
import { FileSync } from '../../app/engine/storage/index.ts'
import { TAP_RATE, TAP_RING_S } from '../../stand-ins/player/index.ts'
import { peakOf, readWav } from '../../stand-ins/render/index.ts'
import {
  behindEffect,
  eventsOf,
  isArmed,
  longClip,
  novaSound,
  player,
  propsOf,
  quiet,
  song,
  tapsOn,
} from './captures.testing.ts'
import type { Musician } from '../world/index.ts'
import {
  addClip,
  jobsOf,
  note,
  owner,
  pitchesIn,
  playersOn,
  scoreOn,
  told,
  uploadsGiveUp,
} from './peer-sound.testing.ts'

test('a clip that the owner plays reaches the other to the frame, and the tap goes with the need', async (t) => {
  const { ann, ben, track, device, clock, play } = await behindEffect(t, player('Nova'))
  const [tap, ...more] = tapsOn(ann, track)
  assert.ok(tap && more.length === 0 && isArmed(ann, tap.link))
  assert.equal(told(ann, "ben needs this plug-in's sound").length, 1)
  await ann.do.addClips({
    track,
    props: { view: 'arrangement', start: 9, length: 2 },
    notes: [note(72, 1)],
  })
  await clock.runAsync('2 s')
  await play(ann, 4000, 8)

  const [unplayed, line] = scoreOn(ben, track).sort((a, b) => a.at - b.at)
  assert.deepEqual(
    [unplayed?.state, line?.state, line?.byPosition],
    ['stale', 'current', true],
    eventsOf(ann),
  )
  const { taps, live, histories } = ann.session.sync.devices.explain()
  const reported = { trackId: track, deviceId: device, link: tap.link, armed: true }
  assert.deepEqual([taps, live], [[reported], [device]])
  const current = histories.filter(({ sigs, captured }) => sigs.at(-1)?.sig === captured)
  assert.deepEqual([histories.length, ...current.map(({ where }) => where)], [2, '“Lead” › a clip'])
  const notes = [{ pitch: 72, start: 1, duration: 1, velocity: 100 }]
  const expected = novaSound(notes, (1 + TAP_RING_S) * TAP_RATE)
  const { frames } = (await readSound(line!.file!))!
  assert.equal(frames.length, expected.length, eventsOf(ann))
  assert.ok(frames.every((sample, i) => Math.abs(sample - expected[i]!) < 1e-6))

  ben.session.sync.render.setHear(false)
  await clock.runAsync('55 s')
  assert.equal(tapsOn(ann, track).length, 1)
  await clock.runAsync('12 s')
  assert.deepEqual([tapsOn(ann, track), isArmed(ann, tap.link)], [[], false])
})

test('a clip of four minutes is captured while it plays', async (t) => {
  const { ann, ben, track, play } = await behindEffect(t, player('Nova'))
  const props = { view: 'arrangement', start: 8, length: 480 }
  await ann.do.addClips({ track, props, notes: [note(76)] })
  await play(ann, 250_000)
  assert.equal(scoreOn(ben, track).find(({ at }) => at === 8)?.state, 'current')
})

test("a collaborator's edit just before the sound blocks its capture, the person's own doesn't", async (t) => {
  const { ann, ben, track, clip, clock, play } = await behindEffect(t, player('Nova'))
  const idFor = ({ session }: Musician): string => session.sync.ids.toLive(clip)!
  await ben.do.notes({ clip: idFor(ben), add: [{ props: note(71) }] })
  await clock.runAsync(700)
  await play(ann, 3000)
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale')
  assert.match(eventsOf(ann), /within 500 ms before the sound began/)

  await ann.do.notes({ clip: idFor(ann), add: [{ props: note(74) }] })
  await clock.runAsync(200)
  await play(ann, 3000)
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})

for (const [what, refusal] of [
  ['sound', { kind: 'pstate', code: 'failed', times: 5 }],
  ['data', { kind: 'blobset', times: 50 }],
] as const) {
  test(`a Live that refused a collaborator's ${what} isn't recorded as playing it`, async (t) => {
    const nova = player('Nova')
    const { ann, ben, cy, track, device, clock, play } = await behindEffect(t, nova, nova)
    const [effect] = ben.session.client.doc.children(track, 'device')
    const id = cy.session.sync.ids.toLive(what === 'sound' ? device : effect!.id)
    await ann.do.refuse(refusal)
    if (what === 'sound') await cy.do.pickSound({ id, sound: 'Cave' })
    else await cy.do.drawData({ id, data: 'new data' })
    await clock.runAsync('20 s')
    await play(ann, 3000)
    assert.equal(scoreOn(ben, track)[0]?.state, 'stale', eventsOf(ann))
    await play(cy, 3000)
    assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(cy))
  })
}

test("while a conflict is undecided, the sound of somebody's own version is not shared", async (t) => {
  const nova = player('Nova')
  const { ann, ben, cy, track, device, clip, clock, play } = await behindEffect(t, nova, nova)
  const picks = async ({ session, do: hand }: Musician, sound: string): Promise<void> => {
    await hand.pickSound({ id: session.sync.ids.toLive(device), sound })
    await clock.runAsync('20 s')
  }
  ann.computer.network.cut()
  await picks(ann, 'Cave')
  await picks(cy, 'Hill')
  ann.computer.network.restore()
  await clock.runAsync('30 s')
  assert.equal(ann.session.client.holds().length, 1)
  await play(cy, 3000)
  const ofCy = propsOf(ben, clip)[`capSig@${device}`]
  assert.ok(ofCy)
  await play(ann, 3000)
  assert.equal(propsOf(ben, clip)[`capSig@${device}`], ofCy, eventsOf(ann))
  ann.session.sync.conflicts.keep('mine', 'all')
  await clock.runAsync('10 s')
  await play(ann, 3000)
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})

test('a deleted tap stays away until the setting is turned on again, and a stop leaves nothing', async (t) => {
  const { ann, track, clock } = await behindEffect(t, player('Nova'))
  const { devices } = ann.session.sync
  await ann.do.deletePlayer({ link: tapsOn(ann, track)[0]!.link })
  await clock.runAsync('5 s')
  assert.deepEqual([tapsOn(ann, track), told(ann, 'You deleted the Vantoro Tap').length], [[], 1])
  devices.setCapture(false)
  devices.setCapture(true)
  await clock.runAsync('5 s')
  const { link } = tapsOn(ann, track)[0]!
  assert.ok(isArmed(ann, link))
  await clock.finish(ann.session.stop())
  assert.deepEqual([tapsOn(ann, track), isArmed(ann, link)], [[], false])
})

test('recording pauses while the disk has no room', async (t) => {
  const { ann, track, clock } = await behindEffect(t, player('Nova'))
  const { link } = tapsOn(ann, track)[0]!
  const hasRoom = t.mock.method(FileSync.prototype, 'hasRoom', async () => false)
  await clock.runAsync('5 s')
  assert.equal(isArmed(ann, link), false)
  hasRoom.mock.restore()
  await clock.runAsync('5 s')
  assert.equal(isArmed(ann, link), true)
})

test('a capture whose upload gave up is offered again', async (t) => {
  const { ann, ben, track, clip, clock, play } = await behindEffect(t, player('Nova'))
  const share = uploadsGiveUp(t)
  await play(ann, 3000)
  share.mock.restore()
  assert.match(JSON.stringify(propsOf(ben, clip)), /"cap-[0-9a-f]{32}\.wav"/)
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale')
  await clock.runAsync('2 min')
  assert.equal(scoreOn(ben, track)[0]?.state, 'current')
})

test('a capture that was still to be sent is sent after eight days away', async (t) => {
  const { musicians, ann, ben, track, clock, play } = await behindEffect(t, player('Nova'))
  const share = uploadsGiveUp(t)
  await play(ann, 3000)
  share.mock.restore()
  for (const musician of musicians) await clock.finish(musician.leave())
  await clock.runAsync(`${8 * 24 * 60} min`)
  for (const musician of musicians) await clock.finish(musician.join())
  await clock.runAsync('2 min')
  assert.equal(scoreOn(ben, track)[0]?.state, 'current')
})

test('the notes that reached the Player are shared once they have held, and the owner renders them', async (t) => {
  const { ann, ben, track, clip, clock } = await behindEffect(t, owner('Nova'))
  const hasNotes = (): boolean => JSON.stringify(propsOf(ben, clip)).includes('notesin-')
  await ben.do.play({ at: 0 })
  await clock.runAsync(1000 + 1400)
  assert.equal(hasNotes(), false)
  await clock.runAsync(1000)
  assert.equal(hasNotes(), true)
  await clock.runAsync('10 s')
  assert.deepEqual(jobsOf(ann), [1])
  assert.match(JSON.stringify(propsOf(ben, clip)), /"in-[0-9a-f]{32}\.wav"/)
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
})

test('notes that were shared once are shared again after an edit was taken back', async (t) => {
  const { ann, ben, track, clip, clock, play } = await behindEffect(t, owner('Nova'))
  const heardAfter = async (edit: Promise<unknown>): Promise<number[]> => {
    await edit
    await clock.runAsync('3 s')
    await play(ben, 3000)
    return pitchesIn(scoreOn(ben, track)[0]?.file)
  }
  await play(ben, 3000)
  assert.deepEqual(await heardAfter(ann.do.notes({ clip, add: [{ props: note(72) }] })), [69, 72])
  assert.deepEqual(await heardAfter(ann.do.undo()), [69])
})

test('an instrument inside a rack is rendered with nobody playing', async (t) => {
  const { ann, ben, clock } = await song(t, { ann: owner('Nova') })
  const track = await ann.do.addTracks({})
  const devices = [{ className: 'PluginDevice', name: 'Nova', kind: 'instrument' }]
  await ann.do.load({ track, device: 'Instrument Rack', chains: [{ name: 'A', devices }] })
  await addClip(ann, track, 0, 73)
  await clock.runAsync('30 s')
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [73])
})

const MAPPED_KNOB = `<ParameterSettings><PluginParameterSettings Id="0"><Index Value="0"/><VisualIndex Value="0"/>
<ParameterId Value="1"/><Type Value="PluginFloatParameter"/><MacroControlIndex Value="0"/><MidiControllerRange>
<MidiControllerRange Id="0"><Min Value="0"/><Max Value="1"/></MidiControllerRange></MidiControllerRange>
</PluginParameterSettings></ParameterSettings>`

test("a drawn macro moves the plug-in's knob inside the rack", async (t) => {
  const { ann, ben, clock } = await song(t, { ann: owner('Nova') })
  const chains = [
    { name: 'A', devices: [{ className: 'PluginDevice', name: 'Nova', kind: 'instrument' }] },
  ]
  await ann.do.load({ track: await ann.do.addTracks({}), device: 'Instrument Rack', chains })
  await clock.runAsync('10 s')
  const [saved] = globSync(join(ann.computer.dataDir, '**/*.adg'))
  const xml = gunzipSync(readFileSync(saved!))
    .toString()
    .replace(/<ParameterSettings ?\/>/, MAPPED_KNOB)
  const track = await ann.do.addTracks({})
  const rack = await ann.do.loadPreset({
    track,
    path: ann.computer.writeFile('Mapped.adg', gzipSync(xml)),
  })
  for (const start of [0, 8]) await addClip(ann, track, start, 69)
  await ann.do.draw({
    id: track,
    target: `${rack}:1`,
    points: [
      [0, 127],
      [4, 127],
      [6, 0],
    ],
  })
  await clock.runAsync('30 s')
  const lines = scoreOn(ben, track).sort((a, b) => a.at - b.at)
  const [open, closed] = lines.map(({ file }) => peakOf(readWav(file!).samples))
  // The stand-in's knob at 0 leaves a quarter of the level.
  assert.equal((closed! / open!).toFixed(2), '0.25')
})

test('a long clip is recorded dry in passages, and comes back through the effect from one peer', async (t) => {
  const { ann, ben, cy, track, hall, clip, play } = await longClip(
    t,
    { ann: quiet('Hall'), cy: quiet('Hall') },
    30,
  )
  await play(ben, 18_000)
  const keys = Object.keys(propsOf(ben, clip)).filter((key) => key.startsWith('pas@'))
  assert.deepEqual(
    [keys.length, keys.filter((key) => key.includes(hall)).length],
    [8, 4],
    eventsOf(ben),
  )
  assert.equal(jobsOf(ann, cy).filter((jobs) => jobs > 0).length, 1)
  const [line, ...more] = scoreOn(ben, track)
  assert.deepEqual([line?.at, line?.length, more], [0, 30, []])
  assert.match(line!.file!, /run-[0-9a-f]{64}\.wav$/)
  assert.deepEqual(pitchesIn(line!.file), [69])
  assert.equal(isArmed(ben, playersOn(ben, track)[0]!.link), false)
})

test('three failures end the tries until the plug-in or the clip changes', async (t) => {
  const { ann, ben, track, hall, clip, clock, play } = await longClip(t, { ann: quiet('Hall') }, 4)
  ann.computer.render.settings.faults = ['crash']
  await play(ben, 4000)
  await clock.runAsync('6 min')
  assert.deepEqual(jobsOf(ann), [3])
  await ann.do.pickSound({ id: hall, sound: 'Cave' })
  await clock.runAsync('6 min')
  assert.deepEqual(jobsOf(ann), [6], 'the recording serves the changed plug-in too')
  ann.computer.render.settings.faults = []
  await ann.do.notes({ clip, add: [{ props: note(74, 2) }] })
  await clock.runAsync('5 s')
  await play(ben, 4000)
  assert.deepEqual([jobsOf(ann), scoreOn(ben, track)[0]?.state], [[7], 'current'])
})

test("a bus's plug-in is captured in passages after 15 s without a maker", async (t) => {
  const { ann, ben, clock, play } = await song(t, { ann: player('Hall') })
  const track = await ann.do.addTracks({})
  await ann.do.addClips({
    track,
    props: { view: 'arrangement', start: 0, length: 16 },
    notes: [note(69)],
  })
  const hall = await ann.do.load({ track: 'master', device: 'Hall', plugin: true })
  await clock.until(() => ben.session.sync.devices.words().need.includes(hall))
  await clock.runAsync('14 s')
  assert.equal(tapsOn(ann, 'master').length, 0)
  await clock.runAsync('4 s')
  assert.equal(tapsOn(ann, 'master').length, 1)
  await play(ann, 20_000)
  assert.match(JSON.stringify(propsOf(ben, 'master')[`pas@${hall}.1`]), /"lead":1/, eventsOf(ann))
  assert.deepEqual(pitchesIn(scoreOn(ben, 'master')[0]?.file), [69])
})

test('a launched Session clip is captured from its second round on', async (t) => {
  const { ann, ben, track, clock } = await behindEffect(t, player('Nova'))
  const [scene] = ann.live.set.tree.children('song', 'scene')
  const clip = await ann.do.addClips({
    track,
    props: { view: 'session', scene: scene!.id },
    notes: [note(76), note(79, 3)],
  })
  await clock.runAsync('3 s')
  await ann.do.launch({ what: 'clip', id: clip })
  await clock.runAsync('6 s')
  await ann.do.launch({ what: 'stop', id: track })
  await clock.runAsync('5 s')
  await ann.do.stop()
  await clock.runAsync('5 s')
  const [silent, line] = scoreOn(ben, track).sort((a, b) => a.view.localeCompare(b.view))
  assert.equal(silent?.state, 'stale', 'the Arrangement clip at that place was not heard')
  assert.deepEqual([line?.state, line?.loop, line?.length], ['current', true, 4], eventsOf(ann))
  const notes = [-1, 0, 3].map((start, i) => ({
    pitch: i === 1 ? 76 : 79,
    start,
    duration: 1,
    velocity: 100,
  }))
  const expected = novaSound(notes, 2 * TAP_RATE)
  const { frames } = (await readSound(line!.file!))!
  assert.equal(frames.length, expected.length)
  assert.ok(frames.every((sample, i) => Math.abs(sample - expected[i]!) < 1e-6))
})

for (const [who, comesBack] of [
  ['is heard once another owner plays it', false],
  ['is heard when its maker comes back', true],
] as const) {
  test(`a capture whose maker left before its upload ended ${who}`, async (t) => {
    const owners = [player('Nova'), player('Nova')] as const
    const { ann, ben, cy, track, clock, play } = await behindEffect(t, ...owners)
    const share = uploadsGiveUp(t)
    await play(ann, 3000)
    share.mock.restore()
    await ann.kill()
    await clock.runAsync('3 min')
    assert.equal(scoreOn(ben, track)[0]?.state, 'stale')
    if (comesBack) await clock.finish(ann.join())
    else await play(cy, 3000)
    await clock.runAsync('70 s')
    assert.equal(scoreOn(ben, track)[0]?.state, 'current')
  })
}
