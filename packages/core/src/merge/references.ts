// A node's references to other nodes: sends, groups, routings, targets and grooves. A node that is
// recreated gets its references last, once everything that they name exists.
import type { Json } from '../base/index.ts'
import { GROOVE_REFS, sendReturn } from '../document/index.ts'
import type { CreateOp, DocNode, Props } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { targetOwner } from '../words/index.ts'

/** The node that an automation target names: a device or a return. */
export const targetRef = targetOwner

/** The node that a track's or a return's key names, or null. */
export function refTarget(key: string, value: Json | undefined): string | null {
  const returnId = sendReturn(key)
  if (returnId !== undefined) return returnId
  if (typeof value !== 'string') return null
  if (key === 'group') return value
  const isRoute = (key === 'inType' || key === 'outType') && value.startsWith('t:')
  return isRoute ? value.slice('t:'.length) : null
}

/** Takes the references out of a track's or a return's `create` and returns them for a later `set`. */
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

/** The keys by which a node of this type names its groove: its name, then its id. */
const grooveKeys = (type: NodeType): string[] => Object.values(GROOVE_REFS[type] ?? {})

/** A groove's name and id travel together: alone, the name clears the id, and a delete clears both. */
export function withWholeGroove(type: NodeType, keys: Iterable<string>): Set<string> {
  const all = new Set(keys)
  const groove = grooveKeys(type)
  return groove.some((key) => all.has(key)) ? all.union(new Set(groove)) : all
}

/** A reference from one node to another, and the keys that hold it. */
export interface Reference {
  target: string
  keys: readonly string[]
}

export function referencesOf({ type, props }: DocNode): Reference[] {
  if (type === 'track' || type === 'return') {
    return Object.entries(props).flatMap(([key, value]) => {
      const target = refTarget(key, value)
      return target === null ? [] : { target, keys: [key] }
    })
  }
  const groove = GROOVE_REFS[type]
  const target = groove && props[groove.id]
  return typeof target === 'string' ? [{ target, keys: grooveKeys(type) }] : []
}

/** The keys that a delete of the node clears on another node, by that holder's type. */
export function collateralKeys(type: NodeType, id: string, holder: NodeType): readonly string[] {
  if (type === 'return') return [`send:${id}`, `sendOn:${id}`, `ov:send:${id}`]
  return type === 'groove' ? grooveKeys(holder) : ['group']
}
