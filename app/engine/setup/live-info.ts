// How this computer's Live is known to the peers.
import { HELPER_STATE_RE, LIVE_EDITIONS, LIVE_VERSION_RE } from '@vantoro/core'
import type { LiveInfo } from '@vantoro/core'
import type { Welcome } from '../live/index.ts'
import { liveFormatOf } from './live-format.ts'

/** Null when the welcome names no plain version. */
export function liveInfoOf(welcome: Welcome | null | undefined): LiveInfo | null {
  const { version, program } = welcome?.live ?? {}
  if (!welcome || version === undefined || !LIVE_VERSION_RE.test(version)) return null
  const product = welcome.edition?.product
  const helper = welcome.native?.state
  const format = liveFormatOf(program, version)
  return {
    version,
    ...(product && LIVE_EDITIONS.includes(product) && { edition: product }),
    ...(typeof helper === 'string' && HELPER_STATE_RE.test(helper) && { helper }),
    ...(format && { format: format.translator }),
  }
}
