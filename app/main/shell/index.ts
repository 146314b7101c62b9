// The desktop shell: the main process's rules, written against one interface of the desktop platform.
export { SOURCE_ROOT } from './app-files.ts'
export type {
  Application,
  ApplicationEvents,
  Bounds,
  Desktop,
  DesktopNotification,
  DesktopWindow,
  Dialogs,
  DownloadProgress,
  Encryption,
  FolderName,
  ForkOptions,
  MenuItem,
  PageRules,
  Pages,
  Picture,
  SaveDialog,
  System,
  TitleBarOverlay,
  TrayIcon,
  UpdateDriver,
  UpdateDriverHooks,
  UtilityProcess,
  WindowEvents,
  WindowOptions,
} from './desktop.ts'
export { launch } from './launch.ts'
export type { SelfUpdates, UpdateHost, UpdateOpening } from './self-updates.ts'
export type { Shell } from './shell.ts'
export { readRecord, writeRecord } from './small-files.ts'
