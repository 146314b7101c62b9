// What the window shows of one transfer.
import type { Clock } from '@vantoro/core'
import { troubleDetail } from './transfer-trouble.ts'

const PROGRESS_EVERY_MS = 250

export type TransferState = 'active' | 'waiting' | 'done' | 'failed'

export interface FileTransfer {
  /** "up:<path>" or "down:<sha256>". */
  id: string
  name: string
  direction: 'up' | 'down'
  /** The file's size; 0 while that isn't known. */
  total: number
  state: TransferState
  /** How many of the total have moved. */
  bytes: number
  /** Why it waits, or why it failed. */
  detail?: string
}

export type ProgressListener = (transfer: FileTransfer) => void
type Subject = Pick<FileTransfer, 'id' | 'name' | 'direction' | 'total'>

export class TransferReport {
  private readonly subject: Subject
  private readonly tell: ProgressListener
  private readonly clock: Clock
  private toldAt = -Infinity
  /** The window shows it as unfinished. */
  open = false

  constructor(subject: Subject, tell: ProgressListener, clock: Clock) {
    this.subject = subject
    this.tell = tell
    this.clock = clock
  }

  active(): void {
    this.say('active', 0)
  }

  /** Progress arrives many times a second; the window needs only a few updates. */
  moved(bytes: number): void {
    if (this.clock.monotonic() - this.toldAt >= PROGRESS_EVERY_MS) this.say('active', bytes)
  }

  waiting(why: string, bytes = 0): void {
    this.say('waiting', bytes, why)
  }

  /** To those that the session needs. */
  givesWay(bytes = 0): void {
    this.waiting('Nothing in the session needs it now, so others go first.', bytes)
  }

  done(): void {
    this.say('done', this.subject.total)
  }

  failed(error: unknown): void {
    this.say('failed', 0, troubleDetail(error))
  }

  private say(state: TransferState, bytes: number, detail?: string): void {
    this.toldAt = this.clock.monotonic()
    this.open = state === 'active' || state === 'waiting'
    this.tell({ ...this.subject, state, bytes, ...(detail !== undefined && { detail }) })
  }
}
