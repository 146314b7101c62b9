// The link that opens a session: "<server>/r/<room>#k=<key>". The key is in the fragment, which a
// browser never sends to a server.
import { ROOM_ID_RE } from '@vantoro/core'
import { withoutTrailingSlashes } from '../../live/index.ts'

export interface LinkParts {
  /** The relay's address, without a trailing slash. */
  server: string
  room: string
  key: string
}

/** Trailing punctuation after a link, such as a dot or a closing quote, isn't part of its key. */
const KEY = /^[!-~]*[\w-]/

export const formatLink = (server: string, room: string, key: string): string =>
  `${withoutTrailingSlashes(server)}/r/${room}#k=${key}`

export function parseLink(text: string): LinkParts | null {
  const url = URL.parse(text.trim())
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return null
  const [, prefix = '', room = ''] = /^(.*)\/r\/([^/]+)\/?$/.exec(url.pathname) ?? []
  const given = new URLSearchParams(url.hash.slice(1)).get('k') ?? url.searchParams.get('k') ?? ''
  const [key] = KEY.exec(given) ?? []
  if (!ROOM_ID_RE.test(room) || !key) return null
  return { server: withoutTrailingSlashes(`${url.protocol}//${url.host}${prefix}`), room, key }
}
