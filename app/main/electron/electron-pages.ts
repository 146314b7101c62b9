// Windows and their pages on Electron.
import { pathToFileURL } from 'node:url'
import { Emitter } from '@vantoro/core'
import { BrowserWindow, app, ipcMain, nativeTheme, net, protocol, session } from 'electron'
import type { DesktopWindow, Pages, WindowEvents, WindowOptions } from '../shell/index.ts'

export const pages: Pages = {
  registerScheme: (scheme) =>
    protocol.registerSchemesAsPrivileged([
      { scheme, privileges: { standard: true, secure: true, supportFetchAPI: true } },
    ]),
  serve: (scheme, handler) => protocol.handle(scheme, handler),
  fileResponse: (path) => net.fetch(pathToFileURL(path).href),
  lockDown(rules) {
    app.on('web-contents-created', (_event, contents) => {
      contents.on('will-navigate', (event) => {
        if (!rules.mayNavigate(event.url)) event.preventDefault()
      })
      contents.setWindowOpenHandler(({ url }) => {
        rules.onOpenWindow(url)
        return { action: 'deny' }
      })
    })
    session.defaultSession.setPermissionRequestHandler((_contents, permission, answer) =>
      answer(rules.mayUse(permission)),
    )
    session.defaultSession.setPermissionCheckHandler((_contents, permission) =>
      rules.mayUse(permission),
    )
  },
  handle: (channel, handler) =>
    ipcMain.handle(channel, (event, ...args: unknown[]) =>
      handler(event.senderFrame?.url ?? null, ...args),
    ),
  createWindow,
}

function createWindow(options: WindowOptions): DesktopWindow {
  const { keepsTitle, bridgeScript, pageArguments, devTools, ...look } = options
  const window = new BrowserWindow({
    ...look,
    show: false,
    webPreferences: {
      preload: bridgeScript,
      additionalArguments: pageArguments,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      spellcheck: false,
      devTools,
    },
  })
  const page = window.webContents
  const events = new Emitter<WindowEvents>()
  if (keepsTitle) window.on('page-title-updated', (event) => event.preventDefault())
  window.on('ready-to-show', () => events.emit('ready-to-show'))
  window.on('focus', () => events.emit('focus'))
  window.on('resize', () => events.emit('placed'))
  window.on('move', () => events.emit('placed'))
  window.on('close', (event) => events.emit('close', () => event.preventDefault()))
  window.on('closed', () => events.emit('closed'))
  page.on('did-finish-load', () => events.emit('loaded'))
  return {
    events,
    load: (url) => window.loadURL(url),
    send(channel, value) {
      if (!page.isDestroyed()) page.send(channel, value)
    },
    show: () => window.show(),
    showInactive: () => window.showInactive(),
    hide: () => window.hide(),
    focus: () => window.focus(),
    restore: () => window.restore(),
    isFocused: () => window.isFocused(),
    isVisible: () => window.isVisible(),
    isMinimized: () => window.isMinimized(),
    isMaximized: () => window.isMaximized(),
    getBounds: () => window.getBounds(),
    setDarkOverlay(overlay) {
      nativeTheme.themeSource = 'dark'
      window.setTitleBarOverlay(overlay)
    },
    openDevTools: () => page.openDevTools({ mode: 'detach' }),
    capturePng: async () => (await page.capturePage()).toPNG(),
  }
}
