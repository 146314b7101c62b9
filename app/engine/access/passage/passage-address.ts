// A privately hosted session is reached through a passage of a public relay. Its address names the
// relay and, by the session's public key, the passage.

import { withoutTrailingSlashes } from '../../live/index.ts'

export interface Passage {
  relay: string
  id: string
}

const PASSAGE_PATH = /^(.*)\/p\/([A-Za-z0-9_-]{43})\/?$/

export function parsePassageAddress(server: string): Passage | null {
  const url = URL.parse(server)
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return null
  // An empty query or fragment is only visible in the raw text.
  if (/[?#]/.test(server)) return null
  const [, prefix, id] = PASSAGE_PATH.exec(url.pathname) ?? []
  return id === undefined ? null : { relay: `${url.protocol}//${url.host}${prefix}`, id }
}

export const isPrivateAddress = (server: string): boolean => parsePassageAddress(server) !== null

export const passageAddress = (relay: string, id: string): string =>
  `${withoutTrailingSlashes(relay)}/p/${id}`
