// Runs the system's programs. Injected, so that a test can simulate any system.
import { execFile, spawnSync } from 'node:child_process'

export interface CommandOutcome {
  /** Null when the program couldn't be started or didn't end in time. */
  code: number | null
  stdout: string
  stderr?: string
}

/** Never rejects: failures are part of the outcome. */
export type RunCommand = (
  program: string,
  args: readonly string[],
  timeoutMs: number,
) => Promise<CommandOutcome>

export type RunCommandSync = (...command: Parameters<RunCommand>) => CommandOutcome

const MOST_OUTPUT = 16 * 1024 * 1024

export const runCommand: RunCommand = (program, args, timeoutMs) =>
  new Promise((resolve) => {
    const options = { timeout: timeoutMs, maxBuffer: MOST_OUTPUT, windowsHide: true }
    const child = execFile(program, args, options, (_error, stdout, stderr) => {
      resolve({ code: child.exitCode, stdout, stderr })
    })
    child.stdin?.end()
  })

export const runCommandSync: RunCommandSync = (program, args, timeoutMs) => {
  const { status, stdout, error } = spawnSync(program, args, {
    stdio: ['ignore', 'pipe', 'ignore'],
    encoding: 'utf8',
    timeout: timeoutMs,
    killSignal: 'SIGKILL',
    maxBuffer: MOST_OUTPUT,
    windowsHide: true,
  })
  return error ? { code: null, stdout: '' } : { code: status, stdout }
}
