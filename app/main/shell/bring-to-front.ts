// Brings Live's window to the front on Windows, where only the program in front may give the focus away.
import { messageOf } from '@vantoro/core'
import { powershell } from '../../engine/live/index.ts'
import type { Computer, Environment } from '../../engine/live/index.ts'

const script = (pid: number): string => `
$ErrorActionPreference = 'SilentlyContinue'
Add-Type -Namespace Vantoro -Name Front -MemberDefinition @'
[DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
[DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int command);
[DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
[DllImport("user32.dll")] public static extern IntPtr GetLastActivePopup(IntPtr window);
'@
$process = Get-Process -Id ${pid}
if ($process -and $process.MainWindowHandle -ne [IntPtr]::Zero) {
  $main = $process.MainWindowHandle
  if ([Vantoro.Front]::IsIconic($main)) { [void][Vantoro.Front]::ShowWindow($main, 9) }
  $top = [Vantoro.Front]::GetLastActivePopup($main)
  if ($top -eq [IntPtr]::Zero) { $top = $main }
  [void][Vantoro.Front]::SetForegroundWindow($top)
}
`

export function frontCommand(
  pid: number,
  platform: NodeJS.Platform,
  env: Environment,
): { program: string; args: string[] } | null {
  if (platform !== 'win32' || !Number.isInteger(pid) || pid <= 0) return null
  const encoded = Buffer.from(script(pid), 'utf16le').toString('base64')
  return {
    program: powershell(env),
    args: ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-EncodedCommand', encoded],
  }
}

export function bringToFront(
  pid: number,
  warn: (message: string) => void,
  { platform, env, spawn }: Pick<Computer, 'platform' | 'env' | 'spawn'>,
): void {
  const command = frontCommand(pid, platform, env)
  if (!command) return
  const failed = (error: unknown): void =>
    warn(`couldn't bring Live to the front: ${messageOf(error)}`)
  try {
    spawn(command.program, command.args, { windowsHide: true, stdio: 'ignore' })
      .on('error', failed)
      .unref()
  } catch (error) {
    failed(error)
  }
}
