// Profile pictures on disk, by the hash of their bytes, and their pixels for the script in Live.
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  PICTURE_MIME,
  isPictureHash,
  pictureInfo,
  pictureMetadata,
  pictureProblem,
  stripPictureMetadata,
} from '@vantoro/core'
import { removeWhenFree, renameWithRetry, sha256Hex } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

const MAX_URLS = 512
const MIN_PIXELS_SIDE = 16
const MAX_PIXELS_SIDE = 128

type Writer = Pick<Computer, 'pid' | 'clock'>

export class PictureError extends Error {
  override readonly name = 'PictureError'
}

/** Without its metadata, which may tell where it was taken. */
export function preparePicture(chosen: Uint8Array) {
  const problem = pictureProblem(chosen)
  if (problem) throw new PictureError(`That picture can't be used: ${problem}.`)
  const bytes = stripPictureMetadata(chosen)
  const info = bytes && !pictureProblem(bytes) && pictureInfo(bytes)
  if (!info) throw new PictureError("That picture can't be used: its file is damaged.")
  return { bytes, sha256: sha256Hex(bytes), mime: PICTURE_MIME[info.type] }
}

/** Writes each file through a temporary one whose name the storage folder's cleanup knows. */
class WholeFiles {
  private readonly computer: Writer
  /** Two writes of one file within a millisecond would share their temporary file. */
  private readonly writing = new Map<string, Promise<void>>()

  constructor(computer: Writer) {
    this.computer = computer
  }

  write(path: string, bytes: Uint8Array): Promise<void> {
    const write =
      this.writing.get(path) ?? this.writeNow(path, bytes).finally(() => this.writing.delete(path))
    this.writing.set(path, write)
    return write
  }

  private async writeNow(path: string, bytes: Uint8Array): Promise<void> {
    const temporary = `${path}.${this.computer.pid}.${Math.floor(this.computer.clock.now())}.tmp`
    await mkdir(dirname(path), { recursive: true })
    try {
      await writeFile(temporary, bytes)
      await renameWithRetry(temporary, path, this.computer)
    } finally {
      await removeWhenFree(temporary, this.computer)
    }
  }
}

export class PictureCache {
  private readonly folder: string
  private readonly files: WholeFiles
  private readonly urls = new Map<string, string>()

  constructor(folder: string, computer: Writer) {
    this.folder = folder
    this.files = new WholeFiles(computer)
  }

  path(hash: string): string {
    return join(this.folder, hash)
  }

  async put(bytes: Uint8Array, expected?: string): Promise<string> {
    const hash = sha256Hex(bytes)
    if (expected !== undefined && hash !== expected)
      throw new PictureError("The picture didn't arrive whole.")
    const problem =
      pictureProblem(bytes) ?? (pictureMetadata(bytes).length > 0 && 'it carries metadata')
    if (problem) throw new PictureError(`Not a profile picture: ${problem}.`)
    await this.files.write(this.path(hash), bytes)
    return hash
  }

  /** A damaged file is deleted, so that the picture is fetched again. */
  async get(hash: string): Promise<Buffer<ArrayBuffer> | null> {
    const bytes = isPictureHash(hash) ? await readFile(this.path(hash)).catch(() => null) : null
    if (!bytes || (sha256Hex(bytes) === hash && !pictureProblem(bytes))) return bytes
    await rm(this.path(hash)).catch(() => {})
    return null
  }

  async has(hash: string): Promise<boolean> {
    return (await this.get(hash)) !== null
  }

  async url(hash: string): Promise<string | null> {
    const known = this.urls.get(hash)
    if (known) return known
    const bytes = await this.get(hash)
    const info = bytes && pictureInfo(bytes)
    if (!info) return null
    const url = `data:${PICTURE_MIME[info.type]};base64,${bytes.toString('base64')}`
    if (this.urls.size >= MAX_URLS) this.urls.clear()
    this.urls.set(hash, url)
    return url
  }
}

export class PicturePixels {
  readonly folder: string

  private readonly files: WholeFiles
  private readonly written = new Set<string>()

  constructor(folder: string, computer: Writer) {
    this.folder = folder
    this.files = new WholeFiles(computer)
  }

  /** False when the file was there already. */
  async put(
    hash: string,
    side: number,
    rgba: unknown,
    has: (hash: string) => Promise<boolean>,
  ): Promise<boolean> {
    if (!isPictureHash(hash)) throw new PictureError("That isn't a picture.")
    const sideFits = Number.isInteger(side) && side >= MIN_PIXELS_SIDE && side <= MAX_PIXELS_SIDE
    if (!sideFits || !(rgba instanceof Uint8Array) || rgba.length !== side * side * 4)
      throw new PictureError("Those aren't a picture's pixels.")
    if (this.written.has(hash)) return false
    if (!(await has(hash))) throw new PictureError("This computer hasn't got that picture.")

    const head = Buffer.alloc(16)
    head.write('KTAV')
    for (const [index, value] of [1, side, side].entries()) head.writeUInt32LE(value, 4 + 4 * index)
    const path = join(this.folder, `${hash}.rgba`)
    const missing = (await stat(path).catch(() => null))?.size !== head.length + rgba.length
    if (missing) await this.files.write(path, Buffer.concat([head, rgba]))
    this.written.add(hash)
    return missing
  }
}
