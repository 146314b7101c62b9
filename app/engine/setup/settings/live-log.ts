// Live's "Log.txt": the only place that tells what a closed Live had open, and why a start went wrong.
// Only its end is read, since Live never shortens it.
import { open, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileExists } from '../../live/index.ts'
import { listFolder } from '../disk.ts'
import type { LiveInstall } from '../lives/index.ts'
import { STARTED, lastLiveRun, lastSaidSlots } from './live-run.ts'
import type { LiveRun } from './live-run.ts'
import type { SurfaceSlot } from './slot-bytes.ts'

export const LOG_TAIL = 4_000_000
const LOADING = 'Loading document'
const LOADED_SET = /Loading document "([^"\r\n]*\.[aA][lL][sS])"/g
const EXCHANGED = 'Begin ExchangeDocument'
const EXCHANGED_WITHIN = 20_000
const TEMPLATES = ['\\resources\\core library\\', '\\preferences\\basefiles\\']
const CORE_LIBRARY = /Core Library Slice dir: \[([^\]]*)\]/g

/** By preferences folder. */
export type LogSizes = ReadonlyMap<string, number>

const logOf = (prefsDir: string): string => join(prefsDir, 'Log.txt')
const statLog = (prefsDir: string) => stat(logOf(prefsDir)).catch(() => undefined)

async function readLogFrom(prefsDir: string, offset: number): Promise<string | undefined> {
  try {
    await using file = await open(logOf(prefsDir))
    const { size } = await file.stat()
    // A log that is shorter than the offset is a new one.
    const from = Math.max(offset > size ? 0 : offset, size - LOG_TAIL)
    const bytes = Buffer.alloc(size - from)
    const { bytesRead } = await file.read(bytes, 0, bytes.length, from)
    return bytes.toString('utf8', 0, bytesRead)
  } catch {
    return undefined
  }
}

export const logTail = (prefsDir: string): Promise<string | undefined> => readLogFrom(prefsDir, 0)

/** Live also loads Sets that it only takes tracks from, and its own templates. */
export async function setFromLog(text: string): Promise<string | undefined> {
  const opened = [...text.matchAll(LOADED_SET)].findLast(({ 0: line, 1: path, index }) => {
    const folded = path!.replaceAll('/', '\\').toLowerCase()
    if (TEMPLATES.some((folder) => folded.includes(folder))) return false
    const from = index + line.length
    const [following] = text.slice(from, from + EXCHANGED_WITHIN).split(LOADING, 1)
    return following!.includes(EXCHANGED)
  })?.[1]
  return opened !== undefined && (await fileExists(opened)) ? opened : undefined
}

/** That of a Live which runs is the one that it has opened since its start, if any. */
export async function lastOpenedSet(
  prefsDir: string,
  liveRuns: boolean,
): Promise<string | undefined> {
  const text = (await logTail(prefsDir)) ?? ''
  return setFromLog(liveRuns ? text.split(STARTED).at(-1)! : text)
}

/** On Windows the program lies beside the folder that holds the Core Library. */
export async function programFromLog(prefsDir: string): Promise<string | undefined> {
  const text = (await logTail(prefsDir)) ?? ''
  const library = [...text.matchAll(CORE_LIBRARY)].at(-1)?.[1]?.trim()
  if (!library) return undefined
  const folder = join(dirname(dirname(library.replace(/[/\\]+$/, ''))), 'Program')
  const programs = (await listFolder(folder)).filter((name) =>
    /^Ableton Live\b.*\.exe$/i.test(name),
  )
  return programs.length === 1 ? join(folder, programs[0]!) : undefined
}

export async function lastLoggedLive(
  installs: readonly LiveInstall[],
): Promise<LiveInstall | undefined> {
  let last: { install: LiveInstall; at: number } | undefined
  for (const install of installs) {
    const at = (await statLog(install.prefsDir))?.mtimeMs
    if (at !== undefined && (!last || at > last.at)) last = { install, at }
  }
  return last?.install
}

export const slotsSaidLast = async (prefsDir: string): Promise<SurfaceSlot[] | undefined> =>
  lastSaidSlots((await logTail(prefsDir)) ?? '')

export async function logSizes(prefsDirs: readonly string[]): Promise<LogSizes> {
  const sizes = new Map<string, number>()
  for (const prefsDir of prefsDirs) sizes.set(prefsDir, (await statLog(prefsDir))?.size ?? 0)
  return sizes
}

/** The newest start that was logged after the logs had these sizes. */
export async function runSince(
  sizes: LogSizes,
): Promise<{ prefsDir: string; run: LiveRun } | undefined> {
  let newest: { prefsDir: string; run: LiveRun } | undefined
  for (const [prefsDir, size] of sizes) {
    const run = lastLiveRun((await readLogFrom(prefsDir, size)) ?? '')
    if (run && (!newest || run.startedMs > newest.run.startedMs)) newest = { prefsDir, run }
  }
  return newest
}
