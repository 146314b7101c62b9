// Owns the watchers of the storage folder (its place, the disks' space, the gate, the uses of its
// files), and runs the recoveries and cleanups that they call for. It makes no texts for the person.
import { join } from 'node:path'
import { Emitter, TimerScope, messageOf } from '@vantoro/core'
import type { Cancel, Logger } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { Cleaner } from '../cleanup/index.ts'
import type { Cleaned, CleanerOptions } from '../cleanup/index.ts'
import { within } from '../disk/index.ts'
import type { LinkMaker } from '../disk/index.ts'
import { FileUses } from '../files/index.ts'
import { placeContext } from '../moves/index.ts'
import type { MoveHooks, PlaceContext } from '../moves/index.ts'
import { CachePlace } from '../place/index.ts'
import { SpaceGate, SpaceWatch, switchableProbe } from '../space/index.ts'
import type { DiskWaits, Role, SpaceProbe, VolumeId } from '../space/index.ts'
import { PlaceWork } from './place-work.ts'
import type { PlaceRecordsPort, Stuck } from './place-work.ts'

const RECOVERY_AT_START_MS = 5000
const FIRST_ROUTINE_MS = 60_000
const ROUTINE_EVERY_MS = 3_600_000

export type StorageComputer = Pick<
  Computer,
  'clock' | 'platform' | 'env' | 'homeDir' | 'dataDir' | 'folders' | 'run' | 'diskSpace'
>

/** In place of the system's own. */
export interface StorageOverrides {
  link?: LinkMaker
  hooks?: MoveHooks
  volumeOf?: (path: string) => Promise<VolumeId>
}

export interface StorageManagerOptions extends Pick<
  CleanerOptions,
  'log' | 'cacheDir' | 'playerDir' | 'policy' | 'runningRoom' | 'inUse' | 'listed'
> {
  computer: StorageComputer
  records: PlaceRecordsPort
  overrides?: StorageOverrides | undefined
}

export interface StorageManagerEvents {
  change: []
  /** Files were removed for writes that wait. */
  relieved: [cleaned: Cleaned]
  stuck: [stuck: Stuck]
}

export class StorageManager extends Emitter<StorageManagerEvents> {
  readonly ctx: PlaceContext
  /** Its timers end with the manager. */
  readonly timers: TimerScope
  readonly place: CachePlace
  readonly probe: SpaceProbe
  readonly watch: SpaceWatch
  readonly gate: SpaceGate
  readonly uses: FileUses
  readonly cleaner: Cleaner
  readonly work: PlaceWork
  private readonly options: StorageManagerOptions
  private readonly log: Logger
  private readonly watched = new Map<Role, { path: string; unwatch: Cancel }>()
  private started = false

  constructor(options: StorageManagerOptions) {
    super()
    const { computer, log, cacheDir, records, runningRoom, overrides = {} } = options
    const { clock, platform, dataDir, diskSpace } = computer
    const { volumeOf, ...moving } = overrides
    this.options = options
    this.log = log
    const indexesWait = (): boolean => runningRoom() !== null
    const ctx = (this.ctx = placeContext(computer, cacheDir, { log, indexesWait, ...moving }))
    const timers = (this.timers = new TimerScope(clock))
    const place = (this.place = new CachePlace(cacheDir, { computer, log }))
    const probe = (this.probe = switchableProbe(dataDir, platform, diskSpace))
    const skip = (path: string): boolean =>
      place.missingFor(path) !== null || place.unusableFor(path)
    const timed = { clock: timers, platform }
    const watch = (this.watch = new SpaceWatch({ computer: timed, log, probe, volumeOf, skip }))
    this.gate = new SpaceGate(watch, { log, place })
    const usesFile = join(dataDir, 'storage-uses.json')
    const uses = (this.uses = new FileUses(usesFile, () => cacheDir, { clock, log }))
    const onRemoved = (): void => {
      this.gate.wake()
      this.emit('change')
    }
    this.cleaner = new Cleaner({ ...options, place, watch, uses, onRemoved })
    const onStuck = (stuck: Stuck): void => this.emit('stuck', stuck)
    this.work = new PlaceWork({ ctx, timers, place, records, onStuck })

    watch.on('level', () => this.emit('change'))
    this.gate.on('waiting', (disks) => {
      this.emit('change')
      for (const disk of disks) if (disk.need > 0) void this.relieve(disk)
    })
  }

  async start(): Promise<void> {
    if (this.started) return
    this.started = true
    const { computer, cacheDir } = this.options
    await within(computer.clock, RECOVERY_AT_START_MS, this.work.recover())
    await this.place.check(true)
    if (this.timers.stopped) return
    this.place.start()
    this.place.on('change', () => void this.work.recover())
    this.follow('data', computer.dataDir)
    this.follow('cache', cacheDir)
    this.watch.start()
    this.routineIn(FIRST_ROUTINE_MS)
  }

  /** Waits for nothing in the storage folder, only for the uses index in the data folder. */
  stop(): Promise<void> {
    this.timers.stop()
    this.place.stop()
    this.watch.stop()
    this.cleaner.stop()
    this.removeAllListeners()
    return this.uses.flush()
  }

  /** Has the disk of this folder measured, in place of the role's earlier one. */
  follow(role: Role, path: string | null): void {
    const earlier = this.watched.get(role)
    if (earlier?.path === path) return
    earlier?.unwatch()
    if (path === null) this.watched.delete(role)
    else this.watched.set(role, { path, unwatch: this.watch.watch(path, role) })
  }

  /** The automatic cleanup. Never fails. */
  async routine(): Promise<void> {
    await this.cleaner.routine().catch((error: unknown) => this.cleanupFailed(error))
  }

  private routineIn(ms: number): void {
    const run = (): void => void this.routine().then(() => this.routineIn(ROUTINE_EVERY_MS))
    this.timers.after(ms, run, true)
  }

  private async relieve(disk: DiskWaits): Promise<void> {
    const cleaned = await this.cleaner.relieve(disk).catch((error) => this.cleanupFailed(error))
    if (cleaned && cleaned.bytes > 0) this.emit('relieved', cleaned)
  }

  private cleanupFailed(error: unknown): undefined {
    this.log.warn("a cleanup of Vantoro's files failed", { error: messageOf(error) })
  }
}
