// Whether a drive may come and go, and where its folders are when it returns under another name.
import { realpath } from 'node:fs/promises'
import { posix, win32 } from 'node:path'
import { powershell } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { listFolder } from '../../setup/index.ts'
import { ignore } from '../disk/index.ts'
import { driveOf } from './drives.ts'

export type DriveKind = 'network' | 'removable' | 'fixed' | 'unknown'

const ASK_MS = 8000
const MAC_VOLUME = /^(\/Volumes\/[^/]+)(\/.*)?$/

export async function driveKindOf(
  path: string,
  computer: Pick<Computer, 'platform' | 'env' | 'run'>,
): Promise<DriveKind> {
  const { platform } = computer
  if (platform === 'win32') return windowsKind(win32.resolve(path), computer)
  const absolute = posix.resolve(path)
  if (platform !== 'darwin')
    return /^\/(?:media|run\/media|mnt)\//.test(absolute) ? 'removable' : 'unknown'
  const [, volume] = MAC_VOLUME.exec(absolute) ?? []
  // The start-up disk is listed among the volumes too, as a link to the root.
  return !volume || (await realpath(volume).catch(ignore)) === '/' ? 'fixed' : 'removable'
}

async function windowsKind(
  path: string,
  { env, run }: Pick<Computer, 'env' | 'run'>,
): Promise<DriveKind> {
  if (path.startsWith('\\\\')) return 'network'
  const [, letter] = /^([a-z]):/i.exec(path) ?? []
  if (!letter) return 'unknown'
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command']
  const { code, stdout } = await run(powershell(env), [...args, script(letter)], ASK_MS)
  const kind = code === 0 && stdout.trim().split('\n').at(-1)?.trim()
  return kind === 'removable' || kind === 'network' || kind === 'fixed' ? kind : 'unknown'
}

// A USB disk calls itself fixed; only its bus tells.
const script = (letter: string): string =>
  [
    "$ErrorActionPreference = 'SilentlyContinue'",
    `$l = Get-CimInstance Win32_LogicalDisk | Where-Object DeviceID -eq '${letter}:'`,
    "if ($l.DriveType -eq 4) { 'network'; exit 0 }",
    "if ($l.DriveType -eq 2) { 'removable'; exit 0 }",
    `$p = Get-Partition -DriveLetter ${letter}`,
    "if (-not $p) { if ($l) { 'fixed' } else { 'unknown' }; exit 0 }",
    '$bus = [string](Get-Disk -Number $p.DiskNumber).BusType',
    "if ('USB', 'SD', 'MMC', '1394' -contains $bus) { 'removable' } else { 'fixed' }",
  ].join('; ')

export function driveQuestion(path: string, kind: DriveKind, platform: NodeJS.Platform): string {
  const { name } = driveOf(path, platform)
  const removable =
    platform === 'darwin' ? `“${name}” is an external drive` : `${name} is a removable drive`
  const what = kind === 'network' ? `${name} is a network drive` : removable
  return `${what}. While it isn't connected, Vantoro can't open sessions. Move there anyway?`
}

/** The same path on another drive letter; null for a path without one. */
export function onLetter(path: string, letter: string): string | null {
  if (!/^[a-z]:(?:\\|$)/i.test(path)) return null
  return `${letter.toUpperCase()}:${path.slice(2) || '\\'}`
}

/** The same path on each other volume of a Mac. */
export async function onOtherVolumes(path: string): Promise<string[]> {
  const [, own, rest = ''] = MAC_VOLUME.exec(path) ?? []
  if (!own) return []
  const volumes = (await listFolder('/Volumes')).map((name) => `/Volumes/${name}`)
  return volumes.filter((volume) => volume !== own).map((volume) => volume + rest)
}
