// Reads a file slot until Live gives it. A refusal that will never pass leaves the value in Live instead.
import { errorCode, messageOf, pause } from '@vantoro/core'
import { mayPass } from '../../capture/index.ts'
import { textProp } from '../../context/index.ts'
import type { FileKind } from './file-slots.ts'
import type { KeptValues } from './kept-values.ts'
import { POLL_MS, RETURN_GIVEN_UP, checkWanted } from './options.ts'
import type { Abort, ReturnContext, ReturningOptions, WaitHandle } from './options.ts'
import type { SlotContent, SlotExport, SlotRead } from './slot-export.ts'

/** Failed tries before the person is told. */
const READ_TRIES = 4
const READ_AGAIN_MS = 3000
const LOGGED_EVERY = 20

const KIND_WORDS: Record<FileKind, string> = {
  blob: 'what a Max device keeps',
  loop: "a Looper's loop",
  preset: 'what is inside a rack or a sampler',
  sample: 'a sample',
  sound: "a plug-in's sound",
}

/** Why a refusal will never pass; undefined when another try may help. */
function refusedForGood(kind: FileKind, error: unknown): string | undefined {
  const [what, message] = [KIND_WORDS[kind], messageOf(error)]
  switch (errorCode(error)) {
    case 'not_loaded':
      if (kind !== 'sound') return undefined
      return "the plug-in isn't loaded in this Live: it isn't installed on this computer, or Live couldn't load it"
    case 'unreadable':
      if (kind !== 'blob') return message
      return "Vantoro can't read what this Max device keeps: it is bigger than what it reads from Live (256 KB), or not where it reads it"
    case 'old_helper':
      return `Vantoro inside this Live is too old to read ${what}: update Vantoro, then restart Live`
    case 'no_routine':
      return `Vantoro doesn't know how to read ${what} in this version of Live`
    case 'unsupported':
      return message || `this device can't give ${what}`
    case 'too_big':
    case 'refused':
    case 'rejected':
    case 'disabled':
    case 'unwritable':
      return message
    case 'faulted':
      return "Live can't save what is inside it"
    case 'limited':
      return "this edition of Live hasn't that device"
    case 'ENOENT':
      // A clip whose audio file is missing would hold the return for ever.
      return kind === 'sample' ? 'its audio file is missing on this computer' : undefined
    default:
      return undefined
  }
}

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
        if (!shadow.has(live.id)) return {}
        const fields = { node: docId, kind, try: attempt }
        try {
          const content = await this.unlessGivenUp(this.exports.readOnce(read), abort)
          if (attempt > READ_TRIES)
            log.info('return: a file Live refused for a while was read', fields)
          return content
        } catch (error) {
          checkWanted(abort)
          const isFinal = shadow.has(live.id) && !mayPass(error)
          const reason = isFinal ? refusedForGood(kind, error) : undefined
          if (reason !== undefined) {
            this.kept.keep({ docId, liveId: live.id, slot, keys, reason })
            return { note: () => this.exports.noteKept(read) }
          }
          if (attempt <= READ_TRIES || attempt % LOGGED_EVERY === 0) {
            log.warn("return: a file couldn't be read from Live yet: tried again", {
              ...fields,
              error: messageOf(error),
            })
          }
        }
        if (attempt === READ_TRIES) {
          wait = this.options.waits?.({
            why: 'export',
            name: file.inner?.name || textProp(live, 'name') || 'a device',
          })
        }
        for (let left = Math.min(READ_AGAIN_MS, 500 * 2 ** attempt); left > 0; left -= POLL_MS) {
          checkWanted(abort, wait)
          await pause(clock, POLL_MS)
        }
      }
    } finally {
      wait?.end()
    }
  }

  /** A transfer waits without a limit for the network or for space. */
  private unlessGivenUp<T>(work: Promise<T>, abort: Abort): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    work.then(resolve, reject)
    return promise.finally(
      this.ctx.clock.every(POLL_MS, () => abort() && reject(new Error(RETURN_GIVEN_UP))),
    )
  }
}
