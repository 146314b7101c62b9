// Notices when the person saves a Set. A save is a burst of file events after which the file is neither
// what was seen last nor our own write. Folder watching is unreliable on some drives, so it also polls.
import { watch } from 'node:fs'
import type { FSWatcher } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { sameStamp } from '../../live/index.ts'
import type { FileStamp } from '../../live/index.ts'

const NO_FILE: FileStamp = { mtimeMs: -1, size: -1 }
const REWATCH_MS = 1000

/** Null when the file can't be read. */
export const stampOf = (path: string): Promise<FileStamp | null> =>
  stat(path).then(
    ({ mtimeMs, size }) => ({ mtimeMs, size }),
    () => null,
  )

export interface SaveWatcherOptions {
  clock: Clock
  log: Logger
  pollMs: number
  settleMs: number
}

export interface SaveListener {
  /** Something touches the file. */
  fileEvent(): void
  /** `at`: the time of the burst's first event. */
  saved(at: number): void
  notSaved(): void
}

export class SaveWatcher {
  private readonly path: string
  private readonly options: SaveWatcherOptions
  /** Null while stopped. Each start brings its own, which tells awaited work whether it still counts. */
  private listener: SaveListener | null = null
  private seen: FileStamp | null = null
  private ownWrite: FileStamp | null = null
  private watcher: FSWatcher | null = null
  private burst: { at: number; cancel: Cancel } | null = null
  private cancelPoll: Cancel | null = null
  private cancelRewatch: Cancel | null = null

  constructor(path: string, options: SaveWatcherOptions) {
    this.path = path
    this.options = options
  }

  async start(listener: SaveListener): Promise<void> {
    this.stop()
    this.listener = listener
    this.noteRead((await stampOf(this.path)) ?? NO_FILE)
    if (this.listener !== listener) return
    this.watchFolder()
    this.cancelPoll = this.options.clock.every(this.options.pollMs, () => void this.check())
  }

  stop(): void {
    this.watcher?.close()
    this.burst?.cancel()
    this.cancelPoll?.()
    this.cancelRewatch?.()
    this.listener = this.watcher = this.burst = this.cancelPoll = this.cancelRewatch = null
  }

  noteRead(stamp: FileStamp): void {
    this.seen ??= stamp
  }

  noteOwnWrite(stamp: FileStamp): void {
    this.seen = this.ownWrite = stamp
  }

  private watchFolder(): void {
    const { clock, log } = this.options
    const name = basename(this.path)
    try {
      this.watcher = watch(dirname(this.path), { persistent: false }, (_event, file) => {
        if (!file || file === name) this.fileEvent()
      })
    } catch (error) {
      log.warn("could not watch the Live Set's folder; checking it every few seconds", {
        error: messageOf(error),
      })
      return
    }
    this.watcher.once('error', (error) => {
      log.warn('file watcher error; watching again', { error: messageOf(error) })
      this.watcher?.close()
      this.watcher = null
      this.cancelRewatch = clock.after(REWATCH_MS, () => this.watchFolder(), true)
    })
  }

  private async check(): Promise<void> {
    if (this.burst) return
    const stamp = await stampOf(this.path)
    if (stamp && !this.burst && !this.isSeen(stamp)) this.fileEvent()
  }

  private fileEvent(): void {
    const { listener } = this
    if (!listener) return
    const { clock, settleMs } = this.options
    listener.fileEvent()
    const at = this.burst?.at ?? clock.now()
    this.burst?.cancel()
    this.burst = { at, cancel: clock.after(settleMs, () => void this.settle(listener, at)) }
  }

  private async settle(listener: SaveListener, at: number): Promise<void> {
    this.burst = null
    try {
      const stamp = await stampOf(this.path)
      if (this.listener !== listener) return
      if (stamp && this.savedByUser(stamp)) listener.saved(at)
      else listener.notSaved()
    } catch (error) {
      listener.notSaved()
      this.options.log.warn('could not check the Live Set file', { error: messageOf(error) })
    }
  }

  private savedByUser(stamp: FileStamp): boolean {
    if (this.isSeen(stamp)) return false
    this.seen = stamp
    return !this.ownWrite || !sameStamp(stamp, this.ownWrite)
  }

  private isSeen(stamp: FileStamp): boolean {
    return this.seen !== null && sameStamp(stamp, this.seen)
  }
}
