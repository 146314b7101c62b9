// What a single change has changed, and whether that is the person's doing.
import { isFileRef, isOverrideKey, setOwn, specFor, valuesEqual } from '@vantoro/core'
import type { Doc, DocChange, DocNode, DocOp, Json } from '@vantoro/core'

export type Change<Kind> = Extract<DocChange, { kind: Kind }>

export const idOfChange = (change: DocChange): string =>
  'node' in change ? change.node.id : change.id

/** Why an operation is dropped whose place somebody else has deleted. */
export const isGone = (code: string): boolean => code === 'parent_missing' || code === 'missing'

/** Whether the change is what the operation has done. */
export function isDoneBy(op: DocOp | undefined, change: DocChange): boolean {
  if (op?.op !== change.kind || op.id !== idOfChange(change)) return false
  if (op.op === 'set' && change.kind === 'set')
    return change.key in op.props && valuesEqual(op.props[change.key], change.value)
  if (op.op === 'move' && change.kind === 'move') return op.parent === change.parent
  return op.op !== 'splice'
}

export function restore({ props }: DocNode, { key, prev }: Change<'set'>): void {
  if (prev === undefined) delete props[key]
  else setOwn(props, key, prev)
}

/** What takes the place of a key that the node didn't have; a `set` can't remove one. */
function absentValue({ type }: DocNode, key: string): Json | undefined {
  if (key === 'frozen' || isOverrideKey(key)) return false
  return specFor(type, key)?.nullable ? null : undefined
}

/** The value that takes back a `set`; undefined when there is none. */
export function valueBefore(node: DocNode, { key, value, prev }: Change<'set'>): Json | undefined {
  const before = prev === undefined ? absentValue(node, key) : prev
  return valuesEqual(before, value) ? undefined : before
}

/** Live tells some values of an object only late, and nobody has set them. */
export function isReading(change: DocChange, doc: Doc): boolean {
  const node = change.kind === 'set' && doc.get(change.id)
  return node ? valueBefore(node, change) === undefined : false
}

/** A file that follows its object into the session is no step: taking it back would empty the object. */
export const isFirstFile = (changes: readonly DocChange[]): boolean =>
  changes.every((change) => change.kind === 'set' && change.prev === undefined) &&
  changes.some((change) => change.kind === 'set' && isFileRef(change.value))
