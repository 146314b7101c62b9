// The engine's one owner of where the app keeps its files. It feeds the manager with the person's
// settings and the running session, and turns what the manager reports into notices and the view.
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { docFiles, livePaths, policyOf } from '../cleanup/index.ts'
import type { RunningUse } from '../cleanup/index.ts'
import { LOOK_MS } from '../disk/index.ts'
import { RunningUploads } from '../files/index.ts'
import type { FileUses } from '../files/index.ts'
import { StorageManager } from '../manager/index.ts'
import type { StorageComputer, StorageOverrides } from '../manager/index.ts'
import { MoveError } from '../moves/index.ts'
import { driveOf, missingRefusal } from '../place/index.ts'
import type { PlaceMissing, PlaceState } from '../place/index.ts'
import type { SpaceGate } from '../space/index.ts'
import { DriveSearch } from './drive-search.ts'
import type { DriveSearchOptions } from './drive-search.ts'
import { followLive, playerDir } from './live-folders.ts'
import { madeRoomNotice, stuckNotice } from './notice-texts.ts'
import { OldCopies } from './old-copies.ts'
import type { OldCopyAction } from './old-copies.ts'
import { PlaceChanges } from './place-changes.ts'
import type { SessionPhase } from './place-changes.ts'
import { PlaceRecords } from './place-records.ts'
import type { StorageHost } from './storage-host.ts'
import { StorageNotices } from './storage-notices.ts'
import { storageUsage } from './storage-usage.ts'
import type { StorageUsage } from './storage-usage.ts'
import { storageView } from './storage-view.ts'
import type { StorageView } from './storage-view.ts'

const FOLLOW_LIVE_MS = 5000
const OLD_COPY_EVERY_MS = 30_000
/** Long enough for a sleeping disk to spin up. */
const LINKED_WRITE_MS = 11_000

export interface StorageServiceOptions extends Pick<DriveSearchOptions, 'substitutions'> {
  computer: StorageComputer
  cacheDir: string
  overrides?: StorageOverrides | undefined
}

export class StorageService {
  readonly manager: StorageManager
  /**
   * One instance for all sessions, handed out by transfers().
   */
  private readonly uploads = new RunningUploads()
  private readonly host: StorageHost
  private readonly computer: StorageComputer
  private readonly records: PlaceRecords
  private readonly notices: StorageNotices
  private readonly search: DriveSearch
  private readonly oldCopies: OldCopies
  private readonly changes: PlaceChanges
  private readonly subscriptions: Cancel[]

  constructor(host: StorageHost, options: StorageServiceOptions) {
    const { computer, cacheDir, overrides, substitutions } = options
    this.host = host
    this.computer = computer
    // The records and the manager need each other. The functions here read `this.manager` and
    // `this.oldCopies` only when called, so the records can be made first, but mustn't be used
    // before the constructor is through.
    const records = (this.records = new PlaceRecords({
      host,
      computer,
      place: () => this.manager.place,
      onSettled: () => {
        host.changed()
        void this.oldCopies.lookForOldCopy()
      },
    }))
    const manager = (this.manager = new StorageManager({
      computer,
      cacheDir,
      overrides,
      records,
      log: host.log,
      // Functions rather than values, so the manager gets the settings and the session as they are
      // when it asks.
      playerDir: () => playerDir(computer, host),
      policy: () => policyOf(host.settings()),
      runningRoom: () => host.running()?.room ?? null,
      inUse: () => this.inUse(),
      listed: () => host.listedSessions(),
    }))
    const missingNow = (write: boolean) => this.missingNow(write)
    const parts = { host, computer, manager, records, missingNow }
    const notices = (this.notices = new StorageNotices(host, manager))
    this.search = new DriveSearch({ ...parts, substitutions })
    this.oldCopies = new OldCopies(parts)
    // Has to follow the old copies, which are passed by value here and not through a function.
    this.changes = new PlaceChanges({ ...parts, oldCopies: this.oldCopies })
    // Kept so that stop() can cancel each of them. In the 'stuck' notice, no stored location means
    // that the files are in the home folder.
    this.subscriptions = [
      manager.on('change', () => host.changed()),
      manager.on('stuck', (stuck) => host.notice(stuckNotice(stuck, !host.stored().location))),
      manager.on('relieved', ({ bytes }) => host.notice(madeRoomNotice(bytes))),
      manager.gate.on('waiting', (disks) => notices.waitsChanged(disks)),
      manager.gate.on('room', (volume) => notices.roomAgain(volume)),
      manager.place.on('change', (now, before) => this.placeChanged(now, before)),
    ]
  }

  /** As last known. */
  get missing(): PlaceMissing | null {
    return this.manager.place.missing
  }

  get placeChanging(): 'move' | 'choose' | null {
    return this.changes.changing
  }

