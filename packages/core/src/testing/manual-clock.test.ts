/*
 * Checks that simulated time stands still during real work such as file reads, compression and
 * hashing, and moves on when that work itself waits for the clock. Further tests cover rounding
 * after a long run, two clocks side by side, and waits that fail at their limit.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { test } from 'node:test'
import { promisify } from 'node:util'
import { createGzip, gzip, zstdCompress } from 'node:zlib'
import { pause } from '../base/index.ts'
import { ManualClock } from './manual-clock.ts'

/**
 * Random bytes don't compress, so the output of gzip is larger than its input.
 */
const noise = randomBytes(2 * 1024 * 1024)

const REAL_WORK: Record<string, () => Promise<unknown>> = {
  'reading a file': () => readFile(import.meta.filename),
  'a file stream': () => buffer(createReadStream(import.meta.filename)),
  gzip: () => promisify(gzip)(noise),
  zstd: () => promisify(zstdCompress)(noise),
  hashing: () => crypto.subtle.digest('SHA-512', noise),
}

for (const [name, work] of Object.entries(REAL_WORK)) {
  test(`${name} takes no simulated time`, async () => {
    const clock = new ManualClock()
    // Keeps a timer due at every millisecond: a clock that didn't wait for the work would run past
    // 5.
    clock.every(1, () => {})
    await clock.finish(pause(clock, 5).then(work).then(work))
    assert.equal(clock.monotonic(), 5)
  })
}

test('compression whose reader waits for the clock does not hold the clock', async () => {
  const clock = new ManualClock()
  const stream = createGzip().end(noise)
  const packed = await clock.finish(pause(clock, 1000).then(() => buffer(stream)))
  assert.ok(packed.length > noise.length)
  assert.equal(clock.monotonic(), 1000)
})

test('the rest of a wait that rounding left over passes as well', () => {
  const clock = new ManualClock()
  clock.run('100 h')
  const before = clock.monotonic()
  const seen: number[] = []
  // At 360,000,000 ms neighbouring numbers lie about 0.00000006 apart, so adding 1e-9 alone would
  // change nothing.
  clock.after(1e-9, () => seen.push(clock.monotonic()))
  clock.run('1 s')
  assert.ok(seen[0]! > before)
})

test('two clocks run side by side, and a wait that can never end fails', async () => {
  const [one, other] = [new ManualClock(), new ManualClock()]
  await Promise.all([
    assert.rejects(one.finish(pause(one, 2000), '1 s'), /hasn't settled after 1 s/),
    assert.rejects(
      other.until(() => false),
      /not so after 10 min/,
    ),
  ])
})
