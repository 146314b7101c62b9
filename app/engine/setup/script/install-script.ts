// The Remote Script in a User Library. A copy is staged beside its place and swapped in by renames, so
// Live finds the old script or the new one, never a mix.
import { copyFile, mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileExists, renameWithRetry, scriptSourceDir } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { listFolder } from '../disk.ts'
import { liveInstall } from '../lives/index.ts'
import type { Processes } from '../lives/index.ts'
import { sameScriptFiles, scriptFileNames, scriptFiles } from './script-files.ts'

export const SCRIPT_FOLDER = 'Vantoro'
export const OLD_SCRIPT_FOLDER = 'Kestrin'
/** Live takes a folder for a script when it holds this file. */
export const SCRIPT_ENTRY = '__init__.py'
export const LEFTOVER = /^(?:Vantoro|Kestrin)\.(?:new|old)-[0-9a-f]+$/
const PARKED = /^(?:Vantoro|Kestrin)\.old-/
const RENAME_RETRIES = { retries: 8, pauseMs: 100 }

export type ScriptState = 'missing' | 'current' | 'outdated'
export type Installer = Processes & Pick<Computer, 'clock' | 'randomBytes' | 'tempDir'>

export interface InstalledCopy {
  target: string
  liveVersion: string | undefined
  files: number
  /** A copy was replaced. */
  updated: boolean
}

/** The steps that change the disk, so that a test can stop or fail each of them. */
export interface ScriptDisk {
  copy: (from: string, to: string) => Promise<void>
  move: (from: string, to: string) => Promise<void>
  remove: (path: string) => Promise<void>
}

export const REAL_DISK: ScriptDisk = {
  copy: copyFile,
  move: rename,
  remove: (path) => rm(path, { recursive: true, force: true }),
}

export const remoteScriptsOf = (userLibrary: string): string => join(userLibrary, 'Remote Scripts')

const holdsScript = (folder: string): Promise<boolean> => fileExists(join(folder, SCRIPT_ENTRY))
const ignore = (): void => {}

export async function scriptTarget(
  remoteScripts: string | undefined,
  computer: Installer,
): Promise<Pick<InstalledCopy, 'target' | 'liveVersion'>> {
  if (remoteScripts) return { target: join(remoteScripts, SCRIPT_FOLDER), liveVersion: undefined }
  const install = (await liveInstall(undefined, computer))?.install
  if (!install) {
    throw new Error(
      'No Ableton Live installation found. Pass --target <User Library>/Remote Scripts.',
    )
  }
  const target = join(remoteScriptsOf(install.userLibrary), SCRIPT_FOLDER)
  return { target, liveVersion: install.version }
}

export async function installedScript(
  remoteScripts: string,
  computer: Pick<Computer, 'env'>,
): Promise<{ state: ScriptState; target: string }> {
  const target = join(remoteScripts, SCRIPT_FOLDER)
  const former = join(remoteScripts, OLD_SCRIPT_FOLDER)
  const [hasTarget, hasFormer] = [await holdsScript(target), await holdsScript(former)]
  if (!hasTarget) {
    const wasThere = hasFormer || (await isParked(remoteScripts))
    return { state: wasThere ? 'outdated' : 'missing', target }
  }
  const own = await scriptFiles(scriptSourceDir(computer))
  for (const folder of hasFormer ? [target, former] : [target]) {
    const there = await scriptFiles(folder)
    if (!sameScriptFiles(there, own) || there.release !== own.release) {
      return { state: 'outdated', target }
    }
  }
  return { state: 'current', target }
}

/** An update ended between its two renames, and left Live without a script. */
async function isParked(remoteScripts: string): Promise<boolean> {
  const parked = (await listFolder(remoteScripts)).filter((name) => PARKED.test(name))
  const held = await Promise.all(parked.map((name) => holdsScript(join(remoteScripts, name))))
  return held.includes(true)
}

/** Undefined when the files can't be read. */
export const scriptStateIn = (
  userLibrary: string,
  computer: Pick<Computer, 'env'>,
): Promise<ScriptState | undefined> =>
  installedScript(remoteScriptsOf(userLibrary), computer).then(
    ({ state }) => state,
    () => undefined,
  )

export async function installRemoteScript(
  remoteScripts: string | undefined,
  computer: Installer,
  disk = REAL_DISK,
): Promise<InstalledCopy> {
  const source = scriptSourceDir(computer)
  const place = await scriptTarget(remoteScripts, computer)
  const folder = dirname(place.target)
  await mkdir(folder, { recursive: true })
  for (const name of await listFolder(folder)) {
    // A parked copy stays locked for as long as the Live runs that loaded its native module.
    if (LEFTOVER.test(name)) await disk.remove(join(folder, name)).catch(ignore)
  }
  const former = join(folder, OLD_SCRIPT_FOLDER)
  const hasFormer = await holdsScript(former)
  const { files, updated } = await installInto(source, place.target, computer, disk)
  // A Live that still has the former name in a slot must load the same files.
  if (hasFormer) await installInto(source, former, computer, disk)
  return { ...place, files, updated: updated || hasFormer }
}

async function installInto(
  source: string,
  target: string,
  { clock, randomBytes }: Installer,
  { copy, move, remove }: ScriptDisk,
): Promise<Pick<InstalledCopy, 'files' | 'updated'>> {
  const renameRetrying = (from: string, to: string): Promise<void> =>
    renameWithRetry(from, to, { clock, move, ...RENAME_RETRIES })
  const updated = await fileExists(target)
  const tag = randomBytes(4).toString('hex')
  const [staged, parked] = [`${target}.new-${tag}`, `${target}.old-${tag}`]
  const names = await scriptFileNames(source)
  await mkdir(staged)
  try {
    for (const name of names) await copy(join(source, name), join(staged, name))
    if (updated) await renameRetrying(target, parked)
    await renameRetrying(staged, target).catch(async (error: unknown) => {
      if (updated) await renameRetrying(parked, target).catch(ignore)
      throw error
    })
  } catch (error) {
    await remove(staged).catch(ignore)
    throw error
  }
  if (updated) await remove(parked).catch(ignore)
  return { files: names.length, updated }
}

/** Gives the User Libraries whose script was outdated. */
export async function updateInstalledScripts(
  userLibraries: readonly string[],
  computer: Installer,
): Promise<string[]> {
  const updated: string[] = []
  for (const library of new Set(userLibraries)) {
    const remoteScripts = remoteScriptsOf(library)
    if ((await installedScript(remoteScripts, computer)).state !== 'outdated') continue
    await installRemoteScript(remoteScripts, computer)
    updated.push(library)
  }
  return updated
}
