// The fingerprint of a script folder. The script computes its own by the same rule.
import { createHash } from 'node:crypto'
import { readFile, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import { sha256Hex } from '../../live/index.ts'

const RELEASE_FILE = 'release.py'
const NATIVE_BINARY = 'KestrinNative.dll'
const NATIVE_BINARY_MAC = 'KestrinNative.dylib'
const WINDOWS_MODULE = /^KestrinNative(?:-.*)?\.dll$/
const MAC_MODULE = /^KestrinNative(?:-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})?\.dylib$/

export interface ScriptFiles {
  /** One SHA-256 over the Python files, but for the release file. */
  py: string
  /** The SHA-256 of each native module, by its name. */
  bin: ReadonlyMap<string, string>
  release?: string
  /** Where Live loads the script from, as the running script reports it. */
  dir?: string
}

/** In the order of the hash. */
export async function scriptFileNames(folder: string): Promise<string[]> {
  const isScriptFile = (name: string): boolean =>
    name.endsWith('.py') || WINDOWS_MODULE.test(name) || MAC_MODULE.test(name)
  const entries = await readdir(folder, { withFileTypes: true })
  return entries
    .filter((entry) => !entry.isDirectory() && isScriptFile(entry.name))
    .map(({ name }) => name)
    .toSorted()
}

export async function scriptFiles(folder: string): Promise<ScriptFiles> {
  const python = createHash('sha256')
  const bin = new Map<string, string>()
  let release: string | undefined
  for (const name of await scriptFileNames(folder)) {
    const bytes = await readFile(join(folder, name))
    const alone = (): string => sha256Hex(bytes)
    if (name === RELEASE_FILE) release = alone()
    else if (name.endsWith('.py')) python.update(`${name}\0`).update(bytes).update('\0')
    else bin.set(name, alone())
  }
  return { py: python.digest('hex'), bin, ...(release && { release }) }
}

export function asScriptFiles(reported: unknown): ScriptFiles | undefined {
  if (!isPlainObject(reported)) return undefined
  const { py, bin, dir } = reported
  if (typeof py !== 'string' || !isPlainObject(bin)) return undefined
  const hashes = Object.entries(bin).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return { py, bin: new Map(hashes), ...(typeof dir === 'string' && dir !== '' && { dir }) }
}

/** The release file isn't compared, nor native modules that the system or this version never loads. */
export function sameScriptFiles(
  there: ScriptFiles,
  own: ScriptFiles,
  platform?: NodeJS.Platform,
): boolean {
  const shipsMac = own.bin.keys().some((name) => MAC_MODULE.test(name))
  const isIgnored = (name: string): boolean =>
    ((name === NATIVE_BINARY || name === NATIVE_BINARY_MAC) && !own.bin.has(name)) ||
    (MAC_MODULE.test(name) && (!shipsMac || platform === 'win32')) ||
    (WINDOWS_MODULE.test(name) && platform === 'darwin')
  return (
    there.py === own.py &&
    [...there.bin.keys(), ...own.bin.keys()].every(
      (name) => isIgnored(name) || there.bin.get(name) === own.bin.get(name),
    )
  )
}
