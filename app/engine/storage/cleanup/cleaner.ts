// The cleanups: the hourly one, the one that makes room for waiting writes, and those that the person
// asks for. They run one at a time, each on a scan of its own.
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DAY_MS, Queue, clamp, messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { Computer, StoredStorage } from '../../live/index.ts'
import { isInside } from '../disk/index.ts'
import type { FileUses } from '../files/index.ts'
import type { CachePlace } from '../place/index.ts'
import { GiB, sizeText } from '../space/index.ts'
import type { DiskWaits, SpaceWatch } from '../space/index.ts'
import { isSpare, planCleanup } from './cleanup-plan.ts'
import type { PlanOptions } from './cleanup-plan.ts'
import { KEPT, scanStorage } from './scan-storage.ts'
import type { RunningUse, ScanItem, StorageScan } from './scan-storage.ts'
import { SessionScanner } from './session-scanner.ts'
import type { SessionScan } from './session-scanner.ts'

const DEFAULT_FORGET_DAYS = 90
const RELIEVE_EVERY_MS = 60_000
/** "Clear caches" spares what was used this recently. */
const JUST_USED_MS = 60_000

export type StorageSettings = Required<Pick<StoredStorage, 'cap' | 'keepDays' | 'auto'>>

export interface StoragePolicy {
  /** In bytes; null for none. */
  cap: number | 'auto' | null
  keepDays: number
  forgetDays: number
  auto: boolean
}

export const policyOf = ({ cap, keepDays, auto }: StorageSettings): StoragePolicy => ({
  cap: cap === 'none' ? null : cap === 'auto' ? cap : cap * GiB,
  keepDays,
  forgetDays: Math.max(DEFAULT_FORGET_DAYS, keepDays),
  auto,
})

const defaultCap = (diskBytes: number): number => clamp(diskBytes / 10, 2 * GiB, 25 * GiB)

export interface Cleaned {
  files: number
  bytes: number
}

export interface CleanerOptions {
  computer: Pick<Computer, 'clock' | 'platform' | 'dataDir'>
  log: Logger
  cacheDir: string
  place: Pick<CachePlace, 'out'>
  watch: Pick<SpaceWatch, 'volume'>
  uses: FileUses
  playerDir: () => string | null
  policy: () => StoragePolicy
  /** Cheap, unlike `inUse`. */
  runningRoom: () => string | null
  inUse: () => RunningUse | null
  /** The sessions that the person can open again. */
  listed: () => Promise<ReadonlySet<string>>
  onRemoved: () => void
}

const NOTHING: Cleaned = { files: 0, bytes: 0 }

const isNeeded = ({ keep }: ScanItem): boolean => keep === KEPT.inSet || keep === KEPT.unread

const removedText = ({ files, bytes }: Cleaned, words: string): string =>
  files === 0
    ? 'Nothing to remove: what Vantoro keeps now is in use or needed.'
    : `Removed ${sizeText(bytes)} (${files} ${files === 1 ? 'file' : 'files'}): ${words}.`

export class Cleaner {
  private readonly options: CleanerOptions
  private readonly sessions: SessionScanner
  private readonly queue = new Queue()
  /** When each volume was last relieved. */
  private readonly relieved = new Map<string, number>()
  private stopped = false

  constructor(options: CleanerOptions) {
    this.options = options
    const { computer, log } = options
    this.sessions = new SessionScanner(computer.dataDir, computer.platform, log)
  }

  stop(): void {
    this.stopped = true
  }

  scan(): Promise<StorageScan> {
    const { computer, cacheDir, place, uses, playerDir, inUse } = this.options
    return scanStorage({
      platform: computer.platform,
      now: computer.clock.now(),
      dataDir: computer.dataDir,
      cacheDir,
      playerDir: playerDir(),
      withoutCache: place.out,
      sessions: this.sessions,
      uses,
      running: inUse,
    })
  }

  /** Null for none. */
  async capBytes(): Promise<number | null> {
    const { policy, watch, cacheDir } = this.options
    const { cap } = policy()
    if (cap !== 'auto') return cap
    const volume = await watch.volume(cacheDir)
    return volume && defaultCap(volume.total)
  }

  routine(): Promise<Cleaned> {
    return this.queue.run(async () => {
      const { auto, forgetDays } = this.options.policy()
      if (!auto || this.stopped) return NOTHING
      const forgotten = await this.forgetSessions(forgetDays)
      const capBytes = await this.capBytes()
      const scan = await this.scan()
      const plan = planCleanup(scan.items, { ...this.planOptions(scan), capBytes })
      const { files, bytes } = await this.remove(plan.keys())
      const cleaned = { files: files + forgotten.files, bytes: bytes + forgotten.bytes }
      if (cleaned.files > 0) {
        const reasons: Record<string, number> = {}
        for (const reason of plan.values()) reasons[reason] = (reasons[reason] ?? 0) + 1
        const message = "the automatic cleanup removed Vantoro's old files"
        this.options.log.info(message, { ...cleaned, reasons })
      }
      return cleaned
    })
  }

