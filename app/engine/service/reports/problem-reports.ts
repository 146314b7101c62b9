// Hands what the flows report to the telemetry, while the person's setting allows it.
import { PROTOCOL_VERSION, textOf } from '@vantoro/core'
import { APP_VERSION, cloudUrl } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import type { CallTable, Flow, ProblemReport, ServiceContext } from '../base/index.ts'
import type { RunningSession } from '../running/running-session.ts'
import { OfflineStretch, resyncReports } from './session-reports.ts'
import { Telemetry } from './telemetry.ts'
import type { TelemetryContext } from './telemetry.ts'

const spaced = (first: string | undefined, second: string | undefined): string | undefined =>
  first && second ? `${first} ${second}` : first || undefined

export class ProblemReports implements Flow {
  readonly calls: CallTable = {
    'diagnostics.windowError': ({ message, stack }) => {
      if (typeof message !== 'string') return
      // Whole: cut before it is scrubbed, a quoted name would lose its closing quote and be sent.
      const detail = `${message} ${textOf(stack)}`
      this.telemetry.note({ kind: 'error', where: 'window', code: message, detail })
    },
  }
  readonly onStart = { settings: () => this.followSetting(this.ctx.config.current.telemetry) }
  readonly onStop = { reports: () => this.telemetry.close() }

  private readonly ctx: ServiceContext
  private readonly telemetry: Telemetry
  /** Kept after Live is gone: a report goes out minutes after its events. */
  private lastWelcome: Welcome | undefined

  constructor(ctx: ServiceContext) {
    const { computer, events, log } = ctx
    this.ctx = ctx
    this.telemetry = new Telemetry({
      computer,
      log,
      url: () => cloudUrl(computer.env),
      context: () => this.telemetryContext(),
    })
    events.on('report', (report) => this.telemetry.note(report))
    events.on('crash', () => this.telemetry.saveSync())
    events.on('welcome', (welcome) => (this.lastWelcome = welcome))
    events.on('settingsChanged', ({ telemetry }) => {
      if (telemetry !== undefined) this.followSetting(ctx.state.settings.telemetry)
    })
  }

  wire(run: RunningSession): void {
    const { clock } = this.ctx.computer
    const note = (report: ProblemReport | undefined): void => report && this.telemetry.note(report)
    const stretch = new OfflineStretch()
    run.on(run.session, 'offline', (info) => note(stretch.word(info, clock.now())))
    run.defer(() => note(stretch.left(clock.now())))
    run.on(run.session.sync, 'resync', (report) => {
      if (report.kind === 'resynced') resyncReports(report.outcome).forEach(note)
    })
  }

  private followSetting(on: boolean | null | undefined): void {
    this.telemetry.setEnabled(on === true, this.ctx.config.current.telemetryId)
  }

  private telemetryContext(): TelemetryContext {
    const { platform, osRelease } = this.ctx.computer
    const { live, script, features, native } = this.lastWelcome ?? {}
    return {
      app: APP_VERSION,
      platform,
      os: osRelease || undefined,
      live: spaced(live?.version, live?.edition),
      script: spaced(script, features?.at(-1)),
      helper: typeof native?.gen === 'number' ? native.gen : undefined,
      protocol: PROTOCOL_VERSION,
    }
  }
}
