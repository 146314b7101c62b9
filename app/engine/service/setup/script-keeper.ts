// Every change that the service makes to the script's folders in Live: installing it, bringing it up to
// date at the start, and giving it its current name.
import { Queue, errorCode, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import {
  allRunningLives,
  findLiveInstalls,
  installRemoteScript,
  liveSupportRefusal,
  remoteScriptsOf,
  renameSurfaces,
  supportedInstalls,
  updateInstalledScripts,
  userLibrariesOf,
} from '../../setup/index.ts'
import type { InstalledCopy, LiveInstall } from '../../setup/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { ScriptCheck } from '../live/script-check.ts'
import type { SetupState } from './setup-state.ts'

/** Live writes its settings as it quits. */
const RENAME_AFTER_CLOSE_MS = 15_000

interface Deps {
  setup: Pick<SetupState, 'refreshSetup'>
  script: Pick<ScriptCheck, 'noteScript'>
}

export class ScriptKeeper implements Flow {
  readonly calls: CallTable = {
    'setup.installScript': async () => {
      const [first] = await this.install(await this.installsOrRefuse())
      await this.deps.setup.refreshSetup()
      const { welcome } = this.ctx.live
      if (welcome) this.deps.script.noteScript(welcome)
      return { target: first?.target ?? '', updated: first?.updated ?? false }
    },
  }
  readonly onStart = {
    updates: () => this.updateScripts(),
    live: () => void this.renameSurface('the app started'),
  }
  readonly onStop = {
    timers: () => this.cancelRename?.(),
    // The process mustn't end between the two renames that swap a script folder.
    storage: () => this.changes.idle(),
  }

  private readonly ctx: ServiceContext
  private readonly deps: Deps
  private readonly changes = new Queue()
  private cancelRename: Cancel | undefined

  constructor(ctx: ServiceContext, deps: Deps) {
    this.ctx = ctx
    this.deps = deps
    ctx.events.on('liveChanged', (what) => {
      if (what !== 'closed' || ctx.stopping) return
      const rename = (): void => void this.renameSurface('Live closed')
      this.cancelRename?.()
      this.cancelRename = ctx.computer.clock.after(RENAME_AFTER_CLOSE_MS, rename, true)
    })
  }

  /** Only those that Vantoro works with: others stay as they are. */
  async installsOrRefuse(): Promise<LiveInstall[]> {
    const installs = await findLiveInstalls(this.ctx.computer)
    const supported = supportedInstalls(installs)
    if (supported.length > 0) return supported
    const refusal = liveSupportRefusal(installs[0]?.version)
    if (refusal) throw new ServiceError(refusal, 'live_version')
    throw new ServiceError(
      "Ableton Live wasn't found on this computer. Install it and open it once first.",
    )
  }

  /** Only the target's User Library must take it: that of an old Live may be on a drive that is gone. */
  install(
    installs: readonly LiveInstall[],
    target: LiveInstall = installs[0]!,
  ): Promise<InstalledCopy[]> {
    const { computer, log } = this.ctx
    return this.inTurn(async () => {
      const copies: InstalledCopy[] = []
      for (const library of userLibrariesOf(installs)) {
        try {
          copies.push(await installRemoteScript(remoteScriptsOf(library), computer))
        } catch (error) {
          if (library === target.userLibrary) throw libraryRefusal(library, error)
          log.warn("couldn't add the control surface", { library, error: messageOf(error) })
        }
      }
      return copies
    })
  }

  /** Whether anything was done. Never fails. */
  async rename(why: string, liveRuns: () => boolean | Promise<boolean>): Promise<boolean> {
    const { computer, log } = this.ctx
    try {
      const result = await this.inTurn(async () =>
        renameSurfaces(await findLiveInstalls(computer), liveRuns, computer),
      )
      if (result) log.info('gave the control surface its new name', { why, ...result })
      return result !== undefined
    } catch (error) {
      log.warn("couldn't give the control surface its new name", { error: messageOf(error) })
      return false
    }
  }

  private async renameSurface(why: string): Promise<void> {
    const { stopping, options, state } = this.ctx
    // A set-up under way renames by itself, and is about to start Live.
    if (stopping || options.bridge || state.setup.working) return
    if (await this.rename(why, () => this.anyLiveRunning())) await this.deps.setup.refreshSetup()
  }

  /** True in doubt. */
  private async anyLiveRunning(): Promise<boolean> {
    const { live, computer } = this.ctx
    if (live.welcome) return true
    const lives = await allRunningLives(undefined, computer).catch(() => undefined)
    return lives?.some(({ pid }) => pid === undefined || computer.processExists(pid)) ?? true
  }

  private async updateScripts(): Promise<void> {
    const { options, state, computer, log } = this.ctx
    const outdated = state.setup.installs.filter(({ script }) => script === 'outdated')
    if (!options.keepScriptUpdated || outdated.length === 0) return
    try {
      const libraries = await this.inTurn(() =>
        updateInstalledScripts(userLibrariesOf(outdated), computer),
      )
      log.info('updated the control surface', { libraries })
    } catch (error) {
      log.warn("couldn't update the control surface", { error: messageOf(error) })
    }
    await this.deps.setup.refreshSetup()
  }

  /** An installation takes the staging folder of another one under way for a leftover. */
  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    return this.changes.run(change)
  }
}

function libraryRefusal(library: string, error: unknown): ServiceError {
  const reasons: Record<string, string> = {
    ENOENT: "its drive isn't connected",
    EACCES: "you aren't allowed to write there",
    EPERM: "you aren't allowed to write there",
    EROFS: 'it can only be read',
  }
  const reason = reasons[errorCode(error) ?? ''] ?? messageOf(error)
  return new ServiceError(`Vantoro can't write to Live's User Library, ${library}: ${reason}.`)
}