  async start(): Promise<void> {
    const { host, computer, manager, oldCopies } = this
    // Everything below reads the place, so the manager has to be up first.
    await manager.start()
    // On a drive that hangs, each further look would only add its time limit to the start.
    if (!manager.work.busy && !manager.place.slow) {
      // Goes through the manager's work runner like the moves do. A failure is only logged: the
      // app can start without a marker.
      await manager.work
        .run('mark', () => this.records.markPlace())
        .catch((error: unknown) =>
          host.log.debug("couldn't mark the folder of Vantoro's files", {
            error: messageOf(error),
          }),
        )
    }
    this.search.follow()
    // Once now, since the timer first fires after its interval.
    followLive(manager, computer, host)
    manager.timers.every(FOLLOW_LIVE_MS, () => followLive(manager, computer, host), true)
    void oldCopies.lookForOldCopy()
    manager.timers.every(OLD_COPY_EVERY_MS, () => void oldCopies.lookForOldCopy(), true)
    host.changed()
  }

  /**
   * The listeners go first, so nothing that the manager reports while it stops reaches the host.
   */
  stop(): Promise<void> {
    for (const unsubscribe of this.subscriptions) unsubscribe()
    return this.manager.stop()
  }

  /** For every session's `FileSync`. */
  transfers(): { space: SpaceGate; uses: FileUses; uploads: RunningUploads } {
    return { space: this.manager.gate, uses: this.manager.uses, uploads: this.uploads }
  }

  /** Where the files are. */
  location(): string {
    // movedTo() is null as long as the files are in the home folder.
    return this.manager.place.movedTo() ?? this.manager.ctx.cache
  }

  movedDrive(): string | null {
    const target = this.manager.place.movedTo()
    // Null for the home folder, otherwise the name of the drive.
    return target && driveOf(target, this.computer.platform).name
  }

  /**
   * Looks afresh, unlike the `missing` getter. `write` asks for the more thorough look that a
   * change of place needs before it starts.
   */
  async missingNow(write = false): Promise<PlaceMissing | null> {
    const { place } = this.manager
    // A place known not to answer is reported as it is; another look could only wait out its time
    // limit again.
    if (place.missing?.why === 'unanswering') return place.missing
    if (!write) return (await place.fresh()).missing
    const linked = place.movedTo() !== null
    // A place elsewhere gets the longer limit. If it still doesn't answer, that silence is itself
    // the reason given; for the home folder the last known state decides.
    const { state, answered } = await place.lookWithin(linked ? LINKED_WRITE_MS : LOOK_MS, true)
    return answered || !linked ? state.missing : place.silence()
  }

  /** When a session starts or ends: the notice of a missing folder reads differently in one. */
  refreshPlaceNotice(): void {
    this.notices.refreshPlace()
  }

  view(): StorageView {
    const { moving } = this.changes
    const oldCopy = this.oldCopies.view()
    // `moving` and `oldCopy` are left out when there is nothing to say, rather than sent as null.
    return { ...storageView(this.manager), ...(moving && { moving }), ...(oldCopy && { oldCopy }) }
  }

  usage(): Promise<StorageUsage> {
    return storageUsage(this.manager, this.host)
  }

  /**
   * Both fields arrive unchecked, so each is tested before use, and anything unknown ends in the
   * error at the bottom.
   */
  async clean({ what, id }: { what?: unknown; id?: unknown }): Promise<string> {
    const { place, cleaner } = this.manager
    // Even with no known reason, a place marked as unusable stops the cleanup, with its silence as
    // the reason. The result may be null or false, so only its truth is tested.
    const missing = (await this.missingNow()) ?? (place.unusable && place.silence())
    if (missing) throw new MoveError(missingRefusal(missing))
    if (what === 'caches') return cleaner.clearCaches()
    if (what === 'old-sessions') return cleaner.clearOldSessions()
    // The id may hold only ASCII letters, digits, '_' and '-', at most 64 of them. '..' or 'a/b'
    // therefore never gets to removeSession, where an id with a separator could point outside one
    // session. The view is refreshed even if the removal fails.
    if (what === 'session' && typeof id === 'string' && /^[\w-]{1,64}$/.test(id))
      return cleaner.removeSession(id).finally(() => this.host.changed())
    throw new Error('Unknown cleanup.')
  }

  move(folder: string | null, session: SessionPhase, anyway = false): Promise<string> {
    return this.changes.move(folder, session, anyway)
  }

  choose(folder: string | null, session: SessionPhase, anyway = false): Promise<string> {
    return this.changes.choose(folder, session, anyway)
  }

  oldCopyAction(action: OldCopyAction): Promise<string> {
    return this.oldCopies.act(action)
  }

  /**
   * What the cleanup has to spare for the running session: the files its document names, by their
   * keys, and the paths in use in Live. Null means that no session runs.
   */
  private inUse(): RunningUse | null {
    const running = this.host.running()
    if (!running) return null
    const shas = new Set(docFiles(running.doc()).keys())
    return { room: running.room, shas, paths: livePaths(running.live(), this.computer.platform) }
  }

  /**
   * The search and the notices take the change in before the host hears of it, and the view is
   * refreshed last, so that it shows the result of all of them. The look for an old copy isn't
   * awaited; its outcome comes later.
   */
  private placeChanged(now: PlaceState, before: PlaceState): void {
    this.search.follow()
    this.notices.placeChanged(now, before)
    void this.oldCopies.lookForOldCopy()
    this.host.placeChanged(now, before)
    this.host.changed()
  }
}
