// Only an administrator may write into Windows' VST3 folder, so the Player's own setup program does it,
// with the person's permission.
import { messageOf } from '@vantoro/core'
import { powershell } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { NOT_CARRIED, failed, playerFiles } from './player-files.ts'
import type { PlayerInstallResult, PlayerOperation, PlayerPlace } from './player-files.ts'

const WINDOWS_CANCELLED = 1223
const MOST_ERROR_OUTPUT = 8192

/** A failure's exit code is its family times this, plus Windows' error code. */
const FAMILY_SIZE = 100_000
const SETUP_FAILURES: Readonly<Record<number, string>> = {
  1: 'the installer was started wrongly',
  3: "the file to install is not this Vantoro's player (it couldn't be read, or isn't signed as the installer is)",
  4: "Windows didn't say where the Common Files folder is",
  5: "the VST3 folder couldn't be made",
  6: "the player couldn't be copied into the VST3 folder",
  7: "the copy couldn't take the place of the player that is there",
  8: "the player couldn't be removed",
}

/** PowerShell ends a single-quoted string at a curly quote, too. */
const psQuote = (text: string): string => `'${text.replaceAll(/['\u2018-\u201B]/g, '$&$&')}'`

/** Not `Start-Process`: it replaces the error that tells a refusal from a failure. */
const elevatedScript = (program: string, args: string): string =>
  [
    "$ErrorActionPreference = 'Stop'",
    '$start = New-Object System.Diagnostics.ProcessStartInfo',
    `$start.FileName = ${psQuote(program)}`,
    `$start.Arguments = ${psQuote(args)}`,
    '$start.UseShellExecute = $true',
    "$start.Verb = 'runas'",
    "$start.WindowStyle = 'Hidden'",
    'try { $setup = [System.Diagnostics.Process]::Start($start)',
    '$setup.WaitForExit()',
    'exit $setup.ExitCode } catch { for ($e = $_.Exception; $e; $e = $e.InnerException) { ' +
      `if ($e -is [System.ComponentModel.Win32Exception] -and $e.NativeErrorCode -eq ${WINDOWS_CANCELLED}) ` +
      `{ exit ${WINDOWS_CANCELLED} } }`,
    '[Console]::Error.WriteLine($_.Exception.Message)',
    'exit 1 }',
  ].join('; ')

interface Exit {
  code: number
  stderr: string
}

/** Without a time limit: the person may take any time to answer. */
function runPowerShell(
  script: string,
  { env, spawn }: Pick<Computer, 'env' | 'spawn'>,
): Promise<Exit> {
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script]
  return new Promise<Exit>((resolve, reject) => {
    const child = spawn(powershell(env), args, {
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    })
    let stderr = ''
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (stderr.length < MOST_ERROR_OUTPUT) stderr += text
    })
    child.on('error', reject)
    child.on('close', (code) => resolve({ code: code ?? -1, stderr }))
  }).catch((error: unknown) => ({ code: -1, stderr: messageOf(error) }))
}

function reasonOf({ code, stderr }: Exit): string {
  const unexplained = `the installer ended with ${code}`
  if (code < FAMILY_SIZE) return stderr.trim().split(/\r?\n/)[0] || unexplained
  const [words, rest] = [SETUP_FAILURES[Math.floor(code / FAMILY_SIZE)], code % FAMILY_SIZE]
  if (!words) return unexplained
  return rest > 0 ? `${words} (Windows error ${rest})` : words
}

export async function installWindowsPlayer(
  op: PlayerOperation,
  computer: PlayerPlace & Pick<Computer, 'spawn'>,
): Promise<PlayerInstallResult> {
  const files = playerFiles(computer)
  if (!files?.setup) return NOT_CARRIED
  const args = op === 'install' ? `install "${files.player}"` : op
  const exit = await runPowerShell(elevatedScript(files.setup, args), computer)
  if (exit.code === 0) return { ok: true }
  if (exit.code !== WINDOWS_CANCELLED) return failed(reasonOf(exit))
  return { ok: false, code: 'cancelled', reason: "Windows' permission was not given" }
}
