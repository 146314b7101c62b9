// File uploads, and the list of files that a session lacks.
import type { IncomingMessage } from 'node:http'
import { SHA256_RE } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import { type UploadInto, forgetSession } from '../files/index.ts'
import { requireRoom } from './access.ts'
import type { Exchange, SessionRoute } from './exchange.ts'
import { NO_ACCESS, readJsonBody, sendJson } from './requests.ts'

const MAX_HASHES = 10_000
const MAX_HASH_LIST_BYTES = 1024 * 1024

export const listMissingFiles: SessionRoute = async (exchange, { id }) => {
  const { request, response } = exchange
  requireRoom(exchange, id)
  const hashes = parseHashList(await readJsonBody(request, MAX_HASH_LIST_BYTES))
  if (!hashes) {
    throw new StatusError(400, `sha256: a list of at most ${MAX_HASHES} file hashes`)
  }
  const missing = hashes.filter((sha256) => lacksFile(exchange, id, sha256))
  sendJson(response, 200, { missing })
}

/** Also true for a file that the disk has lost: an upload brings it back. */
export function lacksFile({ blobs, store }: Exchange, id: string, sha256: string): boolean {
  return store.roomHasBlob(id, sha256) === null || blobs.isLost(sha256)
}

function parseHashList(body: Record<string, unknown>): string[] | null {
  const { sha256: hashes } = body
  if (!Array.isArray(hashes) || hashes.length > MAX_HASHES) return null
  return hashes.every((hash) => typeof hash === 'string' && SHA256_RE.test(hash)) ? hashes : null
}

/** Keeps the space that an upload needs, for the caller to give back. */
export async function reserve(
  { blobs, config, metrics }: Exchange,
  size: number,
): Promise<{ done: () => void }> {
  if (size > config.maxBlobBytes) {
    throw new StatusError(413, `file exceeds ${config.maxBlobBytes} bytes`)
  }
  const space = await blobs.room(size)
  if (space.ok) return space
  metrics.inc('kestrin_blob_refused_space_total')
  throw new StatusError(507, 'the session server is short of disk space')
}

export const uploadFile: SessionRoute = async (exchange, { id, sha: sha256 = '' }) => {
  const { blobs, config, metrics, request, response, slowRequests, store } = exchange
  requireRoom(exchange, id, true)
  const declared = contentLength(request)
  let space: { done: () => void } | undefined
  try {
    space = await reserve(exchange, declared)
    const body = slowRequests.uploadBody(request)
    const into = intoSession(exchange, id, declared, sha256)
    const size = await blobs.put(body, sha256, config.maxBlobBytes, into)
    if (!store.roomKeys(id)) await removedMeanwhile(exchange, id)
    metrics.inc('kestrin_blob_bytes_total', size)
    sendJson(response, 201, { sha256, size })
  } finally {
    space?.done()
    // What a refused upload still sends is dropped as it comes.
    request.resume()
  }
}

export function contentLength({ headers }: IncomingMessage): number {
  const declared = Number(headers['content-length'] ?? NaN)
  if (Number.isNaN(declared)) throw new StatusError(411, 'Content-Length required')
  return declared
}

/** Links the file to the session once it is in its place: from then on the session may read it. */
export function intoSession(
  { store }: Exchange,
  room: string,
  size: number,
  sha256: string,
): UploadInto {
  return { room, size, stored: (stored) => store.linkBlob(room, sha256, stored) }
}

/** Takes an upload back that ended after its session was deleted. */
export async function removedMeanwhile(exchange: Exchange, id: string): Promise<never> {
  await forgetSession(exchange, id)
  throw new StatusError(401, NO_ACCESS)
}
