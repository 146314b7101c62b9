// All that the shell needs of a desktop platform. It holds no rule of the app: Electron implements it in
// ../electron, and stand-ins/desktop does without Electron.
import type { Emitter, Logger } from '@vantoro/core'
import type { Environment } from '../../engine/live/index.ts'
import type { UpdateState } from '../../engine/service/index.ts'
import type { WindowPushes, WindowRequests } from '../bridge/index.ts'

export interface Desktop {
  readonly app: Application
  readonly pages: Pages
  readonly dialogs: Dialogs
  readonly system: System
  readonly encryption: Encryption
  /** Starts a script as a process of its own, with a message port and this process's output. */
  fork(script: string, args: string[], options: ForkOptions): UtilityProcess
  updateDriver(hooks: UpdateDriverHooks): UpdateDriver
}

export interface ApplicationEvents {
  'second-instance': [argv: string[]]
  'open-url': [url: string]
  /** A click on the dock icon. */
  activate: []
  /** The system woke from sleep. */
  resume: []
  'before-quit': [hold: () => void]
  'page-gone': [end: ProcessEnd]
  'helper-gone': [end: ProcessEnd & { type: string }]
  exception: [error: unknown]
  rejection: [error: unknown]
}

export interface ProcessEnd {
  reason: string
  exitCode: number
}

export type FolderName = 'appData' | 'userData' | 'downloads' | 'desktop' | 'temp'

/** The program itself. It goes on running when its last window has closed. */
export interface Application {
  readonly events: Pick<Emitter<ApplicationEvents>, 'on'>
  readonly argv: readonly string[]
  readonly execPath: string
  readonly version: string
  /** Where an installed copy keeps its resources; null in a run from the source tree. */
  readonly resourcesDir: string | null
  folder(name: FolderName): string
  setUserDataFolder(path: string): void
  /** False when another copy holds the lock: that one then gets this start's arguments. */
  requestSingleInstanceLock(): Promise<boolean>
  setUserModelId(id: string): void
  whenReady(): Promise<void>
  /** The standard menus of these roles; none for no menu at all. */
  setMenu(roles: readonly ('appMenu' | 'editMenu' | 'windowMenu')[]): void
  registerUrlScheme(scheme: string, command?: { path: string; args: string[] }): boolean
  isInApplicationsFolder(): boolean
  moveToApplicationsFolder(): boolean
  /** Takes the focus from other programs. */
  comeToFront(): void
  /** Emits "before-quit", and ends unless that is held. */
  quit(): void
  exit(status: number): void
}

export interface PageRules {
  mayNavigate(url: string): boolean
  /** No page ever gets a new window; this only hears of the attempt. */
  onOpenWindow(url: string): void
  mayUse(permission: string): boolean
}

export interface Pages {
  /** Before the platform is ready: the scheme becomes standard, secure and open to `fetch`. */
  registerScheme(scheme: string): void
  serve(scheme: string, handler: (request: Request) => Promise<Response>): void
  /** A local file, with the type that its extension says. */
  fileResponse(path: string): Promise<Response>
  lockDown(rules: PageRules): void
  /** `from` is the address of the asking frame, null when it has none. */
  handle<C extends keyof WindowRequests>(
    channel: C,
    handler: (from: string | null, ...args: unknown[]) => Promise<WindowRequests[C]>,
  ): void
  /** A hidden window without a title bar. Its page is sandboxed and isolated from the bridge script. */
  createWindow(options: WindowOptions): DesktopWindow
}

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

export interface TitleBarOverlay {
  color: string
  symbolColor: string
  height: number
}

export interface WindowOptions extends Partial<Bounds> {
  minWidth: number
  minHeight: number
  title: string
  /** The page can't change the title. */
  keepsTitle: boolean
  backgroundColor: string
  icon: string
  titleBarStyle: 'hidden' | 'hiddenInset'
  titleBarOverlay?: TitleBarOverlay
  bridgeScript: string
  pageArguments: string[]
  devTools: boolean
}

