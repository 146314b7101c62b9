// Uploads of large files in parts.
import { StatusError } from '../errors.ts'
import { MOST_AT_ONCE, PART_BYTES, type PartedUpload } from '../files/index.ts'
import { requireRoom } from './access.ts'
import type { Exchange, SessionRoute } from './exchange.ts'
import { contentLength, intoSession, lacksFile, reserve, removedMeanwhile } from './file-uploads.ts'
import { readJsonBody, sendJson } from './requests.ts'

/** What `/api/info` tells of it. */
export const FILES = { single: MOST_AT_ONCE, parts: PART_BYTES }

export const beginParts: SessionRoute = async (exchange, { id, sha: sha256 = '' }) => {
  const { parts, request, response } = exchange
  requireRoom(exchange, id, true)
  const size = Number((await readJsonBody(request)).size)
  if (!Number.isSafeInteger(size) || size <= PART_BYTES) {
    throw new StatusError(400, 'size: that of a file of several parts, in bytes')
  }
  if (!lacksFile(exchange, id, sha256)) return sendJson(response, 200, { done: true })
  let upload = parts.get(id, sha256)
  if (!upload) {
    if (parts.isFull(id)) throw new StatusError(429, 'too many large files at once; try again soon')
    const space = await reserve(exchange, size)
    upload = parts.get(id, sha256)
    if (upload) space.done()
    else upload = parts.begin(intoSession(exchange, id, size, sha256), sha256, space.done)
  }
  const { id: name, received } = upload
  const held =
    received === upload.size ? Math.ceil(size / PART_BYTES) : Math.floor(received / PART_BYTES)
  const numbers = Array.from({ length: held }, (_, i) => i + 1)
  sendJson(response, 200, { upload: name, partBytes: PART_BYTES, parts: numbers })
}

export const uploadPart: SessionRoute = async (exchange, { id, sha = '', part }) => {
  const { parts, request, response, slowRequests } = exchange
  requireRoom(exchange, id, true)
  const upload = begun(exchange, id, sha)
  const start = (Number(part) - 1) * PART_BYTES
  const isNext = request.headers['x-kestrin-upload'] === upload.id && start <= upload.received
  if (!isNext) throw new StatusError(409, 'other parts of the file are missing')
  if (contentLength(request) !== Math.min(PART_BYTES, upload.size - start)) {
    throw new StatusError(400, 'a part of another size')
  }
  await parts.take(upload, start, slowRequests.uploadBody(request))
  sendJson(response, 201, {})
}

export const endParts: SessionRoute = async (exchange, { id, sha: sha256 = '' }) => {
  const { metrics, response, store } = exchange
  requireRoom(exchange, id, true)
  const upload = begun(exchange, id, sha256)
  if (upload.received < upload.size) throw new StatusError(409, 'parts of the file are missing')
  upload.feed.end()
  const size = await upload.stored
  if (!store.roomKeys(id)) await removedMeanwhile(exchange, id)
  metrics.inc('kestrin_blob_bytes_total', size)
  sendJson(response, 201, { sha256, size })
}

function begun({ parts }: Exchange, id: string, sha256: string): PartedUpload {
  const upload = parts.get(id, sha256)
  if (!upload) throw new StatusError(409, 'the upload has to begin again')
  return upload
}
