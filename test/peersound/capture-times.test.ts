import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { pause } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { PluginStates } from '../../app/engine/capture/index.ts'
import { FileSync } from '../../app/engine/storage/index.ts'
import { behindEffect, eventsOf, player, propsOf, quiet, song, tapsOn } from './captures.testing.ts'
import type { Musician } from '../world/index.ts'
import { addClip, note, owner, playersOn, scoreOn, synthTrack } from './peer-sound.testing.ts'

function slowDownloads(t: TestContext, clock: Clock): () => void {
  const fetch = Reflect.get(FileSync.prototype, 'fetch') as FileSync['fetch']
  const slow: FileSync['fetch'] = async function (this: FileSync, ...args) {
    await new Promise<void>((resolve) => void clock.after(8000, resolve))
    return fetch.apply(this, args)
  }
  const { mock } = t.mock.method(FileSync.prototype, 'fetch', slow)
  return () => mock.restore()
}

/** The content checks have a device planned again once they allow its state. */
function uncheckedStates(t: TestContext): () => void {
  const { mock } = t.mock.method(PluginStates.prototype, 'allowedBy', () => false)
  return () => mock.restore()
}

test('a note that came and went while the clip played spoils that recording', async (t) => {
  const { ann, ben, track, clip, clock, play } = await behindEffect(t, player('Nova'))
  const there = ben.session.sync.ids.toLive(clip)
  await clock.until(() => clock.now() % 300 === 0)
  await ann.do.play({ at: 0 })
  await clock.runAsync(300)
  const [added] = await ben.do.notes({ clip: there, add: [{ props: note(72, 1) }] })
  await clock.runAsync(150)
  await ben.do.notes({ clip: there, remove: [added!] })
  await clock.runAsync('4 s')
  await ann.do.stop()
  await clock.runAsync('4 s')
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale', eventsOf(ann))
  await play(ann, 3000)
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})

test('knobs that are turned behind the plug-in while it plays leave its capture alone', async (t) => {
  const { ann, ben, track, clock } = await behindEffect(t, player('Nova'))
  const reverb = await ann.do.load({ track, device: 'Reverb' })
  await clock.runAsync('5 s')
  await ann.do.play({ at: 0 })
  for (let turn = 1; turn <= 20; turn++) {
    await clock.runAsync(100)
    await ann.do.set({ id: reverb, props: { 'p:1': turn / 20 } })
  }
  await ann.do.stop()
  await clock.runAsync('8 s')
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})

test('a clip is not given what was heard at its new place before it was moved there', async (t) => {
  const { ann, ben, track, clip, clock, play } = await behindEffect(t, player('Nova'))
  await play(ann, 5000, 8)
  await ann.do.set({ id: clip, props: { start: 12 } })
  await clock.runAsync('5 s')
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale', eventsOf(ann))
  await play(ann, 5000, 8)
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})

