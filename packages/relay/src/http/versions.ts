// The Live Sets that people saved for the others of their session.
import { SHA256_RE, cleanText } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import { requireRoom } from './access.ts'
import type { SessionRoute } from './exchange.ts'
import { reserve } from './file-uploads.ts'
import { readJsonBody, sendJson } from './requests.ts'

const MAX_AUTHOR = 64
const MAX_FILE_NAME = 255

export const listVersions: SessionRoute = (exchange, { id }) => {
  requireRoom(exchange, id)
  sendJson(exchange.response, 200, { versions: exchange.store.listVersions(id) })
}

export const saveVersion: SessionRoute = async (exchange, { id }) => {
  const { request, response, rooms, store } = exchange
  requireRoom(exchange, id, true)
  const wanted = parseNewVersion(await readJsonBody(request))
  if (typeof wanted === 'string') throw new StatusError(400, wanted)
  // One takes only a few bytes, but a session may have any number.
  const space = await reserve(exchange, 0)
  space.done()
  const size = store.roomHasBlob(id, wanted.sha256)
  if (size === null) throw new StatusError(409, 'upload the file to /blobs first')
  const version = { roomId: id, id: rooms.newId(), createdAt: rooms.clock.now(), ...wanted, size }
  store.addVersion(version)
  sendJson(response, 201, { version })
}

interface NewVersion {
  author: string
  seq: number
  sha256: string
  name: string
}

function parseNewVersion(body: Record<string, unknown>): NewVersion | string {
  const { author, seq, sha256, name } = body
  if (typeof sha256 !== 'string' || !SHA256_RE.test(sha256)) return 'sha256 required'
  return {
    author: label(author, MAX_AUTHOR) || 'unknown',
    // A larger number could be stored but never read again.
    seq: Number.isSafeInteger(seq) ? (seq as number) : 0,
    sha256,
    name: label(name, MAX_FILE_NAME) || 'Live Set.als',
  }
}

const label = (value: unknown, maxLength: number): string =>
  typeof value === 'string' ? cleanText(value).slice(0, maxLength) : ''
