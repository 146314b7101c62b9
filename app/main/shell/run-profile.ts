// Run profiles: a run from the source tree can be pointed at other services and another data folder.
import { isPlainObject, messageOf } from '@vantoro/core'
import { withoutTrailingSlashes } from '../../engine/live/index.ts'
import type { Environment } from '../../engine/live/index.ts'

export interface RunProfile {
  name: string
  home: string
  site: string
  cloud: string
  relay: string
}

const PROFILE_ARGUMENT = /^--profile=([a-z][a-z0-9-]{0,31})$/
const KEY_LIST = /^[\w-]{43}(?:[\s,]+[\w-]{43})*$/

export function profileName(argv: readonly string[]): string | null {
  return argv.map((argument) => PROFILE_ARGUMENT.exec(argument)?.[1]).find(Boolean) ?? null
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

function httpsUrl(value: unknown, what: string): string {
  if (!trimmed(value)) throw new Error(`${what} is missing`)
  const address = withoutTrailingSlashes(trimmed(value))
  if (/[<>[\]]/.test(address)) throw new Error(`${what} is still a placeholder: ${address}`)
  const url = URL.parse(address)
  if (!url) throw new Error(`${what} isn't an address: ${address}`)
  if (url.protocol !== 'https:') throw new Error(`${what} must be an https:// address: ${address}`)
  return address
}

export function parseProfile(text: string, name: string): RunProfile {
  const file = `profiles/${name}.json`
  const what = (key: string): string => `${file}: "${key}"`
  let json: unknown
  try {
    json = JSON.parse(text)
  } catch (error) {
    throw new Error(`${file} isn't valid JSON (${messageOf(error)})`, { cause: error })
  }
  if (!isPlainObject(json)) throw new Error(`${file} must be a JSON object`)
  const home = trimmed(json.home)
  if (!home) throw new Error(`${what('home')} is missing`)
  const site = httpsUrl(json.site, what('site'))
  const cloud = httpsUrl(json.cloud, what('cloud'))
  const relay = httpsUrl(json.relay, what('relay'))
  const updates = isPlainObject(json.updates) ? json.updates : {}
  if (trimmed(updates.url)) httpsUrl(updates.url, what('updates.url'))
  if (trimmed(updates.keys) && !KEY_LIST.test(trimmed(updates.keys))) {
    throw new Error(
      `${what('updates.keys')} must be public keys (43 characters each, comma-separated)`,
    )
  }
  return { name, home, site, cloud, relay }
}

const profileHome = ({ home }: Pick<RunProfile, 'home'>, homeDir: string): string =>
  home.replace(/^~(?=$|[/\\])/, () => homeDir.replace(/[/\\]+$/, ''))

export function profileEnv(
  profile: RunProfile,
  { homeDir, env }: { homeDir: string; env: Environment },
): Record<string, string> {
  return {
    KESTRIN_PROFILE: profile.name,
    KESTRIN_HOME: trimmed(env.KESTRIN_HOME) || profileHome(profile, homeDir),
    KESTRIN_CLOUD_URL: profile.cloud,
    KESTRIN_RELAY_URL: profile.relay,
    KESTRIN_SITE_URL: profile.site,
  }
}
