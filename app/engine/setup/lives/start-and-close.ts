// Starting Live, and asking it to close. Live is never ended by force: its Set may not be saved.
import { once } from 'node:events'
import { isPlainObject, messageOf, parseJson } from '@vantoro/core'
import { LIVE_PROGRAM, runHelper, system32, takesHelper } from '../../live/index.ts'
import type { Computer, Environment } from '../../live/index.ts'
import { appOfProgram, macAppName, macAppOf } from './mac-app.ts'

const TASKKILL_TIMEOUT_MS = 15_000
const NO_SUCH_PROCESS = 128
const WINDOW_TIMEOUT_MS = 5000
const CLOSE_AGAIN = { afterBoxMs: 4000, times: 3 } as const

export class LiveCloseError extends Error {
  override readonly name = 'LiveCloseError'
}

export interface Command {
  cmd: string
  args: string[]
}

interface LiveToClose {
  pid?: number | undefined
  program?: string | undefined
}

/** Fulfilled once the process exists; it outlives the engine. */
export async function startDetached(
  { cmd, args }: Command,
  { spawn }: Pick<Computer, 'spawn'>,
): Promise<void> {
  const child = spawn(cmd, args, { detached: true, stdio: 'ignore' })
  child.unref()
  await once(child, 'spawn')
}

export function startLive(
  program: string,
  set: string | undefined,
  computer: Pick<Computer, 'platform' | 'spawn'>,
): Promise<void> {
  const args = set ? [set] : []
  return startDetached(
    computer.platform === 'darwin'
      ? { cmd: 'open', args: ['-a', appOfProgram(program) ?? program, ...args] }
      : { cmd: program, args },
    computer,
  )
}

export function closeCommand(
  { pid, program }: LiveToClose,
  platform: NodeJS.Platform,
  env: Environment,
): Command | undefined {
  if (platform === 'win32' && pid !== undefined && Number.isInteger(pid) && pid > 0) {
    return { cmd: system32('taskkill.exe', env), args: ['/PID', String(pid)] }
  }
  const name = platform === 'darwin' && program ? macAppName(program) : undefined
  if (!name) return undefined
  return { cmd: 'osascript', args: ['-e', `quit app "${name.replaceAll(/["\\]/g, '\\$&')}"`] }
}

/** Fulfilled once Live was asked. Throws a `LiveCloseError`. */
export async function closeLive(
  { pid, program }: LiveToClose,
  computer: Pick<Computer, 'platform' | 'env' | 'run' | 'spawn'>,
): Promise<void> {
  const { platform, env, run } = computer
  if (platform === 'darwin') program ||= await macAppOf(pid, computer)
  const command = closeCommand({ pid, program }, platform, env)
  if (!command) throw new LiveCloseError("which Live to close isn't known")
  if (platform === 'darwin') {
    // osascript waits for as long as Live asks whether to save.
    return startDetached(command, computer).catch((error: unknown) => {
      throw new LiveCloseError(messageOf(error))
    })
  }
  const { code, stdout, stderr = '' } = await run(command.cmd, command.args, TASKKILL_TIMEOUT_MS)
  if (code === 0 || code === NO_SUCH_PROCESS) return
  const said = `${stderr} ${stdout}`.replaceAll(/\s+/g, ' ').trim()
  throw new LiveCloseError(
    said || (code === null ? "taskkill didn't answer" : `taskkill ended with code ${code}`),
  )
}

export interface LiveWindow {
  main: boolean
  /** False while a dialog box of Live's is up. */
  enabled: boolean
  asked: boolean
}

/** Asks about Live's main window, or asks that window to close. Only on Windows. */
export async function liveWindow(
  pid: number,
  close: boolean,
  computer: Pick<Computer, 'platform' | 'env' | 'clock' | 'spawn'>,
): Promise<LiveWindow | undefined> {
  const helper = takesHelper(computer.platform, computer)
  if (helper === null) return undefined
  const args = [close ? 'close' : 'window', String(pid), LIVE_PROGRAM]
  const answer = parseJson(
    await runHelper(helper, args, WINDOW_TIMEOUT_MS, computer).catch(() => ''),
  )
  if (!isPlainObject(answer) || answer.ok !== true) return undefined
  return {
    main: answer.main === true,
    enabled: answer.enabled === true,
    asked: answer.asked === true,
  }
}

/** A dialog box that is up when Live is asked to close swallows the request. */
export interface CloseWatch {
  boxSeen: boolean
  /** When the box was first seen gone; 0 for not yet. */
  goneAt: number
  asked: number
}

export const newCloseWatch = (): CloseWatch => ({ boxSeen: false, goneAt: 0, asked: 0 })

/** Notes the window's state in the watch, and tells whether to ask Live again now. */
export function closeAgainNow(
  watch: CloseWatch,
  window: LiveWindow | undefined,
  now: number,
): boolean {
  if (!window?.main) return false
  if (!window.enabled) {
    watch.boxSeen = true
    watch.goneAt = 0
    return false
  }
  if (!watch.boxSeen || watch.asked >= CLOSE_AGAIN.times) return false
  watch.goneAt ||= now
  return now - watch.goneAt >= CLOSE_AGAIN.afterBoxMs
}

export function closeAskedAgain(watch: CloseWatch): void {
  watch.asked++
  watch.boxSeen = false
  watch.goneAt = 0
}
