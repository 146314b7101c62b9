// Live's plug-in scanner. Here a module holds one plug-in, named as its file is; an empty file is none.
import { readdirSync, statSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import { parseArgs } from 'node:util'
import { writeModules } from './database.ts'
import type { Format } from './database.ts'

const EXTENSIONS: Record<Format, string[]> = { vst3: ['.vst3'], vst2: ['.dll', '.vst'] }
const TEXT = { type: 'string' } as const

function modulesAt(path: string, format: Format): string[] {
  if (EXTENSIONS[format].includes(extname(path).toLowerCase())) return [path]
  if (!statSync(path).isDirectory()) return []
  return readdirSync(path).flatMap((name) => modulesAt(join(path, name), format))
}

/** Takes the scanner's command line: `--db <file> --vst3 <group>=<folder> --lang EN`. */
export function runScanner(args: readonly string[]): { code: number; stdout: string } {
  const options = { db: TEXT, vst2: TEXT, vst3: TEXT, lang: TEXT }
  const { values } = parseArgs({ args: [...args], options })
  const format = values.vst3 === undefined ? 'vst2' : 'vst3'
  const [, group, folder] = /^(\w+)=(.+)$/.exec(values[format] ?? '') ?? []
  if (!values.db || !group || !folder) return { code: 2, stdout: 'nothing to scan' }
  const modules = modulesAt(folder, format).map((path) => {
    const names = statSync(path).size > 0 ? [basename(path, extname(path))] : []
    return { path, format, group, names } as const
  })
  writeModules(values.db, modules)
  return { code: 0, stdout: `scanned ${modules.length} modules` }
}
