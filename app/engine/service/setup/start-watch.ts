// Follows Live's log after the set-up has started Live, and says why the script doesn't connect.
import type { Cancel } from '@vantoro/core'
import {
  findLiveInstalls,
  readSurfaces,
  runSince,
  scriptStateIn,
  setupProblem,
  userLibraryOf,
} from '../../setup/index.ts'
import type { LiveRun, LogSizes } from '../../setup/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'

const SETUP_CHECK_EVERY_MS = 3000
const SETUP_WATCH_MS = 600_000

interface Watch {
  since: number
  sizes: LogSizes
  cancel: Cancel
  /** The code and detail of the problem that was reported last. */
  noted?: string
  checking?: boolean
}

export class StartWatch implements Flow {
  readonly onStop = { timers: () => this.stopSetupWatch() }

  private readonly ctx: ServiceContext
  private watch: Watch | undefined

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('welcome', () => this.clear())
  }

  /** `sizes`: those of the logs before Live was started. */
  watchSetup(sizes: LogSizes): void {
    this.stopSetupWatch()
    if (this.ctx.stopping || this.ctx.live.welcome) return
    const { clock } = this.ctx.computer
    const cancel = clock.every(SETUP_CHECK_EVERY_MS, () => void this.checkSetup(watch), true)
    const watch: Watch = (this.watch = { since: clock.now(), sizes, cancel })
  }

  /** Ends the watch, and takes back what it found. */
  clear(): void {
    this.stopSetupWatch()
    delete this.ctx.state.setup.problem
    this.ctx.store.changed()
  }

  private stopSetupWatch(): void {
    this.watch?.cancel()
    this.watch = undefined
  }

  private async checkSetup(watch: Watch): Promise<void> {
    if (watch.checking) return
    if (this.ctx.computer.clock.now() - watch.since > SETUP_WATCH_MS) return this.stopSetupWatch()
    watch.checking = true
    await this.reportProblem(watch).finally(() => (watch.checking = false))
  }

  private async reportProblem(watch: Watch): Promise<void> {
    const { computer, state, store, events, log } = this.ctx
    const found = await runSince(watch.sizes)
    const problem = setupProblem({ since: watch.since, now: computer.clock.now(), run: found?.run })
    if (!problem) return
    const { code } = problem
    const noted = `${code}:${problem.detail}`
    if (noted === watch.noted) return
    const facts = [problem.detail, ...(found ? await this.factsOf(found.prefsDir, found.run) : [])]
    if (this.watch !== watch) return
    watch.noted = noted
    state.setup.problem = { code, detail: facts.filter(Boolean).join('; ') }
    log.warn("Live was set up, and Vantoro didn't start in it", {
      ...state.setup.problem,
      ...found,
    })
    events.emit('report', { kind: 'problem', where: 'setup', code })
    store.changed()
  }

  private async factsOf(prefsDir: string, run: LiveRun): Promise<string[]> {
    const { computer } = this.ctx
    const table = await readSurfaces(prefsDir, run.lastSurfaces).catch(() => undefined)
    let settings = table ? "doesn't have Vantoro" : "can't be read"
    if (table?.ours !== undefined) settings = `has Vantoro in slot ${table.ours + 1}`
    const facts = [`its settings file ${settings}`]
    const install = (await findLiveInstalls(computer)).find((live) => live.prefsDir === prefsDir)
    if (!install) return facts
    const script = (await scriptStateIn(install.userLibrary, computer)) ?? 'unknown'
    facts.push(`Vantoro's files in ${install.userLibrary}: ${script}`)
    if (!(await userLibraryOf(prefsDir))) facts.push('its Library.cfg names no User Library')
    return facts
  }
}
