import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { FileUses } from './index.ts'
import { MAX_FILE_USES } from './file-uses.ts'

function place(t: TestContext) {
  const home = temporaryFolder(t)
  const [index, cache, clock] = [
    join(home, 'storage-uses.json'),
    join(home, 'cache'),
    new ManualClock(1000),
  ]
  return {
    index,
    cache,
    clock,
    open: () => new FileUses(index, () => cache, { clock }),
    stored: () => JSON.parse(readFileSync(index, 'utf8')),
  }
}

test('uses and links are remembered across restarts, whatever the letter case', async (t) => {
  const { cache, clock, open, stored } = place(t)
  const uses = open()
  uses.forget(join(cache, 'ab', 'none.wav'))
  for (const path of [cache, join(cache, '..', 'Music', 'mine.wav')]) uses.touch(path)
  assert.equal(uses.usedAt(join(cache, '..', 'Music', 'mine.wav')), null)
  uses.touch(join(cache, 'ab', 'Kick.WAV'))
  const stamp = { size: 5, mtimeMs: 1.5, ino: 7 }
  uses.setStored('a'.repeat(64), stamp)
  assert.equal(clock.pending, 1)
  clock.run('30 s')
  await uses.flush()
  assert.deepEqual(stored(), {
    v: 1,
    used: { 'ab/kick.wav': 1000 },
    linked: { ['a'.repeat(64)]: stamp },
  })

  const later = open()
  assert.equal(later.usedAt(join(cache, 'AB', 'kick.wav')), 1000)
  assert.deepEqual(later.storedStamp('a'.repeat(64)), stamp)
  later.forget(join(cache, 'ab', 'kick.wav'))
  await later.flush()
  assert.deepEqual(stored().used, {})
})

test('only valid entries are read, and only the newest uses are kept', async (t) => {
  const { cache, clock, index, open, stored } = place(t)
  const stamp = { size: 1, mtimeMs: 1 }
  const used = { 'a/odd': 'yesterday', 'a/oldest': -1 }
  const linked = { ['A'.repeat(64)]: stamp, ['b'.repeat(64)]: { size: 1 }, ['c'.repeat(64)]: stamp }
  writeFileSync(index, JSON.stringify({ v: 9, used, linked }))
  const uses = open()
  for (let i = 0; i < MAX_FILE_USES; i++) uses.touch(join(cache, `${i}`))
  await uses.flush()
  assert.equal(uses.usedAt(join(cache, 'a', 'oldest')), null)
  assert.equal(Object.keys(stored().used).length, MAX_FILE_USES)
  assert.deepEqual(Object.keys(stored().linked), ['c'.repeat(64)])

  // A write that fails is made up for by the next.
  writeFileSync(index, 'damaged')
  const after = open()
  assert.equal(after.usedAt(join(cache, '1')), null)
  rmSync(index)
  mkdirSync(join(index, 'in the way'), { recursive: true })
  after.touch(join(cache, '1'))
  await clock.finish(after.flush())
  rmSync(index, { recursive: true })
  await clock.finish(after.flush())
  assert.deepEqual(stored().used, { 1: 1000 })
  assert.equal(clock.pending, 0)
})
