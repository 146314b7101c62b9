// What is missing before the app is inside Live: the `setup` key of the state.
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { scriptSourceDir } from '../../live/index.ts'
import { playerState } from '../../peersound/index.ts'
import {
  asScriptFiles,
  chooseInstall,
  findLiveInstalls,
  lastLoggedLive,
  readSurfaces,
  runningLives,
  sameScriptFiles,
  scriptFiles,
  scriptStateIn,
  slotsSaidLast,
  supportedInstalls,
  unsavedSurfaces,
} from '../../setup/index.ts'
import type { LiveInstall, RunningLive, ScriptFiles, SlotTable } from '../../setup/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { SetupView } from '../types/index.ts'

const LIVE_LOOK_MS = 5000

type Listed = Pick<LiveInstall, 'userLibrary' | 'version'>

const byKey = <Install extends Listed>(installs: readonly Install[]): Map<string, Install> =>
  new Map(installs.map((install) => [`${install.userLibrary}\n${install.version}`, install]))

/** From the settings file, or from the log of a running Live that hasn't written one yet. */
export async function slotTableOf(
  { prefsDir }: LiveInstall,
  liveRuns: boolean,
): Promise<SlotTable | undefined> {
  const said = await slotsSaidLast(prefsDir)
  return (await readSurfaces(prefsDir, said)) ?? unsavedSurfaces(prefsDir, said, liveRuns)
}

export class SetupState implements Flow {
  readonly calls: CallTable = {
    'setup.refresh': () => this.refreshSetup(),
    'setup.finish': () => this.setDone(true),
    'setup.restart': () => this.setDone(false).then(() => this.refreshSetup()),
  }
  readonly onStart = {
    settings: () => {
      const { state, config, options } = this.ctx
      state.setup.done = config.current.setupDone === true && !options.showSetup
      if (options.showSetup) state.setup.forced = true
    },
    files: () => this.readOwnScript(),
    load: () => this.refreshSetup(),
    live: () => this.startLiveLook(),
  }
  readonly onStop = { timers: () => this.stopLiveLook?.() }

  private readonly ctx: ServiceContext
  private ownScript: ScriptFiles | undefined
  private lastRefresh = Promise.resolve()
  private stopLiveLook: Cancel | undefined

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.hooks.script = {
      differs: (reported) => {
        const [there, own] = [asScriptFiles(reported), this.ownScript]
        return !!there && !!own && !sameScriptFiles(there, own, ctx.computer.platform)
      },
    }
  }

  /** Some supported Live has the script. */
  setUpInLive(): boolean {
    const { installs } = this.ctx.state.setup
    return supportedInstalls(installs).some(({ script }) => script !== 'missing')
  }

  /** One after the other, so that an older look never overwrites a newer one. Never fails. */
  refreshSetup(): Promise<void> {
    return (this.lastRefresh = this.lastRefresh.then(() => this.look()))
  }

  /** The Live that runs; when its version isn't known, the one that ran last. */
  async setupTarget(
    installs: readonly LiveInstall[],
    running: readonly RunningLive[],
  ): Promise<LiveInstall | undefined> {
    const known = this.ctx.live.welcome || running.some(({ version }) => version)
    const last = known ? undefined : await lastLoggedLive(supportedInstalls(installs))
    return last ?? chooseInstall(installs, running)?.install
  }

  private async setDone(setupDone: boolean): Promise<void> {
    const { state, store, config } = this.ctx
    state.setup.done = setupDone
    store.changed()
    await config.save({ setupDone })
  }

  private async look(): Promise<void> {
    const { computer, state, store, events } = this.ctx
    const found = await findLiveInstalls(computer)
    const installs: SetupView['installs'] = []
    for (const { version, userLibrary } of byKey(found).values()) {
      const script = (await scriptStateIn(userLibrary, computer)) ?? 'missing'
      installs.push({ version, userLibrary, script })
    }
    const [player, surface] = [await playerState(computer), await this.surfaceState(found)]

    const summary = () => [state.setup.player, state.setup.installs.length > 0, this.setUpInLive()]
    const before = summary()
    Object.assign(state.setup, { installs, player, surface })
    this.noteLiveToSetUp()
    if (!isDeepStrictEqual(before, summary())) events.emit('setupChanged')
    store.changed()
  }

  private noteLiveToSetUp(): void {
    const { state, live, log } = this.ctx
    const { setup } = state
    const versions = supportedInstalls(setup.installs).map(({ version }) => version)
    if (versions.length === 0) delete setup.liveToSetUp
    else if (setup.done && !live.welcome && !this.setUpInLive() && !setup.liveToSetUp) {
      setup.liveToSetUp = true
      log.info("a Live that Vantoro isn't in, found after the guide: its set-up is shown", {
        versions,
      })
    }
  }

  private async surfaceState(installs: readonly LiveInstall[]): Promise<SetupView['surface']> {
    if (this.ctx.live.welcome) return { state: 'chosen' }
    const running = await runningLives({}, this.ctx.computer)
    const target = await this.setupTarget(installs, running)
    const table = target && (await slotTableOf(target, running.length > 0).catch(() => undefined))
    if (!table) return { state: 'unknown' }
    if (table.ours !== undefined) return { state: 'chosen' }
    if (table.free !== undefined) return { state: 'free' }
    return { state: 'full', slots: table.slots.map(({ script }) => script) }
  }

  private async readOwnScript(): Promise<void> {
    try {
      this.ownScript = await scriptFiles(scriptSourceDir(this.ctx.computer))
    } catch (error) {
      const fields = { error: messageOf(error) }
      this.ctx.log.warn("the control surface's own files couldn't be read", fields)
    }
  }

  private startLiveLook(): void {
    const { options, computer } = this.ctx
    if (!options.keepScriptUpdated) return
    this.stopLiveLook = computer.clock.every(LIVE_LOOK_MS, () => void this.lookForLive(), true)
  }

  private async lookForLive(): Promise<void> {
    const { live, computer, state } = this.ctx
    if (live.welcome) return
    const keys = (installs: readonly Listed[]): Set<string> => new Set(byKey(installs).keys())
    const found = keys(await findLiveInstalls(computer))
    if (this.ctx.stopping || isDeepStrictEqual(found, keys(state.setup.installs))) return
    await this.refreshSetup()
  }
}
