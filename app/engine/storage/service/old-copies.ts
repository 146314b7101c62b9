// A copy of the app's files that a change of place left behind is offered for removal. Before anything
// is removed, the folder is proved to be that copy, and not the folder in use under another name.
import { realpath, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { FormerPlace } from '../../live/index.ts'
import {
  ignore,
  isInside,
  isNetworkPath,
  overlaps,
  present,
  timedOut,
  walk,
  within,
} from '../disk/index.ts'
import { OwnRemovalError, removeOwnFiles } from '../layout/index.ts'
import type { OwnRemoval, Step } from '../layout/index.ts'
import type { StorageComputer, StorageManager } from '../manager/index.ts'
import { MoveError, placeEntry } from '../moves/index.ts'
import { driveKindOf, driveOf, filesMark, newProbeName } from '../place/index.ts'
import type { PlaceMissing } from '../place/index.ts'
import { sizeText } from '../space/index.ts'
import type { PlaceRecords, PlaceUpdate } from './place-records.ts'
import type { StorageHost } from './storage-host.ts'
import type { OldCopyView } from './storage-view.ts'

const FIRST_MEASURE_MS = 30_000
const MEASURE_MS = 60_000
const STEP_MS = 15_000
const GIVEN_UP = /^cache\.given-up-\d+(?:-\d+)?$/

export type OldCopyAction = 'measure' | 'forget' | 'remove'

interface OldCopy extends FormerPlace {
  drive: string
  measured: OwnRemoval | null
}

export interface OldCopiesOptions {
  host: Pick<StorageHost, 'log' | 'changed'>
  computer: StorageComputer
  manager: StorageManager
  records: PlaceRecords
  missingNow: (write: boolean) => Promise<PlaceMissing | null>
}

const otherFiles = (count: number): string => `${count} other ${count === 1 ? 'file' : 'files'}`

export class OldCopies {
  private readonly options: OldCopiesOptions
  private offered: OldCopy | null = null
  /** The drive that stopped answering during a removal, which hasn't ended yet. */
  private stalledOn: string | null = null
  private looking = false
  /** Rises around every save, so that a look meanwhile drops what it found. */
  private generation = 0

  constructor(options: OldCopiesOptions) {
    this.options = options
  }

  view(): OldCopyView | null {
    if (!this.offered) return null
    const { path, drive, measured } = this.offered
    const others = measured?.left.files ?? 0
    return {
      path,
      drive,
      bytes: measured?.bytes ?? null,
      ...(others > 0 && { others }),
      ...(this.stalledOn !== null && { removing: true }),
    }
  }

  assertNotRemoving(): void {
    if (this.stalledOn === null) return
    throw new MoveError(
      `The old copy on ${this.stalledOn} is still being removed. Try again in a moment.`,
    )
  }

  /** Never fails. */
  async lookForOldCopy(): Promise<void> {
    const { host, manager, records, computer } = this.options
    if (this.looking || manager.work.busy === 'old copy' || manager.timers.stopped) return
    this.looking = true
    try {
      const { generation } = this
      let found: FormerPlace | undefined
      for (const entry of records.stored().abandoned ?? [])
        if (!found && (await this.isOldCopy(entry))) found = entry
      if (generation !== this.generation) return
      if (found?.path !== this.offered?.path) {
        const drive = driveOf(found?.path ?? '', computer.platform).name
        this.offered = found ? { ...found, drive, measured: null } : null
        if (found) host.log.info("an old copy of Vantoro's files is there again", { drive })
        host.changed()
      }
      if (this.offered?.measured === null) await this.measureOld(this.offered, FIRST_MEASURE_MS)
    } finally {
      this.looking = false
    }
  }

  async act(action: OldCopyAction): Promise<string> {
    this.assertNotRemoving()
    const copy = this.offered
    if (!copy) throw new MoveError("There's no old copy of Vantoro's files to remove.")
    if (action === 'remove') return this.remove(copy)
    if (action === 'forget') {
      await this.endOffer({ keep: [placeEntry(copy.path, copy.id)] })
      return `The old copy on ${copy.drive} stays where it is. Vantoro won't offer to remove it again.`
    }
    const measured = await this.measureOld(copy, MEASURE_MS)
    if (!measured) return `${copy.drive} isn't answering. Try again in a moment.`
    const { bytes, left } = measured
    return `${sizeText(bytes)} of Vantoro's files${left.files > 0 ? `, ${otherFiles(left.files)}` : ''}.`
  }

  private async isOldCopy({ path, id }: FormerPlace): Promise<boolean> {
    const { manager, records } = this.options
    const { place, ctx } = manager
    if (place.missing || overlaps(path, place.state.path, ctx.platform)) return false
    if (isInside(path, dirname(ctx.cache), ctx.platform) && !GIVEN_UP.test(basename(path)))
      return false
    const mark = await place.probe(() => filesMark(path, ctx.platform)).catch(ignore)
    return id === undefined ? mark === true : mark === id && id !== records.stored().id
  }

  private async measureOld(copy: OldCopy, ms: number): Promise<OwnRemoval | null> {
    const { computer, host } = this.options
    const counting = removeOwnFiles(copy.path, computer.platform, { dry: true })
    const measured = await within(computer.clock, ms, counting).catch(ignore)
    if (!measured || timedOut(measured)) return null
    copy.measured = measured
    host.changed()
    return measured
  }

  private async endOffer(update: PlaceUpdate): Promise<void> {
    this.generation++
    await this.options.records.applyPlace(update).finally(() => this.generation++)
    this.offered = null
    this.options.host.changed()
  }

  /** When a step hangs, the person is told at once; the place stays locked until that step has ended. */
  private async remove(copy: OldCopy): Promise<string> {
    const { host, manager } = this.options
    const stalled = Promise.withResolvers<never>()
    const onStall = (removed: number): void => {
      this.stalledOn = copy.drive
      host.changed()
      const what = `${copy.drive} stopped answering while Vantoro was removing the old copy`
      const rest =
        removed > 0
          ? '. Part of it is removed; the rest is still offered.'
          : ', so it is still offered.'
      stalled.reject(new MoveError(what + rest))
    }
    const work = manager.work.run('old copy', async () => {
      await this.assertRemovable(copy)
      return this.removeFiles(copy, onStall)
    })
    void work.catch(ignore).then(() => {
      if (this.stalledOn === null) return
      this.stalledOn = null
      host.changed()
      return this.lookForOldCopy()
    })
    return Promise.race([work, stalled.promise])
  }

  private async assertRemovable({ path, drive }: OldCopy): Promise<void> {
    const { computer, records, missingNow } = this.options
    const bounded = async <T>(work: Promise<T>): Promise<T> => {
      const result = await within(computer.clock, STEP_MS, work)
      if (!timedOut(result)) return result
      throw new MoveError(
        `${drive} isn't answering, so Vantoro didn't remove the old copy. Try again in a moment.`,
      )
    }
    if (await missingNow(true)) {
      throw new MoveError(
        "Vantoro can't make sure that folder isn't the one it uses while its own folder can't be reached, so it didn't remove it.",
      )
    }
    if (isNetworkPath(path) || (await bounded(driveKindOf(path, computer))) === 'network') {
      throw new MoveError(
        `${path} is on a network drive, where Vantoro can't make sure it isn't the folder it uses now: it didn't remove it. Remove it yourself if you don't need it.`,
      )
    }
    const entry = records
      .stored()
      .abandoned?.find((one) => samePath(one.path, path, computer.platform))
    if (!entry || !(await bounded(this.isOldCopy(entry))))
      throw new MoveError("That folder isn't an old copy of Vantoro's files any more.")
    if (!(await bounded(this.proveOther(path).catch(() => false)))) {
      throw new MoveError(
        "Vantoro couldn't make sure that folder isn't the one it uses now, so it didn't remove it.",
      )
    }
  }

  /** Paths can't tell a mount or a mapped drive of the same folder; a file written into one can. */
  private async proveOther(candidate: string): Promise<boolean> {
    const { cache, platform } = this.options.manager.ctx
    const [inUse, other] = await Promise.all([realpath(cache), realpath(candidate)])
    if (overlaps(inUse, other, platform)) return false
    const name = newProbeName()
    try {
      await writeFile(join(inUse, name), '')
      const files = await walk(other)
      return (
        !files.some(({ path }) => basename(path) === name) && !(await present(join(other, name)))
      )
    } finally {
      await rm(join(inUse, name), { force: true }).catch(ignore)
    }
  }

  private async removeFiles(copy: OldCopy, onStall: (removed: number) => void): Promise<string> {
    const { host, computer } = this.options
    const { path, drive } = copy
    let removed = 0
    let stopped = false
    const stall = (): void => {
      stopped = true
      onStall(removed)
    }
    const step: Step = async (call) => {
      if (stopped) throw new Error('the removal was stopped')
      return call().finally(computer.clock.after(STEP_MS, stall, true))
    }
    const options = { step, stop: () => stopped, onRemoved: () => removed++ }
    const result = await removeOwnFiles(path, computer.platform, options).catch(
      (error: unknown) => {
        if (stopped) return null
        const cause = error instanceof OwnRemovalError ? error.cause : error
        throw new MoveError(`The old copy couldn't be removed (${messageOf(cause)}).`)
      },
    )
    if (!result || result.stopped) {
      copy.measured = null
      host.log.info("an old copy's removal stopped: its drive stopped answering", {
        drive,
        removed,
      })
      return ''
    }
    const { gone, bytes, left } = result
    host.log.info("the old copy of Vantoro's files was removed", { drive, ...left })
    await this.endOffer({ unabandon: [path] })
    if (gone) return `Removed the old copy of Vantoro's files from ${drive} (${sizeText(bytes)}).`
    const stayed = left.files === 0 ? 'The other folders' : otherFiles(left.files)
    return `Vantoro removed its files from ${path}. ${stayed} there ${left.files === 1 ? 'was' : 'were'} left alone.`
  }
}
