// On macOS the Player is copied into the person's own VST3 folder: beside its place first, and into it
// once the copy is known to be whole.
import { chmod, cp, mkdir, rename, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { listFolder } from '../../setup/index.ts'
import {
  FINDER_FILE,
  NOT_CARRIED,
  failed,
  installedPlayerBundle,
  macVst3Folder,
  playerFiles,
  treeDigest,
} from './player-files.ts'
import type { PlayerInstallResult, PlayerOperation, PlayerPlace } from './player-files.ts'

const MAC_EXECUTABLE = 'Contents/MacOS/Kestrin Player'
const LEFTOVER = /^Kestrin Player\.vst3\.(?:new|old)-\d+-(\d+)$/
/** A younger leftover may be another copy of the app's work under way. */
const LEFTOVER_MS = 3_600_000
const XATTR_TIMEOUT_MS = 15_000

type Mac = PlayerPlace & Pick<Computer, 'clock' | 'pid' | 'run'>

const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true })
const ignore = (): void => {}

async function holdsCode(bundle: string): Promise<boolean> {
  const isFile = async (rel: string): Promise<boolean> =>
    (await stat(join(bundle, rel)).catch(ignore))?.isFile() === true
  return (await isFile('Contents/Info.plist')) && isFile(MAC_EXECUTABLE)
}

export async function installMacPlayer(
  op: PlayerOperation,
  computer: Mac,
): Promise<PlayerInstallResult> {
  const [folder, bundle] = [macVst3Folder(computer), installedPlayerBundle(computer)]
  if (op === 'uninstall') {
    return remove(bundle).then(
      () => ({ ok: true }),
      (error: unknown) => failed(`the player couldn't be removed (${messageOf(error)})`),
    )
  }
  const carried = playerFiles(computer)?.player
  if (carried === undefined) return NOT_CARRIED
  if (!(await holdsCode(carried))) {
    return failed('the file to install is not the Vantoro Player (a bundle with its code in it)')
  }
  const now = Math.floor(computer.clock.now())
  const stamp = `${computer.pid}-${now}`
  const fresh = `${bundle}.new-${stamp}`
  try {
    await mkdir(folder, { recursive: true })
    await sweep(folder, now)
    await copyChecked(carried, fresh, computer)
    await swapIn(fresh, bundle, `${bundle}.old-${stamp}`)
    return { ok: true }
  } catch (error) {
    await remove(fresh).catch(ignore)
    return failed(`the player couldn't be copied into ${folder} (${messageOf(error)})`)
  }
}

async function sweep(folder: string, now: number): Promise<void> {
  for (const name of await listFolder(folder)) {
    if (now - Number(LEFTOVER.exec(name)?.[1]) > LEFTOVER_MS) await remove(join(folder, name))
  }
}

async function copyChecked(carried: string, fresh: string, { run }: Mac): Promise<void> {
  await cp(carried, fresh, {
    recursive: true,
    errorOnExist: true,
    force: false,
    verbatimSymlinks: true,
    filter: (path) => basename(path) !== FINDER_FILE,
  })
  await chmod(join(fresh, MAC_EXECUTABLE), 0o755)
  // A downloaded app passes its quarantine on, and Live can't load a quarantined plug-in.
  await run('xattr', ['-dr', 'com.apple.quarantine', fresh], XATTR_TIMEOUT_MS)
  const wanted = await treeDigest(carried)
  if (!wanted || wanted !== (await treeDigest(fresh))) {
    throw new Error('the copy is not the player the app ships')
  }
}

async function swapIn(fresh: string, bundle: string, aside: string): Promise<void> {
  await rename(bundle, aside).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error
  })
  await rename(fresh, bundle).catch(async (error: unknown) => {
    await rename(aside, bundle).catch(ignore)
    throw error
  })
  await remove(aside).catch(ignore)
}
