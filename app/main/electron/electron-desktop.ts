// The desktop platform on Electron. It only translates: the app's rules are in ../shell.
import { mkdirSync } from 'node:fs'
import { Emitter } from '@vantoro/core'
import {
  BrowserWindow,
  Menu,
  Notification,
  Tray,
  app,
  clipboard,
  dialog,
  nativeImage,
  powerMonitor,
  safeStorage,
  screen,
  shell,
  utilityProcess,
} from 'electron'
import type { MenuItemConstructorOptions, NativeImage, OpenDialogOptions } from 'electron'
import type {
  Application,
  ApplicationEvents,
  Desktop,
  Dialogs,
  MenuItem,
  Picture,
  System,
} from '../shell/index.ts'
import { pages } from './electron-pages.ts'
import { updateDriver } from './electron-update-driver.ts'

export function electronDesktop(): Desktop {
  return {
    app: application(),
    pages,
    dialogs,
    updateDriver,
    system: system(),
    encryption: {
      isAvailable: () => safeStorage.isEncryptionAvailable(),
      backend: () => safeStorage.getSelectedStorageBackend(),
      encrypt: (text) => safeStorage.encryptString(text),
      decrypt: (bytes) => safeStorage.decryptString(bytes),
    },
    fork(script, args, { serviceName, env }) {
      const child = utilityProcess.fork(script, args, { serviceName, env, stdio: 'inherit' })
      return {
        postMessage: (message) => child.postMessage(message),
        onMessage: (listener) => void child.on('message', listener),
        onExit: (listener) => void child.once('exit', listener),
        onFatalError: (listener) =>
          void child.once('error', (type, location) => listener(`${type} at ${location}`)),
        kill: () => void child.kill(),
      }
    },
  }
}

function application(): Application {
  const events = new Emitter<ApplicationEvents>()
  app.on('second-instance', (_event, argv) => events.emit('second-instance', argv))
  app.on('open-url', (event, url) => {
    event.preventDefault()
    events.emit('open-url', url)
  })
  app.on('activate', () => events.emit('activate'))
  app.on('before-quit', (event) => events.emit('before-quit', () => event.preventDefault()))
  app.on('render-process-gone', (_event, _page, end) => events.emit('page-gone', end))
  app.on('child-process-gone', (_event, end) => events.emit('helper-gone', end))
  void app.whenReady().then(() => powerMonitor.on('resume', () => events.emit('resume')))
  // Without a listener Electron quits with its last window.
  app.on('window-all-closed', () => {})
  process.on('uncaughtException', (error) => events.emit('exception', error))
  process.on('unhandledRejection', (error) => events.emit('rejection', error))
  Emitter.onListenerError = (error, name) => {
    if (name !== 'exception') events.emit('exception', error)
  }
  return {
    events,
    argv: process.argv,
    execPath: process.execPath,
    version: app.getVersion(),
    resourcesDir: app.isPackaged ? process.resourcesPath : null,
    folder: (name) => app.getPath(name),
    setUserDataFolder(path) {
      mkdirSync(path, { recursive: true })
      app.setPath('userData', path)
    },
    requestSingleInstanceLock: async () => app.requestSingleInstanceLock(),
    setUserModelId: (id) => app.setAppUserModelId(id),
    whenReady: () => app.whenReady(),
    setMenu: (roles) =>
      Menu.setApplicationMenu(
        roles.length > 0 ? Menu.buildFromTemplate(roles.map((role) => ({ role }))) : null,
      ),
    registerUrlScheme: (scheme, command) =>
      command
        ? app.setAsDefaultProtocolClient(scheme, command.path, command.args)
        : app.setAsDefaultProtocolClient(scheme),
    isInApplicationsFolder: () => app.isInApplicationsFolder(),
    moveToApplicationsFolder: () => app.moveToApplicationsFolder(),
    comeToFront: () => app.focus({ steal: true }),
    quit: () => app.quit(),
    exit: (status) => app.exit(status),
  }
}

const dialogs: Dialogs = {
  showError: (title, message) => dialog.showErrorBox(title, message),
  ask: async (question) =>
    dialog.showMessageBoxSync({
      type: 'question',
      ...question,
      defaultId: 0,
      cancelId: question.buttons.length - 1,
    }),
  async chooseSaveFile({ title, defaultPath, filter: { name, extension } }) {
    const options = { title, defaultPath, filters: [{ name, extensions: [extension] }] }
    const [window] = BrowserWindow.getAllWindows()
    const { canceled, filePath } = await (window
      ? dialog.showSaveDialog(window, options)
      : dialog.showSaveDialog(options))
    return canceled || !filePath ? null : filePath
  },
  async chooseFolder(title) {
    const options: OpenDialogOptions = {
      title,
      properties: ['openDirectory', 'createDirectory', 'promptToCreate'],
    }
    const [window] = BrowserWindow.getAllWindows()
    const { canceled, filePaths } = await (window
      ? dialog.showOpenDialog(window, options)
      : dialog.showOpenDialog(options))
    return canceled ? null : (filePaths[0] ?? null)
  },
}

function system(): System {
  // A notification that is collected as garbage no longer reports its click.
  const shown = new Set<Notification>()
  return {
    createTray(icon, onClick) {
      // macOS tints a picture whose name ends in "Template".
      const tray = new Tray(icon)
      tray.on('click', onClick)
      return {
        setToolTip: (text) => tray.setToolTip(text),
        setMenu: (items) => tray.setContextMenu(Menu.buildFromTemplate(items.map(menuItem))),
      }
    },
    idleSeconds: () => powerMonitor.getSystemIdleTime(),
    screens: () => screen.getAllDisplays().map(({ workArea }) => workArea),
    canNotify: () => Notification.isSupported(),
    notify({ onClick, ...content }) {
      const notification = new Notification(content)
      shown.add(notification)
      notification.on('close', () => shown.delete(notification))
      notification.on('click', () => {
        shown.delete(notification)
        onClick?.()
      })
      notification.show()
    },
    readClipboard: () => clipboard.readText(),
    writeClipboard: (text) => clipboard.writeText(text),
    openInBrowser: (url) => shell.openExternal(url),
    openPath: (path) => shell.openPath(path),
    showInFolder: (path) => shell.showItemInFolder(path),
    loadPicture: (path) => pictureOrNull(nativeImage.createFromPath(path)),
    fileIcon: async (path) => pictureOrNull(await app.getFileIcon(path, { size: LARGE_ICON })),
  }
}

/** Electron has no "large" on macOS. */
const LARGE_ICON = process.platform === 'darwin' ? 'normal' : 'large'

function menuItem(item: MenuItem): MenuItemConstructorOptions {
  if (item === 'separator') return { type: 'separator' }
  const { label, click } = item
  return click ? { label, click: () => click() } : { label, enabled: false }
}

const pictureOrNull = (image: NativeImage): Picture | null =>
  image.isEmpty() ? null : picture(image)

const picture = (image: NativeImage): Picture => ({
  width: image.getSize().width,
  resized: (side) => picture(image.resize({ width: side, height: side, quality: 'best' })),
  toDataUrl: () => image.toDataURL(),
})
