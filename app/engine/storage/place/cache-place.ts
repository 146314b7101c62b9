// Knows where the storage folder's files are and whether they can be used now. The folder's home path
// may be a link to a drive that is unplugged, locked or asleep, so every look has a time limit.
import { readlinkSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { Emitter, messageOf, noopLogger } from '@vantoro/core'
import type { Cancel, Logger } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { LOOK_MS, ProbeQueue, cleanTarget, isInside, timedOut, within } from '../disk/index.ts'
import { driveOf } from './drives.ts'
import type { MissingWhy, PlaceMissing, PlaceState } from './place-missing.ts'
import { readPlace } from './read-place.ts'

const EVERY_MS = 5000
const MISSING_EVERY_MS = 2000
const UNANSWERING_MS = 30_000
const FRESH_MS = 1000
/** With less time left, a look isn't begun. */
const SHORTEST_LOOK_MS = 50

export interface CachePlaceOptions {
  computer: Pick<Computer, 'clock' | 'platform' | 'folders'>
  log?: Logger
  read?: typeof readPlace | undefined
}

export interface CachePlaceEvents {
  change: [now: PlaceState, before: PlaceState]
  /** After every definite look. */
  answer: [missing: boolean]
  usable: [usable: boolean]
}

const placeKey = ({ path, linked, missing }: PlaceState): string =>
  JSON.stringify([path, linked, missing?.why, missing?.drive])

export class CachePlace extends Emitter<CachePlaceEvents> {
  private readonly home: string
  private readonly computer: CachePlaceOptions['computer']
  private readonly log: Logger
  private readonly read: typeof readPlace
  private current: PlaceState
  private lookedAt: number | null = null
  private hasState = false
  private looks: ProbeQueue
  private looking: Promise<PlaceState> | null = null
  /** The key of an unsure state that counts once it is seen again. */
  private pending: string | null = null
  /** A write test has passed since the folder was last missing. */
  private wrote = false
  private isSlow = false
  private isUnusable = false
  private isDefinite = false
  /** Since when looks time out. */
  private silentSince: number | null = null
  private unregister: Cancel | null = null
  private cancelTimer: Cancel | undefined

  constructor(home: string, { computer, log = noopLogger, read = readPlace }: CachePlaceOptions) {
    super()
    this.home = resolve(home)
    this.computer = computer
    this.log = log
    this.read = read
    this.current = { path: this.home, linked: false, missing: null }
    this.looks = new ProbeQueue(computer.clock)
  }

  get state(): PlaceState {
    return this.current
  }

  get missing(): PlaceMissing | null {
    return this.current.missing
  }

  /** A look that had begun timed out, and none has answered since. */
  get slow(): boolean {
    return this.isSlow
  }

  /** Slow, and linked to another place. */
  get unusable(): boolean {
    return this.isUnusable
  }

  /** Missing or unusable: nothing may touch it. */
  get out(): boolean {
    return this.missing !== null || this.isUnusable
  }

  get definite(): boolean {
    return this.isDefinite
  }

  missingFor(path: string): PlaceMissing | null {
    return this.missing && this.holds(path) ? this.missing : null
  }

  unusableFor(path: string): boolean {
    return this.isUnusable && this.holds(path)
  }

  /** Where the home path's link points. Only the link is read, never its target. */
  movedTo(): string | null {
    if (this.current.linked) return this.current.path
    try {
      const target = cleanTarget(readlinkSync(this.home), this.computer.platform)
      return resolve(dirname(this.home), target)
    } catch {
      return null
    }
  }

  /** How a folder that doesn't answer in time is reported. */
  silence(why: MissingWhy = 'drive'): PlaceMissing {
    const path = this.movedTo() ?? this.current.path
    return { why, drive: driveOf(path, this.computer.platform).name, path, code: 'ETIMEDOUT' }
  }

  /** Someone else's look at the folder, in line with the place's own. */
  probe<T>(look: () => Promise<T>, ms = LOOK_MS) {
    return this.looks.run(look, ms)
  }

  /** Joins the look in flight. Never fails. */
  check(write = false, lookMs = LOOK_MS): Promise<PlaceState> {
    if (this.looking) return this.looking
    const looking = this.look(write || !this.wrote, lookMs).then(() => {
      if (this.looking === looking) this.looking = null
      return this.current
    })
    return (this.looking = looking)
  }

  async lookWithin(ms: number, write = false): Promise<{ state: PlaceState; answered: boolean }> {
    const { clock } = this.computer
    const deadline = clock.monotonic() + ms
    let late = this.looking !== null && timedOut(await within(clock, ms, this.looking))
    const left = deadline - clock.monotonic()
    if (!late && left >= SHORTEST_LOOK_MS)
      late = timedOut(await within(clock, left, this.check(write, left)))
    return { state: this.current, answered: !late && this.silentSince === null }
  }

  async fresh(maxAgeMs = FRESH_MS, write = false): Promise<PlaceState> {
    const age = this.computer.clock.monotonic() - (this.lookedAt ?? -Infinity)
    if (write) await this.looking
    else if (!this.looking && age < maxAgeMs) return this.current
    return this.check(write)
  }

  /** After the folder was pointed elsewhere: a look at the old place may hang, and counts for nothing. */
  restartLooks(): void {
    this.looks = new ProbeQueue(this.computer.clock)
    this.looking = null
    this.silentSince = null
    this.setUnusable(false)
  }

  start(): void {
    if (this.unregister) return
    const { folders, platform } = this.computer
    this.unregister = folders.knowFolder({
      out: (path) => (isInside(path, this.home, platform) ? this.missing !== null : undefined),
      slow: () => this.isUnusable,
    })
    void this.lookPeriodically()
  }

  stop(): void {
    this.unregister?.()
    this.unregister = null
    this.cancelTimer?.()
  }

  private holds(path: string): boolean {
    const { platform } = this.computer
    return isInside(path, this.home, platform) || isInside(path, this.current.path, platform)
  }

  private async lookPeriodically(): Promise<void> {
    await this.check()
    if (!this.unregister) return
    const ms = this.missing || this.pending ? MISSING_EVERY_MS : EVERY_MS
    this.cancelTimer?.()
    this.cancelTimer = this.computer.clock.after(ms, () => void this.lookPeriodically(), true)
  }

  private async look(write: boolean, ms: number): Promise<void> {
    const { looks } = this
    try {
      const result = await looks.run(() => this.read(this.home, write, this.computer), ms)
      if (looks !== this.looks) return
      if (timedOut(result)) this.unanswered(result.started)
      else this.answered(result, write)
    } catch (error) {
      this.log.debug("couldn't look at the folder of Vantoro's files", { error: messageOf(error) })
    }
  }

  private answered({ unsure, ...state }: PlaceState, wrote: boolean): void {
    const wasUnusable = this.isUnusable
    this.silentSince = null
    this.isSlow = this.isUnusable = false
    this.lookedAt = this.computer.clock.monotonic()
    if (wrote && !state.missing) this.wrote = true
    const key = placeKey(state)
    this.isDefinite = !unsure || key === this.pending || key === placeKey(this.current)
    if (this.isDefinite) this.adopt(state)
    else this.pending = key
    if (wasUnusable) this.usableChanged()
  }

  private unanswered(started: boolean): void {
    const now = this.computer.clock.monotonic()
    const target = this.movedTo()
    this.isSlow ||= started
    this.isDefinite = false
    this.silentSince ??= now
    if (target !== null && !this.missing && now - this.silentSince >= UNANSWERING_MS)
      this.adopt({ path: target, linked: true, missing: this.silence('unanswering') })
    this.setUnusable(this.isSlow && target !== null)
  }

  private adopt(state: PlaceState): void {
    const before = this.current
    const silently = placeKey(state) === placeKey(before) || (!this.hasState && !state.missing)
    this.current = state
    this.hasState = true
    this.pending = null
    if (state.missing) this.wrote = false
    if (!silently) {
      this.logChange(state, before)
      this.computer.folders.folderChanged()
      this.emit('change', state, before)
    }
    this.computer.folders.folderAnswered()
    this.emit('answer', state.missing !== null)
  }

  private logChange({ missing, path }: PlaceState, before: PlaceState): void {
    const folder = "the folder that holds Vantoro's files"
    if (missing) this.log.warn(`${folder} can't be reached`, { ...missing })
    else this.log.info(`${folder} ${before.missing ? 'can be reached again' : 'changed'}`, { path })
  }

  private setUnusable(unusable: boolean): void {
    if (unusable === this.isUnusable) return
    this.isUnusable = unusable
    this.usableChanged()
  }

  private usableChanged(): void {
    this.computer.folders.folderChanged()
    this.emit('usable', !this.isUnusable)
  }
}
