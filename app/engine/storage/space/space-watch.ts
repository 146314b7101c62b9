// Measures the free space of every volume that holds a watched folder, more often while one is short.
import { resolve } from 'node:path'
import { Emitter, messageOf, noopLogger } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { HangGuard, timedOut } from '../disk/index.ts'
import { levelOf } from './space-rules.ts'
import type { Level } from './space-rules.ts'
import { statfsProbe, volumeOfPath } from './volumes.ts'
import type { Space, SpaceProbe, VolumeId } from './volumes.ts'

const EVERY_MS = 15_000
/**
 * Used while something waits for room or a measured volume is full.
 */
const SHORT_EVERY_MS = 4000
/** One hanging drive must not hold up the writes to all others. Long enough for a disk to spin up. */
const ANSWER_MS = 10_000

/** Why a folder is watched. */
export type Role = 'cache' | 'data' | 'set' | 'recordings' | 'player' | 'other'

export interface VolumeReading extends VolumeId, Space {
  level: Level
  roles: Role[]
  /**
   * Wall-clock time, unlike the monotonic time that the measured event carries; the two can't be
   * compared.
   */
  at: number
}

export interface SpaceWatchOptions {
  computer: Pick<Computer, 'clock' | 'platform'>
  log?: Logger
  probe?: SpaceProbe
  volumeOf?: ((path: string) => Promise<VolumeId>) | undefined
  /** The path's drive must not be asked now. */
  skip?: (path: string) => boolean
}

export interface SpaceWatchEvents {
  /** `began` is monotonic time: the readings show what was written before it. */
  measured: [began: number]
  level: [reading: VolumeReading, before: Level]
}

/**
 * Keeps one reading per volume, however many watched folders lie on it. Each measurement sets the
 * timer for the next, so there is a single chain of them; soon brings the next one forward or puts
 * it off, and check joins one that is under way. A disk that fails or doesn't answer costs only
 * its own reading.
 */
export class SpaceWatch extends Emitter<SpaceWatchEvents> {
  readonly clock: Clock
  private readonly log: Logger
  private readonly probe: SpaceProbe
  private readonly volumeOf: (path: string) => Promise<VolumeId>
  private readonly skip: (path: string) => boolean
  private readonly guard: HangGuard
  /**
   * Holds objects, not paths: a folder watched twice has two entries, and each cancel removes just
   * its own.
   */
  private readonly folders = new Set<{ path: string; role: Role }>()
  private readonly hurried = new Set<object>()
  /** By path, since the last measurement began. */
  private readonly volumes = new Map<string, VolumeId>()
  private readonly readings = new Map<string, VolumeReading>()
  /**
   * Set while a measurement runs, so that two never overlap.
   */
  private measuring: Promise<void> | null = null
  private cancelTimer: Cancel | undefined
  private started = false

  constructor({ computer, log, probe, volumeOf, skip }: SpaceWatchOptions) {
    super()
    this.clock = computer.clock
    this.log = log ?? noopLogger
    this.probe = probe ?? statfsProbe
    this.volumeOf = volumeOf ?? ((path) => volumeOfPath(path, computer.platform))
    this.skip = skip ?? (() => false)
    this.guard = new HangGuard(computer.clock, ANSWER_MS)
  }

  /**
   * The path is made absolute, so that different spellings of a relative path are measured once.
   */
  watch(path: string, role: Role): Cancel {
    const folder = { path: resolve(path), role }
    this.folders.add(folder)
    this.soon()
    return () => void this.folders.delete(folder)
  }

  /** Measures at the short interval until the returned function is called. */
  hurry(): Cancel {
    const handle = {}
    this.hurried.add(handle)
    return () => void this.hurried.delete(handle)
  }

  start(): void {
    if (this.started) return
    this.started = true
    void this.check()
  }

  /**
   * A measurement that is under way still finishes and emits, but it can't set a new timer,
   * because soon does nothing once started is false.
   */
  stop(): void {
    this.started = false
    this.cancelTimer?.()
  }

  /** Replaces the pending timer. */
  soon(ms = 0): void {
    if (!this.started) return
    this.cancelTimer?.()
    this.cancelTimer = this.clock.after(ms, () => void this.check(), true)
  }

  /** Joins the measurement that runs. */
  check(): Promise<void> {
    // A joined measurement may have begun before this call, so its readings needn't show what was
    // written just now. Listeners get the start time to judge that.
    return (this.measuring ??= this.measure())
  }

