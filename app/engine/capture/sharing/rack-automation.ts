// Automation inside a rack is named by the rack's layout. These are the operations that give it its new names, each for
// a moment in which the session or this Live gets other contents.
import { automatedLayout, createOpsOf, renamedLanes } from '@vantoro/core'
import type { Doc, DocNode, DocOp, RenamedLane } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { deleteOps } from '../../sets/index.ts'
import type { CaptureScope } from '../scope.ts'
import { rackSig } from './share-keys.ts'

/** `isKept`: what was for something that is gone may come back with it. */
const renameOps = (doc: Doc, lanes: readonly RenamedLane[], isKept: boolean): DocOp[] =>
  lanes.flatMap(({ id, now }) => [
    ...createOpsOf(now ? [now] : []),
    ...(now || !isKept ? deleteOps(doc.get(id)!) : []),
  ])

/** What others automated in the rack before they heard of its new contents has another name in these. */
export function renamesForShare(
  { ctx, doc }: CaptureScope,
  live: LiveNode,
  rack: DocNode,
): DocOp[] {
  const { chains } = ctx.ids
  const former = chains.sessionLayout(rack.id)
  if (former === undefined) return []
  const lanes = renamedLanes(doc, rack, rackSig(live), chains.inLive(rack.id), former)
  return renameOps(doc, lanes, false)
}

/** Live has loaded others' contents. What was automated by the rack's layout of before may have crossed them. */
export function renamesForLoad(scope: CaptureScope, id: string, former: string): DocOp[] {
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
export function renamesForPairing({ doc }: CaptureScope, live: LiveNode, rack: DocNode): DocOp[] {
  const knobsIn = (layout = ''): number =>
    Object.keys(rack.props).filter((key) => key.startsWith(`n:${layout}:`)).length
  const former = automatedLayout(doc, rack)
  // Anything else may have moved chains, and nothing tells which of the former ones they are.
  const isAddition = knobsIn(former) > knobsIn(rackSig(live))
  return isAddition
    ? renameOps(doc, renamedLanes(doc, rack, rackSig(live), null, former), true)
    : []
}
