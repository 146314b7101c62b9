// Stopwatches, all in milliseconds, and folders to work in.
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const MEMORY = '/dev/shm'

export function timed(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

export async function timedAsync(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export const durations = (runs: number, work: (run: number) => unknown): number[] =>
  Array.from({ length: runs }, (_, run) => timed(() => work(run)))

/** Whatever else the computer does only adds to a time. */
export const fastest = (runs: number, work: () => unknown): number =>
  Math.min(...durations(runs, work))

export const percentile = (values: readonly number[], percent: number): number =>
  values.toSorted((a, b) => a - b)[Math.ceil((values.length * percent) / 100) - 1]!

export const median = (values: readonly number[]): number => percentile(values, 50)

/** How long the work takes, and the longest that the event loop stands still meanwhile. */
export async function withLongestPause(
  work: () => Promise<unknown>,
): Promise<{ ms: number; pauseMs: number }> {
  let [last, pauseMs] = [performance.now(), 0]
  const look = (): void => {
    pauseMs = Math.max(pauseMs, performance.now() - last)
    last = performance.now()
  }
  const timer = setInterval(look, 1)
  const ms = await timedAsync(work).finally(() => clearInterval(timer))
  look()
  return { ms, pauseMs }
}

/** Returns the bytes of heap that are still in use. */
export function collectGarbage(): number {
  if (!globalThis.gc) throw new Error('this needs node --expose-gc')
  globalThis.gc()
  return process.memoryUsage().heapUsed
}

export async function inFolder<T>(
  use: (folder: string) => Promise<T>,
  parent = tmpdir(),
): Promise<T> {
  const folder = mkdtempSync(join(parent, 'vantoro-bench-'))
  try {
    return await use(folder)
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** In memory where there is such a folder: the pace of a disk says nothing about this code. */
export const inMemoryFolder = <T>(use: (folder: string) => Promise<T>): Promise<T> =>
  inFolder(use, existsSync(MEMORY) ? MEMORY : tmpdir())
