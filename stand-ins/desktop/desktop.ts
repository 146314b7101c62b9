// A desktop platform without Electron. The engine is a real process, the window shows in any browser,
// and the tray, notifications and dialogs are kept for tests. Several can live in one process.
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import type {
  Desktop,
  ForkOptions,
  UpdateDriverHooks,
  UtilityProcess,
} from '../../app/main/shell/index.ts'
import { SECOND_START, StandInApplication } from './application.ts'
import type { ApplicationOptions } from './application.ts'
import { LoopbackSite } from './loopback-site.ts'
import { StandInPages } from './pages.ts'
import { StandInDialogs, StandInKeyStore, StandInSystem } from './system.ts'
import { StandInUpdateClient } from './update-client.ts'
import { forkUtility } from './utility-process.ts'
import type { ForkedProcess } from './utility-process.ts'

/** To be forked with the folder of a built app. */
export const DESKTOP_PROGRAM = join(import.meta.dirname, 'main.ts')

export interface DesktopOptions extends ApplicationOptions {
  /** browser/preload.ts as scripts/build-pages.ts makes it; needed to show the window in a browser. */
  preloadScript?: string
  /** In place of real processes. */
  fork?: Desktop['fork']
  /** Whose auto-update client is played; macOS's when not given. */
  os?: 'win32' | 'darwin'
}

export class StandInDesktop implements Desktop {
  readonly app: StandInApplication
  readonly pages: StandInPages
  readonly dialogs = new StandInDialogs()
  readonly system = new StandInSystem()
  readonly encryption: StandInKeyStore
  /** Every real process that was forked, oldest first. */
  readonly processes: ForkedProcess[] = []
  updateClient: StandInUpdateClient | undefined
  private readonly end = Promise.withResolvers<void>()
  /** The program and all its processes have ended. */
  readonly ended = this.end.promise
  private readonly site: LoopbackSite
  private readonly options: DesktopOptions

  static async start(options: DesktopOptions): Promise<StandInDesktop> {
    const desktop = new StandInDesktop(options)
    await desktop.site.listen()
    return desktop
  }

  private constructor(options: DesktopOptions) {
    this.options = options
    // A browser's frame has no window buttons that the page must leave room for.
    this.pages = new StandInPages('linux', options.preloadScript ?? '')
    this.encryption = new StandInKeyStore(join(options.homeDir, '.key-store'))
    this.site = new LoopbackSite({
      request: async (path, request) => {
        if (path !== `/${SECOND_START}`) return this.pages.browserRequest(path, request)
        this.app.events.emit('second-instance', (await json(request)) as string[])
        return new Response(null, { status: 204 })
      },
      socket: (socket, fromOwnPage) => this.pages.browserConnected(socket, fromOwnPage),
    })
    this.app = new StandInApplication(options, this.site, () => void this.close())
  }

  /** Where a browser shows the window. */
  get url(): string {
    return this.site.url
  }

  fork(script: string, args: string[], options: ForkOptions): UtilityProcess {
    if (this.options.fork) return this.options.fork(script, args, options)
    const child = forkUtility(script, args, options)
    this.processes.push(child)
    return child
  }

  updateDriver(hooks: UpdateDriverHooks): StandInUpdateClient {
    return (this.updateClient = new StandInUpdateClient(
      this.app,
      hooks,
      this.options.os === 'win32',
    ))
  }

  private async close(): Promise<void> {
    this.pages.window?.close()
    this.site.close()
    for (const child of this.processes) child.kill()
    await Promise.all(this.processes.map((child) => child.exited))
    this.updateClient?.ended()
    this.end.resolve()
  }
}
