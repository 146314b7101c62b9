// Copies of a person's Set, made before the app changes or replaces it.
import { existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises'
import { extname, join, parse, resolve } from 'node:path'
import { removeWhenFree, renameWithRetry, sha256Hex } from '../live/index.ts'
import type { Computer } from '../live/index.ts'

type BackupKind = 'original' | 'merge'

/** Counted apart, so that a day of merges never pushes out the Set as the person brought it. */
const KEEP_ORIGINALS = 10
const KEEP_MERGES = 20
const MOST_PER_MILLISECOND = 1000

export const backupRoot = ({ dataDir }: Pick<Computer, 'dataDir'>): string =>
  join(dataDir, 'backups')

export function setBackupDir(
  setPath: string,
  root: string,
  { platform }: Pick<Computer, 'platform'>,
): string {
  const absolute = resolve(setPath)
  const ignoresCase = platform === 'win32' || platform === 'darwin'
  const hash = sha256Hex(ignoresCase ? absolute.toLowerCase() : absolute)
  const name = parse(setPath)
    .name.replace(/[^\w .()-]+/g, '_')
    .slice(0, 60)
  return join(root, `${name}-${hash.slice(0, 8)}`)
}

/** Gives the copy's path. */
export async function backupSet(
  path: string,
  { original = false, root }: { original?: boolean; root?: string | undefined },
  computer: Computer,
): Promise<string> {
  const folder = setBackupDir(path, root ?? backupRoot(computer), computer)
  await mkdir(folder, { recursive: true })
  const stamp = new Date(computer.clock.now()).toISOString().replace(/[:.]/g, '-')
  const copy = freeName(
    folder,
    stamp,
    `${original ? 'original' : 'merge'}${extname(path) || '.als'}`,
  )
  const part = `${copy}.part`
  try {
    await copyFile(path, part)
    await renameWithRetry(part, copy, computer)
  } finally {
    await removeWhenFree(part, computer)
  }
  await prune(folder, 'original', KEEP_ORIGINALS)
  await prune(folder, 'merge', KEEP_MERGES)
  return copy
}

function freeName(folder: string, stamp: string, ending: string): string {
  for (let n = 0; n < MOST_PER_MILLISECOND; n++) {
    const suffix = n === 0 ? '' : `-${String(n).padStart(3, '0')}`
    const path = join(folder, `${stamp}${suffix} ${ending}`)
    if (!existsSync(path)) return path
  }
  throw new Error(`too many backups of the Set at ${stamp}`)
}

/** The names begin with their time, so the oldest sort first. */
export async function prune(folder: string, kind: BackupKind, keep: number): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.includes(` ${kind}.`)).sort()
  for (const name of names.slice(0, Math.max(0, names.length - keep))) {
    await rm(join(folder, name), { force: true })
  }
}
