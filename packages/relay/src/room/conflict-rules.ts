// Conflicts are for people to decide. Until then the author's Live plays their version, so nobody else says what that
// is; and everybody's engine looks at all of them.
import { type Doc, type DocNode, type DocOp, SONG_ID } from '@vantoro/core'
import type { RoomPeer } from './room-peer.ts'

/**
 * Two people who have both given all clips of a large song another colour leave 3000. Beyond this, whoever comes back
 * keeps their version only until they leave the session.
 */
export const MOST_CONFLICTS = 10_000

export const isOneTooMany = (doc: Doc, op: DocOp): boolean =>
  op.op === 'create' &&
  op.type === 'conflict' &&
  doc.childCount(SONG_ID) >= MOST_CONFLICTS &&
  doc.children(SONG_ID, 'conflict').length >= MOST_CONFLICTS

/**
 * An open conflict that somebody writes in another's name is nobody's: everyone can decide it, and no Live plays it. The
 * host may, who begins a session with what the song's last one had. What a guest brings along from there becomes its
 * author's again when they come. That of a computer that can't prove its id stays nobody's, so that it isn't lost.
 */
export function inOwnName(
  op: DocOp,
  before: DocNode | undefined,
  { peerId, info }: RoomPeer,
): DocOp {
  if (info.host || (op.op !== 'create' && op.op !== 'set')) return op
  if ((op.op === 'create' ? op.type : before?.type) !== 'conflict') return op
  const { authorPeer, status } = { ...before?.props, ...op.props }
  const isOwn = typeof authorPeer !== 'string' || authorPeer === peerId
  if (isOwn || (status ?? 'open') !== 'open') return op
  return { ...op, props: { ...op.props, authorPeer: null } }
}
