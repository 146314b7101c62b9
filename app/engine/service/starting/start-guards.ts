// What must hold before a session starts. Each guard throws a `ServiceError`, or returns.
import { existsSync } from 'node:fs'
import type { Welcome } from '../../live/index.ts'
import type { LiveNeed } from '../../setup/index.ts'
import { missingRefusal } from '../../storage/index.ts'
import { ServiceError, refuse } from '../base/index.ts'
import type { ServiceContext } from '../base/index.ts'
import { refOf, refusalFor } from '../live/known-lives.ts'
import type { KnownLives, SwitchTarget } from '../live/known-lives.ts'
import { LIVE_TAKEN } from '../live/live-status.ts'
import type { ScriptCheck } from '../live/script-check.ts'
import { misfit } from '../records/match-set.ts'
import { finishPlayerTitle } from '../texts/session-texts.ts'
import type { Pending } from '../types/index.ts'

export const BUSY = 'Wait a moment: Vantoro is busy.'
export const SETTING_UP = 'Wait a moment: Vantoro is setting Live up.'
const OPEN_LIVE = 'Open Ableton Live first.'
/** A look at the storage folder that takes longer is shown as a step. */
const STORAGE_STEP_AFTER_MS = 250

export interface GuardDeps {
  lives: Pick<KnownLives, 'referenceLive' | 'startableLive'>
  script: Pick<ScriptCheck, 'scriptHeld'>
}

export class StartGuards {
  private readonly ctx: ServiceContext
  private readonly deps: GuardDeps

  constructor(ctx: ServiceContext, deps: GuardDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  async assertStorage(kind: 'host' | 'join'): Promise<void> {
    const {
      hooks: { storage },
      computer,
      state,
      store,
    } = this.ctx
    this.assertPlaceStill()
    let step: Pending | undefined
    const showStep = (): void => {
      if (state.pending || this.ctx.current) return
      step = store.setPending(kind, `Waiting for ${storage.movedDrive() ?? "Vantoro's files"}…`)
    }
    const cancel = computer.clock.after(STORAGE_STEP_AFTER_MS, showStep, true)
    const missing = await storage.missingNow(true).finally(() => {
      cancel()
      if (state.pending === step) store.clearPending()
    })
    this.assertPlaceStill()
    if (!missing) return
    const slow = missing.why === 'unanswering' || missing.code === 'ETIMEDOUT'
    throw new ServiceError(missingRefusal(missing), slow ? 'storage_slow' : 'storage_missing')
  }

  /** No update of the app, of the script in Live or of the Player is waited for. */
  assertUpdated(): void {
    const { state, hooks, computer } = this.ctx
    const { required, status, version } = state.update
    if (required) {
      const [update, advice] =
        status === 'ready'
          ? ['the update', 'Restart Vantoro to update, then try again.']
          : ['an update', "Vantoro is getting the update: try again once it's ready."]
      const message = `This version of Vantoro has a problem that ${version ?? update} fixes. ${advice}`
      throw new ServiceError(message, 'update_required')
    }
    if (this.restartHeld()) {
      const message =
        'Restart Live to finish updating Vantoro (the notice has the button), then try again.'
      throw new ServiceError(message, 'live_restart')
    }
    if (hooks.player.playerHeld()) {
      const asks = computer.platform === 'win32' ? ' (Windows asks for your permission)' : ''
      const message = `${finishPlayerTitle(state.setup.player)} first: click the button in the notice${asks}, then try again.`
      throw new ServiceError(message, 'player_update')
    }
  }

  restartHeld(): boolean {
    return this.deps.script.scriptHeld() || this.ctx.hooks.player.awaitsRestart()
  }

  /** No session runs or starts, and Live isn't being set up, which closes it and writes its settings. */
  assertFree(): void {
    const { current, state } = this.ctx
    if (current) throw new ServiceError("Leave the session you're in first.")
    if (state.pending) throw new ServiceError(BUSY)
    if (state.setup.working) throw new ServiceError(SETTING_UP)
  }

  /** And a supported Live is connected. */
  assertIdle(): Welcome {
    this.assertFree()
    return this.assertLive()
  }

  assertLive(): Welcome {
    const { welcome } = this.ctx.live
    if (!welcome) throw new ServiceError(OPEN_LIVE)
    refuse(refusalFor({}, refOf(welcome)))
    return welcome
  }

  /** And Live doesn't run, but the app can start it. */
  assertStartable(): null {
    this.assertFree()
    const { lives } = this.deps
    const { status, unsupported } = this.ctx.state.live
    const last = lives.referenceLive()
    if (status !== 'waiting' || unsupported || !last || !lives.startableLive())
      throw new ServiceError(OPEN_LIVE)
    refuse(refusalFor({}, last))
    return null
  }

  idleOrStartable(): Welcome | null {
    return this.ctx.live.welcome ? this.assertIdle() : this.assertStartable()
  }

  /** Before another Live is started in place of the one in use. */
  assertSwitchable({ program, name }: SwitchTarget): Welcome | null {
    this.assertFree()
    const { status, detail = LIVE_TAKEN } = this.ctx.state.live
    if (status === 'taken') throw new ServiceError(detail)
    if (!existsSync(program))
      throw new ServiceError(`${name} isn't on this computer any more, so it can't start.`)
    return this.ctx.live.welcome
  }

  /** The session's major version and kind fit this Live; without a welcome, the one used last. */
  assertFits(need: LiveNeed, welcome: Welcome | null): void {
    const live = welcome ? refOf(welcome) : this.deps.lives.referenceLive()
    if (live) refuse(misfit(need, live))
  }

  private assertPlaceStill(): void {
    const changing = this.ctx.hooks.storage.placeChanging
    if (!changing) return
    const doing = changing === 'move' ? 'moving its files' : 'changing where it keeps its files'
    throw new ServiceError(`Vantoro is ${doing}. Try again in a moment.`, 'storage_busy')
  }
}
