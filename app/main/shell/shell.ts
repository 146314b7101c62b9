// The running main process: wires the engine to the window, the tray and the links, and owns the order
// of the start and of the quit.
import type { Logger } from '@vantoro/core'
import type { Computer } from '../../engine/live/index.ts'
import type { AppState, UpdateState } from '../../engine/service/index.ts'
import { AppLinks, appLinkIn } from './app-links.ts'
import { bringToFront } from './bring-to-front.ts'
import type { Desktop } from './desktop.ts'
import { EngineProcess } from './engine-process.ts'
import { mainLog } from './main-log.ts'
import type { Terminal } from './main-log.ts'
import { offerMoveToApplications } from './move-to-applications.ts'
import { Notifications } from './notifications.ts'
import { appIcon, coreEnv } from './run.ts'
import type { Run } from './run.ts'
import { Secrets } from './secrets.ts'
import { UPDATES_STARTING } from './self-updates.ts'
import type { SelfUpdates, UpdateHost } from './self-updates.ts'
import { Tray } from './tray.ts'
import { liveSetIcon } from './window/live-set-icon.ts'
import { MainWindow } from './window/main-window.ts'
import { handleWindowRequests } from './window/window-calls.ts'
import { lockDown, serveWindowFiles } from './window/window-files.ts'

export interface ShellOptions {
  desktop: Desktop
  computer: Pick<Computer, 'clock' | 'env' | 'platform' | 'pid' | 'homeDir' | 'run' | 'spawn'>
  terminal: Terminal
  updates: (host: UpdateHost) => SelfUpdates
}

export class Shell implements UpdateHost {
  readonly run: Run
  readonly log: Logger
  readonly engine: EngineProcess
  readonly window: MainWindow
  readonly notifications: Notifications
  /** From the first request to quit until the end. */
  quitting = false
  private readonly options: ShellOptions
  private readonly links: AppLinks
  private readonly updates: SelfUpdates
  private tray: Tray | undefined
  private update = UPDATES_STARTING

  constructor(run: Run, options: ShellOptions) {
    const { desktop, computer, terminal } = options
    const { clock } = computer
    const quitting = (): boolean => this.quitting
    this.run = run
    this.options = options
    const engine = new EngineProcess({
      fork: () =>
        desktop.fork(run.files.engineScript, [], {
          serviceName: 'Vantoro engine',
          env: coreEnv(run),
        }),
      clock,
      secrets: new Secrets(run, desktop.encryption),
      update: () => this.update,
      quitting,
    })
    this.engine = engine
    const toEngine = (line: { msg: string }): boolean => engine.post({ t: 'log', ...line })
    const log = mainLog({ run, computer, terminal, toEngine })
    this.log = log
    engine.on('exited', (fields) => log.error('the engine exited, and is started again', fields))
    this.window = new MainWindow({
      run,
      desktop,
      clock,
      quitting,
      sessionName: () => engine.state?.session?.name,
      onFocus: () => void this.links.checkClipboard(),
    })
    this.notifications = new Notifications(desktop.system, this.window, appIcon(run))
    this.links = new AppLinks({ run, desktop, engine, log, showWindow: this.showWindow })
    this.updates = options.updates(this)

    engine.on('state', (state, previous) => this.published(state, previous))
    engine.on('ready', (ready) => {
      this.links.queue.setReady(ready)
      void this.links.checkClipboard()
    })
    engine.on('lend', (event) => run.lends && this.window.send('lend', event))
    engine.on('front', (pid) => bringToFront(pid, (message) => log.warn(message), computer))
  }

  get linkWaits(): boolean {
    return !this.links.queue.isEmpty
  }

  /** Before the platform is ready: macOS hands over the link that started the app that early. */
  listen(): void {
    const { events } = this.options.desktop.app
    const opened = (argv: string[]): void => {
      this.links.queue.push(appLinkIn(argv))
      this.showWindow()
    }
    events.on('second-instance', opened)
    events.on('open-url', (url) => opened([url]))
    events.on('activate', this.showWindow)
    events.on('before-quit', (hold) => this.beforeQuit(hold))
  }

  /** False when the app moves into the Applications folder instead of starting. */
  async ready(): Promise<boolean> {
    const { run, engine, log, updates } = this
    const { desktop, computer, terminal } = this.options
    if (await offerMoveToApplications(desktop, run, terminal)) return false
    serveWindowFiles(desktop.pages, run.files.pages)
    lockDown(desktop, run)
    let icon: Promise<string | null> | undefined
    handleWindowRequests({
      run,
      desktop,
      engine,
      log,
      updates,
      liveSetIcon: () => (icon ??= liveSetIcon(desktop, computer, log)),
    })
    if (run.packaged) this.quietMenu()

    const link = appLinkIn(desktop.app.argv)
    // macOS hands over the link that started the app as an event, not as an argument.
    const byLink = link !== null || this.linkWaits
    const opening = run.packaged ? updates.opening(byLink) : undefined
    if (!opening?.installing) engine.startCore()
    updates.startUpdates()
    this.window.createWindow(!opening?.hidden, opening?.installing)
    this.createTray()
    this.links.registerScheme()
    this.links.queue.push(link)
    return true
  }

  setUpdateState(update: UpdateState): void {
    this.update = update
    this.engine.post({ t: 'update', update })
    this.tray?.updateTray(this.engine.state, update)
  }

  /** Nothing until the start is through: a window made earlier would have no pages to load. */
  private readonly showWindow = (): void => {
    if (this.tray) this.window.showWindow()
  }

  /** macOS needs the edit menu for its copy and paste keys. */
  private quietMenu(): void {
    const standard = ['appMenu', 'editMenu', 'windowMenu'] as const
    this.options.desktop.app.setMenu(this.run.platform === 'darwin' ? standard : [])
  }

  private createTray(): void {
    const { app, system } = this.options.desktop
    this.tray = new Tray(this.run, system, {
      showWindow: this.showWindow,
      leave: () => void this.engine.callCore('session.leave'),
      restartToUpdate: () => this.updates.restartToUpdate(),
      quit: () => app.quit(),
    })
    this.tray.updateTray(this.engine.state, this.update)
  }

  private published(state: AppState, previous: AppState | null): void {
    this.window.send('state', state)
    this.tray?.updateTray(state, this.update)
    this.window.updateTitleBar()
    this.notifications.stateChanged(previous, state)
    this.updates.setPreferences(state.settings.updates)
    if (state.session?.needsUpdate && !previous?.session?.needsUpdate) this.updates.check(false)
  }

  /** The engine leaves its session before the program ends. */
  private beforeQuit(hold: () => void): void {
    const { running } = this.engine
    if (running && !this.quitting) this.updates.beforeQuit()
    this.quitting = true
    const stopped = this.engine.stopCore()
    if (!running) return
    hold()
    void stopped.then(() => this.options.desktop.app.quit())
  }
}
