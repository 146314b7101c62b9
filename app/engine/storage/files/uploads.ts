// Uploads to the session's relay.
import { ApiError } from '../../access/index.ts'
import { hasChanged } from './file-hashes.ts'
import type { SettledFile } from './file-hashes.ts'
import { Limiter, Slot } from './limiter.ts'
import type { RunningUpload, RunningUploads } from './running-uploads.ts'
import { rate } from './transfer-context.ts'
import type { TransferContext } from './transfer-context.ts'
import { TransferReport } from './transfer-report.ts'
import { FileChangedError } from './retry-policy.ts'
import type { Attempt } from './retry-policy.ts'

/** How long the relay's "missing" response is trusted: someone else may be uploading the file. */
const LACKING_MS = 10_000
const LOOK_EVERY_MS = 1000

export class Uploads {
  private readonly context: TransferContext
  private readonly slots: Limiter
  private readonly running: RunningUploads
  private readonly retry: () => void

  constructor(context: TransferContext, concurrency: number, running: RunningUploads) {
    this.context = context
    this.slots = new Limiter(concurrency)
    this.running = running
    this.retry = () => context.retryPolicy.now()
  }

  get left(): number {
    return this.slots.left
  }

  /** Resolves once the relay has the file; `since` is when its share began. */
  async send(file: SettledFile, wanted: () => boolean, since?: number): Promise<void> {
    const { relay, tell, clock } = this.context
    const { path, ref } = file
    const key = `${relay.api.baseUrl} ${relay.room} ${ref.sha256}`
    const subject = { id: `up:${path}`, name: ref.name, direction: 'up', total: ref.size } as const
    const sharer = { wanted, tell, retry: this.retry }
    const hasJoined = await this.running.join(key, sharer, async (upload) => {
      const report = new TransferReport(subject, upload.tell, clock)
      try {
        await this.upload(file, upload, report, since)
        report.done()
      } catch (error) {
        report.failed(error)
        throw error
      }
    })
    if (hasJoined) new TransferReport(subject, tell, clock).done()
  }

  private async upload(
    file: SettledFile,
    { isWanted }: RunningUpload,
    report: TransferReport,
    since?: number,
  ): Promise<void> {
    const { clock, relay, retryPolicy } = this.context
    const { name, sha256, size } = file.ref
    let lackedAt = -Infinity
    const isThere = async (): Promise<boolean> => {
      if (clock.monotonic() - lackedAt < LACKING_MS) return false
      const there = await relay.has(sha256)
      lackedAt = clock.monotonic()
      return there
    }
    // Asked before the queue: what is there already needs no slot in it.
    if (await isThere().catch(() => false)) return
    const slot = new Slot(this.slots, size, isWanted)
    const progress = (bytes: number, attempt: Attempt): void => {
      report.moved(bytes)
      if (bytes === size) slot.end()
      else if (slot.givesWay()) {
        report.givesWay()
        attempt.drop()
      }
    }
    try {
      await retryPolicy.run(`uploading ${name}`, async (attempt) => {
        await slot.take()
        if (await isThere()) return
        // It may arrive though this attempt fails.
        lackedAt = -Infinity
        report.active()
        await this.put(file, attempt, progress, since)
      })
    } finally {
      slot.leave()
    }
  }

  private async put(
    file: SettledFile,
    attempt: Attempt,
    moved: (bytes: number, attempt: Attempt) => void,
    since?: number,
  ): Promise<void> {
    const { clock, log, relay } = this.context
    const { name, sha256, size } = file.ref
    const start = clock.monotonic()
    let lookedAt = start
    const progress = (bytes: number): void => {
      attempt.moved()
      moved(bytes, attempt)
      if (file.source !== file.path || clock.monotonic() - lookedAt < LOOK_EVERY_MS) return
      // A take that was bounced again needn't finish uploading.
      lookedAt = clock.monotonic()
      void hasChanged(file).then((changed) => changed && attempt.drop())
    }
    log.debug('uploading sample', { name, size })
    const { api, room, key } = relay
    try {
      await api.uploadBlob(
        room,
        key,
        sha256,
        file.source,
        size,
        undefined,
        progress,
        attempt.signal,
      )
    } catch (error) {
      // The relay computed another hash: a file may change and keep its modification time.
      const isOther = error instanceof ApiError && error.status === 400
      throw isOther || (await hasChanged(file)) ? new FileChangedError(error) : error
    }
    const now = clock.monotonic()
    const sharedMs = since === undefined ? undefined : Math.round(now - since)
    log.info('uploaded sample', { name, size, sharedMs, ...rate(size, now - start) })
  }
}
