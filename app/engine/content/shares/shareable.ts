// Which of the libraries that a state reads may be copied to everybody: only the person's own folders
// of plain audio and instrument definitions.
import { win32 } from 'node:path'
import type { Environment } from '../../live/index.ts'
import type { ContentLibrary, ContentResult } from '../../render/index.ts'
import { PROGRAM_VARIABLES, foldersNamed, withinWin } from '../sandbox/index.ts'

export const SHARE_LIMITS = { fileBytes: 64 * 2 ** 20, shareBytes: 2 * 2 ** 30, files: 4096 }
export type ShareLimits = typeof SHARE_LIMITS

const PLAIN_FORMATS: ReadonlySet<string> = new Set(
  '.wav .wave .aif .aiff .aifc .flac .ogg .oga .mp3 .sfz .dspreset .nam'.split(' '),
)
/** Of no other kind is any file shared, nor taken: it lies under its own name, behind a drive letter. */
export const isPlainFile = (path: string): boolean =>
  PLAIN_FORMATS.has(win32.extname(path).toLowerCase())

const VENDOR_BY: ReadonlySet<string | undefined> = new Set(['registry', 'nicnt', 'product'])
const VENDOR_FOLDERS: ReadonlySet<string> = new Set([
  'steam',
  'vst sound',
  'vstsound',
  'native instruments',
  'spectrasonics',
  'steinberg',
  'toontrack',
  'spitfire audio',
  'eastwest',
  'east west',
  'orchestral tools',
  'uvi',
  'xln audio',
  'arturia',
  'ik multimedia',
  'vienna symphonic library',
  'heavyocity',
  '8dio',
  'cinesamples',
  'sonokinetic',
  'soundiron',
  'impact soundworks',
  'embertone',
])
const DATA_VARIABLES = ['ProgramData', 'ALLUSERSPROFILE', 'PUBLIC', 'APPDATA', 'LOCALAPPDATA']
const MOST_LEVELS = 32

export interface ShareableOptions {
  /** Where programs install things. */
  installed: readonly string[]
  /** The app's own folders. */
  own?: readonly string[]
  limits?: Partial<ShareLimits>
  /** Whether a vendor's mark lies in this very folder. */
  marked?: (folder: string) => boolean
}

export const installedHere = (env: Environment): string[] =>
  foldersNamed(env, [...PROGRAM_VARIABLES, ...DATA_VARIABLES])

function folderAndParents(root: string): string[] {
  const folders = [root.replace(/[\\/]+$/, '')]
  for (let parent; folders.length < MOST_LEVELS; folders.push(parent)) {
    parent = win32.dirname(folders.at(-1)!)
    if (parent === folders.at(-1)) break
  }
  return folders
}

function isPersonal(
  { vendor, by, root, entries }: ContentLibrary,
  { installed, own = [], marked }: ShareableOptions,
): boolean {
  const names = win32.normalize(root).toLowerCase().split('\\')
  return (
    !vendor &&
    !VENDOR_BY.has(by) &&
    !names.some((name) => VENDOR_FOLDERS.has(name)) &&
    ![...own, ...installed].some((folder) => withinWin(root, folder)) &&
    entries.every(({ path }) => isPlainFile(path)) &&
    !(marked && folderAndParents(root).some(marked))
  )
}

/** A library that would pass a limit is left out; a smaller one after it may still fit. */
export function shareable({ libs }: ContentResult, options: ShareableOptions): ContentLibrary[] {
  const limits = { ...SHARE_LIMITS, ...options.limits }
  let [bytes, files] = [0, 0]
  return libs.filter((library) => {
    const { entries } = library
    const fits =
      entries.length > 0 &&
      entries.every(({ size }) => size <= limits.fileBytes) &&
      bytes + library.bytes <= limits.shareBytes &&
      files + entries.length <= limits.files
    if (!fits || !isPersonal(library, options)) return false
    bytes += library.bytes
    files += entries.length
    return true
  })
}
