// The app's log: one file of JSON lines for each local day. The engine writes it, and the main process
// while no engine runs. A write never fails towards its caller.
import { appendFileSync, closeSync, mkdirSync, openSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { LogFields, Logger } from '@vantoro/core'
import type { Computer } from '../computer.ts'

const KEEP_DAYS = 7
const RETRY_MS = 60_000
const DAILY_FILE = /^kestrin-(\d{4}-\d{2}-\d{2})\.log$/
// oxlint-disable-next-line no-control-regex
const ANSI = /\u001b\[[\d;]*m/g
/** A session link's key, and a join link's parameter that holds a whole session link. */
const LINK_SECRET = /(?<=[#?&]k=)[\w-]+|(?<=[#?&]l=)[\w+/=%-]+/g
const GAP = "the log couldn't be written for a while (the disk may have been full)"

export function localDay(date: Date): string {
  const twoDigits = (n: number): string => String(n).padStart(2, '0')
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

export class LogFile {
  readonly dir: string
  readonly logger: Logger = {
    debug: (msg, fields) => this.write('debug', msg, fields),
    info: (msg, fields) => this.write('info', msg, fields),
    warn: (msg, fields) => this.write('warn', msg, fields),
    error: (msg, fields) => this.write('error', msg, fields),
  }

  private readonly computer: Pick<Computer, 'clock' | 'pid'>
  private fd: number | undefined
  private day = ''
  private brokenUntil = 0
  private lost = 0

  constructor(dir: string, computer: Pick<Computer, 'clock' | 'pid'>) {
    this.dir = dir
    this.computer = computer
  }

  /** The file that a write would go to now. */
  get path(): string {
    return this.fileOf(localDay(new Date(this.computer.clock.now())))
  }

  /** Synchronous, so that the last line before a crash is kept. */
  write(level: string, msg: string, fields?: LogFields): void {
    const at = new Date(this.computer.clock.now())
    if (at.getTime() < this.brokenUntil) {
      this.lost++
      return
    }
    try {
      const fd = this.fd !== undefined && localDay(at) === this.day ? this.fd : this.open(at)
      const head = { t: at.toISOString(), pid: this.computer.pid }
      if (this.lost > 0) append(fd, { ...head, level: 'warn', msg: GAP, lost: this.lost })
      this.lost = 0
      append(fd, { ...head, level, msg: msg.replace(ANSI, ''), ...fields })
      this.brokenUntil = 0
    } catch {
      this.brokenUntil = at.getTime() + RETRY_MS
      this.lost++
      this.close()
    }
  }

  /** The next write opens the file again. */
  close(): void {
    const { fd } = this
    this.fd = undefined
    try {
      if (fd !== undefined) closeSync(fd)
    } catch {
      // A handle that can't be closed is dropped.
    }
  }

  private open(today: Date): number {
    this.close()
    this.day = localDay(today)
    mkdirSync(this.dir, { recursive: true })
    this.fd = openSync(this.fileOf(this.day), 'a')
    this.prune(today)
    return this.fd
  }

  private prune(today: Date): void {
    const firstDay = today.getDate() - (KEEP_DAYS - 1)
    const cutOff = localDay(new Date(today.getFullYear(), today.getMonth(), firstDay))
    for (const name of readdirSync(this.dir)) {
      const day = DAILY_FILE.exec(name)?.[1]
      if (day !== undefined && day < cutOff) rmSync(join(this.dir, name), { force: true })
    }
  }

  private fileOf(day: string): string {
    return join(this.dir, `kestrin-${day}.log`)
  }
}

function append(fd: number, record: LogFields): void {
  appendFileSync(fd, JSON.stringify(record).replace(LINK_SECRET, '…') + '\n')
}

/** The log in the data folder. A process makes one and passes it on. */
export const appLog = (computer: Pick<Computer, 'clock' | 'pid' | 'dataDir'>): LogFile =>
  new LogFile(join(computer.dataDir, 'logs'), computer)
