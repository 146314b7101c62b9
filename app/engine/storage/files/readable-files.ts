// A file is shared only once it is whole: while someone writes to it or holds it open, its share waits.
import { basename } from 'node:path'
import { backoffDelay, Pauses } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import type { FileHashes, SettledFile } from './file-hashes.ts'
import type { HeldTakes } from './held-takes.ts'
import { TransferReport } from './transfer-report.ts'
import type { ProgressListener } from './transfer-report.ts'
import { lockedFile } from './retry-policy.ts'

export interface ReadableFilesOptions {
  clock: Clock
  random: () => number
  platform: NodeJS.Platform
  log: Logger
  hashes: FileHashes
  takes: HeldTakes
  tell: ProgressListener
  /** Called the first time that a file is found held open. */
  held: (path: string, name: string) => void
  firstWaitMs: number
  longestWaitMs: number
  stopped: AbortSignal
}

interface Wait {
  /** Each caller's check of whether it still wants the file. */
  wanted: (() => boolean)[]
  /** Something may have changed since the file was last looked at. */
  woken: boolean
  pauses: Pauses
  result: Promise<SettledFile | null>
}

export class ReadableFiles {
  private readonly options: ReadableFilesOptions
  private readonly waits = new Map<string, Wait>()

  constructor(options: ReadableFilesOptions) {
    this.options = options
    options.stopped.addEventListener('abort', () => this.now())
  }

  /** Null once nobody wants the file any more. */
  when(path: string, wanted: () => boolean): Promise<SettledFile | null> {
    const running = this.waits.get(path)
    if (running) {
      running.wanted.push(wanted)
      wake(running)
      return running.result
    }
    const wait: Wait = {
      wanted: [wanted],
      woken: false,
      pauses: new Pauses(this.options.clock),
      result: Promise.resolve(null),
    }
    this.waits.set(path, wait)
    wait.result = this.wait(path, wait)
    return wait.result
  }

  /** Rechecks every awaited file immediately. */
  now(): void {
    for (const wait of this.waits.values()) wake(wait)
  }

  private async wait(path: string, wait: Wait): Promise<SettledFile | null> {
    const { clock, log, tell, stopped, firstWaitMs, longestWaitMs } = this.options
    const subject = { id: `up:${path}`, name: basename(path), direction: 'up', total: 0 } as const
    const report = new TransferReport(subject, tell, clock)
    try {
      for (let attempt = 0; wait.wanted.some((isWanted) => isWanted()); attempt++) {
        stopped.throwIfAborted()
        wait.woken = false
        const file = await this.look(path, report)
        if (file) {
          if (report.open) log.info('file released; sharing it', { path, attempts: attempt + 1 })
          return file
        }
        if (!wait.woken)
          await wait.pauses.wait(
            backoffDelay(attempt, firstWaitMs, longestWaitMs, this.options.random),
          )
      }
      // Nothing waits in the window any more.
      if (report.open) report.done()
      return null
    } catch (error) {
      if (report.open) report.failed(error)
      throw error
    } finally {
      // Immediately: later callers need a new check.
      this.waits.delete(path)
      this.options.takes.forget(path)
    }
  }

  private async look(path: string, report: TransferReport): Promise<SettledFile | null> {
    const { hashes, held, log } = this.options
    try {
      const file = await hashes.readSettled(path)
      if (!file) log.debug('the file is still being written; sharing it once it is whole', { path })
      return file
    } catch (error) {
      if (!lockedFile(error, this.options.platform)) throw error
      const open = 'another program holds the file open; sharing it once released'
      if (report.open) log.debug(open, { path })
      else {
        log.info(open, { path })
        held(path, basename(path))
        report.waiting('Waiting for Live to release the file')
      }
      return null
    }
  }
}

function wake(wait: Wait): void {
  wait.woken = true
  wait.pauses.end()
}
