import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Point } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { curvePoints, valueAt } from '../curves/points.ts'
import type { SongTime } from '../curves/types.ts'
import { secondsOver, secondsTo, wayTimeOf } from './seconds.ts'
import { SongPlan } from './song-plan.ts'

const songOf = (...points: Point[]): SongTime => ({
  tempo: 120,
  sigNum: 4,
  sigDen: 4,
  tempoMap: curvePoints(points),
})
const near = (actual: number, expected: number, within: number): void =>
  assert.ok(Math.abs(actual - expected) <= within, `${actual} is not ${expected}`)

const WINDING = songOf(
  [2, 100],
  [8, 100],
  [12, 170, 0.1, 0.6, 0.4, 0.9],
  [20, 61.3],
  [20, 133.7],
  [90, 133.7],
  [95, 80],
)

test('seconds are the integral of the tempo, over ramps and curves', () => {
  assert.equal(secondsOver(songOf([0, 120], [4, 120]).tempoMap!, 0, 4), 2)
  near(secondsOver(songOf([0, 60], [4, 120]).tempoMap!, 0, 4), 4 * Math.LN2, 1e-12)
  const map = WINDING.tempoMap!
  let sum = 0
  for (let n = 0.5; n < 25_000; n++) sum += 60 / valueAt(map, n / 1000) / 1000
  near(secondsTo(map, 25), sum, 1e-6)
  near(secondsTo(map, -1), -0.6, 1e-12)
  const time = wayTimeOf(WINDING, 10)
  near(time.seconds(-3, 15), secondsOver(map, 7, 25), 1e-12)
  near(time.seconds(1, time.after(1, 5)), 5, 1e-9)
})

test("anchors lie on Live's blocks and on its changes of tempo", () => {
  const plan = new SongPlan(songOf([0, 120], [4, 60]))
  near(plan.start(0).T, 118.11508, 5e-6)
  const anchors = plan.anchors(0, 0, 4)
  assert.deepEqual(
    anchors
      .slice(0, 2)
      .flat()
      .map((n) => n.toFixed(9)),
    ['0.000000000', '0.000000000', '0.011427612', '0.005804989'],
  )
  assert.equal(anchors.find(([beat]) => beat === 0.25)?.[1], 5601 / 44100)
  assert.deepEqual(
    plan.anchors(1.1, 0, 4)[0]?.map((n) => n.toFixed(6)),
    ['-0.000472', '-0.000272'],
  )
  assert.equal(plan.anchors(0, 0, 1000, 50).length, 50)
})

test('a clip starts in the block that a walk over every block finds, whatever was asked before', () => {
  const random = seededRandom(3)
  const ramp = songOf([0, 90], [200, 140])
  for (const song of [WINDING, ramp]) {
    const plan = new SongPlan(song)
    for (let n = 0; n < 40; n++) {
      const [grid, start] = [random.pick([0, 1.3]), 2 + random() * 220]
      let block = plan.start(grid)
      while (plan.end(block) <= start + 1e-12) block = plan.next(block)
      const anchors = plan.anchors(start, grid, 1)
      near(anchors[0]![0], block.B - start, 1e-9)
      assert.deepEqual(anchors, new SongPlan(song).anchors(start, grid, 1))
    }
  }
})

test("a clip at the song's last beat is reached without walking there", (t) => {
  const plan = new SongPlan(WINDING)
  const next = t.mock.method(plan, 'next')
  const [first] = plan.anchors(1_576_800, 0, 1)
  near(first![0], -0.004, 0.004)
  assert.ok(next.mock.callCount() < 1000)
})
