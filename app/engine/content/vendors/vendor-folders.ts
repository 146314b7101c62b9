// Xfer Records, Arturia and Output keep their libraries under fixed folders.
import { stat } from 'node:fs/promises'
import type { Computer, Registry } from '../../live/index.ts'
import { listFolder, windowsDocuments } from '../../setup/index.ts'
import { joinPath, windowsVariable } from '../sandbox/index.ts'
import type { VendorLibrary } from './vendor-book.ts'

type Place = Pick<Computer, 'platform' | 'env' | 'homeDir'>

/**
 * Kept apart because the two places differ in which files count as the plug-in's own.
 */
interface OutputParents {
  installed: string[]
  documents: string[]
}

/**
 * Only these names are looked for, so other folders beside them are ignored.
 */
const XFER_FOLDERS = ['Serum 2 Presets', 'Serum Presets']
const MAC_XFER = '/Library/Audio/Presets/Xfer Records'

/**
 * `||` makes an empty variable fall back too, not just an unset one.
 */
const programData = ({ env }: Place): string =>
  windowsVariable(env, 'ProgramData') || 'C:\\ProgramData'

/**
 * A moved Documents folder comes first, and the one under the home folder is still searched. The
 * Set drops the second when both are the same string.
 */
export async function documentsFolders(computer: Place & Registry): Promise<string[]> {
  const moved = await windowsDocuments(computer)
  return [...new Set([...(moved ? [moved] : []), joinPath(computer.homeDir, 'Documents')])]
}

/**
 * The folders under Documents are tried on every platform; macOS adds the system-wide preset
 * folder and its counterpart under the home folder.
 */
export function xferParents(documents: readonly string[], { platform, homeDir }: Place): string[] {
  const onMac = platform === 'darwin' ? [MAC_XFER, joinPath(homeDir, MAC_XFER)] : []
  return [...new Set([...documents.map((folder) => joinPath(folder, 'Xfer')), ...onMac])]
}

/**
 * A platform other than macOS and Windows gets no parents, so the later scan finds nothing.
 */
export function arturiaParents(place: Place): string[] {
  if (place.platform === 'darwin') return ['/Library/Arturia']
  return place.platform === 'win32' ? [joinPath(programData(place), 'Arturia')] : []
}

export function outputParents(place: Place): OutputParents {
  if (place.platform !== 'win32') return { installed: [], documents: [] }
  const shared = windowsVariable(place.env, 'PUBLIC') || 'C:\\Users\\Public'
  return {
    installed: [joinPath(programData(place), 'Output')],
    documents: [joinPath(shared, 'Documents', 'Output')],
  }
}

/** Links count: people move large libraries to another drive and leave one behind. */
async function foldersIn(
  parents: readonly string[],
  names?: readonly string[],
): Promise<{ name: string; dir: string }[]> {
  const folders = []
  for (const parent of parents) {
    // With given names each one is probed directly; without them the parent is listed and
    // everything in it is a candidate.
    for (const name of names ?? (await listFolder(parent))) {
      const dir = joinPath(parent, name)
      // `stat` follows links, and a missing path becomes null, so absent folders and plain files
      // are skipped rather than failing the scan.
      if ((await stat(dir).catch(() => null))?.isDirectory()) folders.push({ name, dir })
    }
  }
  return folders
}

export const xferLibraries = async (parents: readonly string[]): Promise<VendorLibrary[]> =>
  (await foldersIn(parents, XFER_FOLDERS)).map((folder) => ({ ...folder, vendor: 'Xfer Records' }))

/**
 * Makes every folder under the parents a library: "Pigments" becomes "Arturia Pigments". `own`
 * decides per folder which files belong to the plug-in.
 */
async function productFolders(
  vendor: string,
  parents: readonly string[],
  own: (name: string, dir: string) => string[],
): Promise<VendorLibrary[]> {
  return (await foldersIn(parents)).map(({ name, dir }) => ({
    name: `${vendor} ${name}`,
    dir,
    vendor,
    deep: true,
    own: own(name, dir),
  }))
}

/**
 * Folders named Presets or Samples, in any case, are content and own nothing; any other folder
 * counts as the plug-in's own throughout.
 */
export const arturiaLibraries = (parents: readonly string[]): Promise<VendorLibrary[]> =>
  productFolders('Arturia', parents, (name, dir) =>
    /^(?:presets|samples)$/i.test(name) ? [] : [dir],
  )

/**
 * A product in both places gives two entries with the same name but different folders, the
 * installed one first.
 */
export const outputLibraries = async ({
  installed,
  documents,
}: OutputParents): Promise<VendorLibrary[]> => [
  ...(await productFolders('Output', installed, (_, dir) => [dir])),
  ...(await productFolders('Output', documents, (_, dir) => [joinPath(dir, 'Presets')])),
]
