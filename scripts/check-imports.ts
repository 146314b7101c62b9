// The part of the lint that keeps the layout: the engine's folders import only from those before them,
// a folder with an `index.ts` is entered only through it, and the product imports no stand-in.
import { existsSync, globSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'

/** Lowest first. Folders on one level don't import each other. */
const ENGINE_LEVELS = [
  ['live'],
  ['setup', 'access'],
  ['storage'],
  ['sets'],
  ['context'],
  ['capture'],
  ['render'],
  ['reconcile'],
  ['return'],
  ['watchdog'],
  ['peersound'],
  ['content'],
  ['session'],
  ['fl'],
  ['service'],
]

/** Relative imports and re-exports that exist at run time; `import type` may point anywhere. */
const IMPORT = /^(?:(?:import|export) (?!type\b)(?:[^'"=()]*? from )?|.*\bimport\()'(\.[^']*)'/gm

const isTestCode = (file: string): boolean => /\.(?:test|testing)\.ts$/.test(file)
const engineFolder = (file: string): string | undefined => /^app\/engine\/([^/]+)\//.exec(file)?.[1]
const levelOf = (folder: string): number =>
  ENGINE_LEVELS.findIndex((level) => level.includes(folder))

/** The `index.ts` of the outermost folder that holds `target` but not `file`. */
function entryOf(file: string, target: string): string | undefined {
  let folder = ''
  for (const step of target.split('/').slice(0, -1)) {
    folder += `${step}/`
    if (!file.startsWith(folder) && existsSync(`${folder}index.ts`)) return `${folder}index.ts`
    // Inside a stand-in an `index.ts` is a table of commands or habits, not an entry.
    if (/^stand-ins\/[^/]+\/$/.test(folder)) break
  }
  return undefined
}

function violation(file: string, target: string): string | undefined {
  const entry = entryOf(file, target)
  if (entry && entry !== target && !isTestCode(target) && !target.includes('/testing/'))
    return `import it through ${entry}`
  if (isTestCode(file) || !/^(?:app|packages)\//.test(file)) return undefined
  if (target.startsWith('stand-ins/')) return 'the product imports no stand-in'
  const [from, to] = [engineFolder(file), engineFolder(target)]
  if (from && to && from !== to && levelOf(to) >= levelOf(from)) {
    return `${from}/ may import only from the folders before it, and ${to}/ is not one of them`
  }
  return undefined
}

for (const path of globSync('{app,packages/*/src,stand-ins,test,bench}/**/*.ts')) {
  const file = path.replaceAll('\\', '/')
  for (const [, specifier] of readFileSync(file, 'utf8').matchAll(IMPORT)) {
    const why = violation(file, posix.join(posix.dirname(file), specifier!))
    if (!why) continue
    console.error(`${file}: '${specifier}': ${why}`)
    process.exitCode = 1
  }
}
