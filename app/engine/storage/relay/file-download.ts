// Downloads a file from a relay into a partial file, from which a later attempt resumes. Only the
// complete file with the right hash is renamed into place.
import { createHash } from 'node:crypto'
import type { Hash } from 'node:crypto'
import type { EventEmitter } from 'node:events'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rm, stat, truncate } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { errorCode } from '@vantoro/core'
import type { Cancel, Clock } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import type { RelayTransport } from '../../access/index.ts'
import { dateByClock, renameWithRetry } from '../../live/index.ts'
import { isWebPage, loginPage } from './responses.ts'

export const TOO_LONG = 'downloaded file is longer than it was said to be'

const BLOCK_BYTES = 256 * 1024
/**
 * Data that arrives during a write is batched into the next: with a smaller buffer, disk and network
 * would alternate.
 */
const HELD_BYTES = 4 * 1024 * 1024

export interface DownloadOptions {
  /** The download fails when no bytes come for this long. */
  stallMs?: number
  signal?: AbortSignal | undefined
  /** How long the relay may wait for the file's upload to begin. */
  waitMs?: number | undefined
  maxBytes?: number | undefined
  /** Called once the file is there: its bytes are taken when this resolves. */
  turn?: (() => Promise<void>) | undefined
  /** Gets the length of what is there, earlier tries included. */
  progress?: ((bytes: number) => void) | undefined
}

export interface FileDownload extends DownloadOptions {
  transport: RelayTransport
  clock: Clock
  url: string
  key: string
  sha256: string
  dest: string
  stallMs: number
}

/** What came isn't the file that was asked for: nothing of it is worth keeping. */
export class WrongContent extends Error {}

/**
 * The downloads of all sessions, by destination. That of a closed session may still run while the
 * next session wants the same file, and two writers would corrupt one partial file.
 */
const running = new Map<string, Download>()

export const downloadFile = (file: FileDownload): Promise<void> => new Download(file).run()

class Download {
  /** Whether the file came; resolves in any case. */
  private readonly end = Promise.withResolvers<boolean>()
  private readonly watchers: ((bytes: number) => void)[] = []
  private readonly file: FileDownload
  private readonly partial: string
  private readonly stop = new AbortController()
  private stopTimer: Cancel = () => {}

  constructor(file: FileDownload) {
    this.file = file
    this.partial = `${file.dest}.part`
    if (file.progress) this.watchers.push(file.progress)
  }

  async run(): Promise<void> {
    const { signal } = this.file
    const cancel = (): void => this.stop.abort(new Error('the download was cancelled'))
    if (signal?.aborted) cancel()
    signal?.addEventListener('abort', cancel)
    try {
      if (!(await this.comesOtherwise())) await this.fetch()
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
  }

  /** Waits for other downloads of the file. When none of them brings it, this one downloads it. */
  private async comesOtherwise(): Promise<boolean> {
    const { signal } = this.stop
    const stopped = new Promise((resolve) => signal.addEventListener('abort', resolve))
    for (let other; (other = running.get(this.file.dest));) {
      signal.throwIfAborted()
      other.watchers.push(...this.watchers)
      if ((await Promise.race([other.end.promise, stopped])) === true) return true
    }
    running.set(this.file.dest, this)
    return false
  }

  private async fetch(): Promise<void> {
    const { dest, clock } = this.file
    try {
      await mkdir(dirname(dest), { recursive: true })
      if (!(await this.receive())) {
        // What is there reaches beyond the file's end. Windows may still have it open, and delete it only later.
        await truncate(this.partial)
        if (!(await this.receive())) throw failed(416)
      }
      dateByClock(this.partial, clock)
      await renameWithRetry(this.partial, dest, { clock })
      this.end.resolve(true)
    } catch (error) {
      if (error instanceof WrongContent) {
        // Where it is deleted only later, the next attempt would go on from it.
        await truncate(this.partial).catch(() => {})
        await rm(this.partial, { force: true })
      }
      throw this.stop.signal.aborted ? this.stop.signal.reason : error
    } finally {
      this.stopTimer()
      running.delete(dest)
      this.end.resolve(false)
    }
  }

  /** Completes the partial file; false when the relay has nothing to add to it. */
  private async receive(): Promise<boolean> {
    const { transport, url, key, sha256, waitMs = 0, stallMs } = this.file
    const { hash, length } = await this.readPartial()
    // An earlier attempt may have failed to move it into its place.
    if (length > 0 && hash.copy().digest('hex') === sha256) return true
    const headers = {
      Authorization: `Bearer ${key}`,
      ...(waitMs > 0 && { 'X-Kestrin-Wait': String(waitMs) }),
      ...(length > 0 && { Range: `bytes=${length}-` }),
    }
    const started = (): void => this.expectBytes(stallMs + waitMs)
    const { signal } = this.stop
    const answer = await transport.fetch(url, { headers, signal }, { started })
    const { status, ok, body } = answer
    if (!ok || !body) {
      await body?.cancel()
      if (status === 416) return false
      throw failed(status)
    }
    if (isWebPage(answer)) {
      await body.cancel()
      throw loginPage()
    }
    this.stopTimer()
    await this.file.turn?.()
    // Any answer but 206 begins the file again.
    const goesOn = status === 206
    const digest = goesOn ? hash : createHash('sha256')
    const start = goesOn ? length : 0
    const flags = start > 0 ? 'a' : 'w'
    // Flushed before it gets its name: a power cut must not leave an empty file under a hash.
    const options = { flags, flush: true, highWaterMark: HELD_BYTES }
    const written = createWriteStream(this.partial, options)
    const closed = closeOf(written)
    // Until then it may make the file anew that is removed here, and Windows keeps one that is open.
    await pipeline(this.checked(body, digest, start), written).finally(() => closed)
    if (digest.digest('hex') !== sha256) {
      throw new WrongContent('downloaded file does not match its checksum')
    }
    // A move of the folder copies what there is of it, while the rest still goes into the old one.
    if ((await stat(this.partial)).size !== start + written.bytesWritten)
      throw new Error('the file was moved during its download')
    return true
  }

  private async readPartial(): Promise<{ hash: Hash; length: number }> {
    const hash = createHash('sha256')
    let length = 0
    const options = { highWaterMark: BLOCK_BYTES, signal: this.stop.signal }
    const file = createReadStream(this.partial, options)
    const closed = closeOf(file)
    try {
      for await (const block of file) {
        hash.update(block as Buffer)
        length += (block as Buffer).length
      }
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
    } finally {
      // What reaches beyond the file's end is removed, and Windows keeps a file that is open.
      await closed
    }
    return { hash, length }
  }

  private async *checked(
    body: AsyncIterable<Uint8Array>,
    hash: Hash,
    length: number,
  ): AsyncGenerator<Uint8Array> {
    const { maxBytes = Infinity, stallMs } = this.file
    this.expectBytes(stallMs)
    for await (const chunk of body) {
      this.expectBytes(stallMs)
      length += chunk.length
      if (length > maxBytes) throw new WrongContent(TOO_LONG)
      hash.update(chunk)
      yield chunk
      for (const progress of this.watchers) progress(length)
    }
    this.stopTimer()
  }

  private expectBytes(ms: number): void {
    this.stopTimer()
    this.stopTimer = this.file.clock.after(ms, () => this.stop.abort(new Error('download stalled')))
  }
}

const closeOf = (file: EventEmitter): Promise<void> =>
  new Promise((resolve) => file.once('close', () => resolve()))

const failed = (status: number): ApiError => new ApiError(status, `download failed (${status})`)
