// Authorisation by the key in a request.
import type { Role } from '@vantoro/core'
import { REKEYED_TEXT, StatusError } from '../errors.ts'
import type { RoomRecord } from '../store/index.ts'
import type { Exchange } from './exchange.ts'
import { NO_ACCESS } from './requests.ts'
import { bearer } from './secrets.ts'

const OWNER_ONLY =
  "Only the session's host can do this: it needs the owner key from when the session was created."

export interface Access {
  record: RoomRecord
  role: Role
}

/** The role that the request's key grants. */
export function requireRoom(exchange: Exchange, id: string, needEditor = false): Role {
  const { request, rooms, store } = exchange
  const keys = store.roomKeys(id)
  const key = bearer(request)
  const role = keys && key !== null ? rooms.authenticate(keys, key) : null
  if (!role) throw new StatusError(401, NO_ACCESS)
  if (needEditor && role === 'viewer') throw new StatusError(403, 'this key is view-only')
  return role
}

export function authorize(exchange: Exchange, id: string): Access {
  const { request, rooms } = exchange
  const record = rooms.record(id)
  const key = bearer(request)
  // A session that is gone is forgotten by whoever asks: this one isn't gone.
  if (record && key !== null && !rooms.authenticate(record, key) && rooms.wasKey(record, key))
    throw new StatusError(401, REKEYED_TEXT, 'rekeyed')
  const role = requireRoom(exchange, id)
  return { record: record!, role }
}

export function requireOwner(exchange: Exchange, id: string): RoomRecord {
  const { request, rooms } = exchange
  const record = rooms.record(id)
  const key = bearer(request)
  if (record && key !== null && rooms.isOwner(record, key)) return record
  // Whoever holds another key of the session may know that it exists.
  requireRoom(exchange, id)
  throw new StatusError(403, OWNER_ONLY)
}