  /** The stored reading, however old, unless a fresh one is asked for. Null when there is none to be had. */
  async volume(folder: string, fresh = false): Promise<VolumeReading | null> {
    const path = resolve(folder)
    const skipped = this.skip(path)
    // A skipped path is answered from memory alone: its drive isn't asked, and null comes back if
    // its volume isn't remembered.
    const id = this.volumes.get(path) ?? (skipped ? null : await this.findVolume(path))
    if (!id) return null
    // If the fresh question fails, the older reading is still returned below.
    if (!skipped && (fresh || !this.readings.has(id.key))) {
      const space = await this.ask(path, this.probe)
      if (space) this.update(id, space, this.known(id.key)?.roles ?? ['other'])
    }
    return this.known(id.key) ?? null
  }

  known(key: string): VolumeReading | undefined {
    return this.readings.get(key)
  }

  /** Full volumes first, then the least free. */
  view(): VolumeReading[] {
    const isOk = ({ level }: VolumeReading): number => Number(level === 'ok')
    return [...this.readings.values()].sort((a, b) => isOk(a) - isOk(b) || a.free - b.free)
  }

  private async measure(): Promise<void> {
    // Taken before any disk is asked. A write released before this moment is in the figures of the
    // whole round; for later ones that isn't certain.
    const began = this.clock.monotonic()
    const folders = [...this.folders].filter(({ path }) => !this.skip(path))
    // A path can lead to another volume after a drive was changed, so each round looks it up anew.
    this.volumes.clear()
    const paths = [...new Set(folders.map(({ path }) => path))]
    const ids = await Promise.all(paths.map((path) => this.findVolume(path)))
    const located = folders.flatMap((folder) => {
      const id = ids[paths.indexOf(folder.path)]
      return id ? [{ ...folder, id }] : []
    })
    const measured = new Set<string>()
    // Volumes are measured side by side, so a slow one doesn't delay the questions to the others.
    // Within a volume the folders are tried in turn until one answers, and the roles of all its
    // folders go into the reading.
    await Promise.all(
      Array.from(
        Map.groupBy(located, ({ id }) => id.key).values(),
        async (onVolume): Promise<void> => {
          for (const { path, id } of onVolume) {
            const space = await this.ask(path, this.probe)
            if (!space) continue
            measured.add(id.key)
            return this.update(id, space, [...new Set(onVolume.map(({ role }) => role))])
          }
        },
      ),
    )
    // A volume that gave no answer, or has no watched folder left, loses its reading instead of
    // keeping an old one. If it comes back, its level starts from ok again.
    for (const key of this.readings.keys()) if (!measured.has(key)) this.readings.delete(key)
    // Cleared before the event, so a listener that calls check starts a new measurement and
    // doesn't join this finished one.
    this.measuring = null
    // The view puts full volumes first, so its first entry tells whether there is one.
    const tight = this.hurried.size > 0 || this.view()[0]?.level === 'full'
    this.soon(tight ? SHORT_EVERY_MS : EVERY_MS)
    // Comes after the timer is set, so a listener's call to soon replaces that timer and isn't
    // overwritten by it.
    this.emit('measured', began)
  }

  private async findVolume(path: string): Promise<VolumeId | null> {
    const id = await this.ask(path, this.volumeOf)
    if (id) this.volumes.set(path, id)
    return id
  }

  /**
   * A failure and a missing answer both become null and a debug line, so one bad drive can't
   * reject the whole round.
   */
  private async ask<T>(path: string, question: (path: string) => Promise<T>): Promise<T | null> {
    let error = 'no answer'
    try {
      const answer = await this.guard.run(path, () => question(path))
      if (!timedOut(answer)) return answer
    } catch (failure) {
      error = messageOf(failure)
    }
    this.log.debug("a disk's free space couldn't be read", { path, error })
    return null
  }

  private update({ key, name }: VolumeId, { free, total }: Space, roles: Role[]): void {
    // A volume without a reading counts as ok, so one that is full when first measured reports a
    // change. Once full it needs 512 MB free to be ok again, while an ok one turns full only below
    // 256 MB.
    const before = this.known(key)?.level ?? 'ok'
    const level = levelOf(free, before)
    const reading = { key, name, free, total, level, roles, at: this.clock.now() }
    // Stored before the event, so that listeners who look the volume up find the new level.
    this.readings.set(key, reading)
    if (level === before) return
    this.log.info("a disk's free space level changed", { disk: name, level, before, free })
    this.emit('level', reading, before)
  }
}
