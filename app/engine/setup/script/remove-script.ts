// Takes the Remote Script out of a "Remote Scripts" folder, and nothing else that lies there.
import { lstat, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { listFolder } from '../disk.ts'
import { LEFTOVER, OLD_SCRIPT_FOLDER, SCRIPT_ENTRY, SCRIPT_FOLDER } from './install-script.ts'

export type RemovePath = (path: string) => Promise<void>

export interface ScriptRemoval {
  /** Folders that are gone whole. */
  removed: string[]
  /** Files that stayed. */
  left: string[]
}

const removePatiently: RemovePath = (path) =>
  rm(path, { recursive: true, force: true, maxRetries: 4, retryDelay: 150 })

/** False for a link to a folder: what it points to isn't the app's. */
const isFolder = async (path: string): Promise<boolean> =>
  (await lstat(path).catch(() => undefined))?.isDirectory() === true

export async function removeScriptFolder(folder: string, remove = removePatiently): Promise<void> {
  // First, so that Live loads nothing of whatever stays.
  if (await isFolder(folder)) await remove(join(folder, SCRIPT_ENTRY)).catch(() => {})
  await remove(folder)
}

/** Gives the files that stayed. */
async function removeWhatGoes(path: string, remove: RemovePath): Promise<string[]> {
  if (!(await isFolder(path))) {
    return remove(path).then(
      () => [],
      () => [path],
    )
  }
  const left: string[] = []
  for (const name of await listFolder(path)) {
    left.push(...(await removeWhatGoes(join(path, name), remove)))
  }
  if (left.length === 0) await remove(path).catch(() => {})
  return left
}

/** Never fails. */
export async function removeRemoteScripts(
  remoteScripts: string,
  remove = removePatiently,
): Promise<ScriptRemoval> {
  const result: ScriptRemoval = { removed: [], left: [] }
  for (const name of (await listFolder(remoteScripts)).toSorted()) {
    if (name !== SCRIPT_FOLDER && name !== OLD_SCRIPT_FOLDER && !LEFTOVER.test(name)) continue
    const folder = join(remoteScripts, name)
    try {
      await removeScriptFolder(folder, remove)
      result.removed.push(folder)
    } catch {
      result.left.push(...(await removeWhatGoes(folder, remove)))
    }
  }
  return result
}
