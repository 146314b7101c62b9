// While the storage folder is missing, looks for it under other drive letters or volume names: a drive
// that is plugged in again doesn't always get its old one.
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { isInside, present, timedOut } from '../disk/index.ts'
import type { StorageManager } from '../manager/index.ts'
import { choosePlace } from '../moves/index.ts'
import { driveOf, onLetter, onOtherVolumes, readMarker } from '../place/index.ts'
import type { PlaceMissing } from '../place/index.ts'
import { foundNotice } from './notice-texts.ts'
import type { PlaceRecords } from './place-records.ts'
import type { StorageHost } from './storage-host.ts'

const EVERY_MS = 3000
const LEAST_PAUSE_MS = 1500
const PROBE_MS = 2000
/** A drive that didn't answer is left alone for this long. */
const REST_MS = 300_000
const SUBSTITUTIONS_MS = 60_000
const DEFAULT_LETTERS = 'CDEFGHIJKLMNOPQRSTUVWXYZ'.split('')

export interface DriveSearchOptions {
  host: Pick<StorageHost, 'log' | 'notice'>
  manager: StorageManager
  records: PlaceRecords
  /** Windows' substituted drive letters, and the folders that they stand for. */
  substitutions?: (() => Promise<ReadonlyMap<string, string>>) | undefined
}

export class DriveSearch {
  private readonly options: DriveSearchOptions
  /** By drive: until when. */
  private readonly resting = new Map<string, number>()
  private ownLetters = { at: -Infinity, letters: [] as string[] }
  private searching = false
  private searchedAt = -Infinity
  private cancelTimer: Cancel | undefined

  constructor(options: DriveSearchOptions) {
    this.options = options
  }

  /** After every change of the place. */
  follow(): void {
    const { place, timers } = this.options.manager
    if (!place.missing || place.missing.why === 'unanswering') {
      this.cancelTimer?.()
      this.cancelTimer = undefined
      return
    }
    this.cancelTimer ??= timers.every(EVERY_MS, () => void this.search(), true)
    void this.search()
  }

  private async search(): Promise<void> {
    const { host, manager, records } = this.options
    const { missing } = manager.place
    const now = manager.timers.monotonic()
    if (!missing || !records.stored().id || this.searching || manager.work.busy) return
    if (now - this.searchedAt < LEAST_PAUSE_MS) return
    this.searching = true
    this.searchedAt = now
    try {
      for (const candidate of await this.candidates(missing)) {
        const isIt = await this.isTheFolder(candidate)
        if (!manager.place.missing || manager.timers.stopped) return
        if (isIt) return await this.adopt(candidate, missing)
      }
    } catch (error) {
      const fields = { error: messageOf(error) }
      host.log.warn("looking for Vantoro's files under another drive letter failed", fields)
    } finally {
      this.searching = false
    }
  }

  private async candidates({ path, drive }: PlaceMissing): Promise<string[]> {
    if (this.options.manager.ctx.platform !== 'win32') return onOtherVolumes(path)
    const skipped = [drive.charAt(0).toUpperCase(), ...(await this.substitutedLetters())]
    const letters = DEFAULT_LETTERS.filter((letter) => !skipped.includes(letter))
    return letters.flatMap((letter) => onLetter(path, letter) ?? [])
  }

  /** The app's own letters for shared plug-in content, which lead into the missing folder. */
  private async substitutedLetters(): Promise<string[]> {
    const { ctx, place } = this.options.manager
    const at = ctx.clock.monotonic()
    if (at - this.ownLetters.at >= SUBSTITUTIONS_MS) {
      const all = (await this.options.substitutions?.().catch(() => undefined)) ?? []
      const isOwn = (folder: string): boolean =>
        [ctx.cache, place.state.path].some((dir) => isInside(folder, dir, ctx.platform))
      const letters = [...all].flatMap(([letter, folder]) =>
        isOwn(folder) ? letter.charAt(0).toUpperCase() : [],
      )
      this.ownLetters = { at, letters }
    }
    return this.ownLetters.letters
  }

  /** The marker alone could be a backup's: the volume must be the same too. */
  private async isTheFolder(candidate: string): Promise<boolean> {
    const { manager, records } = this.options
    const { platform, clock } = manager.ctx
    const { root } = driveOf(candidate, platform)
    if (clock.monotonic() < (this.resting.get(root) ?? -Infinity)) return false
    const marker = await manager.place.probe(
      async () => (await present(root)) && readMarker(candidate, platform),
      PROBE_MS,
    )
    if (timedOut(marker) && marker.started) this.resting.set(root, clock.monotonic() + REST_MS)
    const { id, serial } = records.stored()
    return marker === id && (await records.serialOf(candidate, PROBE_MS)) === serial
  }

  private async adopt(target: string, { drive: was }: PlaceMissing): Promise<void> {
    const { host, manager, records } = this.options
    const { ctx, place, work } = manager
    const { to } = await work.run('search', () =>
      choosePlace(ctx, {
        target,
        found: true,
        stored: () => records.stored(),
        onChosen: (apply) => records.applyPlace({ apply }),
        onRecovered: (record) => records.applyRecovered(record),
      }),
    )
    const now = driveOf(to, ctx.platform).name
    host.log.info('Vantoro found its files under another drive letter', { was, now })
    host.notice(foundNotice(was, now))
    place.restartLooks()
    await place.check(true)
  }
}
