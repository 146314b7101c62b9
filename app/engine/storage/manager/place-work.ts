// The lock under which the storage folder's place is changed, and the work that takes it by itself:
// recovering a change that was cut short, and sweeping up what one set aside.
import { basename } from 'node:path'
import { Queue, errorCode, messageOf } from '@vantoro/core'
import type { Cancel, TimerScope } from '@vantoro/core'
import type { KeptPlace, StoredStorage } from '../../live/index.ts'
import {
  filesToSweep,
  keptToGiveUp,
  readJournalFile,
  recoverMove,
  setDamagedAside,
  setJournalAside,
  sweepAsides,
} from '../moves/index.ts'
import type { Journal, PlaceContext, RecoveryRecord } from '../moves/index.ts'
import { driveOf } from '../place/index.ts'
import type { CachePlace } from '../place/index.ts'

const BUSY_RETRY_MS = 5000
const REFUSED_RETRY_MS = 60_000
const STUCK_AFTER = 3
const SWEEP_FIRST_MS = 60_000
const SWEEP_MAX_MS = 3_600_000

export type PlaceWorkName = 'recover' | 'mark' | 'search' | 'move' | 'choose' | 'old copy'

/** A journal was given up. */
export interface Stuck {
  code: string | null
  damaged?: true
}

/** The settings' side of the place. */
export interface PlaceRecordsPort {
  stored(): StoredStorage
  applyRecovered(record: RecoveryRecord): Promise<void>
  keptMerged(paths: string[]): Promise<void>
  giveUpKept(entries: KeptPlace[]): Promise<void>
}

export interface PlaceWorkOptions {
  ctx: PlaceContext
  timers: TimerScope
  place: Pick<CachePlace, 'out' | 'check'>
  records: PlaceRecordsPort
  onStuck: (stuck: Stuck) => void
}

export class PlaceWork {
  private readonly options: PlaceWorkOptions
  private readonly ctx: PlaceContext
  private readonly lock = new Queue()
  /** The one that runs, then those that wait. */
  private readonly names: PlaceWorkName[] = []
  private refused = 0
  private sweepDelay = SWEEP_FIRST_MS
  private cancelRecovery: Cancel | undefined
  private cancelSweep: Cancel | undefined

  constructor(options: PlaceWorkOptions) {
    this.options = options
    this.ctx = options.ctx
  }

  get busy(): PlaceWorkName | null {
    return this.names[0] ?? null
  }

  run<T>(name: PlaceWorkName, work: () => Promise<T>): Promise<T> {
    this.names.push(name)
    return this.lock.run(() => work().finally(() => this.names.shift()))
  }

  /** Never fails, and never queues behind other work. */
  async recover(): Promise<void> {
    if (this.options.timers.stopped) return
    if (this.busy) return this.recoverIn(BUSY_RETRY_MS)
    await this.run('recover', async () => {
      await this.sortOutJournal()
      if (await this.sweep()) await this.reviewKept()
    })
  }

  /** Whether a sweep would still bring files of sessions. */
  async setAsideToMerge(): Promise<boolean> {
    const journal = await readJournalFile(this.ctx.journal)
    return filesToSweep(this.ctx, this.sweepOptions(journal))
  }

  private recoverIn(ms: number): void {
    this.cancelRecovery?.()
    this.cancelRecovery = this.options.timers.after(ms, () => void this.recover(), true)
  }

  private async sortOutJournal(): Promise<void> {
    const { ctx } = this
    const { records, place, onStuck } = this.options
    const onDone = (record: RecoveryRecord): Promise<void> => records.applyRecovered(record)
    let code: string | null = null
    try {
      if (await setDamagedAside(ctx)) {
        ctx.log.warn("a record of a move of Vantoro's files that isn't one was set aside")
        onStuck({ code: null, damaged: true })
      }
      if (await recoverMove(ctx, onDone)) void place.check()
    } catch (error) {
      code = errorCode(error) ?? null
    }
    this.refused = (await readJournalFile(ctx.journal)) === 'none' ? 0 : this.refused + 1
    if (this.refused === 0) return
    if (this.refused < STUCK_AFTER) return this.recoverIn(REFUSED_RETRY_MS)

    this.refused = 0
    const journal = await setJournalAside(ctx, onDone).catch(() => null)
    if (!journal) {
      ctx.log.warn("a journal of a move that can't be sorted out couldn't be set aside")
      return this.recoverIn(REFUSED_RETRY_MS)
    }
    const fields = { kind: journal.kind, phase: journal.phase, code }
    ctx.log.warn("a move of Vantoro's files that Windows keeps refusing was set aside", fields)
    onStuck({ code })
  }

  private sweepOptions(journal: Journal | string) {
    const { abandoned = [], kept = [] } = this.options.records.stored()
    const remembered = [...abandoned, ...kept].map(({ path }) => path)
    return { journal: typeof journal === 'string' ? null : journal, remembered }
  }

  /** Whether the folder is settled: nothing of a change is left to do. */
  private async sweep(): Promise<boolean> {
    const { ctx } = this
    const { place, records, timers } = this.options
    const journal = await readJournalFile(ctx.journal)
    // Which folders an unreadable journal names isn't known.
    if (place.out || journal === 'unreadable') return false
    const { merged, left, retry } = await sweepAsides(ctx, this.sweepOptions(journal)).catch(
      (error: unknown) => {
        this.warn("what is set aside of Vantoro's folder couldn't be looked at")(error)
        return { merged: [], left: [], retry: true }
      },
    )
    if (merged.length > 0)
      await records.keptMerged(merged).catch(this.warn("what the sweep merged couldn't be noted"))
    if (left.length > 0) {
      const names = left.map((path) => basename(path))
      ctx.log.info("what is set aside of Vantoro's folder is kept, to be merged", { names })
    }
    this.cancelSweep?.()
    if (retry) this.cancelSweep = timers.after(this.sweepDelay, () => void this.recover(), true)
    this.sweepDelay = retry ? Math.min(2 * this.sweepDelay, SWEEP_MAX_MS) : SWEEP_FIRST_MS
    return !retry && journal === 'none'
  }

  private async reviewKept(): Promise<void> {
    const { ctx } = this
    const { records } = this.options
    const needless = await keptToGiveUp(ctx, records.stored().kept ?? [])
    if (needless.length === 0) return
    ctx.log.info(
      "a move's checked copy kept while the store in use wasn't known is given up: the store in use holds the person's files",
      { drives: needless.map(({ path }) => driveOf(path, ctx.platform).name) },
    )
    await records
      .giveUpKept(needless)
      .catch(this.warn("the copies kept couldn't be looked at again"))
  }

  private warn(message: string): (error: unknown) => void {
    return (error) => this.ctx.log.warn(message, { error: messageOf(error) })
  }
}
