// A file on its way from a relay. It grows in a partial file beside its place, from which a later try
// goes on; only the whole file with the right hash ever gets the name.
import { createHash } from 'node:crypto'
import type { Hash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { systemClock } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import type { RelayTransport } from '../../access/index.ts'
import { errorCode, renameWithRetry } from '../../live/index.ts'

export const TOO_LONG = 'downloaded file is longer than it was said to be'

const IO_BYTES = 256 * 1024

export interface DownloadOptions {
  /** The download fails when no bytes come for this long. */
  stallMs?: number
  signal?: AbortSignal | undefined
  /** How long the relay may wait for the file's upload to begin. */
  waitMs?: number | undefined
  maxBytes?: number | undefined
  /** Gets the length of what is there, earlier tries included. */
  progress?: ((bytes: number) => void) | undefined
}

export interface FileDownload {
  url: string
  key: string
  sha256: string
  dest: string
}

/** The content isn't what was asked for: nothing of it is worth keeping. */
class WrongContent extends Error {}

export async function downloadFile(
  transport: RelayTransport,
  file: FileDownload,
  options: DownloadOptions & { stallMs: number },
): Promise<void> {
  const partial = `${file.dest}.part`
  await mkdir(dirname(file.dest), { recursive: true })
  const stop = new AbortController()
  const cancel = (): void => stop.abort(new Error('the download was cancelled'))
  …
}
