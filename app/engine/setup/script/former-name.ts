// Earlier versions put the script into Live as "Kestrin". Its folder stays until no Live loads it.
import { join } from 'node:path'
import { fileExists } from '../../live/index.ts'
import { supportedInstalls, userLibrariesOf } from '../lives/index.ts'
import type { LiveInstall } from '../lives/index.ts'
import {
  OLD_SURFACE_NAME,
  PREFS_FILE,
  findSurfacesIn,
  renameSurface,
  slotsSaidLast,
} from '../settings/index.ts'
import { OLD_SCRIPT_FOLDER, installRemoteScript, remoteScriptsOf } from './install-script.ts'
import type { Installer } from './install-script.ts'
import { removeScriptFolder } from './remove-script.ts'

export interface RenameResult {
  /** User Libraries that got the script under its current name. */
  installed: string[]
  /** Versions of Live whose slot got it. */
  renamed: string[]
  /** User Libraries that lost the former folder. */
  removed: string[]
}

const formerFolder = (userLibrary: string): string =>
  join(remoteScriptsOf(userLibrary), OLD_SCRIPT_FOLDER)

/** Undefined when a Live's settings can't be read. */
async function oldNameInSettings(installs: readonly LiveInstall[]): Promise<boolean | undefined> {
  for (const { prefsDir } of installs) {
    if (!(await fileExists(join(prefsDir, PREFS_FILE)))) continue
    const said = await slotsSaidLast(prefsDir)
    const slots = await findSurfacesIn(prefsDir, said).catch(() => undefined)
    if (!slots) return undefined
    if (slots.some(({ script }) => script === OLD_SURFACE_NAME)) return true
  }
  return false
}

/** Undefined when there is nothing to do, or a Live runs. */
export async function renameSurfaces(
  allInstalls: readonly LiveInstall[],
  liveRuns: () => boolean | Promise<boolean>,
  computer: Installer,
): Promise<RenameResult | undefined> {
  const installs = supportedInstalls(allInstalls)
  const libraries: string[] = []
  for (const library of userLibrariesOf(installs)) {
    if (await fileExists(formerFolder(library))) libraries.push(library)
  }
  if (libraries.length === 0 && (await oldNameInSettings(installs)) === false) return undefined
  if (await liveRuns()) return undefined

  const result: RenameResult = { installed: libraries, renamed: [], removed: [] }
  for (const library of libraries) await installRemoteScript(remoteScriptsOf(library), computer)
  for (const { prefsDir, version } of installs) {
    const said = await slotsSaidLast(prefsDir)
    const renamed = await renameSurface(prefsDir, said, computer).catch(() => undefined)
    if (renamed) result.renamed.push(version)
  }
  if ((await liveRuns()) || (await oldNameInSettings(installs)) !== false) return result
  for (const library of libraries) {
    await removeScriptFolder(formerFolder(library))
    result.removed.push(library)
  }
  return result
}
