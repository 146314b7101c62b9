// Where a relay keeps a session's file. References to files come from other people's computers: what
// isn't a hash never becomes part of a request.
import { SHA256_RE } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'

/** Refused as the relay itself would: trying again is of no use. */
export function assertFileHash(sha256: string): void {
  if (!SHA256_RE.test(sha256)) throw new ApiError(400, "that isn't a file's SHA-256")
}

export function filePath(room: string, sha256: string, folder = 'blobs'): string {
  assertFileHash(sha256)
  return `/api/rooms/${room}/${folder}/${sha256}`
}
