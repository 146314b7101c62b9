// The relay's files, each kept once under the SHA-256 of its content. Which session may read which
// file is kept by the database, not here.
import { createHash, randomBytes } from 'node:crypto'
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type Clock, SHA256_RE, errorCode, whileHeld } from '@vantoro/core'
import { backgroundClock } from '../background-clock.ts'
import { StatusError } from '../errors.ts'
import { FreeSpace, type Reservation, statfsFree } from './free-space.ts'
import { BatchingWriter } from './batching-writer.ts'
import { place, sizeOf } from './move-into-place.ts'
import { RunningUploads } from './running-uploads.ts'
import { KeyedMutex } from './keyed-mutex.ts'
import { READ_CHUNK, Upload } from './upload.ts'

class BlobError extends StatusError {}

export interface BlobStoreOptions {
  /** Bytes that uploads leave free on the volume; 0 keeps none. */
  minFreeBytes?: number
  /** Measures the free bytes of a folder's volume. */
  free?: (dir: string) => Promise<number>
  /** Whether anything still references the file: such a file is never removed. */
  inUse?: (sha256: string) => boolean
  clock?: Clock
}

/** A file's bytes, in as many pieces as they come. */
export type FileBody = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

/** The session that an upload is for. */
export interface UploadInto {
  room: string
  size: number
  /** Called once the file is in its place: references it, so that it isn't removed. */
  stored: (size: number) => void
}

export interface ByteRange {
  start: number
  /** Inclusive. */
  end: number
}

export class BlobStore {
  readonly dir: string
  private readonly inUse: (sha256: string) => boolean
  private readonly clock: Clock
  private readonly space: FreeSpace
  private readonly uploads: RunningUploads
  private readonly locks = new KeyedMutex()
  /** Files that weren't whole when someone last looked. */
  private readonly lost = new Set<string>()

  constructor(dir: string, options: BlobStoreOptions = {}) {
    const { minFreeBytes = 0, free = statfsFree, clock = backgroundClock } = options
    this.dir = dir
    this.clock = clock
    this.inUse = options.inUse ?? (() => false)
    this.space = new FreeSpace(dir, minFreeBytes, free, clock)
    this.uploads = new RunningUploads(clock)
  }

  path(sha256: string): string {
    return join(this.dir, sha256.slice(0, 2), sha256.slice(2, 4), sha256)
  }

  /** Stores the body if it is what its hash says, and returns its size. */
  async put(body: FileBody, sha256: string, maxBytes: number, into?: UploadInto): Promise<number> {
    if (!SHA256_RE.test(sha256)) throw new BlobError(400, 'invalid sha256')
    const final = this.path(sha256)
    const tmp = join(this.partsDir, `${sha256}.${randomBytes(6).toString('hex')}.part`)
    const upload = new Upload(into?.size ?? 0, tmp, final)
    try {
      await mkdir(dirname(final), { recursive: true })
      const file = await this.createPart(tmp)
      if (into) this.uploads.begin(into.room, sha256, upload)
      await receive(body, file, sha256, maxBytes, upload)
      // A removal of the same file comes before or after both: never between them.
      await this.locks.take(sha256, async () => {
        await place(tmp, final, upload.written, this.clock)
        this.lost.delete(sha256)
        into?.stored(upload.written)
      })
      upload.finish()
      if (into) this.uploads.end(into.room, sha256, upload)
      return upload.written
    } catch (error) {
      const failure =
        errorCode(error) === 'ENOSPC'
          ? new BlobError(507, "the session server's disk is full")
          : error
      if (into) this.uploads.end(into.room, sha256, upload)
      // Before its own file goes: readers would go on with what another session stored under the name.
      upload.fail(failure)
      await rm(tmp, { force: true }).catch(() => {})
      throw failure
    }
  }

  /** Whether an upload of `size` bytes may begin; its space is then kept for it. */
  room(size: number): Promise<Reservation> {
    return this.space.reserve(size)
  }

  /** Whether a stored file is whole: a power cut or a virus scanner may have taken it. */
  async has(sha256: string, size: number): Promise<boolean> {
    const whole = (await sizeOf(this.path(sha256))) === size
    if (whole) this.lost.delete(sha256)
    else this.lost.add(sha256)
    return whole
  }

  /** Whether the last `has` said no and nobody has uploaded the file since. */
  isLost(sha256: string): boolean {
    return this.lost.has(sha256)
  }

  /** The file's bytes, once no other program holds it. */
  async *read(sha256: string, range?: ByteRange): AsyncGenerator<Buffer> {
    const file = await whileHeld(() => open(this.path(sha256)), { clock: this.clock })
    yield* file.createReadStream({ ...range, highWaterMark: READ_CHUNK })
  }

  /** Deletes a file that nothing references any more, or whichever. Returns whether it did. */
  async remove(sha256: string, evenUsed = false): Promise<boolean> {
    if (!SHA256_RE.test(sha256)) return false
    return this.locks.take(sha256, async () => {
      if (!evenUsed && this.inUse(sha256)) return false
      return rm(this.path(sha256)).then(
        () => true,
        () => false,
      )
    })
  }

  /** Forgets what a relay that stopped in the middle of uploads left behind. */
  async clean(): Promise<void> {
    await rm(this.partsDir, { recursive: true, force: true, maxRetries: 6 })
  }

  /** The upload of the file into the session that is in progress, if any. */
  uploading(session: string, sha256: string): Upload | null {
    return this.uploads.get(session, sha256)
  }

  /** The upload once it begins; null after `ms`, or when `cancel` fires. */
  waitForUpload(
    session: string,
    sha256: string,
    ms: number,
    cancel?: AbortSignal,
  ): Promise<Upload | null> {
    return this.uploads.wait(session, sha256, ms, cancel)
  }

  private async createPart(path: string): Promise<FileHandle> {
    try {
      return await open(path, 'wx')
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
      await mkdir(this.partsDir, { recursive: true })
      return open(path, 'wx')
    }
  }

  private get partsDir(): string {
    return join(this.dir, 'tmp')
  }
}

/** Writes the body to the file and checks its hash. */
async function receive(
  body: FileBody,
  file: FileHandle,
  sha256: string,
  maxBytes: number,
  upload: Upload,
): Promise<void> {
  const hash = createHash('sha256')
  const writer = new BatchingWriter(file, (bytes) => upload.grow(bytes))
  try {
    let size = 0
    for await (const chunk of body) {
      size += chunk.length
      if (size > maxBytes) throw new BlobError(413, `file exceeds ${maxBytes} bytes`)
      const written = writer.add(chunk)
      hash.update(chunk)
      await written
    }
    await writer.end()
    if (hash.digest('hex') !== sha256) throw new BlobError(400, 'content does not match sha256')
    // Before the rename: after a power cut the name must not stand for an empty file.
    await file.datasync()
  } finally {
    await file.close()
  }
}
