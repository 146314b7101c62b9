// Runs all tests, a process for each file. They start by name, the last one first: those in `test/` take the
// longest, and at the end no core should wait for another that still has one of them.
import { globSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'

/** More than there are cores: each waits now and then, for the disk or for a program that it has started. */
const AT_ONCE = Math.ceil(1.25 * availableParallelism())
const LIMIT_MS = 10 * 60_000

const files = globSync('{app,packages,stand-ins,test}/**/*.test.ts', {
  exclude: ['**/node_modules'],
})

run({ files: files.sort().reverse(), concurrency: AT_ONCE, timeout: LIMIT_MS })
  .on('test:summary', ({ success }) => {
    if (!success) process.exitCode = 1
  })
  .compose(spec)
  .pipe(process.stdout)
