// A profile picture is small: it is read whole, checked, and handed over as bytes.
import { MAX_PICTURE_BYTES } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import type { RelayTransport } from '../../access/index.ts'
import { BodyTooLarge, readBody, sha256Hex } from '../../live/index.ts'
import { whyUnreachable } from './network-error.ts'

export interface PictureDownload {
  transport: RelayTransport
  url: string
  key: string
  sha256: string
  waitMs: number
  timeoutMs: number
  signal?: AbortSignal | undefined
}

export async function downloadPicture(picture: PictureDownload): Promise<Uint8Array<ArrayBuffer>> {
  const { transport, url, key, sha256, waitMs, timeoutMs, signal } = picture
  const headers = { Authorization: `Bearer ${key}`, 'X-Kestrin-Wait': String(waitMs) }
  const request = { headers, ...(signal && { signal }) }
  const bytes = await transport
    .fetch(url, request, { timeoutMs })
    .then(readPicture)
    .catch((error: unknown) => {
      if (error instanceof ApiError) throw error
      const why = whyUnreachable(error)
      throw new ApiError(0, `Cannot reach the session server (${why})`, error)
    })
  if (sha256Hex(bytes) !== sha256) {
    throw new ApiError(502, "the picture doesn't match its hash")
  }
  return bytes
}

async function readPicture(answer: Response): Promise<Uint8Array<ArrayBuffer>> {
  const { status, ok, body } = answer
  if (!ok || !body) {
    await body?.cancel()
    throw new ApiError(status, `download failed (${status})`)
  }
  return Uint8Array.from(
    await readBody(body, MAX_PICTURE_BYTES).catch((error: unknown) => {
      throw error instanceof BodyTooLarge ? new ApiError(413, 'the picture is too large') : error
    }),
  )
}
