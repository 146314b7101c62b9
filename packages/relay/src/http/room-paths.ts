// The paths that name a session.
import { ROOM_ID_RE, SHA256_RE } from '@vantoro/core'

const SUBS = ['snapshot', 'versions', 'blobs', 'pictures'] as const

export interface RoomPath {
  id: string
  sub?: (typeof SUBS)[number]
  sha?: string
}

/** Takes `/api/rooms/<id>`, `…/<sub>` and `…/<sub>/<sha256>` apart. */
export function roomPath(path: string): RoomPath | null {
  const [root, api, rooms, id, sub, sha, ...rest] = path.split('/')
  if (root !== '' || api !== 'api' || rooms !== 'rooms' || rest.length > 0) return null
  if (id === undefined || !ROOM_ID_RE.test(id)) return null
  if (sub === undefined) return { id }
  const known = SUBS.find((name) => name === sub)
  if (!known) return null
  if (sha === undefined) return { id, sub: known }
  return SHA256_RE.test(sha) ? { id, sub: known, sha } : null
}

export function isRoomPage(path: string): boolean {
  const [, id] = /^\/r\/([^/]+)\/?$/.exec(path) ?? []
  return id !== undefined && ROOM_ID_RE.test(id)
}
