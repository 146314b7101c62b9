// The Lives that run now: as their script reports them, and as the system lists them.
import { win32 } from 'node:path'
import { defaultDiscoveryFile, powershell, readDiscovery, system32 } from '../../live/index.ts'
import type { Computer, Welcome } from '../../live/index.ts'
import { liveSupportRefusal } from '../live-refusals.ts'
import { parseLiveVersion } from '../live-version.ts'
import { MAC_PROGRAM, PS_TIMEOUT_MS, appOfProgram, macAppName, macAppVersion } from './mac-app.ts'

const POWERSHELL_TIMEOUT_MS = 30_000
const TASKLIST_TIMEOUT_MS = 15_000
const PROCESS_QUERY =
  'try { [Console]::OutputEncoding = [Text.Encoding]::UTF8 } catch {}; ' +
  // Somebody else who is logged in may have Live open too.
  '$own = (Get-Process -Id $PID).SessionId; ' +
  `Get-CimInstance Win32_Process -Filter "Name LIKE 'Ableton Live%' AND SessionId = $own" -ErrorAction Stop | ` +
  'ForEach-Object { @($_.ProcessId, $_.ExecutablePath, $_.Name) -join [char]9 }'

export interface RunningLive {
  pid?: number
  program?: string
  version?: string
}

export type Processes = Pick<Computer, 'platform' | 'env' | 'homeDir' | 'run' | 'processExists'>
type Commands = Pick<Computer, 'platform' | 'env' | 'run'>
type ListedLive = RunningLive & { pid: number }

export interface RunningWhere {
  welcome?: Welcome | null | undefined
  /** The system's list. By default only that of macOS: Windows takes seconds to make its own. */
  listed?: (computer: Commands) => Promise<RunningLive[]>
  /** False: the discovery file isn't read. */
  discovery?: boolean
}

/** Of a Windows program's name: Live itself, and not its installer. */
const isLiveProgram = (name: string): boolean =>
  /^Ableton Live\b.*\.exe$/i.test(name) && !/install|setup|uninst|updat/i.test(name)

export function runningFromWelcome(welcome: Welcome | null | undefined): RunningLive | undefined {
  if (!welcome) return undefined
  const { pid, live } = welcome
  const version = parseLiveVersion(live.version) ? live.version : undefined
  if (!version && !live.program) return undefined
  return {
    ...(version && { version }),
    ...(live.program && { program: live.program }),
    ...(pid !== undefined && pid > 0 && { pid }),
  }
}

async function runningFromDiscovery(computer: Processes): Promise<RunningLive | undefined> {
  const { pid = 0, live } = (await readDiscovery(defaultDiscoveryFile(computer.homeDir))) ?? {}
  if (pid <= 0 || !computer.processExists(pid)) return undefined
  return { pid, ...(live && parseLiveVersion(live) && { version: live }) }
}

/** The Live whose script runs comes first. */
export async function runningLives(
  { welcome, listed = listedLives, discovery = true }: RunningWhere,
  computer: Processes,
): Promise<RunningLive[]> {
  const others = await listed(computer)
  const reported =
    runningFromWelcome(welcome) ?? (discovery ? await runningFromDiscovery(computer) : undefined)
  const lives: RunningLive[] = []
  const isSame = (a: RunningLive, b: RunningLive): boolean => a.pid !== undefined && a.pid === b.pid
  if (reported) lives.push({ ...others.find((live) => isSame(live, reported)), ...reported })
  for (const live of others) if (!lives.some((known) => isSame(known, live))) lives.push(live)
  return lives
}

/** With the list of either system, for when no running Live may be overlooked. */
export const allRunningLives = (
  welcome: Welcome | null | undefined,
  computer: Processes,
): Promise<RunningLive[]> =>
  runningLives(
    { welcome, listed: computer.platform === 'win32' ? windowsLives : listedLives },
    computer,
  )

/** In doubt a Live is one. */
export const supportedLives = <Live extends RunningLive>(running: readonly Live[]): Live[] =>
  running.filter(({ version, program = '' }) => {
    const [, named] = /.*\bLive (\d+)/.exec(program) ?? []
    return liveSupportRefusal(version ?? named) === null
  })

const linesOf = (output: string): string[] => output.split(/\r?\n/)
const byPid = (lives: ListedLive[]): ListedLive[] => lives.toSorted((a, b) => a.pid - b.pid)

/** The Lives of macOS; none elsewhere. */
export async function listedLives({ platform, run }: Commands): Promise<ListedLive[]> {
  if (platform !== 'darwin') return []
  const { code, stdout } = await run('ps', ['-xo', 'pid=,comm='], PS_TIMEOUT_MS)
  const lives: ListedLive[] = []
  for (const line of code === 0 ? linesOf(stdout) : []) {
    const [, pid, program] = /^\s*(\d+)\s+(\/.*?)\s*$/.exec(line) ?? []
    const app = appOfProgram(program)
    if (!app || !program?.endsWith(MAC_PROGRAM)) continue
    if (!/^Ableton Live\b/i.test(macAppName(app) ?? '')) continue
    const version = await macAppVersion(app)
    lives.push({ pid: Number(pid), program, ...(version && { version }) })
  }
  return byPid(lives)
}

/** The Lives of Windows; none elsewhere. */
export async function windowsLives(computer: Commands): Promise<ListedLive[]> {
  if (computer.platform !== 'win32') return []
  const args = ['-NoProfile', '-NonInteractive', '-Command', PROCESS_QUERY]
  const { code, stdout } = await computer.run(powershell(computer.env), args, POWERSHELL_TIMEOUT_MS)
  if (code !== 0) return tasklistLives(computer)
  const lives = linesOf(stdout).flatMap((line) => {
    const [, pid, path = '', printed = ''] = /^\s*(\d+)\t([^\t]*)(?:\t(.*))?$/.exec(line) ?? []
    // The path is empty for a Live that runs as administrator.
    const program = path.trim()
    const name = program ? win32.basename(program) : printed.trim()
    if (!pid || (name && !isLiveProgram(name))) return []
    return { pid: Number(pid), ...(program && { program }) }
  })
  return byPid(lives)
}

export async function tasklistLives({ platform, env, run }: Commands): Promise<ListedLive[]> {
  if (platform !== 'win32') return []
  const program = system32('tasklist.exe', env)
  const { code, stdout } = await run(program, ['/FO', 'CSV', '/NH'], TASKLIST_TIMEOUT_MS)
  const lives = (code === 0 ? linesOf(stdout) : []).flatMap((line) => {
    const [, name, pid] = /^"([^"]*)","(\d+)"/.exec(line.trim()) ?? []
    return name && isLiveProgram(name) ? { pid: Number(pid) } : []
  })
  return byPid(lives)
}
