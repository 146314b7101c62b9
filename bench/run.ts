// Runs every bench/*.bench.ts, or those that are named. Each gets a process of its own, so that none
// inherits another's heap or loaded code. A missed goal is listed at the end; only a crash fails the run.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { MISSED } from './tools/index.ts'

const SUFFIX = '.bench.ts'
/** Eight people with a large Set in one process take more than Node allows by itself. */
const HEAP = '--max-old-space-size=16000'

const all = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith(SUFFIX))
  .map((file) => file.slice(0, -SUFFIX.length))
const wanted = process.argv.slice(2)
if (wanted.some((name) => !all.includes(name))) {
  console.error(`usage: npm run bench -- [name…]\nnames: ${all.join(' ')}`)
  process.exit(2)
}

const seconds = (since: number): string => `${Math.round((performance.now() - since) / 1000)} s`
const problems: string[] = []
for (const name of wanted.length > 0 ? wanted : all) {
  console.log(`\n${name}`)
  const start = performance.now()
  const program = join(import.meta.dirname, name + SUFFIX)
  const bench = spawn(process.execPath, ['--expose-gc', HEAP, program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  createInterface({ input: bench.stdout }).on('line', (line) => {
    console.log(line)
    if (line.includes(MISSED)) problems.push(`${name}: ${line.trim()}`)
  })
  const [code] = await once(bench, 'close')
  if (code !== 0) {
    problems.push(`${name}: crashed`)
    process.exitCode = 1
  }
  console.log(`  (${seconds(start)})`)
}
console.log(`\nAfter ${seconds(0)}: ${problems.length > 0 ? 'not met' : 'no goal is missed'}`)
for (const problem of problems) console.log(`  ${problem}`)
