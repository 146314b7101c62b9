// Which Lives work with Vantoro, and with each other in one session.
import { join } from 'node:path'
import { LEGACY_LIVE_MAJOR, liveMajorOf, parseLiveMajor } from '@vantoro/core'
import { readRecordSync } from '../live/index.ts'
import type { Computer } from '../live/index.ts'
import { listed } from './listed.ts'

export const LIVE_MAJORS: readonly number[] = [12]
const SUPPORTED = `Live ${listed(LIVE_MAJORS.map(String))}`

/** Written by the Remote Script when it runs inside a Live that isn't supported. */
const REFUSED_FILE = 'live-refused.json'

export class LiveVersionRefusedError extends Error {
  override readonly name = 'LiveVersionRefusedError'
  readonly code = 'live_version'
}

export function liveSupportRefusal(version: string | null | undefined): string | null {
  const major = liveMajorOf(version)
  if (major === null || LIVE_MAJORS.includes(major)) return null
  return `Vantoro needs ${SUPPORTED}, and this computer's Live is ${version}. Open ${SUPPORTED} instead.`
}

export function majorRefusal(
  sessionMajor: number,
  version: string | null | undefined,
  subject = 'This session',
): string | null {
  const major = liveMajorOf(version)
  if (major === null || major === sessionMajor) return null
  return (
    `${subject} is for Live ${sessionMajor}, and your Live is ${version}. A session's Lives are all ` +
    `of one major version: Live ${sessionMajor} with Live ${sessionMajor}.`
  )
}

/** Throws a `LiveVersionRefusedError` with the first refusal that applies. */
export function requireLiveVersion(
  version: string | null | undefined,
  sessionMajor?: number | null,
): void {
  const refusal =
    liveSupportRefusal(version) ?? (sessionMajor ? majorRefusal(sessionMajor, version) : null)
  if (refusal !== null) throw new LiveVersionRefusedError(refusal)
}

export const sessionMajorOf = (value: unknown): number => parseLiveMajor(value) ?? LEGACY_LIVE_MAJOR

/** The running Live in which the Remote Script refused to work; `home` is the data folder. */
export function refusedLive(
  home: string,
  { processExists }: Pick<Computer, 'processExists'>,
): { version: string; major: number } | null {
  const { version, major, pid } = readRecordSync(join(home, REFUSED_FILE))
  if (typeof version !== 'string' || typeof major !== 'number' || typeof pid !== 'number') {
    return null
  }
  return LIVE_MAJORS.includes(major) || !processExists(pid) ? null : { version, major }
}
