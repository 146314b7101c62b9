/*
 * Checks the cleaning of names and the reading of Live versions and descriptions, mostly at the
 * edges of what is accepted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cleanText, liveMajorOf, parseLiveMajor } from './index.ts'
import { parseLiveInfo } from './peer-records.ts'

test('names lose control and bidirectional characters', () => {
  assert.equal(cleanText('  \u202e '), '')
  assert.equal(cleanText('\u0007An\u0085n\u2069 '), 'Ann')
})

test("Live's major version is read from any text that Live gives", () => {
  // The number must be followed by a dot, a space or the end, so `1234` and `12b` give null
  // instead of a shortened match. A major of 0 counts as none.
  const cases: [version: unknown, major: number | null][] = [
    ['12.1.5', 12],
    ['Ableton Live 11.3', 11],
    ['ableton live 12.0', 12],
    ['  12 beta', 12],
    ['1234', null],
    ['12b', null],
    ['0.9', null],
    [12, null],
  ]
  for (const [version, major] of cases) assert.equal(liveMajorOf(version), major)
  // 1 and 999 are the bounds, and text isn't converted.
  assert.deepEqual([1, 999, 0, 1000, 1.5, '12'].map(parseLiveMajor), [
    1,
    999,
    null,
    null,
    null,
    null,
  ])
})

test('a Live is described within bounds', () => {
  const version = '12.1.5.3'
  // The unknown `x` is dropped, not refused.
  assert.deepEqual(parseLiveInfo({ version, helper: 'a-b', x: 1 }), { version, helper: 'a-b' })
  assert.equal(parseLiveInfo({ version, edition: 'Suite' }), 'live.edition invalid')
  assert.equal(parseLiveInfo({ version, helper: '-a' }), 'live.helper invalid')
  assert.equal(parseLiveInfo({ version, format: 100_000_000 }), 'live.format invalid')
  assert.equal(parseLiveInfo({ version, format: 1.5 }), 'live.format invalid')
})
