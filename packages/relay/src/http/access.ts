// What the key in a request opens.
import type { Role } from '@vantoro/core'
import { StatusError } from '../errors.ts'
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

export function authorize(exchange: Exchange, id: string, needEditor = false): Access {
  const { request, rooms } = exchange
  const record = rooms.record(id)
  const key = bearer(request)
  const role = record && key !== null ? rooms.authenticate(record, key) : null
  if (!record || !role) throw new StatusError(401, NO_ACCESS)
  if (needEditor && role === 'viewer') throw new StatusError(403, 'this key is view-only')
  return { record, role }
}

export function requireRoom(exchange: Exchange, id: string, needEditor = false): RoomRecord {
  return authorize(exchange, id, needEditor).record
}

export function requireOwner(exchange: Exchange, id: string): RoomRecord {
  const { request, rooms } = exchange
  const record = rooms.record(id)
  const key = bearer(request)
  if (record && key !== null && rooms.isOwner(record, key)) return record
  // Whoever holds another key of the session may know that it exists.
  authorize(exchange, id)
  throw new StatusError(403, OWNER_ONLY)
}
