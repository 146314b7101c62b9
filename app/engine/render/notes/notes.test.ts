/*
 * These tests pin how a clip's notes become the notes that a render plays. Most of them build a
 * small song, lay it out through playbackOf or audioPlaybackOf, and compare the result with text
 * such as 60@3+2, which is pitch 60 at beat 3 for 2 beats. The rest call the steps around that
 * directly: the seeded dice, the order of notes that start together, scales, and what happens when
 * notes meet on one key. Each test builds its own data, so they can run in any order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import { dice32 } from '../base/dice.ts'
import { SESSION_LOOP, Song, played, shown } from '../song.testing.ts'
import type { NoteRow } from '../song.testing.ts'
import { inRoundsOrder, liveOrder } from './live-order.ts'
import { passesOf } from './passes.ts'
import { audioPlaybackOf, playbackOf } from './playback.ts'
import { SAME_START_WHY } from './reasons.ts'
import { EVERY_NOTE, LIVE_SCALES, byDegrees, clipScale, onScale } from './scales.ts'
import { settled } from './settle.ts'
import { steadyTime, waysInTurn } from './stages.ts'
import type { ClipPlayback, NoteStage } from './types.ts'

/**
 * Lays out one clip in a fresh song. Props in `each` go onto every note and win over the row's own
 * values. The result is undefined when the clip has no length to play.
 */
function play(props: Props, notes: NoteRow[], each: Props = {}): ClipPlayback | undefined {
  const song = new Song()
  const clip = song.clip(song.track(), [], props)
  for (const note of played(notes)) song.add('note', clip, { ...note, ...each })
  return playbackOf(song.node(clip), song.doc.children(clip, 'note'))
}

test('seeded random numbers are the same on every peer', () => {
  const dice = dice32('abc')
  // A draw is a fraction of 2 ** 32, so multiplying gives back whole numbers that compare exactly.
  // Other values here would change which notes sound in existing songs.
  assert.deepEqual(
    [dice(), dice(), dice()].map((draw) => draw * 2 ** 32),
    [2218960489, 2833055473, 8073077],
  )
})

test('a clip plays its region, and each pass cuts its notes', () => {
  // A Session loop starts at its loop start. The 60 at beat 3 is left out although it would still
  // sound at 4, and the 62 lands on 7.5 - 4 = 3.5 and is cut at beat 8.
  const loop = { ...SESSION_LOOP, loopStart: 4, loopEnd: 8, endMarker: 8 }
  // The first pass runs from 1 to 4 and lasts 3 beats, so full rounds begin at 3 and 7. The last
  // is cut to 10 - 7 = 3 beats, which leaves out the 60 at beat 3.
  const around = { length: 10, startMarker: 1, looping: true, loopStart: 0, loopEnd: 4 }
  const notes: NoteRow[] = [
    [50, 0, 1],
    [60, 3, 2],
    [62, 7.5, 1],
  ]
  // An empty list after the colon is a playback that has a length but no notes; undefined means no
  // playback at all. A start marker at the loop's end, as in the fourth case, skips the lead-in
  // and begins with a round.
  const cases: [Props, string | undefined][] = [
    [loop, 'loop 4: 62@3.5+0.5'],
    [{ ...loop, looping: false }, 'once 8: 50@0+1 60@3+2 62@7.5+0.5'],
    [around, 'once 10: 60@2+1 50@3+1 60@6+1 50@7+1'],
    [{ ...around, startMarker: 4, length: 5 }, 'once 5: 50@0+1 60@3+1 50@4+1'],
    [{ view: 'session', startMarker: 2, endMarker: 2 }, 'once 4: '],
    [{ length: 0 }, undefined],
  ]
  for (const [props, expected] of cases) {
    const playback = play(props, notes)
    assert.equal(
      playback && `${playback.mode} ${playback.length}: ${shown(playback.notes)}`,
      expected,
    )
  }
})

test("a render's single pass runs past the end marker, where the playback's stops", () => {
  const song = new Song()
  const clip = song.clip(song.track(), [[60, 3, 1]], { endMarker: 2 })
  const playback = playbackOf(song.node(clip), song.doc.children(clip, 'note'))!
  assert.deepEqual(playback.notes, [])
  // The pass takes the playback's length of 4, not the 2 beats up to the end marker, so it covers
  // the note at beat 3 that the playback left out.
  assert.deepEqual(passesOf(song.node(clip), playback), [{ from: 0, to: 4, at: 0 }])
})

test('each pass draws the probabilities of its notes anew, seeded by their own data', () => {
  const rounds = play({ length: 64, looping: true, loopEnd: 2 }, [[60, 1.5, 0.5]], {
    probability: 0.5,
  })
  // The seed ends with the beat at which the round begins, 0, 2, 4 and so on, so each of the 64 /
  // 2 = 32 rounds rolls for itself. A note starts at n * 2 + 1.5, which the comparison below turns
  // back into n.
  const expected = [...Array(32).keys()].filter((n) => dice32(`60|1.5|0.5|${n * 2}`)() < 0.5)
  assert.deepEqual(
    rounds?.notes.map(({ start }) => (start - 1.5) / 2),
    expected,
  )
  // A Session loop is seeded with the word loop in place of a beat. The first draw goes to the
  // probability even when that is 1, so it is thrown away here and the velocity takes the second.
  const dice = dice32('60|1.5|0.5|loop')
  dice()
  const [soft] = play(SESSION_LOOP, [[60, 1.5, 0.5]], { velDev: -20 })!.notes
  assert.equal(soft?.velocity, Math.round(100 - 20 * dice()))
  assert.equal(play({}, [[60, 0, 1, 0]])?.notes[0]?.velocity, 1)
})

