// Runs all tests, or those below the folders that are named, a process for each file. They start by name, the last one
// first: those in `test/` take the longest, and at the end no core should wait for another that still has one of them.
import { globSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { relative } from 'node:path'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'

/** More than there are cores: each waits now and then, for the disk or for a program that it has started. */
const AT_ONCE = Math.ceil(1.25 * availableParallelism())
const LIMIT_MS = 10 * 60_000

const asked = process.argv.slice(2).map((path) => relative('', path))
const files = globSync('{app,packages,stand-ins,test}/**/*.test.ts', {
  exclude: ['**/node_modules'],
}).filter((file) => asked.length === 0 || asked.some((one) => file.startsWith(one)))
if (files.length === 0) {
  console.error(`No tests below ${asked.join(' ')}`)
  process.exit(2)
}

run({ files: files.sort().reverse(), concurrency: AT_ONCE, timeout: LIMIT_MS })
  .on('test:summary', ({ success }) => {
    if (!success) process.exitCode = 1
  })
  .compose(spec)
  .pipe(process.stdout)
