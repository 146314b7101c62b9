import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { PlayerScores } from './player-scores.ts'
import { linesPlayedHere, scoreText } from './score-text.ts'
import type { ScoreClip } from './score-text.ts'

const clip = (own: Partial<ScoreClip>): ScoreClip => ({
  where: { arr: 0 },
  length: 4,
  tempo: 120,
  file: '',
  loop: false,
  notes: [],
  ...own,
})

function scoresIn(t: TestContext, draws: number[] = []) {
  const folder = temporaryFolder(t)
  const clock = new ManualClock()
  const randomBytes = (): Buffer => Buffer.from([draws.shift()! - 1, 0, 0, 0])
  const scores = new PlayerScores(() => folder, { clock, pid: 7, randomBytes })
  return { scores, clock, dir: join(folder, 'scores') }
}

test('a score lists each clip with its notes and its tempo map', () => {
  const text = scoreText([
    clip({ where: { slot: 2.9 }, length: 1e20, tempo: NaN, loop: true }),
    clip({
      where: { arr: 100 },
      file: '/a\tb\n.wav',
      byPosition: true,
      notes: [
        { pitch: 60.7, start: 0.1234567 },
        { pitch: 0, start: -1e-9 },
      ],
      map: [[1.5, 0.5]],
    }),
  ])
  assert.deepEqual(text.split('\n'), [
    'ktplayer\t1',
    'clip\tsession\t2\t1000000000000000\t0\tstale\tloop\t-',
    'clip\tarr\t100\t4\t120\tcurrent\tonce\t/a b .wav\tpos',
    'note\t60\t0.123457',
    'note\t0\t-0',
    'tmap\t1.5\t0.500000000',
    '',
  ])
})

test('clips that the track does not play here are left out where the Player would play them all the same', () => {
  const clips = [
    clip({ file: 'notes' }),
    clip({ file: 'position', byPosition: true }),
    clip({ file: 'session', byPosition: true, where: { slot: 0 } }),
  ]
  for (const [effect, arrOff, live, kept] of [
    [true, false, false, 'notes position session'],
    [true, false, true, ''],
    [false, false, true, 'notes'],
    [true, true, false, 'session'],
    [false, true, false, 'notes session'],
  ] as const) {
    const lines = linesPlayedHere(clips, effect, { arrOff, live })
    assert.equal(lines.map(({ file }) => file).join(' '), kept)
  }
})

test('every new text has a later time, the same text none, and only links are written', async (t) => {
  const { scores, dir } = scoresIn(t)
  const times: number[] = []
  for (const text of ['a', 'a', 'b']) {
    assert.ok(await scores.write(5, text))
    times.push(Math.round(statSync(join(dir, '5.txt')).mtimeMs))
  }
  assert.deepEqual(times, [times[0], times[0], times[0]! + 2])
  for (const link of [0, 1_048_576, 2.5]) assert.equal(await scores.write(link, 'a'), false)
  assert.deepEqual(readdirSync(dir), ['5.txt'])
})

test('the first write clears old files, and a new link avoids all that are taken', async (t) => {
  const { scores, clock, dir } = scoresIn(t, [2, 5, 9, 1])
  const day = 86_400_000
  mkdirSync(dir)
  const ages = { '1.txt': 31 * day, '2.txt': 29 * day, '2.txt.9.part': 61_000, mine: 99 * day }
  for (const [name, age] of Object.entries(ages)) {
    const then = new Date(clock.now() - age)
    writeFileSync(join(dir, name), '')
    utimesSync(join(dir, name), then, then)
  }
  await scores.write(5, 'a')
  assert.deepEqual(readdirSync(dir), ['2.txt', '5.txt', 'mine'])
  assert.equal(scores.newLink(new Set([9])), 1)
})
