/*
 * Tests rendering on request, where Live freezes a track to get its sound without anybody playing.
 * The request comes back as a sentence for the user, and the view tells what is still waiting and
 * what blocks a request. The tests compare both for success, for refusals, for a lost connection
 * and for a Live that lacks the feature. The last one makes the render very slow, to see that
 * ordinary recording goes on beside it.
 */
import assert from 'node:assert/strict'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { behindEffect, eventsOf, player, song, tapsOn } from './captures.testing.ts'
import { note, scoreOn } from './peer-sound.testing.ts'

test('Render now captures Arrangement and Session clips with nobody playing', async (t) => {
  const { ann, ben, track, clock } = await behindEffect(t, player('Nova'))
  const { devices } = ann.session.sync
  const [scene] = ann.live.set.tree.children('song', 'scene')
  await ann.do.addClips({ track, props: { view: 'session', scene: scene!.id }, notes: [note(76)] })
  await clock.runAsync('3 s')
  // Who waits for the track's sound, then how many Arrangement and how many Session clips they
  // wait for.
  const waiting = () =>
    devices.view().items.map((item) => [item.who, item.arrangement, item.session])
  assert.deepEqual(waiting(), [[['ben'], 1, 1]])
  assert.match(await devices.renderNow('master'), /^Nobody here needs/)
  await ann.do.play({ at: 64 })
  await clock.runAsync('1 s')
  assert.match(await devices.renderNow(track), /^Stop the song first/)
  await ann.do.stop()
  // An armed track must not keep the render from going through.
  await ann.do.arm({ track })
  await clock.runAsync('1 s')
  // The refusals above come without any time passing and are simply awaited. This answer takes
  // time, so the clock has to run until it is there.
  assert.match(
    await clock.finish(devices.renderNow(track)),
    /^Live rendered .*: its clips reach ben in a moment\.$/,
  )
  await clock.runAsync('10 s')
  // The item stays in the view with both counts at 0, and Ben is still named as the one who hears
  // it.
  assert.deepEqual(waiting(), [[['ben'], 0, 0]], eventsOf(ann))
  assert.deepEqual(
    scoreOn(ben, track).map(({ state }) => state),
    ['current', 'current'],
  )
})

test('Render now says why Live did not render', async (t) => {
  const { ann, track, clock } = await behindEffect(t, player('Nova'))
  const { devices } = ann.session.sync
  const render = (): Promise<string> => clock.finish(devices.renderNow(track))
  // Each code is refused once. The first three have sentences of their own, and `full` stands for
  // a code without one, which is shown as it is. Afterwards nothing may stay blocked, or the next
  // round couldn't start.
  for (const [code, sentence] of [
    ['busy', "Stop the song first (and recording): Live's freeze stops it."],
    [
      'frozen',
      `${devices.view().items[0]!.where}: the track is frozen. Unfreeze it in Live to render it.`,
    ],
    ['cancelled', "Live's freeze didn't finish (cancelled?): nothing was rendered."],
    ['full', "Live couldn't render it: Live refuses it: full."],
  ] as const) {
    await ann.do.refuse({ kind: 'player', code })
    assert.deepEqual([await render(), devices.view().blocked], [sentence, undefined])
  }

  // The answer is held back for 5 s. That leaves the first request open while a second one is
  // made, and still open when the connection is cut after 1 s.
  await ann.do.late({ ms: 5000 })
  const first = devices.renderNow(track)
  assert.deepEqual(
    [await devices.renderNow(track), devices.view().blocked],
    ['Live is rendering already: one at a time.', 'rendering'],
  )
  await clock.runAsync('1 s')
  void ann.do.cut()
  assert.equal(await clock.finish(first), "Live didn't answer: nothing was rendered.")
})

test('a Live whose script lacks Render now is not asked', async (t) => {
  const { ann, track } = await behindEffect(t, {
    live: { plugins: ['Nova'], lacks: ['render-now'] },
  })
  const { devices } = ann.session.sync
  assert.deepEqual(
    [await devices.renderNow(track), devices.view().blocked],
    ["Your Live can't render this yet: restart Live to finish updating Vantoro.", 'unsupported'],
  )
})

test('a song that stopped while Live was not connected blocks Render now no longer', async (t) => {
  const { ann, clock } = await behindEffect(t, player('Nova'))
  const { devices } = ann.session.sync
  await ann.do.play({ at: 64 })
  await clock.runAsync('1 s')
  assert.equal(devices.view().blocked, 'playing')
  // Neither call is awaited, so the song stops behind the cut. Ann's session last heard that it
  // was playing, and has to learn otherwise once it is connected again.
  void ann.do.cut()
  void ann.do.stop()
  await clock.runAsync('20 s')
  assert.equal(devices.view().blocked, undefined)
})

test('a Player goes on recording for as long as Render now takes, whatever else waits for Live', async (t) => {
  const people = { ann: player('Nova', 'Hall'), ben: player('Hall') }
  const { ann, cy, clock } = await song(t, people)
  const [track, other] = [await ann.do.addTracks({}), await ann.do.addTracks({})]
  for (const [on, device] of [
    [track, 'Nova'],
    [other, 'Hall'],
  ] as const) {
    await ann.do.load({ track: on, device: 'Operator' })
    await ann.do.load({ track: on, device, plugin: true })
  }
  await clock.runAsync('10 s')
  // The file that keeps the tap recording. Its modification time tells when it was last renewed.
  const arm = join(ann.live.playerFolder, 'taps', `${tapsOn(ann, track)[0]!.link}`, 'arm')
  // The render takes 200 s and the loop below covers 9 * 20 = 180 s, so each check falls within
  // it.
  await ann.do.late({ ms: 200_000 })
  const said = ann.session.sync.devices.renderNow(track)
  // Gives Live something else to do for Cy, which then has to wait behind the render.
  cy.session.sync.render.setHear(true)
  for (let i = 0; i < 9; i++) {
    await clock.runAsync('20 s')
    // A file renewed just before the loop would pass at 20 s and fail at 40 s, so it has to be
    // renewed again and again while Live is busy.
    assert.ok(clock.now() - statSync(arm).mtimeMs <= 32_000)
  }
  assert.match(await clock.finish(said), /^Live rendered/)
})
