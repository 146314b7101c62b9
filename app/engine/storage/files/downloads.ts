// Downloads from the session's relay into the storage folder: each content once, however many callers
// want it. A download waits for space on its disk, and resumes from what an earlier attempt left.
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { FileRef } from '@vantoro/core'
import { errorCode } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import { PlaceGoneError, missingWaitText } from '../place/index.ts'
import { NO_GRANT, waitText } from '../space/index.ts'
import type { SpaceGrant, WaitInfo } from '../space/index.ts'
import { SingleFlight } from './single-flight.ts'
import { Limiter, Slot } from './limiter.ts'
import { rate } from './transfer-context.ts'
import type { TransferContext } from './transfer-context.ts'
import { TransferReport } from './transfer-report.ts'
import type { Attempt } from './retry-policy.ts'

/** A request that the relay holds for longer, until the upload begins, gives its slot to another. */
const HELD_MS = 500
const NOT_UPLOADED =
  'Waits for whoever added it: it comes once their Vantoro is open and has uploaded it.'

export const diskFull = (error: unknown): boolean => errorCode(error) === 'ENOSPC'

export interface DownloadsOptions {
  concurrency: number
  /** How long the relay may hold a request until the file's upload begins. */
  announcedWaitMs: number
}

interface Try {
  report: TransferReport
  attempt: Attempt
  slot: Slot
  waitMs: number
}

export class Downloads {
  private readonly context: TransferContext
  private readonly slots: Limiter
  private readonly announcedWaitMs: number
  private readonly joined = new SingleFlight()
  /** By SHA-256: files that the relay lacks. The peer who has one may be away for long. */
  private readonly lacking = new Set<string>()
  /** Likewise: those for which this computer's disk has no room, or is gone. */
  private readonly heldBack = new Set<string>()

  constructor(context: TransferContext, { concurrency, announcedWaitMs }: DownloadsOptions) {
    this.context = context
    this.slots = new Limiter(concurrency)
    this.announcedWaitMs = announcedWaitMs
  }

  report({ sha256, name, size }: FileRef): TransferReport {
    const subject = { id: `down:${sha256}`, name, direction: 'down', total: size } as const
    return new TransferReport(subject, this.context.tell, this.context.clock)
  }

  /**
   * Resolves with the path that the content was written to: another than `dest` when someone else
   * asked for it under another extension.
   */
  get(ref: FileRef, dest: string, kind: string, wanted: () => boolean): Promise<string> {
    return this.joined.run(`down:${ref.sha256}`, async () => {
      await this.download(ref, dest, kind, wanted)
      return dest
    })
  }

  /** Whether the relay still lacks a file that is being downloaded. */
  waitsForUpload(sha256: string): boolean {
    return this.lacking.has(sha256)
  }

  waitsForDisk(sha256: string): boolean {
    return this.heldBack.has(sha256)
  }

  private async download(
    ref: FileRef,
    dest: string,
    kind: string,
    wanted: () => boolean,
  ): Promise<void> {
    const { log, storage } = this.context
    const report = this.report(ref)
    /** How many times in a row the disk was full without progress, and the partial file's size then. */
    let full = 0
    let reached = -1
    for (;;) {
      const grant = await this.admit(ref, dest, kind, full, report)
      try {
        await this.receive(ref, dest, report, wanted)
        return report.done()
      } catch (error) {
        const waits = storage.gate !== undefined && !this.context.retryPolicy.stopped
        if (waits && error instanceof PlaceGoneError) {
          const { drive } = error.missing
          log.warn("the folder of Vantoro's files went away during a download: it waits for it", {
            drive,
          })
          full = 0
        } else if (waits && diskFull(error)) {
          const have = await sizeOf(`${dest}.part`)
          full = have > reached ? 1 : full + 1
          reached = have
          log.warn('the disk filled up during a download: it waits for room, then goes on')
        } else {
          report.failed(error)
          throw error
        }
      } finally {
        grant.release()
      }
    }
  }

  private async admit(
    { name, sha256, size }: FileRef,
    dest: string,
    kind: string,
    full: number,
    report: TransferReport,
  ): Promise<SpaceGrant> {
    const { gate, leaving: signal } = this.context.storage
    if (!gate) return NO_GRANT
    const have = await sizeOf(`${dest}.part`)
    const onWait = ({ disk, need, missing }: WaitInfo): void => {
      this.heldBack.add(sha256)
      const why = missing ? missingWaitText(missing) : waitText(disk, need, { name, size })
      report.waiting(`${why}.`, have)
    }
    const options = { signal, name, onWait, ...(full > 0 && { full }) }
    return this.context.storage
      .noting(sha256, dest, () =>
        gate.whenFits(dirname(dest), Math.max(0, size - have), kind, options),
      )
      .finally(() => this.heldBack.delete(sha256))
  }

  private async receive(
    ref: FileRef,
    dest: string,
    report: TransferReport,
    wanted: () => boolean,
  ): Promise<void> {
    const { lacking } = this
    const { sha256 } = ref
    const slot = new Slot(this.slots, ref.size, wanted)
    try {
      await this.context.retryPolicy.run(`downloading ${ref.name}`, async (attempt) => {
        await slot.take()
        // The repeated request holds no slot.
        const waitMs = lacking.has(sha256) && this.slots.crowded ? 0 : this.announcedWaitMs
        try {
          await this.fetch(ref, dest, { report, attempt, slot, waitMs })
        } catch (error) {
          if (error instanceof ApiError && error.status === 404) {
            lacking.add(sha256)
            slot.leave()
            report.waiting(NOT_UPLOADED)
          }
          throw await this.context.storage.explain(error, dest)
        }
      })
    } finally {
      lacking.delete(sha256)
      slot.leave()
    }
  }

  private async fetch(
    { name, sha256, size }: FileRef,
    dest: string,
    { report, attempt, slot, waitMs }: Try,
  ): Promise<void> {
    const { clock, log, relay } = this.context
    const { api, room, key } = relay
    const start = clock.monotonic()
    const stopHold = clock.after(HELD_MS, () => slot.lend())
    // High latency looks the same: without this all files would download at once, each slowly.
    const turn = (): Promise<void> => {
      stopHold()
      return slot.take({ next: true })
    }
    const progress = (bytes: number): void => {
      this.lacking.delete(sha256)
      attempt.moved()
      report.moved(bytes)
      if (bytes === size) slot.end()
      else if (slot.givesWay()) {
        report.givesWay(bytes)
        attempt.drop()
      }
    }
    const { signal } = attempt
    const options = { waitMs, signal, turn, progress, maxBytes: size }
    if (!this.lacking.has(sha256)) report.active()
    log.debug('downloading sample', { name, size })
    try {
      await api.downloadBlob(room, key, sha256, dest, options)
    } finally {
      stopHold()
    }
    log.info('downloaded sample', { name, size, ...rate(size, clock.monotonic() - start) })
  }
}

const sizeOf = async (path: string): Promise<number> =>
  (await stat(path).catch(() => null))?.size ?? 0
