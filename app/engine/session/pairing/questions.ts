// Asks the person before their Set is overwritten, and keeps a copy of it first. Every question ends
// by itself when Live goes or the run stops.
import { rm } from 'node:fs/promises'
import { Pauses, messageOf } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { SetComparison } from '../set-thread/index.ts'
import { RETURN_GIVEN_UP } from '../../return/index.ts'
import { isWithoutHelper } from '../../setup/index.ts'
import type { SessionStore } from '../store/index.ts'
import { setFileOf } from './choose-return.ts'
import { PAIRING_GIVEN_UP, ReplaceDeclined, lookFields } from './replace-ask.ts'
import type {
  Confirm,
  QuestionOptions,
  ReplaceAnswer,
  ReplaceAsk,
  ReplaceWhy,
  SetLook,
  WaitWhy,
} from './replace-ask.ts'

const LOOK_COPY_MS = 15_000
const KEEP_TRIES = 4
const KEEP_RETRY_MS = 5000

const WAIT_DETAILS: Record<WaitWhy, string> = {
  helper: 'Live has said nothing more for a while',
  export: 'Live refuses for now a file the return reads',
  stop: "automation plays the knobs of a plug-in while the song plays: its sound can't be read",
}
const DECISIONS: Record<`${ReplaceAnswer}`, string> = {
  true: "the person chose the session's version: it replaces the Set",
  false: 'the person kept their Set: nothing is written into it',
  merge: 'the person wants their Set merged into the session',
}
const SAVE_DETAIL =
  "a return reads its Arrangement automation from the saved Set, and Live isn't exactly the Set's file"

export interface QuestionsOptions extends QuestionOptions {
  store?: SessionStore
  compare: (copy: string, file: string, signal: AbortSignal) => Promise<SetComparison>
  /** Live says that nothing was done in the Set since it was opened. */
  isUntouched: () => boolean
  /** A pairing of a running session is under way. */
  running: () => boolean
}

type Context = Pick<SyncContext, 'bridge' | 'shadow' | 'clock' | 'log'>

export class Questions {
  private readonly ctx: Context
  private readonly options: QuestionsOptions
  private readonly stopping = new AbortController()
  private readonly pauses: Pauses
  private saidCompareHere = false

  constructor(ctx: Context, options: QuestionsOptions) {
    this.ctx = ctx
    this.options = options
    this.pauses = new Pauses(ctx.clock)
  }

  stop(): void {
    this.stopping.abort()
    this.pauses.end()
  }

  /** Live went or the run stopped: whatever waits for either gives up. */
  get gone(): boolean {
    return this.stopping.signal.aborted || !this.ctx.bridge.connected
  }

  /** Whether the session's version may replace the Set. Only with `merge` can the answer be that. */
  async askReplace(
    why: ReplaceWhy,
    detail: string,
    look?: SetLook,
    merge = false,
  ): Promise<{ use: ReplaceAnswer; ask: ReplaceAsk }> {
    const { bridge, shadow, log } = this.ctx
    const { store, confirmReplace, replacing } = this.options
    let ask = this.askFor(why, detail, look?.copy ?? (await this.keepCopy()))
    if (merge) ask.merge = true
    if (!confirmReplace) {
      log.warn("the session's version replaces the Set, and nobody here can be asked", { ...ask })
      return { use: true, ask }
    }
    const release = ask.copy === null ? undefined : store?.holdReturnCopy(ask.copy)
    try {
      for (;;) {
        const use = await this.asked(confirmReplace, ask)
        if (use !== true) return { use, ask }
        // The person may have worked on while the question was open.
        const copy = await this.keepCopy()
        if (copy !== null) ask = { ...ask, copy }
        if (copy !== null || ask.copy === null || ask.again) break
        log.warn("the copy of the Set at the person's yes couldn't be written: asked again")
        ask = { ...ask, again: true }
      }
    } finally {
      release?.()
    }
    replacing?.(ask)
    await bridge.mirrorInto(shadow)
    return { use: true, ask }
  }

