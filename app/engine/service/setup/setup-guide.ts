// Puts the app into Live in one call: the script, the Player, a Control Surface slot, and a restart of
// Live with the Set that it had open.
import { messageOf } from '@vantoro/core'
import { APP_VERSION, localDay } from '../../live/index.ts'
import {
  LiveCloseError,
  SurfaceError,
  allRunningLives,
  assertShownSlot,
  chooseSurface,
  lastOpenedSet,
  logSizes,
  programFromLog,
  setUserLibrary,
  setupReport,
  slotsSaidLast,
  startLive,
  supportedLives,
  windowsDocuments,
} from '../../setup/index.ts'
import type { LiveInstall, RunningLive } from '../../setup/index.ts'
import { ServiceError, logFileOf } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { KnownLives } from '../live/known-lives.ts'
import { SETTING_UP } from '../starting/start-guards.ts'
import type { StartGuards } from '../starting/start-guards.ts'
import { closeLives } from './close-lives.ts'
import type { PlayerKeeper } from './player-keeper.ts'
import type { ScriptKeeper } from './script-keeper.ts'
import { slotTableOf } from './setup-state.ts'
import type { SetupState } from './setup-state.ts'
import type { StartWatch } from './start-watch.ts'

interface Deps {
  setup: Pick<SetupState, 'refreshSetup' | 'setupTarget'>
  scripts: Pick<ScriptKeeper, 'installsOrRefuse' | 'install' | 'rename'>
  player: Pick<PlayerKeeper, 'needsInstalling' | 'installOwnPlayer'>
  watch: Pick<StartWatch, 'watchSetup' | 'clear'>
  lives: Pick<KnownLives, 'liveTarget'>
  guards: Pick<StartGuards, 'assertFree'>
}

interface Request {
  /** The slot whose script gives way, from 0. */
  replace: number | undefined
  /** Live is restarted although nothing changed. */
  again: boolean
  /** An update is being finished. */
  finish: boolean
}

const isRunning = (lives: readonly RunningLive[]): boolean =>
  lives.some(({ pid }) => pid !== undefined)

export class SetupGuide implements Flow {
  readonly calls: CallTable = {
    'setup.live': async ({ replace = null, again, finish }) => {
      if (replace !== null) assertShownSlot(replace)
      const request = {
        replace: replace ?? undefined,
        again: again === true,
        finish: finish === true,
      }
      return { restarted: await this.setUpLive(request) }
    },
    'setup.report': () => this.setupReportFile(),
  }

  private readonly ctx: ServiceContext
  private readonly deps: Deps
  /** From before the first step shows: finding the running Lives takes seconds on Windows. */
  private underWay = false

  constructor(ctx: ServiceContext, deps: Deps) {
    this.ctx = ctx
    this.deps = deps
  }

  /** Whether Live was started again. */
  private async setUpLive(request: Request): Promise<boolean> {
    this.deps.guards.assertFree()
    if (this.underWay) throw new ServiceError(SETTING_UP)
    this.underWay = true
    try {
      return await this.takeSteps(await this.deps.scripts.installsOrRefuse(), request)
    } catch (error) {
      throw asRefusal(error)
    } finally {
      await this.deps.setup.refreshSetup()
      delete this.ctx.state.setup.working
      this.ctx.store.changed()
      this.underWay = false
    }
  }

  private async takeSteps(installs: LiveInstall[], request: Request): Promise<boolean> {
    const { computer, state, live, log } = this.ctx
    const { setup, scripts, watch, guards } = this.deps
    const { replace, again, finish } = request
    const running = supportedLives(await allRunningLives(live.welcome, computer))
    const target = (await setup.setupTarget(installs, running))!
    // A session may have started meanwhile. From the first step on none does.
    guards.assertFree()
    watch.clear()
    log.info('setting Live up', { installs, running, target: target.prefsDir, again })

    this.setupStep('Adding Vantoro to Live…')
    const updated = (await scripts.install(installs, target)).some((copy) => copy.updated)
    if (!(await this.setUpPlayer(finish))) return false
    const slotWanted = !live.welcome && (await this.wantsSlot(target, running, replace))
    const runsOldScript = live.welcome && (updated || state.live.scriptOutdated)
    const runsWithout = !live.welcome && isRunning(running)
    if (!(again || finish || slotWanted || runsOldScript || runsWithout)) return false

    const { set, program } = await this.whatToStart(target, running)
    await closeLives(this.ctx, running, (text) => this.setupStep(text))
    await scripts.rename('Live was set up', () => false)
    await this.nameUserLibraries(installs)
    if (slotWanted) await this.chooseSlots(installs, target, replace)
    if (!program) {
      log.warn("Live was set up and isn't started again: which program it is isn't known")
      return false
    }
    this.setupStep('Starting Live…')
    const sizes = await logSizes(installs.map(({ prefsDir }) => prefsDir))
    await startLive(program, set, computer)
    log.info('started Live after setting it up', { program, set })
    watch.watchSetup(sizes)
    return true
  }

