// Both sides made the same clip at one place, as where both have duplicated that time: it is there once.
import { nearlyEqual, valuesEqual } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { arrangedClips } from './arranged-clips.ts'
import { contentsOf } from './clip-pieces.ts'

function isSame(doc: Doc, one: DocNode, other: DocNode): boolean {
  const isAlike = (key: string): boolean => {
    const [a = null, b = null] = [one.props[key], other.props[key]]
    return typeof a === 'number' && typeof b === 'number' ? nearlyEqual(a, b) : valuesEqual(a, b)
  }
  return (
    one.parent === other.parent &&
    Object.keys({ ...one.props, ...other.props }).every(isAlike) &&
    valuesEqual(contentsOf(doc, one), contentsOf(doc, other))
  )
}

/** Deletes the person's. `merged` is the session with their work. */
export function sameCopies(base: Doc, session: Doc, merged: Doc): DocOp[] {
  // Nobody knows yet what a new recording plays.
  const isKnown = ({ props }: DocNode): boolean => props.kind !== 'audio' || isFileRef(props.file)
  const made = arrangedClips(merged).filter((one) => !base.has(one.id) && isKnown(one))
  const theirs = made.filter(({ id }) => session.has(id))
  return made.flatMap((one): DocOp | [] =>
    !session.has(one.id) && theirs.some((other) => isSame(merged, one, other))
      ? { op: 'delete', id: one.id }
      : [],
  )
}