test('a playback stops at 25,000 notes', () => {
  const notes = Array.from({ length: 10 }, (_, n): NoteRow => [60 + n, 0, 1])
  // 4,000 rounds of 10 notes would make 40,000. The rounds stay below the limit of 4,096 passes,
  // so it is the limit on notes that ends this one.
  assert.equal(play({ length: 4000, looping: true, loopEnd: 1 }, notes)?.notes.length, 25_000)
})

test('an unwarped audio clip counts seconds and never loops', () => {
  const song = new Song()
  const clip = song.clip(song.track('audio'), [], { ...SESSION_LOOP, endMarker: 2, loopEnd: 1 })
  assert.deepEqual(audioPlaybackOf(song.node(clip), 120), { mode: 'loop', length: 1, notes: [] })
  song.set(clip, { warping: false })
  // Without warping the markers span 2 seconds, which at tempo 120 are 2 * 120 / 60 = 4 beats.
  assert.deepEqual(audioPlaybackOf(song.node(clip), 120), { mode: 'once', length: 4, notes: [] })
})

test('notes that start together come in the order in which Live queued them', () => {
  assert.equal(
    shown(
      liveOrder(
        played([
          [64, 0, 1],
          [60, 0, 1],
          [62, 0, 1],
        ]),
      ),
    ),
    '60@0+1 62@0+1 64@0+1',
  )
  // The first 60 ends at beat 1, and only then is the second 60 queued, behind the 62 that has
  // waited for beat 1 from the start.
  const again = played([
    [60, 0, 1],
    [60, 1, 1],
    [62, 1, 1],
  ])
  assert.equal(shown(liveOrder(again)), '60@0+1 62@1+1 60@1+1')
  // With a round for each beat, the second round forgets that a 60 has just ended, so its two
  // notes fall back to pitch order.
  const rounds = [0, 1].map((at) => ({ at, length: 1 }))
  assert.equal(shown(inRoundsOrder(again, rounds)), '60@0+1 60@1+1 62@1+1')
})

test('pitches snap onto a scale and move along it', () => {
  const major = clipScale(true, 0, 0)!
  assert.deepEqual(
    [onScale(major, 61), onScale(major, 66), onScale(clipScale(true, 2, 10)!, 4)],
    [60, 65, 5],
  )
  // Each row is a pitch, the number of scale degrees to move and the result. The 61 is off the
  // scale and still lands on it, and the last row shows that the result isn't held to 127.
  const moves = [
    [60, 2, 64],
    [60, -1, 59],
    [61, 1, 62],
    [71, 1, 72],
    [127, 2, 131],
  ] as const
  for (const [pitch, by, to] of moves) assert.equal(byDegrees(major, pitch, by), to)
  assert.equal(clipScale(false, 5, 3), EVERY_NOTE)
  // Index 35 is refused although the table has 36 rows.
  for (const name of [-1, 35]) assert.equal(clipScale(true, 0, name), undefined)
  assert.equal(clipScale(undefined, 0, 0), undefined)
  assert.equal(LIVE_SCALES.length, 36)
  for (const row of LIVE_SCALES) {
    // A row holds the offset that brings each semitone onto the scale. The semitone it leads to
    // must have offset 0, or snapping a pitch twice would move it again.
    for (const [semitone, offset] of row.entries()) assert.equal(row[(semitone + offset) % 12], 0)
  }
})

test('notes that begin together on one key need a known order, unless they are alike', () => {
  const way = waysInTurn([{ meet: 'host', way: (note) => [note] }])
  const heard = (velocity: number, ordered: boolean): unknown[] => {
    // Reasons are collected here and returned after the notes, so a result with only a reason also
    // proves that no note came out.
    const untold: string[] = []
    const notes = way(
      played([
        [60, 0, 2],
        [60, 0, 1, velocity],
      ]),
      steadyTime(120),
      untold,
      ordered,
    )
    return [...notes, ...untold]
  }
  assert.deepEqual(heard(90, false), [SAME_START_WHY])
  assert.deepEqual(heard(100, false), played([[60, 0, 1]]))
  // With a known order one note is left, with the velocity of the first and the length of the
  // second.
  assert.deepEqual(heard(90, true), played([[60, 0, 1]]))
})

test('a later note on a held key ends the earlier one, each stage with its own release', () => {
  const notes = played([
    [60, 0, 2],
    [62, 1, 2, 90],
  ]).map((note) => ({ ...note, release: 10 }))
  // Both notes are moved onto key 61, so they meet there although the clip has them on different
  // keys.
  const onto61 = (meet: NoteStage['meet']): unknown[] =>
    waysInTurn([{ meet, way: (note) => [{ ...note, pitch: 61 }] }])(notes, steadyTime(120)).map(
      ({ duration, release }) => [duration, release],
    )
  // The first note is cut at beat 1, where the second begins, and its release of 10 is replaced by
  // 90, the same number as the second note's velocity. The uncut note keeps its 10.
  assert.deepEqual(onto61('tracked'), [
    [1, 90],
    [2, 10],
  ])
  assert.deepEqual(onto61('length'), [
    [1, 64],
    [2, 10],
  ])
  // The plug-in knows keys only: the first note's off ends the second.
  assert.deepEqual(onto61('host'), [
    [1, 64],
    [1, 10],
  ])
  // These overlap on key 60 from beat 1 to 2 within the clip itself, with no stage involved.
  const { met, told, cut } = settled(
    played([
      [60, 0, 2],
      [60, 1, 2],
    ]),
    'clip',
  )
  assert.deepEqual([met, told, cut], [true, true, true])
})
