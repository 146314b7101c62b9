// Live's whole Set as a document of its own, to be compared with one of the session.
import { Doc, TYPE_RANK, atOnce, isNodeType, noopLogger, splitRefs } from '@vantoro/core'
import type { CreateOp, DocNode, Logger, Props, SetOp } from '@vantoro/core'
import type { LiveNode } from '../bridge/index.ts'
import { liveOwnDevice } from './device-classes.ts'
import { rowKeys } from './sibling-places.ts'
import { createOp, docProps, ownMidiInput, pluginIdOf } from './doc-values.ts'
import type { HeldKeys } from './doc-values.ts'
import { IdMap, isUnmappedTarget } from './id-map.ts'
import { paramName } from './param-info.ts'
import { isRackClass, paramsOf } from './param-keys.ts'
import { paramMapResolver } from './param-map-resolver.ts'
import type { ParamRenames } from './param-renames.ts'
import type { Shadow } from './shadow.ts'
import { TrackNames } from './track-names.ts'

const NODES_PER_STEP = 2000

export interface LiveToDocOptions {
  log?: Logger
  held?: HeldKeys
  /** For two documents that will be compared, the same ones. */
  renames?: ParamRenames
  /** Has the devices that this Live lacks, if the reference hasn't. */
  session?: Doc
}

/**
 * Every mirrored object under its document id. What the reference holds as well is written as the
 * reference writes it: order keys stay where the order is the same, and knobs are counted by the
 * reference's list of parameters, whichever version of Live made it.
 */
export function liveToDoc(...args: Parameters<typeof liveToDocSteps>): Doc {
  return atOnce(liveToDocSteps(...args))
}

/** The same in steps of a few milliseconds. The mirror must not change between them. */
export function* liveToDocSteps(
  shadow: Shadow,
  ids: IdMap,
  reference: Doc,
  { log = noopLogger, held, renames, session = reference }: LiveToDocOptions = {},
): Generator<void, Doc> {
  const toReference = IdMap.from(ids.pairs())
  toReference.setParamMaps(
    paramMapResolver(
      (docId) => reference.get(docId),
      (docId) => shadow.get(toReference.toLive(docId)),
      renames,
    ),
  )
  toReference.setTrackNames(new TrackNames(shadow))
  const options = { log, ...(held && { held }) }
  const orders = orderKeys(shadow, toReference, reference, session)
  const doc = Doc.empty()
  const creates: CreateOp[] = []
  let done = 0
  for (const node of shadow.nodes.values()) {
    if (++done % NODES_PER_STEP === 0) yield
    if (doc.has(node.id)) {
      if (!isNodeType(node.type)) continue
      const props = docProps(toReference, node.type, node.props, true, options)
      doc.apply({ op: 'set', id: node.id, props })
      continue
    }
    const order = orders.get(node.id)
    const op = createOp(toReference, shadow, reference, node, {
      ...options,
      ...(order && { order }),
    })
    if (!op) continue
    const { target } = op.props
    if (typeof target === 'string' && isUnmappedTarget(target)) continue
    shapeAs(reference.get(op.id), op.props, node)
    creates.push(op)
  }
  creates.sort((a, b) => TYPE_RANK[a.type] - TYPE_RANK[b.type])
  // Tracks name one another, so their references are set once all of them are there.
  const references: SetOp[] = []
  for (const op of creates) {
    if (++done % NODES_PER_STEP === 0) yield
    const props = splitRefs(op)
    if (props) references.push({ op: 'set', id: op.id, props })
    const result = doc.apply(op)
    if (result.status === 'dropped') {
      log.debug("an object of Live's has no place in a document", {
        type: op.type,
        reason: result.reason,
      })
    }
  }
  for (const op of references) doc.apply(op)
  return doc
}

/** Live ids to order keys, for every list of siblings. */
function orderKeys(shadow: Shadow, ids: IdMap, reference: Doc, session: Doc): Map<string, string> {
  const keys = new Map<string, string>()
  for (const list of shadow.orders.values()) {
    const present = list.flatMap((id) => shadow.get(id) ?? [])
    const [first] = present
    if (!first) continue
    const row = present.map(({ id, parent, props: { kind } }) => {
      const node = reference.get(ids.toDoc(id))
      const isThere = node?.parent === ids.toDoc(parent)
      return { id: ids.toDoc(id), order: isThere ? node!.order : null, kind }
    })
    const of = { type: first.type, parent: ids.toDoc(first.parent) }
    const here = row.map(({ id }) => id)
    for (const [place, key] of rowKeys(row, session, of, here).entries())
      keys.set(present[place]!.id, key)
  }
  return keys
}

function shapeAs(known: DocNode | undefined, props: Props, live: LiveNode): void {
  if (live.type === 'track') {
    const { kind, inType } = live.props
    const isOwn = ownMidiInput('track', kind, inType, known?.props.inType)
    if (inType === 'ext' && !isOwn) props.inType = inType
  }
  if (live.type !== 'device') return
  if (known && isOtherVersions(props.className, paramsOf(known.props), paramsOf(live.props))) {
    props.params = known.props.params!
  }
  // Live reports a plug-in's id only inside its state digest.
  const pluginId = known ? known.props.pluginId : pluginIdOf(live)
  if (pluginId) props.pluginId = pluginId
}

/** Another version of Live lists the parameters of its own devices in its own way. */
export const isOtherVersions = (
  deviceClass: unknown,
  known: unknown[] | null,
  live: unknown[] | null,
): boolean =>
  liveOwnDevice(deviceClass) &&
  !isRackClass(deviceClass) &&
  known !== null &&
  known.length > 0 &&
  live !== null &&
  (known.length !== live.length ||
    known.some((param, index) => paramName(param) !== paramName(live[index])))
