// Arrangement automation through the saved Set, for a Live whose script can't write it in real time.
// Each save is read; collaborators' lanes are patched into the file right after a save, and Live is
// asked to open it again. From the first sign of a save, nothing else is written into Live.
import { isUtf8 } from 'node:buffer'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { Pauses, messageOf, noopLogger } from '@vantoro/core'
import type { Cancel, Logger, Point } from '@vantoro/core'
import { gunzipBounded, isGzip, readAls, replaceFile, sameStamp } from '../../live/index.ts'
import type { Computer, FileStamp, IdMap, Shadow } from '../../live/index.ts'
import { backupSet } from '../backups.ts'
import { KEPT_LANES, isTrivial } from './automation-io.ts'
import type {
  AutomationIo,
  AutomationOutcome,
  AutomationSnapshot,
  DesiredLanes,
  LaneRecord,
} from './automation-io.ts'
import { extractLanes, patchLanes, toPoints } from './file-lanes.ts'
import { parseAls } from './parse-als.ts'
import type { ParsedSet } from './parse-als.ts'
import { SaveWatcher, stampOf } from './save-watcher.ts'
import { mapSet, mappedOwners, mayHold } from './set-mapping.ts'
import type { HasLane, SetMapping } from './set-mapping.ts'

const HOLD_MAX_MS = 15_000
const MISMATCH_TRIES = 4
const READ_RETRY_MS = 400
const SLOW_RELOAD_MS = 20_000
const RELOAD_TIMEOUT_MS = 120_000

/** What is needed of the pairing of Live with the session. */
export interface SetFilePartner {
  readonly isReady: boolean
  /** When Live's Set last changed, in wall time. */
  readonly lastChangeAt: number
  readonly shadow: Shadow
  readonly ids: IdMap
  /** Nothing is written into Live until the returned function is called. */
  hold(): () => void
  expectSetPath(path: string): void
  on(event: 'reloaded', listener: () => void): () => void
}

export interface AlsFileOptions {
  computer: Computer
  /** Fulfilled once Live was asked. */
  openInLive: (path: string) => Promise<void>
  hasLane?: HasLane
  backupDir?: string | undefined
  /** A line for the person in Live. */
  notify?: (text: string) => void
  logger?: Logger | undefined
  pollMs?: number | undefined
  settleMs?: number | undefined
  reloadTimeoutMs?: number | undefined
  mismatchRetryMs?: number | undefined
}

interface SetFile {
  xml: string
  set: ParsedSet
  map: SetMapping
  stamp: FileStamp
  /** Whether the text, encoded again, gives the file's bytes. */
  lossless: boolean
  /** The time of the person's save that this read followed. */
  savedAt: number | null
}

const afterNextSave = (reason: string): AutomationOutcome => ({
  ok: false,
  reason,
  retryOnSave: true,
})

/** Live writes a tempo and a time signature envelope into every Set, automated or not. */
const lanesOf = ({ set, map }: SetFile): LaneRecord[] =>
  extractLanes(set, map).filter(
    ({ target, points }) => !KEPT_LANES.has(target) || !isTrivial(points),
  )

const allPoints = ({ tracks, returns, main }: ParsedSet): Point[][] =>
  [...tracks, ...returns, main].flatMap((track) => track?.envelopes.map(toPoints) ?? [])

export class AlsFileIO implements AutomationIo {
  readonly mode = 'save'
  readonly label = 'the Live Set file'
  readonly path: string
  /** Reads even while the pairing isn't ready. */
  forReturn = false

  private readonly sync: SetFilePartner
  private readonly options: AlsFileOptions
  private readonly log: Logger
  private readonly watcher: SaveWatcher
  private readonly pauses: Pauses
  /** Rises at every stop: work that began before is void. */
  private epoch = 0
  private saves = 0
  private savedAt: number | null = null
  private last: SetFile | null = null
  /** What the first file held, while no file has matched Live yet. */
  private earlier: Point[][] | undefined
  /** Our write, until Live is known to have loaded it. */
  private unconfirmed: FileStamp | null = null
  private wroteOriginal = false
  private release: Cancel | null = null
  private endReloadWait: ((loaded: boolean) => void) | null = null

  constructor(path: string, sync: SetFilePartner, options: AlsFileOptions) {
    const { computer, logger = noopLogger, pollMs = 2000, settleMs = 600 } = options
    this.path = path
    this.sync = sync
    this.options = options
    this.log = logger
    this.watcher = new SaveWatcher(path, { clock: computer.clock, log: logger, pollMs, settleMs })
    this.pauses = new Pauses(computer.clock)
  }

  get savesSeen(): number {
    return this.saves
  }

  start(changed: () => void): Promise<void> {
    this.stop()
    return this.watcher.start({
      fileEvent: () => this.holdLive(),
      notSaved: () => this.releaseLive(),
      saved: (at) => {
        this.savedAt = at
        this.saves++
        changed()
      },
    })
  }

  stop(): void {
    this.epoch++
    this.watcher.stop()
    this.pauses.end()
    this.endReloadWait?.(false)
    this.releaseLive()
  }

  cycleDone(): void {
    if (!this.endReloadWait) this.releaseLive()
  }

  async read(): Promise<AutomationSnapshot | string | null> {
    if (!this.sync.isReady && !this.forReturn) return null
    const { epoch } = this
    for (let attempt = 1; this.epoch === epoch; attempt++) {
      const isLast = attempt === MISMATCH_TRIES
      let waitMs = this.options.mismatchRetryMs ?? 500
      try {
        const answer = await this.readOnce()
        if (typeof answer !== 'string') return answer
        if (isLast) {
          this.log.warn("Live Set file does not match Live's current state", { reason: answer })
          return answer
        }
      } catch (error) {
        if (isLast) return `could not read ${this.path}: ${messageOf(error)}`
        waitMs = READ_RETRY_MS
      }
      if (this.epoch === epoch) await this.pauses.wait(waitMs)
    }
    return null
  }

