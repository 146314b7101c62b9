// A window that only exists as its state. What a person would do to it, a test does by its methods.
import { Emitter } from '@vantoro/core'
import type {
  Bounds,
  DesktopWindow,
  TitleBarOverlay,
  WindowEvents,
  WindowOptions,
} from '../../app/main/shell/index.ts'

/**
 * Keeps a window's state in fields and reports changes as events. `load`, `show` and `hide` are
 * the app's side, while `close`, `place` and `blur` play the person. `send` delivers nothing
 * itself: it emits `push`, for a listener that carries the channels to a page.
 */
export class StandInWindow implements DesktopWindow {
  readonly events = new Emitter<WindowEvents & { push: [channel: string, value: unknown] }>()
  readonly options: WindowOptions
  url = ''
  visible = false
  focused = false
  minimized = false
  maximized = false
  devToolsOpen = false
  overlay: TitleBarOverlay | undefined
  private bounds: Bounds

  constructor(options: WindowOptions) {
    const { x = 0, y = 0, width = 800, height = 600 } = options
    this.options = options
    this.bounds = { x, y, width, height }
  }

  /** The close button. False when the app prevented it. */
  close(): boolean {
    let closes = true
    // The result is read right after this, so a listener that wants to prevent closing has to call
    // the function before it returns.
    this.events.emit('close', () => (closes = false))
    if (!closes) return false
    // Hidden first, so listeners of `closed` already find it neither visible nor focused.
    this.hide()
    this.events.emit('closed')
    return true
  }

  place(bounds: Bounds): void {
    this.bounds = bounds
    this.events.emit('placed')
  }

  blur(): void {
    this.focused = false
  }

  async load(url: string): Promise<void> {
    this.url = url
    // The address is set at once, but the events wait a turn, so a caller can still add listeners
    // right after calling `load`.
    await Promise.resolve()
    this.events.emit('loaded')
    this.events.emit('ready-to-show')
  }

  send(channel: string, value: unknown): void {
    this.events.emit('push', channel, value)
  }

  show(): void {
    this.showInactive()
    this.focus()
  }

  showInactive(): void {
    this.visible = true
  }

  hide(): void {
    this.visible = this.focused = false
  }

  focus(): void {
    // A window that has the focus emits nothing again, so repeated focus messages or a second
    // `show` stay quiet.
    if (this.focused) return
    this.focused = true
    this.events.emit('focus')
  }

  restore(): void {
    this.minimized = false
  }

  isFocused = (): boolean => this.focused
  isVisible = (): boolean => this.visible
  isMinimized = (): boolean => this.minimized
  isMaximized = (): boolean => this.maximized
  getBounds = (): Bounds => this.bounds

  setDarkOverlay(overlay: TitleBarOverlay): void {
    this.overlay = overlay
  }

  openDevTools(): void {
    this.devToolsOpen = true
  }

  capturePng(): Promise<Uint8Array> {
    return Promise.reject(new Error('only the browser that shows this window can capture it'))
  }
}
