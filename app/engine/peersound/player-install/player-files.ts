// The Player that the app carries, the one that is installed, and whether they are the same.
import { createHash } from 'node:crypto'
import type { Hash } from 'node:crypto'
import { readdir, readlink, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { findBundled } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { sha256File } from '../../storage/index.ts'

const PLAYER_MAC_REL = 'native/player/mac/Kestrin Player.vst3'
const PLAYER_REL = 'native/player/Vantoro Player.vst3'
const SETUP_REL = 'native/player/vantoro-player-setup.exe'
const BUNDLE_NAME = 'Vantoro Player.vst3'
const OLD_BUNDLE_NAME = 'Kestrin Player.vst3'
const MAC_BUNDLE_NAME = OLD_BUNDLE_NAME
/** The Finder drops it into any folder that it has shown. */
export const FINDER_FILE = '.DS_Store'

export type PlayerState = 'unavailable' | 'missing' | 'outdated' | 'current'
export type PlayerOperation = 'install' | 'uninstall'

export type PlayerInstallResult =
  | { ok: true }
  /** `reason`: a phrase for a sentence. */
  | { ok: false; code: 'unavailable' | 'cancelled' | 'failed'; reason: string }

export const NOT_CARRIED: PlayerInstallResult = {
  ok: false,
  code: 'unavailable',
  reason: 'this computer has no Vantoro Player to install',
}

export const failed = (reason: string): PlayerInstallResult => ({
  ok: false,
  code: 'failed',
  reason,
})

export type PlayerPlace = Pick<Computer, 'platform' | 'env' | 'homeDir'>

/** `setup`: the program that installs it on Windows. */
export function playerFiles({
  platform,
  env,
}: PlayerPlace): { player: string; setup?: string } | undefined {
  const player = (rel: string): string =>
    findBundled(rel, 'KESTRIN_PLAYER_VST3', undefined, { env })
  try {
    if (platform === 'darwin') return { player: player(PLAYER_MAC_REL) }
    if (platform !== 'win32') return undefined
    const setup = findBundled(SETUP_REL, 'KESTRIN_PLAYER_SETUP', undefined, { env })
    return { player: player(PLAYER_REL), setup }
  } catch {
    return undefined
  }
}

export const macVst3Folder = ({ homeDir }: PlayerPlace): string =>
  join(homeDir, 'Library', 'Audio', 'Plug-Ins', 'VST3')

function windowsBundle({ env }: PlayerPlace, name: string): string {
  const common = env.CommonProgramW6432 || env.CommonProgramFiles
  return join(common || 'C:\\Program Files\\Common Files', 'VST3', name)
}

const windowsPlayerPath = (place: PlayerPlace, name: string): string =>
  join(windowsBundle(place, name), 'Contents', 'x86_64-win', name)

/** The folder that Live's plug-in list names. */
export const installedPlayerBundle = (place: PlayerPlace): string =>
  place.platform === 'darwin'
    ? join(macVst3Folder(place), MAC_BUNDLE_NAME)
    : windowsBundle(place, BUNDLE_NAME)

/** What the carried Player is a copy of: the bundle on macOS, the module inside it on Windows. */
export const installedPlayerPath = (place: PlayerPlace): string =>
  place.platform === 'darwin' ? installedPlayerBundle(place) : windowsPlayerPath(place, BUNDLE_NAME)

/** Undefined when the path is no folder, or anything in it can't be read. */
export async function treeDigest(root: string): Promise<string | undefined> {
  const hash = createHash('sha256')
  return hashFolder(hash, root, '').then(
    () => hash.digest('hex'),
    () => undefined,
  )
}

async function hashFolder(hash: Hash, folder: string, prefix: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true })
  for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
    if (entry.name === FINDER_FILE) continue
    const [path, rel] = [join(folder, entry.name), prefix + entry.name]
    if (entry.isDirectory()) await hashFolder(hash, path, `${rel}/`)
    else if (entry.isSymbolicLink()) hash.update(`${rel}\0->${await readlink(path)}\0`)
    else if (entry.isFile()) hash.update(`${rel}\0`).update(await sha256File(path), 'hex')
  }
}

const digest = (path: string): Promise<string | undefined> =>
  stat(path)
    .then((stats) => (stats.isDirectory() ? treeDigest(path) : sha256File(path)))
    .catch(() => undefined)

/** Never fails. */
export async function playerState(place: PlayerPlace): Promise<PlayerState> {
  const files = playerFiles(place)
  const carried = files && (await digest(files.player))
  if (!carried) return 'unavailable'
  const installed = await digest(installedPlayerPath(place))
  if (installed) return installed === carried ? 'current' : 'outdated'
  const former =
    place.platform === 'win32' && (await digest(windowsPlayerPath(place, OLD_BUNDLE_NAME)))
  return former ? 'outdated' : 'missing'
}
