// File downloads, from the store or from an upload that is still in progress.
import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { byteRange, clamp } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import type { Upload } from '../files/index.ts'
import { requireRoom } from './access.ts'
import type { Exchange, SessionRoute } from './exchange.ts'
import { SECURITY_HEADERS } from './requests.ts'

/** The longest that a download waits for an upload of its file to begin. */
const MAX_WAIT_MS = 30_000

export const downloadFile: SessionRoute = async (exchange, { id, sha: sha256 = '' }) => {
  const { blobs, method, request, response } = exchange
  requireRoom(exchange, id)
  const gone = whenGone(response)
  let size = await storedSize(exchange, id, sha256)
  let upload: Upload | null = null
  if (size === null && method === 'GET') {
    const wait = clamp(Number(request.headers['x-kestrin-wait']) || 0, 0, MAX_WAIT_MS)
    upload = await blobs.waitForUpload(id, sha256, wait, gone)
    // The whole upload may have come and gone during the wait.
    size = await storedSize(exchange, id, sha256)
  }
  if (gone.aborted) return
  if (size !== null) return sendBlob(exchange, sha256, size)
  if (upload) return sendUpload(exchange, upload, gone)
  throw new StatusError(404, 'file not found')
}

/** Null for a file that the session lacks, or that the disk has lost: it can be uploaded again. */
async function storedSize(exchange: Exchange, id: string, sha256: string): Promise<number | null> {
  const { blobs, log, store } = exchange
  const size = store.roomHasBlob(id, sha256)
  const known = blobs.isLost(sha256)
  if (size === null || (await blobs.has(sha256, size))) return size
  if (!known) log.warn('a stored file is damaged or gone', { room: id, sha256 })
  return null
}

async function sendBlob(exchange: Exchange, sha256: string, size: number): Promise<void> {
  const { blobs, method, response } = exchange
  const range = startAnswer(exchange, size, {
    'Cache-Control': 'private, max-age=31536000, immutable',
    ETag: `"${sha256}"`,
  })
  if (!range) return
  if (method === 'HEAD' || range.end < range.start) {
    response.end()
    return
  }
  await pipeline(blobs.read(sha256, range), response).catch((error) => {
    // Anything but a client that left is worth a line in the log.
    if (error.code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error
  })
}

async function sendUpload(exchange: Exchange, upload: Upload, gone: AbortSignal): Promise<void> {
  // Not verified yet: neither cached nor named by its hash.
  const range = startAnswer(exchange, upload.size, {
    'Cache-Control': 'no-store',
    'X-Kestrin-Blob': 'partial',
  })
  if (!range) return
  exchange.metrics.inc('kestrin_blob_cutthrough_total')
  gone.addEventListener('abort', () => upload.poke())
  // The next byte may be long in coming.
  exchange.response.flushHeaders()
  // An upload that fails cuts the response short, so that nobody takes it for whole.
  await pipeline(upload.read(range.start, range.end, gone), exchange.response).catch(() => {})
}

/** Sends the head of the response, and returns the bytes that follow: null when none of them can. */
function startAnswer(
  { request, response }: Exchange,
  size: number,
  headers: Record<string, string>,
): { start: number; end: number } | null {
  const range = byteRange(request.headers.range, size)
  if (range === 'unsatisfiable') {
    response.writeHead(416, { ...SECURITY_HEADERS, 'Content-Range': `bytes */${size}` }).end()
    return null
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  response.writeHead(range ? 206 : 200, {
    ...SECURITY_HEADERS,
    'Content-Type': 'application/octet-stream',
    'Accept-Ranges': 'bytes',
    ...headers,
    'Content-Length': end - start + 1,
    ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
  })
  return { start, end }
}

/** Fires when the client goes away before its response is complete. */
function whenGone(response: ServerResponse): AbortSignal {
  const gone = new AbortController()
  response.once('close', () => response.writableFinished || gone.abort())
  return gone.signal
}
