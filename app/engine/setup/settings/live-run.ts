// One start of Live as its log tells it, and what kept the script from connecting in it.
import type { SurfaceSlot } from './slot-bytes.ts'
import { isOurSurface } from './surfaces.ts'

const MAX_ERRORS = 3
const MAX_ERROR_LINES = 14
const SETUP_WAIT = { liveMs: 120_000, scriptMs: 30_000, connectMs: 30_000 } as const

const STAMP = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d+))?(?=: )/
export const STARTED = /: info: Started: Live\b(?: (\d+(?:\.\d+)*(?:[ab]\d+)?))?/
const PID = /: info: Init: Pid: (\d+)/
const FIRST_INSTANCE = /Start as first instance: (yes|no)/
const LISTING = ': info: AMidiIO: Midi Remote Scripts:'
const SLOT = /^\s+MidiRemoteScript \d+ \[Control Surface="(.*)" Input="(.*)" Output="(.*)"\]/
const SCRIPT_STARTS = '(KestrinSurface) Initializing'
const BRIDGE_LISTENS = 'Kestrin [info] bridge listening on '
const ERROR_OUTPUT = /: error: RemoteScriptError: ?(.*)/s
const BEFORE_TRACEBACK = /(?=Traceback \(most recent call last\):)/

export interface LiveRun {
  /** The time stamp, as the log writes it. */
  started: string
  /** 0 when it can't be read. */
  startedMs: number
  version: string | undefined
  pid?: number | undefined
  firstInstance?: boolean | undefined
  /** The slots that Live read from its settings, and when. */
  surfaces?: SurfaceSlot[]
  surfacesMs?: number | undefined
  lastSurfaces?: SurfaceSlot[]
  /** When the script began to start. */
  scriptMs?: number | undefined
  bridgeListening: boolean
  errors: string[]
}

export interface SetupProblem {
  code: 'live_not_started' | 'not_chosen' | 'script_failed' | 'script_missing' | 'not_connected'
  detail: string
}

const linesOf = (text: string): string[] => text.split(/\r?\n/)

/** The log's stamps are in local time. */
function timeOf(line: string): number | undefined {
  const [, seconds, fraction = ''] = STAMP.exec(line) ?? []
  const ms = Date.parse(`${seconds}.${fraction.slice(0, 3).padEnd(3, '0')}`)
  return seconds === undefined || Number.isNaN(ms) ? undefined : ms
}

/** The slots of the listing that begins in this line, if one does. */
function listingAt(lines: readonly string[], at: number): SurfaceSlot[] | undefined {
  if (!lines[at]!.includes(LISTING)) return undefined
  const slots: SurfaceSlot[] = []
  for (let match; (match = SLOT.exec(lines[at + 1 + slots.length] ?? ''));) {
    slots.push({ script: match[1]!, input: match[2]!, output: match[3]! })
  }
  return slots.length > 0 ? slots : undefined
}

export function lastSaidSlots(text: string): SurfaceSlot[] | undefined {
  const lines = linesOf(text)
  for (let at = lines.length - 1; at >= 0; at--) {
    const slots = listingAt(lines, at)
    if (slots) return slots
  }
  return undefined
}

/** The script's tracebacks among the error output of all scripts, which Live logs piece by piece. */
function scriptErrors(lines: readonly string[]): string[] {
  const outputs: string[] = []
  let open = false
  for (const line of lines) {
    const piece: string | undefined =
      ERROR_OUTPUT.exec(line)?.[1] ?? (open && !line.trim() ? '\n' : undefined)
    if (piece !== undefined) outputs.push((open ? outputs.pop()! : '') + piece)
    open = piece !== undefined
  }
  return outputs
    .flatMap((output) => output.split(BEFORE_TRACEBACK))
    .filter((error) => /Vantoro|Kestrin/.test(error))
    .slice(0, MAX_ERRORS)
    .map(shortened)
}

function shortened(error: string): string {
  const lines = error
    .trim()
    .split('\n')
    .map((line) => line.trimEnd())
  if (lines.length > MAX_ERROR_LINES) lines.splice(1, lines.length - MAX_ERROR_LINES + 1, '...')
  return lines.join('\n')
}

export function lastLiveRun(text: string): LiveRun | undefined {
  const all = linesOf(text)
  const from = all.findLastIndex((line) => STARTED.test(line))
  if (from < 0) return undefined
  const [start, lines] = [all[from]!, all.slice(from + 1)]
  const first = (pattern: RegExp): string | undefined =>
    pattern.exec(lines.find((line) => pattern.test(line)) ?? '')?.[1]
  const [pid, firstInstance] = [first(PID), first(FIRST_INSTANCE)]
  const run: LiveRun = {
    started: STAMP.exec(start)?.[0] ?? '',
    startedMs: timeOf(start) ?? 0,
    version: STARTED.exec(start)?.[1],
    pid: pid === undefined ? undefined : Number(pid),
    firstInstance: firstInstance === undefined ? undefined : firstInstance === 'yes',
    scriptMs: timeOf(lines.find((line) => line.includes(SCRIPT_STARTS)) ?? ''),
    bridgeListening: lines.some((line) => line.includes(BRIDGE_LISTENS)),
    errors: scriptErrors(lines),
  }
  for (const [at, line] of lines.entries()) {
    const slots = listingAt(lines, at)
    if (!slots) continue
    if (!run.surfaces) [run.surfaces, run.surfacesMs] = [slots, timeOf(line)]
    run.lastSurfaces = slots
  }
  return run
}

/** `since`: when Live was started. `run`: the start that its log shows since then. */
export function setupProblem({
  since,
  now,
  run,
}: {
  since: number
  now: number
  run: LiveRun | undefined
}): SetupProblem | undefined {
  const overdue = (code: SetupProblem['code'], from: number, waitMs: number) =>
    now - from > waitMs ? { code, detail: '' } : undefined
  if (!run) return overdue('live_not_started', since, SETUP_WAIT.liveMs)
  const scripts = run.surfaces?.map(({ script }) => script)
  if (!scripts) return undefined
  if (!scripts.some(isOurSurface)) {
    const who = run.version ? `Live ${run.version}` : 'Live'
    return {
      code: 'not_chosen',
      detail: `${who} read its Control Surfaces as ${scripts.join(', ')}`,
    }
  }
  const [error] = run.errors
  if (error !== undefined) return { code: 'script_failed', detail: error }
  if (run.scriptMs === undefined) {
    return overdue('script_missing', run.surfacesMs ?? run.startedMs, SETUP_WAIT.scriptMs)
  }
  if (!run.bridgeListening) return undefined
  return overdue('not_connected', run.scriptMs, SETUP_WAIT.connectMs)
}
