// Only one copy of the app talks to Live for a user. The lock is a file that names its holder, and a
// small server on the loopback address through which another copy can ask the holder to stop.
import { timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { readFile, rm, stat, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { errorCode, isPlainObject, pause } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { PRIVATE_FILE, privateDir, readJson, writeJsonAtomic } from '../../live/index.ts'
import { lockFile, runningApp, statusFile, stopRunning } from './lock-holder.ts'
import type { LockComputer, LockRecord } from './lock-holder.ts'

const RETRY_PAUSE_MS = 200
/** A younger empty lock file is still being written. */
const STALE_EMPTY_MS = 5000
/** They outlast an empty file, which a crash may have left a moment ago. */
const ATTEMPTS = 2 + STALE_EMPTY_MS / RETRY_PAUSE_MS
const STATUS_DELAY_MS = 300

export class AppBusyError extends Error {
  override readonly name = 'AppBusyError'
  readonly holder: LockRecord

  constructor(holder: LockRecord) {
    super(
      `Vantoro is already running on this computer (\`${holder.command}\` since ${heldSince(holder)}, ` +
        `process ${holder.pid}). Stop it with Ctrl+C in its window, or add --takeover to stop it from here.`,
    )
    this.holder = holder
  }
}

export const heldSince = ({ startedAt }: LockRecord): string =>
  new Date(startedAt).toLocaleTimeString()

export interface AcquireOptions {
  computer: LockComputer
  takeover: boolean
  /** Another copy takes over: the holder is to stop and `release`. */
  onStop(reason: string): void
}

export class AppLock {
  readonly info: LockRecord
  private readonly computer: LockComputer
  private readonly server: Server
  private status: Record<string, unknown>
  private cancelWrite: Cancel | undefined
  private lastWrite: Promise<void> = Promise.resolve()
  private released: Promise<void> | undefined

  private constructor(info: LockRecord, server: Server, computer: LockComputer) {
    const { pid, command, startedAt } = info
    this.info = info
    this.server = server
    this.computer = computer
    this.status = { pid, command, startedAt, updatedAt: startedAt }
  }

  static async acquire(command: string, options: AcquireOptions): Promise<AppLock> {
    const { computer, takeover } = options
    await privateDir(computer.dataDir, computer.platform)
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const lock = await AppLock.create(command, options)
      if (lock) return lock
      const seen = await lockText(computer)
      const holder = await runningApp(computer)
      if (holder && !takeover) throw new AppBusyError(holder)
      if (holder) await stopRunning(holder, computer)
      else if (await isStale(seen, computer)) await rm(lockFile(computer), { force: true })
      else await pause(computer.clock, RETRY_PAUSE_MS)
    }
    throw new Error('Could not take the Vantoro lock (another app keeps starting). Try again.')
  }

  /** Null when the file exists. */
  private static async create(command: string, options: AcquireOptions): Promise<AppLock | null> {
    const { computer } = options
    const token = computer.randomBytes(16).toString('hex')
    const holder = { pid: computer.pid, command }
    const server = await startControlServer(token, holder, (reason) => options.onStop(reason))
    const { port } = server.address() as AddressInfo
    const info = { ...holder, startedAt: computer.clock.now(), control: { port, token } }
    try {
      await writeFile(lockFile(computer), JSON.stringify(info), { flag: 'wx', mode: PRIVATE_FILE })
      return new AppLock(info, server, computer)
    } catch (error) {
      server.close()
      if (errorCode(error) === 'EEXIST') return null
      throw error
    }
  }

  /** Merged into the status file, which other copies and the set-up checks read. */
  report(patch: Record<string, unknown>): void {
    if (this.released) return
    const { clock } = this.computer
    this.status = { ...this.status, ...patch, updatedAt: clock.now() }
    const write = (): void => {
      this.cancelWrite = undefined
      this.lastWrite = this.lastWrite
        .then(() => writeJsonAtomic(statusFile(this.computer), this.status, { clock }))
        .catch(() => {})
    }
    this.cancelWrite ??= clock.after(STATUS_DELAY_MS, write, true)
  }

  release(): Promise<void> {
    return (this.released ??= this.giveUp())
  }

  private async giveUp(): Promise<void> {
    this.cancelWrite?.()
    await this.lastWrite
    // The lock last: the next holder writes its own status as soon as it is gone.
    for (const file of [statusFile(this.computer), lockFile(this.computer)]) {
      const stored = await readJson(file)
      if (isPlainObject(stored) && stored.pid === this.info.pid) await rm(file).catch(() => {})
    }
    this.server.close()
  }
}

const lockText = (computer: LockComputer): Promise<string | null> =>
  readFile(lockFile(computer), 'utf8').catch(() => null)

/** Nobody answers for the lock, and nobody has replaced it since it read as `seen`. */
async function isStale(seen: string | null, computer: LockComputer): Promise<boolean> {
  if (seen === null || seen !== (await lockText(computer))) return false
  if (seen.trim() !== '') return true
  const file = await stat(lockFile(computer)).catch(() => null)
  return file !== null && computer.clock.now() - file.mtimeMs > STALE_EMPTY_MS
}

async function startControlServer(
  token: string,
  holder: object,
  onStop: (reason: string) => void,
): Promise<Server> {
  const expected = Buffer.from(`Bearer ${token}`)
  const server = createServer(({ method, url, headers }, response) => {
    const given = Buffer.from(headers.authorization ?? '')
    response.setHeader('Connection', 'close')
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
      response.writeHead(401).end()
    } else if (method === 'GET' && url === '/ping') {
      response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(holder))
    } else if (method === 'POST' && url === '/stop') {
      response.writeHead(202).end(() => onStop('another Vantoro took over'))
    } else response.writeHead(404).end()
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  return server
}