  /**
   * The session's version replaces the Set without a question: the person is told where its copy is.
   * False when no copy could be kept: then the person is to be asked.
   */
  async keepReplaced(store: SessionStore, detail: string): Promise<boolean> {
    const { bridge, shadow } = this.ctx
    for (let tries = 1; ; tries++) {
      const { file, ...look } = await this.lookAtSet(store, { compare: false })
      let { copy } = look
      const isFileAll = copy === null && !(await this.writesCopies())
      if (isFileAll && file) copy = await store.keepReturnCopy(file.path).catch(() => null)
      if (this.gone) throw new Error(PAIRING_GIVEN_UP)
      if (copy !== null)
        this.options.replacing?.({ ...this.askFor('unknown', detail, copy), reopened: true })
      if (copy !== null || (isFileAll && !file)) break
      if (tries === KEEP_TRIES) return false
      await this.pauses.wait(KEEP_RETRY_MS)
    }
    await bridge.mirrorInto(shadow)
    return true
  }

  /** Keeps a copy of the Set as Live has it, and says whether that is what the Set's file has. Never rejects. */
  async lookAtSet(store: SessionStore, { compare = true } = {}): Promise<SetLook> {
    const { bridge, clock, log } = this.ctx
    const file = await setFileOf(bridge.welcome)
    const look: SetLook = { copy: null, same: null, file, copyMs: 0, compareMs: 0 }
    const began = clock.monotonic()
    try {
      const written = await this.copyFromLive()
      look.copy = await store.keepReturnCopy(written).finally(() => discard(written))
    } catch (error) {
      look.note = `no copy of the Set: ${messageOf(error)}`
    }
    look.copyMs = Math.round(clock.monotonic() - began)
    if (compare && look.copy !== null)
      Object.assign(look, await this.compare(look.copy, file?.path))
    // Without the helper, there is no copy to compare.
    else if (compare && file && isWithoutHelper(bridge.welcome) && this.options.isUntouched())
      look.same = true
    log.info("a return's copy of the Set, as Live has it", lookFields(look))
    return look
  }

  /** Tells the person that a return waits for Live. Whoever waits throws what `declined` gives. */
  waitTold(wait: { why: WaitWhy; name?: string }): {
    declined(): ReplaceDeclined | null
    end(): void
  } {
    const { log } = this.ctx
    const { confirmWait } = this.options
    const ask = { ...this.askFor(wait.why, WAIT_DETAILS[wait.why], null), ...wait }
    const { signal, end } = this.open()
    let declined = false
    if (confirmWait) log.info('return: its person is told it waits on Live', { ...ask })
    else log.warn('return: it waits on Live, and nobody here can be told', { ...ask })
    void cancelled(confirmWait, ask, signal).then(() => {
      declined = true
      log.info('the person cancelled the return while it waited on Live')
    })
    return { declined: () => (declined ? new ReplaceDeclined(ask) : null), end }
  }

  /** Asks the person to save the Set, and resolves once `readSaved` has read its lanes. */
  async lanesFromSave(lanes: { readSaved(abort: () => boolean): Promise<boolean> }): Promise<true> {
    const { log } = this.ctx
    const { confirmSave } = this.options
    const ask = this.askFor('save', SAVE_DETAIL, null)
    if (confirmSave) {
      log.info('return: asking its person to save the Set: its lanes are read from the saved file')
    } else {
      log.warn(
        "return: its lanes are read from the Set's file once it is saved, and nobody here can be asked: waiting for a save",
      )
    }
    const { signal, end } = this.open()
    const outcome = await Promise.race([
      lanes.readSaved(() => signal.aborted).catch(() => false),
      cancelled(confirmSave, ask, signal).then(() => 'cancelled' as const),
    ]).finally(end)
    if (outcome === 'cancelled') {
      log.info('the person cancelled the question to save the Set: nothing is written into it')
      throw new ReplaceDeclined(ask)
    }
    if (!outcome) throw new Error(RETURN_GIVEN_UP)
    log.info('return: the Set was saved, and its lanes are read from the file')
    return true
  }

