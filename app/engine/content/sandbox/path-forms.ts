// The forms in which the sandbox writes and compares paths. A Windows path follows Windows' rules on
// every system, and on Windows every path does.
import { realpathSync } from 'node:fs'
import { posix, win32 } from 'node:path'

export const isWinPath = (path: string): boolean => /^(?:[a-z]:(?:[\\/]|$)|\\\\)/i.test(path)

/** A policy holds one path a line, and a foreign state chooses the paths that it asks for. */
export const hasControlCharacter = (path: string): boolean => /[\p{Cc}\u2028\u2029]/u.test(path)

/** Joins by the look of the folder, so that it stays in its own spelling. */
export const joinPath = (folder: string, ...names: string[]): string =>
  (isWinPath(folder) ? win32 : posix).join(folder, ...names)

/** Where links and Windows' short names lead. */
export function resolvedPath(path: string): string {
  try {
    // A network path may take long to answer.
    return /^[\\/]{2}/.test(path) ? path : realpathSync.native(path)
  } catch {
    return path
  }
}

/** The path is the folder or lies below it, by Windows' rules whatever their spelling. */
export function withinWin(path: string, folder: string): boolean {
  const compared = (given: string): string =>
    `${win32.normalize(given).replace(/\\+$/, '').toLowerCase()}\\`
  return compared(path).startsWith(compared(folder))
}

/** "\\?\" and "\\.\" spell any folder a second way, which no rule about places would know. */
const WHOLE_ON_WINDOWS = /^(?:[a-z]:\\|\\\\(?![?.]\\)[^\\]+\\[^\\])/
const DRIVE_ON_WINDOWS = /^(?:[a-z]:\\?|\\\\[^\\]+(?:\\[^\\]*)?)$/
const DRIVE_ON_POSIX = /^\/(?:volumes(?:\/[^/]+)?)?$/

function withoutTrailing(path: string, separator: string, shortest: number): string {
  let end = path.length
  while (end > shortest && path[end - 1] === separator) end--
  return path.slice(0, end)
}

export class PathForms {
  private readonly windows: boolean

  constructor(platform: NodeJS.Platform) {
    this.windows = platform === 'win32'
  }

  isWin(path: string): boolean {
    return this.windows || isWinPath(path)
  }

  nativePath(path: string): string {
    if (!this.isWin(path)) return withoutTrailing(path, '/', 1)
    const cut = withoutTrailing(path.replaceAll('/', '\\'), '\\', 3)
    return cut.replace(/^[a-z]:/, (drive) => drive.toUpperCase())
  }

  canon(path: string): string {
    return this.nativePath((this.isWin(path) ? win32 : posix).normalize(path))
  }

  low(path: string): string {
    return this.canon(path).toLowerCase()
  }

  /** Both in the same form. */
  within(path: string, folder: string): boolean {
    const separator = this.isWin(folder) ? '\\' : '/'
    return (
      path === folder || path.startsWith(folder.endsWith(separator) ? folder : folder + separator)
    )
  }

  /** Of a path in lower case, as is `isDrive`. */
  isWhole(path: string): boolean {
    return this.isWin(path) ? WHOLE_ON_WINDOWS.test(path) : path.startsWith('/')
  }

  isDrive(path: string): boolean {
    return (this.isWin(path) ? DRIVE_ON_WINDOWS : DRIVE_ON_POSIX).test(path)
  }
}
