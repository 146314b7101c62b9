// The host's requests and their replies.
import type { HostRequest, Logger, ReplyMessage } from '@vantoro/core'
import { errorText } from '../logger.ts'
import type { Room, RoomManager, RoomPeer, SessionKeys } from '../room/index.ts'

export function answerHost(
  rooms: RoomManager,
  room: Room,
  peer: RoomPeer,
  request: HostRequest,
  log: Logger,
): ReplyMessage {
  const { rid } = request
  switch (request.t) {
    case 'remove':
      return room.remove(peer, rid, request.clientId, request.ban === true).reply
    case 'bans':
      return room.listBans(peer, rid)
    case 'unban':
      return room.unban(peer, rid, request.id)
    case 'rekey':
      return rekey(rooms, room, peer, rid, log)
  }
}

/** Everyone stays connected: the others get their new key, and the old links stop working. */
function rekey(
  rooms: RoomManager,
  room: Room,
  peer: RoomPeer,
  rid: string,
  log: Logger,
): ReplyMessage {
  const refuse = (code: 'not_host' | 'internal', message: string): ReplyMessage => ({
    t: 'reply',
    rid,
    ok: false,
    code,
    message,
  })
  const record = rooms.record(room.id)
  if (!peer.info.host || !record) {
    return refuse('not_host', "Only the session's host can make new invite links.")
  }
  let keys: SessionKeys
  try {
    keys = rooms.rekey(record)
  } catch (error) {
    log.error('making new session keys failed', { error: errorText(error) })
    return refuse('internal', "The session server couldn't make new links. Try again.")
  }
  room.sendKeys(keys, peer.clientId)
  return { t: 'reply', rid, ok: true, keys }
}
