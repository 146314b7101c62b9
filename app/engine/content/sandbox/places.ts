// The folders of this computer that a sandbox treats specially.
import { posix, win32 } from 'node:path'
import type { Computer, Environment } from '../../live/index.ts'
import { PathForms, joinPath } from './path-forms.ts'

export type PlacesComputer = Pick<Computer, 'platform' | 'env' | 'homeDir' | 'dataDir'>

/** Every folder but `dataDir` is in `low` form. */
export interface SandboxPlaces {
  paths: PathForms
  /** They hold other programs' or other people's things, and are never opened whole. */
  containers: ReadonlySet<string>
  /** The folders that hold a person's profile. */
  bases: readonly string[]
  /** The person's own folders, and the bases. */
  personal: readonly string[]
  /** The system's own folders, outside Windows. */
  system: readonly string[]
  /** Where Windows keeps programs. */
  programs: readonly string[]
  /** The app's data folder, and its cache. */
  own: string
  ownCache: string
  dataDir: string
}

type Folders = Record<'containers' | 'bases' | 'personal' | 'system' | 'programs', string[]>

const PROGRAM_FILES = ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432']
const COMMON_FILES = PROGRAM_FILES.map((name) => `Common${name}`)
export const PROGRAM_VARIABLES = [...PROGRAM_FILES, ...COMMON_FILES, 'SystemRoot', 'windir']
const BASE_VARIABLES = ['OneDrive', 'OneDriveConsumer', 'OneDriveCommercial', 'PUBLIC']
const DATA_VARIABLES = [
  'USERPROFILE',
  'PUBLIC',
  'APPDATA',
  'LOCALAPPDATA',
  'ProgramData',
  'ALLUSERSPROFILE',
  'TEMP',
  'TMP',
]
const WINDOWS_PERSONAL = [
  'Documents',
  'Desktop',
  'Downloads',
  'Music',
  'Pictures',
  'Images',
  'Videos',
  'Favorites',
  'Contacts',
  'Links',
  'Saved Games',
  'Searches',
  'OneDrive',
]

const POSIX_SYSTEM = ['/System', '/usr', '/bin', '/sbin', '/etc', '/private/etc', '/dev', '/cores']
const POSIX_CONTAINERS = [
  '/',
  '/Users',
  '/Users/Shared',
  '/Volumes',
  '/Applications',
  '/Applications/Utilities',
  '/Network',
  '/usr/local',
  '/opt',
  '/opt/homebrew',
  '/private',
  '/private/var',
  '/private/tmp',
  '/var',
  '/tmp',
]
const LIBRARY_CONTAINERS = [
  'Application Support',
  'Audio',
  'Audio/Plug-Ins',
  'Audio/Plug-Ins/VST3',
  'Audio/Plug-Ins/VST',
  'Audio/Plug-Ins/Components',
  'Audio/Sounds',
  'Caches',
  'CloudStorage',
  'Containers',
  'Group Containers',
  'Logs',
  'Mobile Documents',
  'Preferences',
]
const POSIX_PERSONAL = [
  'Documents',
  'Desktop',
  'Downloads',
  'Music',
  'Pictures',
  'Movies',
  'Public',
  'iCloud Drive',
  'Dropbox',
  'OneDrive',
  'Google Drive',
  'Library/Mobile Documents',
  'Library/CloudStorage',
]

const withSubfolders = (folders: string[], names: string[]): string[] =>
  folders.flatMap((folder) => [folder, ...names.map((name) => joinPath(folder, name))])

/** Windows ignores the case of a variable's name, a copy of its environment doesn't. */
export const windowsVariable = (env: Environment, name: string): string | undefined =>
  env[name] ?? Object.entries(env).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1]

/** The values of those variables that hold a whole Windows path. */
export const foldersNamed = (env: Environment, names: readonly string[]): string[] =>
  names
    .map((name) => windowsVariable(env, name) ?? '')
    .filter((value) => /^(?:[a-z]:\\|\\\\)/i.test(value))

function windowsFolders(env: Environment, home: string): Folders {
  const named = (names: string[]): string[] => foldersNamed(env, names)
  const bases = [home, ...named(BASE_VARIABLES)]
  return {
    containers: [
      ...named([...DATA_VARIABLES, ...PROGRAM_VARIABLES]),
      ...withSubfolders([home], ['AppData', 'AppData\\LocalLow']),
      win32.dirname(home),
      ...withSubfolders(named(COMMON_FILES), ['VST3', 'VST2', 'Avid\\Audio\\Plug-Ins']),
      ...withSubfolders(named(PROGRAM_FILES), [
        'VSTPlugins',
        'Steinberg\\VSTPlugins',
        'Common Files',
      ]),
    ],
    bases,
    personal: withSubfolders(bases, WINDOWS_PERSONAL),
    system: [],
    programs: named(PROGRAM_VARIABLES).filter((folder) => !folder.startsWith('\\\\')),
  }
}

function posixFolders({ TMPDIR = '' }: Environment, home: string): Folders {
  const bases = [home, '/Users/Shared']
  return {
    containers: [
      ...POSIX_CONTAINERS,
      ...POSIX_SYSTEM,
      ...withSubfolders([home], ['.Trash']),
      posix.dirname(home),
      ...(TMPDIR.startsWith('/') ? [TMPDIR] : []),
      ...withSubfolders(['/Library', posix.join(home, 'Library')], LIBRARY_CONTAINERS),
    ],
    bases,
    personal: withSubfolders(bases, POSIX_PERSONAL),
    system: POSIX_SYSTEM,
    programs: [],
  }
}

export function placesHere({ platform, env, homeDir, dataDir }: PlacesComputer): SandboxPlaces {
  const paths = new PathForms(platform)
  const found = (paths.isWin(homeDir) ? windowsFolders : posixFolders)(env, homeDir)
  const low = (folders: string[]): string[] => folders.map((folder) => paths.low(folder))
  return {
    paths,
    containers: new Set(low(found.containers)),
    bases: low(found.bases),
    personal: low(found.personal),
    system: low(found.system),
    programs: low(found.programs),
    own: paths.low(dataDir),
    ownCache: paths.low(joinPath(dataDir, 'cache')),
    dataDir,
  }
}
