// What a person pastes or opens to join: a session's link, the same wrapped into a link of the web
// site or of the app itself, or an account's invite, which only names the session.
import { cleanText } from '@vantoro/core'
import { parseLink } from './session-link.ts'
import type { LinkParts } from './session-link.ts'
import { releaseBuild, withoutTrailingSlashes } from '../../live/index.ts'
import type { Environment } from '../../live/index.ts'

export const APP_SCHEME = 'kestrin'
/** In characters. */
export const MAX_LINK = 4096
const MAX_META = 120
const INVITE_ID_RE = /^[A-Za-z0-9._~-]{1,200}$/
/** Brackets, quotes or invisible bidirectional marks. */
const BEFORE_LINK = /^[^a-z]+/i
const AFTER_BASE64 = /[^\w+/= -].*$/s

/** The session's name and its host's, to be read before anyone joins. */
export interface LinkMeta {
  name?: string | undefined
  host?: string | undefined
}

export type ParsedInvite =
  | { kind: 'session'; link: LinkParts; name?: string; host?: string }
  | { kind: 'invite'; id: string; name?: string; host?: string }

function shareFragment(link: string, meta: LinkMeta = {}): string {
  const { name, host } = cleaned(meta.name, meta.host)
  const parameters = [`l=${Buffer.from(link.trim()).toString('base64url')}`]
  if (name) parameters.push(`n=${encodeURIComponent(name)}`)
  if (host) parameters.push(`h=${encodeURIComponent(host)}`)
  return parameters.join('&')
}

export const formatShareLink = (link: string, meta?: LinkMeta, site = siteUrl({})): string =>
  `${site}/join#${shareFragment(link, meta)}`

export function parseInvite(text: unknown): ParsedInvite | null {
  const given = typeof text === 'string' ? text.trim().replace(BEFORE_LINK, '') : ''
  if (given === '' || given.length > MAX_LINK) return null
  const plain = parseLink(given)
  if (plain) return { kind: 'session', link: plain }

  const parameters = new URLSearchParams(joinFragment(given) ?? '')
  const meta = cleaned(parameters.get('n'), parameters.get('h'))
  const wrapped = parameters.get('l')
  if (wrapped !== null) {
    const link = parseLink(fromBase64Url(wrapped.replace(AFTER_BASE64, '')) ?? '')
    return link && { kind: 'session', link, ...meta }
  }
  const id = parameters.get('i') ?? ''
  return INVITE_ID_RE.test(id) ? { kind: 'invite', id, ...meta } : null
}

/** The parameters of a link to the site's join page or to the app. */
function joinFragment(text: string): string | null {
  const url = URL.parse(text)
  if (!url || !leadsToJoin(url)) return null
  return url.hash.slice(1) || url.search.slice(1) || null
}

function leadsToJoin({ protocol, host, pathname }: URL): boolean {
  // Some systems drop or add slashes when they hand a link over.
  if (protocol === `${APP_SCHEME}:`) return /^\/*join\/*$/i.test(host + pathname)
  return /^https?:$/.test(protocol) && /\/join\/?$/i.test(pathname)
}

/** The text that a parameter holds in either kind of base64. */
export function fromBase64Url(text: string): string | null {
  // In a parameter, "+" has become a blank.
  const encoded = text.replaceAll(' ', '+').replace(/=+$/, '')
  if (encoded.length > 2 * MAX_LINK || !/^[\w+/-]+$/.test(encoded)) return null
  const decoded = Buffer.from(encoded, 'base64url').toString()
  return decoded === '' || decoded.includes('\ufffd') ? null : decoded
}

export function cleanMeta(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const clean = cleanText(value.replace(/\s+/g, ' ')).slice(0, MAX_META)
  // A lone surrogate, cut here or earlier, can't be encoded.
  return clean.replace(/\p{Surrogate}/gu, '').trim() || undefined
}

function cleaned(name: unknown, host: unknown): { name?: string; host?: string } {
  const meta = { name: cleanMeta(name), host: cleanMeta(host) }
  return { ...(meta.name && { name: meta.name }), ...(meta.host && { host: meta.host }) }
}

// The product's web site, whose join page hands a link over to the app.
const BUILT_IN_SITE = 'https://vantoro.example'
const SITE_ADDRESS = /^https?:\/\/[^\s/]/i

/** The configured site; without one the app offers no links that lead through it. */
export function shareSite(env: Environment): string | null {
  const site = (releaseBuild()?.siteUrl ?? env.KESTRIN_SITE_URL ?? '').trim()
  return SITE_ADDRESS.test(site) ? withoutTrailingSlashes(site) : null
}

export const siteUrl = (env: Environment): string => shareSite(env) ?? BUILT_IN_SITE