for (const [what, maker] of [
  ['a recording', player('Nova')],
  ['the notes that came in', owner('Nova')],
] as const) {
  test(`a clip that was gone while the song played has no silence from ${what}`, async (t) => {
    const { ann, ben, track, clip, clock, play } = await behindEffect(t, maker)
    const playBoth = async (): Promise<void> => {
      for (const person of [ann, ben]) await play(person, 3000)
    }
    await ann.do.erase({ id: clip })
    await clock.runAsync('2 s')
    await playBoth()
    await clock.finish(ann.session.undo.undoStep())
    await clock.runAsync('5 s')
    assert.notEqual(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
    await playBoth()
    assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
  })
}

for (const [what, hinder] of [
  ['downloaded', slowDownloads],
  ['checked', uncheckedStates],
] as const) {
  test(`what plays while a collaborator's patch is still being ${what} is not taken for the new one`, async (t) => {
    const people = [player('Nova'), player('Nova')] as const
    const { ann, cy, device, clip, clock, play } = await behindEffect(t, ...people)
    const restore = hinder(t, clock)
    const state = propsOf(ann, device).pluginState
    await cy.do.pickSound({ id: cy.session.sync.ids.toLive(device), sound: 'Cave' })
    await clock.until(() => propsOf(ann, device).pluginState !== state)
    await clock.runAsync(900)
    await play(ann, 3000)
    assert.equal(propsOf(ann, clip)[`cap@${device}`], undefined, eventsOf(ann))
    restore()
    ann.session.sync['workers'].replan(device)
    await clock.runAsync('5 s')
    await play(ann, 3000)
    assert.ok(propsOf(ann, clip)[`cap@${device}`], eventsOf(ann))
  })
}

test('an edit while a patch that was picked in their absence is downloaded leaves the old one uncaptured', async (t) => {
  const people = [player('Nova'), player('Nova')] as const
  const { ann, ben, cy, track, device, clip, clock, play } = await behindEffect(t, ...people)
  await clock.finish(ann.leave())
  await cy.do.pickSound({ id: cy.session.sync.ids.toLive(device), sound: 'Cave' })
  await clock.runAsync('5 s')
  const restore = slowDownloads(t, clock)
  await clock.finish(ann.join())
  await clock.until(() => tapsOn(ann, track).length > 0)
  await clock.runAsync('1 s')
  await ann.do.notes({ clip, add: [{ props: note(74) }] })
  await clock.runAsync(100)
  await play(ann, 12_000)
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale', eventsOf(ann))
  restore()
  await play(ann, 3000)
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})

/** Picks a patch, plays the song with another one for a moment, and goes back to the first. */
async function tryPatches(ann: Musician, clock: Clock, place: { id: string; inner?: string }) {
  await ann.do.openWindow(place)
  for (const sound of ['Strings', 'Brass', 'Strings']) {
    if (sound === 'Brass') {
      await ann.do.play({ at: 0 })
      clock.after(1300, () => void ann.do.stop())
    }
    await ann.do.pickSound({ ...place, sound })
    await pause(clock, 10_000)
  }
}

test('what plays before a picked patch is shared is not taken for the former one', async (t) => {
  const { ann, ben, track, device, clock } = await behindEffect(t, player('Nova'))
  await clock.finish(tryPatches(ann, clock, { id: device }))
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale', eventsOf(ann))
})

test('what plays before a patch picked inside a rack is shared is not taken for the former one', async (t) => {
  const { ann, ben, clock } = await song(t, { ann: player('Nova') })
  const track = await ann.do.addTracks({})
  const devices = [{ className: 'PluginDevice', name: 'Nova', kind: 'instrument' }]
  const chains = [{ name: 'A', devices }]
  const id = await ann.do.load({ track, device: 'Instrument Rack', chains })
  await addClip(ann, track, 0, 69)
  await clock.runAsync('20 s')
  await clock.finish(tryPatches(ann, clock, { id, inner: '0.0' }))
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale', eventsOf(ann))
})

test('notes are not shared that a MIDI effect played before it had its new contents', async (t) => {
  const { ann, ben, track, clip, clock, play } = await behindEffect(t, owner('Nova'))
  const restore = slowDownloads(t, clock)
  const effect = ben.session.client.doc.children(track, 'device')[0]!
  await ann.do.drawData({ id: effect.id, data: 'x'.repeat(90000) })
  const before = JSON.stringify(propsOf(ben, effect.id))
  await clock.until(() => JSON.stringify(propsOf(ben, effect.id)) !== before)
  await clock.runAsync('2 s')
  await play(ben, 2000)
  assert.doesNotMatch(JSON.stringify(propsOf(ben, clip)), /notesin-/)
  restore()
  await clock.runAsync('5 s')
  await play(ben, 3000)
  assert.match(JSON.stringify(propsOf(ben, clip)), /notesin-/)
})

for (const [how, plays] of [
  ['its Monitor is at In', (ann, id, on) => ann.do.set({ id, props: { monitor: on ? 0 : 1 } })],
  ['it is armed', (ann, track, on) => ann.do.arm({ track, on })],
] as [string, (ann: Musician, track: string, on: boolean) => Promise<unknown>][]) {
  test(`what comes into a track while ${how} is not taken for its clip's sound`, async (t) => {
    const { ann, ben, track, clock, play } = await behindEffect(t, player('Nova'))
    await plays(ann, track, true)
    await clock.runAsync('1 s')
    await play(ann, 3000)
    await plays(ann, track, false)
    await clock.runAsync('8 s')
    assert.equal(scoreOn(ben, track)[0]?.state, 'stale')
    await play(ann, 3000)
    assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
  })
}

test("a bus's sound is not captured while one of its tracks is soloed", async (t) => {
  const { ann, ben, clock, play } = await song(t, { ann: player('Hall') })
  const track = await ann.do.addTracks({})
  await ann.do.addClips({
    track,
    props: { view: 'arrangement', start: 0, length: 8 },
    notes: [note(69)],
  })
  const hall = await ann.do.load({ track: 'master', device: 'Hall', plugin: true })
  await clock.until(() => tapsOn(ann, 'master').length > 0)
  await clock.runAsync('5 s')
  const { set } = ann.live
  const solo = (on: boolean): void =>
    set.edit('person', 'Solo', () => set.tree.set(set.get('master'), '_busOff', on))
  const isCaptured = (): boolean => `pas@${hall}.0` in propsOf(ben, 'master')
  solo(true)
  await clock.runAsync('1 s')
  await play(ann, 6000)
  solo(false)
  await clock.runAsync('5 s')
  assert.equal(isCaptured(), false)
  await play(ann, 6000)
  assert.equal(isCaptured(), true, eventsOf(ann))
})

for (const [where, length] of [
  ['on its track', 2],
  ['on its track, in a long clip', 16],
  ['on the main track', 16],
] as const) {
  test(`a guide for a lacking instrument is not taken for what arrives at a lacking effect ${where}`, async (t) => {
    const { ann, ben, clock, play } = await song(t, { ann: quiet('Nova', 'Hall') })
    const { track } = await synthTrack(ann)
    const props = { view: 'arrangement', start: 4, length }
    const clip = await ann.do.addClips({ track, props, notes: [note(69), note(71, length - 1)] })
    if (where !== 'on the main track') await ann.do.load({ track, device: 'Reverb' })
    const place = where === 'on the main track' ? 'master' : track
    await ann.do.load({ track: place, device: 'Hall', plugin: true })
    await clock.runAsync('20 s')
    const heard = (): (string | undefined)[] =>
      playersOn(ben, place)
        .filter(({ kind }) => kind === 'effect')
        .flatMap(({ link }) => ben.live.playerHost.clipsOf(link))
        .flatMap(({ at, state }) => (at === 0 && place === track ? [] : state))
    const playAll = (): Promise<void> => play(ben, (4 + length) * 500 + 1000)
    await playAll()
    assert.deepEqual(heard(), ['current'], eventsOf(ben))

    ann.computer.render.settings.clipMs = 15_000
    await ben.do.notes({ clip: ben.session.sync.ids.toLive(clip), add: [{ props: note(72) }] })
    await clock.runAsync(1500)
    await playAll()
    await clock.runAsync('30 s')
    assert.notDeepEqual(heard(), ['current'], eventsOf(ben))
    await playAll()
    await clock.runAsync('30 s')
    assert.deepEqual(heard(), ['current'], eventsOf(ben))
  })
}

test("two Lives don't go on replacing each other's last capture when one missed a fingerprint", async (t) => {
  const people = [player('Nova'), player('Nova')] as const
  const { ann, cy, track, device, clip, clock, play } = await behindEffect(t, ...people)
  await play(ann, 3000)
  slowDownloads(t, clock)
  const there = (id: string): string => cy.session.sync.ids.toLive(id)
  await cy.do.pickSound({ id: there(device), sound: 'Cave' })
  await clock.runAsync('3 s')
  await cy.do.play({ at: 0 })
  await clock.runAsync(2500)
  await cy.do.stop()
  await clock.runAsync(1500)
  const ofCave = propsOf(ann, clip)[`capSig@${device}`]
  await cy.do.notes({ clip: there(clip), add: [{ props: note(74) }] })
  await clock.runAsync('10 s')

  await cy.do.set({ id: there(track), props: { volume: 0.5 } })
  await clock.runAsync('5 s')
  const seq = ann.session.client.seq
  await clock.runAsync('10 s')
  assert.deepEqual([propsOf(ann, clip)[`capSig@${device}`], ann.session.client.seq], [ofCave, seq])
})
