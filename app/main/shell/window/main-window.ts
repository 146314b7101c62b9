// The app's one window. Closing it only hides it: the session goes on from the tray.
import { writeFile } from 'node:fs/promises'
import type { Clock } from '@vantoro/core'
import { LEND_ARGUMENT } from '../../bridge/index.ts'
import type { WindowPushes } from '../../bridge/index.ts'
import type { Bounds, Desktop, DesktopWindow, WindowOptions } from '../desktop.ts'
import { PRODUCT, appIcon } from '../run.ts'
import type { Run } from '../run.ts'
import { START_PAGE } from './window-files.ts'
import { loadPrefs, savePrefs } from './window-prefs.ts'

const OVERLAY = { color: '#0d0e10', symbolColor: '#ececef', height: 43 }
const SCREENSHOT_AFTER_S = 8
/** As much of the title bar must be on a screen. */
const GRAB_WIDTH = 100

export interface MainWindowOptions {
  run: Run
  desktop: Desktop
  clock: Clock
  quitting: () => boolean
  sessionName: () => string | undefined
  onFocus: () => void
}

export class MainWindow {
  private readonly options: MainWindowOptions
  private window: DesktopWindow | null = null

  constructor(options: MainWindowOptions) {
    this.options = options
  }

  get focused(): boolean {
    return this.window?.isFocused() ?? false
  }

  get onScreen(): boolean {
    return this.window !== null && this.window.isVisible() && !this.window.isMinimized()
  }

  private get prefsFolder(): string {
    return this.options.desktop.app.folder('userData')
  }

  /** `updating` is a version that is being installed, so that the page can say so. */
  createWindow(visible: boolean, updating: string | null = null): DesktopWindow {
    const { run, desktop, quitting, onFocus } = this.options
    const window = desktop.pages.createWindow(this.windowOptions())
    this.window = window
    const { events } = window
    const switchedOn = (name: string): boolean => run.devUrl !== null && run.env[name] === '1'

    if (visible) {
      events.once('ready-to-show', () =>
        switchedOn('KESTRIN_DEV_RESTART') ? window.showInactive() : window.show(),
      )
    }
    if (switchedOn('KESTRIN_DEV_TOOLS')) events.once('loaded', () => window.openDevTools())
    if (!run.packaged && run.env.KESTRIN_SCREENSHOT) {
      this.screenshotAndQuit(window, run.env.KESTRIN_SCREENSHOT)
    }
    events.on('close', (prevent) => {
      if (quitting()) return
      prevent()
      window.hide()
      this.hintAtTray()
    })
    events.on('closed', () => (this.window = null))
    events.on('placed', () => {
      if (window.isMinimized() || window.isMaximized()) return
      savePrefs(this.prefsFolder, { bounds: window.getBounds() })
    })
    events.on('focus', onFocus)

    const fragment = updating === null ? '' : `#updating=${encodeURIComponent(updating)}`
    void window.load((run.devUrl ?? START_PAGE) + fragment)
    return window
  }

  showWindow(): void {
    const window = this.window ?? this.createWindow(true)
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
  }

  send<C extends keyof WindowPushes>(channel: C, value: WindowPushes[C]): void {
    this.window?.send(channel, value)
  }

  updateTitleBar(): void {
    if (this.options.run.platform === 'win32') this.window?.setDarkOverlay(OVERLAY)
  }

  private windowOptions(): WindowOptions {
    const { run } = this.options
    return {
      ...this.savedBounds(),
      minWidth: 420,
      minHeight: 560,
      title: run.title,
      keepsTitle: run.title !== PRODUCT,
      backgroundColor: '#0c0d0f',
      icon: appIcon(run),
      titleBarStyle: run.platform === 'darwin' ? 'hiddenInset' : 'hidden',
      ...(run.platform === 'win32' && { titleBarOverlay: OVERLAY }),
      bridgeScript: run.files.bridgeScript,
      pageArguments: run.lends ? [LEND_ARGUMENT] : [],
      devTools: !run.packaged,
    }
  }

  /** The size alone where the screen that it was on is gone. */
  private savedBounds(): Partial<Bounds> {
    const bounds = loadPrefs(this.prefsFolder).bounds ?? { width: 1120, height: 740 }
    if (!('x' in bounds)) return bounds
    const { x, y, width, height } = bounds
    const canBeGrabbed = this.options.desktop.system
      .screens()
      .some(
        (screen) =>
          Math.min(x + width, screen.x + screen.width) - Math.max(x, screen.x) >= GRAB_WIDTH &&
          y >= screen.y - OVERLAY.height / 2 &&
          y + OVERLAY.height <= screen.y + screen.height,
      )
    return canBeGrabbed ? bounds : { width, height }
  }

  private hintAtTray(): void {
    const { run, desktop, sessionName } = this.options
    if (loadPrefs(this.prefsFolder).trayHintShown || !desktop.system.canNotify()) return
    const place = run.platform === 'darwin' ? 'menu bar' : 'system tray'
    const name = sessionName()
    desktop.system.notify({
      title: 'Vantoro is still running',
      body:
        name === undefined
          ? `Find it in the ${place}.`
          : `“${name}” goes on. Find Vantoro in the ${place}.`,
      icon: appIcon(run),
    })
    savePrefs(this.prefsFolder, { trayHintShown: true })
  }

  /** `setting` is "<file>,<seconds>". */
  private screenshotAndQuit(window: DesktopWindow, setting: string): void {
    const { desktop, clock } = this.options
    const [file, seconds] = setting.split(',')
    clock.after(1000 * Number(seconds || SCREENSHOT_AFTER_S), async () => {
      try {
        const png = await window.capturePng()
        if (file) await writeFile(file, png)
      } finally {
        desktop.app.quit()
      }
    })
  }
}
