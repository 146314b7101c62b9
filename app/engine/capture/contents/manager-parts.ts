// What every manager of device contents is built from, and the refusals they have in common.
import { errorCode } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { safeFileName } from '../../storage/index.ts'
import type { FileSync } from '../../storage/index.ts'

export type ManagerContext = Pick<
  SyncContext,
  'computer' | 'clock' | 'bridge' | 'client' | 'ids' | 'log' | 'folder' | 'problem' | 'solved'
>

export type SessionFiles = Pick<FileSync, 'share' | 'fetch' | 'adopt'>

/** Where the session's files lie on this computer. */
export interface LocalCopies {
  cachedPath(ref: FileRef): string | null | undefined
  /** The copy for the Set's project. */
  localPath(ref: FileRef): string | null | undefined
  /** The SHA-256 of the shared file that the path is a copy of. */
  copyOf(path: string): string | null | undefined
}

export const NOT_SHARED = 'files are not shared in this session'
/** The share flows tell nobody of these two. */
export const DEVICE_GONE = 'the device is gone'
export const GROOVE_GONE = 'the groove is gone'

/** Live's refusals of an export that may pass in a moment. */
export const PASSING_CODES: ReadonlySet<unknown> = new Set([
  'busy',
  'timeout',
  'unavailable',
  'lost',
])
export const EXPORT_TRIES = 3

/** The disk is full, or another program holds the file. "failed": Live may have met the same. */
const PASSING_FAILURES: ReadonlySet<unknown> = new Set([
  ...PASSING_CODES,
  'failed',
  'no_target',
  'ENOSPC',
  'EBUSY',
  'EPERM',
  'EACCES',
])

/** Whether what failed may succeed later, with nobody doing anything about it. */
export function mayPass(error: unknown): boolean {
  for (let cause = error; cause instanceof Error; cause = cause.cause)
    if (PASSING_FAILURES.has(errorCode(cause))) return true
  return false
}

/** Its message is a clause that the share flows put into a notice. */
export class ShareError extends Error {
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, cause === undefined ? {} : { cause })
    this.code = code
    this.name = new.target.name
  }
}

export const tooManyBytes = (what: string, bytes: number, limit: number): string =>
  `${what} is ${bytes} bytes, more than is shared (${limit})`

/** A name as the beginning of a file's. */
export const shortFileName = (name: string, length = 60): string =>
  safeFileName(name).slice(0, length).toWellFormed()

/** The folder ledger keeps the notice back when a missing drive is the cause. */
export function reportUploadFailure(
  ctx: ManagerContext,
  sha256: string,
  error: unknown,
  message: string,
): void {
  const problem = { nodeId: '', code: 'file', message }
  ctx.folder.uploadFailed(error, problem)
  ctx.folder.whenSettled(sha256, () => ctx.solved(problem))
}
