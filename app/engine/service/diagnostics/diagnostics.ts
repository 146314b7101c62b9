// The window's diagnostics page: the checks of Live and of the relay, as records and as a text to copy.
import { messageOf } from '@vantoro/core'
import { APP_VERSION, givenRelay, withoutTrailingSlashes } from '../../live/index.ts'
import type { Hosting } from '../../live/index.ts'
import type { CheckReporter } from '../../setup/index.ts'
import { RelayApi } from '../../storage/index.ts'
import { logFileOf } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { CallResult, DiagnosticsCheck, SessionView } from '../types/index.ts'
import { checkLive } from './check-live.ts'

class CheckList implements CheckReporter {
  readonly checks: DiagnosticsCheck[] = []
  readonly ok = this.adder('ok')
  readonly warn = this.adder('warn')
  readonly fail = this.adder('fail')
  readonly info = this.adder('info')

  private adder(status: DiagnosticsCheck['status']) {
    return (label: string, ...fixes: string[]): void => {
      const hint = fixes[0] && fixes.map((fix) => (/[.!?]$/.test(fix) ? fix : `${fix}.`)).join(' ')
      this.checks.push({ id: `c${this.checks.length + 1}`, status, label, ...(hint && { hint }) })
    }
  }
}

export class Diagnostics implements Flow {
  readonly calls: CallTable = { 'diagnostics.run': () => this.diagnostics() }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  private async diagnostics(): Promise<CallResult<'diagnostics.run'>> {
    const { computer, state, live } = this.ctx
    const list = new CheckList()
    list.ok(`Vantoro ${APP_VERSION} on ${computer.platform} (Node.js ${process.versions.node})`)
    await checkLive(list, true, { welcome: live.welcome }, computer).catch((error: unknown) =>
      list.fail(`Checking Live failed: ${messageOf(error)}`),
    )
    if (state.session) this.checkSessionRelay(list, state.session.relay)
    else await this.checkHosting(list, state.settings.hosting)

    const [at, logFile, { checks }] = [computer.clock.now(), logFileOf(this.ctx), list]
    const text = [
      `Vantoro diagnostics, ${new Date(at).toISOString()}`,
      ...checks.map(
        ({ status, label, hint }) => `[${status}] ${label}${hint ? `\n    → ${hint}` : ''}`,
      ),
      `Log file: ${logFile}`,
    ].join('\n')
    return { at, checks, text, logFile }
  }

  private isMakers(url: string): boolean {
    return withoutTrailingSlashes(url) === givenRelay(this.ctx.computer.env)
  }

  private checkSessionRelay(list: CheckList, relay: SessionView['relay']): void {
    const { url, status, detail = '' } = relay
    const [makers, host] = [this.isMakers(url), URL.parse(url)?.host ?? url]
    if (status === 'synced') {
      list.ok(`Connected to the session ${makers ? "through Vantoro's servers" : `at ${host}`}`)
    } else {
      const subject = makers ? "Vantoro's servers aren't" : `The session server at ${host} isn't`
      list.warn(`${subject} connected right now`, detail)
    }
  }

  private async checkHosting(list: CheckList, hosting: Hosting): Promise<void> {
    const { computer } = this.ctx
    if (hosting.mode === 'local') {
      const firewall =
        'If Windows asks whether Vantoro may use the network, allow it on private networks.'
      return list.info(
        `Sessions you start run on this computer (port ${hosting.port})`,
        computer.platform === 'win32' ? firewall : '',
      )
    }
    const { mode, url } = hosting
    const makers = this.isMakers(url)
    const ask = async () => new RelayApi(url, { computer }).info()
    const info = await ask().catch(() => undefined)
    if (!info && makers) {
      list.fail("Vantoro's servers don't answer", "Check this computer's internet connection")
    } else if (!info) {
      list.fail(
        `The session server at ${url} doesn't answer`,
        'Check its address in Settings › Hosting',
      )
    } else if (mode === 'server') {
      const answers = makers ? "Vantoro's servers answer" : `The session server at ${url} answers`
      list.ok(`${answers} (Vantoro ${info.version})`)
    } else if (info.private) {
      list.ok(
        "Vantoro's servers answer, ready to connect people to sessions hosted from this computer",
      )
    } else {
      list.warn(
        "Vantoro's servers can't connect sessions hosted from this computer yet",
        'Choose Online in Settings › Hosting for now',
      )
    }
  }
}
