import { deepEqual } from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { CheckCache } from './check-cache.ts'

test("somebody's own states stay theirs for thousands of others, and as long as a song has them", async (t) => {
  const file = join(temporaryFolder(t), 'checks.json')
  const newCache = () => {
    const cache = new CheckCache(file, thisComputer({ clock: new ManualClock() }), () => new Set())
    cache.load()
    return cache
  }
  const cache = newCache()
  for (let i = 0; i < 10_000; i++) for (const key of [`${i}`, 'in use']) cache.keepOwn(key)
  await cache.flush()
  const later = newCache()
  deepEqual(
    ['in use', '9999', '2000', '0'].map((key) => later.isOwn(key)),
    [true, true, true, false],
  )
})
