// Who may join, as a peer's hello tells it: the session, its key, the version of Live and the host.
import type { HelloMessage, LogFields, PeerInfo, RelayErrorCode, Role } from '@vantoro/core'
import { PEER_COLORS, LEGACY_LIVE_MAJOR, liveMajorOf } from '@vantoro/core'
import { REKEYED_TEXT } from '../errors.ts'
import { NO_ACCESS } from '../http/index.ts'
import type { RoomManager } from '../room/index.ts'
import type { RoomRecord } from '../store/index.ts'

export interface Refusal {
  code: RelayErrorCode
  message: string
  /** For the log. */
  fields: LogFields
}

export interface Admission {
  record: RoomRecord
  role: Role
}

export function noSuchSession(room: string): Refusal {
  return { code: 'unauthorized', message: NO_ACCESS, fields: { room, why: 'no such session' } }
}

export function admit(rooms: RoomManager, hello: HelloMessage): Admission | Refusal {
  const { room, key, owner } = hello
  const record = rooms.record(room)
  if (!record) return noSuchSession(room)
  let role = rooms.authenticate(record, key)
  const wasKey = !role && rooms.wasKey(record, key)
  // Only the host replaces keys: the response with the new one never reached them.
  if (wasKey && owner !== undefined && rooms.isHostKey(record, owner)) role = 'editor'
  if (!role) {
    return wasKey
      ? { code: 'rekeyed', message: REKEYED_TEXT, fields: { room, why: 'a replaced key' } }
      : { code: 'unauthorized', message: NO_ACCESS, fields: { room, why: 'wrong key' } }
  }
  return liveVersionRefusal(record, hello.identity.live?.version) ?? { record, role }
}

/** Sets of two Live versions don't open in each other; who reports no version passes. */
function liveVersionRefusal(record: RoomRecord, version: string | undefined): Refusal | null {
  const major = liveMajorOf(version)
  const wanted = record.liveMajor ?? LEGACY_LIVE_MAJOR
  if (major === null || major === wanted) return null
  return {
    code: 'live_version',
    message: `This session is for Live ${wanted}, and this computer's Live is ${version}.`,
    fields: { room: record.id, session: record.liveMajor, live: version },
  }
}

/** The peer's own colour, or the first unused in the session. */
export function peerColor(own: string | undefined, peers: readonly PeerInfo[]): string {
  const used = new Set(peers.map((peer) => peer.color))
  return own ?? PEER_COLORS.find((color) => !used.has(color)) ?? PEER_COLORS[0]
}
