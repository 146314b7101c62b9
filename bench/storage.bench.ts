// A scan of a large storage folder runs every hour, also while music plays.
import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { noopLogger } from '@vantoro/core'
import { thisComputer } from '../app/engine/live/index.ts'
import { StorageService } from '../app/engine/storage/index.ts'
import { memoryFolder } from './memory-folder.ts'

const FILES = 50_000
const RUNS = 5

async function bareWalk(dir: string): Promise<void> {
  const entries = await readdir(dir, { withFileTypes: true })
  await Promise.all(entries.filter((one) => one.isFile()).map(({ name }) => lstat(join(dir, name))))
  for (const { name } of entries.filter((one) => one.isDirectory())) await bareWalk(join(dir, name))
}

/** The best of several runs, and the longest pause of the event loop in any. */
async function measure(work: () => Promise<unknown>): Promise<string> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  let best = Infinity
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now()
    await work()
    best = Math.min(best, performance.now() - start)
  }
  delay.disable()
  return `${best.toFixed(0)} ms, longest pause ${(delay.max / 1e6).toFixed(0)} ms`
}

export default async function storage(): Promise<void> {
  const dataDir = memoryFolder()
  const cacheDir = join(dataDir, 'cache')
  const nothing = (): undefined => undefined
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
      placeChanged: nothing,
      placeFree: nothing,
    },
    { computer: thisComputer({ dataDir, env: { KESTRIN_HOME: dataDir } }), cacheDir },
  )
  try {
    for (let n = 0; n < FILES; n++) {
      const hash = createHash('sha256').update(String(n)).digest('hex')
      mkdirSync(join(cacheDir, hash.slice(0, 2)), { recursive: true })
      writeFileSync(join(cacheDir, hash.slice(0, 2), `${hash}.wav`), '')
    }
    await service.start()
    const bare = await measure(() => bareWalk(cacheDir))
    console.log(
      `  usage of ${FILES} files: ${await measure(() => service.usage())}  (bare walk: ${bare})`,
    )
    const start = performance.now()
    for (let n = 0; n < 10_000; n++) service.view()
    console.log(`  the view: ${((performance.now() - start) / 10).toFixed(1)} µs`)
  } finally {
    await service.stop()
    rmSync(dataDir, { recursive: true })
  }
}
