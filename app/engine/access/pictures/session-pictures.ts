// One session's pictures: gives this person's to the relay, and fetches the collaborators' from it.
import { Emitter, Pauses, isPictureHash, messageOf } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import type { RelayApi } from '../../storage/index.ts'
import { ApiError } from '../transport/index.ts'
import type { PictureCache } from './picture-files.ts'

const RETRY_AFTER_MS = 300_000
/** How long the relay may wait for a picture that isn't uploaded yet. */
const WAIT_MS = 30_000
const PARALLEL = 4
const SHARE_PAUSES_MS = [1000, 2000, 4000]

export interface SessionPicturesOptions {
  api: Pick<RelayApi, 'putPicture' | 'getPicture'>
  room: string
  key: () => string
  cache: PictureCache
  clock: Clock
  log: Logger
}

const isFinal = (error: unknown): error is ApiError =>
  error instanceof ApiError && error.status >= 400 && error.status < 500 && error.status !== 429

export class SessionPictures extends Emitter<{ ready: [hash: string] }> {
  private readonly options: SessionPicturesOptions
  private readonly pauses: Pauses
  private readonly requests = new AbortController()
  private readonly shared = new Set<string>()
  /** Here, queued or being fetched. */
  private readonly taken = new Set<string>()
  private readonly failedAt = new Map<string, number>()
  private readonly queue: string[] = []
  private running = 0

  constructor(options: SessionPicturesOptions) {
    super()
    this.options = options
    this.pauses = new Pauses(options.clock)
  }

  private get stopped(): boolean {
    return this.requests.signal.aborted
  }

  /** Whether the relay has the picture. Never fails. */
  async share(hash: string): Promise<boolean> {
    const { api, room, key, cache, log } = this.options
    if (this.stopped) return false
    if (this.shared.has(hash)) return true
    const bytes = await cache.get(hash)
    for (const pause of SHARE_PAUSES_MS) {
      if (!bytes || this.stopped) break
      try {
        await api.putPicture(room, key(), hash, bytes, this.requests.signal)
        this.shared.add(hash)
        return true
      } catch (error) {
        if (isFinal(error)) {
          log.info("the session's server didn't take the profile picture", {
            status: error.status,
            error: error.message,
          })
          break
        }
        if (!this.stopped) await this.pauses.wait(pause)
      }
    }
    return false
  }

  want(hashes: Iterable<string | undefined>): void {
    const now = this.options.clock.monotonic()
    for (const hash of hashes) {
      if (!isPictureHash(hash) || this.taken.has(hash)) continue
      if (now - (this.failedAt.get(hash) ?? -Infinity) < RETRY_AFTER_MS) continue
      this.taken.add(hash)
      this.queue.push(hash)
    }
    this.pump()
  }

  stop(): void {
    this.requests.abort(new Error('the session ended'))
    this.pauses.end()
  }

  private pump(): void {
    while (!this.stopped && this.running < PARALLEL && this.queue.length > 0) {
      this.running++
      void this.fetchOne(this.queue.shift()!).finally(() => {
        this.running--
        this.pump()
      })
    }
  }

  private async fetchOne(hash: string): Promise<void> {
    const { api, room, key, cache, clock, log } = this.options
    try {
      if (!(await cache.has(hash)))
        await cache.put(
          await api.getPicture(room, key(), hash, WAIT_MS, this.requests.signal),
          hash,
        )
      if (!this.stopped) this.emit('ready', hash)
    } catch (error) {
      if (this.stopped) return
      this.taken.delete(hash)
      this.failedAt.set(hash, clock.monotonic())
      log.debug("a collaborator's picture couldn't be fetched", {
        sha: hash,
        error: messageOf(error),
      })
    }
  }
}
