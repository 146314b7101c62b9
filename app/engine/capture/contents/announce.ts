// The one way in which a prepared file is handed to the file transfer.
import type { FileRef } from '@vantoro/core'
import type { FolderLedgerPort, ShareAbout, Wanted } from '../../context/index.ts'
import type { FileSync } from '../../storage/index.ts'

export interface Announcement {
  /** The file is hashed and may be named in the document; its upload goes on. */
  announced: Promise<FileRef>
  /** The relay has the file; null when it stopped being wanted. */
  done: Promise<FileRef | null>
}

/** With a ledger and what the file is for, the upload is recorded as owed before it is announced. */
export function announce(
  files: Pick<FileSync, 'share'>,
  path: string,
  wanted: Wanted,
  ledger?: Pick<FolderLedgerPort, 'owe' | 'paid' | 'failed'>,
  about?: ShareAbout,
): Announcement {
  const { promise: announced, resolve, reject } = Promise.withResolvers<FileRef>()
  const debts = about && ledger
  let hashed: FileRef | undefined
  const ready = (ref: FileRef): void => {
    if (hashed) return
    hashed = ref
    if (!debts) return resolve(ref)
    const recorded = (): void => resolve(ref)
    debts.owe(ref.sha256, path, about).then(recorded, recorded)
  }
  const ended = (uploaded: FileRef | null, error: unknown): void => {
    if (!hashed) reject(error)
    // A file that changed during its upload reached the relay as another than the one announced.
    else if (uploaded?.sha256 === hashed.sha256) debts?.paid(hashed.sha256)
    else debts?.failed(hashed.sha256, error)
  }
  const done = files.share(path, wanted, ready)
  done.then(
    (ref) => ended(ref, new Error('no longer wanted')),
    (error) => ended(null, error),
  )
  // Callers that care wait for it.
  announced.catch(() => {})
  return { announced, done }
}
