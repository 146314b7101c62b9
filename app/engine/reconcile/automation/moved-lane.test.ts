/*
 * Checks where a person's drawing ends up in the session's lane when others have moved the song's
 * time and Live shows that late. Most cases go through drawnSplice, whose splice is applied to the
 * session's points and compared with the lane expected. The last test asks hasMovedWith whether a
 * lane has followed a time at all.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applySplice } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import { asChangedTime } from '../../context/index.ts'
import { drawnSplice, hasMovedWith } from './moved-lane.ts'

/**
 * Four beats come in at beat 8: what was at 21 is then at 25, and what was at 3 stays.
 */
const inserted = [asChangedTime({ ids: [], from: 8, by: 4 })]
/**
 * The value is the beat modulo 4, so a point keeps its value when it moves by four beats: 21 and
 * 25 both have 1.
 */
const at = (...beats: number[]): Point[] => beats.map((beat) => [beat, beat % 4])
/**
 * Beat 4 lies before the inserted time, so these points stay put and only their order counts.
 */
const jump = (...values: number[]): Point[] => values.map((value) => [4, value])

test('what somebody draws lies where they saw it, and takes nothing else of the lane', () => {
  type Case = [what: string, session: Point[], former: Point[], now: Point[], after: Point[]]
  // With unseen time a new point goes along: drawn at 18, it lands at 22. Once the clips have
  // moved, it stays at 18. A dragged point takes the shift of the point it was: 21 dragged to 22
  // becomes 26 where the session has 25.
  const cases: [lately: typeof inserted, unseen: typeof inserted, ...Case][] = [
    [
      [],
      [],
      'on a point that Live is yet to show',
      [
        [1, 0],
        [6, 1],
      ],
      [
        [1, 0],
        [3, 2],
      ],
      [
        [1, 0],
        [6, 2],
      ],
      [
        [1, 0],
        [6, 1],
        [6, 2],
      ],
    ],
    [
      [],
      [],
      'around a point that others have erased',
      at(1, 13),
      at(1, 6, 13),
      at(2, 6, 14),
      at(2, 14),
    ],
    [
      inserted,
      [],
      'two values at one beat the other way round',
      jump(0, 1),
      jump(0, 1),
      jump(1, 0),
      jump(1, 0),
    ],
    [
      inserted,
      [],
      'the first of two values at one beat',
      jump(0, 1),
      jump(0, 1),
      jump(2, 1),
      jump(2, 1),
    ],
    [
      inserted,
      inserted,
      'before Live shows the time',
      at(1, 25),
      at(1, 21),
      at(1, 18, 21),
      [
        [1, 1],
        [22, 2],
        [25, 1],
      ],
    ],
    [inserted, [], 'when the clips have moved', at(1, 25), at(1, 21), at(1, 18, 21), at(1, 18, 25)],
    [inserted, [], 'when all has moved', at(1, 25), at(1, 25), at(1, 18, 25), at(1, 18, 25)],
    [
      inserted,
      [],
      'over points that only seem to be there',
      at(1, 25),
      at(1, 21),
      at(1, 20, 22),
      at(1, 20, 22, 25),
    ],
    [
      inserted,
      inserted,
      'a point that is dragged once it has moved',
      at(1, 25),
      at(1, 25),
      [
        [1, 1],
        [26, 1],
      ],
      [
        [1, 1],
        [26, 1],
      ],
    ],
    [
      inserted,
      [],
      'a point that is dragged before it has moved',
      at(1, 25),
      at(1, 21),
      [
        [1, 1],
        [22, 1],
      ],
      [
        [1, 1],
        [26, 1],
      ],
    ],
    [
      inserted,
      inserted,
      'a point that is dragged past that time before Live shows it',
      at(1, 3),
      at(1, 3),
      at(1, 23),
      at(1, 27),
    ],
    [inserted, [], 'nothing, in place of a point', at(1, 25), at(1, 21), at(1), at(1)],
  ]
  for (const [lately, unseen, what, session, former, now, after] of cases) {
    // What the clips had yet to show as the person drew is also what Live shows afterwards, so the
    // two lists are the same.
    const { splice } = drawnSplice(session, former, now, {
      lately,
      unseen,
      hidden: unseen,
      unfollowed: [],
    })
    // Changes the session's points in place, so each case needs arrays of its own.
    applySplice(session, splice!)
    assert.deepEqual(session, after, what)
  }
})

test('a point that is dragged in a lane that has moved before its clips lies where it was dragged to', () => {
  const lane = at(1, 25, 30)
  const drawn = [...at(1, 25), [29, 2]]
  // The lane already matches the session without the time; moved once more, 25 and 30 would be
  // sought at 29 and 34. So the unfollowed time is left out, and the point dragged from 30 to 29
  // stays there instead of going to 33.
  const times = { lately: inserted, unseen: [], hidden: [], unfollowed: inserted }
  const { splice } = drawnSplice(lane, at(1, 25, 30), drawn, times)
  applySplice(lane, splice!)
  assert.deepEqual(lane, drawn)
})

test('whether a lane with the same value in each bar has moved with time is told by its new points', () => {
  const bars = (...beats: number[]): Point[] => beats.map((beat) => [beat, 0.5])
  // The one puts in four beats at 8, so 14 goes to 18. The other takes out the four before 12, so
  // 14 goes to 10.
  const [later, sooner] = [4, -4].map((by) => asChangedTime({ ids: [], from: by > 0 ? 8 : 12, by }))
  const former = bars(2, 6, 10, 14)
  // In the first case no old or moved point is missing, so the new one at 18 decides. In the last,
  // the moved points all lie on old ones; with nothing new to find, the lane counts as not moved.
  const cases: [time: typeof later, now: Point[], hasMoved: boolean][] = [
    [later, bars(2, 6, 10, 14, 18), true],
    [later, former, false],
    [sooner, bars(2, 6, 10), true],
    [sooner, former, false],
  ]
  for (const [time, now, hasMoved] of cases)
    assert.equal(hasMovedWith(time!, former, now), hasMoved, JSON.stringify([time!.steps, now]))
})
