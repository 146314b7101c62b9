// Makes this Live's whole Set the start of an empty session: first the structure and the values,
// then the audio files, and the devices and grooves that are created once their files are ready.
import {
  TYPE_RANK,
  createOpsOf,
  inCreationOrder,
  isNodeType,
  keysBetween,
  pause,
} from '@vantoro/core'
import type { ApplyResult, CreateOp, Doc, DocOp, SetOp } from '@vantoro/core'
import { externalKind, sharedItsOwnWay } from '../../live/index.ts'
import { deviceName, notCopiedSummary, unsharedSummary } from '../../context/index.ts'
import type { LiveNode, Shadow } from '../../live/index.ts'
import { isWithoutHelper } from '../../setup/index.ts'
import { fileToShare } from '../../storage/index.ts'
import type { CaptureScope } from '../scope.ts'
import { noteUnshared, unsharedNotice } from '../sharing/device-notices.ts'
import type { Shares } from '../sharing/shares.ts'
import type { Creates } from './creates.ts'

type Refused = Extract<ApplyResult, { status: 'dropped' }>

const SEND_LEVEL = /^(?:ov:)?send:/

/**
 * Of all operations together: about 7 ms of work, 100 clips or 430 notes. A smaller Set goes in one
 * batch, without a wait.
 */
const KEYS_AT_ONCE = 4000

/**
 * The id pairs were cleared just before: every Live id is its document id. The mirror must not change
 * until this resolves.
 */
export async function uploadAll(
  scope: CaptureScope,
  creates: Creates,
  shares: Shares,
  stopped: () => boolean,
): Promise<void> {
  const { shadow, log } = scope.ctx
  const { samples, presets, grooves } = scope.managers
  const orders = freshOrderKeys(shadow)
  const objects: LiveNode[] = []
  const withFile: LiveNode[] = []
  for (const live of shadow.exceptNotes()) {
    if (presets.wants(live) || grooves?.wants(live)) withFile.push(live)
    else if (creates.holdEnvelope(live, (device) => presets.wants(device)))
      creates.ofUpload.add(live.id)
    else objects.push(live)
  }

  const ops = opsOfSet(scope, objects, (live) => creates.opFor(live, orders.get(live.id)))
  const refused = await submitInSlices(scope, ops, stopped)
  if (!refused) return
  keepRefused(scope, refused)
  for (const { op } of refused) creates.ofUpload.add(op.id)

  const devices: LiveNode[] = []
  for (const live of shadow.exceptNotes()) {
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
  log.info('shared the Live Set with the session', { objects: scope.doc.size })
}

/** Makes another session's document the start of an empty one. */
export async function uploadDoc(
  scope: CaptureScope,
  doc: Doc,
  stopped: () => boolean,
): Promise<void> {
  const { roots = [], objects = [] } = Object.groupBy(doc.all(), ({ parent }) =>
    parent === null ? 'roots' : 'objects',
  )
  const ops = [
    ...createOpsOf(inCreationOrder(doc, objects)),
    // These may name objects.
    ...roots.map(({ id, props }): SetOp => ({ op: 'set', id, props })),
  ]
  await submitInSlices(scope, ops, stopped)
}

/** Gives the creates that the document refused; undefined when the upload was stopped. */
async function submitInSlices(
  scope: CaptureScope,
  ops: Iterable<DocOp>,
  stopped: () => boolean,
): Promise<Refused[] | undefined> {
  const refused: Refused[] = []
  let slice: DocOp[] = []
  let keys = 0
  for (const op of ops) {
    slice.push(op)
    keys += 'props' in op ? Object.keys(op.props).length : 1
    if (keys < KEYS_AT_ONCE) continue
    refused.push(...submitSlice(scope, slice))
    slice = []
    keys = 0
    await pause(scope.ctx.clock, 0)
    if (stopped()) return undefined
  }
  refused.push(...submitSlice(scope, slice))
  return refused
}

/** Clips name scenes and envelopes name devices, wherever the snapshot lists them: so by type. */
function* opsOfSet(
  scope: CaptureScope,
  objects: readonly LiveNode[],
  createOf: (live: LiveNode) => CreateOp | null,
): Generator<CreateOp | SetOp> {
  const rank = ({ type }: LiveNode): number => (isNodeType(type) ? TYPE_RANK[type] : 0)
  const sends: SetOp[] = []
  // A group track is listed before its members, and they name it.
  const places = new Map(scope.ctx.shadow.orders.get('tracks')?.map((id, place) => [id, place]))
  const placeOf = ({ id }: LiveNode): number => places.get(id) ?? 0
  for (const live of objects.toSorted((a, b) => rank(a) - rank(b) || placeOf(a) - placeOf(b))) {
    if (live.type === 'song' || live.type === 'master') {
      const props = scope.docProps(live)
      if (Object.keys(props).length > 0) yield { op: 'set', id: live.id, props }
      continue
    }
    const op = createOf(live)
    if (!op) continue
    sends.push(...sendLevels(op))
    yield op
  }
  for (const live of scope.ctx.shadow.nodes.values()) {
    const op = live.type === 'note' && createOf(live)
    if (op) yield op
  }
  yield* sends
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

function submitSlice({ ctx }: CaptureScope, ops: DocOp[]): Refused[] {
  try {
    const results = ctx.client.submit(ops, { sync: true })
    // Hashed now, while nobody works yet: otherwise the first crossing edit would pay for all of it.
    ctx.client.doc.checksum()
    return results
      .filter((result) => result.status === 'dropped')
      .filter(({ op, code }) => op.op === 'create' && code !== 'exists')
  } catch (error) {
    ctx.log.warn('could not share the Live Set', { error: String(error) })
    return []
  }
}

/** What the document refused is the person's work all the same: it stays in this Live. */
function keepRefused({ ctx }: CaptureScope, refused: readonly Refused[]): void {
  for (const { op } of refused) ctx.localOnly.add(op.id)
  const [first] = refused
  if (!first) return
  const count = refused.length > 1 ? ` (${refused.length} objects in all)` : ''
  const message = `Not shared with the session: ${first.reason}${count}`
  ctx.problem({ nodeId: first.op.id, code: first.code, message })
}

function tellUnshared(scope: CaptureScope, devices: readonly LiveNode[]): void {
  const inSet = isWithoutHelper(scope.ctx.bridge.welcome)
  const tell = (some: LiveNode[], summary: (names: string[]) => string, least = 2): void => {
    if (some.length >= least) {
      const names = some.map((live) => deviceName(live, ''))
      scope.ctx.problem({ nodeId: '', code: 'unshared_contents', message: summary(names) })
    } else if (some[0]) noteUnshared(scope, some[0])
  }
  const isExternal = ({ props }: LiveNode): boolean => externalKind(props.className) !== undefined
  tell(
    devices.filter((live) => !isExternal(live) && unsharedNotice(scope, live)),
    (names) => unsharedSummary(names, inSet),
    inSet ? 1 : 2,
  )
  tell(
    devices.filter((live) => isExternal(live) && !sharedItsOwnWay(live.props)),
    notCopiedSummary,
  )
}