  async relieve({ key, disk, need }: DiskWaits): Promise<Cleaned> {
    const { computer, log } = this.options
    const now = computer.clock.monotonic()
    if (now - (this.relieved.get(key) ?? -Infinity) < RELIEVE_EVERY_MS) return NOTHING
    this.relieved.set(key, now)
    return this.queue.run(async () => {
      const isOnDisk = await this.itemsOn(key)
      const scan = await this.scan()
      const plan = planCleanup(scan.items.filter(isOnDisk), { ...this.planOptions(scan), need })
      const cleaned = await this.remove(plan.keys())
      const message = 'Vantoro removed its own files to make room for files that wait'
      if (cleaned.files > 0) log.info(message, { disk, need, ...cleaned })
      return cleaned
    })
  }

  clearCaches(): Promise<string> {
    return this.queue.run(async () => {
      const { items, at } = await this.scan()
      const spare = items.filter((item) => isSpare(item) && at - item.usedAt > JUST_USED_MS)
      return removedText(await this.remove(spare), 'renders, captures and working files')
    })
  }

  clearOldSessions(): Promise<string> {
    return this.queue.run(async () => {
      const scan = await this.scan()
      const options = this.planOptions(scan)
      const cleaned = await this.remove(planCleanup(scan.items, options).keys())
      return removedText(cleaned, `files of sessions not opened for ${options.keepDays} days`)
    })
  }

  removeSession(room: string): Promise<string> {
    const assertNotRunning = (): void => {
      if (this.options.runningRoom() === room)
        throw new Error("This is the session you're in. Leave it first.")
    }
    return this.queue.run(async () => {
      assertNotRunning()
      const { items, sessions } = await this.scan()
      const isOnlyIts = ({ sessions: rooms, keep = KEPT.inSet }: ScanItem): boolean =>
        rooms.length === 1 && rooms[0] === room && keep === KEPT.inSet
      const { bytes } = await this.remove(items.filter(isOnlyIts))
      assertNotRunning()
      const state = sessions.get(room)
      if (state) await this.removeState(room)
      const size = sizeText(bytes + (state?.stateBytes ?? 0))
      return `Removed ${size} of this session from this computer.`
    })
  }

  private planOptions({ at: now, sessions }: StorageScan): PlanOptions {
    const { policy, runningRoom } = this.options
    const sessionUsedAt = (room: string): number => sessions.get(room)?.usedAt ?? now
    return { now, keepDays: policy().keepDays, sessionUsedAt, running: runningRoom() }
  }

  private async itemsOn(key: string): Promise<(item: ScanItem) => boolean> {
    const { computer, cacheDir, playerDir, watch } = this.options
    const roots = await Promise.all(
      [cacheDir, computer.dataDir, playerDir() ?? []]
        .flat()
        .map(async (dir) => ({ dir, isOn: (await watch.volume(dir))?.key === key })),
    )
    return ({ path }) =>
      roots.find(({ dir }) => isInside(path, dir, computer.platform))?.isOn === true
  }

  private async forgetSessions(days: number): Promise<Cleaned> {
    const { computer, log, place, runningRoom } = this.options
    const forgotten = { ...NOTHING }
    const listed = await this.options.listed()
    // Without its state, nothing done in the session's Set since could be merged, however late they return.
    const isOld = ({ room, usedAt, unsent }: SessionScan): boolean =>
      !listed.has(room) &&
      unsent === 0 &&
      usedAt !== null &&
      computer.clock.now() - usedAt >= days * DAY_MS
    const { sessions: stored, incomplete } = await this.sessions.scan()
    const old = [...stored.values()].filter(isOld)
    if (old.length === 0 || incomplete || place.out) return forgotten
    // Without its state, nothing would tell that the session's Set plays files of the storage folder.
    const { items } = await this.scan()
    const played = new Set(items.filter(isNeeded).flatMap(({ sessions }) => sessions))
    for (const { room, stateBytes } of old) {
      if (played.has(room) || room === runningRoom() || this.stopped) continue
      try {
        await this.removeState(room)
        forgotten.files++
        forgotten.bytes += stateBytes
        log.info('forgot a session not opened for a long time', { room, days })
      } catch (error) {
        log.warn("an old session's state couldn't be removed", { room, error: messageOf(error) })
      }
    }
    return forgotten
  }

  private removeState(room: string): Promise<void> {
    const folder = join(this.options.computer.dataDir, 'sessions', room)
    return rm(folder, { recursive: true, force: true })
  }

  private async remove(items: Iterable<ScanItem>): Promise<Cleaned> {
    const { uses, log, runningRoom, onRemoved } = this.options
    const cleaned = { ...NOTHING }
    for (const { path, bytes, usedAt, sessions } of items) {
      if (this.stopped) break
      // A session may have begun, and taken the file up, since the scan.
      const room = runningRoom()
      if ((room !== null && sessions.includes(room)) || (uses.usedAt(path) ?? 0) > usedAt) continue
      try {
        await rm(path, { force: true })
        uses.forget(path)
        cleaned.files++
        cleaned.bytes += bytes
      } catch (error) {
        log.debug("a file couldn't be removed", { path, error: messageOf(error) })
      }
    }
    if (cleaned.files > 0) onRemoved()
    return cleaned
  }
}
