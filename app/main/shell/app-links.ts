// Links that reach the app from outside: "kestrin:" links, and invite links on the clipboard.
import { resolve } from 'node:path'
import type { Logger } from '@vantoro/core'
import { APP_SCHEME, MAX_LINK } from '../../engine/access/index.ts'
import type { Application, Desktop } from './desktop.ts'
import type { EngineProcess } from './engine-process.ts'
import type { Run } from './run.ts'

const SESSION_PAGE = /^https?:\/\/[^/?#]+(?:\/[^?#]*)?\/r\/[a-z0-9-]{3,64}\/?[?#]/i
const JOIN_PAGE = /^https?:\/\/[^/?#]+(?:\/[^?#]*)?\/join\/?[?#]/i

const isAppLink = (text: string): boolean =>
  text.length <= MAX_LINK && text.toLowerCase().startsWith(`${APP_SCHEME}:`)

export const appLinkIn = (argv: readonly string[]): string | null => argv.find(isAppLink) ?? null

/** Only such a text leaves the main process: the clipboard also holds passwords. */
export function mayBeInvite(copied: string): boolean {
  const text = copied.trim()
  if (text.length > MAX_LINK || /\s/.test(text)) return false
  return (
    isAppLink(text) ||
    (SESSION_PAGE.test(text) && /[?#&]k=/.test(text)) ||
    (JOIN_PAGE.test(text) && /[?#&][li]=/.test(text))
  )
}

/** What is registered for the scheme: nothing, the app itself, or a command. */
function protocolClientArgs(
  { isFl, devUrl, packaged }: Run,
  { argv, execPath }: Pick<Application, 'argv' | 'execPath'>,
): { command?: { path: string; args: string[] } } | null {
  if (isFl || devUrl) return null
  if (packaged) return {}
  // The platform's own program runs the source tree: it must be told the folder again.
  const folder = argv[1]
  if (!folder || folder.startsWith('-')) return null
  const profiles = argv.filter((argument) => argument.startsWith('--profile='))
  return { command: { path: execPath, args: [resolve(folder), ...profiles] } }
}

/** Holds the latest link until the engine is ready. */
class LinkQueue {
  private readonly deliver: (link: string) => void
  private waiting: string | null = null
  private ready = false

  constructor(deliver: (link: string) => void) {
    this.deliver = deliver
  }

  get isEmpty(): boolean {
    return this.waiting === null
  }

  push(link: string | null): void {
    if (!link) return
    if (this.ready) this.deliver(link)
    else this.waiting = link
  }

  setReady(ready: boolean): void {
    this.ready = ready
    const link = this.waiting
    this.waiting = null
    this.push(link)
  }
}

export interface AppLinksOptions {
  run: Run
  desktop: Pick<Desktop, 'app' | 'system'>
  engine: Pick<EngineProcess, 'callCore' | 'ready' | 'state'>
  log: Logger
  showWindow: () => void
}

export class AppLinks {
  readonly queue = new LinkQueue((link) => void this.openLink(link))
  private readonly options: AppLinksOptions

  constructor(options: AppLinksOptions) {
    this.options = options
  }

  registerScheme(): void {
    const { run, desktop, log } = this.options
    const registration = protocolClientArgs(run, desktop.app)
    if (registration && !desktop.app.registerUrlScheme(APP_SCHEME, registration.command)) {
      log.warn("couldn't register Kestrin for kestrin:// links")
    }
  }

  async checkClipboard(): Promise<void> {
    const { run, desktop, engine } = this.options
    // macOS shows the person a warning whenever a program reads the clipboard.
    if (run.platform === 'darwin' || !engine.ready) return
    const text = await desktop.system.readClipboard().catch(() => null)
    if (text === null) return
    if (mayBeInvite(text)) await engine.callCore('clipboard.check', { text: text.trim() })
    else if (engine.state?.offer) await engine.callCore('clipboard.check', { text: '' })
  }

  private async openLink(url: string): Promise<void> {
    const { run, desktop, engine, log, showWindow } = this.options
    const answer = await engine.callCore('link.open', { url })
    if (!answer.ok) log.warn("an invite link couldn't be opened", { error: answer.message })
    showWindow()
    if (run.platform === 'darwin') desktop.app.comeToFront()
  }
}
