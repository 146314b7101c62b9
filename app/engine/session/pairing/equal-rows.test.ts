/*
 * Checks that pairRow tells equal loops apart after changes to the timeline such as deleting,
 * inserting, copying and dragging. Each case becomes a test that builds the clips there now, pairs
 * them with one fixed row and compares the starts of both sides.
 */
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { pairRow } from './equal-rows.ts'
import type { InRow } from './equal-rows.ts'

const ROW = [0, 4, 8, 12, 16].map((start): InRow => ({
  start,
  end: start + 4,
  zero: start,
  look: '',
}))

/** Each clip that is there now, as the loop that begins at `was`, of which the first beats may be missing. */
const CASES: [
  what: string,
  now: [was: number | null, start: number, length?: number, without?: number][],
][] = [
  [
    'the beginning of one was deleted',
    [
      [0, 0],
      [4, 4],
      [8, 8, 2, 2],
      [12, 10],
      [16, 14],
    ],
  ],
  [
    'the end of one was deleted with the next beginning',
    [
      [0, 0],
      [4, 4, 2],
      [8, 6, 2, 2],
      [12, 8],
      [16, 12],
    ],
  ],
  [
    'the middle of one was deleted',
    [
      [0, 0],
      [4, 4, 1],
      [4, 5, 1, 3],
      [8, 6],
      [12, 10],
      [16, 14],
    ],
  ],
  [
    'time was inserted inside one',
    [
      [0, 0],
      [4, 4, 2],
      [4, 10, 2, 2],
      [8, 12],
      [12, 16],
      [16, 20],
    ],
  ],
  [
    'time was inserted between two',
    [
      [0, 0],
      [4, 8],
      [8, 12],
      [12, 16],
      [16, 20],
    ],
  ],
  [
    'one was trimmed and another deleted',
    [
      [0, 0],
      [4, 6, 2, 2],
      [12, 12],
      [16, 16],
    ],
  ],
  [
    'one was copied behind them',
    [
      [0, 0],
      [4, 4],
      [8, 8],
      [12, 12],
      [16, 16],
      [null, 20],
    ],
  ],
  [
    'one was dragged far away',
    [
      [0, 0],
      [8, 8],
      [12, 12],
      [16, 16],
      [null, 40],
    ],
  ],
]

for (const [what, now] of CASES)
  test(`equal loops are known after ${what}`, () => {
    // [8, 8, 2, 2] becomes 8 to 10 with its zero at 6: against the loop from 8 that is a move by
    // -2, with the first two beats cut off.
    const found = now.map(([was, start, length = 4, without = 0]) => ({
      was,
      start,
      end: start + length,
      zero: start - without,
      look: '',
    }))
    // Nothing tells of moves or edits here, so places, lengths and zeros must decide.
    const pairs = pairRow(
      ROW,
      found,
      () => [],
      () => false,
    )
    // A copy must be in no pair, so it is left out, while a loop cut in two is expected twice.
    deepEqual(
      pairs.map(([clip, { start }]) => [clip.start, start]),
      found.flatMap(({ was, start }) => (was === null ? [] : [[was, start]])),
    )
  })
