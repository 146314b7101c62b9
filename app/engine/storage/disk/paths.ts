// Compares paths as the platform's file systems do.
import { resolve, sep } from 'node:path'
import { foldPath } from '../../live/index.ts'

export const normPath = (path: string, platform: NodeJS.Platform): string =>
  foldPath(resolve(path), platform)

/** The path is the folder itself or lies below it. Links aren't followed. */
export function isInside(path: string, dir: string, platform: NodeJS.Platform): boolean {
  const [inner, outer] = [normPath(path, platform), normPath(dir, platform)]
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep)
}

/** One of the two lies inside the other. */
export const overlaps = (a: string, b: string, platform: NodeJS.Platform): boolean =>
  isInside(a, b, platform) || isInside(b, a, platform)

export const forwardSlashes = (path: string): string => path.replaceAll('\\', '/')

/** "\\server\share" or "//server/share". */
export const isNetworkPath = (path: string): boolean => /^(?:\\\\|\/\/)/.test(path)
