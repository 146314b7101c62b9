// Keeps the Player in Live this version's, and tells what the person must do to finish an update while
// sessions wait for the Player or for a restart of Live.
import { messageOf } from '@vantoro/core'
import { installPlayer } from '../../peersound/index.ts'
import type { PlayerInstallResult } from '../../peersound/index.ts'
import { allRunningLives } from '../../setup/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, PlayerHook, ServiceContext } from '../base/index.ts'
import type { StartGuards } from '../starting/start-guards.ts'
import { FINISH_PLAYER_TITLES, FINISH_TITLE, finishPlayerTitle } from '../texts/session-texts.ts'
import type { NewNotice } from '../types/index.ts'
import type { SetupState } from './setup-state.ts'

const FINISH_TITLES: ReadonlySet<string> = new Set([
  FINISH_TITLE,
  ...Object.values(FINISH_PLAYER_TITLES),
])
const SESSIONS_WAIT = 'Sessions wait until then.'

interface Deps {
  setup: Pick<SetupState, 'refreshSetup' | 'setUpInLive'>
  guards: Pick<StartGuards, 'restartHeld'>
}

export class PlayerKeeper implements Flow, PlayerHook {
  readonly calls: CallTable = {
    'setup.installPlayer': async () => {
      const result = await this.installAndRefresh()
      if (result.ok || result.code === 'cancelled') return { cancelled: !result.ok }
      throw new ServiceError(`The Vantoro Player could not be installed: ${result.reason}`)
    },
  }
  readonly onStart = {
    updates: () => this.updatePlayer(),
    live: () => void this.askPlayerAtOpen(),
  }

  private readonly ctx: ServiceContext
  private readonly deps: Deps
  private installing: Promise<PlayerInstallResult> | undefined
  /** The processes of the Lives that ran when a new Player was put in: they don't load it. */
  private livesWithoutIt: number[] = []
  private playerWaits = false

  constructor(ctx: ServiceContext, deps: Deps) {
    this.ctx = ctx
    this.deps = deps
    ctx.hooks.player = this
    ctx.events.on('setupChanged', () => this.noteFinish())
    ctx.events.on('scriptChecked', () => this.noteFinish())
    ctx.events.on('liveChanged', (what) => {
      if (what === 'closed' && ctx.state.finishUpdate) this.noteFinish()
    })
  }

  get needsInstalling(): boolean {
    const { player } = this.ctx.state.setup
    return player === 'missing' || player === 'outdated'
  }

  playerHeld(): boolean {
    const { options, live } = this.ctx
    const isInLive = this.deps.setup.setUpInLive() || live.welcome !== null
    return options.keepScriptUpdated === true && isInLive && this.needsInstalling
  }

  awaitsRestart(): boolean {
    const { processExists } = this.ctx.computer
    this.livesWithoutIt = this.livesWithoutIt.filter((pid) => processExists(pid))
    return this.livesWithoutIt.length > 0
  }

  /** Callers share an installation under way: Windows asks the person once. */
  installOwnPlayer(): Promise<PlayerInstallResult> {
    return (this.installing ??= this.install().finally(() => (this.installing = undefined)))
  }

  private async install(): Promise<PlayerInstallResult> {
    const { computer, live } = this.ctx
    const result = await installPlayer('install', computer).catch(
      (error: unknown): PlayerInstallResult => ({
        ok: false,
        code: 'failed',
        reason: messageOf(error),
      }),
    )
    if (result.ok) {
      const running = await allRunningLives(live.welcome, computer)
      this.livesWithoutIt = running.flatMap(({ pid }) => pid ?? [])
    }
    return result
  }

  private async installAndRefresh(): Promise<PlayerInstallResult> {
    const result = await this.installOwnPlayer()
    await this.deps.setup.refreshSetup()
    this.noteFinish()
    return result
  }

  private async updatePlayer(): Promise<void> {
    const { options, computer, log } = this.ctx
    if (!options.keepScriptUpdated || !this.needsInstalling) return
    if (computer.platform !== 'darwin') return this.noteFinish()
    const result = await this.installAndRefresh()
    if (result.ok) log.info('updated the Vantoro Player')
    else log.warn("couldn't update the Vantoro Player", { reason: result.reason })
  }

  private async askPlayerAtOpen(): Promise<void> {
    const { computer, state, log } = this.ctx
    if (computer.platform !== 'win32' || !state.setup.done || !this.playerHeld()) return
    log.info("asking Windows for this version's Player as Vantoro opens")
    const result = await this.installAndRefresh()
    if (result.ok) return
    const { code, reason } = result
    log.warn("the Player wasn't put in as Vantoro opened", { code, reason })
  }

  private noteFinish(): void {
    const { state, store, computer, hooks, log } = this.ctx
    store.removeNotices(({ title }) => FINISH_TITLES.has(title))
    const [script, player] = [this.deps.guards.restartHeld(), this.playerHeld()]
    const freed = this.playerWaits && !player
    if (freed) log.info("sessions don't wait for the Vantoro Player any more")
    if (player && !this.playerWaits) log.info("sessions wait for this version's Vantoro Player")
    this.playerWaits = player
    store.changed()
    if (!script && !player) {
      delete state.finishUpdate
      if (freed) hooks.resume.resumeIfAsked()
      return
    }
    const asks = player && computer.platform === 'win32'
    const live = script || this.ctx.live.welcome !== null
    state.finishUpdate = { live, asks }
    store.notice(
      live ? this.restartNotice(asks) : playerNotice(finishPlayerTitle(state.setup.player), asks),
    )
  }

  private restartNotice(asks: boolean): NewNotice {
    const { current, hooks } = this.ctx
    const head = { level: 'warning', title: FINISH_TITLE } as const
    if (current)
      return { ...head, body: 'Once this session is over: new sessions wait until then.' }
    const first = asks ? 'Windows asks for your permission first. ' : ''
    const then = hooks.resume.waits() ? ' Your session resumes by itself then.' : ''
    return {
      ...head,
      body: first + SESSIONS_WAIT + then,
      action: { label: 'Restart Live', command: 'setup.live', params: { finish: true } },
    }
  }
}

const playerNotice = (title: string, asks: boolean): NewNotice => ({
  level: 'warning',
  title,
  body: (asks ? 'Windows asks for your permission. ' : '') + SESSIONS_WAIT,
  action: { label: 'Continue', command: 'setup.installPlayer' },
})
