import { statSync } from 'node:fs'
import type { Stats } from 'node:fs'
import { dirname } from 'node:path'
import type { FolderMemo } from '../../live/index.ts'

/** The file's stats, or null; never touches a drive that is known to be unresponsive. */
export function statFile(path: string, folders: FolderMemo): Stats | null {
  if (folders.folderKnownOut(dirname(path))) return null
  try {
    const found = statSync(path, { throwIfNoEntry: false })
    return found?.isFile() ? found : null
  } catch {
    return null
  }
}