  private askFor(why: ReplaceAsk['why'], detail: string, copy: string | null): ReplaceAsk {
    const { path = null, name } = this.ctx.bridge.welcome?.set ?? {}
    const running = this.options.running()
    return {
      why,
      copy,
      file: path,
      ...(name && { set: name }),
      ...(running && { running }),
      detail,
    }
  }

  /** A signal that fires when Live goes, when the run stops, and at `end`. */
  private open(): { signal: AbortSignal; end: () => void } {
    const question = new AbortController()
    const end = (): void => {
      stopListening()
      question.abort()
    }
    const stopListening = this.ctx.bridge.on('disconnected', end)
    if (this.gone) end()
    return { signal: AbortSignal.any([question.signal, this.stopping.signal]), end }
  }

  private async asked(confirm: Confirm<ReplaceAnswer>, ask: ReplaceAsk): Promise<ReplaceAnswer> {
    const { log } = this.ctx
    const { why, copy, again } = ask
    log.info("asking before the session's version replaces the Set", { ...ask })
    const { signal, end } = this.open()
    try {
      const use = await new Promise<ReplaceAnswer>((resolve, reject) => {
        signal.throwIfAborted()
        signal.addEventListener('abort', reject)
        confirm(ask, signal).then(resolve, reject)
      })
      log.info(DECISIONS[String(use) as `${ReplaceAnswer}`], { why, copy, again })
      return use
    } catch {
      log.info('the question before the Set is replaced is moot: Live went, or the app stopped')
      throw new Error(PAIRING_GIVEN_UP)
    } finally {
      end()
    }
  }

  /** Whatever keeps Live from writing one for a moment must not cost the person their work. */
  private async keepCopy(): Promise<string | null> {
    const { store } = this.options
    for (let tries = 1; store; tries++) {
      const { copy } = await this.lookAtSet(store)
      const isLast = copy !== null || tries === KEEP_TRIES || !(await this.writesCopies())
      if (isLast || this.gone) return copy
      await this.pauses.wait(KEEP_RETRY_MS)
    }
    return null
  }

  /** Also true while the script's helper starts. Without a helper, the Set's file is all there is. */
  private async writesCopies(): Promise<boolean> {
    const info = await this.ctx.bridge.alsInfo().catch(() => undefined)
    return !info || info.docsave || info.state === 'starting' || info.state === 'lost'
  }

  private copyFromLive(): Promise<string> {
    const { bridge, clock } = this.ctx
    const writing = bridge.saveSetCopy().then(({ path }) => path)
    return new Promise((resolve, reject) => {
      const giveUp = (): void => {
        reject(new Error(`Live wrote no copy of the Set within ${LOOK_COPY_MS} ms`))
        writing.then(discard, () => {})
      }
      writing.finally(clock.after(LOOK_COPY_MS, giveUp, true)).then(resolve, reject)
    })
  }

  async compare(copy: string, file: string | undefined): Promise<Partial<SetLook>> {
    const { compare } = this.options
    if (file === undefined) return { note: 'not compared: the Set has no file' }
    try {
      const { same, sameSounds, first, ms, apart, why } = await compare(
        copy,
        file,
        this.stopping.signal,
      )
      if (!apart && !this.saidCompareHere) {
        this.saidCompareHere = true
        this.ctx.log.warn("a return's comparison of the Set ran on the sync's own thread", {
          why,
          ms,
        })
      }
      return { same, sameSounds, compareMs: ms, ...(!same && { note: first }) }
    } catch (error) {
      return { note: `not compared: ${messageOf(error)}` }
    }
  }
}

const discard = (path: string): Promise<void> => rm(path, { force: true }).catch(() => {})

/** Resolves only when the person says no while the question still stands. */
function cancelled(
  confirm: Confirm | undefined,
  ask: ReplaceAsk,
  signal: AbortSignal,
): Promise<void> {
  return new Promise((resolve) => {
    confirm?.(ask, signal).then(
      (goOn) => {
        if (!goOn && !signal.aborted) resolve()
      },
      () => {},
    )
  })
}
