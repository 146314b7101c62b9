// Setting keys of a node. A value that the schema refuses drops the whole operation; one that has
// become pointless, such as the send to a deleted return, is left out and the rest applies.
import { isPlainObject, valuesEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import { LOOP_ENDS, fileCompanions, specFor, validateValue } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { NodeStore } from './node-store.ts'
import { GROOVE_REFS, isGroupTrack, isReturn, isScene, sendReturn } from './references.ts'
import { chainPlaceOf } from './rack-chains.ts'
import { drop, setChange } from './results.ts'
import type { Refusal } from './results.ts'
import { hasFreeSlot, resolveSlot } from './session-slots.ts'
import type { ApplyResult, DocChange, DocNode, Props, SetOp } from './types.ts'

export function applySet(store: NodeStore, op: SetOp): ApplyResult {
  const { id, props } = op
  let node = store.get(id)
  if (!node) return drop(op, ['missing', `node ${id} does not exist`])
  const keys = Object.keys(props)
  const refusal = refusedValue(store, node, props, keys) ?? misplacedKey(node, keys)
  if (refusal) return drop(op, refusal)

  const changes: DocChange[] = []
  const applied: Props = {}
  for (const key of keys) {
    const value = fittingValue(store, node, key, props[key]!)
    if (value === undefined || valuesEqual(value, node.props[key])) continue
    changes.push(setChange(id, key, value, node.props[key]))
    node = store.setProp(id, key, value)
    applied[key] = value
  }

  // A groove is referenced by name and by id: a new name is never stored with the old id, nor sent
  // without its own.
  const groove = GROOVE_REFS[node.type]
  if (groove && Object.hasOwn(applied, groove.name)) {
    const grooveId = node.props[groove.id]
    if (Object.hasOwn(props, groove.id)) {
      if (grooveId !== undefined) applied[groove.id] = grooveId
    } else if (grooveId != null) {
      changes.push(setChange(id, groove.id, null, grooveId))
      node = store.setProp(id, groove.id, null)
      applied[groove.id] = null
    }
  }

  addCompanions(node, props, applied)

  if (changes.length > 0) {
    return { status: 'applied', op: { op: 'set', id, props: applied }, changes }
  }
  return foundNoSlot(store, node, props['scene'])
    ? drop(op, ['slot_occupied', 'no free clip slot on this track'])
    : { status: 'noop', op }
}

/**
 * A new file, or one end of a loop, is sent with its companions even where they didn't change here: a
 * collaborator's change may reach the relay first, and would leave its own beside this one.
 */
function addCompanions(node: DocNode, props: Props, applied: Props): void {
  for (const key of companionsOf(node.type, props, applied)) {
    const value = node.props[key]
    if (value !== undefined) applied[key] = value
  }
}

function companionsOf(type: NodeType, props: Props, applied: Props): string[] {
  if (type === 'clip') return LOOP_ENDS.some((end) => end in applied) ? LOOP_ENDS : []
  if (type !== 'device') return []
  const ofChains =
    'preset' in applied ? Object.keys(props).filter((key) => chainPlaceOf(key) !== undefined) : []
  return [...Object.keys(applied).flatMap(fileCompanions), ...ofChains]
}

/** Whether a clip stays where it is because every slot of its track is taken. */
const foundNoSlot = (store: NodeStore, node: DocNode, wanted: Json | undefined): boolean =>
  node.type === 'clip' &&
  isScene(store, wanted) &&
  wanted !== node.props['scene'] &&
  !hasFreeSlot(store, node.parent!)

function refusedValue(
  store: NodeStore,
  node: DocNode,
  props: Props,
  keys: string[],
): Refusal | null {
  const { type } = node
  for (const key of keys) {
    const spec = specFor(type, key)
    if (!spec) return ['invalid', `unknown property '${key}' for ${type}`]
    if (spec.immutable) return ['immutable', `property '${key}' cannot be changed`]
    const error = validateValue(spec, props[key])
    if (error !== null) return ['invalid', `${type}.${key}: ${error}`]
    if (type === 'track' && key === 'kind') {
      const refusal = kindChangeRefused(store, node, props[key]!)
      if (refusal) return refusal
    }
  }
  return null
}

function kindChangeRefused(store: NodeStore, track: DocNode, kind: Json): Refusal | null {
  const current = track.props['kind']
  if (kind === current) return null
  if (kind === 'group' || current === 'group') {
    return ['immutable', 'a group track stays a group track, and no track becomes one']
  }
  return store.children(track.id, 'clip').length > 0
    ? ['kind_mismatch', 'a track that holds clips keeps its kind']
    : null
}

function misplacedKey(node: DocNode, keys: string[]): Refusal | null {
  if (node.type !== 'clip') return null
  const { view } = node.props
  for (const key of keys) {
    if (key === 'scene' && view !== 'session') {
      return ['invalid', 'only session clips have a scene']
    }
    if (key === 'start' && view !== 'arrangement') {
      return ['invalid', 'only arrangement clips have a start position']
    }
  }
  return null
}

/** The value as the document can hold it now; undefined when there is none. */
function fittingValue(store: NodeStore, node: DocNode, key: string, value: Json): Json | undefined {
  const { type } = node
  if (type === 'device') return key.startsWith('p:') ? paramValue(node, key, value) : value
  if (type === 'clip' && key === 'scene') {
    if (!isScene(store, value)) return undefined
    return resolveSlot(store, node.parent!, value, node.id) ?? undefined
  }
  if (type === 'track' && key === 'group') {
    return value === null || isGroupTrack(store, value) ? value : undefined
  }
  if (type !== 'track' && type !== 'return') return value
  const returnId = sendReturn(key)
  return returnId === undefined || isReturn(store, returnId) ? value : undefined
}

/** A parameter's value within its range; undefined for one that the device doesn't have. */
function paramValue(device: DocNode, key: string, value: Json): Json | undefined {
  const { params } = device.props
  if (!Array.isArray(params)) return value
  const param = params[Number(key.slice(2))]
  if (param === undefined) return undefined
  if (!isPlainObject(param) || typeof value !== 'number') return value
  const min = param['min'] as number
  const max = param['max'] as number
  return value < min ? min : value > max ? max : value
}
