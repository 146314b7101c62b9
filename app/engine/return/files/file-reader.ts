// Reads a file slot until Live gives it. A refusal that will never pass leaves the value in Live instead.
import { messageOf, pause } from '@vantoro/core'
import { refusedForGood } from '../../capture/index.ts'
import { textProp } from '../../context/index.ts'
import type { KeptValues } from './kept-values.ts'
import { POLL_MS, RETURN_GIVEN_UP, checkWanted } from './options.ts'
import type { Abort, ReturnContext, ReturningOptions, WaitHandle } from './options.ts'
import type { SlotContent, SlotExport, SlotRead } from './slot-export.ts'

/** Failed tries before the person is told. */
const READ_TRIES = 4
/**
 * Upper limit of the pause between tries. The pause doubles from 1000 ms after the first failure
 * to 2000 after the second; the third would give 4000 and is cut to 3000, as are all later ones.
 */
const READ_AGAIN_MS = 3000
const LOGGED_EVERY = 20

export class FileReader {
  private readonly ctx: ReturnContext
  private readonly exports: SlotExport
  private readonly kept: KeptValues
  private readonly options: ReturningOptions

  constructor(
    ctx: ReturnContext,
    exports: SlotExport,
    kept: KeptValues,
    options: ReturningOptions,
  ) {
    this.ctx = ctx
    this.exports = exports
    this.kept = kept
    this.options = options
  }

  /** Tries until it works, the node leaves Live, the return is given up or the person cancels it. */
  async read(read: SlotRead, abort: Abort): Promise<SlotContent> {
    const { shadow, clock, log } = this.ctx
    const { file, live, docId } = read
    const { kind, slot, keys } = file
    let wait: WaitHandle | undefined
    try {
      for (let attempt = 1; ; attempt++) {
        checkWanted(abort, wait)
        // An object that has left Live yields empty content rather than an error, so the caller
        // gets no file and no note.
        if (!shadow.has(live.id)) return {}
        const fields = { node: docId, kind, try: attempt }
        try {
          const content = await this.unlessGivenUp(this.exports.readOnce(read), abort)
          if (attempt > READ_TRIES)
            log.info('return: a file Live refused for a while was read', fields)
          return content
        } catch (error) {
          // Giving up during the read also lands in this catch, so it is checked before the error
          // is judged as a refusal by Live.
          checkWanted(abort)
          const reason = shadow.has(live.id) ? refusedForGood(kind, error) : undefined
          if (reason !== undefined) {
            this.kept.keep({ docId, liveId: live.id, slot, keys, reason, isOlder: read.isOlder })
            // The note is handed back as a function: nothing is noted until the caller runs it.
            return { note: () => this.exports.noteKept(read) }
          }
          // Logs failures 1 to 4, then 20, 40 and so on, as the loop itself has no last try.
          if (attempt <= READ_TRIES || attempt % LOGGED_EVERY === 0) {
            log.warn("return: a file couldn't be read from Live yet: tried again", {
              ...fields,
              error: messageOf(error),
            })
          }
        }
        // Equality, not "at least": one wait is opened, and it stays open through all later tries
        // until the finally block ends it.
        if (attempt === READ_TRIES) {
          wait = this.options.waits?.({
            why: 'export',
            name: file.inner?.name || textProp(live, 'name') || 'a device',
          })
        }
        // Sleeps in slices of POLL_MS, so that a cancel is noticed between slices and not after
        // the whole pause.
        for (let left = Math.min(READ_AGAIN_MS, 500 * 2 ** attempt); left > 0; left -= POLL_MS) {
          checkWanted(abort, wait)
          await pause(clock, POLL_MS)
        }
      }
    } finally {
      wait?.end()
    }
  }

  /** A file that another program holds is waited for without a limit. */
  private unlessGivenUp<T>(work: Promise<T>, abort: Abort): Promise<T> {
    // Giving up ends only the waiting. The read itself runs on, and its late result is ignored
    // because this promise has already settled.
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    work.then(resolve, reject)
    return promise.finally(
      this.ctx.clock.every(POLL_MS, () => abort() && reject(new Error(RETURN_GIVEN_UP))),
    )
  }
}
