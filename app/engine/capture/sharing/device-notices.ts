// The notices that a report about a device can cause.
import { listOf } from '@vantoro/core'
import { changeLostMessage, unsharedMessage } from '../../context/index.ts'
import type { Problem } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

/** Says that the device doesn't reach the others whole. `why`: its preset couldn't be saved. */
export function unsharedNotice(scope: CaptureScope, live: LiveNode, why?: string): Problem | null {
  const nodeId = scope.docIdOf(live)
  if (!scope.doc.has(nodeId)) return null
  const { props } = live
  const message = unsharedMessage(scope.pathOf(nodeId), props, props._multisample === true, why)
  return message ? { nodeId, code: 'unshared_contents', message } : null
}

/** Says that a change inside the device stays on this computer. */
export function changeLostNotice(scope: CaptureScope, nodeId: string, why: string): Problem {
  const message = changeLostMessage(scope.pathOf(nodeId), why)
  return { nodeId, code: 'unshared_contents', message }
}

/** `inPlace`: it took the place of devices that the others had. */
export function noteUnshared(scope: CaptureScope, live: LiveNode, inPlace = false): void {
  const notice = unsharedNotice(scope, live)
  if (notice && inPlace)
    notice.message += ". Undo in Vantoro's window gives them back what they had in its place"
  if (notice) scope.ctx.problem(notice)
}

/** Of a rack in another's place. */
export function noteKept(scope: CaptureScope, live: LiveNode): void {
  const why = "Vantoro doesn't run fully in this Live"
  scope.ctx.problem(changeLostNotice(scope, scope.docIdOf(live), why))
}

/** Live wants the names of some return chains written again. */
export function healReturnNames(scope: CaptureScope, live: LiveNode): void {
  const node = listOf(live.props._rnamefix).length > 0 && scope.nodeOf(live)
  if (node) scope.giveBack(node.id)
}
