// Asks the Live that is running, and no other installed one, to open a Set.
import { once } from 'node:events'
import { messageOf, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { Computer } from '../live/index.ts'

const PS_TIMEOUT_MS = 5000
const BUNDLE = '.app'

export class LiveProgramUnknownError extends Error {
  override readonly name = 'LiveProgramUnknownError'

  constructor() {
    super("which Ableton Live to open it in isn't known")
  }
}

/** The macOS app bundle that a program lies in. */
export function appOfProgram(program: string | undefined): string | undefined {
  const at = program?.indexOf(`${BUNDLE}/`) ?? -1
  return at > 0 ? program?.slice(0, at + BUNDLE.length) : undefined
}

export async function macAppOf(
  pid: number | undefined,
  { run }: Pick<Computer, 'run'>,
): Promise<string | undefined> {
  if (!pid) return undefined
  const { code, stdout } = await run('ps', ['-p', String(pid), '-o', 'comm='], PS_TIMEOUT_MS)
  return code === 0 ? appOfProgram(stdout.trim()) : undefined
}

export function reopenCommand(
  path: string,
  platform: NodeJS.Platform,
  { program, app }: { program?: string | undefined; app?: string | undefined },
): { cmd: string; args: string[] } | null {
  if (platform === 'win32' && program) return { cmd: program, args: [path] }
  if (platform === 'darwin' && app) return { cmd: 'open', args: ['-a', app, path] }
  return null
}

/** Fulfilled once the command has started. */
export async function openInLive(
  path: string,
  { program, pid }: { program?: string | undefined; pid?: number | undefined },
  computer: Pick<Computer, 'platform' | 'run' | 'spawn'>,
  log: Logger = noopLogger,
): Promise<void> {
  const { platform } = computer
  const app =
    platform === 'darwin' ? (appOfProgram(program) ?? (await macAppOf(pid, computer))) : undefined
  const command = reopenCommand(path, platform, { program, app })
  if (!command) {
    log.warn("Live can't be asked to open a Set: its program isn't known")
    throw new LiveProgramUnknownError()
  }
  log.info('asked Live to open a Set', { program: app ?? program, set: path })
  try {
    const child = computer.spawn(command.cmd, command.args, { detached: true, stdio: 'ignore' })
    child.unref()
    await once(child, 'spawn')
  } catch (error) {
    log.warn("Live couldn't be asked to open a Set", { error: messageOf(error) })
    throw error
  }
}
