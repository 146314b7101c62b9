// Which Set, in which run of Live, a session is paired with, and the notes that the session leaves in
// that Set: its mark, and the id of a resume point.
import { messageOf, pause } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { namedPoint, scriptNamesPoints } from './choose-return.ts'
import { PAIRING_GIVEN_UP } from './replace-ask.ts'

const CLEAR_TRIES = 3
const CLEAR_RETRY_MS = 300
/** How long Live may take to open a Set that the app wrote. */
const REOPEN_MS = 120_000

export interface SessionMark {
  room: string
  server: string
}

type Context = Pick<SyncContext, 'bridge' | 'status' | 'clock' | 'log'>

export class PairedSet {
  /** The session's Set file. */
  path: string | undefined
  /** The run of Live as last seen, and as it was at the end of the last finished pairing. */
  instance: string | undefined
  pairedInstance: string | undefined

  private reopenBy = 0
  private readonly ctx: Context
  private readonly marker: SessionMark | undefined

  constructor(ctx: Context, marker: SessionMark | undefined) {
    this.ctx = ctx
    this.marker = marker
  }

  /** The Set that is open in Live carries this session's mark. */
  get isMarked(): boolean {
    return this.marker !== undefined && this.ctx.bridge.welcome?.set.room === this.marker.room
  }

  /** Takes the Set that is open in Live as the session's. */
  takeOpenSet(): void {
    const { welcome } = this.ctx.bridge
    this.instance = welcome?.instance
    this.path = welcome?.set.path ?? this.path
  }

  /** The app wrote into the Set's file what Live lacked, and has Live open it. */
  expectReopening(path: string): void {
    this.path = path
    this.reopenBy = this.ctx.clock.monotonic() + REOPEN_MS
  }

  /** True, once, when Live opened the Set at the app's request. */
  takeReopening(): boolean {
    const expected = this.ctx.clock.monotonic() < this.reopenBy
    this.reopenBy = 0
    return expected
  }

  /** Gives the new path when the paired Set was saved under another one. */
  followPath(): string | undefined {
    const path = this.ctx.bridge.welcome?.set.path
    if (!this.ctx.status.ready || !path || path === this.path) return undefined
    return (this.path = path)
  }

  mark(): void {
    if (!this.marker || this.isMarked) return
    this.ctx.bridge.mark(this.marker.room, this.marker.server).catch((error: unknown) => {
      this.ctx.log.debug('could not mark the Live Set', { error: messageOf(error) })
    })
  }

  /** A Set saved from here on must not name a point that it no longer descends from. */
  async clearNamedPoint(gone: () => boolean, keep?: string): Promise<void> {
    const { bridge, clock, log } = this.ctx
    if (!namedPoint(bridge.welcome) || !scriptNamesPoints(bridge.welcome)) return
    for (let attempt = 0; attempt < CLEAR_TRIES; attempt++) {
      // Sent together: an app that ended between the two would leave the Set without any point.
      const [isCleared] = await Promise.all([
        bridge.notePoint(null),
        keep && bridge.notePoint(keep),
      ])
      if (isCleared) return
      if (gone()) throw new Error(PAIRING_GIVEN_UP)
      await pause(clock, CLEAR_RETRY_MS)
    }
    log.warn("the script didn't take the Set's resume point out: the pairing is given up")
    throw new Error(
      "Live didn't answer while its Set was being paired with the session; nothing was changed. Start again.",
    )
  }
}
