// The questions that pairing Live with a session asks the person. Each shows in the view's joining
// record until the call `session.replace` answers it, or it becomes moot.
import { dirname } from 'node:path'
import { messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { ReplaceAnswer, ReplaceAsk, SessionOptions } from '../../session/index.ts'
import { backupSet } from '../../sets/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { whereKept } from '../texts/session-texts.ts'
import type { Joining, Question, ReplaceQuestion } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

interface Asking {
  id: string
  /** The answer when it becomes moot, or a newer question takes its place. */
  moot: boolean
  /** Shows it, and returns how it is taken away again. */
  show(): () => void
  /** Logs an answer that the person gave. */
  answered(yes: boolean, merge: boolean): void
}

export class PairingQuestions implements Flow {
  readonly calls: CallTable = {
    'session.replace': ({ id, use, merge }) => {
      if (this.open && this.open.id === id) this.open.answer(use === true, merge === true)
      else this.ctx.log.info("an answer to a question that isn't open is ignored", { id })
    },
  }

  private readonly ctx: ServiceContext
  private open:
    | { id: string; answer(yes: boolean, merge?: boolean): void; drop(): void }
    | undefined
  private asked = 0

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  sessionOptions(run: RunningSession): Partial<SessionOptions> {
    let lastBackup: string | undefined
    return {
      confirmReplace: async (ask, signal) => {
        lastBackup = await this.backupFolder(run, ask)
        return this.askReplace(run, ask, lastBackup, signal)
      },
      confirmSave: (ask, signal) => this.askSave(run, ask, signal),
      confirmWait: (ask, signal) =>
        ask.why === 'stop' ? this.askStop(run, ask, signal) : this.askWait(run, ask, signal),
      replacing: ({ copy, reopened }) => {
        run.replaced = { copy: copy ? dirname(copy) : undefined, backup: lastBackup }
        const what = reopened
          ? 'Your Set is in step with the session again.'
          : "The session's version replaced what was in your Set."
        run.tell(`${what} ${whereKept(run.replaced)}`)
      },
    }
  }

  wire(run: RunningSession): void {
    run.defer(() => this.open?.answer(false))
  }

  private async askReplace(
    run: RunningSession,
    ask: ReplaceAsk,
    backup: string | undefined,
    signal: AbortSignal,
  ): Promise<ReplaceAnswer> {
    const { log } = this.ctx
    const { detail, set, again, merge } = ask
    const why = ask.why === 'poor' || ask.why === 'copy' ? ask.why : 'unknown'
    const copy = ask.copy && dirname(ask.copy)
    const { agreed = false } = run.start
    log.info("the session's version would replace the Set: the person is asked", {
      why,
      detail,
      copy,
      backup,
      agreed,
    })
    if (agreed && why === 'unknown') return true
    if (!run.isCurrent || signal.aborted) return false
    const replace: ReplaceQuestion = {
      ...this.question(ask),
      why,
      ...(copy && { copy }),
      ...(backup && { backup }),
      ...(set && { set }),
      ...(again && { again }),
      ...(merge && { merge }),
    }
    let isMerged = false
    const use = await this.ask(signal, {
      id: replace.id,
      moot: false,
      show: () => showInPlace(run, { stage: 'replace', replace }),
      answered(yes, wantsMerge) {
        isMerged = wantsMerge && merge === true
        const kept = isMerged ? 'the person has their Set merged' : 'the person kept their Set'
        log.info(yes ? "the person chose the session's version" : kept, { why })
      },
    })
    return use || (isMerged && 'merge')
  }

  private async askSave(run: RunningSession, ask: ReplaceAsk, signal: AbortSignal) {
    const { log } = this.ctx
    const { file, detail, set } = ask
    log.info('a return reads its automation from the saved Set: the person is asked to save it', {
      file,
      detail,
    })
    if (!run.isCurrent || signal.aborted) return false
    const save = { ...this.question(ask), ...(set && { set }) }
    return this.ask(signal, {
      id: save.id,
      moot: true,
      show: () => showInPlace(run, { stage: 'save', save }),
      answered: () => log.info('the person cancelled the question to save the Set'),
    })
  }

  private async askStop(run: RunningSession, ask: ReplaceAsk, signal: AbortSignal) {
    const { log } = this.ctx
    const { name = 'a plug-in' } = ask
    log.info('a return reads a plug-in automation plays: the person is asked to stop playback', {
      name,
    })
    if (!run.isCurrent || signal.aborted) return true
    const stop = { ...this.question(ask), name }
    return this.ask(signal, {
      id: stop.id,
      moot: true,
      show: () => {
        run.phase.beginReturnDialog()
        return showInPlace(run, { stage: 'stop', stop })
      },
      answered: () => log.info('the person cancelled the question to stop playback'),
    })
  }

  private async askWait(run: RunningSession, ask: ReplaceAsk, signal: AbortSignal) {
    const { log } = this.ctx
    const { view, phase } = run
    const { detail, name } = ask
    const why = ask.why === 'export' ? ask.why : ('helper' as const)
    log.info('a return waits on Live: the person is told', { why, detail })
    if (!run.isCurrent || signal.aborted) return true
    const stalled = { ...this.question(ask), why, ...(why === 'export' && name && { name }) }
    return this.ask(signal, {
      id: stalled.id,
      moot: true,
      show: () => {
        phase.beginReturnDialog()
        phase.show({ ...(view.joining ?? { stage: 'returning' }), stalled })
        return () => {
          if (view.joining?.stalled === stalled) delete view.joining.stalled
        }
      },
      answered: () => log.info('the person cancelled the return while it waited on Live'),
    })
  }

  private ask(signal: AbortSignal, asking: Asking): Promise<boolean> {
    this.open?.drop()
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const hide = asking.show()
    const settle = (yes: boolean): void => {
      this.open = undefined
      signal.removeEventListener('abort', drop)
      hide()
      this.ctx.store.changed()
      resolve(yes)
    }
    const drop = (): void => settle(asking.moot)
    const answer = (yes: boolean, merge = false): void => {
      asking.answered(yes, merge)
      settle(yes)
    }
    signal.addEventListener('abort', drop)
    this.open = { id: asking.id, answer, drop }
    return promise
  }

  private question({ running }: ReplaceAsk): Question {
    return {
      id: `${this.ctx.computer.clock.now().toString(36)}-${++this.asked}`,
      ...(running && { running }),
    }
  }

  /** The backup made when the start began serves, unless the session has been running since. */
  private async backupFolder(
    { start: { backedUp } }: RunningSession,
    { file, running }: ReplaceAsk,
  ) {
    const { computer, log } = this.ctx
    if (!file) return undefined
    if (!running && backedUp && samePath(backedUp.path, file, computer.platform))
      return dirname(backedUp.copy)
    try {
      return dirname(await backupSet(file, {}, computer))
    } catch (error) {
      log.warn("couldn't keep a copy of the Set's file before the question", {
        error: messageOf(error),
      })
      return undefined
    }
  }
}

/** The progress that was shown comes back after the answer. */
function showInPlace({ view, phase }: RunningSession, question: Joining): () => void {
  const before = view.joining
  phase.show({ ...question, ...(before?.host && { host: before.host }) })
  return () => {
    if (view.joining?.stage === question.stage) phase.show(before)
  }
}
