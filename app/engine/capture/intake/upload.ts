// Makes this Live's whole Set the start of an empty session: one batch for the structure and the values,
// then the audio files, and the devices and grooves that are created once their files are ready.
import { TYPE_RANK, keysBetween } from '@vantoro/core'
import type { ApplyResult, CreateOp, DocOp, SetOp } from '@vantoro/core'
import { externalKind, sharedItsOwnWay } from '../../live/index.ts'
import { notCopiedSummary, unsharedSummary } from '../../context/index.ts'
import type { LiveNode, Shadow } from '../../live/index.ts'
import { fileToShare } from '../../storage/index.ts'
import { textOf } from '../scope.ts'
import type { CaptureScope } from '../scope.ts'
import { noteUnshared, unsharedNotice } from '../sharing/device-notices.ts'
import type { Shares } from '../sharing/shares.ts'
import type { Creates } from './creates.ts'

const SEND_LEVEL = /^(?:ov:)?send:/

/** The id pairs were cleared just before: every Live id is its document id. */
export function uploadAll(scope: CaptureScope, creates: Creates, shares: Shares): void {
  const { shadow, log } = scope.ctx
  const { samples, presets, grooves } = scope.managers
  const orders = freshOrderKeys(shadow)
  const singletons: SetOp[] = []
  const objects: CreateOp[] = []
  const withFile: LiveNode[] = []
  for (const live of shadow.nodes.values()) {
    if (live.type === 'song' || live.type === 'master') {
      const props = scope.docProps(live)
      if (Object.keys(props).length > 0) singletons.push({ op: 'set', id: live.id, props })
    } else if (presets.wants(live) || grooves?.wants(live)) withFile.push(live)
    else if (creates.holdEnvelope(live, (device) => presets.wants(device)))
      creates.ofUpload.add(live.id)
    else {
      const op = creates.opFor(live, orders.get(live.id))
      if (op) objects.push(op)
    }
  }
  // Clips name scenes and envelopes name devices, wherever the snapshot lists them.
  objects.sort((a, b) => TYPE_RANK[a.type] - TYPE_RANK[b.type])
  const ops = [...singletons, ...objects, ...objects.flatMap(sendLevels)]
  keepRefused(scope, submitAll(scope, ops))

  const devices: LiveNode[] = []
  for (const live of shadow.nodes.values()) {
    const path = fileToShare(live)
    if (path) samples.share(live.id, path)
    if (live.type === 'device' && scope.doc.has(live.id)) devices.push(live)
  }
  for (const live of withFile) {
    creates.ofUpload.add(live.id)
    if (live.type === 'groove') shares.grooves?.shareNew(live)
    else shares.contents.shareNew(live, orders.get(live.id))
  }
  tellUnshared(scope, devices)
  log.info('shared the Live Set with the session', { ops: ops.length })
}

function freshOrderKeys(shadow: Shadow): Map<string, string> {
  const orders = new Map<string, string>()
  for (const list of shadow.orders.values()) {
    const keys = keysBetween(null, null, list.length)
    for (const [place, id] of list.entries()) orders.set(id, keys[place]!)
  }
  return orders
}

/** The document drops a send whose return isn't there yet. */
function sendLevels({ id, type, props }: CreateOp): SetOp[] {
  if (type !== 'track' && type !== 'return') return []
  const sends = Object.entries(props).filter(([key]) => SEND_LEVEL.test(key))
  return sends.length > 0 ? [{ op: 'set', id, props: Object.fromEntries(sends) }] : []
}

function submitAll({ ctx }: CaptureScope, ops: DocOp[]): ApplyResult[] {
  try {
    const results = ctx.client.submit(ops, { sync: true })
    // Hashed now, while nobody works yet: otherwise the first crossing edit would pay for all of it.
    ctx.client.doc.checksum()
    return results
  } catch (error) {
    ctx.log.warn('could not share the Live Set', { error: String(error) })
    return []
  }
}

/** What the document refused is the person's work all the same: it stays in this Live. */
function keepRefused({ ctx }: CaptureScope, results: readonly ApplyResult[]): void {
  const refused = results
    .filter((result) => result.status === 'dropped')
    .filter(({ op, code }) => op.op === 'create' && code !== 'exists')
  for (const { op } of refused) ctx.localOnly.add(op.id)
  const [first] = refused
  if (!first) return
  const count = refused.length > 1 ? ` (${refused.length} objects in all)` : ''
  const message = `Not shared with the session: ${first.reason}${count}`
  ctx.problem({ nodeId: first.op.id, code: first.code, message })
}

function tellUnshared(scope: CaptureScope, devices: readonly LiveNode[]): void {
  const tell = (some: LiveNode[], summary: (names: string[]) => string): void => {
    if (some.length > 1) {
      const names = some.map(({ props }) => textOf(props.name) || (textOf(props.className) ?? ''))
      scope.ctx.problem({ nodeId: '', code: 'unshared_contents', message: summary(names) })
    } else if (some[0]) noteUnshared(scope, some[0])
  }
  const isExternal = ({ props }: LiveNode): boolean => externalKind(props.className) !== undefined
  tell(
    devices.filter((live) => !isExternal(live) && unsharedNotice(scope, live)),
    unsharedSummary,
  )
  tell(
    devices.filter((live) => isExternal(live) && !sharedItsOwnWay(live.props)),
    notCopiedSummary,
  )
}
