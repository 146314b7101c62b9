// Live loads a blob only from a file: these are the files for blobs that came inside the document, and
// the empty one.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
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
  /** Paths by SHA-256, the oldest first. */
  private readonly written = new Map<string, string>()

  constructor(ctx: ManagerContext, folder: string) {
    this.ctx = ctx
    this.folder = folder
    if (!ctx.computer.folders.folderKnownOut(folder)) removeNow(join(folder, 'in'))
  }

  /** Null when the reference doesn't carry the blob, or it can't be written. */
  inlineFile(ref: BlobRef): string | null {
    const { sha256, size } = ref
    const bytes = size <= INLINE_BLOB_BYTES ? inlineBytes(ref) : null
    if (!bytes) return null
    const known = this.written.get(sha256)
    const isOut = known && this.ctx.computer.folders.folderKnownOut(known)
    if (known && !isOut && existsSync(known)) return known
    const path = sha256Hex(bytes) === sha256 ? this.write('in', `${sha256}.bin`, bytes) : null
    if (!path) return null
    this.written.delete(sha256)
    this.written.set(sha256, path)
    for (const [oldest, file] of this.written) {
      if (this.written.size <= INLINE_KEPT) break
      this.written.delete(oldest)
      removeNow(file)
    }
    return path
  }

  emptyFile(): string | null {
    return this.write('empty', EMPTY_NAME, '')
  }

  /** Nothing is read from the storage folder, so Live's blob doesn't wait while that is away. */
  private write(folder: string, name: string, data: Buffer | string): string | null {
    const { folders, tempDir } = this.ctx.computer
    const dirs = [join(this.folder, folder), join(tempDir, 'Vantoro')]
    for (const dir of folders.folderKnownOut(this.folder) ? dirs.slice(1) : dirs) {
      try {
        mkdirSync(dir, { recursive: true })
        const path = join(dir, name)
        writeFileSync(path, data)
        return path
      } catch {
        // Whatever the error: the drive may have gone before its watcher has noticed.
      }
    }
    return null
  }
}
