// Where plug-ins are installed on this computer, and the module files in those folders.
import { readdir, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { readRegistry } from '../../../live/index.ts'
import type { Computer, Registry } from '../../../live/index.ts'
import type { PluginFormat } from '../../chains/types.ts'

export type PluginDirs = Record<PluginFormat, string[]>
export type FoldersComputer = Registry & Pick<Computer, 'homeDir'>

const CATALOG_MAX_FILES = 4000
/**
 * The given folder is depth 0, so a module is found at most three folders below it: a/b/c/x.dll is
 * listed, a/b/c/d/x.dll is not. The limit also ends a walk through links that lead back to a
 * parent folder.
 */
const MAX_DEPTH = 3
/** Folders that are one thing to the person, and hold no other plug-in. */
const MAC_BUNDLES = new Set([
  '.component',
  '.app',
  '.framework',
  '.bundle',
  '.clap',
  '.aaxplugin',
  '.vst',
  '.vst3',
])

const PROGRAM_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432']
const VST2_FOLDERS = [
  'Steinberg/VSTPlugins',
  'VSTPlugins',
  'Common Files/VST2',
  'Common Files/Steinberg/VST2',
]
const REGISTRY_KEYS = [
  'HKLM\\SOFTWARE\\VST',
  'HKCU\\SOFTWARE\\VST',
  'HKLM\\SOFTWARE\\WOW6432Node\\VST',
]

export async function defaultPluginDirs(
  extra: readonly string[],
  computer: FoldersComputer,
): Promise<PluginDirs> {
  const { env, platform } = computer
  const trimmed = (folders: readonly string[]): string[] =>
    folders.map((folder) => folder.trim()).filter(Boolean)
  // Only macOS splits at a colon too. Elsewhere "C:\VST;D:\VST" has to keep the colons of its
  // drive letters.
  const listed = (variable: string): string[] =>
    trimmed(env[variable]?.split(platform === 'darwin' ? /[;:]/ : ';') ?? [])

  // Unset and empty variables drop out here. Two of them may name the same folder, and the sets at
  // the end remove the repeats.
  const programs = PROGRAM_FOLDERS.flatMap((variable) => env[variable] || [])
  const vst3 = programs.map((folder) => join(folder, 'Common Files/VST3'))
  const vst2 = programs.flatMap((folder) => VST2_FOLDERS.map((under) => join(folder, under)))
  if (env['LOCALAPPDATA']) vst3.push(join(env['LOCALAPPDATA'], 'Programs/Common/VST3'))
  // HOME goes before the computer's own answer, and an empty HOME counts as unset.
  for (const root of platform === 'darwin' ? ['/', env['HOME'] || computer.homeDir] : []) {
    vst3.push(join(root, 'Library/Audio/Plug-Ins/VST3'))
    vst2.push(join(root, 'Library/Audio/Plug-Ins/VST'))
  }
  const both = [...trimmed(extra), ...listed('KESTRIN_PLUGIN_DIRS')]
  const registered = await Promise.all(REGISTRY_KEYS.map((key) => readRegistry(key, computer)))
  const paths = registered.flatMap(([vst]) => vst?.values.get('VSTPluginsPath') ?? [])
  // Folders are compared as exact strings, and the first mention keeps its place. Whether a folder
  // exists isn't checked here.
  return {
    vst2: [...new Set([...vst2, ...listed('VST_PATH'), ...both, ...trimmed(paths)])],
    vst3: [...new Set([...vst3, ...both])],
  }
}

export async function pluginFiles(
  folders: readonly string[],
  format: PluginFormat,
  platform: NodeJS.Platform,
): Promise<string[]> {
  const mac = platform === 'darwin'
  const wanted = format === 'vst3' ? ['.vst3'] : mac ? ['.vst', '.dll'] : ['.dll']
  const files: string[] = []

  const walk = async (folder: string, depth: number): Promise<void> => {
    // A folder that can't be read counts as empty, so one bad folder doesn't end the search.
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (files.length >= CATALOG_MAX_FILES) return
      const path = join(folder, entry.name)
      const extension = extname(entry.name).toLowerCase()
      // A match is listed and not entered, so a ".vst3" that is a folder gives one path and not
      // its contents.
      if (wanted.includes(extension)) files.push(path)
      else if (depth < MAX_DEPTH && !(mac && MAC_BUNDLES.has(extension))) {
        // A link's own entry doesn't say that it leads to a folder, so the link is followed. A
        // broken one falls back to its entry and is passed over.
        const target = entry.isSymbolicLink() ? await stat(path).catch(() => entry) : entry
        if (target.isDirectory()) await walk(path, depth + 1)
      }
    }
  }
  // One after the other, because all folders share the file limit and the earlier ones go first.
  for (const folder of folders) await walk(folder, 0)
  return files
}
