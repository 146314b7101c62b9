// What the system's error codes say about the folder of the shared files.
import { errorCode } from '@vantoro/core'

/** The network between this computer and the folder. */
export const NETWORK: ReadonlySet<string> = new Set([
  'ENOTCONN',
  'ENETDOWN',
  'ENETUNREACH',
  'EHOSTDOWN',
  'EHOSTUNREACH',
  'ETIMEDOUT',
  'ECONNRESET',
])
/** The folder, or what it lies on, isn't there. */
export const GONE: ReadonlySet<string> = new Set([
  'ENOENT',
  'ENOTDIR',
  'EIO',
  'ENXIO',
  'ENODEV',
  'ENOMEDIUM',
  'UNKNOWN',
  ...NETWORK,
  'ESTALE',
])
/** It is there, but not for this app. */
export const DENIED: ReadonlySet<string> = new Set(['EPERM', 'EACCES', 'EROFS'])
/** Possibly transient. */
export const TRANSIENT: ReadonlySet<string> = new Set(['EBUSY', 'EAGAIN'])

export const codeOf = (error: unknown): string => errorCode(error) ?? 'UNKNOWN'

/** Whether a file operation may have failed because its folder is gone. */
export function goneCode(error: unknown): boolean {
  const code = codeOf(error)
  return GONE.has(code) || DENIED.has(code)
}
