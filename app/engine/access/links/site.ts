// The product's web site, whose join page hands a link over to the app.
import { releaseBuild, withoutTrailingSlashes } from '../../live/index.ts'
import type { Environment } from '../../live/index.ts'

const BUILT_IN_SITE = 'https://vantoro.example'
const SITE_ADDRESS = /^https?:\/\/[^\s/]/i

/** The configured site; without one the app offers no links that lead through it. */
export function shareSite(env: Environment = process.env): string | null {
  const site = (releaseBuild()?.siteUrl ?? env.KESTRIN_SITE_URL ?? '').trim()
  return SITE_ADDRESS.test(site) ? withoutTrailingSlashes(site) : null
}

export const siteUrl = (env?: Environment): string => shareSite(env) ?? BUILT_IN_SITE
