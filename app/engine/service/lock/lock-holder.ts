// Who holds the app lock, seen from another process, and how that one is asked to stop.
import { join } from 'node:path'
import { isPlainObject, pause, timeoutSignal } from '@vantoro/core'
import { readJson } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

const PING_TIMEOUT_MS = 1500
const TAKEOVER_TIMEOUT_MS = 20_000
const STOP_POLL_MS = 100
/** For so long a lock without a control server belongs to a holder that is still starting. */
const STARTING_MS = 10_000

export type LockComputer = Pick<
  Computer,
  'dataDir' | 'pid' | 'platform' | 'clock' | 'fetch' | 'processExists' | 'randomBytes'
>

export interface LockRecord {
  pid: number
  /** What holds it: "desktop" for the app. */
  command: string
  startedAt: number
  control?: { port: number; token: string }
}

export const lockFile = ({ dataDir }: LockComputer): string => join(dataDir, 'app.lock')
export const statusFile = ({ dataDir }: LockComputer): string => join(dataDir, 'status.json')

export async function readLock(computer: LockComputer): Promise<LockRecord | null> {
  const stored = await readJson(lockFile(computer))
  if (!isPlainObject(stored)) return null
  const { pid, command, startedAt, control } = stored
  if (typeof pid !== 'number' || typeof command !== 'string') return null
  const { port, token } = isPlainObject(control) ? control : { port: null, token: null }
  return {
    pid,
    command,
    startedAt: typeof startedAt === 'number' ? startedAt : 0,
    ...(typeof port === 'number' && typeof token === 'string' && { control: { port, token } }),
  }
}

/** The holder, when it is another process and answers. */
export async function runningApp(computer: LockComputer): Promise<LockRecord | null> {
  const holder = await readLock(computer)
  if (!holder || holder.pid === computer.pid || !computer.processExists(holder.pid)) return null
  const runs = holder.control
    ? await ask(holder, 'GET', '/ping', computer)
    : computer.clock.now() - holder.startedAt < STARTING_MS
  return runs ? holder : null
}

export async function runningStatus(
  computer: LockComputer,
): Promise<{ app: LockRecord; status: Record<string, unknown> | null } | null> {
  const app = await runningApp(computer)
  if (!app) return null
  const status = await readJson(statusFile(computer))
  return { app, status: isPlainObject(status) && status.pid === app.pid ? status : null }
}

/** Resolves when the holder has ended or given the lock up. */
export async function stopRunning(holder: LockRecord, computer: LockComputer): Promise<void> {
  const { pid } = holder
  const { clock } = computer
  if (!(await ask(holder, 'POST', '/stop', computer))) {
    throw new Error(
      `Could not ask the running Vantoro (process ${pid}) to stop. Stop it with Ctrl+C in its window.`,
    )
  }
  const deadline = clock.monotonic() + TAKEOVER_TIMEOUT_MS
  while (computer.processExists(pid) && (await readLock(computer))?.pid === pid) {
    if (clock.monotonic() > deadline)
      throw new Error(`Vantoro (process ${pid}) did not stop in time.`)
    await pause(clock, STOP_POLL_MS)
  }
}

async function ask(
  { control }: LockRecord,
  method: string,
  path: string,
  { fetch, clock }: LockComputer,
) {
  if (!control) return false
  try {
    const response = await fetch(`http://127.0.0.1:${control.port}${path}`, {
      method,
      headers: { Authorization: `Bearer ${control.token}` },
      signal: timeoutSignal(clock, PING_TIMEOUT_MS),
    })
    await response.body?.cancel()
    return response.ok
  } catch {
    return false
  }
}
