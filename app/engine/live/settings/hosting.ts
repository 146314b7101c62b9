// How this person hosts sessions: on this computer, on a relay, or privately across one.
import { DEFAULT_RELAY_PORT, isPlainObject } from '@vantoro/core'
import manifest from '../../../../package.json' with { type: 'json' }
import type { Environment } from './data-folder.ts'

export type Hosting =
  | { mode: 'local'; port: number }
  | { mode: 'server'; url: string }
  | { mode: 'private'; url: string }

export const LOCAL_HOSTING: Hosting = { mode: 'local', port: DEFAULT_RELAY_PORT }

const DEVELOPMENT_CLOUD = 'http://127.0.0.1:8790'
const HTTP_URL = /^https?:\/\//i
const RELAY_URL = /^https?:\/\/[^\s/]/i

export const withoutTrailingSlashes = (url: string): string => url.replace(/\/+$/, '')

export function sanitizeHosting(value: unknown): Hosting | undefined {
  if (!isPlainObject(value)) return undefined
  const { mode, port, url } = value
  if (mode === 'local') {
    const isPort = Number.isInteger(port) && (port as number) >= 1 && (port as number) <= 65_535
    return isPort ? { mode, port: port as number } : undefined
  }
  if (typeof url !== 'string' || !HTTP_URL.test(url)) return undefined
  if (mode === 'server') return { mode, url }
  return mode === 'private' ? { mode, url: withoutTrailingSlashes(url) } : undefined
}

/** The hosted relay's address, which a release build carries. */
export function givenRelay(env: Environment = process.env): string | null {
  const address = releaseBuild()?.relayUrl ?? env.KESTRIN_RELAY_URL ?? ''
  const url = withoutTrailingSlashes(address.trim())
  // Whoever gave it would otherwise host on this computer, without knowing.
  if (url !== '' && !url.includes('://'))
    throw new Error(`KESTRIN_RELAY_URL must start with https:// or http:// (got "${url}")`)
  return RELAY_URL.test(url) ? url : null
}

/** The account service's address; null in a release build that carries none. */
export function cloudUrl(env: Environment): string | null {
  const release = releaseBuild()
  const address = release ? release.cloudUrl : env.KESTRIN_CLOUD_URL?.trim() || DEVELOPMENT_CLOUD
  return withoutTrailingSlashes(address ?? '') || null
}

function defaultHosting(env?: Environment): Hosting {
  const url = givenRelay(env)
  return url === null ? { ...LOCAL_HOSTING } : { mode: 'server', url }
}

/** The hosting in force. Where a relay is given, no other address is ever used. */
export function hostingOf(chosen: Hosting | null | undefined, env?: Environment): Hosting {
  if (!chosen) return defaultHosting(env)
  const url = givenRelay(env)
  return url === null || chosen.mode === 'local' ? chosen : { mode: chosen.mode, url }
}

export const APP_VERSION = manifest.version

// What a release build carries inside; the build puts the record in the constant's place.
export interface ReleaseBuild {
  relayUrl?: string
  siteUrl?: string
  cloudUrl?: string
  updateUrl?: string
  updateKeys?: string
}

declare const KESTRIN_RELEASE: ReleaseBuild | undefined

export const releaseBuild = (): ReleaseBuild | null =>
  typeof KESTRIN_RELEASE === 'undefined' ? null : KESTRIN_RELEASE
