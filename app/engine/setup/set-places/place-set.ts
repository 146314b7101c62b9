// Where a Set of a given name can be written without touching another file.
import { stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileExists, samePath } from '../../live/index.ts'
import { cut, localSetName } from './local-name.ts'

export const PROJECT_INFO = 'Ableton Project Info'
const SET_PATH_MAX_WIN = 230
const SET_PATH_MAX_MAC = 1000
const SET_NAME_MIN = 8
const MOST_LEVELS = 64
const MOST_PROJECTS = 1000
/** What a path holds beside its folder and the name. */
const IN_PROJECT = '/.als'.length
const IN_NEW_PROJECT = '/-999 Project/.als'.length

/** Live keeps a Set's former versions in the project's Backup folder, each with its date. */
export const isLivesBackup = (path: string | undefined): boolean =>
  path !== undefined && /[\\/]Backup[\\/][^\\/]* \[\d{4}-\d\d-\d\d \d{6}\]\.als$/i.test(path)

export interface FileView {
  exists: (path: string) => Promise<boolean>
  isDir: (path: string) => Promise<boolean>
}

export const REAL_FILES: FileView = {
  exists: fileExists,
  isDir: (path) =>
    stat(path).then(
      (found) => found.isDirectory(),
      () => false,
    ),
}

export interface SetPlace {
  path: string
  name: string
  /** The file's folder is a project folder still to be made. */
  project: boolean
  /** In the current Set's folder, or in the sets folder. */
  where: 'beside' | 'shared'
  /** Why not beside. */
  why?: 'unsaved' | 'long' | 'taken'
  shortened: boolean
}

export interface PlaceRequest {
  /** A local name. */
  name: string
  /** The file of Live's Set. */
  current?: string | undefined
  base: string
  platform: NodeJS.Platform
  fs?: FileView
}

const setPathMax = (platform: NodeJS.Platform): number =>
  platform === 'win32' ? SET_PATH_MAX_WIN : SET_PATH_MAX_MAC

function projectFolderName(stem: string, n: number): string {
  const name = n === 0 ? stem : `${stem}-${n}`
  return name.endsWith(' Project') ? name : `${name} Project`
}

/** The nearest Live project folder from this one upwards. */
async function projectRootOf(folder: string, fs = REAL_FILES): Promise<string | null> {
  for (let [at, level] = [folder, 0]; level < MOST_LEVELS; at = dirname(at), level++) {
    if (await fs.isDir(join(at, PROJECT_INFO))) return at
    if (dirname(at) === at) break
  }
  return null
}

export async function placeSet(
  request: PlaceRequest,
): Promise<SetPlace | { error: 'long' | 'folders' }> {
  const { current, base } = request
  const beside = current ? await placeIn(dirname(current), request) : 'unsaved'
  if (typeof beside !== 'string') return { ...beside, where: 'beside' }
  const shared = await placeIn(base, request)
  if (typeof shared !== 'string') return { ...shared, where: 'shared', why: beside }
  return { error: (current ? beside : shared) === 'long' ? 'long' : 'folders' }
}

async function placeIn(
  folder: string,
  { name: wanted, current, platform, fs = REAL_FILES }: PlaceRequest,
): Promise<Omit<SetPlace, 'where'> | 'long' | 'taken'> {
  // Live never makes a project inside another, also not inside one whose own files are lost.
  const inProject = folder.endsWith(' Project') || (await projectRootOf(folder, fs)) !== null
  const left = setPathMax(platform) - folder.length
  // In a new project the name stands twice in the path.
  const room = inProject ? left - IN_PROJECT : Math.floor((left - IN_NEW_PROJECT) / 2)
  const shortened = wanted.length > room
  const name = shortened ? localSetName(cut(wanted, room, false), platform)?.name : wanted
  if (!name || (shortened && room < SET_NAME_MIN)) return 'long'

  const file = `${name}.als`
  if (inProject) {
    const path = join(folder, file)
    const isOwn = current !== undefined && samePath(path, current, platform)
    return !isOwn && (await fs.exists(path)) ? 'taken' : { path, name, project: false, shortened }
  }
  for (let n = 0; n < MOST_PROJECTS; n++) {
    const project = join(folder, projectFolderName(name, n))
    if (!(await fs.exists(project)))
      return { path: join(project, file), name, project: true, shortened }
  }
  return 'taken'
}
