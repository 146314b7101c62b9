// What is said of a rack's own chains goes with its new contents, each under the chain's new place.
import { NO_CHAIN, chainKeyAt, chainPlaceOf, isOverrideKey } from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import { docProps } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

const byPlace = (props: Props): Map<string | undefined, [string, Props[string]][]> =>
  Map.groupBy(Object.entries(props), ([key]) => chainPlaceOf(key))

/** What the session has to be told beside the contents that were exported. */
export function chainsExported(
  { ctx }: Pick<CaptureScope, 'ctx'>,
  live: LiveNode,
  { id, props }: DocNode,
): Props {
  const { ids } = ctx
  const inSession = ids.chains.inSession(id)
  const exported = ids.chains.exportedFrom(id)
  if (!inSession && !exported) return {}
  // Without the device's id the chains keep Live's places.
  const here = byPlace(docProps(ids, 'device', live.props, true))
  const there = byPlace(props)
  const said: Props = {}
  const places = new Set<string>()
  const say = (now: string, before: string | undefined, own: [string, Props[string]][]): void => {
    places.add(now)
    if (before === now) return
    for (const [key] of there.get(now) ?? []) if (isOverrideKey(key)) said[key] = false
    // The session may know better than this Live, which is yet to follow.
    const known = before === undefined ? [] : (there.get(before) ?? [])
    for (const [key, value] of [...own, ...known]) said[chainKeyAt(key, now)] = value
  }
  for (const [place, own] of here) {
    const now = place && (exported ? exported.get(place) : place)
    if (now) say(now, inSession ? inSession.get(place) : place, own)
  }
  for (const place of there.keys()) {
    if (!place || places.has(place)) continue
    // Live has lost it since.
    if (ids.chains.isExported(id, place)) say(place, ids.chains.exportedInSession(id, place), [])
    else said[`c:${place}:name`] = NO_CHAIN
  }
  return said
}
