/*
 * Checks how recorders are put on a track, kept, and taken away, and what becomes of the sound
 * they catch. The tests start from a ready-made song, disturb one thing, such as a refused tap, a
 * lost connection, a copied tap, a damaged file or an unplugged drive, and let the test's clock
 * run. The outcome is then read from the taps on the track, the score on another person's track,
 * and what people were told.
 */
import assert from 'node:assert/strict'
import { existsSync, globSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { onMac } from '../world/index.ts'
import {
  behindEffect,
  eventsOf,
  isArmed,
  longClip,
  player,
  propsOf,
  quiet,
  song,
  tapsOn,
} from './captures.testing.ts'
import {
  addClip,
  note,
  pitchesIn,
  playersOn,
  scoreOn,
  synthTrack,
  told,
} from './peer-sound.testing.ts'

test("where the Player's effect can't record, a dry recorder is put, and goes with the need", async (t) => {
  const people = { ann: quiet('Hall'), ben: { live: { lacks: ['fx-records'] } } }
  const { ben, track, clock, play } = await longClip(t, people, 4)
  const [effect, dry] = playersOn(ben, track)
  // The dry recorder is armed only until it has what is needed: it is armed here, and no longer so
  // after the song has played.
  assert.deepEqual([effect?.kind, dry?.kind, isArmed(ben, dry!.link)], ['effect', 'dry', true])
  await play(ben, 4000)
  assert.deepEqual(
    [pitchesIn(scoreOn(ben, track)[0]?.file), isArmed(ben, dry!.link)],
    [[69], false],
  )
  // With nobody left who wants to hear the render, both Players have to go, the effect as well as
  // the dry recorder.
  ben.session.sync.render.setHear(false)
  await clock.runAsync('5 s')
  assert.deepEqual(playersOn(ben, track), [])
})

test('a refused tap is asked for again after 30 s, then after 60 s, and at once when the track changes', async (t) => {
  const { ann, ben, clock } = await song(t, { ann: player('Hall') })
  await ann.do.refuse({ kind: 'player', code: 'no_routine', times: 3 })
  // Watching the refusals counts the attempts themselves, including those that fail and so leave
  // no tap to count.
  const asked = t.mock.method(ann.live.refusals, 'next')
  const puts = (): number =>
    asked.mock.calls.filter((call) => call.arguments.includes('player')).length
  const track = await ann.do.addTracks({})
  await ann.do.load({ track, device: 'Operator' })
  await ann.do.load({ track, device: 'Hall', plugin: true })
  await clock.until(() => puts() === 1)
  // The waits add up from the first attempt. At 29 s there is still one, and at 34 s the second
  // has come. The third is due 60 s after that, at about 90 s, so it is absent at 89 s and there
  // at 97 s.
  for (const [time, count] of [
    ['29 s', 1],
    ['5 s', 2],
    ['55 s', 2],
    ['8 s', 3],
  ] as const) {
    await clock.runAsync(time)
    assert.equal(puts(), count)
  }
  // Three refusals, but only one message about them.
  assert.equal(told(ann, "can't share a plug-in's sound from this version of Live").length, 1)
  // All three refusals are used up by now, so an attempt succeeds as soon as it is made. Ben's new
  // device has to bring it about within 5 s, long before another timed one would be due.
  await ben.do.load({ track, device: 'Reverb' })
  await clock.runAsync('5 s')
  assert.equal(tapsOn(ann, track).length, 1)
})

test('whoever has a Mac is not told of each plug-in that Vantoro records only on Windows', async (t) => {
  const { ann, cy, track, clock } = await longClip(
    t,
    { ann: player('Hall'), cy: onMac(player('Hall')) },
    4,
  )
  await clock.runAsync('3 min')
  // Ann's tap shows that the plug-in does get recorded, so Cy has nothing to be told about.
  assert.deepEqual([tapsOn(ann, track).length, told(cy, 'as your Live plays it, but')], [1, []])
})

test('after a lost connection there is one tap, and it records', async (t) => {
  const { ann, ben, track, clock, play } = await behindEffect(t, player('Nova'))
  void ann.do.cut()
  await clock.runAsync('30 s')
  await play(ann, 3000)
  // Neither check is enough alone: a second tap could be left over from before the cut, and a
  // single tap could be one that records nothing.
  assert.deepEqual([tapsOn(ann, track).length, scoreOn(ben, track)[0]?.state], [1, 'current'])
})

test("a tap that Live copied to another track is removed, and the original's link stays armed", async (t) => {
  const { ann, track, clock } = await behindEffect(t, player('Nova'))
  const { link } = tapsOn(ann, track)[0]!
  const other = await synthTrack(ann)
  await clock.runAsync('5 s')
  const { addOns, script } = ann.live
  const copy = { id: other.track, kind: 'tap', after: other.device, link } as const
  Reflect.set(addOns, 'placed', [...addOns.players, copy])
  script.push({ t: 'player', event: 'found', ...copy })
  await clock.runAsync('3 s')
  assert.deepEqual(
    [tapsOn(ann, other.track), tapsOn(ann, track).length, isArmed(ann, link)],
    [[], 1, true],
  )
})

test('a damaged chunk is deleted, and what it held is not shared', async (t) => {
  const { ann, ben, track, clock } = await behindEffect(t, player('Nova'))
  // The first star stands for the folder of a link, the second for the chunks in it.
  const chunks = join(ann.live.playerFolder, 'taps', '*', '*.wav')
  await ann.do.play({ at: 0 })
  await clock.until(() => globSync(chunks).length > 0)
  const [first] = globSync(chunks)
  // Cut short as soon as it appears, so that the damage is there before the chunk is used.
  truncateSync(first!, 100)
  await clock.runAsync('5 s')
  assert.match(eventsOf(ann), /is damaged \(100 bytes/)
  assert.deepEqual([existsSync(first!), scoreOn(ben, track)[0]?.state], [false, 'stale'])
})

test('a copy takes the capture of its original, and a changed clip keeps its last one', async (t) => {
  const { ann, ben, track, clip, device, clock, play } = await behindEffect(t, player('Nova'))
  await ann.do.play({ at: 0 })
  await clock.runAsync(1500)
  await play(ann, 3000)
  // The song isn't played again after this, so the copy can only get its capture from the clip
  // with the same note.
  const copy = await addClip(ann, track, 32, 69)
  await clock.runAsync('3 s')
  const captureOf = (id: string): unknown => propsOf(ben, id)[`cap@${device}`]
  // Without this, two clips that both lack a capture would count as equal below.
  assert.ok(captureOf(clip))
  assert.deepEqual(captureOf(copy), captureOf(clip))
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.runAsync('3 s')
  // The added 72 has not been played, so both files still hold 69 alone. The changed clip keeps
  // its old sound instead of falling silent.
  assert.deepEqual(
    scoreOn(ben, track).map(({ file }) => pitchesIn(file)),
    [[69], [69]],
  )
})

test('a clip with note expression is not captured by a Live that cannot play it', async (t) => {
  const people = { ann: { live: { plugins: ['Hall'], lacks: ['note-expression'] } } }
  const { ann, ben, track, clip, clock, play } = await longClip(t, people, 4)
  const expr = { 74: [[0.25, 3, 0, 1, 0.25, 1]] }
  // The expression comes from Ben, so the document has it while Ann's Live can't play it. What she
  // then plays is not the clip as written, and must not pass for it.
  await ben.do.notes({ clip, add: [{ props: { ...note(74, 1), expr } }] })
  await clock.runAsync('3 s')
  await play(ann, 4000)
  assert.deepEqual(
    [
      scoreOn(ben, track)[0]?.state,
      told(ann, "hasn't got this clip's notes' own expression").length,
    ],
    ['stale', 1],
  )
})

test('what was heard while the storage drive was away is cut when it is back', async (t) => {
  const { ann, ben, track, clock, play } = await behindEffect(t, { ...player('Nova'), drive: true })
  ann.drive!.setPlugged(false)
  await clock.runAsync('5 s')
  await play(ann, 3000)
  assert.match(eventsOf(ann), /its file couldn't be written/)
  ann.drive!.setPlugged(true)
  // Only time passes here. The song isn't played a second time, so the capture has to come from
  // what was heard while the drive was away.
  await clock.runAsync('40 s')
  assert.equal(scoreOn(ben, track)[0]?.state, 'current', eventsOf(ann))
})
