// A plug-in's module is a small JSON file that says what the plug-ins in it are like.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { crc32 } from 'node:zlib'
import { isPlainObject, parseJson } from '@vantoro/core'
import type { Fault } from '../faults.ts'

export interface PluginSpec {
  name: string
  /** Four characters make it a VST2 plug-in. */
  vst2Id?: string
  version?: string
  vendor?: string
  /** What an instance takes; 50 by default. */
  memoryMb?: number
  loadMs?: number
  /** Its own files, which it reads whatever its state. */
  reads?: string[]
  /** The titles of the windows that it opens whatever its state. */
  windows?: string[]
  /** So many rows of its editor show noise, which is new in every picture and doesn't compress. */
  noisyRows?: number
  /** Libraries of code that it needs and this system lacks: it doesn't load. */
  dllsMissing?: string[]
  faults?: Fault[]
}

/** The id that the virtual Live gives a plug-in of this name. */
export const pluginId = (name: string): string => crc32(name).toString(16).padStart(8, '0')

/** The class id in the virtual Live's Set files. */
export const classIdOf = (name: string): string =>
  [0, 1, 2, 3].map((word) => pluginId(name + '+'.repeat(word))).join('')

/** Writes a module named after its first plug-in, and gives its path. */
export function installPlugin(folder: string, plugin: PluginSpec, ...others: PluginSpec[]): string {
  const module = join(
    folder,
    `${plugin.name.replace(/[\\/]/g, '_')}.${plugin.vst2Id ? 'dll' : 'vst3'}`,
  )
  mkdirSync(dirname(module), { recursive: true })
  writeFileSync(module, JSON.stringify({ plugins: [plugin, ...others] }))
  return module
}

export function readModule(module: string): PluginSpec[] {
  let content: unknown
  try {
    content = parseJson(readFileSync(module, 'utf8'))
  } catch {
    throw new Error('could not load the module')
  }
  if (isPlainObject(content) && Array.isArray(content.plugins)) return content.plugins
  throw new Error('the file is no plug-in')
}

export function findPlugin(module: string, classId: string): PluginSpec {
  const found = readModule(module).find(({ name }) => [classIdOf(name), '-'].includes(classId))
  if (!found) throw new Error('the module has no such plug-in')
  return found
}
