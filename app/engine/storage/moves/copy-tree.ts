// Copies a storage folder's files. The originals are removed afterwards, so every copy is flushed, and
// a folder that can't be read fails the work instead of counting as empty.
import { randomBytes } from 'node:crypto'
import { copyFile, mkdir, open, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { removeWhenFree, renameWithRetry } from '../../live/index.ts'
import { ignore, present, walkWhole } from '../disk/index.ts'
import type { WalkedFile } from '../disk/index.ts'
import { MARKER, isProbeFile } from '../place/index.ts'

const UNFINISHED = /\.(?:part|tmp)$/i

/** The marker stays with its folder. */
export const filesToCarry = async (dir: string): Promise<WalkedFile[]> =>
  (await walkWhole(dir)).filter(({ rel }) => rel !== MARKER && !isProbeFile(rel))

async function copyFlushed({ path, mtimeMs }: WalkedFile, to: string): Promise<void> {
  await copyFile(path, to)
  // The cleanup goes by a file's age.
  await utimes(to, mtimeMs / 1000, mtimeMs / 1000).catch(ignore)
  // A read-only file can't be opened for flushing.
  await using copy = await open(to, 'r+').catch(ignore)
  await copy?.sync()
}

/** Into a folder in use, where half a file must never stand under its name. */
export async function copyAtomically(file: WalkedFile, to: string): Promise<void> {
  const temporary = `${to}.0.${randomBytes(4).toString('hex')}.kestrin.tmp`
  await mkdir(dirname(to), { recursive: true })
  try {
    await copyFlushed(file, temporary)
    await renameWithRetry(temporary, to)
  } finally {
    await removeWhenFree(temporary)
  }
}

export async function copyTree(
  files: WalkedFile[],
  to: string,
  copied?: (file: WalkedFile) => Promise<void>,
): Promise<void> {
  const made = new Set([to])
  // One level at a time: `to` itself must not be made anew when its drive is pulled out.
  const makeFolder = async (folder: string): Promise<void> => {
    if (made.has(folder)) return
    await makeFolder(dirname(folder))
    if (!(await present(folder))) await mkdir(folder)
    made.add(folder)
  }
  for (const file of files) {
    const copy = join(to, file.rel)
    await makeFolder(dirname(copy))
    try {
      await copyFlushed(file, copy)
    } catch (error) {
      // A file that was cleaned up meanwhile needs no copy; the comparison notices a lost drive.
      if (await present(file.path)) throw error
    }
    await copied?.(file)
  }
}

/** The files without a copy of their size. Those that are being written go on from whatever was copied. */
export async function notCopied(from: string, to: string): Promise<WalkedFile[]> {
  const sizes = new Map((await walkWhole(to)).map(({ rel, size }) => [rel, size]))
  return (await filesToCarry(from)).filter(
    ({ rel, size }) => sizes.get(rel) !== size && !UNFINISHED.test(rel),
  )
}
