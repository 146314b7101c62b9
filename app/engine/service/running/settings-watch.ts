// The settings watchdog: whether a session has one, and what the person reads of it.
import type { SessionOptions } from '../../session/index.ts'
import { watchLine } from '../../watchdog/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'
import { watchReports } from '../reports/session-reports.ts'
import type { RunningSession } from './running-session.ts'

export class SettingsWatch implements Flow {
  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  sessionOptions(): Partial<SessionOptions> {
    const { options, computer } = this.ctx
    const watchdog =
      options.watchdog ?? (!options.bridge && computer.env.KESTRIN_WATCHDOG !== '0' && {})
    return watchdog ? { watchdog } : {}
  }

  wire(run: RunningSession): void {
    run.on(run.session.sync, 'watchdog', (report) => {
      for (const one of watchReports(report)) this.ctx.events.emit('report', one)
      run.tell(watchLine(report))
    })
  }
}
