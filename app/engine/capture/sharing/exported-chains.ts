// What is said of a rack's own chains goes with its new contents, each under the chain's new place.
import {
  NO_CHAIN,
  automatedLayout,
  chainKeyAt,
  chainPlaceOf,
  createOpsOf,
  isOverrideKey,
  renamedLanes,
} from '@vantoro/core'
import type { Doc, DocNode, DocOp, Props, RenamedLane } from '@vantoro/core'
import { docProps } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { deleteOps } from '../../sets/index.ts'
import type { CaptureScope } from '../scope.ts'
import { rackSig } from './share-keys.ts'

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

/** `isKept`: what was for something that is gone may come back with it. */
const renameOps = (doc: Doc, lanes: readonly RenamedLane[], isKept: boolean): DocOp[] =>
  lanes.flatMap(({ id, now }) => [
    ...createOpsOf(now ? [now] : []),
    ...(now || !isKept ? deleteOps(doc.get(id)!) : []),
  ])

/** What others automated in the rack before they heard of its new contents has another name in these. */
export function lanesExported({ ctx, doc }: CaptureScope, live: LiveNode, rack: DocNode): DocOp[] {
  const { chains } = ctx.ids
  const former = chains.sessionLayout(rack.id)
  if (former === undefined) return []
  const lanes = renamedLanes(doc, rack, rackSig(live), chains.inLive(rack.id), former)
  return renameOps(doc, lanes, false)
}

/** Live has loaded others' contents. What was automated by the rack's layout of before may have crossed them. */
export function lanesLoaded(scope: CaptureScope, id: string, former: string): DocOp[] {
  const { ctx, doc } = scope
  const [rack, layout] = [doc.get(id), rackSig(scope.liveOf(id))]
  if (!rack || !layout) return []
  const lanes = renamedLanes(doc, rack, layout, ctx.ids.chains.inSession(id), former)
  return renameOps(doc, lanes, true)
}

/**
 * Whoever added to the rack had its automation renamed at once, and lost that rack before it was shared, as when Live
 * crashes: the automation gets its former names.
 */
export function lanesLeft({ doc }: CaptureScope, live: LiveNode, rack: DocNode): DocOp[] {
  const knobsIn = (layout = ''): number =>
    Object.keys(rack.props).filter((key) => key.startsWith(`n:${layout}:`)).length
  const former = automatedLayout(doc, rack)
  // Anything else may have moved chains, and nothing tells which of the former ones they are.
  const isAddition = knobsIn(former) > knobsIn(rackSig(live))
  return isAddition
    ? renameOps(doc, renamedLanes(doc, rack, rackSig(live), null, former), true)
    : []
}
