// Native Instruments records its libraries in Windows' registry, and in preference files on macOS.
import { join } from 'node:path'
import { isPlainObject, parseJson } from '@vantoro/core'
import { readRegistry } from '../../live/index.ts'
import type { Computer, Registry } from '../../live/index.ts'
import { listFolder } from '../../setup/index.ts'
import type { VendorLibrary } from './vendor-book.ts'

/**
 * On 64-bit Windows, 32-bit programs' machine-wide keys land under WOW6432Node, so both views are
 * read, then the user's own hive. Results keep this order, and a lookup takes the first match.
 */
const KEYS = [
  'HKLM\\SOFTWARE\\Native Instruments',
  'HKLM\\SOFTWARE\\WOW6432Node\\Native Instruments',
  'HKCU\\SOFTWARE\\Native Instruments',
]

const COMMAND_MS = 5000
const MOST_PLIST = 2 ** 20

export const macPrefsDirs = (home: string): string[] => [
  '/Library/Preferences',
  join(home, 'Library', 'Preferences'),
]

/**
 * A version that is missing, empty or not a string leaves the key out altogether.
 */
const library = (name: string, dir: string, version: unknown): VendorLibrary => ({
  name,
  dir,
  ...(typeof version === 'string' && version !== '' && { version }),
  vendor: 'Native Instruments',
})

/**
 * `-o -` sends the JSON to stdout, and `--` ends the options, so the file name can't be read as
 * one. A non-zero exit or more than 1 MiB of output throws.
 */
export async function plistJson(file: string, { run }: Pick<Computer, 'run'>): Promise<string> {
  const args = ['-convert', 'json', '-o', '-', '--', file]
  const { code, stdout } = await run('/usr/bin/plutil', args, COMMAND_MS)
  if (code !== 0 || Buffer.byteLength(stdout) > MOST_PLIST) throw new Error('plutil failed')
  return stdout
}

export async function windowsNiLibraries(computer: Registry): Promise<VendorLibrary[]> {
  const read = await Promise.all(KEYS.map((key) => readRegistry(key, computer)))
  return read.flat().flatMap(({ key, values }) => {
    // Only direct children count: `...\Native Instruments\Foo` gives "Foo", while `...\Foo\Deeper`
    // doesn't match, since the last part may hold no backslash.
    const name = /\\Native Instruments\\([^\\]+)$/i.exec(key)?.[1]
    const dir = values.get('ContentDir')
    return name && dir ? library(name, dir, values.get('ContentVersion')) : []
  })
}

export async function macNiLibraries(
  dirs: readonly string[],
  readPlist: (file: string) => Promise<string>,
): Promise<VendorLibrary[]> {
  const found: VendorLibrary[] = []
  for (const dir of dirs) {
    for (const file of await listFolder(dir)) {
      const name = /^com\.native-instruments\.(.+)\.plist$/i.exec(file)?.[1]
      if (!name) continue
      // A failed conversion is caught per file, so one unreadable preference file doesn't end the
      // scan.
      const prefs = parseJson(await readPlist(join(dir, file)).catch(() => ''))
      // Only a path from the root is taken; "Macintosh HD:Libs" is skipped.
      if (
        isPlainObject(prefs) &&
        typeof prefs.ContentDir === 'string' &&
        prefs.ContentDir.startsWith('/')
      )
        found.push(library(name, prefs.ContentDir, prefs.ContentVersion))
    }
  }
  return found
}
