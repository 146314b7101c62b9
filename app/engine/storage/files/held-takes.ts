// On Windows Live holds a take open long after its recording has ended. With the take reader its share
// needn't wait: the take is copied through Live's own handle.
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rm, stat, truncate } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Clock, Logger } from '@vantoro/core'
import { errorCode } from '@vantoro/core'
import { BorrowError } from '../../live/index.ts'
import type { TakeReader } from '../../live/index.ts'
import { Limiter } from './limiter.ts'
import type { StorageFolder } from './storage-folder.ts'
import { finishedWavLength } from './complete-files.ts'

const FOLDER = 'locked'
const NOT_FINISHED =
  "it isn't a WAV file with a final header (yet), so what it will hold once Live lets go of it isn't known"
const MOST_AT_ONCE = 2
/** An older copy was left by an engine that crashed. */
const OLDEST_MS = 3_600_000

export interface BorrowedTake {
  path: string
  size: number
  release: () => Promise<void>
}

export class HeldTakes {
  private readonly storage: StorageFolder
  private readonly read: TakeReader | undefined
  private readonly clock: Clock
  private readonly log: Logger
  private readonly limiter = new Limiter(MOST_AT_ONCE)
  private swept = false
  /** The paths whose errors were already logged. */
  private readonly explained = new Set<string>()
  private readonly roomless = new Set<string>()

  constructor(storage: StorageFolder, read: TakeReader | undefined, clock: Clock, log: Logger) {
    this.storage = storage
    this.read = read
    this.clock = clock
    this.log = log
  }

  /** Fails with `locked`, the error that made it necessary, whenever there is no whole take to be had. */
  async borrow(path: string, size: number, locked: unknown): Promise<BorrowedTake> {
    const { read } = this
    if (!read || !(await this.hasRoom(path, size))) throw locked
    const copy = join(this.storage.path, FOLDER, `${randomUUID()}.part`)
    const release = (): Promise<void> => rm(copy, { force: true }).catch(() => {})
    try {
      await this.makeFolder()
      return { path: copy, size: await this.copyWhole(read, path, copy), release }
    } catch (error) {
      await release()
      const fields = { path, code: errorCode(error) ?? String(error), message: String(error) }
      this.log[this.explained.has(path) ? 'debug' : 'info'](
        "could not read the file through Live's handle",
        fields,
      )
      this.explained.add(path)
      throw locked
    }
  }

  /** The file's wait is over: it needs no space any more. */
  forget(path: string): void {
    this.storage.gate?.drop(holdOf(path))
  }

  private async hasRoom(path: string, size: number): Promise<boolean> {
    const hold = { id: holdOf(path), name: basename(path) }
    const { gate, path: folder } = this.storage
    if (!gate || (await gate.allows(folder, size, hold))) return true
    if (!this.roomless.has(path)) {
      const waits = "a take Live holds can't be copied: there isn't room for it; its share waits"
      this.log.info(waits, { path, size })
      this.roomless.add(path)
    }
    return false
  }

  private async copyWhole(read: TakeReader, path: string, copy: string): Promise<number> {
    const start = this.clock.monotonic()
    const { size } = await this.limiter.run(0, () => read(path, copy))
    const length = await finishedWavLength(copy)
    if (length === null) throw new BorrowError('not_finished', NOT_FINISHED)
    // What lies beyond the end of the sound was never written.
    await truncate(copy, length)
    const ms = Math.round(this.clock.monotonic() - start)
    this.log.info("read a take Live holds open, through Live's own handle", {
      path,
      length,
      slack: size - length,
      ms,
    })
    return length
  }

  private async makeFolder(): Promise<void> {
    const folder = join(this.storage.path, FOLDER)
    await mkdir(folder, { recursive: true })
    if (this.swept) return
    this.swept = true
    for (const name of await readdir(folder)) {
      const left = join(folder, name)
      const found = await stat(left).catch(() => null)
      if (found && this.clock.now() - found.mtimeMs > OLDEST_MS) await rm(left).catch(() => {})
    }
  }
}

const holdOf = (path: string): string => `take:${path}`
