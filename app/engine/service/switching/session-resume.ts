// The session that ran when the app restarted to update, or stopped unexpectedly, opens again by itself.
import { errorCode, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { AppConfig } from '../../live/index.ts'
import { missingRefusal } from '../../storage/index.ts'
import type { Flow, ResumeHook, ServiceContext } from '../base/index.ts'
import type { RunningSession } from '../running/running-session.ts'
import type { StartGuards } from '../starting/start-guards.ts'
import { whereKept } from '../texts/session-texts.ts'
import type { NewNotice } from '../types/index.ts'
import type { SessionOpener } from './session-opener.ts'

const RESUME_WITHIN_MS = 600_000
const CRASH_RESUME_MS = 1_800_000
const RESUME_WAIT_MS = 180_000
const RESUME_TRIES = 10
const RESUME_RETRY_MS = 30_000
const RUNNING_MARK_MS = 60_000

interface Resume {
  room: string
  why: 'update' | 'crash'
}

function resumeChoice(
  { resumeAfterRestart: update, sessionRunning: running }: AppConfig,
  now: number,
): Resume | undefined {
  if (update && now - update.at <= RESUME_WITHIN_MS) return { room: update.room, why: 'update' }
  if (running && now - running.at <= CRASH_RESUME_MS) return { room: running.room, why: 'crash' }
  return undefined
}

export interface ResumeDeps {
  opener: Pick<SessionOpener, 'openRecent'>
  guards: Pick<StartGuards, 'restartHeld'>
}

export class SessionResume implements Flow, ResumeHook {
  readonly onStop = { timers: () => this.stopWaiting() }

  private readonly ctx: ServiceContext
  private readonly deps: ResumeDeps
  private waiting: Resume | undefined
  /** Of the wait's end, or of the next try. */
  private cancelTimer: Cancel | undefined
  private failures = 0

  constructor(ctx: ServiceContext, deps: ResumeDeps) {
    this.ctx = ctx
    this.deps = deps
    ctx.hooks.resume = this
    ctx.events.on('liveChanged', (what) => what === 'connected' && this.resumeIfAsked())
    ctx.events.on('scriptChecked', () => ctx.live.welcome && this.resumeIfAsked())
    ctx.events.on('sessionStarted', (run) => {
      // The person has moved on: the old session must not come back when they leave this one.
      this.stopWaiting()
      this.markRunning(run)
    })
  }

  waits(): boolean {
    return this.waiting !== undefined
  }

  resumeIfAsked(): void {
    const { current, state, stopping, hooks } = this.ctx
    const { waiting } = this
    if (!waiting || current || state.pending || stopping) return
    if (this.deps.guards.restartHeld() || hooks.player.playerHeld()) return
    if (hooks.storage.missing || hooks.storage.placeChanging) return
    this.stopWaiting()
    void this.resume(waiting)
  }

  async takeResume(): Promise<void> {
    const { config, computer, store, log } = this.ctx
    if (!config.current.resumeAfterRestart && !config.current.sessionRunning) return
    const choice = resumeChoice(config.current, computer.clock.now())
    // First, so that a resume that crashes the app isn't tried for ever.
    await config
      .save({ resumeAfterRestart: undefined, sessionRunning: undefined })
      .catch((error: unknown) =>
        log.warn("couldn't clear the session to resume", { error: messageOf(error) }),
      )
    if (!choice) return
    if (choice.why === 'crash')
      log.warn('the last session was cut short; resuming it', { room: choice.room })
    this.waiting = choice
    this.after(RESUME_WAIT_MS, () => {
      this.stopWaiting()
      store.notice(this.byHandNotice(choice))
    })
  }

  private markRunning(run: RunningSession): void {
    const { config, computer, log } = this.ctx
    const mark = (): void => {
      config
        .save({ sessionRunning: { room: run.link.room, at: computer.clock.now() } })
        .catch((error: unknown) =>
          log.debug('could not mark the running session', { error: messageOf(error) }),
        )
    }
    mark()
    run.defer(computer.clock.every(RUNNING_MARK_MS, mark, true))
  }

  private async resume(resume: Resume): Promise<void> {
    const { room, why } = resume
    const which = why === 'update' ? 'after restarting to update' : 'that was cut short'
    this.ctx.log.info(`resuming the session ${which}`, { room })
    try {
      await this.deps.opener.openRecent(room)
    } catch (error) {
      return this.failed(resume, error)
    }
    this.failures = 0
    const run = this.ctx.current
    if (why !== 'crash' || run?.link.room !== room) return
    const outcome = run.replaced
      ? `the session's version replaced what was in your Set. ${whereKept(run.replaced)}`
      : 'what you did meanwhile was merged'
    run.tell(`Vantoro stopped unexpectedly, and picked the session up again: ${outcome}`)
  }

  private failed(resume: Resume, error: unknown): void {
    const { stopping, current, store, log } = this.ctx
    if (stopping || current) return
    const code = errorCode(error)
    if (code === 'storage_missing' || code === 'storage_busy') {
      this.waiting = resume
      if (code === 'storage_busy') this.resumeIfAsked()
    } else if (++this.failures < RESUME_TRIES) {
      log.info("the session didn't resume yet; trying again", { error: messageOf(error) })
      this.waiting = resume
      this.after(RESUME_RETRY_MS, () => this.resumeIfAsked())
    } else {
      this.failures = 0
      const body = `${messageOf(error)} Resume it from your recent sessions.`
      store.notice({ level: 'warning', title: "The session didn't resume", body })
    }
  }

  private byHandNotice({ why }: Resume): NewNotice {
    const missing = this.ctx.hooks.storage.missing
    const [updated, crashed] = [
      'Vantoro restarted to update',
      'Vantoro stopped unexpectedly during your session',
    ]
    const [resume, kept] = [
      'resume the session from your recent sessions',
      'what you did meanwhile is kept',
    ]
    if (missing) {
      const happened = why === 'update' ? updated : `${crashed}: ${kept}`
      const body = `${happened}. ${missingRefusal(missing)} Then ${resume}.`
      return { level: 'info', title: 'Resume your session later', body }
    }
    const first = this.deps.guards.restartHeld() ? 'Restart Live to finish' : 'Open Live'
    const body =
      why === 'update'
        ? `${updated}. ${first}, then ${resume}.`
        : `${crashed}. Open Live, then ${resume}: ${kept}.`
    return { level: 'info', title: 'Resume your session when Live is open', body }
  }

  private after(ms: number, run: () => void): void {
    this.cancelTimer = this.ctx.computer.clock.after(ms, run, true)
  }

  private stopWaiting(): void {
    this.waiting = undefined
    this.cancelTimer?.()
  }
}
