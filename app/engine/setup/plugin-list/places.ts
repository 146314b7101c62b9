// Where Live 12 keeps its plug-in database and its scanner.
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import type { Computer } from '../../live/index.ts'
import { listFolder } from '../disk.ts'
import { compareLive } from '../live-version.ts'
import { appOfProgram, listedLives, macAppVersion } from '../lives/index.ts'
import type { RunningLive } from '../lives/index.ts'

const DATABASE = ['Ableton', 'Live Database', 'Live-plugins-1.db']
const DB_ENV = 'KESTRIN_LIVE_PLUGIN_DB'
const SCANNER_ENV = 'KESTRIN_LIVE_PLUGIN_SCANNER'
const SCANNER_REL = 'Resources/Extensions/PluginScanner/Ableton Plugin Scanner.exe'
const SCANNER_REL_MAC = 'Contents/App-Resources/Extensions/PluginScanner/Ableton Plugin Scanner'
const LIVE12_FOLDER = /^Live 12/i
const LIVE12_APP = /^Ableton Live 12.*\.app$/i

type Place = Pick<Computer, 'platform' | 'env' | 'homeDir' | 'run'>

export interface ScannerSearch {
  /** The scanner of the first of them is preferred. */
  running?: readonly RunningLive[] | undefined
  /** On macOS: the folders to look in, in place of the standard ones. */
  apps?: readonly string[] | undefined
}

interface Candidate {
  file: string
  version: string | undefined
  mtimeMs: number
}

export function liveDbPath({ platform, env, homeDir }: Omit<Place, 'run'>): string | undefined {
  if (env[DB_ENV]) return env[DB_ENV]
  const roots: Partial<Record<string, string | undefined>> = {
    darwin: join(env.HOME || homeDir, 'Library', 'Application Support'),
    win32: env.LOCALAPPDATA,
  }
  const path = roots[platform] && join(roots[platform], ...DATABASE)
  return path && existsSync(path) ? path : undefined
}

/** Undefined unless the folder is an install of Live 12 with a scanner. */
async function candidateAt(home: string, mac: boolean): Promise<Candidate | undefined> {
  if (!(mac ? LIVE12_APP : LIVE12_FOLDER).test(basename(home))) return undefined
  const file = join(home, mac ? SCANNER_REL_MAC : SCANNER_REL)
  const found = await stat(file).catch(() => undefined)
  const version = found && mac ? await macAppVersion(home) : undefined
  return found && { file, version, mtimeMs: found.mtimeMs }
}

function standardFolders({ platform, env, homeDir }: Place): string[] {
  if (platform === 'darwin') return ['/Applications', join(env.HOME || homeDir, 'Applications')]
  const { ProgramData, ProgramFiles, LOCALAPPDATA } = env
  return [ProgramData, ProgramFiles, LOCALAPPDATA && join(LOCALAPPDATA, 'Programs')].flatMap(
    (root) => (root ? [join(root, 'Ableton')] : []),
  )
}

async function scannerHomes(folders: readonly string[], mac: boolean): Promise<Candidate[]> {
  const candidates: Candidate[] = []
  for (const folder of folders) {
    for (const name of await listFolder(folder)) {
      const candidate = await candidateAt(join(folder, name), mac)
      if (candidate) candidates.push(candidate)
    }
  }
  return candidates
}

async function scannerBesideProgram(program: string, mac: boolean): Promise<string | undefined> {
  const path = program.replaceAll('\\', '/')
  const home = mac ? appOfProgram(path) : posix.dirname(posix.dirname(path))
  return home === undefined ? undefined : (await candidateAt(home, mac))?.file
}

const newestFirst = (a: Candidate, b: Candidate): number =>
  Number(b.version !== undefined) - Number(a.version !== undefined) ||
  compareLive(b.version, a.version) ||
  b.mtimeMs - a.mtimeMs

export async function liveScannerPath(
  place: Place,
  { running, apps }: ScannerSearch = {},
): Promise<string | undefined> {
  const given = place.env[SCANNER_ENV]
  if (given) return existsSync(given) ? given : undefined
  const mac = place.platform === 'darwin'
  if (!mac && place.platform !== 'win32') return undefined
  const candidates = await scannerHomes(mac && apps ? apps : standardFolders(place), mac)
  for (const { program, version } of running ?? (apps ? [] : await listedLives(place))) {
    const scanner =
      (program && (await scannerBesideProgram(program, mac))) ||
      candidates.find((candidate) => compareLive(candidate.version, version) === 0)?.file
    if (scanner) return scanner
  }
  return candidates.toSorted(newestFirst)[0]?.file
}
