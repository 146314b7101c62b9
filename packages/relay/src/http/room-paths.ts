// The paths that name a session.
import { ROOM_ID_RE, SHA256_RE } from '@vantoro/core'

const SUBS = ['snapshot', 'versions', 'blobs', 'pictures'] as const

const PART_RE = /^(|done|[1-9]\d{0,5})$/

export interface RoomPath {
  id: string
  sub?: (typeof SUBS)[number]
  sha?: string
  /** Of a file that is uploaded in parts: a part's number, or "done". */
  part?: string
}

/** Takes `/api/rooms/<id>`, `…/<sub>`, `…/<sub>/<sha256>` and `…/<sub>/<sha256>/parts/<part>` apart. */
export function roomPath(path: string): RoomPath | null {
  const [root, api, rooms, id, sub, sha, parts, part = '', ...rest] = path.split('/')
  if (root !== '' || api !== 'api' || rooms !== 'rooms' || rest.length > 0) return null
  if (id === undefined || !ROOM_ID_RE.test(id)) return null
  if (sub === undefined) return { id }
  const known = SUBS.find((name) => name === sub)
  if (!known) return null
  if (sha === undefined) return { id, sub: known }
  if (!SHA256_RE.test(sha)) return null
  if (parts === undefined) return { id, sub: known, sha }
  return parts === 'parts' && PART_RE.test(part) ? { id, sub: known, sha, part } : null
}

export function isRoomPage(path: string): boolean {
  const [, id] = /^\/r\/([^/]+)\/?$/.exec(path) ?? []
  return id !== undefined && ROOM_ID_RE.test(id)
}
