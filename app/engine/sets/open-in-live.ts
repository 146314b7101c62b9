// Asks the Live that is running, and no other installed one, to open a Set.
import { messageOf, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { Computer } from '../live/index.ts'
import { appOfProgram, macAppOf, startDetached } from '../setup/index.ts'

export class LiveProgramUnknownError extends Error {
  override readonly name = 'LiveProgramUnknownError'

  constructor() {
    super("which Ableton Live to open it in isn't known")
  }
}

function reopenCommand(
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
    await startDetached(command, computer)
  } catch (error) {
    log.warn("Live couldn't be asked to open a Set", { error: messageOf(error) })
    throw error
  }
}