  private setupStep(text: string): void {
    const { state, store } = this.ctx
    if (state.setup.working === text) return
    state.setup.working = text
    store.changed()
  }

  /** False when the person refused the permission while finishing an update. */
  private async setUpPlayer(finish: boolean): Promise<boolean> {
    const { computer, state, log } = this.ctx
    const { player } = this.deps
    if (!player.needsInstalling) return true
    if (computer.platform === 'win32') {
      const change = state.setup.player === 'outdated' ? 'update' : 'add'
      const purpose = finish ? 'finish updating' : `${change} the Vantoro Player`
      this.setupStep(`Windows asks for your permission to ${purpose}…`)
    }
    const result = await player.installOwnPlayer()
    if (result.ok) {
      delete state.setup.playerDeclined
      return true
    }
    const { code, reason } = result
    log.warn("the Vantoro Player wasn't installed during the set-up", { code, reason })
    if (code !== 'cancelled') {
      throw new ServiceError(`The Vantoro Player couldn't be installed: ${reason}`, 'player_failed')
    }
    if (finish) return false
    state.setup.playerDeclined = true
    throw new ServiceError(
      "Windows' permission wasn't given, so the Vantoro Player isn't in Live yet.",
      'player_declined',
    )
  }

  private async wantsSlot(
    target: LiveInstall,
    running: readonly RunningLive[],
    replace: number | undefined,
  ): Promise<boolean> {
    const table = await slotTableOf(target, isRunning(running))
    this.ctx.log.info("Live's Control Surface slots before the set-up", { table })
    if (!table || table.ours !== undefined) return false
    if (table.free !== undefined || replace !== undefined) return true
    throw new ServiceError(
      "All of Live's Control Surface slots are in use: choose one for Vantoro.",
      'surfaces_full',
    )
  }

  private async whatToStart({ prefsDir }: LiveInstall, running: readonly RunningLive[]) {
    const { live, state } = this.ctx
    const set = live.welcome
      ? state.live.set?.path
      : await lastOpenedSet(prefsDir, isRunning(running))
    const program =
      running.find((known) => known.program)?.program ??
      this.deps.lives.liveTarget(live.welcome).program ??
      (await programFromLog(prefsDir))
    return { set, program }
  }

  private async nameUserLibraries(installs: readonly LiveInstall[]): Promise<void> {
    const { computer, log } = this.ctx
    // Without Windows' word on its Documents folder, the User Library's place is a guess.
    if (computer.platform === 'win32' && !(await windowsDocuments(computer))) return
    for (const install of installs) {
      try {
        if (!(await setUserLibrary(install.prefsDir, install.userLibrary, computer))) continue
        log.info("named the User Library in Live's Library.cfg (it named none)", { ...install })
      } catch (error) {
        log.warn("couldn't name the User Library in Live's Library.cfg", {
          error: messageOf(error),
        })
      }
    }
  }

  private async chooseSlots(
    installs: readonly LiveInstall[],
    target: LiveInstall,
    replace: number | undefined,
  ): Promise<void> {
    const { computer, log } = this.ctx
    const choose = async ({ prefsDir }: LiveInstall, slot?: number): Promise<void> => {
      const said = await slotsSaidLast(prefsDir)
      const chosen = await chooseSurface(prefsDir, slot, said, computer)
      const fields = { prefsDir, ...chosen, slot: chosen.slot + 1 }
      log.info("chose Kestrin as a Control Surface in Live's settings", fields)
    }
    await choose(target, replace)
    for (const other of installs.filter((install) => install !== target)) {
      await choose(other).catch((error: unknown) => {
        const fields = { prefsDir: other.prefsDir, error: messageOf(error) }
        log.warn("couldn't choose Kestrin in another Live's settings", fields)
      })
    }
  }

  private async setupReportFile(): Promise<{ text: string; fileName: string }> {
    const { computer, state, live, log } = this.ctx
    const input = {
      appVersion: APP_VERSION,
      logFile: logFileOf(this.ctx),
      connected: live.welcome !== null,
      problem: state.setup.problem,
    }
    const text = await setupReport(input, computer)
    const now = new Date(computer.clock.now())
    const time = [now.getHours(), now.getMinutes()].map((part) => String(part).padStart(2, '0'))
    log.info('made a set-up report')
    return { text, fileName: `Vantoro report ${localDay(now)} ${time.join('.')}.txt` }
  }
}

function asRefusal(error: unknown): unknown {
  if (error instanceof SurfaceError)
    return new ServiceError(error.message, `surfaces_${error.code}`)
  if (!(error instanceof LiveCloseError)) return error
  return new ServiceError(
    `Vantoro couldn't close Live (${error.message}). Close it yourself, then try again.`,
  )
}
