// Live loads a blob only from a file: these are the files for blobs that came inside the document, and
// the empty one.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { BlobRef } from '../../../context/index.ts'
import { sha256Hex } from '../../../live/index.ts'
import { removeNow } from '../disk.ts'
import type { ManagerContext } from '../manager-parts.ts'

export const INLINE_BLOB_BYTES = 8192
const INLINE_KEPT = 64
const EMPTY_NAME = 'empty blob.bin'

/** The bytes that the reference carries, if they are of its size. */
export function inlineBytes({ data, size }: BlobRef): Buffer | null {
  const bytes = typeof data === 'string' ? Buffer.from(data, 'base64') : null
  return bytes?.length === size ? bytes : null
}

export class BlobInputs {
  private readonly ctx: ManagerContext
  private readonly folder: string
  /** Paths, the oldest first. */
  private readonly written = new Set<string>()

  constructor(ctx: ManagerContext, folder: string) {
    this.ctx = ctx
    this.folder = folder
    if (!ctx.computer.folders.folderKnownOut(folder)) removeNow(join(folder, 'in'))
  }

  /** Null when the reference doesn't carry the blob, or it can't be written. */
  inlineFile(ref: BlobRef): string | null {
    const path = join(this.folder, 'in', `${ref.sha256}.bin`)
    const bytes = ref.size <= INLINE_BLOB_BYTES && inlineBytes(ref)
    if (!bytes) return null
    try {
      this.ctx.computer.folders.assertFolderKnownIn(this.folder)
      if (this.written.has(path) && existsSync(path)) return path
      if (sha256Hex(bytes) !== ref.sha256) return null
      write(path, bytes)
    } catch {
      return null
    }
    this.written.delete(path)
    this.written.add(path)
    for (const oldest of this.written) {
      if (this.written.size <= INLINE_KEPT) break
      this.written.delete(oldest)
      removeNow(oldest)
    }
    return path
  }

  /** Emptying a blob needs nothing of the storage folder, so it doesn't wait for it. */
  emptyFile(): string | null {
    const { computer } = this.ctx
    try {
      computer.folders.assertFolderKnownIn(this.folder)
      return write(join(this.folder, 'empty', EMPTY_NAME), '')
    } catch {
      // Whatever the error: the drive may have gone before its watcher has noticed.
    }
    try {
      return write(join(computer.tempDir, 'Vantoro', EMPTY_NAME), '')
    } catch {
      return null
    }
  }
}

function write(path: string, data: Buffer | string): string {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, data)
  return path
}
