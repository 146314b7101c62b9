// Native Instruments records its libraries in Windows' registry, and in preference files on macOS.
import { join } from 'node:path'
import { isPlainObject, parseJson } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { listFolder, system32 } from '../../setup/index.ts'
import type { VendorLibrary } from './vendor-book.ts'

type Commands = Pick<Computer, 'platform' | 'env' | 'run'>

export const KEYS = [
  'HKLM\\SOFTWARE\\Native Instruments',
  'HKLM\\SOFTWARE\\WOW6432Node\\Native Instruments',
  'HKCU\\SOFTWARE\\Native Instruments',
]

const COMMAND_MS = 5000
const MOST_REGISTRY = 8 * 2 ** 20
const MOST_PLIST = 2 ** 20

export const macPrefsDirs = (home: string): string[] => [
  '/Library/Preferences',
  join(home, 'Library', 'Preferences'),
]

const library = (name: string, dir: string, version: unknown): VendorLibrary => ({
  name,
  dir,
  ...(typeof version === 'string' && version !== '' && { version }),
  vendor: 'Native Instruments',
})

async function outputOf(
  { run }: Commands,
  program: string,
  args: string[],
  most: number,
): Promise<string> {
  const { code, stdout } = await run(program, args, COMMAND_MS)
  if (code !== 0 || Buffer.byteLength(stdout) > most) throw new Error(`${program} failed`)
  return stdout
}

export async function regQuery(key: string, computer: Commands): Promise<string> {
  if (computer.platform !== 'win32') throw new Error('not Windows')
  return outputOf(computer, system32('reg.exe', computer.env), ['query', key, '/s'], MOST_REGISTRY)
}

export const plistJson = (file: string, computer: Commands): Promise<string> =>
  outputOf(computer, '/usr/bin/plutil', ['-convert', 'json', '-o', '-', '--', file], MOST_PLIST)

export function parseNiRegistry(text: string): VendorLibrary[] {
  const keys: { name: string | undefined; values: Map<string, string> }[] = []
  for (const line of text.split('\n').map((raw) => raw.trimEnd())) {
    if (/^HKEY_/i.test(line)) {
      keys.push({ name: /\\Native Instruments\\([^\\]+)$/i.exec(line)?.[1], values: new Map() })
    }
    const [, name, data] = /^\s+(\S+)\s+REG_\S*\s+(.+)$/.exec(line) ?? []
    if (name && data) keys.at(-1)?.values.set(name, data)
  }
  return keys.flatMap(({ name, values }) => {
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
      const prefs = parseJson(await readPlist(join(dir, file)).catch(() => ''))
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
