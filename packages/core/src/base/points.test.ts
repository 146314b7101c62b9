/*
 * Exercises the checks, splices and differences of point lists, first on small lists with known
 * results, then on random ones. Splices change their list in place, so later steps of a test build
 * on earlier ones. The last test ties both halves together: applying a computed difference to `a`
 * must give `b`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { randomPoints, seededRandom } from '../testing/index.ts'
import { applySplice, checkPointList, checkSplice, diffPointRanges, diffPoints } from './index.ts'
import type { Point } from './index.ts'

test('a list of points is checked', () => {
  const cases: [points: unknown, error: string | null][] = [
    [
      [
        [0, 1],
        [1, 0.5, 0, 0, 1, 1],
        [1, 0],
      ],
      null,
    ],
    ['x', 'points must be an array'],
    [
      [
        [1, 0],
        [0, 1],
      ],
      'points must be sorted by time',
    ],
    [[[0, 1, 2]], 'point must be [t,v] or [t,v,c1x,c1y,c2x,c2y]'],
    [[7], 'point must be [t,v] or [t,v,c1x,c1y,c2x,c2y]'],
    [[[0, Infinity]], 'point values must be finite numbers'],
    [[[0, '1']], 'point values must be finite numbers'],
  ]
  // Two points at one time are fine, since only a falling time breaks the order; that is how a
  // value can jump.
  for (const [points, error] of cases) assert.equal(checkPointList(points), error)
  // A limit of 1 is passed here, so two points are enough to exceed it.
  assert.equal(
    checkPointList(
      [
        [0, 0],
        [1, 0],
      ],
      1,
    ),
    'too many points',
  )
})

test('a splice keeps its points within its time range', () => {
  const cases: [from: unknown, to: unknown, points: unknown, error: string | null][] = [
    [
      1,
      2,
      [
        [1, 0],
        [2, 0],
      ],
      null,
    ],
    [1, 1, [], null],
    [null, 2, [], 'from must be a finite number'],
    [1, NaN, [], 'to must be a finite number'],
    [4, 2, [], 'from must not be after to'],
    [1, 2, 'x', 'points must be an array'],
    [1, 2, [[0.5, 0]], 'points must lie within [from, to]'],
    [
      1,
      2,
      [
        [1, 0],
        [3, 0],
      ],
      'points must lie within [from, to]',
    ],
  ]
  // An empty list with equal bounds is a valid splice: it removes what lies at that time and adds
  // nothing.
  for (const [from, to, points, error] of cases) assert.equal(checkSplice(from, to, points), error)
})

test('a splice replaces the points in its range, both ends included', () => {
  const points: Point[] = [
    [0, 0],
    [1, 1],
    [1, 2],
    [2, 3],
    [3, 4],
  ]
  // Both points at time 1 go and one comes back, so the list shrinks by one.
  assert.deepEqual(applySplice(points, { from: 1, to: 1, points: [[1, 9]] }), [
    [1, 1],
    [1, 2],
  ])
  assert.deepEqual(points, [
    [0, 0],
    [1, 9],
    [2, 3],
    [3, 4],
  ])
  // Nothing lies from 4 to 5, so nothing is removed and the points are added at the end.
  assert.deepEqual(
    applySplice(points, {
      from: 4,
      to: 5,
      points: [
        [4, 5],
        [5, 6],
      ],
    }),
    [],
  )
  assert.deepEqual(points, [
    [0, 0],
    [1, 9],
    [2, 3],
    [3, 4],
    [4, 5],
    [5, 6],
  ])
  // Times run from 1 to just below 2. So many points exceed what one step inserts, so the list is
  // filled in several steps.
  const many = Array.from({ length: 200_000 }, (_, i): Point => [1 + i / 200_000, 0])
  assert.equal(applySplice(points, { from: 1, to: 2, points: many }).length, 2)
  // Of 6 points the 2 at times 1 and 2 go, and 200,000 come: 200,004. The order check that follows
  // would show steps inserted at a wrong place.
  assert.equal(points.length, 200_004)
  assert.equal(checkPointList(points), null)
})

test('differences are the smallest ranges that differ', () => {
  const a: Point[] = [
    [0, 0],
    [1, 1],
    [2, 2],
    [3, 3],
  ]
  assert.equal(diffPoints(a, a.slice()), null)
  const b: Point[] = [
    [0, 0],
    [1, 5],
    [2, 2],
    [3, 3],
  ]
  // One equal point at the front and two at the back are skipped, which leaves time 1 alone.
  assert.deepEqual(diffPoints(a, b), { from: 1, to: 1, points: [[1, 5]] })
  // An unchanged neighbour at the same time is covered, so it must come again.
  const shared: Point[] = [
    [0, 0],
    [1, 1],
    [1, 2],
  ]
  const later: Point[] = [
    [0, 0],
    [1, 1],
    [1, 7],
  ]
  assert.deepEqual(diffPoints(shared, later), {
    from: 1,
    to: 1,
    points: [
      [1, 1],
      [1, 7],
    ],
  })
  const apart: Point[] = [
    [0, 0],
    [1, 5],
    [2, 2],
    [3, 6],
  ]
  // The equal point at time 2 closes the first range. A single splice would have to span 1 to 3
  // and carry that point along.
  assert.deepEqual(diffPointRanges(a, apart), [
    { from: 1, to: 1, points: [[1, 5]] },
    { from: 3, to: 3, points: [[3, 6]] },
  ])
  const together: Point[] = [
    [0, 0],
    [1, 5],
    [2, 6],
    [3, 3],
  ]
  // No unchanged time lies between the two changes, so they share one range.
  assert.deepEqual(diffPointRanges(a, together), [
    {
      from: 1,
      to: 2,
      points: [
        [1, 5],
        [2, 6],
      ],
    },
  ])
})

test('a list whose times are no numbers is compared, too', () => {
  // With null the smallest time comes out as 0, with the others as NaN. No time is greater than
  // that, so both lists move on and the loop ends after one differing group.
  for (const time of [null, 'x', {}, undefined]) {
    const odd = [[time, 1]] as unknown as Point[]
    assert.equal(diffPointRanges(odd, [[0, 1]]).length, 1)
  }
})

test('whatever differs, the splices of a difference turn one list into the other', () => {
  const random = seededRandom(3)
  for (let i = 0; i < 2000; i++) {
    const a = randomPoints(random, random.int(12))
    const b = randomPoints(random, random.int(12))
    // Both ways of applying start from a copy, because the second difference still needs `a` as it
    // was.
    const one = a.slice()
    const splice = diffPoints(a, b)
    // Equal lists give null, and then there is nothing to apply.
    if (splice) applySplice(one, splice)
    const many = a.slice()
    // The ranges are computed once, before the first is applied. They don't overlap, so applying
    // one leaves the points of the others in place.
    for (const range of diffPointRanges(a, b)) applySplice(many, range)
    assert.deepEqual([one, many], [b, b])
  }
})
