// The Remote Script's native part is made for certain builds of Live on Windows. Other Lives sync fewer
// features.
import type { LiveInfo } from '@vantoro/core'
import type { Welcome } from '../live/index.ts'
import { listed } from './listed.ts'
import { liveInfoOf } from './live-info.ts'
import { compareLive, parseLiveVersion } from './live-version.ts'

export const HELPER_LIVES = ['12.4.6', '12.4.7', '12.4.15', '12.4.16', '12.4.17'] as const

/** What doesn't reach a Live without the native part. */
export const HELPER_FEATURES = [
  'clip fades and crossfades',
  "Arrangement automation as it's drawn (it syncs when the Set is saved instead)",
  'what is inside racks, Drum Racks and samplers (they arrive empty, with their knobs)',
  'groups, freezing, the order of tracks and scenes',
  "a plug-in's own sound (its patch)",
  "the Sample box's settings of audio clips, and Arrangement clips' lengths and envelopes",
  "your collaborators' outlines, name tags and cursors in Live's window",
] as const

export interface NoticeText {
  title: string
  body: string
}

export type HelperStatus = 'on' | 'build' | 'mac' | 'off'

const STATUS: ReadonlyMap<string, HelperStatus> = new Map([
  ['ready', 'on'],
  ['unsupported-live', 'build'],
  ['unsupported-os', 'mac'],
])

/** Null when the version isn't known. */
const helperMadeFor = (version: unknown): boolean | null =>
  parseLiveVersion(version) && HELPER_LIVES.some((known) => compareLive(known, version) === 0)

export const helperStatus = (state: string | null | undefined): HelperStatus | null =>
  state ? (STATUS.get(state) ?? 'off') : null

/** Nobody has made the native part for this Live. */
export function lacksHelper(live: LiveInfo | null | undefined): boolean {
  const status = helperStatus(live?.helper)
  return status === 'mac' || status === 'build'
}

/** The same of the Live on this computer. */
export const isWithoutHelper = (welcome: Welcome | null): boolean =>
  lacksHelper(liveInfoOf(welcome))

export function helperOffReason(live: LiveInfo, whose: 'you' | 'their'): string | null {
  const status = helperStatus(live.helper)
  if (status === 'mac') {
    const theirs = whose === 'you' ? '' : " (they're on a Mac)"
    return `Vantoro works fully in Live on Windows only for now${theirs}`
  }
  if (status !== 'build') return null
  const owner = whose === 'you' ? 'Your' : 'Their'
  return helperMadeFor(live.version)
    ? `${owner} Live ${live.version} is a build Vantoro doesn't know yet`
    : `${owner} Live ${live.version} isn't one Vantoro works fully with yet ` +
        `(it does with Live ${listed(HELPER_LIVES)})`
}

/** The notice about the features that the person's own Live lacks. */
export function ownHelperNotice(live: LiveInfo): NoticeText | null {
  const reason = helperOffReason(live, 'you')
  if (reason === null) return null
  const helps = helperStatus(live.helper) === 'build' && helperMadeFor(live.version) !== true
  const update = helps ? ` Updating Live to ${HELPER_LIVES.at(-1)} turns them on.` : ''
  return {
    title: 'Some of Vantoro is off in this Live',
    body:
      `${reason}, so these don't reach your Live, and what you change of them isn't shared: ` +
      `${listed(HELPER_FEATURES)}. Everything else syncs.${update}`,
  }
}
