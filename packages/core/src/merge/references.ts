// What a node says of other nodes: sends, groups, routings, targets and grooves. A node that is made
// again gets its references last, once everything that they name exists.
import type { Json } from '../base/index.ts'
import type { CreateOp, Props } from '../document/index.ts'
import { CLIP_GROOVE_ID_KEY, DEFAULT_GROOVE_ID_KEY, DEFAULT_GROOVE_KEY } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { targetOwner } from '../words/index.ts'

const SEND_KEY = /^(?:send|sendOn|ov:send):(.*)$/s

/** The node that an automation target names: a device or a return. */
export const targetRef = targetOwner

/** The node that a track's or a return's key names, or null. */
export function refTarget(key: string, value: Json | undefined): string | null {
  const send = SEND_KEY.exec(key)
  if (send) return send[1]!
  if (typeof value !== 'string') return null
  if (key === 'group') return value
  const isRoute = (key === 'inType' || key === 'outType') && value.startsWith('t:')
  return isRoute ? value.slice('t:'.length) : null
}

/** Takes the references out of a track's or a return's `create` and gives them for a later `set`. */
export function splitRefs(op: CreateOp): Props | null {
  if (op.type !== 'track' && op.type !== 'return') return null
  const refs: Props = {}
  for (const [key, value] of Object.entries(op.props)) {
    if (refTarget(key, value) === null) continue
    refs[key] = value
    delete op.props[key]
  }
  return Object.keys(refs).length > 0 ? refs : null
}

const GROOVE_KEYS: Readonly<Partial<Record<NodeType, readonly string[]>>> = {
  clip: ['groove', CLIP_GROOVE_ID_KEY],
  // The song's own "groove" is the global amount, which no delete touches.
  song: [DEFAULT_GROOVE_KEY, DEFAULT_GROOVE_ID_KEY],
}

/** The keys that a delete of the node clears on another node, by that holder's type. */
export function collateralKeys(type: NodeType, id: string, holder: NodeType): readonly string[] {
  if (type === 'return') return [`send:${id}`, `sendOn:${id}`, `ov:send:${id}`]
  return type === 'groove' ? (GROOVE_KEYS[holder] ?? []) : ['group']
}
