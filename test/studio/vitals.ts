// What a process holds over an evening. The variables of `vitalsEnv` load this file into the relay, the
// main processes and the engines, where it notes their figures at intervals.
import { appendFileSync, existsSync, readFileSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isMainThread } from 'node:worker_threads'

const EVERY_MS = 10_000
const WATCHED = /(?:engine|relay)\.mjs$|desktop[\\/]main\.ts$/
/** A quarter of it passes before anything is judged: the Set arrives, and code is compiled. */
const SHORTEST_LIFE_MS = 240_000

/** By how much each may have grown. The Set grows a little too. */
const MAY_GROW = { memoryMb: 15, handles: 12, files: 8, threads: 3, children: 2 }

type Sample = Record<keyof typeof MAY_GROW | 'at', number>

export const vitalsEnv = (folder: string, who: string): Record<string, string> => ({
  NODE_OPTIONS: `--expose-gc --import=${import.meta.url}`,
  VITALS: join(folder, who),
})

function sample(): Sample {
  globalThis.gc!()
  const { heapUsed, external } = process.memoryUsage()
  const listed = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder) : [])
  const children = `/proc/self/task/${process.pid}/children`
  const handles = process.getActiveResourcesInfo()
  return {
    at: Math.round(performance.now()),
    memoryMb: Math.round((heapUsed + external) / 2 ** 20),
    handles: handles.length,
    files: listed('/proc/self/fd').length,
    threads: listed('/proc/self/task').length,
    children: existsSync(children)
      ? (readFileSync(children, 'utf8').match(/\d+/g)?.length ?? 0)
      : handles.filter((kind) => kind === 'ProcessWrap').length,
  }
}

/**
 * Compares what each process usually held in its life's second quarter with the least in its last: pools
 * fill and empty all the time, but a leak never comes down again.
 */
export function judgeVitals(folder: string): { lines: string[]; grown: string[] } {
  const lines: string[] = []
  const grown: string[] = []
  for (const name of readdirSync(folder)) {
    const text = readFileSync(join(folder, name), 'utf8').trim()
    const samples = text.split('\n').map((line) => JSON.parse(line) as Sample)
    const life = samples.at(-1)!.at
    if (life < SHORTEST_LIFE_MS) continue
    const figures = Object.entries(MAY_GROW).map(([figure, allowed]) => {
      const sorted = (from: number, to: number): number[] =>
        samples
          .filter(({ at }) => at >= from * life && at <= to * life)
          .map((one) => one[figure as keyof Sample])
          .sort((a, b) => a - b)
      const [before, [late = 0]] = [sorted(0.25, 0.5), sorted(0.75, 1)]
      const early = before[before.length >> 1]!
      if (late - early > allowed) grown.push(`${name}: ${figure} grew from ${early} to ${late}`)
      return `${figure} ${early} → ${late}`
    })
    lines.push(`${name}, ${Math.round(life / 60_000)} min: ${figures.join(', ')}`)
  }
  return { lines, grown }
}

const [, program = ''] = process.argv
if (process.env.VITALS && isMainThread && WATCHED.test(program)) {
  const file = `${process.env.VITALS} ${basename(program).split('.')[0]} ${process.pid}`
  setInterval(() => appendFileSync(file, `${JSON.stringify(sample())}\n`), EVERY_MS).unref()
}
