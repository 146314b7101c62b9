import { deepEqual, equal } from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { CheckCache } from './check-cache.ts'
import type { CheckResult } from './check-cache.ts'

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

test('in a song with many plug-ins no sound is checked again because the app was started again', async (t) => {
  const file = join(temporaryFolder(t), 'checks.json')
  const song = new Map<string, CheckResult>()
  const newCache = () => {
    const clock = new ManualClock()
    return new CheckCache(file, thisComputer({ clock }), () => new Set(song.values()))
  }
  const cache = newCache()
  cache.load()
  const plugin = { name: 'Glass', format: 'vst3' }
  const content = { plugin, libs: [], absentPaths: [], windows: [], dllsMissing: [], refused: [] }
  const check = (key: string, at: number): CheckResult => {
    const result = { sound: key, stamp: '', at, content } as unknown as CheckResult
    cache.put(key, '', result)
    return result
  }
  for (let i = 0; i < 200; i++) song.set(`${i}`, check(`${i}`, i))
  for (let i = 0; i < 500; i++) check(`tried out ${i}`, 1000 + i)
  await cache.flush()
  const later = newCache()
  later.load()
  deepEqual(
    [...song.keys()].filter((key) => !later.get(key)),
    [],
  )
  equal(later.get('tried out 400'), undefined)
})
