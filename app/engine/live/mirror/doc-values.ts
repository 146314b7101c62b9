// Converts Live's objects to document values.
import {
  SCHEMA,
  clamp,
  isMaxMapKey,
  isNestedMaxMapKey,
  isNodeType,
  keyBetween,
  noopLogger,
  specFor,
  textOf,
  validateValue,
} from '@vantoro/core'
import type { CreateOp, Doc, Json, Logger, NodeType, Props, ValueSpec } from '@vantoro/core'
import type { LiveNode } from '../bridge/index.ts'
import { siblingKey } from './sibling-places.ts'
import { isUnmappedTarget } from './id-map.ts'
import type { IdMap } from './id-map.ts'
import { Shadow } from './shadow.ts'

const NO_KEYS: ReadonlySet<string> = new Set()

/** Whether the peers keep a key to themselves now. */
export type HeldKeys = (type: NodeType, key: string) => boolean

export interface DocPropsOptions {
  log?: Logger
  held?: HeldKeys
  /** The object's id in Live: a device's parameters are translated by it. */
  liveId?: string
  /** Collects the keys that have no place in the document. */
  dropped?: string[]
}

export const docIdOfLive = (ids: IdMap, { id, type, parent, props }: LiveNode): string =>
  type === 'envelope' && parent !== null && typeof props.target === 'string'
    ? ids.envelopeDocId(parent, props.target)
    : ids.toDoc(id)

/** A Live object's props as valid props of the document: for a `set`, else for a `create`. */
export function docProps(
  ids: IdMap,
  type: NodeType,
  raw: Props,
  forSet: boolean,
  { log = noopLogger, held, liveId, dropped }: DocPropsOptions = {},
): Props {
  const props: Props = {}
  for (const [key, live] of Object.entries(ids.props(type, raw, 'toDoc', liveId, dropped))) {
    // None for what begins with "_": those props are between Live and this engine.
    const spec = specFor(type, key)
    if (!spec || (forSet && spec.immutable) || held?.(type, key)) continue
    if (type === 'device' && mapsNothingHere(key, live)) {
      dropped?.push(key)
      continue
    }
    const value = fitted(spec, live)
    if (validateValue(spec, value) === null) props[key] = value
    else log.debug('dropping invalid value from Live', { type, key })
  }
  return props
}

/** A list of the object's keys, as Live gives it, with the keys as the document has them. */
export function docKeys(
  ids: IdMap,
  { id, type }: Pick<LiveNode, 'id' | 'type'>,
  keys: unknown,
): ReadonlySet<string> {
  if (!Array.isArray(keys) || keys.length === 0) return NO_KEYS
  const named = keys.filter((key) => typeof key === 'string').map((key) => [key, null] as const)
  return new Set(Object.keys(ids.props(type, Object.fromEntries(named), 'toDoc', id)))
}

/** A Max mapping whose parameter the document's device lacks. */
function mapsNothingHere(key: string, value: Json): boolean {
  if (typeof value !== 'string' || !(isMaxMapKey(key) || isNestedMaxMapKey(key))) return false
  const target = value.slice(value.indexOf('|') + 1)
  return isUnmappedTarget(target.slice(target.indexOf('/') + 1))
}

/** Live holds numbers and texts that the document bounds. */
function fitted(spec: ValueSpec, value: Json): Json {
  if (typeof value === 'number' && (spec.kind === 'number' || spec.kind === 'int')) {
    const held = clamp(value, spec.min, spec.max)
    return spec.kind === 'int' ? Math.round(held) : held
  }
  if (typeof value === 'string' && spec.kind === 'string' && value.length > spec.maxLength) {
    const cut = value.slice(0, spec.maxLength)
    const endsInHalf = /[\ud800-\udbff]$/.test(cut)
    return endsInHalf ? cut.slice(0, -1) : cut
  }
  return value
}

export interface CreateOptions extends Omit<DocPropsOptions, 'liveId'> {
  /** In place of a key between the neighbours'. */
  order?: string
}

/** The operation that brings a new Live object into the document; null for what can't be there. */
export function createOp(
  ids: IdMap,
  shadow: Shadow,
  doc: Doc,
  node: LiveNode,
  { order, ...options }: CreateOptions = {},
): CreateOp | null {
  const { id, type, parent } = node
  if (parent === null || !isNodeType(type)) return null
  const props = docProps(ids, type, node.props, false, { ...options, liveId: id })
  if (ownMidiInput(type, props.kind, props.inType, undefined)) delete props.inType
  const op: CreateOp = {
    op: 'create',
    id: docIdOfLive(ids, node),
    type,
    parent: ids.toDoc(parent),
    props,
  }
  if (SCHEMA[type].ordered) op.order = order ?? orderKeyFor(ids, shadow, doc, node)
  return op
}

/** A key between those of the nearest siblings that the document knows. */
export function orderKeyFor(ids: IdMap, shadow: Shadow, doc: Doc, node: LiveNode): string {
  const list = shadow.orders.get(Shadow.orderKey(node.type, node.parent) ?? '') ?? []
  const place = list.indexOf(node.id)
  if (place < 0) return keyBetween(null, null)
  const nearest = (from: number, step: 1 | -1): string | null => {
    for (let at = from; at >= 0 && at < list.length; at += step) {
      const order = doc.get(ids.toDoc(list[at]!))?.order
      if (order) return order
    }
    return null
  }
  const { type, parent, props } = node
  const sibling = { type, parent: ids.toDoc(parent), kind: props.kind }
  const here = list.map((id) => ids.toDoc(id))
  return siblingKey(doc, sibling, here, nearest(place - 1, -1), nearest(place + 1, 1))
}

/** "ext" on a MIDI track is this computer's own input: each peer keeps theirs. */
export const ownMidiInput = (
  type: string,
  kind: unknown,
  input: unknown,
  inDocument: unknown,
): boolean =>
  type === 'track' && kind === 'midi' && input === 'ext' && (inDocument ?? null) === null

/** Of a plug-in's state word, "<id>:<crc>:<bytes>". The id may itself hold colons. */
export const pluginIdOfValue = (word: string): string => word.split(':').slice(0, -2).join(':')

/** Live tells which plug-in a device is only in the device's state word. */
export const pluginIdOf = ({ props }: LiveNode): string => pluginIdOfValue(textOf(props._pstate))
