// Searches of Live's folders never fail: what can't be read counts as not there.
import { copyFile, readFile, readdir } from 'node:fs/promises'
import { whileHeld } from '@vantoro/core'
import { replaceFile } from '../live/index.ts'
import type { Computer } from '../live/index.ts'

export const listFolder = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])

export const readTextIfThere = (path: string): Promise<string | undefined> =>
  readFile(path, 'utf8').catch(() => undefined)

/** Replaces one of Live's own files, after a copy of it was made. */
export async function replaceWithBackup(
  path: string,
  backup: string,
  data: string | Uint8Array,
  { clock }: Pick<Computer, 'clock'>,
): Promise<void> {
  await whileHeld(() => copyFile(path, backup), { clock })
  await replaceFile(path, data, undefined, { clock })
}
