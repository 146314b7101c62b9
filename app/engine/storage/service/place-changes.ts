// The person's two ways to change where the files are: moving them, and choosing another place while
// they can't be reached. This decides when they may run and what the person is told.
import { isAbsolute, join } from 'node:path'
import { samePath } from '../../live/index.ts'
import type { StorageComputer, StorageManager } from '../manager/index.ts'
import { MoveError, SUBFOLDER, assertCanLinkNear, choosePlace, moveCache } from '../moves/index.ts'
import { driveKindOf, driveQuestion, missingRefusal } from '../place/index.ts'
import type { PlaceMissing } from '../place/index.ts'
import { sizeText } from '../space/index.ts'
import type { OldCopies } from './old-copies.ts'
import type { PlaceRecords } from './place-records.ts'
import type { StorageHost } from './storage-host.ts'

export const WHOLE_PATH = 'Type the whole path of a folder, like D:\\Vantoro.'
/**
 * Least time between two view updates during a move. The figures themselves are stored on each
 * call, so only the redraws are thinned out.
 */
const PROGRESS_EVERY_MS = 250

/**
 * `false` means no session. Any other value refuses both changes, and picks the message from
 * IN_SESSION.
 */
export type SessionPhase = 'starting' | 'leaving' | 'running' | false
type Change = 'move' | 'choose'

const LEAVING = 'Vantoro is leaving the session. Try again in a moment.'
/**
 * The two nested Records make the compiler ask for a text for each pair of change and phase, so a
 * phase added to SessionPhase doesn't compile until both changes have words for it.
 */
const IN_SESSION: Record<Change, Record<Exclude<SessionPhase, false>, string>> = {
  move: {
    starting:
      "A session is starting, so Vantoro's files can't be moved now. Try again in a moment.",
    leaving: LEAVING,
    running: "Leave the session first: Live plays files of Vantoro's folder while it runs.",
  },
  choose: {
    starting:
      "A session is starting, so another place for Vantoro's files can't be chosen now. Try again in a moment.",
    leaving: LEAVING,
    running: "Leave the session first, then choose another place for Vantoro's files.",
  },
}

export interface PlaceChangesOptions {
  host: Pick<StorageHost, 'changed' | 'placeFree'>
  computer: StorageComputer
  manager: StorageManager
  records: PlaceRecords
  oldCopies: Pick<OldCopies, 'view' | 'assertNotRemoving'>
  missingNow: (write: boolean) => Promise<PlaceMissing | null>
}

/**
 * Trims both for the test and in the result: on Windows ' D:\Files ' gives 'D:\Files', while
 * 'Files' or an empty text is refused.
 */
function wholePath(folder: string): string {
  if (!isAbsolute(folder.trim())) throw new MoveError(WHOLE_PATH)
  return folder.trim()
}

export class PlaceChanges {
  /**
   * Set from the moment a change is accepted until it has ended, well or badly. It is also the
   * lock that turns a second change away.
   */
  changing: Change | null = null
  /**
   * Stays null during a choice, since only a move reports progress.
   */
  moving: { copied: number; total: number } | null = null
  private readonly options: PlaceChangesOptions
  /**
   * Minus infinity lets the first report through whatever the clock reads, as the time since then
   * is infinite.
   */
  private progressAt = -Infinity

  constructor(options: PlaceChangesOptions) {
    this.options = options
  }

  /** Null moves the files back to the home folder. */
  move(folder: string | null, session: SessionPhase, anyway = false): Promise<string> {
    const { manager, records, oldCopies, missingNow } = this.options
    const { ctx, probe } = manager
    // The checks run inside changingPlace, so `changing` is already set while they wait, and a
    // second request is refused instead of racing this one.
    return this.changingPlace('move', session, async () => {
      // A move needs the present files within reach. When they aren't, the refusal points to
      // choose(), which is meant for that case.
      const missing = await missingNow(true)
      if (missing) {
        const advice = 'To keep them somewhere else, choose another place for them.'
        throw new MoveError(`${missingRefusal(missing)} ${advice}`)
      }
      const target = folder === null ? ctx.cache : wholePath(folder)
      const old = oldCopies.view()?.path
      // Both the folder itself and SUBFOLDER inside it are compared, so the person can't reach the
      // old copy by typing the folder that holds it either.
      if (old && [target, join(target, SUBFOLDER)].some((to) => samePath(to, old, ctx.platform))) {
        throw new MoveError(
          `${old} is the old copy of Vantoro's files that Settings › Storage offers to remove. Remove it there first, or choose an empty folder.`,
        )
      }
      // Going home asks nothing about links or the kind of drive; those questions are for a folder
      // the person typed.
      if (folder !== null) await this.askFirst(target, anyway)
      // Makes the view show the move at once, before moveCache has any figures. The total is 0 at
      // this point, so whatever works out a share of it must allow for that.
      this.progress(0, 0)
      const { to, bytes, moved } = await this.locked('move', () =>
        moveCache(ctx, {
          target,
          probe,
          progress: (copied, total) => this.progress(copied, total),
          onDone: (apply) => records.applyPlace({ apply }),
          // Without `apply` the stored place stays as it is, and only the list of folders offered
          // for removal grows.
          onLeftover: (entry) => records.applyPlace({ leftovers: [entry] }),
        }),
      )
      // Nothing to move counts as a success with its own answer, not as an error.
      if (!moved) return "Vantoro's files are there already."
      const where = to === ctx.cache ? "Vantoro's own folder" : to
      return bytes === 0
        ? `Vantoro keeps its files in ${where} now.`
        : `Moved ${sizeText(bytes)} to ${where}. Vantoro's folder points there now.`
    })
  }

