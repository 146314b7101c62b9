// A scan of a large storage folder runs every hour, also while music plays.
import { createHash } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { noopLogger } from '@vantoro/core'
import { thisComputer } from '../app/engine/live/index.ts'
import { StorageService } from '../app/engine/storage/index.ts'
import {
  amount,
  durations,
  inMemoryFolder,
  median,
  report,
  withLongestPause,
} from './tools/index.ts'

const FILES = 50_000
const RUNS = 3

/**
 * The least that a scan has to do: list each folder and lstat each file. The files of one folder
 * are looked at together, its subfolders one after another, so with 50,000 files in up to 256
 * folders about 195 calls are under way at a time.
 */
async function bareWalk(dir: string): Promise<void> {
  const entries = await readdir(dir, { withFileTypes: true })
  await Promise.all(entries.filter((one) => one.isFile()).map(({ name }) => lstat(join(dir, name))))
  for (const { name } of entries.filter((one) => one.isDirectory())) await bareWalk(join(dir, name))
}

/** The best of several runs, and the longest pause of the event loop in any. */
async function measure(work: () => Promise<unknown>): Promise<{ ms: number; pauseMs: number }> {
  const best = { ms: Infinity, pauseMs: 0 }
  for (let run = 0; run < RUNS; run++) {
    const { ms, pauseMs } = await withLongestPause(work)
    // The time keeps its minimum and the pause its maximum, so they may stem from different runs:
    // 40 ms with a pause of 10, then 30 ms with 5, gives 30 and 10.
    best.ms = Math.min(best.ms, ms)
    best.pauseMs = Math.max(best.pauseMs, pauseMs)
  }
  return best
}

await inMemoryFolder(async (dataDir) => {
  const cacheDir = join(dataDir, 'cache')
  const nothing = (): undefined => undefined
  // The callbacks are stubs that answer at once, so that what is measured is the service's own
  // work on the folder.
  const service = new StorageService(
    {
      log: noopLogger,
      notice: () => '',
      dismiss: nothing,
      changed: nothing,
      settings: () => ({ cap: 'auto', keepDays: 30, auto: true }),
      stored: () => ({}),
      save: async () => {},
      running: () => null,
      live: () => null,
      sessionName: nothing,
      listedSessions: async () => new Set<string>(),
      placeChanged: nothing,
      placeFree: nothing,
    },
    { computer: thisComputer({ dataDir, env: { KESTRIN_HOME: dataDir } }), cacheDir },
  )
  // Entered as soon as the service exists, so that it is stopped even if filling the folder fails,
  // and before inMemoryFolder deletes the folder under it.
  try {
    for (let n = 0; n < FILES; n++) {
      // Hashing the counter gives names that differ and spread evenly; the first two hex digits
      // name the subfolder, so a hash that begins with 5f lands in cache/5f.
      const hash = createHash('sha256').update(String(n)).digest('hex')
      mkdirSync(join(cacheDir, hash.slice(0, 2)), { recursive: true })
      // Empty files will do for the bare walk, which reads names and metadata but no content.
      writeFileSync(join(cacheDir, hash.slice(0, 2), `${hash}.wav`), '')
    }
    await service.start()
    const bare = await measure(() => bareWalk(cacheDir))
    const { ms, pauseMs } = await measure(() => service.usage())
    report('the usage of 50,000 files', ms, 'ms', {
      atMost: 2 * bare.ms,
      beside: `a bare walk: ${amount(bare.ms)}`,
    })
    report('longest pause', pauseMs, 'ms', { atMost: 50 })
    // durations gives milliseconds, hence the factor: a median of 0.002 ms is reported as 2 µs.
    report('the view', 1000 * median(durations(10_000, () => service.view())), 'µs')
  } finally {
    await service.stop()
  }
})
