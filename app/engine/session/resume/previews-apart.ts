// Live plays the person's version of each open conflict, and that is no offline work. A preview that still
// stands is taken out of their version; one that they edited over is merged with their edits.
import { createOpOf, madeBy, onlyRefers, pointsOf, pointsWithin, sendReturn } from '@vantoro/core'
import type { CreateOp, Doc, DocOp, Point, SetOp } from '@vantoro/core'
import { samePoints } from '../../context/index.ts'
import { resumeKeyOf } from '../../return/index.ts'
import { ownPoints } from '../../sets/index.ts'
import { changedKeys, putValue, revertOps, same } from './corrections.ts'
import type { MergeDocs } from './corrections.ts'

export interface Preview {
  ops: readonly DocOp[]
  /** Live played it at the point. */
  inBase: boolean
  /** Live may show what the base does: the preview was held at the point already, or Live was restarted. */
  atPoint: boolean
  /** It is held now. */
  current: boolean
  /** False when the session had no space for its record. */
  recorded: boolean
}

/** Whether Live's file is still the previewed one. */
type FilePlays = (docId: string, key: string) => boolean

/** Each Live has a default point of its own. */
const sameDrawn = (a: Point[], b: Point[]): boolean => samePoints(ownPoints(a), ownPoints(b))

function setPlays(
  { base, mine, session }: MergeDocs,
  op: SetOp,
  preview: Preview,
  filePlays: FilePlays,
): boolean {
  const { type, props } = mine.get(op.id)!
  const before = preview.atPoint ? base.get(op.id) : undefined
  return Object.entries(op.props).every(([key, value]) => {
    const sendsTo = sendReturn(key)
    // The level went with its return.
    if (sendsTo !== undefined && !mine.has(sendsTo)) return true
    const shows = (other: unknown): boolean =>
      key === 'points'
        ? sameDrawn((props[key] ?? []) as Point[], (other ?? []) as Point[])
        : same(props[key] ?? null, other ?? null, key)
    const { class: kind } = resumeKeyOf(type, key)
    if (kind === 'derived') return true
    if (kind === 'file') return preview.current ? filePlays(op.id, key) : shows(before?.props[key])
    if (shows(value) || (before && shows(before.props[key]))) return true
    // Live played the preview, and should still: what took its place is an edit that was merged already.
    const wasPlaying = preview.current && before && same(before.props[key], value, key)
    return !wasPlaying && shows(session.get(op.id)?.props[key])
  })
}

function plays(docs: MergeDocs, op: DocOp, preview: Preview, filePlays: FilePlays): boolean {
  const now = docs.mine.get(op.id)
  const before = preview.atPoint ? docs.base.get(op.id) : undefined
  if (op.op === 'delete') return !now || !!before
  if (!now) return (preview.atPoint && !before) || onlyRefers(op, madeBy(preview.ops))
  switch (op.op) {
    case 'set':
      return setPlays(docs, op, preview, filePlays)
    case 'move':
      return now.parent === op.parent || now.parent === before?.parent
    case 'create':
      return (
        !op.props.points ||
        sameDrawn(pointsOf(now), op.props.points as Point[]) ||
        (!!before && sameDrawn(pointsOf(now), pointsOf(before)))
      )
    case 'splice': {
      const shown = pointsWithin(pointsOf(now), op.from, op.to)
      return (
        sameDrawn(shown, op.points) ||
        (!!before && sameDrawn(shown, pointsWithin(pointsOf(before), op.from, op.to)))
      )
    }
  }
}

/** What the person drew outside of a splice's range stays theirs. */
function undoOn({ mine, base, point }: MergeDocs, ops: readonly DocOp[]): void {
  for (const op of ops) {
    if (op.op !== 'splice' && !(op.op === 'set' && 'points' in op.props)) continue
    // Live may never have had the lane without the preview.
    const sessions = point.get(op.id)
    if (sessions && mine.has(op.id) && !base.has(op.id)) base.apply(createOpOf(sessions))
    const before = base.get(op.id)
    if (before && op.op === 'splice')
      mine.apply({ ...op, points: pointsWithin(pointsOf(before), op.from, op.to) })
  }
  revertOps(
    mine,
    base,
    ops.filter(({ op }) => op !== 'splice'),
  )
}

/**
 * Objects that the preview made in Live only after the point join the base as it made them. What the person
 * did in them is then work in something that the session lacks, and opens the record anew with it.
 * False when the base has no place for them: each slot of a clip's track may be taken there.
 */
function lateIntoBase({ base, mine }: MergeDocs, ops: readonly DocOp[]): boolean {
  const late = ops.filter((op) => op.op === 'create' && !base.has(op.id) && mine.has(op.id))
  for (const { id, props: made } of late as CreateOp[]) {
    const node = mine.get(id)!
    base.apply(createOpOf(node))
    for (const key of changedKeys(node, made)) putValue(base, id, key, made[key])
  }
  if (!late.every(({ id }) => base.has(id))) {
    for (const { id } of late) base.apply({ op: 'delete', id })
    return false
  }
  // What refers to them must stay as Live has it, or the new record would lack that.
  const sets = ops.filter(({ op }) => op === 'set')
  if (late.length > 0) revertOps(base, mine, sets)
  return true
}

/** The mirror has no files: those of a preview that becomes the person's work come from the preview. */
function addPlayingFiles(mine: Doc, ops: readonly DocOp[], filePlays: FilePlays): void {
  for (const op of ops) {
    const node = mine.get(op.id)
    if (!node || (op.op !== 'set' && op.op !== 'create')) continue
    for (const [key, value] of Object.entries(op.props)) {
      const { class: kind } = resumeKeyOf(node.type, key)
      const isFiles = kind === 'file' || kind === 'derived'
      if (isFiles && !(key in node.props) && filePlays(op.id, key))
        putValue(mine, op.id, key, value)
    }
  }
}

/** Gives the ids of the records whose previews were edited over. */
export function previewsApart(
  docs: MergeDocs,
  previews: ReadonlyMap<string, Preview>,
  filePlays: FilePlays,
): string[] {
  const { base, mine, point, session } = docs
  const edited: string[] = []
  for (const [id, preview] of previews) {
    const { ops, inBase, recorded } = preview
    const isPlaying = recorded && ops.every((op) => plays(docs, op, preview, filePlays))
    if (isPlaying && lateIntoBase(docs, ops)) {
      undoOn(docs, ops)
      // An object that a collaborator deleted may be made again from these, which lack its files.
      const orphaned = ops.filter((op) => op.op === 'set' && !session.has(op.id))
      for (const doc of [base, mine]) revertOps(doc, point, orphaned)
      continue
    }
    if (recorded) edited.push(id)
    if (inBase) revertOps(base, point, ops)
    addPlayingFiles(mine, ops, filePlays)
    // Without a record the version stands nowhere but in Live: it has to become a conflict again.
    for (const op of recorded ? [] : ops)
      if (op.op === 'set') base.unset(op.id, Object.keys(op.props))
  }
  return edited
}