  takes({ parent, target, type }: LaneRecord): boolean {
    const { last } = this
    return type !== 'envelope' && (!last || mayHold(last.set, last.map, parent, target))
  }

  async write(desired: DesiredLanes): Promise<AutomationOutcome> {
    const { last, path, sync, epoch } = this
    const { computer, backupDir } = this.options
    if (!last) return { ok: false, reason: 'the Live Set file has not been read yet' }
    const { xml, changedTracks, unresolved } = patchLanes(last.xml, last.set, last.map, desired)
    if (changedTracks === 0) return { ok: true, lanes: lanesOf(last), unresolved, reloading: false }
    if (!last.lossless) return { ok: false, reason: 'the Live Set file is not valid UTF-8' }
    const { savedAt } = last
    if (savedAt === null) return afterNextSave('merging waits for a save')
    // Opening the file again would throw away whatever Live holds beyond it.
    if (sync.lastChangeAt > savedAt) return afterNextSave('Live changed after the save')
    if (sync.shadow.exceptNotes().some(({ props }) => props._recording === true)) {
      return afterNextSave('a take would end with its Set')
    }

    // Before the file is touched: a text that doesn't parse must never replace the Set.
    const set = parseAls(xml)
    await backupSet(path, { original: !this.wroteOriginal, root: backupDir }, computer)
    this.wroteOriginal = true
    const isUnchanged = async (): Promise<boolean> =>
      (await this.hasStamp(last.stamp)) && sync.lastChangeAt <= savedAt && this.epoch === epoch
    if (!(await replaceFile(path, await promisify(gzip)(xml), isUnchanged, computer))) {
      return afterNextSave('the Set changed while merging')
    }
    const stamp = await stampOf(path)
    if (!stamp) return afterNextSave('the Set changed while merging')
    this.watcher.noteOwnWrite(stamp)
    this.unconfirmed = stamp
    const written = (this.last = { ...last, xml, set, stamp, savedAt: null })

    const confirmed = this.epoch === epoch ? this.waitForReload(stamp) : Promise.resolve(false)
    sync.expectSetPath(path)
    try {
      await this.options.openInLive(path)
    } catch (error) {
      this.log.warn('could not ask Live to reopen the Set', { error: messageOf(error) })
    }
    return { ok: true, lanes: lanesOf(written), unresolved, reloading: true, confirmed }
  }

  private async readOnce(): Promise<AutomationSnapshot | string | null> {
    // The stamp comes first, so that a save during the read keeps a write from going through.
    const stamp = await stampOf(this.path)
    if (this.unconfirmed && stamp) {
      if (sameStamp(stamp, this.unconfirmed)) return null
      this.unconfirmed = null
      this.endReloadWait?.(false)
    }
    const bytes = await readFile(this.path)
    if (!stamp) throw new Error('it is being replaced')
    const plain = isGzip(bytes) ? gunzipBounded(bytes) : bytes
    const xml = readAls(plain)
    const set = parseAls(xml)
    if (!xml.includes('<Ableton')) throw new Error('it is not a Live Set')
    this.watcher.noteRead(stamp)
    const map = mapSet(set, this.sync.shadow, this.sync.ids, this.options.hasLane)
    if (typeof map === 'string') {
      if (!this.last) this.earlier ??= allPoints(set)
      return map
    }
    const { earlier, savedAt } = this
    this.earlier = undefined
    this.last = { xml, set, map, stamp, lossless: isUtf8(plain), savedAt }
    this.savedAt = null
    return {
      owners: mappedOwners(set, map),
      lanes: lanesOf(this.last),
      ...(savedAt !== null && { savedAt }),
      ...(earlier && { earlier }),
    }
  }

  private async hasStamp(expected: FileStamp): Promise<boolean> {
    const stamp = await stampOf(this.path)
    return stamp !== null && sameStamp(stamp, expected)
  }

  private waitForReload(stamp: FileStamp): Promise<boolean> {
    const { computer, notify, reloadTimeoutMs = RELOAD_TIMEOUT_MS } = this.options
    const name = basename(this.path)
    const remind = (): void => {
      this.log.warn(
        `Live has not reopened ${name} yet. Reopen it in Live (File › Open Recent) to load collaborators' automation. Saving it first undoes the merge; it is merged again after that save.`,
      )
      notify?.(`Vantoro: reopen ${name} to load collaborators' automation`)
    }
    return new Promise((resolve) => {
      const end = (loaded: boolean): void => {
        if (this.endReloadWait !== end) return
        this.endReloadWait = null
        for (const cancel of cancels) cancel()
        if (loaded) this.unconfirmed = null
        this.releaseLive()
        resolve(loaded)
      }
      const cancels = [
        this.sync.on('reloaded', () => void this.hasStamp(stamp).then(end)),
        computer.clock.after(SLOW_RELOAD_MS, remind, true),
        computer.clock.after(reloadTimeoutMs, () => end(false), true),
      ]
      this.endReloadWait = end
    })
  }

  private holdLive(): void {
    if (this.release) return
    const release = this.sync.hold()
    const cancel = this.options.computer.clock.after(HOLD_MAX_MS, () => this.releaseLive(), true)
    this.release = () => {
      cancel()
      release()
    }
  }

  private releaseLive(): void {
    const { release } = this
    this.release = null
    release?.()
  }
}
