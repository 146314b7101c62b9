import assert from 'node:assert/strict'
import { test } from 'node:test'
import { arrangementSound, sessionSound } from './cutters.ts'
import type { ClipSlice } from './cutters.ts'
import { sessionPassClips } from './render-passes.ts'
import { parseSessionLog, parseTapIndex } from './tap-index.ts'
import type { ChunkReader } from './tap-index.ts'
import { runsOf } from './tap-runs.ts'

const tabs = (text: string): string => text.replaceAll('; ', '\n').replaceAll(' ', '\t')
const index = (text: string) => parseTapIndex(tabs(`kttap 1; rate 48000; ${text}`))
const runs = (...texts: string[]) => runsOf(texts.map((text) => index(text)!))
const slice = (
  where: ClipSlice['where'],
  length: number,
  more: Partial<ClipSlice> = {},
): ClipSlice => ({ id: `c${length}`, where, length, loop: false, next: null, grid: 1, ...more })

/** Each frame holds its own number, up to where the chunk falls silent. */
const counting =
  (silentFrom = Infinity): ChunkReader =>
  (_chunk, first, count) =>
    Float32Array.from({ length: count * 2 }, (_, i) =>
      first + (i >> 1) < silentFrom ? first + (i >> 1) : 0,
    )

test('an index needs its end, a first position at frame 0 and marks in order', () => {
  for (const text of [
    'pos 0 0 120 0',
    'pos 5 0 120 0; end 9',
    'pos 0 0 120 0; pos 10 1 120 0; end 9',
    'latency -1; end 0',
  ]) {
    assert.equal(index(text), null, text)
  }
  assert.equal(index('end 0')?.frames, 0)
})

test('chunks join into runs until the song stands, jumps or loses sound', () => {
  const first = 'pos 0 0 120 0; end 24000'
  const cases: [string[], string][] = [
    [[first, 'pos 0 1 120 500; end 24000'], '0-2'],
    [[first, 'latency 5; pos 0 1 120 500; end 24000'], '0-1 1-2'],
    [[first, 'pos 0 8 120 500; end 24000'], '0-1 8-9'],
    [['pos 0 0 120 0; gap 24000 64; end 48000'], '0-1 1-2'],
    [['pos 0 0 120 0; rest 24000 1 120 500 24000; end 48000'], '0-3'],
    [['pos 0 0 120 0; rest 24000 1 120 500 99; pos 24000 1 120 600; end 48000'], '0-1 held 1-2'],
    [['pos 0 0 120 0; pos 8192 0 120 170; end 32192'], 'held 0-1'],
    [['pos 0 15 120 0; pos 24300 16.009375 90 506; end 56000'], '15-17'],
  ]
  for (const [texts, expected] of cases) {
    const found = runs(...texts).map(
      ({ held, from, to }) => `${held ? 'held ' : ''}${from}-${+to.toFixed(6)}`,
    )
    assert.equal(found.join(' '), expected)
  }
})

test('an Arrangement clip is cut behind the latency, with its tail', () => {
  const [run] = runs('latency 100; pos 0 0 120 0; end 480000')
  const cut = (clip: ClipSlice, silentFrom?: number): unknown => {
    let reason = ''
    const sound = arrangementSound(run!, clip, counting(silentFrom), (why) => (reason = why))
    return sound ? [sound.frames[0], sound.frames.length / 2, sound.tailCut] : reason
  }
  assert.deepEqual(cut(slice({ arr: 1 }, 2), 100_100), [24_100, 76_000, false])
  assert.deepEqual(cut(slice({ arr: 1 }, 2)), [24_100, 48_000 + 6 * 48_000, false])
  assert.deepEqual(cut(slice({ arr: 1 }, 2, { next: 5 }), 30_000), [24_100, 96_000, false])
  assert.deepEqual(cut(slice({ arr: 16 }, 2)), [384_100, 95_900, true])
  assert.equal(
    cut(slice({ arr: 1 }, 4, { next: 4 })),
    'the next clip starts at beat 4, before its end at beat 5',
  )
  assert.match(String(cut(slice({ arr: -1 }, 4))), /on only, not from its start at beat -1$/)
})

test('a looping Session clip is its second round, counted from the launch grid', () => {
  const [run] = runs('pos 0 0 120 0; end 480000')
  const cut = (stopMs: number) => {
    const log = parseSessionLog(tabs(`50 playing 2 0.1 fired -1; ${stopMs} playing -1 - fired -1`))
    return sessionSound(run!, slice({ slot: 2 }, 4, { loop: true }), log, counting())
  }
  assert.deepEqual(
    [cut(3980)?.frames[0], cut(3980)?.frames.length, cut(3950)],
    [96_000, 192_000, null],
  )
})

test("a render's passes are given to clips by their slots, or by the only lengths that fit", () => {
  const fit = (passes: number[], lengths: number[]) => {
    const found = sessionPassClips(
      passes,
      lengths.map((length, slot) => slice({ slot }, length)),
      12,
    )
    return found && [found.order.map(({ length }) => length), found.byLength]
  }
  assert.deepEqual(fit([4, 4], [4, 4]), [[4, 4], false])
  assert.deepEqual(fit([4, 8], [8, 4]), [[4, 8], true])
  assert.equal(fit([8, 4, 4], [4, 4, 8]), null)
  assert.equal(fit([...Array<number>(11).fill(4), 1], Array<number>(12).fill(4)), null)
})
