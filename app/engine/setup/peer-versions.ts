// Compares the Live versions of the people in a session.
import { capitalize } from '@vantoro/core'
import type { LiveInfo } from '@vantoro/core'
import { listed } from './listed.ts'
import { additionsBetween } from './live-12.ts'
import { compareLive, newestLive } from './live-version.ts'
import { HELPER_FEATURES, helperOffReason, helperStatus, lacksHelper } from './native-helper.ts'
import type { NoticeText } from './native-helper.ts'

export interface PersonLive {
  name: string
  me: boolean
  live: LiveInfo
}

const callThem = (people: readonly PersonLive[]): string =>
  listed(people.map(({ name, me }) => (me ? 'you' : name)))

/** The features that some of them lack, when their versions differ. */
export function versionNotice(people: readonly PersonLive[]): NoticeText | null {
  const lines = [...olderLives(people), ...livesWithoutHelper(people)]
  if (lines.length === 0) return null
  lines.push(
    "What an older Live hasn't got stays in the session for everyone: it isn't lost or reset, and " +
      'it comes back as it was wherever Live has it.',
  )
  return { title: 'Not everyone here has the same Live', body: lines.join(' ') }
}

function olderLives(people: readonly PersonLive[]): string[] {
  const newest = newestLive(people.map(({ live }) => live.version))
  const groups = new Map<string, PersonLive[]>()
  for (const person of people) {
    const { version } = person.live
    if (compareLive(version, newest) !== -1) continue
    groups.set(version, [...(groups.get(version) ?? []), person])
  }
  const versions = [...groups.keys()].toSorted((a, b) => compareLive(a, b) ?? 0)
  return versions.flatMap((version) => {
    const lacked = additionsBetween(version, newest).map(({ what }) => what)
    if (lacked.length === 0) return []
    const group = groups.get(version)!
    const has = group.length === 1 && !group[0]!.me ? 'has' : 'have'
    const who = capitalize(callThem(group))
    return [
      `${who} ${has} Live ${version}, which hasn't got ${listed(lacked)} (Live ${newest} has).`,
    ]
  })
}

/** But for the person's own, of which they have a notice already: `ownHelperNotice`. */
function livesWithoutHelper(people: readonly PersonLive[]): string[] {
  const statusOf = ({ live }: PersonLive) => helperStatus(live.helper)
  const without = people.filter(({ live, me }) => !me && lacksHelper(live))
  const [first, ...more] = without
  if (!first || !people.some((person) => statusOf(person) === 'on')) return []
  const whose = more.length > 0 ? `the Lives of ${callThem(without)}` : `${first.name}'s Live`
  const which = without.map((person) =>
    statusOf(person) === 'mac' ? `${person.name}'s Mac` : `Live ${person.live.version}`,
  )
  const them = more.length > 0 ? 'them' : 'it'
  return [
    `Vantoro doesn't run fully in ${whose} (${which.join(', ')}), so ${listed(HELPER_FEATURES)} ` +
      `don't reach ${them}.`,
  ]
}

/** One person's Live as the window shows it. */
export interface PeerLiveView {
  version: string
  edition?: NonNullable<LiveInfo['edition']>
  older?: true
  lacks?: string[]
  /** Why the script's native part is off. */
  helper?: string
}

export function peerLiveView(live: LiveInfo, newest: string | null, me: boolean): PeerLiveView {
  const view: PeerLiveView = { version: live.version }
  if (live.edition) view.edition = live.edition
  if (compareLive(live.version, newest) === -1) {
    view.older = true
    const lacks = additionsBetween(live.version, newest).map(({ what }) => what)
    if (lacks.length > 0) view.lacks = lacks
  }
  const reason = helperOffReason(live, me ? 'you' : 'their')
  if (reason !== null) view.helper = reason
  return view
}
