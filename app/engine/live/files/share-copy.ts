// A shared file's copy is in a folder of its own. Windows may lock it while Live plays it.
import { rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import type { Logger } from '@vantoro/core'
import type { FolderMemo } from './folder-memo.ts'

const COPY_TRIES = 8
const COPY_PAUSE_MS = 250

/** Removes the folder now or, when something holds it, in the background. Returns at once. */
export function removeShareCopy(folder: string, log: Logger, folders: FolderMemo): void {
  if (folders.folderKnownOut(folder)) {
    const left = "a shared file's copy is left while the folder of Vantoro's files can't be used"
    return log.debug(left, { folder })
  }
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch (error) {
    log.info("a shared file's copy couldn't be removed yet; it is tried again", {
      folder,
      error: String(error),
    })
    void removeLater(folder, log)
  }
}

async function removeLater(folder: string, log: Logger): Promise<void> {
  try {
    const retries = { maxRetries: COPY_TRIES, retryDelay: COPY_PAUSE_MS }
    await rm(folder, { recursive: true, force: true, ...retries })
    log.info("a shared file's copy was removed", { folder })
  } catch (error) {
    log.warn("a shared file's copy couldn't be removed; its writer's sweep takes it later", {
      folder,
      error: String(error),
    })
  }
}