export interface WindowEvents {
  'ready-to-show': []
  loaded: []
  focus: []
  /** It was moved or resized. */
  placed: []
  close: [prevent: () => void]
  closed: []
}

export interface DesktopWindow {
  readonly events: Pick<Emitter<WindowEvents>, 'on' | 'once'>
  load(url: string): Promise<void>
  send<C extends keyof WindowPushes>(channel: C, value: WindowPushes[C]): void
  show(): void
  showInactive(): void
  hide(): void
  focus(): void
  restore(): void
  isFocused(): boolean
  isVisible(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  getBounds(): Bounds
  /** Also makes the system's own parts of the app dark. */
  setDarkOverlay(overlay: TitleBarOverlay): void
  openDevTools(): void
  capturePng(): Promise<Uint8Array>
}

export interface SaveDialog {
  title: string
  defaultPath: string
  filter: { name: string; extension: string }
}

/** Save and folder dialogs are attached to the window; null means cancelled. */
export interface Dialogs {
  showError(title: string, message: string): void
  /** The index of the chosen button. The first is the default, and a cancel is the last. */
  ask(question: { message: string; detail: string; buttons: string[] }): Promise<number>
  chooseSaveFile(dialog: SaveDialog): Promise<string | null>
  chooseFolder(title: string): Promise<string | null>
}

/** Without `click` an item is disabled. */
export type MenuItem = 'separator' | { label: string; click?: () => void }

export interface TrayIcon {
  setToolTip(text: string): void
  setMenu(items: MenuItem[]): void
}

export interface DesktopNotification {
  title: string
  body: string
  icon: string
  onClick?: () => void
}

export interface Picture {
  readonly width: number
  resized(side: number): Picture
  toDataUrl(): string
}

export interface System {
  createTray(icon: string, onClick: () => void): TrayIcon
  /** Where windows can be, by screen. */
  screens(): Bounds[]
  /** Since the last input to any program. */
  idleSeconds(): number
  canNotify(): boolean
  notify(notification: DesktopNotification): void
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  openInBrowser(url: string): Promise<void>
  /** The system's error text; empty when it was opened. */
  openPath(path: string): Promise<string>
  showInFolder(path: string): void
  /** Null for an empty picture. */
  loadPicture(path: string): Picture | null
  fileIcon(path: string): Promise<Picture | null>
}

export interface Encryption {
  isAvailable(): boolean
  /** The key store that was selected; only asked on Linux. */
  backend(): string
  encrypt(text: string): Buffer
  decrypt(bytes: Buffer): string
}

export type DownloadProgress = NonNullable<UpdateState['progress']>

/** The platform's auto-update client. It downloads and installs nothing until it is told to. */
export interface UpdateDriver {
  configure(feed: { url: string; channel: string }): void
  /** Null when this copy can't check. The manifest comes unchecked, also when nothing is offered. */
  check(): Promise<{ available: boolean; manifest: unknown } | null>
  /** The paths of the downloaded files. */
  download(onProgress: (report: DownloadProgress) => void): Promise<string[]>
  cancelDownload(): void
  /** Counts also when the download has already ended. */
  setInstallOnQuit(on: boolean): void
  /** Quits and runs the installer silently. Fails when the installer doesn't start. */
  install(relaunch: boolean): Promise<void>
}

export interface UpdateDriverHooks {
  log: Logger
  /** Asked on Windows before the publisher is checked; a text refuses the installer. */
  verifyFile: (file: string) => Promise<string | null>
  /** True lets an update past a staged rollout. */
  required: (manifest: unknown) => boolean
}

export interface ForkOptions {
  serviceName: string
  env: Environment
}

export interface UtilityProcess {
  postMessage(message: unknown): void
  onMessage(listener: (message: unknown) => void): void
  onExit(listener: (code: number) => void): void
  /** It died in native code; its exit follows. */
  onFatalError(listener: (what: string) => void): void
  kill(): void
}
