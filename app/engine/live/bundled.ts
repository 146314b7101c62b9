// Files that ship with the app and aren't code of the engine: found by an environment variable that
// the desktop shell sets, else beside the engine in a development tree.
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Environment } from './settings/index.ts'

/**
 * From this file's folder, or from that of the one script which the engine is packed into. The last is
 * for development, where stand-ins take the place of what isn't part of this system.
 */
const CANDIDATES = ['../../..', '.', '..', '../../../stand-ins/live']

export interface BundledPlace {
  env?: Environment
  from?: string
}

export function findBundled(
  rel: string,
  variable: string,
  found: (path: string) => boolean = existsSync,
  { env = process.env, from = import.meta.dirname }: BundledPlace = {},
): string {
  const override = env[variable]
  if (override) return resolve(override)
  for (const folder of CANDIDATES) {
    const path = resolve(from, folder, rel)
    if (found(path)) return path
  }
  throw new Error(`Cannot find ${rel} (set ${variable})`)
}

/** The Remote Script's folder, to be installed into Live. */
export const scriptSourceDir = (place?: BundledPlace): string =>
  findBundled(
    'remote-script/Kestrin',
    'KESTRIN_SCRIPT_DIR',
    (folder) => existsSync(join(folder, '__init__.py')),
    place,
  )

/** The virtual Live's program, for development. */
export const headlessScript = (place?: BundledPlace): string =>
  findBundled('remote-script/headless.py', 'KESTRIN_HEADLESS', undefined, place)
