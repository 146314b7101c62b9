// An object that the person adds may be one that the session already has and this Live couldn't make:
// then the two become one, and nothing is created.
import { GROOVE_REFS, SONG_ID, isFileRef } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { pairedMessage } from '../../context/index.ts'
import { externalKind } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

/** Pairs a plug-in or Max device with the session's of that class and name on the same track. */
export function pairWithWaiting(scope: CaptureScope, live: LiveNode): boolean {
  const { ctx } = scope
  const kind = externalKind(live.props.className)
  if (!kind || live.parent === null) return false
  const waiting = scope.doc
    .children(ctx.ids.toDoc(live.parent), 'device')
    .find(
      ({ id, props }) =>
        props.className === live.props.className &&
        props.name === live.props.name &&
        scope.isLacked(id),
    )
  if (!waiting) return false
  pair(scope, live, waiting)
  ctx.log.info("paired a plug-in with the session's", { node: waiting.id })
  const message = pairedMessage(scope.pathOf(waiting.id), kind)
  ctx.problem({ nodeId: waiting.id, code: 'paired', message })
  return true
}

/** Pairs a groove with the session's of that name, unless that one can be loaded from its file. */
export function pairGroove(scope: CaptureScope, live: LiveNode): boolean {
  const { doc, reconcile } = scope
  const canLoad = scope.managers.grooves?.canLoad === true
  const groove = doc
    .children(SONG_ID, 'groove')
    .find(
      ({ id, props }) =>
        props.name === live.props.name && !scope.liveOf(id) && !(canLoad && isFileRef(props.file)),
    )
  if (!groove) return false
  pair(scope, live, groove)
  scope.ctx.log.info("paired a groove with the session's", { node: groove.id })
  if (live.id === groove.id || doc.has(live.id)) return true

  // Clips that took the groove before it was paired name it by its Live id.
  for (const { id, type, props } of doc.all()) {
    const keys = GROOVE_REFS[type]
    if (!keys) continue
    const named = props[keys.id]
    const byName = typeof named !== 'string' && props[keys.name] === groove.props.name
    if (named === live.id) scope.set(id, { [keys.id]: groove.id })
    else if (named === groove.id || byName) reconcile.dirty(id)
  }
  return true
}

function pair(scope: CaptureScope, live: LiveNode, { id }: DocNode): void {
  scope.ctx.ids.bind(live.id, id)
  scope.ctx.failed.delete(id)
  scope.giveBack(id)
}