  /** Null chooses the home folder on this computer. */
  choose(folder: string | null, session: SessionPhase, anyway = false): Promise<string> {
    const { manager, records, missingNow } = this.options
    const { ctx, place, work } = manager
    return this.changingPlace('choose', session, async () => {
      // Comes before the look at the present place, which may take seconds, so a path that isn't
      // whole is refused at once.
      const target = folder === null ? null : wholePath(folder)
      const missing = await missingNow(true)
      // A choice is only for files that can't be reached. If they answer again, it ends here as a
      // success and no record changes.
      if (!missing)
        return "Vantoro's files can be reached again: they stay where they are, and everything goes on."
      // A typed folder gets the same questions as in a move. For the home folder there is one
      // question instead: whether it is itself the missing place, since then it can't be the way
      // out.
      if (target !== null) await this.askFirst(target, anyway)
      else if (samePath(missing.path, ctx.cache, ctx.platform)) {
        throw new MoveError(
          "Vantoro's own folder on this computer is the one it can't use now, so it can't keep its files there. Choose another folder for them.",
        )
      }
      // True only for a place elsewhere that ran into a time limit. movedTo() is null for the home
      // folder, so `linked: true` below holds whenever `known` is passed.
      const isSilent = missing.code === 'ETIMEDOUT' && place.movedTo() !== null
      const { to, adopted, merging } = await this.locked('choose', async () => {
        const chosen = await choosePlace(ctx, {
          target,
          stored: () => records.stored(),
          known: isSilent ? { path: missing.path, linked: true, missing } : undefined,
          // The comma runs restartLooks first and then returns the promise of the write, so
          // choosePlace can wait until the new place is stored.
          onChosen: (apply) => (place.restartLooks(), records.applyPlace({ apply })),
          onRecovered: (record) => records.applyRecovered(record),
        })
        // Runs inside the same piece of locked work as the choice. Its result only picks the text
        // below, where `adopted` goes first.
        return { ...chosen, merging: await work.setAsideToMerge() }
      })
      const where = target === null ? "Vantoro's own folder on this computer" : to
      const now = `Vantoro keeps its files in ${where} now`
      if (adopted) return `${now}: they were there already.`
      return merging
        ? `${now}. The files it still had on this computer go there too; any others download again as they're needed.`
        : `${now}. Your sessions' files download again as they're needed.`
    })
  }

  /**
   * Shared frame of both changes. Nothing is awaited between the checks and setting `changing`, so
   * two requests made together can't both pass. The refusals are thrown before the `try`: a
   * refused request must not run the `finally`, which would clear the state of the change that is
   * still running.
   */
  private async changingPlace(
    change: Change,
    session: SessionPhase,
    work: () => Promise<string>,
  ): Promise<string> {
    const { host, oldCopies } = this.options
    if (session) throw new MoveError(IN_SESSION[change][session])
    if (this.changing) throw new MoveError("Vantoro's files are being moved already.")
    oldCopies.assertNotRemoving()
    this.changing = change
    try {
      return await work()
    } finally {
      // Cleared before the host is told, so that a view or a waiting task that looks at once finds
      // no change under way.
      this.changing = this.moving = null
      this.progressAt = -Infinity
      host.changed()
      host.placeFree()
    }
  }

  /** Also a change that failed may have left a journal, or folders to merge. */
  private async locked<T>(change: Change, work: () => Promise<T>): Promise<T> {
    const { manager } = this.options
    try {
      const result = await manager.work.run(change, work)
      manager.place.restartLooks()
      await manager.place.check(true)
      manager.gate.wake()
      return result
    } finally {
      void manager.work.recover()
    }
  }

  /**
   * With calls at 0, 100 and 260 ms, the host hears of the first and the third; the figures of the
   * second are still in `moving` for a view drawn for another reason.
   */
  private progress(copied: number, total: number): void {
    const now = this.options.computer.clock.monotonic()
    this.moving = { copied, total }
    if (now - this.progressAt < PROGRESS_EVERY_MS) return
    this.progressAt = now
    this.options.host.changed()
  }

  /**
   * `anyway` skips only the question about the drive, by taking it for a fixed one; whether a link
   * can be made is checked regardless. The code 'storage_removable' tells this question from a
   * plain refusal, and the same request with `anyway` set gets past it.
   */
  private async askFirst(target: string, anyway: boolean): Promise<void> {
    const { computer, manager } = this.options
    await assertCanLinkNear(manager.ctx, target)
    const kind = anyway ? 'fixed' : await driveKindOf(target, computer)
    if (kind === 'removable' || kind === 'network')
      throw new MoveError(driveQuestion(target, kind, computer.platform), 'storage_removable')
  }
}
