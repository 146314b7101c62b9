// The folders that sessions' Sets are written into.
import { readdir, rm, rmdir, statfs } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { errorCode } from '@vantoro/core'
import { writeProbe } from '../../live/index.ts'
import type { Computer, Registry } from '../../live/index.ts'
import { windowsDocuments } from '../lives/index.ts'
import { PROJECT_INFO } from './place-set.ts'

const SETS_FOLDER = 'Vantoro'
export const SET_NEED_MIN = 64 * 2 ** 20

type Home = Registry & Pick<Computer, 'homeDir'>

export async function documentsFolder(computer: Home): Promise<string> {
  const given = computer.env.KESTRIN_DOCUMENTS?.trim()
  if (given) return resolve(given)
  return (await windowsDocuments(computer)) ?? join(computer.homeDir, 'Documents')
}

export async function setsFolder(setting: string | undefined, computer: Home): Promise<string> {
  const given = setting?.trim()
  return given ? resolve(given) : join(await documentsFolder(computer), SETS_FOLDER)
}

/** Null when a Set of `need` bytes can be written there. */
export async function folderTakes(
  folder: string,
  need: number,
  { clock, diskSpace = freeSpace }: Pick<Computer, 'clock'> & { diskSpace?: typeof freeSpace },
): Promise<'folder' | 'space' | null> {
  const error = await writeProbe(folder, { clock })
  if (error !== null) return errorCode(error) === 'ENOSPC' ? 'space' : 'folder'
  const { free } = await diskSpace(folder).catch(() => ({ free: Infinity }))
  return free < Math.max(need, SET_NEED_MIN) ? 'space' : null
}

async function freeSpace(folder: string): Promise<{ free: number }> {
  const { bavail, bsize } = await statfs(folder)
  return { free: bavail * bsize }
}

/** Removes a project folder that holds nothing of the person's. Never fails. */
export async function dropEmptyProject(folder: string): Promise<void> {
  try {
    const isLives = (name: string): boolean =>
      name === PROJECT_INFO || name.toLowerCase() === 'desktop.ini'
    if ((await readdir(folder)).every(isLives)) await rm(folder, { recursive: true })
  } catch {
    await rmdir(folder).catch(() => {})
  }
}
