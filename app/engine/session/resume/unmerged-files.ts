// Live may have a Set's file open of which nothing is to be merged. Each is noted, so that the next return from that file
// finds what its person has done to it since, and no more.
import { messageOf } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { LaneRecord } from '../../reconcile/index.ts'
import { agreedOf } from '../../return/index.ts'
import type { ResumePoint, SetFileStamp, TakenPoint } from '../store/index.ts'
import type { ResumerOptions } from './resumer.ts'

export class UnmergedFiles {
  private readonly ctx: SyncContext
  private readonly persistence: ResumerOptions['persistence']
  private readonly returning: ResumerOptions['workers']['returning']
  private replacedFile: SetFileStamp | undefined

  constructor(
    ctx: SyncContext,
    { persistence, workers }: Pick<ResumerOptions, 'persistence' | 'workers'>,
  ) {
    this.ctx = ctx
    this.persistence = persistence
    this.returning = workers.returning
  }

  /** Live holds what it held at that point, of which all was merged: what is done to its files next has them as base. */
  holds({ agreed }: ResumePoint): void {
    this.returning.reset(agreedOf(agreed))
  }

  /**
   * The session's version replaces what Live has just opened: the same file brings none of it later. `named` is the
   * point that it names, if that is known.
   */
  replaced(file: ResumePoint | SetFileStamp, named?: string): void {
    const { shadow, ids } = this.ctx
    const { persistence, returning } = this
    const isSave = 'doc' in file
    returning.reopened(agreedOf(isSave ? file.agreed : undefined))
    if (isSave) return
    persistence?.saves.take(file, {
      live: shadow.snapshot(),
      ids: ids.pairsInPieces(),
      unshared: [],
      previews: {},
      agreed: returning.asFound(),
      ...(named && { prev: named }),
    })
    this.replacedFile = file
  }

  /** This file names no point. What its person does to it at home can be merged against what Live had at the start. */
  beganAs(file: SetFileStamp, atStart: Pick<TakenPoint, 'live' | 'ids'>): void {
    this.persistence?.saves.take(file, atStart)
  }

  /** What Live had before the session's lanes were written into it, which can be read only after the pairing. */
  lanesFound(lanes: LaneRecord[]): void {
    const { replacedFile: file } = this
    this.replacedFile = undefined
    if (file) this.persistence?.saves.toldLate(file, { lanes })
  }

  /** The person let the session's version replace the Set: they aren't asked about this file again. */
  async givenUp(file: SetFileStamp): Promise<void> {
    const { persistence } = this
    if (!persistence) return
    const consumed = { file, exact: false, at: this.ctx.clock.now() }
    const point = { ...persistence.point(), consumed }
    await persistence.saves.noteMerged(file, point).catch((error: unknown) => {
      this.ctx.log.warn("the person's answer about their Set couldn't be kept", {
        error: messageOf(error),
      })
    })
  }
}
